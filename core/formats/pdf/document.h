#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/formats/bytes.h"
#include "core/formats/pdf/lexer.h"
#include "core/formats/pdf/stream.h"

namespace formats::pdf {

// An opened PDF. It borrows the file's bytes, and its objects must not outlive it. Where the cross-references are
// damaged, objects are found by their headers, and the last copy in the file counts.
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

  // Where more can be added at the end of the file; nothing when the cross-references are damaged.
  struct Tail {
    std::uint64_t newest_section = 0;
    bool is_table = false;  // else a stream
    std::uint32_t next_number = 0;
  };
  std::optional<Tail> tail();

  // All that is read is charged to it. Whoever has read what he wanted checks it: what was missing may only have been
  // too expensive. Whoever keeps the document for long sets `used` back to 0 between his questions.
  WorkBudget& budget() { return budget_; }

 private:
  struct Place {
    enum Kind : std::uint32_t { deleted, plain, packed };
    std::uint32_t number;
    Kind kind;
    std::uint32_t at;  // the offset of its header, or the number of the object stream that holds it
  };

  void read_cross_references();
  Object read_section(std::uint64_t offset);
  Object read_cross_reference_stream(std::uint64_t offset);
  void add_place(Place place);

  void scan();
  void find_headers();
  void add_header(std::uint64_t keyword);
  void read_trailers();
  void search_cross_reference_streams();

  void sort_places();
  Place* place_of(std::uint32_t number);
  void merge_trailer(const Dict& dict);
  void read_encryption();

  Lexer lexer_at(std::uint64_t offset) { return Lexer(file_, offset, &budget_); }
  Object parse(Lexer& lexer);
  Object parse_below_header(Lexer& lexer);
  Object load(std::uint64_t offset);
  Object load(const Place& place);
  bool has_type(std::uint64_t offset, std::string_view type);
  std::uint64_t stream_end(const Dict& dict, std::uint64_t begin);

  Object find(std::uint32_t number);
  void unpack_all();
  void unpack(const Place& stream);
  void unpack(const Place& stream, const Dict& dict, const std::string& decoded);

  ByteView file_;
  WorkBudget budget_;
  Dict trailer_;
  Encryption encryption_;
  std::string file_key_;                                   // empty: nothing is encrypted, or a password is needed
  std::vector<Place> places_;                              // by number
  bool is_scanned_ = false;                                // the places are those of all headers in the file
  std::optional<std::vector<std::uint64_t>> stream_ends_;  // of every "endstream", found when a length is wrong
  std::optional<std::map<std::uint32_t, Object>> packed_;  // objects inside object streams, read when first needed
  Claim packed_entries_{&budget_};
  std::uint64_t unpacked_ = 0, allowance_ = decoded_bytes;
};

}  // namespace formats::pdf
