/*
 * Recognises a book's format by its signatures and judges whether archive entry names can serve as
 * relative paths. `sniff_format` tries signatures at fixed places before it searches the first
 * 1024 bytes, so a chance match in the text cannot override an exact one.
 */
#include "core/formats/sniff.h"

#include "core/base/ascii.h"
#include "core/formats/zip.h"

namespace formats {

using model::BookFormat;

// Many tools pack the entry that names the type wherever it comes.
static bool is_epub(ByteView zip) try {
  constexpr std::string_view type = "application/epub+zip";
  // The type may begin as late as offset 2047. The archive is opened only if that search fails,
  // and one that cannot be read counts as no EPUB.
  return zip.first(2047 + type.size()).text().contains(type) || ZipArchive(zip).find("META-INF/container.xml");
} catch (const FormatError&) { return false; }

std::optional<BookFormat> sniff_format(ByteView file) {
  if (file.starts_with("%PDF-")) return BookFormat::pdf;
  if (file.has(60, "BOOKMOBI") || file.has(60, "TEXtREAd")) return BookFormat::mobi;
  if (file.starts_with("\xEA"
                       "DRMION\xEE") ||
      file.starts_with("CONT"))
    return BookFormat::kfx;
  if (file.starts_with("PK\3\4")) return is_epub(file) ? BookFormat::epub : BookFormat::cbz;
  if (file.starts_with("Rar!\x1A\x07")) return BookFormat::cbr;
  if (file.starts_with("AT&TFORM") && (file.has(12, "DJVM") || file.has(12, "DJVU"))) return BookFormat::djvu;
  if (file.starts_with("TPZ")) return BookFormat::topaz;
  const std::string_view window = file.first(1024).text();
  if (window.find("%PDF-") != window.npos) return BookFormat::pdf;
  if (window.find("<FictionBook") != window.npos) return BookFormat::fb2;
  return {};
}

bool is_safe_entry_name(std::string_view name) {
  if (name.empty() || name[0] == '/' || name[0] == '\\' || name.find('\0') != name.npos) return false;
  if (name.size() >= 2 && core::is_letter(name[0]) && name[1] == ':') return false;
  // Compares whole parts between slashes of either kind: "a/.." is refused, but "a..b" passes.
  for (std::size_t begin = 0; begin <= name.size();) {
    const std::size_t end = std::min(name.find_first_of("/\\", begin), name.size());
    if (name.substr(begin, end - begin) == "..") return false;
    begin = end + 1;
  }
  return true;
}

}  // namespace formats
