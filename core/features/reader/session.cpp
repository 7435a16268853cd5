#include "core/features/reader/session.h"

#include <algorithm>
#include <cmath>
#include <set>
#include <utility>

#include "core/base/files.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/convert/clean_html.h"
#include "core/convert/error.h"
#include "core/convert/html_reader.h"
#include "core/convert/markup.h"
#include "core/convert/text.h"
#include "core/formats/pdf/pages.h"
#include "core/sync/locator.h"

namespace features {
namespace {

using model::Locator;
using model::ReaderFormat;

constexpr formats::Limit resource_size{"content document size", 256 << 20};
// Of all that one page names. The window takes a picture as many times as it stands there.
constexpr formats::Limit size_for_page{"size of a page's files", 1 << 30};

core::Failure not_found(const std::string& message) { return {core::ErrorCategory::not_found, message}; }

// Without their namespace, or with that of an older HTML, the web engine takes the page's elements for those of some
// other XML; and it shows a page only up to the first prefix that stands for none, as in "epub:type" and "o:p".
void mend_namespaces(std::string& page) {
  using enum convert::HtmlReader::Token;
  convert::HtmlReader reader(page);
  while (reader.next() == text) {}
  if (reader.token() != start || reader.name() != "html") return;
  const std::size_t behind_name = reader.offset() + 5;
  std::set<std::string> declared = {"xmlns:xml", "xmlns:xmlns"};
  std::string_view own;
  for (const auto& [name, value] : reader.attributes()) {
    declared.emplace(name);
    if (name == "xmlns") own = value;
  }
  std::string added;
  const auto declare = [&](const std::string& name, const std::string& space) {
    if (declared.insert(name).second) added += " " + name + "=\"" + space + '"';
  };
  const auto look_at = [&](std::string_view name) {
    const std::size_t colon = name.find(':');
    if (colon == name.npos || colon == 0) return;
    const std::string prefix(name.substr(0, colon));
    declare("xmlns:" + prefix, prefix == "xlink" ? "http://www.w3.org/1999/xlink" : "urn:" + prefix);
  };
  const std::string xhtml = "http://www.w3.org/1999/xhtml";
  declare("xmlns", xhtml);
  for (; reader.token() != finished; reader.next()) {
    if (reader.token() != start) continue;
    look_at(reader.name());
    for (const auto& attribute : reader.attributes()) look_at(attribute.name);
  }
  convert::Rewriter mended(page);
  mended.insert(behind_name, added);
  if (own.data()) mended.replace(own, xhtml);
  page = mended.finish();
}

// The web engine shows a page of XHTML only up to its first fault, such as a bare "&".
std::string sound_page(std::string bytes, const core::Stop& stop) {
  constexpr std::size_t largest = 32 << 20;  // mending takes several times the memory of the page
  if (bytes.size() > largest) return bytes;
  const std::string text = convert::decode_text(bytes);
  // Only the web engine knows what a page's own entities stand for, and reads UTF-16 that does not say so.
  if (text.contains("<!ENTITY") || text.contains('\0')) return bytes;
  auto sound = convert::strict_xml(text);
  // In XHTML, names in capitals are those of other elements.
  const auto is_capital = [](char before, char c) { return before == '<' && c >= 'A' && c <= 'Z'; };
  if (!sound || std::ranges::adjacent_find(text, is_capital) != text.end()) sound = convert::clean_html(text, {}, stop);
  mend_namespaces(*sound);
  if (sound == bytes) return bytes;
  return "\xEF\xBB\xBF" + *std::move(sound);  // whatever encoding it says
}

double share(std::uint32_t page, std::uint32_t pages) {
  if (pages < 2) return pages;
  return static_cast<double>(std::min(page, pages - 1)) / (pages - 1);
}

std::uint32_t page_at(double total, std::uint32_t pages) {
  return static_cast<std::uint32_t>(std::lround(total * (pages - 1)));
}

}  // namespace

ReaderSession::ReaderSession(OpenedBook opened, std::string device)
    : book(std::move(opened)), device_name(std::move(device)), weights_(publication().weights()) {}

const convert::Publication& ReaderSession::publication() const {
  static const convert::Publication none;
  return book.epub ? book.epub->publication() : none;
}

model::ReaderResource ReaderSession::resource(std::string_view path, const core::Stop& stop, bool is_shown) const {
  if (!book.epub) throw not_found("This book has no resources.");
  path.remove_prefix(std::min(path.find_first_not_of('/'), path.size()));
  const formats::ZipArchive& archive = book.epub->archive();
  const auto entry = archive.find(path);
  const bool is_about_protection =
      entry == archive.find("META-INF/rights.xml") || entry == archive.find("META-INF/encryption.xml");
  if (!entry || is_about_protection) throw not_found(std::string(path) + " isn't in this book");

  const auto alone = reading_.enter(stop);
  try {
    const std::string name = core::lower(path);  // the web engine takes no style and no drawing of another type
    std::string type = name.ends_with(".css")   ? "text/css"
                       : name.ends_with(".svg") ? "image/svg+xml"
                                                : publication().media_type(path);
    // Old books call their pages "text/x-oeb1-document", and general tools "text/html", which loses their encoding.
    const bool is_in_spine = publication().spine_index(path).has_value(),
               is_page = is_in_spine && !type.starts_with("image/") && type != "text/plain";
    const std::uint64_t size = archive.entries()[*entry].size;
    resource_size.check(size);
    if (is_shown) {
      // Comics have pictures for pages. A page may name such a picture, too.
      if (is_page || (is_in_spine && page_ != *entry)) page_ = *entry, taken_ = 0;
      size_for_page.check(taken_ += size);
    }
    std::string bytes = archive.read(*entry, resource_size);
    publication().fonts.unscramble(*entry, bytes);
    if (is_page) bytes = sound_page(std::move(bytes), stop), type = "application/xhtml+xml";
    return {std::move(bytes), std::move(type)};
  } catch (const formats::FormatError& error) { throw convert::ConvertError::from(error); }
}

model::PdfPage ReaderSession::pdf_page(std::uint32_t page, const core::Stop& stop) const {
  if (book.format != ReaderFormat::pdf) return {};
  const auto alone = reading_.enter(stop);
  if (!pdf_pages_) {
    pdf_pages_.emplace();  // a file that can't be read has none
    try {
      pdf_pages_ = formats::pdf::read_pages(core::read_file(book.path, formats::input_file.most));
    } catch (const formats::FormatError& error) {
      core::log(core::Level::info, "qvl_core::reader", std::string("pages of a PDF can't be read: ") + error.what());
    }
  }
  return page < pdf_pages_->size() ? (*pdf_pages_)[page] : model::PdfPage();
}

Locator ReaderSession::locator(const model::PagePosition& position) const {
  Locator place;
  if (book.format == ReaderFormat::pdf) {
    place.page = position.page.value_or(0);
    place.pages = position.pages;
    place.prog = position.progression;
    place.total = share(*place.page, position.pages.value_or(0));
  } else {
    const auto& spine = publication().spine();
    place.spine = std::min<std::size_t>(position.spine.value_or(0), spine.size() - 1);  // no EPUB is without pages
    place.href = spine[*place.spine].href;
    place.prog = position.progression;
    place.total = core::sync::total_progression(weights_, *place.spine, place.prog);
  }
  place.text = position.quote;
  place.at_end = position.at_end;
  place.device = device_name;
  return core::sync::sanitized(std::move(place));
}

Locator ReaderSession::resolve(Locator place, std::optional<std::uint32_t> pages) const {
  place = core::sync::sanitized(std::move(place));
  if (book.format == ReaderFormat::pdf) {
    const std::uint32_t count = pages ? *pages : place.pages.value_or(0);
    if (count == 0) return place;
    place.page = std::min(place.page ? *place.page : page_at(place.total, count), count - 1);
    place.pages = count;
    return place;
  }
  const auto& spine = publication().spine();
  if (const auto known = place.href ? publication().spine_index(*place.href) : std::nullopt) {
    place.spine = known;
    return place;
  }
  if (!place.spine || *place.spine >= spine.size())
    std::tie(place.spine, place.prog) = core::sync::from_total(weights_, place.total);
  place.href = spine[*place.spine].href;
  return place;
}

model::ReaderPosition ReaderSession::describe(const Locator& place, const std::optional<std::string>& anchor) const {
  const double percent = core::sync::percent(place);
  std::string label = std::to_string(static_cast<int>(percent)) + "%";
  const auto chapter = place.spine ? publication().chapter(*place.spine, anchor) : std::nullopt;
  if (book.format == ReaderFormat::pdf) {
    if (place.page) {
      const std::string page = "Page " + std::to_string(std::uint64_t(*place.page) + 1);
      label = page + (place.pages ? " of " + std::to_string(*place.pages) : "") + " · " + label;
    }
  } else if (chapter) {
    label = publication().toc()[*chapter].label + " · " + label;
  }
  return {place, percent, std::move(label), chapter};
}

}  // namespace features
