#pragma once

#include <cstdint>
#include <forward_list>
#include <string>
#include <string_view>
#include <vector>

namespace json {

struct Error;

// A number as it stands in the text. Whole numbers beyond 64 bits are real.
struct Number {
  bool is_real = false;
  bool is_negative = false;
  std::uint64_t magnitude = 0;  // of a whole number, without its sign
  double real = 0;              // always set
  std::string_view digits;
};

// Reads one value after the other straight from the text. Each function that returns a bool gives false when the value
// is not of its kind or the text is malformed; the reader has then failed, and the caller returns false too.
//
//   if (!reader.open('{', "a map")) return false;
//   while (reader.more('{')) {
//     std::string_view key;
//     if (!reader.key(key)) return false;
//     ... read or skip the value ...
//   }
//   return !reader.failed();
class Reader {
 public:
  static constexpr int deepest = 127;

  // `of_value`: the text was written from a json::Value, so messages name no place in it.
  explicit Reader(std::string_view text, bool of_value = false);

  enum class Next : std::uint8_t { null, boolean, number, text, list, object, nothing };
  Next next();  // what stands next; reads nothing

  bool null();  // takes a null if one stands next; otherwise nothing happens
  bool boolean(bool& to);
  bool number(Number& to, std::string_view expected);
  bool text(std::string_view& to, std::string_view expected = "a string");  // valid until the next text is read
  bool skip();                                                              // any value; checks its syntax

  bool open(char bracket, std::string_view expected);  // '[' or '{'
  bool more(char bracket);                             // false: the bracket closed, or the reader has failed
  bool key(std::string_view& to);                      // with its colon; valid until the next text is read
  bool colon();
  bool key_if(std::string_view key);  // takes just this key, which needs no escapes, and its colon; or nothing happens

  bool end();  // nothing may follow

  bool fail(std::string message);              // always false
  bool wrong_type(std::string_view expected);  // fails with "invalid type: ..." for the value that stands next
  bool too_long(std::size_t length);           // fails for an array with more values than `length`
  bool failed() const { return failed_; }
  Error error() const;

  // For values that are read out of their order: a tag may stand behind the members that depend on it.
  struct Place {
    const char* at;
    int depth;
    bool is_first;
  };
  Place place() const { return {at_, depth_, is_first_}; }
  void go_to(Place place);  // forgets a failure

  struct Member {
    std::string_view key;
    const char* value;
  };
  std::vector<Member> members;  // those set aside by the records that are being read, the innermost last
  void set_aside(std::string_view key);

 private:
  // The next character that is no blank, 0 at the end.
  char blank_then() {
    while (at_ < end_ && (*at_ == ' ' || *at_ == '\n' || *at_ == '\r' || *at_ == '\t')) ++at_;
    return at_ < end_ ? *at_ : '\0';
  }
  bool escape();
  bool hex(unsigned& to);
  bool word(std::string_view word);
  bool skip_number();

  const char* begin_;
  const char* at_;
  const char* end_;
  int depth_ = 0;
  bool is_first_ = true;  // no element of the innermost bracket has been read
  bool of_value_;
  bool failed_ = false;
  std::string unescaped_;
  std::forward_list<std::string> unescaped_keys_;  // of members set aside
  std::string message_;
};

}  // namespace json
