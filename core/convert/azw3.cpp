/*
 * Converts an EPUB into a KF8 book. Azw3Writer cleans the pages one by one, and the rules it hands
 * to clean_html call back for links, so style sheets, drawings and images are pulled in as they
 * are met. add_parts then cuts the pages into skeletons and fragments and replaces the provisional
 * links, for which the conversion of the pages must be over. The finished bytes are read back
 * before they are returned. Running counts of text, drawings, pixels and resources hold the book
 * within its limits.
 */
#include "core/convert/azw3.h"

#include <algorithm>
#include <unordered_map>
#include <utility>

#include "core/base/base64.h"
#include "core/base/text.h"
#include "core/base/version.h"
#include "core/convert/azw3_css.h"
#include "core/convert/clean_html.h"
#include "core/convert/error.h"
#include "core/convert/html_reader.h"
#include "core/convert/open_check.h"
#include "core/convert/source.h"
#include "core/convert/text.h"
#include "core/formats/cover.h"
#include "core/formats/kf8/read.h"
#include "core/formats/kf8/write.h"
#include "core/formats/thumbnail.h"

namespace convert {
namespace {

namespace kf8 = formats::kf8;
namespace thumbnail = formats::thumbnail;

constexpr formats::Limit text_length{"KF8 text length", 0xFFFF000};
constexpr std::uint64_t largest_image = 5'242'880;
constexpr std::uint32_t longest_side = 4096;
constexpr std::size_t most_toc_entries = 10'000, most_parts = 10'000, most_flows = 4000;

// FNV-1a with 32 bits, whose product is meant to wrap around. It goes in steps of 1 MiB to look at
// `stop` in between. The same EPUB gets the same id again.
std::uint32_t fnv1a(std::string_view bytes, const core::Stop& stop) {
  std::uint32_t hash = 2'166'136'261;
  for (std::size_t at = 0; at < bytes.size(); at += 1 << 20) {
    core::check(stop);
    for (const unsigned char byte : bytes.substr(at, 1 << 20)) hash = (hash ^ byte) * 16'777'619;
  }
  return hash;
}

kf8::NewMetadata metadata_of(const model::BookMetadata& book) {
  kf8::NewMetadata metadata;
  metadata.title = book.title.empty() ? "Untitled" : book.title;
  for (const auto& author : book.authors) metadata.authors.push_back(author.name);
  for (const auto& [scheme, value] : book.identifiers) {
    if (scheme.kind == model::IdentifierScheme::isbn) metadata.isbns.push_back(value);
    // Of several ASINs the first is kept, while the ISBNs are gathered.
    if (scheme.kind == model::IdentifierScheme::asin && !metadata.asin) metadata.asin = value;
  }
  metadata.subjects = model::export_subjects(book);
  metadata.publisher = book.publisher;
  if (book.description) metadata.description = plain_text(*book.description);
  metadata.published = book.published;
  metadata.language = book.language;
  metadata.contributor = "Quarrendel " + std::string(core::program_version);
  return metadata;
}

// What a link such as "data:image/png;base64,iVBO" holds; empty when it is damaged, or text.
std::string data_of(std::string_view link) {
  const std::size_t comma = link.find(',');
  if (comma == link.npos || !core::lower(link.substr(0, comma)).ends_with(";base64")) return {};
  std::string letters;
  // The decoder takes the URL alphabet, so "+" and "/" are exchanged, and padding, spaces and line
  // breaks are dropped: "iV+/ AA==" becomes "iV-_AA".
  for (const char c : formats::epub::percent_decoded(link.substr(comma + 1)))
    if (c > ' ' && c != '=') letters += c == '+' ? '-' : c == '/' ? '_' : c;
  return core::from_base64url(letters).value_or("");
}

// Links have their final length from the start. Until all pages are written, each holds the number of its target.
class Targets {
 public:
  explicit Targets(std::size_t pages) : wanted_(pages) {}

  // The number goes where the offset will stand: the third link asked for is written as part 0,
  // offset 2. add_parts reads the 2 back and puts the real position in its place.
  std::string link(std::size_t page, const std::optional<std::string>& id) {
    targets_.push_back({page, id ? add(page, *id) : nullptr});
    return kf8::pos_fid_uri({0, targets_.size() - 1});
  }

  const std::uint64_t* add(std::size_t page, const std::string& id) {
    // The address stays valid, since wanted_ keeps its size and an unordered_map does not move its
    // elements when it grows.
    return &wanted_[page][id];
  }  // its offset's place

  void found(std::size_t page, const std::string& id, std::uint64_t offset) {
    const auto wanted = wanted_[page].find(id);
    // Ids that nobody asked for are passed over. 0 stands for "not found yet", so the first offset
    // above 0 stays when an id occurs twice, and links to an id that is not found lead to the
    // page's start.
    if (wanted != wanted_[page].end() && wanted->second == 0) wanted->second = offset;
  }

  struct Target {
    std::size_t page = 0;
    const std::uint64_t* offset = nullptr;  // none: the page's start
  };
  const Target& operator[](std::size_t index) const { return targets_[index]; }

 private:
  std::vector<Target> targets_;
  std::vector<std::unordered_map<std::string, std::uint64_t>> wanted_;  // by page and id
};

class Azw3Writer {
 public:
  Azw3Writer(ByteView epub, const Progress& progress, const core::Stop& stop)
      : source_(epub),
        text_length_(source_.in_proportion(text_length)),
        drawings_left_(text_length_.most / 2),
        pixels_(epub.size()),
        progress_(progress),
        stop_(stop),
        styles_([this](auto path) { return sheet(path); }, [this](auto path) { return image_link(path); }) {
    book_.unique_id = fnv1a(epub.text(), stop);
  }

  Converted write() {
    const auto& pages = source_.pages();
    // When two pages are the same file, emplace keeps the first, and links lead there.
    for (std::size_t i = 0; i < pages.size(); ++i) page_numbers_.emplace(source_.archive().find(pages[i]->path), i);
    const Publication publication = open_check(source_.archive());
    book_.metadata = metadata_of(source_.opf().metadata);
    book_.metadata.right_to_left = publication.is_right_to_left;
    if (source_.package().has_fixed_pages) source_.left_out.push_back({source_.package().path, "fixed layout"});
    // Done before the pages, so that an image used by both is stored once, under the cover's
    // number.
    if (const auto* cover = source_.package().cover_item()) book_.cover = image(cover->path);

    std::vector<std::string> texts;
    for (const auto* page : pages) {
      // The pages take up the range to 0.7: with 5 of 10 done, this reports 0.35.
      step(0.7f * texts.size() / pages.size());
      texts.push_back(convert_page(*page));
      // Style sheets and drawings met on the page have taken room since convert_page measured it,
      // so the sum is tested again.
      text_length_.check(text_size_ += texts.back().size());
    }
    if (std::ranges::all_of(texts, &std::string::empty))
      throw ConvertError::malformed("the book has no readable pages");
    add_parts(texts, publication.toc());
    add_thumbnail();
    // Can be told only after pages and style sheets have gone through styles_.
    book_.metadata.has_vertical_lines =
        styles_.has_vertical_pages() || (publication.is_right_to_left && styles_.has_vertical_lines());
    step(0.75f);
    std::string bytes = kf8::write(book_, stop_);
    converted_size.check(bytes.size());
    book_ = {};  // makes room for reading it back
    step(0.95f);
    kf8::read_content(bytes, most_parts, stop_);  // better no book than one that does not open
    return {std::move(bytes), std::move(source_.left_out)};
  }

 private:
  void step(float done) {
    core::check(stop_);
    if (progress_) progress_(done);
  }

  std::string convert_page(const formats::epub::ManifestItem& page) {
    const auto bytes = source_.read_or_leave(page.path);
    if (!bytes) return {};
    const PageRules rules = rules_of(page.path, text_length_.most - text_size_);
    // An empty link names the document that holds it, so the link rule embeds the page's own file.
    if (formats::sniff_image(*bytes)) return clean_html("<img src=''>", rules, stop_);  // the page is only a picture
    return clean_html(decode_text(*bytes), rules, stop_);
  }

  PageRules rules_of(const std::string& document, std::uint64_t room, bool is_drawing = false) {
    PageRules rules;
    rules.size = {text_length_.label, room};
    rules.css = [=, this](std::string_view css) { return styles_.convert(css, document); };
    // Decides by element and scheme what a link becomes, or gives nothing when there is no target
    // for it. The order matters: links that stay as they are come first, then embedded data, then
    // other schemes, and what is left is taken for a path in the book.
    rules.link = [=, this, paths = formats::epub::Links(document)](
                     std::string_view element, std::string_view link) mutable -> std::optional<std::string> {
      link = core::trim(link);
      const std::string kind = core::lower(scheme_of(link));
      const bool leads_on = element == "a" || element == "area";
      if (leads_on && (kind == "http" || kind == "https" || kind == "mailto")) return std::string(link);
      if (!leads_on && element != "img" && element != "link" && link.starts_with('#'))
        return std::string(link);  // a part of a drawing
      if (kind == "data" && (element == "img" || element == "image"))
        return core::lower(link.substr(0, 14)) == "data:image/svg" ? std::string(link) : image_link(link);
      if (!kind.empty()) {
        // The entry made in images_ remembers the link, so it is reported once however often it
        // occurs.
        if ((element == "img" || element == "image") && images_.try_emplace(std::string(link)).second)
          leave_out(link, "not inside the book");
        return {};
      }
      std::string path = paths.resolve(link);
      // A file may have "?" in its name, so the whole is tried first: "a.css?v=2" is cut to
      // "a.css" only if no file is found for it.
      if (link.contains('?') && !source_.archive().find(path)) path = paths.resolve(link.substr(0, link.find('?')));
      if (leads_on) {
        if (is_drawing) return {};  // only those of pages are given their places
        const auto target = page_numbers_.find(source_.archive().find(path));
        if (target == page_numbers_.end()) return {};
        return targets_.link(target->second, formats::epub::fragment(link));
      }
      if (element == "link") return style_link(path);
      // Within a drawing, another drawing goes to image_link and is handled as a picture. Drawings
      // therefore do not nest, and one that names itself can't go on without end.
      return !is_drawing && core::lower(path).ends_with(".svg") ? drawing_link(path) : image_link(path);
    };
    return rules;
  }

  void leave_out(std::string_view link, std::string reason) {
    source_.left_out.push_back({std::string(is_data_link(link) ? core::cut(link, 40) : link), std::move(reason)});
  }

  // The text of a style sheet that another one imports.
  std::optional<std::string> sheet(std::string_view path) {
    const auto bytes = source_.read_or_leave(path);
    return bytes ? std::optional(decode_text(*bytes)) : std::nullopt;
  }

  // A sheet becomes one flow, however many pages use it. For a path that is no .css or can't be
  // read, the empty entry stays and keeps it from being tried again.
  std::optional<std::string> style_link(const std::string& path) {
    const auto [known, is_new] = sheets_.try_emplace(path);
    if (is_new && core::lower(path).ends_with(".css")) {
      if (const auto css = sheet(path)) {
        book_.flows.push_back(styles_.convert(*css, path));
        text_length_.check(text_size_ += book_.flows.back().size());
        known->second = kf8::flow_uri(book_.flows.size() - 1, "text/css");
      }
    }
    return known->second;
  }

  std::optional<std::string> drawing_link(const std::string& path) {
    const auto [known, is_new] = drawings_.try_emplace(path);
    const auto bytes = is_new ? source_.read_or_leave(path) : std::nullopt;
    if (!bytes) return known->second;
    try {
      // `known` stays valid during this call: with is_drawing set, the rules do not lead back to
      // drawing_link, so nothing is added to drawings_.
      std::string drawing = clean_svg(decode_text(*bytes), rules_of(path, drawings_left_, true), stop_);
      if (drawing.empty() || book_.flows.size() == most_flows) throw formats::FormatError::unsupported();
      // Tested before it is counted, so a drawing that is refused takes none of the room.
      text_length_.check(text_size_ + drawing.size());
      text_size_ += drawing.size(), drawings_left_ -= drawing.size();
      book_.flows.push_back(std::move(drawing));
      known->second = kf8::flow_uri(book_.flows.size() - 1, "image/svg+xml");
    } catch (const formats::FormatError& error) { leave_out(path, error.what()); }
    return known->second;
  }

  std::optional<std::string> image_link(std::string_view path) {
    const auto index = image(std::string(path));
    if (!index) return {};
    // The type needs no test: a resource is a JPEG, PNG or GIF that was kept, or a JPEG that was
    // made below.
    return kf8::embed_uri(*index, formats::media_type(*formats::sniff_image(book_.resources[*index])));
  }

  // The number of an image among the resources. Those that no Kindle shows are made into one that it does.
  std::optional<std::uint64_t> image(const std::string& path) {
    // The entry stays empty until the image is stored, so one that fails is neither tried nor
    // reported again.
    const auto [known, is_new] = images_.try_emplace(path);
    if (!is_new) return known->second;
    core::check(stop_);
    auto bytes = is_data_link(path) ? data_of(path) : source_.read_or_leave(path);
    if (!bytes) return {};
    const auto type = formats::sniff_image(*bytes);
    const auto size = type ? thumbnail::dimensions(*bytes) : std::nullopt;
    // A JPEG of 5000 by 3000 pixels is wider than 4096 and is made anew, as is a small image of
    // another type.
    const bool fits =
        size &&
        (type == formats::ImageType::jpeg || type == formats::ImageType::png || type == formats::ImageType::gif) &&
        bytes->size() <= largest_image && size->width <= longest_side && size->height <= longest_side;
    if (!fits) {
      // A failure in here costs the book this one image, while going over converted_size below
      // ends the conversion.
      try {
        pixels_.take(*bytes);
        bytes = thumbnail::generate(*bytes, {2560, 2560, 85}, stop_).jpeg;
      } catch (const formats::FormatError& error) {
        leave_out(path, error.what());
        return {};
      }
    }
    converted_size.check(resource_size_ += bytes->size());
    book_.resources.push_back(std::move(*bytes));
    return known->second = book_.resources.size() - 1;
  }

  void add_thumbnail() {
    if (!book_.cover) return;
    try {
      book_.resources.push_back(thumbnail::generate(book_.resources[*book_.cover], {330, 470, 80}, stop_).jpeg);
      book_.thumbnail = book_.resources.size() - 1;
    } catch (const formats::FormatError&) { book_.thumbnail.reset(); }  // the reader shows the cover itself
  }

  // Cuts the pages into parts, then fills in where the links between them lead.
  void add_parts(std::vector<std::string>& texts, const std::vector<model::TocEntry>& contents) {
    struct Entry {
      const model::TocEntry* entry;
      std::size_t page;
      const std::uint64_t* offset;
    };
    // The contents ask for their ids before the pages are searched below, because Targets::found
    // notes down just those that were asked for.
    std::vector<Entry> entries;
    for (const auto& entry : contents) {
      const auto page = page_numbers_.find(source_.archive().find(entry.href));
      if (page == page_numbers_.end() || entries.size() == most_toc_entries) continue;
      entries.push_back({&entry, page->second, entry.fragment ? targets_.add(page->second, *entry.fragment) : nullptr});
    }

    struct Link {
      std::size_t part, at, target;
    };
    std::vector<Link> links;
    std::vector<std::optional<std::size_t>> parts(texts.size());  // of the pages; one that was left out has none
    for (std::size_t page = 0; page < texts.size(); ++page) {
      core::check(stop_);
      std::string text = std::exchange(texts[page], {});
      if (text.empty()) continue;
      constexpr std::string_view body = "<body", end = "</body></html>";
      // The skeleton is the page up to the end of its body tag, with an aid put in as the first
      // attribute, followed by the closing tags; insert_offset lies between the two, where the
      // fragment belongs. The closing tags are cut off by length, so the text from clean_html has
      // to end with exactly these. An id on the body tag itself is not in the fragment, and links
      // to it lead to offset 0, the page's start.
      const std::size_t tag = text.find(body) + body.size(), begin = text.find('>', tag) + 1;
      kf8::NewPart part;
      part.skeleton = text.substr(0, tag) + " aid=\"" + kf8::body_aid(book_.parts.size()) + "\"";
      part.skeleton += text.substr(tag, begin - tag);
      part.insert_offset = part.skeleton.size();
      part.skeleton += end;
      part.fragment = std::move(text.erase(text.size() - end.size()).erase(0, begin));

      HtmlReader reader(part.fragment);
      while (reader.next() != HtmlReader::Token::finished) {
        if (reader.token() != HtmlReader::Token::start) continue;
        for (const auto& [name, raw] : reader.attributes()) {
          if (name == "id" || (name == "name" && reader.name() == "a"))
            targets_.found(page, std::string(raw), reader.offset());
          const auto target = name == "href" || name == "xlink:href" ? kf8::parse_pos_fid(raw) : std::nullopt;
          // The place is kept as a distance, since `raw` points into part.fragment, which is moved
          // away below. The offset read here is still the number that Targets::link wrote.
          if (target) links.emplace_back(book_.parts.size(), raw.data() - part.fragment.data(), target->offset);
        }
      }
      // Pages that were left out get no part, so the numbers shift: with page 1 of the pages 0, 1
      // and 2 empty, page 2 is part 1.
      parts[page] = book_.parts.size();
      book_.parts.push_back(std::move(part));
    }
    for (const auto& [part, at, index] : links) {
      const auto& target = targets_[index];
      // The new link is as long as the old one, so the places noted for later links stay right. A
      // link to a page that was left out leads to the start of the first part, while an entry of
      // the contents for such a page is dropped below.
      const std::string link = kf8::pos_fid_uri({parts[target.page].value_or(0), target.offset ? *target.offset : 0});
      book_.parts[part].fragment.replace(at, link.size(), link);
    }
    for (const auto& [entry, page, offset] : entries)
      if (parts[page]) book_.toc.push_back({entry->label, *parts[page], offset ? *offset : 0, entry->depth});
  }

  // Declared first because members are set up in this order, and text_length_ and targets_ are
  // made from it.
  Source source_;
  const formats::Limit text_length_;
  std::uint64_t drawings_left_;  // bytes of the text that they may take
  thumbnail::PixelBudget pixels_;
  const Progress& progress_;
  const core::Stop& stop_;
  KindleStyles styles_;
  kf8::NewBook book_;
  Targets targets_{source_.pages().size()};
  std::unordered_map<std::optional<std::size_t>, std::size_t> page_numbers_;       // by their place in the archive
  std::unordered_map<std::string, std::optional<std::string>> sheets_, drawings_;  // links, by path
  std::unordered_map<std::string, std::optional<std::uint64_t>> images_;           // numbers, by path
  std::uint64_t text_size_ = 0, resource_size_ = 0;
};

}  // namespace

// A FormatError from reading the EPUB, from a limit or from reading the result back leaves as a
// ConvertError; other exceptions pass through.
Converted to_azw3(ByteView book, const Progress& progress, const core::Stop& stop) try {
  return Azw3Writer(book, progress, stop).write();
} catch (const formats::FormatError& error) { throw ConvertError::from(error); }

}  // namespace convert
