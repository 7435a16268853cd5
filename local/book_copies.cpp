/*
 * Reads what a book's file says of itself and makes covers, thumbnails and converted books from
 * it. Both entry points take the bytes of the whole file and turn format errors into facts or a
 * status, so that a bad file still gives a result. In a copy, "unavailable" means that there is
 * nothing to make, and "failed" that an attempt threw. Finished copies are built in one place,
 * which gives them size, media type and a hash as version.
 */
#include "local/book_copies.h"

#include "core/base/digest.h"
#include "core/base/text.h"
#include "core/convert/drm.h"
#include "core/convert/error.h"
#include "core/convert/pipeline.h"
#include "core/formats/book_file.h"
#include "core/formats/sniff.h"
#include "core/formats/thumbnail.h"
#include "core/model/devices/listing.h"
#include "core/model/library/media_type.h"

namespace local {
namespace {

using convert::ConvertError;
using formats::ByteView;
using formats::ImageType;
using model::ArtefactKind;
using model::ArtefactStatus;

constexpr formats::thumbnail::Spec thumbnail_size{330, 470, 80}, largest_cover{2560, 2560, 85};

std::string hash_of(std::string_view bytes) { return core::hex(core::blake3(bytes)); }

bool is_protected(ByteView file, const formats::BookInfo& book) {
  // For these two formats the metadata already tells of protection; an EPUB has to be searched
  // itself, and only an EPUB is.
  if (const auto* kindle = std::get_if<formats::mobi::Details>(&book.details)) return kindle->encrypted;
  if (const auto* kfx = std::get_if<formats::kfx::Details>(&book.details)) return kfx->drm_entities;
  return book.format == model::BookFormat::epub && convert::epub_drm(file);
}

std::string_view word(ConvertError::Kind kind) {
  switch (kind) {
    case ConvertError::Kind::is_protected: return "drm";
    case ConvertError::Kind::malformed: return "malformed";
    case ConvertError::Kind::limit: return "too_large";
    case ConvertError::Kind::unsupported_content: return "unsupported_content";
    // Leaves the switch to share the word that is also used when no converter exists.
    case ConvertError::Kind::unsupported: break;
  }
  return "not_convertible";
}

BookCopy unavailable(std::string reason) {
  return {{.status = ArtefactStatus::unavailable, .reason = std::move(reason)}, {}, {}};
}

BookCopy copy_of(std::string bytes, std::string_view media_type, std::string_view extension) {
  BookCopy copy{{.status = ArtefactStatus::ready}, std::move(bytes), std::string(extension)};
  // Size and hash come from copy.bytes, because bytes has been moved from.
  copy.about.size = copy.bytes.size();
  copy.about.media_type = media_type;
  copy.about.version = hash_of(copy.bytes);
  return copy;
}

BookCopy cover_copy(ByteView file, bool is_small, const core::Stop& stop) {
  auto cover = formats::extract_cover(file);
  if (!cover) return unavailable("no_cover");
  // Thumbnails are always made anew as JPEG, and so are GIF and BMP covers, within the larger
  // size. Any other full cover goes out with its bytes unchanged.
  if (is_small || cover->type == ImageType::gif || cover->type == ImageType::bmp) {
    formats::thumbnail::PixelBudget(file.size()).take(cover->bytes);
    cover->bytes = formats::thumbnail::generate(cover->bytes, is_small ? thumbnail_size : largest_cover, stop).jpeg;
    // Must change together with the bytes, since media type and extension are derived from it.
    cover->type = ImageType::jpeg;
  }
  return copy_of(std::move(cover->bytes), media_type(cover->type), extension(cover->type));
}

BookCopy converted_copy(ByteView file, const model::BookFormat& from, const model::BookFormat& to,
                        const core::Stop& stop) {
  const auto convert = convert::find(from, to);
  if (!convert) return unavailable("not_convertible");
  // Kobo readers know a kepub by its double extension.
  return copy_of(convert(file, {}, stop).bytes, model::media_type(to),
                 to == model::BookFormat::kepub ? "kepub.epub" : to.word());
}

BookCopy copy_of_kind(ByteView file, ArtefactKind kind, const core::Stop& stop) {
  const auto format = formats::sniff_format(file);
  // Comes before the covers too, so a file of unknown format gives "not_convertible" and not
  // "no_cover".
  if (!format) return unavailable("not_convertible");
  switch (kind) {
    case ArtefactKind::cover: return cover_copy(file, false, stop);
    case ArtefactKind::thumbnail: return cover_copy(file, true, stop);
    case ArtefactKind::epub: return converted_copy(file, *format, model::BookFormat::epub, stop);
    case ArtefactKind::kepub: return converted_copy(file, *format, model::BookFormat::kepub, stop);
    case ArtefactKind::azw3: return converted_copy(file, *format, model::BookFormat::azw3, stop);
  }
  return unavailable("not_convertible");
}

// One that is damaged leaves the book as it is.
std::optional<std::string> cover_hash(ByteView file) try {
  // Hashes the cover as it is in the file, before any scaling. A full cover that make_copy passes
  // on unchanged has this same hash as its version.
  return formats::extract_cover(file).transform([](const auto& cover) { return hash_of(cover.bytes); });
} catch (const formats::FormatError&) { return {}; }

// Some downloads are only the page that asks to sign in.
bool is_web_page(ByteView file) {
  // Trimmed and in lower case, so that blank lines before the doctype or capitals in it do not
  // hide a page.
  const std::string begin = core::lower_ascii(core::trim(file.first(200).text()));
  return begin.starts_with("<!doctype html") || begin.starts_with("<html");
}

}  // namespace

BookFacts read_book(ByteView file, const std::string& filename) {
  BookFacts facts;
  try {
    formats::BookInfo book = formats::read_metadata(file);
    if (is_protected(file, book)) facts.protection = "drm";
    facts.metadata = std::move(book.metadata);
    facts.cover = cover_hash(file);
  } catch (const formats::FormatError& error) {
    // A drm error marks the book as protected, not damaged. An unsupported file counts as damaged
    // only when it is a web page, and after other errors a file counts as damaged only if its
    // format is still recognised.
    if (error.kind == formats::FormatError::Kind::drm)
      facts.protection = "drm";
    else if (error.kind != formats::FormatError::Kind::unsupported)  // which is kept as it is, like a comic in a CBR
      facts.damaged = formats::sniff_format(file).has_value();
    else
      facts.damaged = is_web_page(file);
  }
  // Runs after errors as well, when the metadata is still empty, so the title falls back on the
  // file's name.
  if (core::trim(facts.metadata.title).empty()) facts.metadata.title = model::display_title({.path = filename});
  return facts;
}

BookCopy make_copy(ByteView file, ArtefactKind kind, const core::Stop& stop) {
  BookCopy copy;
  try {
    // Assigned only on success, so a copy that failed has no bytes and no extension.
    copy = copy_of_kind(file, kind, stop);
  } catch (const ConvertError& error) {
    copy.about = {.status = ArtefactStatus::failed, .reason = std::string(word(error.kind))};
  } catch (const formats::FormatError& error) {
    copy.about = {.status = ArtefactStatus::failed, .reason = std::string(word(ConvertError::from(error).kind))};
  }
  // Set last, because both handlers replace the whole of about. Exceptions of other types pass
  // through to the caller.
  copy.about.kind = kind;
  return copy;
}

}  // namespace local
