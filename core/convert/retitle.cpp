/*
 * Puts a new title and new authors into an EPUB by rewriting its package document and copying the
 * other entries as they are packed. One pass over the document notes where titles, creators and
 * metas stand. The setters then plan changes, keyed by the offset where they begin, and finish
 * applies them from front to back. Nothing is returned when the names already fit or an entry is
 * encrypted.
 */
#include "core/convert/retitle.h"

#include <algorithm>
#include <map>
#include <vector>

#include "core/base/text.h"
#include "core/convert/markup.h"
#include "core/formats/epub.h"
#include "core/formats/zip_writer.h"

namespace convert {
namespace {

using formats::xml::Token;

// Offsets into the package document, of which content and content_end enclose what stands between
// the tags. For a dc:title without attributes at 0 that says Old, begin is 0, content 10,
// content_end 13 and end 24.
struct Element {
  formats::xml::Tag tag;
  std::string text;
  std::size_t begin = 0, content = 0, content_end = 0, end = 0;
};

// Declares the prefix itself, since the document may bind dc to something else or not at all.
std::string dublin_core(std::string_view name, std::string_view text) {
  const std::string element = "dc:" + std::string(name);
  return "<" + element + " xmlns:dc=\"http://purl.org/dc/elements/1.1/\">" + escape(text) + "</" + element + ">";
}

class PackageRewriter {
 public:
  PackageRewriter(std::string_view package, const std::string& path) : rewriter_(package) {
    formats::xml::Reader reader(package, path);
    std::optional<Element> open;
    while (reader.next() != Token::finished) {
      const std::size_t begin = reader.offset(), end = begin + reader.source().size();
      const bool is_end = reader.token() == Token::end;
      if (reader.token() == Token::other) {
        declare_utf8(rewriter_, reader);
      } else if (open && is_end && reader.local_name() == open->tag.local_name()) {
        open->content_end = begin;
        open->end = end;
        (core::trim(open->text).empty() ? empty_ : elements_).push_back(*open);
        open.reset();
      } else if (open) {
        reader.append_text(open->text);
      } else if (reader.token() == Token::start && is_name(reader.local_name())) {
        open = Element{.tag = reader.tag(), .begin = begin, .content = end};
      } else if (reader.token() == Token::empty && is_name(reader.local_name())) {
        empty_.push_back({.tag = reader.tag(), .begin = begin, .end = end});
      }
      // The first such end tag counts. Where a dc-metadata lies inside the metadata, that is the
      // inner one, so new elements join the old names there.
      if (is_end && !metadata_end_ && reader.local_name().ends_with("metadata")) metadata_end_ = begin;
    }
  }

  void set_title(const std::string& title) {
    drop_empty("title");
    const auto old = std::ranges::find(elements_, "title", [](const Element& one) { return one.tag.local_name(); });
    if (old == elements_.end()) return append(dublin_core("title", title));
    // Replaces just what stands between the tags, so the element keeps its id, and refinements
    // other than the two dropped below still belong to it.
    changes_[old->content] = {old->content_end, escape(title)};
    drop_refinements(*old, {"file-as", "alternate-script"});
  }

  void set_authors(const std::vector<model::Author>& authors) {
    drop_empty("creator");
    std::string written;
    for (const model::Author& author : authors) written += dublin_core("creator", author.name);
    for (const Element& old : elements_) {
      if (old.tag.local_name() != "creator" || !is_author(old)) continue;
      // The first old author gives way to all the new ones together. The exchange leaves nothing
      // for the others, which are thus removed, while creators with another role stay.
      changes_[old.begin] = {old.end, std::exchange(written, {})};
      drop_refinements(old, {});
    }
    if (!written.empty()) append(written);
  }

  std::string finish() {
    for (const auto& [begin, change] : changes_) rewriter_.replace(begin, change.first, change.second);
    return rewriter_.finish();
  }

 private:
  static bool is_name(std::string_view name) { return name == "title" || name == "creator" || name == "meta"; }

  static bool refines(const Element& meta, const Element& of) {
    const auto id = of.tag.attribute("id"), target = meta.tag.attribute("refines");
    return id && target == "#" + *id;
  }
  bool is_author(const Element& creator) const {
    const auto is_role = [&](const Element& meta) {
      return refines(meta, creator) && meta.tag.attribute("property") == "role";
    };
    // Role metas that refine the creator outweigh its own role attribute. With neither, a creator
    // counts as an author.
    if (std::ranges::none_of(elements_, is_role)) return creator.tag.attribute("role").value_or("aut") == "aut";
    return std::ranges::any_of(elements_,
                               [&](const Element& meta) { return is_role(meta) && core::trim(meta.text) == "aut"; });
  }
  // Readers show the first one, whatever it says.
  void drop_empty(std::string_view name) {
    for (const Element& one : empty_)
      if (one.tag.local_name() == name) changes_[one.begin] = {one.end, ""}, drop_refinements(one, {});
  }
  // What was said of the old name; of no `properties` all.
  void drop_refinements(const Element& of, std::initializer_list<std::string_view> properties) {
    for (const Element& meta : elements_)
      if (refines(meta, of) &&
          (properties.size() == 0 || std::ranges::count(properties, meta.tag.attribute("property").value_or(""))))
        changes_[meta.begin] = {meta.end, ""};
  }
  void append(const std::string& element) {
    if (!metadata_end_) throw formats::FormatError::missing_entry("metadata in the package document");
    // The change begins and ends at the same offset, so it inserts. Adding to the text lets a new
    // title and new authors share the spot.
    auto& [end, text] = changes_[*metadata_end_];
    end = *metadata_end_;
    text += element;
  }

  Rewriter rewriter_;
  std::vector<Element> elements_, empty_;  // `empty_` say nothing
  std::optional<std::size_t> metadata_end_;
  std::map<std::size_t, std::pair<std::size_t, std::string>> changes_;  // by their beginnings: the end and the new text
};

}  // namespace

std::optional<std::string> retitled_epub(formats::ByteView epub, const model::BookMetadata& names) {
  constexpr std::uint16_t encrypted = 1;
  const formats::ZipArchive archive(epub);
  const formats::epub::Opf now = formats::epub::read_package(archive);
  const std::string title(core::trim(names.title));
  const bool has_title = title.empty() || now.metadata.title == title;
  const bool has_authors = names.authors.empty() || std::ranges::equal(now.metadata.authors, names.authors, {},
                                                                       &model::Author::name, &model::Author::name);
  const std::string& path = now.package.path;
  const std::string package = formats::epub::package_text(archive, path);
  // If the stored bytes differ from the text as it was read by more than something in front, the
  // document is written anew, even when the names already fit.
  const bool is_sound = archive.read(*archive.find(path), formats::input_file).ends_with(package);  // behind a mark
  if (has_title && has_authors && is_sound) return {};

  PackageRewriter rewriter(package, path);
  if (!has_title) rewriter.set_title(title);
  if (!has_authors) rewriter.set_authors(names.authors);

  formats::ZipWriter writer;
  writer.reserve(epub.size());
  // Keeps the order of the entries, since an EPUB has to begin with its mimetype.
  for (std::size_t i = 0; i < archive.entries().size(); ++i) {
    const formats::ZipEntry& entry = archive.entries()[i];
    // The copy below passes on no flags, so an encrypted entry would lose its mark.
    if (entry.flags & encrypted) return {};
    if (i == archive.find(path))
      writer.deflate(entry.name, rewriter.finish());
    else
      writer.add(entry.name, archive.packed(i).text(), entry.method, entry.crc, entry.size);
  }
  return writer.finish();
}

}  // namespace convert
