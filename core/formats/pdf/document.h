#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/formats/bytes.h"
#include "core/formats/pdf/lexer.h"

namespace formats::pdf {

// An opened PDF. It borrows the file's bytes, and its objects must not outlive it. Cross-reference tables are not
// needed: objects are found by their headers, so that damaged files open too.
class Document {
 public:
  explicit Document(ByteView file);
  Document(const Document&) = delete;

  const Dict& trailer() const { return trailer_; }  // at most one Root, Info, Encrypt and ID
  Object catalog() { return from_trailer("Root"); }
  Object from_trailer(std::string_view key);

  // The object that a reference names, null when it cannot be loaded; any other object as it is.
  Object resolve(Object object);
  Object get_resolved(const Object& dict, std::string_view key);

  // All that is read is charged to it. Whoever has read what he wanted checks it: what was missing may only have been
  // too expensive. Whoever keeps the document for long sets `used` back to 0 between his questions.
  WorkBudget& budget() { return budget_; }

 private:
  struct Header {
    std::uint32_t number, offset;
    auto operator<=>(const Header&) const = default;
  };

  void find_headers();
  void add_header(std::uint64_t keyword);
  void sort_headers();
  std::optional<std::uint64_t> offset_of(std::uint32_t number) const;

  void read_trailers();
  void read_cross_reference_streams();
  void search_cross_reference_streams();
  void merge_trailer(const Dict& dict);

  Lexer lexer_at(std::uint64_t offset) { return Lexer(file_, offset, &budget_); }
  Object parse(Lexer& lexer);
  Object parse_below_header(Lexer& lexer);
  Object load(std::uint64_t offset);
  bool has_type(std::uint64_t offset, std::string_view type);
  std::uint64_t stream_end(const Dict& dict, std::uint64_t begin);

  Object packed(std::uint32_t number);
  void unpack_all();
  void unpack(const Stream& stream, const std::string& decoded);

  ByteView file_;
  WorkBudget budget_;
  Dict trailer_;
  std::vector<Header> headers_;                            // by number; of a repeated number the last in the file
  std::optional<std::vector<std::uint64_t>> stream_ends_;  // of every "endstream", found when a length is wrong
  std::optional<std::map<std::uint32_t, Object>> packed_;  // objects inside object streams, read when first needed
  Claim packed_entries_{&budget_};
  std::uint64_t unpacked_ = 0;
};

}  // namespace formats::pdf
