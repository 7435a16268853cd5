/*
 * Turns a MOBI or AZW3 book into an EPUB with cleaned pages, pictures, styles and contents. Both
 * kinds of book run the same course: the raw text is cut into pages, the offsets that links and
 * contents lead to are collected and marked with ids, the pictures are added, and then the pages
 * are cleaned and written while callbacks translate their links. The order matters, because a link
 * can be written only when the ids are set and the pictures numbered. One ReadingEpub gathers the
 * output, and its finish comes last.
 */
#include "core/convert/reading_epub.h"

#include <algorithm>
#include <set>
#include <utility>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/convert/azw3_css.h"
#include "core/convert/clean_html.h"
#include "core/convert/epub_writer.h"
#include "core/convert/error.h"
#include "core/convert/html_reader.h"
#include "core/convert/markup.h"
#include "core/formats/cover.h"
#include "core/formats/kf8/read.h"
#include "core/formats/mobi.h"
#include "core/formats/mobi7.h"
#include "core/formats/text.h"

namespace convert {
namespace {

namespace kf8 = formats::kf8;

constexpr std::uint64_t most_pages = 10'000;
constexpr std::size_t most_places = 1'000'000;  // what is linked beyond them opens at its page's start
constexpr std::size_t page_size = 262'144;      // of a MOBI 7 book, which has no pages of its own

// Pads with zeros but doesn't shorten: with four digits 7 becomes 0007 and 12345 stays 12345.
std::string numbered(std::string_view front, std::uint64_t number, std::size_t digits, std::string_view back) {
  const std::string text = std::to_string(number);
  return std::string(front).append(digits - std::min(digits, text.size()), '0').append(text).append(back);
}

std::string page_name(std::uint64_t page) { return numbered("part", page + 1, 4, ".xhtml"); }

// A page may lead out of the book, but shows nothing from there.
std::optional<std::string> outer_link(std::string_view element, std::string_view link) {
  const bool leads_on = element == "a" || element == "area";
  if (!leads_on && core::lower(scheme_of(link)).starts_with("http")) return {};
  return std::string(link);
}

// Where links and the contents lead: offsets in the text of a page. They become the ids of elements.
struct Place {
  std::uint64_t page = 0, offset = 0;
  std::string id;

  // Leaves the id out, so that a place made from a link, which has no id yet, finds its marked
  // twin by binary search.
  bool operator<(const Place& other) const { return std::tie(page, offset) < std::tie(other.page, other.offset); }
};

// Goes through three stages that can't be mixed: add collects, mark sorts and sets the ids, and
// then id and link search the sorted list.
class Places {
 public:
  void add(const std::optional<Place>& place) {
    if (place && places_.size() < most_places) places_.push_back(*place);
  }

  // To be called once, when all are known. Gives the element before each place an id, unless it has one.
  void mark(std::vector<std::string>& pages, const core::Stop& stop) {
    std::ranges::sort(places_, std::less());
    auto next = places_.begin();
    for (std::uint64_t page = 0; page < pages.size() && next != places_.end(); ++page) {
      core::check(stop);
      const auto end = std::find_if(next, places_.end(), [&](const Place& place) { return place.page != page; });
      if (next != end) pages[page] = marked(pages[page], {next, end});
      next = end;
    }
  }

  // Gives nothing for a place that was dropped at the limit or lies before the first element that
  // can have an id. The link then leads to the page as a whole.
  std::optional<std::string> id(const Place& place) const {
    const auto found = std::ranges::lower_bound(places_, place, std::less());
    if (found == places_.end() || place < *found || found->id.empty()) return {};
    return found->id;
  }

  std::string link(const Place& place) const {
    const auto own = id(place);
    return page_name(place.page) + (own ? "#" + *own : "");
  }

 private:
  // Walks through tags and sorted places side by side. A place belongs to the last suitable start
  // tag at or before it. If a paragraph's tag starts at 10 and its name ends at 12, a place at 10
  // or 14 gives it the id place12, while one at 9 belongs to the element before.
  static std::string marked(std::string_view text, std::span<Place> places) {
    Rewriter rewriter(text);
    std::string id;            // of the element that was passed last
    std::size_t name_end = 0;  // in its tag, when it needs one
    auto next = places.begin();
    // Settles the places before the given end on the element passed last. Its id is inserted when
    // the first of them asks for it, so tags that nothing leads to stay unchanged. The exchange
    // sets name_end to 0, so that further places share the id.
    const auto pass = [&](std::size_t end) {
      for (; next != places.end() && next->offset < end; ++next) {
        if (name_end != 0) {
          id = "place" + std::to_string(name_end);
          rewriter.insert(std::exchange(name_end, 0), " id=\"" + id + "\"");
        }
        next->id = id;
      }
    };
    HtmlReader reader(text);
    bool in_head = false;
    while (next != places.end() && reader.next() != HtmlReader::Token::finished) {
      if (reader.token() == HtmlReader::Token::text) continue;
      if (core::is_same_ascii(reader.name(), "head")) in_head = reader.token() == HtmlReader::Token::start;
      if (core::is_same_ascii(reader.name(), "body")) in_head = false;
      if (in_head || reader.token() != HtmlReader::Token::start || !can_have_id(reader.name())) continue;
      // Has to come before id and name_end change, as it serves the element before this tag. A
      // place right at the tag isn't less than its offset and so waits for this one.
      pass(reader.offset());
      id.clear();
      name_end = reader.name().data() + reader.name().size() - text.data();
      for (const auto& attribute : reader.attributes()) {
        // The id is taken undecoded. With a character reference in it, a link would have to match
        // the decoded form, so such an id is passed over.
        if (!core::is_same_ascii(attribute.name, "id") || attribute.raw.empty() || attribute.raw.contains('&'))
          continue;
        id = attribute.raw;
        name_end = 0;
        break;
      }
    }
    pass(text.npos);
    return rewriter.finish();
  }

  static bool can_have_id(std::string_view name) {
    constexpr std::string_view none[] = {"html", "head", "body", "script", "style", "title"};
    return !name.contains(':') &&
           std::ranges::none_of(none, [&](auto other) { return core::is_same_ascii(name, other); });
  }

  std::vector<Place> places_;
};

// The pages, pictures and styles of a book on their way into an EPUB.
class ReadingEpub {
 public:
  ReadingEpub(ByteView book, const formats::mobi::Info& info, const Progress& progress, const core::Stop& stop)
      : book_(book), metadata_(info.metadata), progress_(progress), stop_(stop), writer_(book.text()) {
    writer_.right_to_left = info.right_to_left;
  }

  // Has to run before pages and styles are written, because image answers from the list filled
  // here. A resource that is no picture still takes an entry, which keeps the later numbers right:
  // the third resource is index 2 and file 00003.
  void add_images(const std::vector<std::string>& images) {
    for (std::size_t i = 0; i < images.size(); ++i) {
      step(0.1f * i / images.size());
      const auto type = formats::sniff_image(images[i]);
      images_.push_back(type ? numbered("images/", i + 1, 5, "." + std::string(extension(*type))) : "");
      if (type)
        writer_.add("OEBPS/" + images_.back(), images[i], media_type(*type), {}, stop_);
      else
        left_out_.push_back({"resource " + std::to_string(i + 1), "no picture"});
    }
    const auto cover = formats::mobi::extract_cover(book_);
    if (!cover) return;
    const auto own = std::ranges::find(images, cover->bytes);
    if (own != images.end()) {
      cover_ = "OEBPS/" + images_[own - images.begin()];
    } else {
      cover_ = "OEBPS/images/cover." + std::string(extension(cover->type));
      writer_.add(*cover_, cover->bytes, media_type(cover->type), {}, stop_);
    }
  }

  std::optional<std::string> image(std::uint64_t index) {
    // The set lets a missing picture be reported once, however often the book shows it.
    if (index >= images_.size() && missing_.size() < most_places && missing_.insert(index).second)
      left_out_.push_back({"resource " + std::to_string(index + 1), "missing"});
    if (index >= images_.size() || images_[index].empty()) return {};
    // Pages and styles both stand one folder below OEBPS, so one relative path serves both.
    return "../" + images_[index];
  }

  PageRules page_rules() const { return {.title = std::string(core::cut(title_of(metadata_), 200))}; }

  void add_page(std::string_view html, const PageRules& rules, std::size_t of) {
    // Pictures take the first tenth of the progress. Before the second of four pages it stands at
    // 0.1 + 0.9 * 1 / 4 = 0.325.
    step(0.1f + 0.9f * pages_.size() / of);
    const std::string page = clean_html(html, rules, stop_);
    pages_.push_back("OEBPS/text/" + page_name(pages_.size()));
    // EPUB 3 wants the manifest to declare such content, separated by spaces: a page with a
    // drawing and a form gets "svg scripted".
    std::string properties;
    for (const auto& [element, property] : {std::pair{"<svg ", "svg"}, {"<math ", "mathml"}, {"<form", "scripted"}})
      if (page.contains(element)) (properties += properties.empty() ? "" : " ") += property;
    writer_.add(pages_.back(), page, "application/xhtml+xml", properties, stop_);
  }

  void add_style(std::string_view path, std::string_view bytes, std::string_view media_type) {
    core::check(stop_);
    writer_.add(path, bytes, media_type, {}, stop_);
  }

  // Of the entries, those that lead somewhere, in the order of the book.
  template <class Find>
  void add_contents(const std::vector<kf8::TocItem>& items, const Places& places, Find find) {
    // Walks the tree of entries with a stack instead of recursion, parents before their children.
    // Given A, B and then C as a child of A, the order becomes A, C, B.
    std::vector<std::vector<std::size_t>> children(items.size());
    std::vector<std::uint32_t> depths;
    std::vector<std::size_t> open;  // to be visited, the next one last
    for (std::size_t i = 0; i < items.size(); ++i) {
      // A parent that comes later or doesn't exist is ignored and the item becomes a root. This
      // rules out cycles and ensures that the parent's depth is known.
      const bool has_parent = items[i].parent && *items[i].parent < i;  // which stands before its children
      depths.push_back(has_parent ? depths[*items[i].parent] + 1 : items[i].depth);
      (has_parent ? children[*items[i].parent] : open).push_back(i);
    }
    std::ranges::reverse(open);
    while (!open.empty()) {
      const std::size_t i = open.back();
      open.pop_back();
      // Reversed, so that the first child is popped next. An entry that leads nowhere is skipped
      // below, but its children are visited all the same.
      open.insert(open.end(), children[i].rbegin(), children[i].rend());
      const std::optional<Place> place = find(items[i]);
      if (!place) continue;
      model::TocEntry entry{items[i].title, "OEBPS/text/" + page_name(place->page), places.id(*place)};
      entry.depth = depths[i];
      toc_.push_back(std::move(entry));
    }
  }

  Converted finish() {
    step(1);
    return {writer_.finish(metadata_, pages_, toc_, cover_), std::move(left_out_)};
  }

 private:
  void step(float done) {
    core::check(stop_);
    if (progress_) progress_(done);
  }

  ByteView book_;
  const model::BookMetadata& metadata_;
  const Progress& progress_;
  const core::Stop& stop_;
  EpubWriter writer_;
  std::vector<std::string> images_, pages_;  // the images without their folder; empty for what is none
  std::vector<model::TocEntry> toc_;
  std::optional<std::string> cover_;
  std::vector<LeftOut> left_out_;
  std::set<std::uint64_t> missing_;  // images
};

// ---- KF8

class Kf8Book {
 public:
  Kf8Book(ByteView book, const core::Stop& stop) : content_(kf8::read_content(book, most_pages, stop)) {}

  void convert(ReadingEpub& epub, const core::Stop& stop) {
    std::vector<std::string> pages;
    for (auto& part : content_.parts) {
      find_links(part.text);
      pages.push_back(std::move(part.text));
    }
    for (const auto& item : content_.toc) places_.add(place_of(item));
    // The inserted ids shift the text, so from here on the offsets no longer fit the pages. They
    // serve just as keys into places_.
    places_.mark(pages, stop);

    epub.add_images(content_.resources);
    PageRules rules = epub.page_rules();
    rules.css = [&](std::string_view css) { return new_css(css, epub); };
    rules.link = [&](std::string_view element, std::string_view link) -> std::optional<std::string> {
      if (const auto position = kf8::parse_pos_fid(link)) {
        const auto place = place_of(*position);
        return place ? std::optional(places_.link(*place)) : std::nullopt;
      }
      return link.starts_with("kindle:") ? file_of(link, epub) : outer_link(element, link);
    };
    // The names must be complete before the first style is written, since one flow may refer to a
    // later one.
    for (const auto& flow : content_.flows)
      flows_.push_back(numbered("styles/flow", flows_.size(), 4, is_drawing(flow) ? ".svg" : ".css"));
    for (std::size_t i = 1; i < flows_.size(); ++i) {  // the first is the text itself
      const std::string text = formats::decode_utf8(content_.flows[i]);
      const bool is_css = flows_[i].ends_with(".css");
      const std::string file = is_css ? new_css(text, epub) : clean_svg(text, rules, stop);
      if (is_css || !file.empty()) epub.add_style("OEBPS/" + flows_[i], file, is_css ? "text/css" : "image/svg+xml");
    }
    for (auto& page : pages) epub.add_page(std::exchange(page, {}), rules, pages.size());
    epub.add_contents(content_.toc, places_, [&](const kf8::TocItem& item) { return place_of(item); });
  }

 private:
  // A position counts from its fragment. Damaged characters may have changed lengths, so it may lie behind the end.
  std::optional<Place> place_of(kf8::Position position) const {
    if (position.fragment >= content_.fragments.size()) return {};
    const auto& fragment = content_.fragments[position.fragment];
    // The fragment's position counts from the start of the whole text, the place from that of its
    // page. A fragment at 5000 in a part that starts at 4000, with an offset of 20, gives 1020.
    return Place{fragment.file, fragment.position - content_.parts[fragment.file].start + position.offset, {}};
  }

  std::optional<Place> place_of(const kf8::TocItem& item) const {
    if (item.position)
      if (const auto place = place_of(*item.position)) return place;
    if (!item.offset) return {};
    // The part before the first one that starts behind the offset contains it. With starts at 0,
    // 4000 and 9000 an offset of 4000 gives page 1, offset 0. The parts have to be sorted by
    // start.
    const auto after = std::ranges::upper_bound(content_.parts, *item.offset, {}, &kf8::Part::start);
    const std::uint64_t page = after - content_.parts.begin() - 1;
    return Place{page, *item.offset - content_.parts[page].start, {}};
  }

  // Searches the raw text, not attributes. A match that is no link costs a needless id, while a
  // link passed over would open at its page's start.
  void find_links(std::string_view text) {
    constexpr std::string_view start = "kindle:pos:fid:";
    for (std::size_t at = 0; (at = text.find(start, at)) != text.npos; at += start.size()) {
      const std::string_view link = text.substr(at, 64);  // longer than any
      const auto position = kf8::parse_pos_fid(link.substr(0, link.find_first_of("\"' \t\r\n>")));
      if (position) places_.add(place_of(*position));
    }
  }

  static bool is_drawing(std::string_view flow) {
    const std::size_t start = flow.find_first_not_of(" \t\r\n");
    return start != flow.npos && flow[start] == '<' && flow.contains("<svg");
  }

  static constexpr std::string_view embed = "kindle:embed:", flow = "kindle:flow:";

  // "kindle:embed:0001?mime=image/jpeg" or "kindle:flow:0001?mime=text/css", whose numbers count from 1.
  std::optional<std::string> file_of(std::string_view link, ReadingEpub& epub) const {
    const bool is_image = link.starts_with(embed);
    if (!is_image && !link.starts_with(flow)) return {};
    link.remove_prefix(is_image ? embed.size() : flow.size());
    const auto number = kf8::parse_base32(link.substr(0, link.find('?')));
    // An image's number becomes an index by taking 1 off, but a flow's number is its index
    // already, because flow 0 is the text itself.
    if (!number || *number == 0) return {};
    if (is_image) return epub.image(*number - 1);
    return *number < flows_.size() ? std::optional("../" + flows_[*number]) : std::nullopt;
  }

  std::string new_css(std::string_view css, ReadingEpub& epub) const {
    Rewriter rewriter(css);
    // Each round goes on behind the link it found. A link whose file is unknown becomes empty, and
    // other kinds of kindle: links are left alone.
    for (std::size_t at = 0; (at = css.find("kindle:", at)) != css.npos;) {
      const std::size_t end = std::min(css.find_first_of("\"') \t\r\n;", at), css.size());
      const std::string_view link = css.substr(at, end - at);
      if (link.starts_with(embed) || link.starts_with(flow)) rewriter.replace(link, file_of(link, epub).value_or(""));
      at = end;
    }
    return rewriter.finish();
  }

  kf8::Content content_;
  std::vector<std::string> flows_;  // the names of their files
  Places places_;
};

// ---- MOBI 7

class Mobi7Book {
 public:
  Mobi7Book(ByteView book, const core::Stop& stop) : content_(formats::mobi7::read_content(book, stop)) {}

  void convert(ReadingEpub& epub, const core::Stop& stop) {
    read(stop);
    std::vector<std::string> pages;
    for (std::size_t i = 0; i < starts_.size(); ++i) {
      const std::size_t end = i + 1 < starts_.size() ? starts_[i + 1] : content_.text.size();
      pages.push_back(content_.text.substr(starts_[i], end - starts_[i]));
    }
    // The offsets count in the undecoded text, so the ids have to be inserted before decode, which
    // may change lengths.
    for (const std::uint64_t target : targets_) places_.add(place_of(target));
    for (const auto& item : content_.toc) places_.add(place_of(item.offset));
    places_.mark(pages, stop);

    epub.add_images(content_.images);
    PageRules rules = epub.page_rules();
    rules.is_mobi7 = true;
    rules.link = [&](std::string_view element, std::string_view link) -> std::optional<std::string> {
      if (const auto offset = number_after("filepos:", link)) {
        const auto place = place_of(offset);
        return place ? std::optional(places_.link(*place)) : std::nullopt;
      }
      // Numbers start from 1. A 0 wraps round to the greatest value, which lies beyond the list
      // and so counts as missing.
      if (const auto number = number_after("recindex:", link)) return epub.image(*number - 1);
      return outer_link(element, link);
    };
    for (auto& page : pages)
      epub.add_page(formats::mobi7::decode(std::exchange(page, {}), content_.utf8), rules, pages.size());
    epub.add_contents(content_.toc, places_, [&](const kf8::TocItem& item) { return place_of(item.offset); });
  }

 private:
  static std::optional<std::uint64_t> number_after(std::string_view front, std::string_view link) {
    if (!link.starts_with(front)) return {};
    return core::read_number<std::uint64_t>(link.substr(front.size()));
  }

  // Finds where pages begin and what is linked to.
  void read(const core::Stop& stop) {
    HtmlReader reader(content_.text);
    std::size_t open_tables = 0, tokens = 0;
    bool has_content = false;  // something to be seen since the page began
    while (reader.next() != HtmlReader::Token::finished) {
      if (++tokens % 4096 == 0) core::check(stop);
      const bool is_start = reader.token() == HtmlReader::Token::start;
      if (!is_start && reader.token() != HtmlReader::Token::end) {
        has_content = has_content || reader.text().find_first_not_of(" \t\r\n") != std::string_view::npos;
        continue;
      }
      // A surplus end tag must not take the unsigned count below 0, where it would wrap round.
      if (core::is_same_ascii(reader.name(), "table")) is_start ? ++open_tables : open_tables -= open_tables > 0;
      if (!is_start) continue;
      const bool is_break = core::is_same_ascii(reader.name(), "mbp:pagebreak");
      const bool is_long = reader.offset() - starts_.back() >= page_size && open_tables == 0 && is_block(reader.name());
      // A page ends at a page break, or outside of tables at a block element once it has reached
      // page_size. Breaks with nothing visible between them make one page, and past the limit of
      // pages the rest stays in the last.
      if (has_content && (is_break || is_long) && starts_.size() < most_pages) {
        starts_.push_back(reader.offset());
        has_content = false;
      }
      if (core::is_same_ascii(reader.name(), "img")) has_content = true;
      if (!core::is_same_ascii(reader.name(), "a")) continue;
      for (const auto& attribute : reader.attributes())
        if (core::is_same_ascii(attribute.name, "filepos") && targets_.size() < most_places)
          if (const auto target = number_after("", attribute.raw)) targets_.push_back(*target);
    }
  }

  static bool is_block(std::string_view name) {
    constexpr std::string_view blocks[] = {"p", "div", "h1", "h2", "h3", "h4", "h5", "h6", "blockquote"};
    return std::ranges::any_of(blocks, [&](auto block) { return core::is_same_ascii(name, block); });
  }

  std::optional<Place> place_of(std::optional<std::uint64_t> offset) const {
    if (!offset || *offset > content_.text.size()) return {};
    // As starts_ begins with 0, there is a start at or before the offset. With starts at 0 and
    // 300000 an offset of 300010 gives page 1, offset 10.
    const std::uint64_t page = std::ranges::upper_bound(starts_, *offset) - starts_.begin() - 1;
    return Place{page, *offset - starts_[page], {}};
  }

  formats::mobi7::Content content_;
  std::vector<std::size_t> starts_ = {0};  // of the pages
  std::vector<std::uint64_t> targets_;
  Places places_;
};

}  // namespace

// The try covers the whole function, so a FormatError from reading, converting or finishing is
// passed on through ConvertError::from.
Converted to_reading_epub(ByteView book, const Progress& progress, const core::Stop& stop) try {
  const auto info = formats::mobi::read(book);
  if (info.compression == formats::mobi::huff_cdic && !info.encrypted)
    throw ConvertError::unsupported_content("HUFF/CDIC compression");
  ReadingEpub epub(book, info, progress, stop);
  if (info.has_kf8)
    Kf8Book(book, stop).convert(epub, stop);
  else
    Mobi7Book(book, stop).convert(epub, stop);
  return epub.finish();
} catch (const formats::FormatError& error) { throw ConvertError::from(error); }

}  // namespace convert
