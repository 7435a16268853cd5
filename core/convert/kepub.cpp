/*
 * Turns an EPUB into a copy whose sentences and pictures stand in numbered spans. KepubWriter
 * walks the archive once: pages are decoded, repaired if need be and passed to a Marker, the
 * package gets its cover marked, guides are mended, and the rest is copied still packed. A Marker
 * reads a page and hands its changes to a Rewriter over the same text, so they must come in
 * ascending order. A page that cannot be marked is copied and noted in left_out.
 */
#include "core/convert/kepub.h"

#include <algorithm>
#include <span>
#include <unordered_set>

#include "core/base/text.h"
#include "core/convert/clean_html.h"
#include "core/convert/epub_writer.h"
#include "core/convert/error.h"
#include "core/convert/markup.h"
#include "core/convert/source.h"
#include "core/convert/text.h"
#include "core/formats/zip_writer.h"

namespace convert {
namespace {

using formats::xml::Reader;
using formats::xml::Token;

// Each starts a new paragraph of the reader's count.
constexpr std::string_view paragraph_ends[] = {"p",  "li", "dt", "dd", "h1",  "h2",         "h3",         "h4",
                                               "h5", "h6", "td", "th", "pre", "blockquote", "figcaption", "caption"};
// Nothing is marked inside: it is no text, or may hold nothing else.
constexpr std::string_view unmarked[] = {"head",     "style", "script", "svg",    "math",
                                         "textarea", "rp",    "option", "iframe", "picture"};

constexpr std::string_view container = "META-INF/container.xml";

bool is_one_of(std::string_view name, std::span<const std::string_view> names) {
  return std::ranges::find(names, name) != names.end();
}

// Where the sentence that starts at `at` ends: its mark, closing quotes or brackets, and the white space behind them.
std::size_t sentence_end(std::string_view text, std::size_t at) {
  constexpr std::u32string_view marks = U".!?…:", closing = U"\"')]}”’“‘»«›‹";
  while (at < text.size()) {
    if (marks.find(core::next_character(text, at)) == marks.npos) continue;
    const auto skip = [&](std::size_t from, auto matches) {
      // `next` runs one character ahead, so that `from` stays in front of the first character that
      // does not match.
      for (std::size_t next = from; from < text.size() && matches(core::next_character(text, next));) from = next;
      return from;
    };
    const std::size_t end = skip(at, [&](char32_t c) { return closing.find(c) != closing.npos; });
    const std::size_t next = skip(end, core::is_white_space);
    // A mark without white space behind it ends nothing: "3.14 is pi. Yes" is cut before "Yes",
    // not within the number. Of "?!" only the last mark counts.
    if (next > end) return next;
  }
  return at;
}

// Serves for one call of mark(). The page must outlive it, as reader and rewriter view the same
// text and share its offsets.
class Marker {
 public:
  Marker(std::string_view page, const formats::Limit& size, const core::Stop& stop)
      : reader_(page, {}), rewriter_(page), page_(page), size_(size), stop_(stop) {}

  // Nothing when the page has no body, or its sentences are marked already.
  std::optional<std::string> mark() {
    if (page_.find("koboSpan") != page_.npos) return {};
    while (reader_.next() != Token::finished) {
      const Token token = reader_.token();
      if (token == Token::text || token == Token::reference) {
        // Text and references in a row form one run, so a sentence is not cut at "&amp;".
        text_end_ = reader_.offset() + reader_.source().size();
        continue;
      }
      // The run before this tag goes first: its offsets are lower, and the depths still describe
      // it until take_tag() changes them.
      mark_text();
      declare_utf8(rewriter_, reader_);
      if (token == Token::start || token == Token::empty || token == Token::end) take_tag();
      text_begin_ = text_end_ = reader_.offset() + reader_.source().size();
    }
    if (!has_body_) return {};
    return rewriter_.finish();
  }

 private:
  bool is_marking() const { return body_depth_ > 0 && unmarked_depth_ == 0; }

  void take_tag() {
    const std::string_view name = reader_.name();
    const std::size_t begin = reader_.offset(), end = begin + reader_.source().size(), depth = reader_.depth();
    const bool is_start = reader_.token() == Token::start, is_end = reader_.token() == Token::end;
    if (is_one_of(name, paragraph_ends)) in_paragraph_ = false;
    // A picture is a paragraph of its own. "<img/>" has its span opened and closed at once; with
    // "<img></img>" the end tag closes it. After text in paragraph 1 the picture is kobo.2.1 and
    // the text behind it kobo.3.1.
    if (is_marking() && name == "img") {
      if (!is_end) {
        in_paragraph_ = false;
        rewriter_.insert(begin, next_span());
      }
      if (!is_start) rewriter_.insert(end, "</span>");
      in_paragraph_ = false;
    }
    // Only the outermost such element sets the depth, since is_marking() is false within it. An
    // empty one has no content to pass over.
    if (is_start && is_marking() && is_one_of(name, unmarked)) unmarked_depth_ = depth;
    if (is_start && name == "body" && !has_body_) {
      has_body_ = true;
      body_depth_ = depth;
      rewriter_.insert(end, R"(<div id="book-columns"><div id="book-inner">)");
    }
    // An end tag counts as outside what it closes: with the body at depth 2, "</body>" comes with
    // 1, while the end of a child comes with 2 and changes nothing.
    if (is_end && depth < unmarked_depth_) unmarked_depth_ = 0;
    if (is_end && depth < body_depth_) {
      body_depth_ = 0;
      rewriter_.insert(begin, "</div></div>");
    }
  }

  std::string next_span() {
    // The number rises only when something is marked, so an empty paragraph uses none.
    if (!in_paragraph_) {
      in_paragraph_ = true;
      sentence_ = 0;
      ++paragraph_;
    }
    return "<span class=\"koboSpan\" id=\"kobo." + std::to_string(paragraph_) + "." + std::to_string(++sentence_) +
           "\">";
  }

  void mark_text() {
    if (!is_marking() || text_begin_ == text_end_) return;
    const std::string_view text = page_.substr(text_begin_, text_end_ - text_begin_);
    for (std::size_t begin = 0; begin < text.size();) {
      core::check(stop_);
      const std::size_t end = sentence_end(text, begin);
      // White space alone gets no span. A run ends at the next tag, so spans never cross one: in
      // paragraph 1, "One <b>two</b> three." becomes kobo.1.1, 1.2 and 1.3.
      if (!core::trim(text.substr(begin, end - begin)).empty()) {
        rewriter_.insert(text_begin_ + begin, next_span());
        rewriter_.insert(text_begin_ + end, "</span>");
        size_.check(rewriter_.size());  // short sentences grow 17-fold
      }
      begin = end;
    }
  }

  Reader reader_;
  Rewriter rewriter_;
  std::string_view page_;
  const formats::Limit size_;
  const core::Stop& stop_;

  std::size_t text_begin_ = 0, text_end_ = 0;        // of the text between two tags
  std::size_t body_depth_ = 0, unmarked_depth_ = 0;  // 0 outside
  bool has_body_ = false, in_paragraph_ = false;
  std::size_t paragraph_ = 0, sentence_ = 0;
};

// The package, with its cover marked so that the reader shows it.
std::string mark_cover(const Source& source) {
  const auto& package = source.package();
  const std::string text = formats::epub::package_text(source.archive(), package.path);
  Rewriter rewriter(text);
  Reader reader(text, package.path);
  const auto* cover = package.cover_item();
  // True from the start when there is nothing to mark; the loop still runs, for the encoding.
  // While it is false, `cover` is not null, which the lines below rely on.
  bool is_marked = !cover || cover->has("cover-image") || !cover->media_type.starts_with("image/");
  while (reader.next() != Token::finished) {
    declare_utf8(rewriter, reader);
    if (is_marked || (reader.token() != Token::start && reader.token() != Token::empty)) continue;
    if (reader.local_name() != "item" || reader.tag().attribute("id") != cover->id) continue;
    const auto attributes = reader.tag().attributes();
    const auto properties = std::ranges::find(attributes, "properties", &formats::xml::Attribute::name);
    // The end of the raw value lies inside the quotes: "svg" becomes "svg cover-image".
    if (properties != attributes.end()) {
      rewriter.insert(properties->raw.data() + properties->raw.size() - text.data(), " cover-image");
    } else {
      rewriter.insert(reader.name().data() + reader.name().size() - text.data(), " properties=\"cover-image\"");
    }
    is_marked = true;
  }
  return rewriter.finish();
}

class KepubWriter {
 public:
  KepubWriter(ByteView book, const core::Stop& stop) : source_(book), stop_(stop) {
    // A guess that saves regrowth: 4 MB of book reserve 5 MB, but never more than the result may
    // have.
    kepub_.reserve(std::min(book.size() * 5 / 4, converted_size.most));
  }

  Converted write(const Progress& progress) {
    const auto& archive = source_.archive();
    std::unordered_set<std::string_view> pages;
    for (const auto* page : source_.pages())
      if (page->media_type == "application/xhtml+xml" || page->media_type == "text/html") pages.insert(page->path);

    std::unordered_set<std::string_view> guides{container};  // by which the e-reader finds its way
    for (const auto& item : source_.package().manifest)
      if (item.has("nav") || core::lower(item.media_type) == "application/x-dtbncx+xml") guides.insert(item.path);

    const std::vector<std::string_view> names = names_in_book();
    // EPUB wants this entry first and uncompressed, so the loop passes over the book's own.
    kepub_.store("mimetype", "application/epub+zip");
    std::size_t done = 0, unreadable = 0;
    for (std::size_t i = 0; i < archive.entries().size(); ++i) {
      const std::string_view entry = archive.entries()[i].name, name = names[i].empty() ? entry : names[i];
      core::check(stop_);
      if (name == "mimetype" || Source::is_clutter(name) || archive.find(entry) != i) continue;
      // The special cases come first. A container that does lead to the package falls through to
      // the guides and is mended there.
      if (name == source_.package().path) {
        kepub_.deflate(name, mark_cover(source_), stop_);
      } else if (name == container && !leads_to_package()) {
        kepub_.deflate(name, container_of(source_.package().path), stop_);
      } else if (!pages.contains(name)) {
        if (const auto text = guides.contains(name) ? mended(name) : std::nullopt)
          kepub_.deflate(name, *text, stop_);
        else
          copy(i, name);
      } else {
        // Reported before the page is done, so four pages give 0, 0.25, 0.5 and 0.75.
        if (progress) progress(static_cast<float>(done) / static_cast<float>(pages.size()));
        ++done;
        const auto bytes = source_.read_or_leave(name);
        if (!bytes) ++unreadable;
        if (const auto page = bytes ? marked(name, *bytes) : std::nullopt)
          kepub_.deflate(name, *page, stop_);
        else
          copy(i, name);
      }
      converted_size.check(kepub_.size());
    }
    if (unreadable == source_.pages().size()) throw ConvertError::malformed("the book has no readable pages");
    return {kepub_.finish(), std::move(source_.left_out)};
  }

 private:
  std::optional<std::string> marked(std::string_view path, std::string_view bytes) {
    const auto leave = [&](std::string_view reason) {
      source_.left_out.push_back({std::string(path), "copied unchanged: " + std::string(reason)});
      return std::nullopt;
    };
    auto text = decode_known(bytes);
    if (!text) return leave("unknown encoding");
    text = formats::xml::mend_references(*std::move(text));
    // A page may grow by what is left of the common allowance, within document_size: 1 MB with 2
    // MB left may become 3 MB.
    const formats::Limit size{document_size.label, std::min(document_size.most, text->size() + growth_left_)};
    auto page = strict_xml(*text);
    if (!page) page = clean_html(*text, {.size = size}, stop_);
    core::check(stop_);
    auto marked = Marker(*page, size, stop_).mark();
    if (!marked) return leave("no body, or marked already");
    // Only growth through marking counts. The minima keep the unsigned numbers from wrapping: from
    // 100 to 170 bytes with 50 left, growth_left_ becomes 0.
    growth_left_ -= std::min(growth_left_, marked->size() - std::min(marked->size(), page->size()));
    return marked;
  }

  // A guide that any program can read; nothing when it is damaged and no page.
  std::optional<std::string> mended(std::string_view path) const try {
    // A FormatError from any step here gives nothing, and write() then copies the entry as it is.
    const std::string text = formats::read_xml_entry(source_.archive(), path, path);
    if (text.contains("<nav") && !strict_xml(text)) return clean_html(text, {}, stop_);
    Rewriter rewriter(text);
    Reader reader(text, {});
    while (reader.next() != Token::finished) declare_utf8(rewriter, reader);
    return rewriter.finish();
  } catch (const formats::FormatError&) { return {}; }

  // What the book itself calls each entry: the e-reader finds a file only by exactly that name. Empty: nothing.
  std::vector<std::string_view> names_in_book() const {
    const auto& archive = source_.archive();
    std::vector<std::string_view> names(archive.entries().size());
    const auto take = [&](std::string_view name) {
      const auto index = archive.find(name);
      // A name equal to the stored one is final; otherwise the last that find() leads to this
      // entry wins. So the order of the manifest cannot displace an exact name.
      if (index && names[*index] != archive.entries()[*index].name) names[*index] = name;
    };
    take(container), take("META-INF/encryption.xml"), take(source_.package().path);
    for (const auto& item : source_.package().manifest) take(item.path);
    return names;
  }

  // Compared exactly: where the container spells the path differently, write() puts a new one in
  // its place.
  bool leads_to_package() const {
    const std::string text = formats::read_xml_entry(source_.archive(), container, container);
    return formats::epub::rootfile_path(text) == source_.package().path;
  }

  void copy(std::size_t index, std::string_view name) {
    const auto& entry = source_.archive().entries()[index];
    try {
      // Bit 0 marks an encrypted zip entry. The throw is caught below, so the entry is noted as
      // left out and the conversion goes on.
      if (entry.flags & 1) throw formats::FormatError::not_container("encrypted entry");
      kepub_.add(name, source_.archive().packed(index).text(), entry.method, entry.crc, entry.size);
    } catch (const formats::FormatError& error) { source_.left_out.push_back({std::string(name), error.what()}); }
  }

  Source source_;
  const core::Stop& stop_;
  formats::ZipWriter kepub_;
  // Must stay below source_, as members are initialised in the order of their declaration.
  std::uint64_t growth_left_ = source_.in_proportion(converted_size).most;  // for the marks of all pages together
};

}  // namespace

// The handler covers the constructor, too. Exceptions other than FormatError pass through.
Converted to_kepub(ByteView book, const Progress& progress, const core::Stop& stop) try {
  return KepubWriter(book, stop).write(progress);
} catch (const formats::FormatError& error) { throw ConvertError::from(error); }

}  // namespace convert
