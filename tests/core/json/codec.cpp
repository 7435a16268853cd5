/*
 * Checks the JSON codec by what goes in and what comes out. Most tests give check a table of
 * texts; again decodes each one and encodes the value once more, so the expected side is either
 * the normalized JSON or the exact error message with its position. The tables lead from plain
 * records through numbers, enumerations, tagged unions and flattened members to lists that drop
 * what they can't read. The last tests cover logging, failed decoding, nesting depth, indented
 * output and round trips of random values.
 */
#include <gtest/gtest.h>

#include "core/base/guarded.h"
#include "core/base/log.h"
#include "tests/core/json/sample_records.h"
#include "tests/support/folder.h"
#include "tests/support/json_types.h"
#include "tests/support/seed.h"

namespace {

using namespace library;

// The text read as a T and written again, or the message.
template <class T>
std::string again(std::string_view text) {
  json::Error error;
  T value{};
  // Result and message share one string, so a row that expected JSON shows the reason when
  // decoding fails.
  return json::decode(text, value, error) ? json::encode(value) : error.message;
}

struct Case {
  std::string text, expected;
};

template <class T>
void check(std::initializer_list<Case> cases) {
  // The input is printed with a failure because the rows have no names.
  for (const Case& c : cases) EXPECT_EQ(again<T>(c.text), c.expected) << c.text;
}

const std::string id = "0190a5c2-7b1e-7c3d-8f00-1a2b3c4d5e6f";
// Has no closing brace, so that a case can append members. It is 99 characters long, which
// explains the columns below: with ,"copies":null added, the null ends at column 113.
const std::string in_book = "{\"id\":\"" + id + "\",\"title\":\"T\",\"half_stars\":7,\"authors\":[],\"shelf\":\"read\"";
const std::string out_book = in_book + ",\"copies\":1";

TEST(Records, AreReadFromObjects) {
  // Blanks, the order of members and unknown members don't matter. The output follows the declared
  // order, where price stands between half_stars and authors; the first 71 characters of out_book
  // end right after half_stars, so the expected text is pieced together there. The 7 comes back as
  // 7.0 because price is a floating-point member. Null members, empty subjects and a false private
  // are left out in writing, but null isn't accepted for copies. A start given as text stays text.
  check<Book>({
      {in_book + "}", out_book + "}"},
      {" { \"shelf\" : {\"read\":null} , \"authors\":[ "
       "],\r\n\t\"half_stars\":7,\"new\":{\"a\":[1,{}]},\"title\":\"\\u0054\"," +
           ("\"id\":\"{" + id + "}\"} \n"),
       out_book + "}"},
      {in_book + R"(,"price":null,"start":null,"subjects":null})", out_book + "}"},
      {in_book + R"(,"price":7,"start":12,"subjects":["a"],"private":true})",
       out_book.substr(0, 71) +
           R"(,"price":7.0,"authors":[],"shelf":"read","copies":1,"start":12.0,"subjects":["a"],"private":true})"},
      {in_book + R"(,"start":"12","subjects":[],"private":false})", out_book + R"(,"start":"12"})"},
      {in_book + R"(,"copies":null})", "invalid type: null, expected u32 at line 1 column 113"},
      {in_book + R"(,"start":true})", "neither number nor text at line 1 column 108"},
  });
}

TEST(Records, MayHaveTwoNamesForAMember) {
  const std::string b = R"([{"text":"b","replies":[]}])", expected = "{\"text\":\"a\",\"replies\":" + b + "}";
  // Both names fill the same member, which is written as replies. When both occur, the filled list
  // survives the empty one after it, and this isn't reported as a duplicate. A missing member is
  // reported under its main name.
  check<Reply>({
      {"{\"text\":\"a\",\"answers\":" + b + "}", expected},
      {"{\"answers\":" + b + R"(,"replies":[],"text":"a"})", expected},
      {R"({"text":"a"})", "missing field `replies` at line 1 column 12"},
  });
}

TEST(Records, NameWhatIsWrong) {
  const std::string type = "{\"name\":";
  // A column is the number of bytes of the line that were read when the fault was found. A wrong
  // scalar is therefore reported at its last character, a wrong list just before its bracket, and
  // a duplicate after the colon of the second key. A member given as null counts for duplicates
  // too. Names are compared with their case, so Name is skipped as unknown and name is then
  // missing.
  check<Author>({
      {"{}", "missing field `name` at line 1 column 2"},
      {"{\"role\":\"x\"\n}", "missing field `name` at line 2 column 1"},
      {R"({"name":"a","name":"b"})", "duplicate field `name` at line 1 column 19"},
      {R"({"name":"a","role":null,"role":null})", "duplicate field `role` at line 1 column 31"},
      {R"({"Name":"a"})", "missing field `name` at line 1 column 12"},
      {R"({"name":5})", "invalid type: integer `5`, expected a string at line 1 column 9"},
      {R"({"name":null})", "invalid type: null, expected a string at line 1 column 12"},
      {R"({"name":[]})", "invalid type: sequence, expected a string at line 1 column 8"},
      {"5", "invalid type: integer `5`, expected struct Author at line 1 column 1"},
      {R"({"name":"a"} {})", "trailing characters at line 1 column 13"},
      {R"({"name":"a",})", "trailing comma at line 1 column 12"},
      {R"({"name":"a" "role":"b"})", "expected `,` or `}` at line 1 column 12"},
      {R"({"name" "a"})", "expected `:` at line 1 column 8"},
      {R"({name:"a"})", "key must be a string at line 1 column 1"},
      {R"({"name":"a)", "EOF while parsing a string at line 1 column 10"},
      {R"({"name":)", "EOF while parsing a value at line 1 column 8"},
      {R"({"name":"a")", "EOF while parsing an object at line 1 column 11"},
      {"", "EOF while parsing a value at line 1 column 0"},
      {"{\"name\":\"a\xC3\"}", "invalid UTF-8 at line 1 column 10"},
  });
  // Replaces the last 6 characters, the quoted read, with a text of the same length, so the column
  // is again 99.
  check<Book>({{in_book.substr(0, in_book.size() - 6) + R"("Read"})",
                "unknown variant `Read`, expected one of `want_to_read`, `reading`, `read` at line 1 column 99"}});
  // Unlike Author, this type and Addition refuse unknown members, and the message lists the ones
  // they have.
  check<Removal>({
      {R"({"element":"a","note":1})", "unknown field `note`, expected `element` or `observed` at line 1 column 22"},
      {R"({"element":"a","observed":null})", "invalid type: null, expected a sequence at line 1 column 30"},
      {R"({"element":"a","observed":["b"]})", "UUID parsing failed: \"b\" is none at line 1 column 30"},
  });
  check<Addition>({{R"({"a":1})", "unknown field `a`, expected `element` at line 1 column 5"}});
}

TEST(Records, AreReadFromArraysInDeclaredOrder) {
  // Trailing optional members of Author may be absent from an array, but not its required name.
  // One element too many is noticed at the comma after the last member: in the fourth row that is
  // column 10.
  check<Author>({
      {R"(["a","b"])", R"({"name":"a","role":"b"})"},
      {R"(["a"])", R"({"name":"a"})"},
      {"[]", "invalid length 0, expected struct Author with 2 elements at line 1 column 2"},
      {R"(["a",null,1])", "trailing characters at line 1 column 10"},
      {R"(["a",null,])", "trailing comma at line 1 column 10"},
  });
  // Our own documents need their optional values there too, except for those that are left out when empty.
  check<Draft>({
      {R"([null,"ready"])", R"({"file":null,"status":"ready"})"},
      {R"(["f"])", "invalid length 1, expected struct Draft with 3 elements at line 1 column 5"},
  });
  check<Addition>({{"[]", "invalid length 0, expected struct Addition with 1 element at line 1 column 2"}});
  // A Link is written as an array and is read from nothing else; an object is refused before its
  // first byte is read, hence column 0.
  check<Link>({
      {R"(["a","1"])", R"(["a","1"])"},
      {R"(["a"])", "invalid length 1, expected struct Link with 2 elements at line 1 column 5"},
      {R"({"name":"a","author_id":"1"})", "invalid type: map, expected struct Link with 2 elements at line 1 column 0"},
  });
  json::Error error;
  Author author;
  // A ready Value has no text behind it, so the message has no position, and surplus elements are
  // reported in other words than above.
  EXPECT_FALSE(json::from_value(json::Value::List{"a", "b", 1, 2}, author, error));
  EXPECT_EQ(error.message, "invalid length 4, expected fewer elements in array");
}

TEST(Numbers, AreWholeAndInRange) {
  // The text before the number is 14 characters long, so the number begins at column 15. A leading
  // zero is refused after that one digit, which gives column 15 for 012.
  const auto stars = [](std::string number) { return again<Rated>("{\"half_stars\":" + number + "}"); };
  EXPECT_EQ(stars("255"), "{\"half_stars\":255}");
  EXPECT_EQ(stars("256"), "invalid value: integer `256`, expected u8 at line 1 column 17");
  EXPECT_EQ(stars("-1"), "invalid value: integer `-1`, expected u8 at line 1 column 16");
  EXPECT_EQ(stars("12.0"), "invalid type: floating point `12.0`, expected u8 at line 1 column 18");
  EXPECT_EQ(stars("1e1"), "invalid type: floating point `1e1`, expected u8 at line 1 column 17");
  EXPECT_EQ(stars("\"12\""), "invalid type: string \"12\", expected u8 at line 1 column 18");
  EXPECT_EQ(stars("012"), "invalid number at line 1 column 15");
  EXPECT_EQ(stars("1."), "invalid number at line 1 column 16");

  // Looks for the number unchanged in the output. An error message doesn't contain the quoted key,
  // so a refused number gives false.
  const auto state = [](std::string key, std::string number) {
    const std::string text = "{\"value\":null,\"" + key + "\":" + number + "}";
    const std::string written = again<State>(text);
    return written.find("\"" + key + "\":" + number) != written.npos;
  };
  // These are the two ends of the signed 32-bit and 64-bit ranges, each with its neighbour just
  // outside.
  for (const auto& [key, good, bad] :
       std::initializer_list<std::array<std::string, 3>>{{"year", "-2147483648", "-2147483649"},
                                                         {"year", "2147483647", "2147483648"},
                                                         {"seq", "-9223372036854775808", "-9223372036854775809"},
                                                         {"seq", "9223372036854775807", "9223372036854775808"}}) {
    EXPECT_TRUE(state(key, good)) << good;
    EXPECT_FALSE(state(key, bad)) << bad;
  }
  // The largest unsigned 64-bit number has to survive both as a free value and as a mark, without
  // passing through a signed or floating-point number. Members that weren't given are written with
  // their defaults.
  EXPECT_EQ(again<State>(R"({"value":18446744073709551615,"marks":{")" + id + R"(":18446744073709551615}})"),
            R"({"value":18446744073709551615,"sets":{},"marks":{")" + id +
                R"(":18446744073709551615},"adds":[],"year":0,"seq":0})");
}

TEST(Enumerations, AreReadFromATextOrItsObject) {
  // A name and an object with that name and null mean the same and are written as the name. The
  // object may have just one member: a second one is refused at the comma, column 13.
  check<Policy>({
      {"\"request\"", "\"request\""},
      {"{\"request\":null}", "\"request\""},
      {"\"x\"", "unknown variant `x`, expected `open` or `request` at line 1 column 3"},
      {"{\"request\":1}", "invalid type: integer `1`, expected null at line 1 column 12"},
      {"{\"open\":null,\"request\":null}", "expected `}` at line 1 column 13"},
      {"{}", "expected value at line 1 column 2"},
      {"1", "invalid type: integer `1`, expected a string at line 1 column 1"},
  });
  // This enumeration has a fallback, so an unknown name becomes other instead of an error, in both
  // spellings.
  check<Format>({{"\"azw\"", "\"other\""}, {"{\"azw\":null}", "\"other\""}, {"null", again<Format>("null")}});
}

TEST(Unions, FindTheirTagAnywhere) {
  // The tag may come after the members it governs and may be written with escapes, so what
  // precedes it can be judged only once it is known. With an unknown tag the members aren't
  // checked, which is why half_stars may be 300 there. In an array the first element is the tag
  // and the members follow in declared order; guests is absent and becomes 0.
  check<Happening>({
      {R"({"type":"rated","half_stars":3})", R"({"type":"rated","half_stars":3})"},
      {R"({"half_stars":3,"x":[],"\u0074ype":"rated"})", R"({"type":"rated","half_stars":3})"},
      {R"({"half_stars":300,"type":"walked"})", R"({"type":"unknown"})"},
      {R"(["met","noon"])", R"({"type":"met","starts_at":"noon","guests":0})"},
      {R"(["walked"])", R"({"type":"unknown"})"},
      {R"(["walked",1])", "trailing characters at line 1 column 10"},
      {R"([])", "missing field `type` at line 1 column 2"},
      {R"({"half_stars":3})", "missing field `type` at line 1 column 16"},
      {R"({"type":"rated","type":"rated"})", "duplicate field `type` at line 1 column 23"},
      {R"({"type":"rated"})", "missing field `half_stars` at line 1 column 16"},
      {R"({"type":null})", "invalid type: null, expected variant identifier at line 1 column 12"},
      {R"({"type":"rated","half_stars":1,"half_stars":1})", "duplicate field `half_stars` at line 1 column 44"},
      {"null", "invalid type: null, expected internally tagged enum Happening at line 1 column 4"},
  });
  // Here the tag is called kind, and an unknown one is an error, since this union has no fallback.
  check<Section>({{R"({"kind":"walked"})", "unknown variant `walked`, expected `rated` or `met` at line 1 column 16"}});
  // This union has no tag member: the single key names the variant and its value is the content. A
  // bare name isn't enough, as rename needs a text.
  check<Change>({
      {R"({"rename":"b"})", R"({"rename":"b"})"},
      {R"({"rate":[3,null]})", R"({"rate":{"half_stars":3}})"},
      {R"({"rate":[3,null],"rename":"b"})", "expected `}` at line 1 column 17"},
      {R"({"move":1})", "unknown variant `move`, expected `rate` or `rename` at line 1 column 8"},
      {R"("rename")", "invalid type: string \"rename\", expected enum Change at line 1 column 8"},
  });
}

TEST(FlatMembers, StandInTheEnclosingObject) {
  // The union's tag and members stand beside id, actor and note in one object. A repeated member
  // is refused whether it belongs to the record or comes after the union's members, and even when
  // its value is empty. An array is refused outright.
  check<Item>({
      {R"({"half_stars":3,"note":"n","id":"1","type":"rated","actor":["a"],"more":{"id":2}})",
       R"({"id":"1","type":"rated","half_stars":3,"actor":{"name":"a"},"note":"n"})"},
      {R"({"id":"1","type":"walked","note":null})", R"({"id":"1","type":"unknown"})"},
      {R"({"id":"1"})", "missing field `type` at line 1 column 10"},
      {R"({"type":"rated"})", "missing field `id` at line 1 column 16"},
      {R"({"id":"1","type":"met","starts_at":"","note":"","note":""})", "duplicate field `note` at line 1 column 55"},
      {R"({"id":"1","type":"met","starts_at":"","id":"2"})", "duplicate field `id` at line 1 column 43"},
      {R"(["1","met"])", "invalid type: sequence, expected struct Item at line 1 column 0"},
  });
}

TEST(TolerantLists, DropWhatThisProgramDoesNotKnow) {
  const std::string good = R"({"id":"1","type":"rated","half_stars":3})";
  // An element of an unknown kind, of the wrong type or without a required member is dropped, and
  // the others keep their order; equal ones aren't merged. This tolerance ends at the syntax: tru
  // isn't JSON, so the whole text fails. The list itself must be a list, and next_cursor a text or
  // null.
  check<Page<Item>>({
      {"{\"items\":[{\"id\":\"0\",\"type\":\"walked\"}," + good + R"(,42,{"id":"2","type":"rated"},null,)" + good +
           R"(,[]],"next_cursor":"n"})",
       "{\"items\":[" + good + "," + good + "],\"next_cursor\":\"n\"}"},
      {R"({"items":[42,{"id":tru}]})", "expected value at line 1 column 19"},
      {R"({"items":{}})", "invalid type: map, expected a sequence at line 1 column 9"},
      {R"({"items":[],"next_cursor":""})", "{\"items\":[]}"},
      {R"({"items":[],"next_cursor":null})", "{\"items\":[]}"},
      {R"({"items":[],"next_cursor":5})", "invalid type: integer `5`, expected a string at line 1 column 27"},
  });
}

TEST(TolerantLists, SayInTheLogWhatTheyDrop) {
  static core::Guarded<std::string> said;  // the log goes on to the end of the program
  const support::Folder folder;
  // The sink can use said without capturing it because said is static. The lock is held only while
  // one message is appended.
  core::start_log({folder.path}, [](core::Level, std::string_view, std::string_view text) { *said.lock() += text; });
  // The two elements are dropped for different reasons, and each reason has to appear in the log.
  again<Page<Item>>(R"({"items":[{"id":"0","type":"walked"},{"id":"2","type":"rated"}]})");
  for (const char* why : {"unknown kind", "missing field `half_stars`"})
    EXPECT_TRUE(said.lock()->contains(why)) << *said.lock();
}

TEST(Decoding, LeavesTheTargetAsItWasWhenItFails) {
  Author author{"before", {}};
  json::Error error;
  // The name is valid and comes before the faulty role, so a decoder that filled the target as it
  // went would have left "after" in it.
  EXPECT_FALSE(json::decode(R"({"name":"after","role":5})", author, error));
  EXPECT_EQ(author.name, "before");
}

// For example, nested(3) gives three opening brackets followed by three closing ones.
std::string nested(int levels) { return std::string(levels, '[') + std::string(levels, ']'); }

TEST(Nesting, IsLimited) {
  // The plus turns the lambda into a function pointer, so that both readers have one type and fit
  // in the same list.
  for (const auto read : {again<json::Value>, +[](std::string_view text) {
                            // What is skipped counts as well.
                            const std::string inner(text.substr(1, text.size() - 2));
                            // The object around the skipped member is a level of its own, so one
                            // pair of brackets is taken off. nested(127) thus becomes an object
                            // around 126 lists, still 127 levels.
                            return again<Author>("{\"x\":" + inner + ",\"name\":\"\"}");
                          }}) {
    // 127 levels are the most that is read. The first check asks only that the limit isn't the
    // complaint.
    EXPECT_EQ(read(nested(127)).find("recursion"), std::string::npos);
    EXPECT_EQ(read(nested(128)).find("recursion limit exceeded"), 0u);
    EXPECT_EQ(read(nested(10'000)).find("recursion limit exceeded"), 0u);
  }
}

TEST(PrettyText, HasTwoBlanksALevel) {
  // An empty list stays on one line, and the empty cursor is left out as in the compact form.
  EXPECT_EQ(json::encode_pretty(Page<Item>{}), "{\n  \"items\": []\n}");
  EXPECT_EQ(
      json::encode_pretty(Reply{"a", {{"b", {}}}}),
      "{\n  \"text\": \"a\",\n  \"replies\": [\n    {\n      \"text\": \"b\",\n      \"replies\": []\n    }\n  ]\n}");
}

TEST(RandomValues, AreReadAsTheyWereWritten) {
  std::mt19937_64 random(support::seed());
  // Guards against a list that is empty or too short, with which the loop below would pass without
  // testing much.
  ASSERT_GE(support::listed_json_types().size(), 18u);
  for (const json::Listed* listed : support::listed_json_types()) {
    // An empty text means no fault. ASSERT stops at the first bad value and names its type.
    for (int i = 0; i < 300; ++i) { ASSERT_EQ(support::round_trip_fault(*listed, random), "") << listed->type->name; }
  }
}

}  // namespace
