/*
 * Finds and reads the objects of a PDF by their numbers, and recovers where its cross-references
 * are damaged. The constructor fills `places_` and `trailer_` from the cross-references, then
 * reads the encryption, and falls back to a scan of the whole file if that fails. Later lookups go
 * through resolve() to find(), which loads an object from its own place or from an object stream
 * whose contents are kept in `packed_`. A lookup that fails can start the scan too, and this
 * rebuilds `places_`. The work on all these paths draws on one shared budget.
 */
#include "core/formats/pdf/document.h"

#include <algorithm>
#include <array>
#include <charconv>
#include <cstring>
#include <ranges>

#include "core/base/ascii.h"
#include "core/formats/error.h"
#include "core/formats/pdf/stream.h"

namespace formats::pdf {
namespace {

constexpr Limit object_count{"PDF object count", 2'000'000};
constexpr std::uint64_t header_window = 1024, most_digits = 10;
constexpr int most_trailers = 64, most_sections = 64, most_searched = 10'000, most_references = 16;
constexpr std::int64_t most_packed = 1'000'000;      // in one object stream
constexpr std::uint64_t most_unpacked = 16'000'000;  // objects read from all object streams, also those not kept
constexpr std::uint64_t packed_entry = 3;            // what the place of a kept object counts for
constexpr std::uint64_t failed_parse = 1000;         // bytes that could be read in the time that an error takes

// Like text.rfind(word), many times faster over a large file.
std::size_t find_last(std::string_view text, std::string_view word) {
  while (text.size() >= word.size()) {
    // Looks only where the whole word still has room behind its first character.
    const auto* found = static_cast<const char*>(memrchr(text.data(), word[0], text.size() - word.size() + 1));
    if (!found) break;
    const std::size_t at = found - text.data();
    if (text.substr(at).starts_with(word)) return at;
    // Leaves one byte too few for the word to start at `at` again: after a miss at 100 with a word
    // of 9, 108 bytes remain and the next search covers 0 to 99.
    text = text.substr(0, at + word.size() - 1);
  }
  return text.npos;
}

// White space and comments in front of a token can be long, and looked at once for each object.
std::string_view charged_token(Lexer& lexer) {
  const std::uint64_t begin = lexer.pos;
  const auto token = lexer.token();
  lexer.budget->charge(lexer.pos - begin);
  return token;
}

// Damaged parts of a file are passed over.
template <class F>
std::optional<Object> attempt(F read) {
  // This also swallows the error of a spent budget, which is why loops around it ask exhausted()
  // themselves.
  try {
    return read();
  } catch (const FormatError&) { return {}; }
}

FormatError damaged(std::string_view detail) { return FormatError::malformed("PDF cross-references", detail); }

std::int64_t number_or(const Dict& dict, std::string_view key, std::int64_t otherwise) {
  const Object* value = get(dict, key);
  return value ? value->number().value_or(otherwise) : otherwise;
}

}  // namespace

// The budget grows with the file: one of 1,048,576 bytes may charge nine times its size.
Document::Document(ByteView file) : file_(file), budget_{8 * file.size() + 1'048'576} {
  input_file.check(file.size());
  // The five more bytes let a header that starts at offset 1024 still be found whole.
  if (file.first(header_window + 5).text().find("%PDF-") == std::string_view::npos)
    throw FormatError::not_container("missing %PDF- header");
  try {
    read_cross_references();
    read_encryption();
    // Cross-references can be well formed and still lead nowhere, so the page tree is looked up as
    // a test of them.
    is_scanned_ = !get_resolved(catalog(), "Pages").dict();
  } catch (const FormatError&) { is_scanned_ = true; }
  if (is_scanned_) scan();
  // The scan passes over damaged objects, so running out of budget is reported only here.
  budget_.check();
}

// From the newest section to the oldest.
void Document::read_cross_references() {
  const std::size_t at = find_last(file_.text(), "startxref");
  if (at == std::string_view::npos) throw damaged("missing");
  // Nine is the length of "startxref"; the number behind it is the offset of the newest section.
  std::optional<std::int64_t> offset = lexer_at(at + 9).object().number();
  for (int sections = 0; offset; ++sections) {
    // Also ends a chain of "Prev" entries that runs in a circle. The error sends the constructor
    // to the scan.
    if (sections == most_sections) throw damaged("too many sections");
    const Object section = read_section(*offset);
    const Object* previous = get(*section.dict(), "Prev");
    offset = previous ? previous->number() : std::nullopt;
  }
  // sort_places() keeps the last place of a number, so the newest must come last. Object 5 at 900
  // in the new section and at 100 in the old one stands as 100, 900 after this, and 900 stays.
  std::reverse(places_.begin(), places_.end());
  sort_places();
  // An empty map tells find() that object streams can be unpacked one by one as needed. After a
  // scan it is unset, and find() calls unpack_all() first.
  packed_.emplace();
}

std::optional<Document::Tail> Document::tail() {
  if (is_scanned_ || places_.empty()) return {};
  const auto section = lexer_at(find_last(file_.text(), "startxref") + 9).object().number();
  // The number is there, since read_cross_references() needed it already. `places_` is sorted, so
  // its last number plus one is the first that is free.
  return Tail{static_cast<std::uint64_t>(*section), lexer_at(*section).token() == "xref", places_.back().number + 1};
}

// A stream, or a table with the trailer that is returned.
Object Document::read_section(std::uint64_t offset) {
  Lexer lexer = lexer_at(offset);
  if (charged_token(lexer) != "xref") return read_cross_reference_stream(offset);
  const auto number = [](std::string_view token) {
    const auto value = core::read_number<std::uint32_t>(token);
    return value ? *value : throw damaged("not a number");
  };
  const std::size_t begin = places_.size();
  for (auto token = lexer.token(); token != "trailer"; token = lexer.token()) {
    // A part of the table starts with its first object number and a count, and then has three
    // tokens for an object: "0000000016 00000 n" places it at 16.
    const std::uint32_t first = number(token), count = number(lexer.token());
    for (std::uint32_t i = 0; i < count; ++i) {
      const std::uint32_t at = number(lexer.token());
      lexer.token();  // the generation
      add_place({first + i, lexer.token() == "n" ? Place::plain : Place::deleted, at});
    }
  }
  // The tokens of the table were read without a charge, so the whole stretch is charged at once.
  budget_.charge(lexer.pos - offset);
  Object trailer = parse(lexer);
  if (!trailer.dict()) throw damaged("no trailer");
  merge_trailer(*trailer.dict());
  // Older programs are to take what is in object streams for deleted; its true places are in a stream beside the table.
  if (const Object* hidden = get(*trailer.dict(), "XRefStm")) {
    const std::size_t end = places_.size();
    read_cross_reference_stream(hidden->number().value_or(0));
    // Moves the stream's places in front of the table's. All are reversed later and the last one
    // wins, so the stream's then beat the table's "deleted" ones, while newer sections still beat
    // both.
    std::rotate(places_.begin() + begin, places_.begin() + end, places_.end());
  }
  return trailer;
}

Object Document::read_cross_reference_stream(std::uint64_t offset) {
  Object object = load(offset);
  if (!object.stream()) throw damaged("no stream");
  const Dict& dict = *object.dict();
  merge_trailer(dict);

  const Object *widths = get(dict, "W"), *index = get(dict, "Index");
  std::array<std::uint64_t, 3> width{};
  for (std::size_t i = 0; i < 3; ++i) {
    if (!widths || !widths->array() || widths->array()->size() < 3) throw damaged("no widths");
    // A width that is negative or no number becomes a huge unsigned value, which the next check
    // refuses.
    width[i] = (*widths->array())[i].number().value_or(-1);
    if (width[i] > 8) throw damaged("invalid width");
  }
  const std::string rows = stream_data(*object.stream(), allowance_);
  std::size_t at = 0;
  // Reads a big-endian number and moves `at` on, so the fields must be read in order. With widths
  // 1, 2 and 1, the row 01 03 E8 00 gives 1, 1000 and 0. A field of width 0 takes the default and
  // no bytes.
  const auto field = [&](int i, std::uint64_t otherwise) {
    std::uint64_t value = width[i] == 0 ? otherwise : 0;
    for (std::uint64_t end = at + width[i]; at < end; ++at) value = value << 8 | ByteView(rows)[at];
    return value;
  };
  // Without an "Index" the rows are for the objects from 0 up to "Size".
  const Array all{{std::int64_t{0}}, {number_or(dict, "Size", 0)}};
  const Array& ranges = index && index->array() ? *index->array() : all;
  for (std::size_t i = 0; i + 1 < ranges.size(); i += 2) {
    const std::uint64_t first = ranges[i].number().value_or(0), count = ranges[i + 1].number().value_or(0);
    // A count larger than the data ends with the rows. Were all widths 0, `at` would stand still,
    // and the limit in add_place() would end the loop.
    for (std::uint64_t n = 0; n < count && at < rows.size(); ++n) {
      const std::uint64_t kind = field(0, Place::plain), where = field(1, 0);
      // Not used, but it must be read to get to the next row.
      field(2, 0);  // a generation, or the place in the object stream
      // For a packed object `at` is the number of the object stream that holds it, not an offset.
      // Unknown kinds count as deleted.
      add_place({static_cast<std::uint32_t>(first + n), kind <= Place::packed ? Place::Kind(kind) : Place::deleted,
                 static_cast<std::uint32_t>(where)});
    }
  }
  return object;
}

void Document::add_place(Place place) {
  // Counts places before duplicates are removed, so it bounds the memory of many sections that
  // repeat the same objects.
  object_count.check(places_.size() + 1);
  places_.push_back(place);
}

// For files whose cross-references are damaged.
void Document::scan() {
  // Set before the work begins: find() starts a scan only while this is false, so one scan can't
  // lead to another.
  is_scanned_ = true;
  places_.clear();
  packed_.reset();
  // The failed attempt may have used some of the allowance, and the scan starts with a full one.
  // `trailer_` in contrast is kept, and its entries go before those found now.
  allowance_ = decoded_bytes;
  file_key_.clear();  // what cross-references say is not encrypted
  find_headers();
  read_trailers();
  if (!get(trailer_, "Root") || !get(trailer_, "Info")) search_cross_reference_streams();
  // Must come last, since it needs both the trailer and the places.
  read_encryption();
}

void Document::find_headers() {
  const std::string_view text = file_.text();
  // Duplicates are sorted out each time four million more places have come in. This bounds the
  // memory without sorting often.
  std::size_t sort_at = 2 * object_count.most;
  // This also stops at "endobj", which add_header() drops because no white space stands before its
  // "obj".
  for (std::size_t at = 0; (at = text.find("obj", at)) != text.npos; at += 3) {
    add_header(at);
    if (places_.size() < sort_at) continue;
    sort_places();
    sort_at = places_.size() + 2 * object_count.most;
  }
  sort_places();
}

// "12 0 obj", read backwards from its keyword.
void Document::add_header(std::uint64_t keyword) {
  const std::string_view text = file_.text();
  std::uint64_t at = keyword;
  const auto pass_white_space = [&] {
    const std::uint64_t end = at;
    while (at > 0 && is_white_space(text[at - 1])) --at;
    return at < end && at > 0;
  };
  const auto pass_digits = [&] {
    // Goes one digit past the limit, so that a number of eleven digits is told from one of ten and
    // refused.
    const std::uint64_t end = at;
    while (at > 0 && end - at <= most_digits && text[at - 1] >= '0' && text[at - 1] <= '9') --at;
    return at < end && end - at <= most_digits;
  };
  // Passes over longer words such as "object".
  if (keyword + 3 < text.size() && is_regular(text[keyword + 3])) return;
  if (!pass_white_space() || !pass_digits() || !pass_white_space()) return;
  // In "12 0 obj" the keyword is at 5. The steps back reach 4, 3 and 2, where the object number
  // ends, and the next one reaches its start at 0.
  const std::uint64_t end = at;
  if (!pass_digits() || (at > 0 && is_regular(text[at - 1]))) return;
  std::uint32_t number = 0;
  // A number that doesn't fit into 32 bits, such as 4294967296, is dropped.
  if (std::from_chars(text.data() + at, text.data() + end, number).ec == std::errc())
    places_.push_back({number, Place::plain, static_cast<std::uint32_t>(at)});
}

// Of each object the last place stays.
void Document::sort_places() {
  // The sort must be stable, because the order among equal numbers tells which place is the
  // newest.
  if (!std::ranges::is_sorted(places_, {}, &Place::number)) std::ranges::stable_sort(places_, {}, &Place::number);
  const auto same = [](const Place& a, const Place& b) { return a.number == b.number; };
  // unique() keeps the first of equals, which from the back is the last one: 5 at 100, 5 at 900
  // and 7 at 300 become 5 at 900 and 7 at 300.
  const auto kept = std::unique(places_.rbegin(), places_.rend(), same);
  places_.erase(places_.begin(), kept.base());
  object_count.check(places_.size());
}

// Needs `places_` sorted. The pointer is good only until `places_` changes, as it does in scan().
Document::Place* Document::place_of(std::uint32_t number) {
  const auto place = std::ranges::lower_bound(places_, number, {}, &Place::number);
  return place == places_.end() || place->number != number ? nullptr : &*place;
}

void Document::merge_trailer(const Dict& dict) {
  for (const std::string_view key : {"Root", "Info", "Encrypt", "ID"}) {
    const Object* value = get(dict, key);
    // A key that is already there stays, so callers merge the newest dictionary first.
    if (value && !get(trailer_, key)) trailer_.emplace_back(key, *value);
  }
}

// Its dictionary is never packed, so that it can be read before any object stream.
void Document::read_encryption() {
  const Object* found = get(trailer_, "Encrypt");
  const auto* reference = found ? found->as<Reference>() : nullptr;
  // Goes to the place directly, not through find(), which could unpack object streams while the
  // key is still unknown.
  const Place* place = reference ? place_of(reference->number) : nullptr;
  const Object object = place && place->kind == Place::plain ? attempt([&] { return load(*place); }).value_or(Object{})
                                                             : (found ? *found : Object{});
  if (!object.dict()) return;
  const Dict& dict = *object.dict();
  const auto entry = [](const Dict* from, std::string_view key) {
    const Object* value = from ? get(*from, key) : nullptr;
    return value ? *value : Object{};
  };
  const auto text = [&](std::string_view key) {
    const Object value = entry(&dict, key);
    return value.string() ? *value.string() : std::string();
  };
  const auto method = [&](std::string_view of) {
    if (encryption_.version < 4) return Cipher::rc4;
    const Object filter = entry(&dict, of), filters = entry(&dict, "CF");
    // The name under "StrF" or "StmF" leads to an entry of "CF", whose "CFM" names the method:
    // "AESV2" there gives AES. A name that leads nowhere gives none, and the bytes are left as
    // they are.
    const Object own = filter.as<Name>() ? entry(filters.dict(), *filter.as<Name>()->bytes) : Object{};
    const Object name = entry(own.dict(), "CFM");
    if (name.is_name("V2")) return Cipher::rc4;
    return name.is_name("AESV2") || name.is_name("AESV3") ? Cipher::aes : Cipher::none;
  };
  encryption_ = {.version = number_or(dict, "V", 0),
                 .revision = number_or(dict, "R", 0),
                 .bits = number_or(dict, "Length", 40),
                 .permissions = number_or(dict, "P", 0),
                 .owner = text("O"),
                 .user = text("U"),
                 .user_key = text("UE")};
  if (const Object* ids = get(trailer_, "ID"); ids && ids->array() && !ids->array()->empty())
    if (const std::string* id = ids->array()->front().string()) encryption_.id = *id;
  if (const Object said = entry(&dict, "EncryptMetadata"); said.as<bool>())
    encryption_.encrypts_metadata = *said.as<bool>();
  // method() reads the version from `encryption_`, so these two lines must follow the assignment
  // above.
  encryption_.strings = method("StrF");
  encryption_.streams = method("StmF");
  // With another handler, or where a password is needed, the key stays empty, and load() then
  // decrypts nothing.
  if (entry(&dict, "Filter").is_name("Standard")) file_key_ = encryption_.key().value_or("");
}

// The newest trailer stands last.
void Document::read_trailers() {
  std::string_view before = file_.text();
  for (int i = 0; i < most_trailers && !budget_.exhausted(); ++i) {
    const std::size_t at = find_last(before, "trailer");
    if (at == before.npos) return;
    // The next search ends before this trailer, so the loop moves from the newest to older ones.
    before = before.substr(0, at);
    Lexer lexer = lexer_at(at + 7);
    const auto object = attempt([&] { return parse(lexer); });
    if (object && object->dict()) merge_trailer(*object->dict());
  }
}

void Document::search_cross_reference_streams() {
  int searched = 0;
  // From the highest object number down; the first value found for a key stays.
  for (auto place = places_.rbegin(); place != places_.rend() && searched < most_searched; ++place, ++searched) {
    if (budget_.exhausted()) return;
    // Reads only the object's dictionary, which spares the search for the stream's end in objects
    // of other types.
    if (!has_type(place->at, "XRef")) continue;
    const auto object = attempt([&] { return load(place->at); });
    if (object && object->stream()) merge_trailer(*object->dict());
  }
}

// One object, charged to the budget.
Object Document::parse(Lexer& lexer) {
  const std::uint64_t begin = lexer.pos;
  try {
    Object object = lexer.object();
    budget_.charge(lexer.pos - begin);
    budget_.check();
    return object;
  } catch (const FormatError&) {
    // An error costs more than the few bytes read before it, so that many tiny broken objects use
    // up the budget too.
    budget_.charge(lexer.pos - begin + failed_parse);
    throw;
  }
}

// The object below the header that the lexer is at, without the data of a stream.
Object Document::parse_below_header(Lexer& lexer) {
  budget_.check();
  const std::uint64_t begin = lexer.pos;
  // Skips the number and the generation, which load() reads for itself when it needs them.
  lexer.token();
  lexer.token();
  lexer.expect_keyword("obj");
  budget_.charge(lexer.pos - begin);
  return parse(lexer);
}

bool Document::has_type(std::uint64_t offset, std::string_view type) {
  Lexer lexer = lexer_at(offset);
  const auto object = attempt([&] { return parse_below_header(lexer); });
  const Object* found = object && object->dict() ? get(*object->dict(), "Type") : nullptr;
  return found && found->is_name(type);
}

Object Document::load(const Place& place) {
  Lexer lexer = lexer_at(place.at);
  // An offset that leads to some other object is an error, and in find() it can start the scan.
  if (core::read_number<std::uint32_t>(charged_token(lexer)) != place.number) throw damaged("wrong offset");
  return load(place.at);
}

Object Document::load(std::uint64_t offset) {
  Lexer lexer = lexer_at(offset);
  Cipher strings, streams;
  if (!file_key_.empty()) {
    // A copy reads the header for the object's keys, and `lexer` stays in front of it for
    // parse_below_header().
    Lexer header = lexer;
    const auto number = core::read_number<std::uint32_t>(charged_token(header)).value_or(0);
    const auto generation = core::read_number<std::uint16_t>(charged_token(header)).value_or(0);
    strings = encryption_.cipher(encryption_.strings, file_key_, number, generation);
    streams = encryption_.cipher(encryption_.streams, file_key_, number, generation);
    lexer.cipher = &strings;
  }
  Object object = parse_below_header(lexer);
  const auto* dict = object.as<std::shared_ptr<const Dict>>();
  if (!dict || charged_token(lexer) != "stream") return object;
  std::uint64_t begin = lexer.pos;
  // The line end behind "stream" is not data. It may be both characters or just one of them.
  if (file_.has(begin, "\r")) ++begin;
  if (file_.has(begin, "\n")) ++begin;
  const auto data = file_.slice(begin, stream_end(**dict, begin));
  if (!data) throw FormatError::truncated("PDF stream");
  budget_.charge(data->size());
  budget_.check();
  const Object* type = get(**dict, "Type");
  const bool is_plain =
      type && (type->is_name("XRef") || (type->is_name("Metadata") && !encryption_.encrypts_metadata));
  if (streams.method == Cipher::none || is_plain) return {std::make_shared<const Stream>(*dict, *data)};
  const auto decrypted = std::make_shared<const std::string>(streams.decrypt(data->text()));
  // The stream only views its data, so it also holds the decrypted string to keep those bytes
  // alive.
  return {std::make_shared<const Stream>(*dict, ByteView(*decrypted), decrypted)};
}

// By the declared length when "endstream" follows there, else at the next "endstream".
std::uint64_t Document::stream_end(const Dict& dict, std::uint64_t begin) {
  std::optional<std::int64_t> length;
  if (const Object* declared = get(dict, "Length")) {
    if (const auto* integer = declared->as<std::int64_t>()) length = *integer;
    const auto* reference = declared->as<Reference>();
    if (const Place* place = reference ? place_of(reference->number) : nullptr; place && place->kind == Place::plain) {
      // The referenced length is read without looking for stream data, so one that points back to
      // its own stream can't recurse.
      Lexer lexer = lexer_at(place->at);
      if (const auto object = attempt([&] { return parse_below_header(lexer); })) length = object->number();
    }
  }
  if (length && *length >= 0 && file_.slice(begin, begin + *length)) {
    Lexer lexer = lexer_at(begin + *length);
    if (charged_token(lexer) == "endstream") return begin + *length;
  }

  const std::string_view text = file_.text();
  // Collected once for the file. Many streams with wrong lengths then cost a binary search apiece,
  // not a pass over the file.
  if (!stream_ends_) {
    stream_ends_.emplace();
    for (std::size_t at = 0; (at = text.find("endstream", at)) != text.npos; at += 9) stream_ends_->push_back(at);
  }
  const auto found = std::lower_bound(stream_ends_->begin(), stream_ends_->end(), begin);
  if (found == stream_ends_->end()) throw FormatError::truncated("PDF stream");
  std::uint64_t end = *found;
  // One line end before "endstream" belongs to the keyword, not the data.
  if (end > begin && text[end - 1] == '\n') --end;
  if (end > begin && text[end - 1] == '\r') --end;
  return end;
}

Object Document::from_trailer(std::string_view key) {
  const Object* value = get(trailer_, key);
  return value ? resolve(*value) : Object{};
}

Object Document::resolve(Object object) {
  for (int depth = 0; const auto* reference = object.as<Reference>(); ++depth) {
    // Ends references that lead in a circle: after 17 lookups the result is null.
    if (depth > most_references) return {};
    object = find(reference->number);
  }
  return object;
}

Object Document::get_resolved(const Object& dict, std::string_view key) {
  const Object* value = dict.dict() ? get(*dict.dict(), key) : nullptr;
  return value ? resolve(*value) : Object{};
}

Object Document::find(std::uint32_t number) {
  if (!packed_) unpack_all();
  const Place* place = place_of(number);
  if (place && place->kind == Place::plain)
    if (auto object = attempt([&] { return load(*place); })) return std::move(*object);
  if (place && place->kind == Place::packed && !is_scanned_ && !packed_->contains(number))
    if (const Place* stream = place_of(place->at)) unpack(*stream);
  const auto found = packed_->find(number);
  if (found != packed_->end()) return found->second;
  // A number without a place, or a deleted one, is simply null and no sign of damage. After a scan
  // there is nothing more to try.
  if (is_scanned_ || !place || place->kind == Place::deleted || budget_.exhausted()) return {};
  // Here the place is known but gives no object, so the cross-references are wrong. The second
  // find() can't come back to this line, as `is_scanned_` is now true.
  scan();
  return find(number);
}

// Only of a scanned file: the last object streams come first, and what they hold is as new as they are.
void Document::unpack_all() {
  // Set before the early returns below, because find() looks into the map afterwards in each case.
  packed_.emplace();
  std::vector<Place> streams;
  for (const Place& place : places_) {
    if (budget_.exhausted()) return;
    if (has_type(place.at, "ObjStm")) streams.push_back(place);
  }
  // Sorted by offset and walked backwards, the last stream in the file comes first. unpack() skips
  // numbers already kept, so the newest object stays.
  std::ranges::sort(streams, {}, &Place::at);
  for (const Place& stream : streams | std::views::reverse) {
    if (budget_.exhausted() || allowance_ == 0) return;
    unpack(stream);
  }
}

void Document::unpack(const Place& stream) {
  const auto object = attempt([&] { return load(stream); });
  if (!object || !object->stream()) return;
  std::string decoded;
  try {
    decoded = stream_data(*object->stream(), allowance_);
  } catch (const FormatError&) { return; }
  const std::uint64_t stored = object->stream()->data.size();
  // Decoded bytes are charged when parsed, but the budget was made for the file's size. A stream
  // that grows from 1000 to 5000 bytes raises the limit by 8000.
  if (decoded.size() > stored) budget_.limit += 2 * (decoded.size() - stored);
  unpack(stream, *object->dict(), decoded);
}

// An object stream starts with pairs of an object's number and its place behind "First".
void Document::unpack(const Place& stream, const Dict& dict, const std::string& decoded) {
  // A negative count reads nothing, and a negative "First" is taken as 0.
  const std::int64_t count = std::min(number_or(dict, "N", 0), most_packed);
  const std::uint64_t first = std::max<std::int64_t>(number_or(dict, "First", 0), 0);
  const auto count_parsed = [&](const Lexer& lexer) {
    unpacked_ += lexer.parsed;
    // The total runs over all object streams. Once it is too high, this charge uses up the whole
    // budget and so ends the loops.
    if (unpacked_ > most_unpacked) budget_.charge(budget_.limit + 1);
  };

  std::vector<std::pair<std::uint32_t, std::uint64_t>> places;
  Lexer header(decoded, 0, &budget_);
  for (std::int64_t i = 0; i < count; ++i) {
    const auto number = attempt([&] { return header.object(); }), offset = attempt([&] { return header.object(); });
    const auto* n = number ? number->as<std::int64_t>() : nullptr;
    const auto* o = offset ? offset->as<std::int64_t>() : nullptr;
    // A broken pair ends the list, since what follows can't be told apart any more. The pairs
    // before it are still used.
    if (!n || !o) break;
    if (*n >= 0 && *n <= UINT32_MAX && *o >= 0) places.emplace_back(*n, *o);
  }
  budget_.charge(header.pos);
  count_parsed(header);

  for (const auto& [number, offset] : places) {
    if (budget_.exhausted()) return;
    // Written as a subtraction so that no sum can overflow: with 105 bytes, an offset of 10 and a
    // "First" of 100, 100 >= 95 passes the object over.
    if (offset >= decoded.size() || first >= decoded.size() - offset || packed_->contains(number)) continue;
    Place* place = place_of(number);
    // The cross-references must name this very stream, or its copy of the object is an outdated
    // one. A scan has no such entry to go by.
    const bool is_current = is_scanned_ || (place && place->kind == Place::packed && place->at == stream.number);
    if (!is_current) continue;
    // This lexer gets no cipher, as load() has already decrypted the stream as a whole.
    Lexer lexer(decoded, first + offset, &budget_);
    auto object = attempt([&] {
      packed_entries_.add(packed_entry);
      return parse(lexer);
    });
    if (object) packed_->emplace(number, std::move(*object));
    // A plain copy that stands before the stream is older. Marking it packed makes find() take the
    // one kept here: with the copy at 500 and the stream at 9000, the stream's wins.
    if (object && is_scanned_ && place && place->at < stream.at) place->kind = Place::packed;
    count_parsed(lexer);
  }
}

}  // namespace formats::pdf
