/*
 * Reads the package document of an EPUB into metadata, details and a package with manifest and
 * spine. read_package finds the document through META-INF/container.xml and gives its text to
 * PackageReader, which walks the XML once and notes what it meets. Only after the last token does
 * assemble() join the notes, because a refinement or a fallback may stand behind the element it
 * concerns. Links turns each href into a path inside the archive. Both read and cover_bytes go
 * this whole way, and cover_bytes then loads the cover's entry.
 */
#include "core/formats/epub.h"

#include <algorithm>
#include <charconv>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/formats/identifier.h"
#include "core/formats/text.h"
#include "core/formats/xml.h"

namespace formats::epub {
namespace {

using xml::Token;

constexpr Limit nesting{"XML nesting depth", 256};
constexpr Limit cover_image{"cover image", 67'108'864};
constexpr std::string_view container_path = "META-INF/container.xml";
constexpr std::string_view white_space = " \t\n\f\r";

// The elements whose text counts, wherever they stand.
constexpr std::string_view captured[] = {"title",      "creator",     "subject", "language", "publisher",
                                         "identifier", "description", "date",    "meta"};

// Every program shows pages of the first two types, and comics have pictures for pages.
bool is_readable(const ManifestItem& item) {
  // The words may stand anywhere in the type: "application/xhtml+xml" matches by "html",
  // "image/svg+xml" by "svg".
  return std::ranges::any_of(
      std::initializer_list<std::string_view>{"html", "svg", "jpeg", "jpg", "png", "gif", "webp"},
      [&](std::string_view type) { return item.media_type.contains(type); });
}

bool contains_cover(std::string_view text) { return core::lower_ascii(text).contains("cover"); }

// What other elements say of the element with an id.
using Refinements = std::unordered_map<std::string, std::string>;

// No id and an id that nobody refines give the same answer, nothing; series() relies on this to
// find collections without a type.
std::optional<std::string> refined(const Refinements& refinements, const std::optional<std::string>& id) {
  if (const auto found = id ? refinements.find(*id) : refinements.end(); found != refinements.end())
    return found->second;
  return {};
}

// Good for one read(): assemble() moves the result out of the members.
class PackageReader {
 public:
  PackageReader(std::string_view text, std::string path) : reader_(text, path), links_(path) {
    // Moved only here, after both initializers have used the path.
    package_.path = std::move(path);
  }

  Opf read() {
    while (reader_.next() != Token::finished) {
      nesting.check(reader_.depth());
      if (reader_.token() == Token::start || reader_.token() == Token::empty) {
        // Tags are also read while text is being collected, but they do not replace the open
        // capture; text inside nested elements is added to it.
        read_tag(reader_.tag());
      } else if (reader_.token() == Token::end && capture_ && capture_->local_name() == reader_.local_name()) {
        // Has to come before the reset, since end_capture() takes the name and attributes from
        // capture_.
        end_capture();
        capture_.reset();
      } else if (capture_) {
        reader_.append_text(text_);
      }
    }
    return assemble();
  }

 private:
  struct Creator {
    std::string name;
    std::optional<std::string> sort, id, role;
  };
  struct Collection {
    std::optional<std::string> id;
    std::string name;
  };

  void read_tag(const xml::Tag& tag) {
    const std::string_view name = tag.local_name();
    // An empty element opens no capture, because the loop in read() closes one only at an end
    // token.
    if (reader_.token() == Token::start && !capture_ && std::ranges::find(captured, name) != std::end(captured)) {
      capture_ = tag;
      text_.clear();
    }
    if (name == "package") {
      package_.version = tag.attribute("version").value_or("");
      package_.unique_identifier = tag.attribute("unique-identifier");
    } else if (name == "item") {
      read_item(tag);
    } else if (name == "spine") {
      const auto direction = tag.attribute("page-progression-direction");
      package_.right_to_left = direction == "rtl";
      // Any other value, or none, counts as left to right but not as a direction that the book
      // names itself.
      package_.names_direction = direction == "rtl" || direction == "ltr";
    } else if (name == "itemref") {
      auto id = tag.attribute("idref");
      if (!id) return;
      const std::string properties = tag.attribute("properties").value_or("");
      // Notes the layout of this one page. If both properties are present, reflowable wins for the
      // page, though has_fixed_pages stays true.
      if (properties.contains("rendition:layout-pre-paginated"))
        package_.fixed_by_id[*id] = package_.has_fixed_pages = true;
      if (properties.contains("rendition:layout-reflowable")) package_.fixed_by_id[*id] = false;
      package_.spine.push_back(std::move(*id));
    } else if (name == "meta") {
      const auto key = tag.attribute("name");
      const auto content = tag.attribute("content");
      if (!key || !content) return;
      if (key == "fixed-layout" && content == "true") package_.is_pre_paginated = package_.has_fixed_pages = true;
      // Each match overwrites the one before, so of several the last counts, unlike the text
      // fields in end_capture().
      for (const auto& [name, value] :
           {std::pair{"cover", &cover_}, {"calibre:series", &series_}, {"calibre:series_index", &series_index_}})
        if (key == name) *value = content;
    }
  }

  void read_item(const xml::Tag& tag) {
    auto id = tag.attribute("id"), href = tag.attribute("href");
    if (!id || !href) return;
    // An item that names no file stands for the folder, not for this document.
    std::string path = links_.resolve(href->empty() || href->starts_with('#') ? "." : *href);
    package_.manifest.push_back({std::move(*id), std::move(*href), std::move(path),
                                 tag.attribute("media-type").value_or(""), tag.attribute("properties").value_or(""),
                                 tag.attribute("fallback")});
  }

  // Files the collected text under the element's name. Single values keep the first usable text;
  // subjects, identifiers and creators pile up.
  void end_capture() {
    std::string text(core::trim(text_));
    if (text.empty() || text == "Unknown Title" || text == "Unknown Author") return;  // as LibreOffice writes for none
    const std::string_view name = capture_->local_name();
    auto& book = opf_.metadata;
    const auto fill = [&](auto& to) {
      if (!to) to = std::move(text);
    };
    if (name == "title") {
      if (book.title.empty()) book.title = std::move(text);
    } else if (name == "language") {
      fill(book.language);
    } else if (name == "publisher") {
      fill(book.publisher);
    } else if (name == "date") {
      if (!text.starts_with("0101-01-01")) fill(book.published);  // as calibre writes for none
    } else if (name == "description") {
      if (text != "unknown") fill(book.description);  // as some programs write for none
    } else if (name == "subject") {
      book.subjects.push_back(std::move(text));
    } else if (name == "identifier") {
      book.identifiers.push_back(parse_identifier(capture_->attribute("scheme"), text));
      auto& written = package_.identifiers;
      written.push_back(std::move(text));
      // Brings the book's main identifier to the front: "a", "b" and then the main "c" end as "c",
      // "b", "a". The first test is needed because two absent ids would compare equal.
      if (package_.unique_identifier && capture_->attribute("id") == package_.unique_identifier)
        std::swap(written.front(), written.back());
    } else if (name == "creator") {
      creators_.push_back(
          {std::move(text), capture_->attribute("file-as"), capture_->attribute("id"), capture_->attribute("role")});
    } else {
      // Of the captured names only "meta" is left here.
      refine(std::move(text));
    }
  }

  // Handles a meta element that carries its value as text. Without "refines" it speaks of the
  // whole book or opens a collection; with it, the text is kept under the id of the element it
  // describes.
  void refine(std::string text) {
    const auto property = capture_->attribute("property");
    auto id = capture_->attribute("refines");
    if (!id) {
      if (property == "rendition:layout" && text == "pre-paginated")
        package_.is_pre_paginated = package_.has_fixed_pages = true;
      if (property == "belongs-to-collection") collections_.push_back({capture_->attribute("id"), std::move(text)});
      return;
    }
    // "#creator1" becomes "creator1"; an id without the mark stays as it is.
    id->erase(0, id->find_first_not_of('#'));
    for (const auto& [name, refinements] : {std::pair{"role", &roles_},
                                            {"file-as", &sorts_},
                                            {"group-position", &positions_},
                                            {"collection-type", &collection_types_}}) {
      if (property != name) continue;
      // The first statement for an id stands, except that "aut" replaces any other role: "edt"
      // followed by "aut" ends as "aut".
      const auto [said, is_first] = refinements->try_emplace(*id, text);
      if (refinements == &roles_ && text == "aut") said->second = text;  // who also wrote the notes is an author, too
    }
  }

  // The calibre entries win over collections. Among these, one of type "series" comes first, then
  // one with no type; a collection of any other type is never taken as the series.
  std::optional<model::Series> series() const {
    if (series_) return model::Series{*series_, series_index_ ? parse_number(*series_index_) : std::nullopt};
    const auto with_type = [&](std::optional<std::string> type) {
      return std::ranges::find_if(collections_,
                                  [&](const auto& it) { return refined(collection_types_, it.id) == type; });
    };
    auto chosen = with_type("series");
    if (chosen == collections_.end()) chosen = with_type({});
    if (chosen == collections_.end()) return {};
    const auto position = refined(positions_, chosen->id);
    return model::Series{chosen->name, position ? parse_number(*position) : std::nullopt};
  }

  // For a page of another type the book names one that says the same.
  void use_fallbacks() {
    // The bound also ends chains that run in a circle, such as two items naming each other. After
    // 16 steps without a readable item the page stays as it is.
    constexpr int longest_chain = 16;
    std::uint64_t named = 0;
    for (std::string& id : package_.spine) {
      const ManifestItem *own = package_.item(id), *shown = own;
      for (int i = 0; shown && !is_readable(*shown); ++i)
        shown = shown->fallback && i < longest_chain ? package_.item(*shown->fallback) : nullptr;
      // Also skips ids that the manifest does not have, for which both pointers are null.
      if (!shown || shown == own) continue;
      // Many pages may fall back to one item with a long name, so the running total is checked and
      // not each name alone.
      linked_paths.check(named += shown->id.size() + shown->path.size());
      package_.replaced.try_emplace(own->path, shown->path);
      // The layout is kept by id and the id is about to change, so it is carried over, unless the
      // new item already has a layout of its own.
      if (const auto fixed = package_.fixed_by_id.find(id); fixed != package_.fixed_by_id.end())
        package_.fixed_by_id.try_emplace(shown->id, fixed->second);
      id = shown->id;
    }
  }

  // Goes from the plainest statement to a guess: the "cover-image" property, the cover meta as an
  // id, the same as an href, then an image with "cover" in its id or href. Null when nothing fits.
  const ManifestItem* cover() const {
    const auto first = [&](auto matches) {
      const auto found = std::ranges::find_if(package_.manifest, matches);
      return found == package_.manifest.end() ? nullptr : &*found;
    };
    const auto is_image = [](const ManifestItem& item) { return item.media_type.starts_with("image/"); };
    const ManifestItem* item = first([](const auto& item) { return item.has("cover-image"); });
    // Some name the page that shows the cover.
    const auto is_page = [](const ManifestItem& item) { return item.media_type.contains("html"); };
    if (!item && cover_) item = first([&](const auto& item) { return item.id == *cover_ && !is_page(item); });
    if (!item && cover_) item = first([&](const auto& item) { return item.href == *cover_ && !is_page(item); });
    if (!item) item = first([&](const auto& item) { return is_image(item) && contains_cover(item.id); });
    if (!item) item = first([&](const auto& item) { return is_image(item) && contains_cover(item.href); });
    return item;
  }

  // Joins the notes once the document has been read. Details are filled from the package before it
  // is moved away.
  Opf assemble() {
    for (auto& [name, sort, id, role] : creators_) {
      // A role given by refinement replaces the one in the attribute.
      if (const auto refined_role = refined(roles_, id)) role = refined_role;
      // A creator without a role counts as an author; those with another role are left out of the
      // authors.
      if (role.value_or("aut") != "aut") continue;
      if (sort.value_or("").empty()) sort = refined(sorts_, id);  // some programs write an empty one
      auto& authors = opf_.metadata.authors;
      // A repeated name adds no second author, but may supply the sort name that the first one
      // lacked.
      const auto known = std::ranges::find(authors, name, &model::Author::name);  // some programs name them twice
      if (known == authors.end())
        authors.push_back({std::move(name), std::move(sort)});
      else if (!known->sort)
        known->sort = std::move(sort);
    }
    opf_.metadata.series = series();
    if (const ManifestItem* item = cover()) package_.cover = item->id;
    // Both use_fallbacks() and cover_item() find items through this index, so it has to be built
    // before them and after the manifest is complete.
    package_.index();
    use_fallbacks();
    opf_.details.version = package_.version;
    if (const ManifestItem* item = package_.cover_item()) opf_.details.cover_path = item->path;
    opf_.package = std::move(package_);
    return std::move(opf_);
  }

  xml::Reader reader_;
  // One object serves the whole manifest, so its running total covers every href in it.
  Links links_;
  Opf opf_;
  Package package_;

  std::optional<xml::Tag> capture_;  // the element whose text is being collected
  std::string text_;

  std::vector<Creator> creators_;
  std::vector<Collection> collections_;
  Refinements roles_, sorts_, positions_, collection_types_;
  std::optional<std::string> cover_, series_, series_index_;
};

}  // namespace

// Replaces "%41" by "A" and leaves a "%" without two hex digits as it is, so "100%" passes
// unchanged.
std::string percent_decoded(std::string_view text) {
  std::string decoded;
  decoded.reserve(text.size());
  for (std::size_t at = 0; at < text.size(); ++at) {
    unsigned char byte = 0;
    if (text[at] == '%' && at + 2 < text.size() &&
        std::from_chars(&text[at + 1], &text[at + 1] + 2, byte, 16).ptr == &text[at + 1] + 2) {
      at += 2;
    } else {
      // Also overwrites the partial value that from_chars leaves for something like "%4G".
      byte = static_cast<unsigned char>(text[at]);
    }
    decoded += static_cast<char>(byte);
  }
  // Decoded only now, because one character may be spread over several escapes, as in "%C3%A9".
  return decode_utf8(decoded);
}

// Compares whole words of the list, so "cover-image" is not found in "cover-image-small".
bool ManifestItem::has(std::string_view property) const {
  for (std::size_t begin = 0; (begin = properties.find_first_not_of(white_space, begin)) != properties.npos;) {
    const std::size_t end = std::min(properties.find_first_of(white_space, begin), properties.size());
    if (std::string_view(properties).substr(begin, end - begin) == property) return true;
    begin = end;
  }
  return false;
}

// Null for an unknown id, and for every id before index() has run. The pointer leads into the
// manifest and does not outlast a change to it.
const ManifestItem* Package::item(std::string_view id) const {
  const auto found = by_id_.find(std::string(id));
  return found == by_id_.end() ? nullptr : &manifest[found->second];
}

const ManifestItem* Package::cover_item() const { return cover ? item(*cover) : nullptr; }

// Of items with equal ids the first is kept. Positions are stored, not pointers, so the index
// stays valid when the package is moved.
void Package::index() {
  for (std::size_t i = 0; i < manifest.size(); ++i) by_id_.try_emplace(manifest[i].id, i);
}

std::pair<model::BookMetadata, Details> read(ByteView file) {
  Opf opf = read_package(ZipArchive(file));
  return {std::move(opf.metadata), std::move(opf.details)};
}

// Nothing when the book has no cover item or the archive lacks the file it names.
std::optional<std::string> cover_bytes(ByteView file) {
  const ZipArchive archive(file);
  const auto path = read_package(archive).details.cover_path;
  const auto index = path ? archive.find(*path) : std::nullopt;
  if (!index) return {};
  return archive.read(*index, cover_image);
}

// The first rootfile with a full-path counts; those without one are passed over.
std::string rootfile_path(std::string_view container) {
  xml::Reader reader(container, std::string(container_path));
  while (reader.next() != Token::finished) {
    if ((reader.token() != Token::start && reader.token() != Token::empty) || reader.local_name() != "rootfile")
      continue;
    if (auto path = reader.tag().attribute("full-path")) return std::move(*path);
  }
  throw FormatError::missing_entry("rootfile in container.xml");
}

Opf parse_opf(std::string_view text, std::string path) { return PackageReader(text, std::move(path)).read(); }

Opf read_package(const ZipArchive& archive) {
  std::string path = rootfile_path(read_xml_entry(archive, container_path, container_path));
  // Some write it as a link, such as "/OEBPS/content.opf", or with "\".
  const auto index = archive.find(path);
  // The path stays as written only if an entry has exactly this name and it has no "\".
  if (!index || archive.entries()[*index].name != path || path.contains('\\')) path = resolve(path, "");
  const std::string text = package_text(archive, path);
  return parse_opf(text, std::move(path));
}

// Keeps the document's folder without empty segments, and where each segment ends:
// "OEBPS//text/ch1.xhtml" gives "OEBPS/text" with the ends 5 and 10. The loop stays before the
// last slash, so find always succeeds.
Links::Links(std::string_view document) : document_(document) {
  const std::size_t folder_end = document.rfind('/') == document.npos ? 0 : document.rfind('/');
  for (std::size_t begin = 0; begin < folder_end;) {
    const std::size_t end = document.find('/', begin);
    if (end > begin) {
      if (!folder_.empty()) folder_ += '/';
      folder_ += document.substr(begin, end - begin);
      ends_.push_back(folder_.size());
    }
    begin = end + 1;
  }
}

// Gives the archive path that an href means, seen from the document. From "OEBPS/text/ch1.xhtml",
// "../img/a.png" drops one folder segment, cuts the folder at 5 and gives "OEBPS/img/a.png".
std::string Links::resolve(std::string_view href) {
  // The fragment is cut off before decoding, so an escaped "%23" stays part of the file name.
  std::string file = percent_decoded(href.substr(0, href.find('#')));
  std::ranges::replace(file, '\\', '/');
  std::string path;
  if (file.empty()) {
    path = document_;
  } else {
    // A leading slash starts at the archive's root, with nothing of the folder kept.
    std::size_t kept = file.starts_with('/') ? 0 : ends_.size();  // segments of the folder
    std::vector<std::string_view> own;
    for (std::size_t begin = 0; begin < file.size();) {
      const std::size_t end = std::min(file.find('/', begin), file.size());
      const auto segment = std::string_view(file).substr(begin, end - begin);
      // Takes back the href's own segments first, then those of the folder; at the root it has no
      // effect.
      if (segment == "..") {
        if (!own.empty())
          own.pop_back();
        else if (kept > 0)
          --kept;
      } else if (!segment.empty() && segment != ".") {
        own.push_back(segment);
      }
      begin = end + 1;
    }
    if (kept > 0) path = folder_.substr(0, ends_[kept - 1]);
    for (const auto segment : own) (path.empty() ? path : path += '/') += segment;
  }
  // Short hrefs can each repeat a long folder, so the limit applies to the sum of all paths this
  // object has made.
  linked_paths.check(resolved_ += path.size());
  return path;
}

// "ch1.xhtml#" has no fragment, just like an href without the mark; "#note%201" gives "note 1".
std::optional<std::string> fragment(std::string_view href) {
  const std::size_t mark = href.find('#');
  if (mark == href.npos || mark + 1 == href.size()) return {};
  return percent_decoded(href.substr(mark + 1));
}

}  // namespace formats::epub
