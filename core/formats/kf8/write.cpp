/*
 * Builds a KF8 book as one PalmDB file in memory. The book is checked first, because later steps
 * index its parts without looking again. All text is then joined into one string, and the tables
 * and the header count their positions in it. Records are listed in file order while their numbers
 * are noted; the header names those numbers, so it is made last and put in the place kept for it
 * at the front. Images are only borrowed, so the book has to stay unchanged until the file is put
 * together.
 */
#include "core/formats/kf8/write.h"

#include <deque>
#include <future>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/base/words.h"
#include "core/formats/bytes.h"
#include "core/formats/error.h"
#include "core/formats/kf8/indx.h"
#include "core/formats/kf8/links.h"
#include "core/formats/mobi.h"
#include "core/formats/mobi_write.h"
#include "core/formats/palmdoc.h"
#include "core/formats/text.h"

namespace formats::kf8 {
namespace {

constexpr std::uint64_t text_record_size = 4096;
constexpr std::uint32_t no_record = mobi::none;

constexpr Limit part_count{"KF8 file count", 10'000};
constexpr Limit toc_entries{"TOC entry count", 10'000};
// 65,535 records of 4096 bytes, because the header has 16 bits for the number of text records.
constexpr Limit text_length{"KF8 text length", 0xFFFF000};
// Has to stay below 65,536, because the file header holds the count in two bytes.
constexpr Limit palm_records{"PalmDB record count", 60'000};
constexpr Limit palmdb_size{"PalmDB file size", 0xFFFFFFFF};

bool is_continuation(char byte) { return (byte & 0xC0) == 0x80; }

// The later steps rely on this: toc_table takes parts by entry.part unchecked. An insert offset
// equal to the skeleton's size is allowed and puts the fragment at its end.
void check_book(const NewBook& book) {
  if (book.parts.empty()) throw FormatError::malformed("KF8 book", "no parts");
  part_count.check(book.parts.size());
  for (std::size_t i = 0; i < book.parts.size(); ++i) {
    const auto& [skeleton, fragment, at] = book.parts[i];
    // A continuation byte at the offset means that the fragment would land in the middle of a
    // character.
    if (at > skeleton.size() || (at < skeleton.size() && is_continuation(skeleton[at]))) {
      throw FormatError::malformed("KF8 part",
                                   "insert offset of part " + std::to_string(i) + " is outside its skeleton");
    }
  }
  toc_entries.check(book.toc.size());
  for (const auto& entry : book.toc)
    if (entry.part >= book.parts.size())
      throw FormatError::malformed("KF8 TOC", "entry " + entry.label + " names a missing part");
  for (const auto image : {book.cover, book.thumbnail})
    if (image && *image >= book.resources.size())
      throw FormatError::malformed("KF8 book", "cover/thumbnail index out of range");
}

struct Span {
  std::uint64_t begin = 0, end = 0;
};

// All text of the book in one: the parts, each skeleton before its fragment, then the other flows.
struct Text {
  std::string bytes;
  std::vector<Span> skeletons;  // of the parts
  std::vector<Span> flows;
};

Text assemble(const NewBook& book) {
  Text text;
  std::uint64_t length = 0;
  for (const auto& part : book.parts) length += part.skeleton.size() + part.fragment.size();
  for (const auto& flow : book.flows) length += flow.size();
  text_length.check(length);
  text.bytes.reserve(length);
  // Skeletons of 100 and 80 bytes with fragments of 50 and 20 give the skeleton spans 0-100 and
  // 150-230, and flow 0 ends at 250.
  for (const auto& part : book.parts) {
    const std::uint64_t begin = text.bytes.size();
    text.bytes += part.skeleton;
    text.skeletons.push_back({begin, text.bytes.size()});
    text.bytes += part.fragment;
  }
  text.flows.push_back({0, text.bytes.size()});
  for (const auto& flow : book.flows) {
    text.bytes += flow;
    text.flows.push_back({text.flows.back().end, text.bytes.size()});
  }
  return text;
}

// Gives the compressed text, then the plain bytes that finish a split character, then one byte
// with their number, which is there even when it is 0. The header announces this tail at offset
// 240.
std::string text_record(std::string_view text, std::uint64_t begin) {
  const std::uint64_t end = begin + text_record_size;
  std::string record = palmdoc::compress(text.substr(begin, text_record_size));
  // The rest of a character that the cut split.
  char rest = 0;
  // A UTF-8 character has at most three continuation bytes. If a three-byte one starts at the last
  // of the 4096 bytes, two bytes are added and the count is 2. The next record still begins with
  // the same two, since the cuts stay at multiples of 4096.
  for (; rest < 3 && end + rest < text.size() && is_continuation(text[end + rest]); ++rest) record += text[end + rest];
  return record += rest;
}

// They know nothing of each other, and to compress them is most of the work of a conversion.
std::vector<std::string> text_records(std::string_view text, const core::Stop& stop) {
  constexpr std::uint64_t threads = 4;
  // Rounded up: 4097 bytes make two records, an empty text none.
  std::vector<std::string> records((text.size() + text_record_size - 1) / text_record_size);
  std::vector<std::future<void>> shares;
  for (std::uint64_t first = 0; first < threads; ++first) {
    // Share 1 takes records 1, 5, 9 and so on. The vector has its final size and no two shares
    // write the same element, so they need no lock.
    shares.push_back(std::async([&, first] {
      for (std::uint64_t i = first; i < records.size(); i += threads) {
        core::check(stop);
        records[i] = text_record(text, i * text_record_size);
      }
    }));
  }
  // Passes on what a share threw. The other futures still wait for their work when they are
  // destroyed, and that comes before `records` goes, because it was declared first.
  for (auto& share : shares) share.get();
  return records;
}

// Each entry is named by the place in flow 0 where the fragment goes in: a skeleton that begins at
// 150 with an insert offset of 40 gives 190. The text limit keeps positions to nine digits, so
// they fit the width of 10.
std::vector<std::string> fragment_table(const NewBook& book, const Text& text) {
  std::vector<indx::NewEntry> entries;
  indx::Strings selectors;
  for (std::size_t i = 0; i < book.parts.size(); ++i) {
    const std::uint64_t selector = selectors.add("P-//*[@aid='" + body_aid(i) + "']");
    entries.push_back({core::padded(text.skeletons[i].begin + book.parts[i].insert_offset, 10),
                       {{2, {selector}}, {3, {i}}, {4, {i}}, {6, {0, book.parts[i].fragment.size()}}}});
  }
  return indx::encode({{2, 1}, {3, 1}, {4, 1}, {6, 2}}, entries, selectors.take_records());
}

std::vector<std::string> skeleton_table(const Text& text) {
  std::vector<indx::NewEntry> entries;
  entries.reserve(text.skeletons.size());
  // entries.size() is still the number of entries before this one, so the names count from 0 and
  // match the part indices.
  for (const auto& [begin, end] : text.skeletons)
    entries.push_back({"SKEL" + core::padded(entries.size(), 10), {{1, {1}}, {6, {begin, end - begin}}}});
  return indx::encode({{1, 1, 2}, {6, 2, 2}}, entries, {});  // a Kindle wants both twice
}

// `parent` and `children` are indices in book.toc, while the links in the table are made of
// `place`.
struct TocNode {
  std::uint64_t position = 0, length = 0, depth = 0;
  std::optional<std::size_t> parent;
  std::vector<std::size_t> children;
  std::size_t place = 0;  // in the table
};

// The stack `open` holds the latest entry and its ancestors. An entry pops whatever is at least as
// deep as its level and becomes a child of what is left. Its depth is the parent's plus one, so
// skipped levels close up: levels 0, 3, 1 give depths 0, 1, 1. Levels above 6 count as 6, so no
// entry gets deeper than that.
std::vector<TocNode> toc_tree(const std::vector<NewTocEntry>& toc) {
  std::vector<TocNode> nodes(toc.size());
  std::vector<std::size_t> open;
  for (std::size_t i = 0; i < toc.size(); ++i) {
    while (!open.empty() && nodes[open.back()].depth >= std::min(toc[i].level, 6u)) open.pop_back();
    if (!open.empty()) {
      nodes[i].parent = open.back();
      nodes[i].depth = nodes[open.back()].depth + 1;
      nodes[open.back()].children.push_back(i);
    }
    open.push_back(i);
  }
  return nodes;
}

std::vector<std::string> toc_table(const NewBook& book, const Text& text) {
  auto nodes = toc_tree(book.toc);
  // An offset past the fragment counts as its end. The position and tag 6 both use this value, so
  // they agree.
  const auto offset = [&](std::size_t i) {
    return std::min<std::uint64_t>(book.toc[i].offset, book.parts[book.toc[i].part].fragment.size());
  };
  for (std::size_t i = 0; i < nodes.size(); ++i) {
    const std::uint64_t part = book.toc[i].part;
    nodes[i].position = text.skeletons[part].begin + book.parts[part].insert_offset + offset(i);
  }
  // An entry reaches up to the next one with a greater position. What lies between was passed over for the same reason.
  std::vector<std::size_t> next(nodes.size());
  // Runs backwards, so that `next` is known for the later entries and can be jumped along. With
  // positions 10, 5, 7, 30 the first entry passes over 5 and 7 to 30 and gets length 20.
  for (std::size_t i = nodes.size(); i-- > 0;) {
    next[i] = i + 1;
    while (next[i] < nodes.size() && nodes[next[i]].position <= nodes[i].position) next[i] = next[next[i]];
    const std::uint64_t end = next[i] < nodes.size() ? nodes[next[i]].position : text.flows[0].end;
    // Only an entry at the very end of the text has nothing behind it. It gets 1 rather than 0.
    nodes[i].length = end > nodes[i].position ? end - nodes[i].position : 1;
  }
  // Level by level, so that the children of an entry stand side by side.
  std::vector<std::size_t> order;
  for (std::size_t i = 0; i < nodes.size(); ++i)
    if (!nodes[i].parent) order.push_back(i);
  // `order` is result and queue at once and grows while the loop runs. Roots A and D, where A has
  // B and C and D has E, come out as A, D, B, C, E. `node` refers into `nodes`, so the insert
  // leaves it valid.
  for (std::size_t place = 0; place < order.size(); ++place) {
    auto& node = nodes[order[place]];
    node.place = place;
    order.insert(order.end(), node.children.begin(), node.children.end());
  }

  const std::size_t digits = std::max<std::size_t>(3, std::to_string(nodes.size()).size());
  std::vector<indx::NewEntry> entries;
  indx::Strings labels;
  for (const std::size_t i : order) {
    const auto& node = nodes[i];
    indx::NewEntry entry{core::padded(node.place, digits),
                         {{1, {node.position}},
                          {2, {node.length}},
                          {3, {labels.add(book.toc[i].label)}},
                          {4, {node.depth}},
                          {6, {book.toc[i].part, offset(i)}}}};
    // These are places in the table, not indices in book.toc. Siblings stand side by side, so the
    // first and the last child name them all.
    if (node.parent) entry.tags.push_back({21, {nodes[*node.parent].place}});
    if (!node.children.empty()) {
      entry.tags.push_back({22, {nodes[node.children.front()].place}});
      entry.tags.push_back({23, {nodes[node.children.back()].place}});
    }
    entries.push_back(std::move(entry));
  }
  return indx::encode({{1, 1}, {2, 1}, {3, 1}, {4, 1}, {6, 2}, {21, 1}, {22, 1}, {23, 1}}, entries,
                      labels.take_records());
}

std::string numbers(std::string mark, std::initializer_list<std::uint32_t> values) {
  for (const std::uint32_t value : values) append_u32be(mark, value);
  return mark;
}

std::string flow_record(const Text& text) {
  // The spans begin at byte 12, behind the mark and two numbers. Flow 0 has to come first:
  // mobi::text_lengths takes its end from byte 16.
  std::string record = numbers("FDST", {12, static_cast<std::uint32_t>(text.flows.size())});
  for (const auto& [begin, end] : text.flows) {
    append_u32be(record, begin);
    append_u32be(record, end);
  }
  return record;
}

// In rising order of their types.
std::string metadata_block(const NewBook& book) {
  const auto& metadata = book.metadata;
  std::vector<mobi::ExthRecord> records;
  const auto add = [&](std::uint32_t type, std::string_view text) {
    if (const auto trimmed = core::trim(text); !trimmed.empty()) records.push_back({type, std::string(trimmed)});
  };
  const auto add_all = [&](std::uint32_t type, const auto& texts) {
    for (const auto& text : texts) add(type, text);
  };
  const auto add_some = [&](std::uint32_t type, const std::optional<std::string>& text) {
    if (text) add(type, *text);
  };
  const auto add_number = [&](std::uint32_t type, std::uint64_t number) {
    records.push_back({type, numbers("", {static_cast<std::uint32_t>(number)})});
  };
  namespace exth = mobi::exth;
  add_all(exth::author, metadata.authors);
  add_some(exth::publisher, metadata.publisher);
  add_some(exth::description, metadata.description);
  add_all(exth::isbn, metadata.isbns);
  add_all(exth::subject, metadata.subjects);
  add_some(exth::published, metadata.published);
  add_some(exth::contributor, metadata.contributor);
  add_some(exth::rights, metadata.rights);
  add_some(exth::asin, metadata.asin);
  add_number(exth::resource_count, book.resources.size());
  if (book.cover) {
    // The link counts from 1, the number in the next record from 0: cover 0 is linked as 1.
    add(exth::cover_link, "kindle:embed:" + base32(*book.cover + 1, 4));
    add_number(exth::cover, *book.cover);
  }
  if (book.thumbnail) add_number(exth::thumbnail, *book.thumbnail);
  if (book.cover) add_number(exth::fake_cover, 0);
  add(exth::content_type, metadata.cde_type.value_or("EBOK"));
  add(exth::title, metadata.title);
  add_some(exth::second_asin, metadata.asin);
  add_some(exth::language, metadata.language);
  if (metadata.has_vertical_lines) add(exth::writing_mode, "vertical-rl");
  if (metadata.right_to_left) add(exth::page_direction, "rtl");
  return mobi::encode_exth(records);
}

// Only what stands before the first - or _ counts, in either case: "de-AT" gives 7. An unknown or
// empty language gives 0.
std::uint32_t locale_code(std::string_view language) {
  constexpr std::pair<std::string_view, std::uint32_t> codes[] = {
      {"ar", 1},  {"ca", 3},  {"zh", 4},  {"cs", 5},  {"da", 6},  {"de", 7},  {"el", 8},  {"en", 9},  {"es", 10},
      {"fi", 11}, {"fr", 12}, {"he", 13}, {"hu", 14}, {"it", 16}, {"ja", 17}, {"ko", 18}, {"nl", 19}, {"nb", 20},
      {"no", 20}, {"nn", 20}, {"pl", 21}, {"pt", 22}, {"ru", 25}, {"sv", 29}, {"tr", 31}};
  const std::string primary = core::lower_ascii(language.substr(0, language.find_first_of("-_")));
  const auto* code = std::ranges::find(codes, primary, &std::pair<std::string_view, std::uint32_t>::first);
  return code == std::end(codes) ? 0 : code->second;
}

// At most 31 ASCII characters, which leaves a zero at the end of the 32-byte name field. Any other
// character becomes one underscore, so "Über 1" gives "_ber_1". A title without a single ASCII
// letter or digit gives "book".
std::string database_name(std::string_view title) {
  std::string name;
  bool is_blank = true;
  title = core::cut(title, 31);
  for (std::size_t at = 0; at < title.size();) {
    const char32_t c = core::next_character(title, at);
    const bool kept = (c >= '0' && c <= '9') || (c >= 'A' && c <= 'Z') || (c >= 'a' && c <= 'z');
    name += kept ? static_cast<char>(c) : '_';
    if (kept) is_blank = false;
  }
  return is_blank ? "book" : name;
}

// The numbers of the records that the header names.
struct Places {
  std::uint64_t text_records = 0, fragments = 0, skeletons = 0, toc = no_record, images = no_record, flows = 0;
  std::uint64_t flis = 0, fcis = 0;
};

// Needs the final places, so it runs after the other records are added. The result is 280 fixed
// bytes, the metadata, the title and zeros up to a multiple of 4.
std::string header_record(const NewBook& book, const Text& text, const Places& places) {
  constexpr std::uint64_t size = 280;
  const std::string metadata = metadata_block(book);
  const std::string& title = book.metadata.title;
  // Pairs of an offset and a 32-bit value. The length at 20 is counted from 16, hence 264. Three
  // text records give 0x00031000 at 8.
  const std::pair<std::uint64_t, std::uint64_t> fields[] = {
      {0, 2 << 16},  // PalmDOC
      {4, text.bytes.size()},
      {8, places.text_records << 16 | text_record_size},
      {20, size - 16},
      {24, 2},  // a book
      {28, mobi::utf8},
      {32, book.unique_id},
      {36, 8},                 // KF8
      {80, places.fragments},  // the first record that is no text
      {84, size + metadata.size()},
      {88, title.size()},
      {92, locale_code(book.metadata.language.value_or(""))},
      {104, 8},
      {108, places.images},
      {128, 0x40},  // metadata follows
      {164, no_record},
      {168, no_record},  // no protection
      {192, places.flows},
      {196, text.flows.size()},
      {200, places.fcis},
      {204, 1},
      {208, places.flis},
      {212, 1},
      {224, no_record},
      {232, no_record},
      {236, no_record},
      {240, 1},  // each text record ends with the rest of a split character
      {244, places.toc},
      {248, places.fragments},
      {252, places.skeletons},
      {256, no_record},
      {260, no_record},
      {264, no_record},
      {272, no_record},
  };
  std::string record(size, '\0');
  record.replace(16, 4, "MOBI");
  // Fills bytes 40 to 79, which no field below touches.
  record.replace(40, 40, 40, '\xFF');  // other indices: none
  for (const auto& [at, value] : fields) put_u32be(record, at, value);
  record += metadata;
  record += title;
  record.append(2, '\0');
  record.resize((record.size() + 3) / 4 * 4);
  return record;
}

// Every file says the same date, so that the same book gives the same bytes.
constexpr std::uint32_t date = 1'767'225'600;  // 2026-01-01

std::string palmdb_file(std::string_view name, const std::vector<std::string_view>& records, const core::Stop& stop) {
  std::string file(78, '\0');
  file.replace(0, name.size(), name);
  put_u32be(file, 36, date);
  put_u32be(file, 40, date);
  file.replace(60, 8, "BOOKMOBI");
  // The ids below are 2 * i, so the last is 2n - 2 and this number lies above them all.
  put_u32be(file, 68, 2 * records.size() - 1);
  put_u32be(file, 74, records.size());  // two bytes of it, behind two zeros
  // Where the first record starts: with ten records 78 + 80 + 2 = 160. Offsets are summed up here
  // and the bytes copied later, so both loops have to keep the same order.
  std::uint64_t offset = 78 + 8 * records.size() + 2;
  for (std::size_t i = 0; i < records.size(); ++i) {
    palmdb_size.check(offset);
    append_u32be(file, offset);
    append_u32be(file, 2 * i);
    offset += records[i].size();
  }
  palmdb_size.check(offset);
  // The readers put the same limit on their input, so a bigger file could not be read back.
  input_file.check(offset);
  file.reserve(offset);
  file.append(2, '\0');
  for (const auto record : records) {
    core::check(stop);
    file += record;
  }
  return file;
}

// The records of the file. The images stay where they are.
class Records {
 public:
  // A deque does not move its elements when it grows at the end, so the views in records_ stay
  // valid. In a vector, short strings would move together with their bytes.
  std::uint64_t add(std::string record) { return borrow(owned_.emplace_back(std::move(record))); }
  // Keeps only the view, so the bytes have to outlive the list.
  std::uint64_t borrow(std::string_view record) {
    records_.push_back(record);
    return records_.size() - 1;
  }
  std::uint64_t add_table(std::vector<std::string> table) {  // gives its first record
    const std::uint64_t first = records_.size();
    for (auto& record : table) add(std::move(record));
    return first;
  }
  std::vector<std::string_view>& list() { return records_; }

 private:
  std::deque<std::string> owned_;
  std::vector<std::string_view> records_;
};

}  // namespace

std::string write(const NewBook& book, const core::Stop& stop) {
  check_book(book);
  const Text text = assemble(book);
  const auto length = static_cast<std::uint32_t>(text.bytes.size());

  Places places;
  Records records;
  // Takes number 0 now, so that the numbers noted below are already final.
  records.borrow({});  // the header's place
  records.add_table(text_records(text.bytes, stop));
  places.text_records = records.list().size() - 1;
  places.fragments = records.add_table(fragment_table(book, text));
  places.skeletons = records.add_table(skeleton_table(text));
  if (!book.toc.empty()) places.toc = records.add_table(toc_table(book, text));
  // Noted before the images are added, so it is the number of the first one. The cover and
  // thumbnail numbers count from it.
  if (!book.resources.empty()) places.images = records.list().size();
  for (const auto& image : book.resources) records.borrow(image);
  places.flows = records.add(flow_record(text));
  places.flis = records.add(numbers("FLIS", {8, 65 << 16, 0, no_record, 1 << 16 | 3, 3, 1, no_record}));
  places.fcis = records.add(numbers("FCIS", {0x14, 0x10, 1, 0, length, 0, 0x20, 8, 1 << 16 | 1, 0}));
  records.add("\xE9\x8E\r\n");
  palm_records.check(records.list().size());

  // Needs a variable of its own, because the list holds just a view of it until palmdb_file has
  // copied the bytes.
  const std::string header = header_record(book, text, places);
  records.list()[0] = header;
  return palmdb_file(database_name(book.metadata.title), records.list(), stop);
}

}  // namespace formats::kf8
