#include "core/features/library/passages.h"

#include <algorithm>
#include <functional>
#include <map>
#include <set>
#include <string>

#include "core/base/digest.h"
#include "core/base/files.h"
#include "core/convert/clean_html.h"
#include "core/convert/text.h"
#include "core/features/reader/anchor.h"
#include "core/features/reader/epub_file.h"
#include "core/formats/mobi.h"
#include "core/formats/mobi_text.h"
#include "core/formats/sniff.h"
#include "core/json/codec.h"
#include "core/sync/layered.h"

namespace features {
namespace {

namespace mobi = formats::mobi;
using cache::Blob, cache::BlobKind;
using core::Id;

constexpr formats::Limit page_size{"content document size", 32 << 20};
constexpr std::size_t most_passages = 20;
// In bytes, of letters alone. A few words stand in any book, and the beginning of a long passage tells enough.
constexpr std::size_t least_piece = 20, longest_piece = 80;
constexpr std::size_t least_text = 2'000;  // a picture book has no words to compare
constexpr std::string_view in_vain = "highlights.read_in_vain";

// What the longest begin with.
std::set<std::string> pieces_of(std::vector<std::string_view> texts) {
  std::ranges::sort(texts, std::greater(), &std::string_view::size);
  std::set<std::string> pieces;
  for (const std::string_view text : texts) {
    if (pieces.size() == most_passages || text.size() < least_piece) break;
    std::string piece = letters_of(text.substr(0, 4 * longest_piece)).substr(0, longest_piece);
    if (piece.size() >= least_piece) pieces.insert(std::move(piece));
  }
  return pieces;
}

std::string text_of_epub(const std::filesystem::path& path, const core::Stop& stop) {
  const EpubFile epub(path);
  std::string text;
  for (const model::SpineEntry& page : epub.publication().spine()) {
    core::check(stop);
    if (const auto entry = epub.archive().find(page.href))
      text += letters_of(xhtml_text(convert::decode_text(epub.archive().read(*entry, page_size))));
  }
  return text;
}

std::optional<std::string> text_of_mobi(const std::filesystem::path& path, const core::Stop& stop) {
  const std::string file = core::read_file(path, formats::input_file.most);
  const mobi::Info info = mobi::read(file);
  if (info.encrypted) return {};
  const mobi::PalmDb database(file);
  const std::string html = mobi::TextRecords(database, 0, "MOBI").read_text(stop);
  return letters_of(convert::plain_text(mobi::decode_text(html, info.text_encoding)));
}

// Nothing for one that can't be read, such as a PDF.
std::optional<std::string> letters_in(service::Account& account, const Blob& file, const core::Stop& stop) try {
  const auto path = account.cache->blob_path(file.hash);
  if (!path) return {};
  const auto format = formats::sniff_format(core::read_start(*path, 4096));
  const bool is_mobi = format == model::BookFormat::mobi || format == model::BookFormat::azw3;
  return is_mobi ? text_of_mobi(*path, stop) : text_of_epub(*path, stop);
} catch (const core::Failure& failure) {
  if (failure.error().is_cancelled()) throw;
  return {};
}

std::optional<Blob> text_file(const service::Account& account, const Id& book) {
  const std::vector<Blob> files = account.cache->book_blobs(book);
  for (const BlobKind kind : {BlobKind::reading, BlobKind::original}) {
    const auto file = std::ranges::find(files, kind, &Blob::kind);
    if (file != files.end()) return *file;
  }
  return {};
}

// A shop and an e-reader know a book by what its file says, which the catalog may have replaced here.
std::optional<Id> named_in_file(const service::Account& account, std::span<const Id> books,
                                const model::BookMetadata& names) {
  std::vector<model::BookSummary> files;
  for (const Id& book : books) {
    const auto known = core::sync::layered_metadata(account.cache->entity_state(book.text()));
    const auto* const title = known ? known->field("title") : nullptr;
    if (!title || title->origin != model::FieldOrigin::catalog) continue;
    files.emplace_back().id = book;
    files.back().metadata = known->file;
  }
  return MatchIndex(files).match(names).sure();
}

// "Emma" for "Emma: A Novel", unless another book is like it, too, be it a deleted one. A copy is no other book.
std::optional<Id> only_likeness(const service::Account& account, const Match& match, std::span<const Id> books,
                                std::optional<MatchIndex>& deleted, const model::BookMetadata& names) {
  const auto found = match.sign() == Match::likeness ? account.cache->book(match.any()) : std::nullopt;
  if (!found) return {};
  if (!deleted) deleted.emplace(account.cache->deleted_books());  // once, since there may be thousands
  std::vector<model::BookSummary> others;
  if (deleted->match(names)) others = account.cache->deleted_books();
  for (const Id& book : books)
    if (auto other = account.cache->book(book)) others.push_back(*std::move(other));
  const MatchIndex same(std::span(&*found, 1));
  std::erase_if(others, [&](const auto& other) { return same.match(other.metadata).sure(); });
  return MatchIndex(others).match(names) ? std::nullopt : std::optional(found->id);
}

std::size_t count_in(const std::string& text, const std::set<std::string>& pieces) {
  return std::ranges::count_if(pieces, [&](const std::string& piece) {
    return std::search(text.begin(), text.end(), std::boyer_moore_horspool_searcher(piece.begin(), piece.end())) !=
           text.end();
  });
}

struct Search {
  std::set<std::string> pieces;
  std::optional<Id> named, found;
  std::size_t standing = 0, rank = 0;  // of `found`: pieces in its text, and its place among what the names propose
  bool has_named_text = false;
  bool is_sure = false;     // more than a likeness says that it is `named`
  std::string note, state;  // for `in_vain`: of what is asked, and of the texts that there are

  bool is_most(std::size_t count) const { return count * 4 >= pieces.size() * 3; }
  bool is_settled(std::size_t next) const { return found && is_most(standing) && rank < next; }
  // Of two that have most of them, as a book and a collection with it, the likelier name decides.
  void see(const Id& book, std::size_t count, std::size_t place) {
    if (count * 2 < pieces.size()) return;
    const bool is_either = found && is_most(count) && is_most(standing);
    if (is_either ? place < rank : count > standing) found = book, standing = count, rank = place;
  }
  std::optional<Id> result() const { return found ? found : has_named_text ? std::nullopt : named; }
};

struct Text {
  Blob file;
  std::size_t rank = SIZE_MAX;                            // the first of these
  std::vector<std::pair<Search*, std::size_t>> asked_by;  // and its place among what their names propose
};

using Notes = std::map<std::string, std::string>;

Notes read_notes(const service::Account& account) {
  Notes notes;
  json::Error unread;
  if (!json::decode(account.cache->get_meta(in_vain).value_or("{}"), notes, unread)) notes.clear();
  return notes;
}

std::string digest_of(const auto& texts) {
  core::Blake3 digest;
  for (const std::string& text : texts) digest.add(text).add("\n");
  return core::hex(digest.digest()).substr(0, 32);
}

}  // namespace

std::vector<std::optional<Id>> find_books(service::Account& account, const MatchIndex& library,
                                          std::span<const Passages> asked, const core::Stop& stop) {
  if (asked.empty()) return {};
  const Notes before = read_notes(account);
  std::vector<Search> searches(asked.size());
  std::map<Id, Text> texts;
  std::optional<MatchIndex> deleted;
  for (std::size_t i = 0; i < asked.size(); ++i) {
    core::check(stop);
    Search& search = searches[i];
    search.pieces = pieces_of(asked[i].texts);
    std::vector<Id> books = library.kin(asked[i].names);
    const Match match = library.match(asked[i].names);
    if (!asked[i].has_namesake) {
      search.named = match.sure();
      if (!search.named) search.named = named_in_file(account, books, asked[i].names);
      search.is_sure = search.named.has_value();
      if (!search.named) search.named = only_likeness(account, match, books, deleted, asked[i].names);
    }
    if (search.pieces.empty()) continue;

    // What is only like it still comes before what has the same words, as a collection with it.
    if (search.named || match) books.insert(books.begin(), search.named.value_or(match.any()));
    std::vector<std::pair<Id, Blob>> files;
    std::set<std::string> state(search.pieces);
    for (const Id& book : books)
      if (const auto file = text_file(account, book)) files.emplace_back(book, *file), state.insert(file->hash.text());
    search.note = digest_of(std::vector{json::encode(asked[i].names)});
    search.state = digest_of(state);
    search.has_named_text = search.named && !files.empty() && files.front().first == search.named;
    if (const auto known = before.find(search.note); known != before.end() && known->second == search.state) continue;
    for (std::size_t rank = 0; rank < files.size(); ++rank) {
      Text& text = texts[files[rank].first];
      text.file = files[rank].second, text.rank = std::min(text.rank, rank);
      if (text.asked_by.empty() || text.asked_by.back().first != &search) text.asked_by.emplace_back(&search, rank);
    }
  }

  std::vector<std::pair<const Id, Text>*> in_order;
  for (auto& text : texts) in_order.push_back(&text);
  std::ranges::stable_sort(in_order, {}, [](const auto* text) { return text->second.rank; });
  for (const auto* const one : in_order) {
    const auto& [book, text] = *one;
    const auto is_settled = [](const auto& asked) { return asked.first->is_settled(asked.second); };
    if (std::ranges::all_of(text.asked_by, is_settled)) continue;
    const auto letters = letters_in(account, text.file, stop);
    for (const auto& [search, rank] : text.asked_by) {
      // Passages of "Dune" are not those of "Dune: The Graphic Novel", though that has few words or none.
      const bool can_tell = letters && (letters->size() >= least_text || !search->is_sure);
      if (!can_tell && search->named == book) search->has_named_text = false;
      search->see(book, count_in(letters.value_or(""), search->pieces), rank);
    }
  }

  Notes notes = before;
  std::vector<std::optional<Id>> books;
  for (const Search& search : searches) {
    books.push_back(search.result());
    if (books.back())
      notes.erase(search.note);
    else if (!search.pieces.empty())
      notes[search.note] = search.state;
  }
  if (notes != before) account.cache->set_meta(in_vain, json::encode(notes));
  return books;
}

}  // namespace features
