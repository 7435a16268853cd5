/*
 * Rewrites a book's EXTH records in memory before it is sent, and writes its page file to the
 * reader. `prepare` joins the edits for the thumbnail's keys with those for title and authors,
 * then puts the new bytes and their digest into the request. `write_apnx` builds pages from a
 * book's bytes and asks the stored index of digests whether a file already in that place may be
 * replaced.
 */
#include "core/kindle/companions.h"

#include <algorithm>

#include "core/base/text.h"
#include "core/formats/error.h"
#include "core/kindle/apnx.h"
#include "core/kindle/model.h"
#include "core/kindle/records.h"

namespace kindle {
namespace {

namespace mobi = formats::mobi;

// Looks in the first header only. Trailing NULs go before the blanks, since trimming would
// otherwise stop at them. A record of nothing but NULs gives an empty string, not none.
std::optional<std::string> carried_asin(formats::ByteView book) {
  const std::vector<mobi::HeaderExth> headers = mobi::read_exth(book);
  if (headers.empty()) return {};
  const auto record = std::ranges::find(headers[0].records, mobi::exth::asin, &mobi::ExthRecord::type);
  if (record == headers[0].records.end() || !core::is_utf8(record->data)) return {};
  return std::string(core::trim(record->data.substr(0, record->data.find_last_not_of('\0') + 1)));
}

// None where the book says the same, or has an encoding in which we can't write them.
std::vector<mobi::ExthEdit> metadata_edits(const model::BookMetadata& metadata, formats::ByteView book) {
  std::optional<mobi::Info> now;
  // `now` stays empty where the book can't be read, and then there is nothing to compare with and
  // no edit.
  devices::attempt([&] { now = mobi::read(book); });
  const std::string title(core::trim(metadata.title));
  if (!now || now->text_encoding != mobi::utf8 || title.empty()) return {};
  std::vector<mobi::ExthEdit> edits;
  if (now->metadata.title != title) edits.push_back({mobi::exth::title, title});
  // Names are compared in order, so the same authors in another order are a change. A request
  // without authors leaves those of the book.
  if (metadata.authors.empty() ||
      std::ranges::equal(now->metadata.authors, metadata.authors, {}, &model::Author::name, &model::Author::name))
    return edits;
  // Two authors make three edits: this one without a value, then one for each name.
  edits.push_back({mobi::exth::author});
  for (const model::Author& author : metadata.authors) edits.push_back({mobi::exth::author, author.name, true});
  return edits;
}

}  // namespace

std::optional<std::string> prepare(devices::SendRequest& request, std::string_view log_target, const core::Stop& stop) {
  using model::BookFormat;
  constexpr BookFormat::Kind kinds[] = {BookFormat::mobi, BookFormat::azw3, BookFormat::azw};
  // Tested before anything is read, so a book of another kind or size leaves the request
  // untouched.
  if (!std::ranges::count(kinds, request.format.kind) || request.source->size() > devices::largest_in_memory) return {};

  std::string book = devices::read_all(*request.source, stop);
  // A FormatError comes before `book` is assigned, so the bytes as read and the digest the request
  // came with still belong together. The edits are made with that earlier digest and with the ASIN
  // the book had before the rewrite.
  try {
    auto edits = send_exth_edits_for(
        {request.library_book_id, request.metadata.identifiers, carried_asin(book), request.blake3}, false);
    std::ranges::move(metadata_edits(request.metadata, book), std::back_inserter(edits));
    book = mobi::rewrite_exth(book, edits);
    request.blake3 = core::blake3(book);
  } catch (const formats::FormatError& error) {
    core::log(core::Level::info, log_target, "EXTH not rewritten; sending the book as-is", {{"error", error}});
  }
  // Done on both ways out of the try, so the request's source matches the bytes returned.
  request.source = devices::bytes_source(book);
  return book;
}

// "documents/Emma.azw3" gives "documents/Emma.apnx", or "Emma.apnx" in the sidecar folder.
std::string apnx_path(std::string_view book_path, bool in_sidecar_folder) {
  const std::string name = std::string(devices::stem_of(devices::name_of(book_path))) + ".apnx";
  return devices::join_path(in_sidecar_folder ? sidecar_folder(book_path) : devices::folder_of(book_path), name);
}

void write_apnx(devices::ReaderFiles& storage, const std::string& path, formats::ByteView book,
                std::string_view log_target) {
  std::string pages;
  devices::only_log(log_target, "no APNX", [&] { pages = apnx::for_book(book); });
  // Also the way out when building the pages failed, as `pages` is then still empty.
  if (pages.empty()) return;
  devices::only_log(log_target, "APNX not written", [&] {
    ApnxIndex index = ApnxIndex::load(storage);
    // A path new to the index gets an empty digest here, which equals no file's digest, so other
    // pages found there stay. The early return doesn't save the index, so that entry is not kept.
    std::string& digest = index.files[path];
    const auto there = read_whole(storage, path, devices::ReaderFiles::small_limit);
    // The same pages are ours, too: the send that wrote them was cut off before the index knew it.
    if (there && there != pages && digest != core::hex(core::blake3(*there))) return;
    // The index is saved last, so it never claims pages that failed to be written.
    storage.put(path, pages, {});
    digest = core::hex(core::blake3(pages));
    index.save(storage);
  });
}

}  // namespace kindle
