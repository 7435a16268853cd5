#include "core/formats/pdf/document.h"

#include <algorithm>
#include <charconv>
#include <cstring>

#include "core/formats/error.h"
#include "core/formats/pdf/stream.h"

namespace formats::pdf {
namespace {

constexpr Limit object_count{"PDF object count", 2'000'000};
constexpr std::uint64_t header_window = 1024, most_digits = 10;
constexpr int most_trailers = 64, most_cross_references = 64, most_searched = 10'000, most_references = 16;
constexpr std::int64_t most_packed = 1'000'000;      // in one object stream
constexpr std::uint64_t most_unpacked = 16'000'000;  // objects read from all object streams, also those not kept
constexpr std::uint64_t packed_entry = 3;            // what the place of a kept object counts for
constexpr std::uint64_t failed_parse = 1000;         // bytes that could be read in the time that an error takes

// Like text.rfind(word), many times faster over a large file.
std::size_t find_last(std::string_view text, std::string_view word) {
  while (text.size() >= word.size()) {
    const auto* found = static_cast<const char*>(memrchr(text.data(), word[0], text.size() - word.size() + 1));
    if (!found) break;
    const std::size_t at = found - text.data();
    if (text.substr(at).starts_with(word)) return at;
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
  try {
    return read();
  } catch (const FormatError&) { return {}; }
}

std::int64_t number_or(const Dict& dict, std::string_view key, std::int64_t otherwise) {
  const Object* value = get(dict, key);
  return value ? value->number().value_or(otherwise) : otherwise;
}

}  // namespace

Document::Document(ByteView file) : file_(file), budget_{8 * file.size() + 1'048'576} {
  input_file.check(file.size());
  if (file.first(header_window + 5).text().find("%PDF-") == std::string_view::npos)
    throw FormatError::not_container("missing %PDF- header");
  find_headers();
  read_trailers();
  if (!budget_.exhausted()) read_cross_reference_streams();
  if (!get(trailer_, "Root")) search_cross_reference_streams();
  budget_.check();
}

void Document::find_headers() {
  const std::string_view text = file_.text();
  std::size_t sort_at = 2 * object_count.most;
  for (std::size_t at = 0; (at = text.find("obj", at)) != text.npos; at += 3) {
    add_header(at);
    if (headers_.size() < sort_at) continue;
    sort_headers();
    sort_at = headers_.size() + 2 * object_count.most;
  }
  sort_headers();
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
    const std::uint64_t end = at;
    while (at > 0 && end - at <= most_digits && text[at - 1] >= '0' && text[at - 1] <= '9') --at;
    return at < end && end - at <= most_digits;
  };
  if (keyword + 3 < text.size() && is_regular(text[keyword + 3])) return;
  if (!pass_white_space() || !pass_digits() || !pass_white_space()) return;
  const std::uint64_t end = at;
  if (!pass_digits() || (at > 0 && is_regular(text[at - 1]))) return;
  std::uint32_t number = 0;
  if (std::from_chars(text.data() + at, text.data() + end, number).ec == std::errc())
    headers_.push_back({number, static_cast<std::uint32_t>(at)});
}

void Document::sort_headers() {
  if (!std::is_sorted(headers_.begin(), headers_.end())) std::sort(headers_.begin(), headers_.end());
  const auto same = [](const Header& a, const Header& b) { return a.number == b.number; };
  const auto kept = std::unique(headers_.rbegin(), headers_.rend(), same);  // from behind: the last ones stay
  headers_.erase(headers_.begin(), kept.base());
  object_count.check(headers_.size());
}

std::optional<std::uint64_t> Document::offset_of(std::uint32_t number) const {
  const auto header = std::lower_bound(headers_.begin(), headers_.end(), Header{number, 0});
  if (header == headers_.end() || header->number != number) return {};
  return header->offset;
}

void Document::merge_trailer(const Dict& dict) {
  for (const std::string_view key : {"Root", "Info", "Encrypt", "ID"}) {
    const Object* value = get(dict, key);
    if (value && !get(trailer_, key)) trailer_.emplace_back(key, *value);
  }
}

// The newest trailer stands last.
void Document::read_trailers() {
  std::string_view before = file_.text();
  for (int i = 0; i < most_trailers && !budget_.exhausted(); ++i) {
    const std::size_t at = find_last(before, "trailer");
    if (at == before.npos) return;
    before = before.substr(0, at);
    Lexer lexer = lexer_at(at + 7);
    const auto object = attempt([&] { return parse(lexer); });
    if (object && object->dict()) merge_trailer(*object->dict());
  }
}

void Document::read_cross_reference_streams() {
  const std::size_t at = find_last(file_.text(), "startxref");
  if (at == std::string_view::npos) return;
  const auto start = attempt([&] { return lexer_at(at + 9).object(); });
  auto offset = start ? start->number() : std::nullopt;
  for (int i = 0; i < most_cross_references && offset && *offset >= 0; ++i) {
    const auto object = attempt([&] { return load(*offset); });
    if (!object || !object->stream()) return;  // a plain table, or damaged
    merge_trailer(*object->dict());
    const Object* previous = get(*object->dict(), "Prev");
    offset = previous ? previous->number() : std::nullopt;
  }
}

void Document::search_cross_reference_streams() {
  int searched = 0;
  for (auto header = headers_.rbegin(); header != headers_.rend() && searched < most_searched; ++header, ++searched) {
    if (budget_.exhausted()) return;
    if (!has_type(header->offset, "XRef")) continue;
    const auto object = attempt([&] { return load(header->offset); });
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
    budget_.charge(lexer.pos - begin + failed_parse);
    throw;
  }
}

// The object below the header that the lexer is at, without the data of a stream.
Object Document::parse_below_header(Lexer& lexer) {
  budget_.check();
  lexer.token();
  lexer.token();
  lexer.expect_keyword("obj");
  return parse(lexer);
}

bool Document::has_type(std::uint64_t offset, std::string_view type) {
  Lexer lexer = lexer_at(offset);
  const auto object = attempt([&] { return parse_below_header(lexer); });
  const Object* found = object && object->dict() ? get(*object->dict(), "Type") : nullptr;
  return found && found->is_name(type);
}

Object Document::load(std::uint64_t offset) {
  Lexer lexer = lexer_at(offset);
  Object object = parse_below_header(lexer);
  const auto* dict = object.as<std::shared_ptr<const Dict>>();
  if (!dict || charged_token(lexer) != "stream") return object;
  std::uint64_t begin = lexer.pos;
  if (file_.has(begin, "\r")) ++begin;
  if (file_.has(begin, "\n")) ++begin;
  const auto data = file_.slice(begin, stream_end(**dict, begin));
  if (!data) throw FormatError::truncated("PDF stream");
  budget_.charge(data->size());
  budget_.check();
  return {std::make_shared<const Stream>(*dict, *data)};
}

// By the declared length when "endstream" follows there, else at the next "endstream".
std::uint64_t Document::stream_end(const Dict& dict, std::uint64_t begin) {
  std::optional<std::int64_t> length;
  if (const Object* declared = get(dict, "Length")) {
    if (const auto* integer = declared->as<std::int64_t>()) length = *integer;
    const auto* reference = declared->as<Reference>();
    if (const auto offset = reference ? offset_of(reference->number) : std::nullopt) {
      Lexer lexer = lexer_at(*offset);
      if (const auto object = attempt([&] { return parse_below_header(lexer); })) length = object->number();
    }
  }
  if (length && *length >= 0 && file_.slice(begin, begin + *length)) {
    Lexer lexer = lexer_at(begin + *length);
    if (charged_token(lexer) == "endstream") return begin + *length;
  }

  const std::string_view text = file_.text();
  if (!stream_ends_) {
    stream_ends_.emplace();
    for (std::size_t at = 0; (at = text.find("endstream", at)) != text.npos; at += 9) stream_ends_->push_back(at);
  }
  const auto found = std::lower_bound(stream_ends_->begin(), stream_ends_->end(), begin);
  if (found == stream_ends_->end()) throw FormatError::truncated("PDF stream");
  std::uint64_t end = *found;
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
    if (depth > most_references) return {};
    const std::uint32_t number = reference->number;
    const auto offset = offset_of(number);
    auto loaded = offset ? attempt([&] { return load(*offset); }) : std::nullopt;
    object = loaded ? std::move(*loaded) : packed(number);
  }
  return object;
}

Object Document::get_resolved(const Object& dict, std::string_view key) {
  const Object* value = dict.dict() ? get(*dict.dict(), key) : nullptr;
  return value ? resolve(*value) : Object{};
}

Object Document::packed(std::uint32_t number) {
  if (!packed_) {
    packed_.emplace();
    unpack_all();
  }
  const auto found = packed_->find(number);
  return found == packed_->end() ? Object{} : found->second;
}

void Document::unpack_all() {
  std::uint64_t allowance = decoded_bytes;
  for (const Header& header : headers_) {
    if (budget_.exhausted() || allowance == 0) return;
    if (!has_type(header.offset, "ObjStm")) continue;
    const auto object = attempt([&] { return load(header.offset); });
    if (!object || !object->stream()) continue;
    std::string decoded;
    try {
      decoded = stream_data(*object->stream(), allowance);
    } catch (const FormatError&) { continue; }
    const std::uint64_t stored = object->stream()->data.size();
    if (decoded.size() > stored) budget_.limit += 2 * (decoded.size() - stored);
    unpack(*object->stream(), decoded);
  }
}

// An object stream starts with pairs of an object's number and its place behind "First".
void Document::unpack(const Stream& stream, const std::string& decoded) {
  const std::int64_t count = std::min(number_or(*stream.dict, "N", 0), most_packed);
  const std::uint64_t first = std::max<std::int64_t>(number_or(*stream.dict, "First", 0), 0);
  const auto count_parsed = [&](const Lexer& lexer) {
    unpacked_ += lexer.parsed;
    if (unpacked_ > most_unpacked) budget_.charge(budget_.limit + 1);
  };

  std::vector<std::pair<std::uint32_t, std::uint64_t>> places;
  Lexer header(decoded, 0, &budget_);
  for (std::int64_t i = 0; i < count; ++i) {
    const auto number = attempt([&] { return header.object(); }), offset = attempt([&] { return header.object(); });
    const auto* n = number ? number->as<std::int64_t>() : nullptr;
    const auto* o = offset ? offset->as<std::int64_t>() : nullptr;
    if (!n || !o) break;
    if (*n >= 0 && *n <= UINT32_MAX && *o >= 0) places.emplace_back(*n, *o);
  }
  budget_.charge(header.pos);
  count_parsed(header);

  for (const auto& [number, offset] : places) {
    if (budget_.exhausted()) return;
    if (offset >= decoded.size() || first >= decoded.size() - offset || packed_->contains(number)) continue;
    Lexer lexer(decoded, first + offset, &budget_);
    auto object = attempt([&] {
      packed_entries_.add(packed_entry);
      return parse(lexer);
    });
    if (object) packed_->emplace(number, std::move(*object));
    count_parsed(lexer);
  }
}

}  // namespace formats::pdf
