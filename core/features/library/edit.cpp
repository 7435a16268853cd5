/*
 * Turns what the reader changes about books (metadata, tags, hidden genres, deletion) into sync
 * edits and records them in the account's cache. A change starts from the book's state in the
 * cache, gathers its edits in one list and hands that list to `record`, so an error on the way
 * leaves nothing recorded. Changes of sets go through SetEdits, which takes older tag additions
 * into account. The first change of a book's metadata is preceded by the edits of
 * keep_file_metadata, and one made before the book's file was read is noted as owed, to be said
 * again by repeat_early_details.
 */
#include "core/features/library/edit.h"

#include <algorithm>
#include <set>
#include <utility>

#include "core/base/log.h"
#include "core/base/text.h"
#include "core/features/highlights/highlights.h"
#include "core/features/invalid.h"
#include "core/features/library/library.h"
#include "core/features/owed.h"
#include "core/features/reading/reading.h"
#include "core/json/codec.h"
#include "core/model/library/genres.h"
#include "core/model/library/query.h"
#include "core/sync/layered.h"
#include "core/sync/merge.h"
#include "core/sync/op.h"
#include "core/sync/stamp.h"
#include "core/sync/state.h"
#include "core/sync/validate.h"

namespace features {

using core::Id;
using core::sync::Edits;
using model::BookSummary;
using model::MetadataInput;

namespace {

// Changes of one of a book's sets.
class SetEdits {
 public:
  SetEdits(const service::Account& account, const Id& book, std::string_view set) : book_(book), set_(set) {
    // Called only because it throws when the library has no such book; the summary is dropped.
    library_book(account, book);
    state_ = account.cache->entity_state(book.text());
    if (set != "tags") return;
    for (const auto& [tag, operation] : account.cache->legacy_tag_adds(book)) {
      // Each old addition is kept twice under the same operation id: as an edit to send along, and
      // in state_, so that members() and put() count it like any other addition.
      legacy_.push_back(core::sync::add_to_set("book", book.text(), set, tag));
      legacy_.back().op_id = operation;
      state_.sets["tags"][tag].adds.insert(operation);
    }
  }

  std::vector<std::string> members() const { return core::sync::members(state_, set_); }

  // The name as it is kept. One that is there already is meant as it is, whatever the rules are by now.
  std::string clean(const std::string& name) const {
    if (std::ranges::count(members(), name)) return name;
    // Removals come by here too: a name that is no member and can't be cleaned throws even when it
    // was to be taken out.
    auto cleaned = core::sync::clean_element(name);
    if (!cleaned) throw invalid("tags", std::move(cleaned.error().message));
    return *std::move(cleaned);
  }

  // How many edits a change takes is up to set_member. They wait in edits_, and nothing reaches
  // the caller before move_to.
  void put(const std::string& name, bool is_member) {
    for (model::SyncOp& edit : core::sync::set_member({"book", book_, state_}, set_, name, is_member))
      edits_.push_back(std::move(edit));
  }

  // Empties the object, hence only for one that is given up. The old additions go before the edits
  // that build on them; when nothing changes they are not sent either.
  void move_to(Edits& all) && {
    if (edits_.empty()) return;
    std::ranges::move(legacy_, std::back_inserter(all));  // they no longer count once the set is written
    std::ranges::move(edits_, std::back_inserter(all));
  }

 private:
  // Both only refer to what the caller has, so the book's id and the set's name must outlive this
  // object.
  const Id& book_;
  const std::string_view set_;
  model::EntityState state_;
  Edits legacy_, edits_;
};

// Gathers the edits of all the books before recording once: if the third of three books is
// missing, or the name is refused, the first two stay unchanged as well.
void edit_membership(service::Account& account, std::span<const Id> books, std::string_view set, std::string_view name,
                     bool is_member) {
  Edits all;
  // The set drops repeated ids. A second round for the same book would start from the same cached
  // state, as nothing is recorded until the end.
  for (const Id& book : std::set(books.begin(), books.end())) {
    SetEdits edits(account, book, set);
    edits.put(edits.clean(std::string(name)), is_member);
    std::move(edits).move_to(all);
  }
  account.cache->record(std::move(all));
}

// Needs at least one book, since the first is dereferenced. Runs when the deletion is already
// recorded, so a Failure is logged and not passed on. Each blob has its own attempt, and one that
// stays doesn't hold up the others. A Failure outside these, as in listing a book's blobs, ends
// the whole loop and is logged under the first book's id.
void remove_files(service::Account& account, const std::set<Id>& books) {
  const auto attempt = [](const Id& book, const auto& step) {
    try {
      step();
    } catch (const core::Failure& error) {
      core::log(core::Level::warn, "qvl_core", "couldn't remove a deleted book's cached file",
                {{"book_id", book.text()}, {"error", error}});
    }
  };
  attempt(*books.begin(), [&] {
    account.cache->pass_on_blobs();
    for (const Id& book : books) {
      for (const cache::Blob& blob : account.cache->book_blobs(book))
        attempt(book, [&] { account.cache->remove_blob(blob.hash); });
    }
  });
}

// The form knows authors by their names only. They stay sorted as in the books that the library has of them.
std::vector<model::Author> with_sorting(const service::Account& account, const std::vector<model::Author>& names) {
  std::vector<model::Author> authors = names;
  for (model::Author& author : authors) {
    const model::query::Compare by_author{model::query::Field::author, model::query::Op::equal,
                                          core::lower(author.name)};
    for (const BookSummary& book : account.cache->find_books(by_author, {})) {
      // The query gets the name in lower case, so what it finds is checked again for exactly this
      // name. The first book that has a sorting for it decides.
      const auto known = std::ranges::find(book.metadata.authors, author.name, &model::Author::name);
      if (known == book.metadata.authors.end() || !known->sort) continue;
      author.sort = known->sort;
      break;
    }
  }
  // The sortings make the value longer. If it gets too large by that, all of them are dropped and
  // the names go out as they came.
  return json::encode(authors).size() <= model::largest_book_value ? authors : names;
}

// What its file says is still to come, from the service.
bool is_unread(const model::EntityState& book) {
  // A failed reading counts as unread too. When this is false there is layered metadata, which
  // keep_file_metadata relies on when it dereferences it.
  const auto status = core::sync::text_of(book, "status");
  return status == "pending" || status == "failed" || !core::sync::layered_metadata(book);
}

}  // namespace

bool would_be_refused(model::SyncOp edit, const cache::Cache& cache, std::uint64_t now_ms) {
  // The edit is a copy, stamped with the given time and this replica for the check alone; the
  // caller's edit keeps its own stamp.
  edit.hlc = model::Hlc{now_ms, 0, cache.replica_id()}.text();
  return core::sync::validate_client_op(edit, cache.replica_id(), now_ms).has_value();
}

// Gives nothing for an unread book or one that has a "metadata" field already, so once these edits
// are recorded, later calls add none. The caller has to record them together with its own.
Edits keep_file_metadata(const service::Account& account, const Id& book) {
  const model::EntityState state = account.cache->entity_state(book.text());
  if (is_unread(state)) return {};
  const auto layers = core::sync::layered_metadata(state);
  if (!layers->fields_only || state.fields.contains("metadata")) return {};
  model::BookMetadata file = layers->file;
  file.tags.clear();  // they stand in their set
  Edits edits{core::sync::set_field("book", book.text(), "metadata", json::to_value(file))};
  // Only what is newer than the metadata counts as said by the user.
  model::Hlc newest;
  // Sorts the fields in two: those the user edited or pinned are said again with their present
  // value, the others only raise `newest`. With a service title of time 100 and edited authors of
  // time 300, the authors are repeated and `newest` is 100, not 300.
  for (const core::sync::FieldLayer& layer : layers->sources) {
    const auto field = state.fields.find(std::string(layer.field));
    if (field == state.fields.end()) continue;
    if (layer.origin == model::FieldOrigin::edited || layer.pinned_file)
      edits.push_back(core::sync::set_field("book", book.text(), layer.field, field->second.value));
    else
      newest = std::max(newest, field->second.hlc);
  }
  // As old as what it keeps: another computer may have made its first edit before this one.
  core::sync::StampClock stamps(account.cache->replica_id());
  stamps.observe(newest, 0);
  // Stamps rise in the order of the list: the metadata comes first and is the oldest, so the
  // repeated fields count as newer than it. The 0 keeps today's time out of the stamps.
  for (model::SyncOp& edit : edits) edit.hlc = stamps.tick(0).text();
  return edits;
}

BookSummary update_metadata(service::Account& account, const Id& book, const MetadataInput& input) {
  const MetadataInput shown = model::metadata_input(library_book(account, book));
  const auto wanted = model::clean_metadata(input, shown);
  if (!wanted) throw core::Failure(wanted.error());
  const MetadataInput before =
      model::clean_metadata(shown, shown).value_or(shown);  // what the form alone changes is no edit
  // Leaves before keep_file_metadata, so saving an unchanged form records nothing.
  if (*wanted == before) return library_book(account, book);

  Edits edits = keep_file_metadata(account, book);
  const model::BookMetadata old = model::book_metadata(before);
  model::BookMetadata edited = model::book_metadata(*wanted);
  // Only for changed authors: sortings filled in for the others could make them differ from the
  // old ones below and cause an edit nobody asked for.
  if (edited.authors != old.authors) edited.authors = with_sorting(account, edited.authors);
  core::sync::each_layered_field([&](const auto& field) {
    if (edited.*field.own != old.*field.own)
      edits.push_back(core::sync::set_field("book", book.text(), field.name, json::to_value(edited.*field.own)));
  });
  std::vector<cache::Owed> later;
  // Goes into the same `record` call as the edits, so that the debt is noted along with what it is
  // about.
  if (is_unread(account.cache->entity_state(book.text()))) later.push_back(owed(OwedKind::early_details, book.text()));
  account.cache->record(std::move(edits), later);
  return library_book(account, book);
}

// False means that it has to be tried again later: the metadata isn't there, or the book still
// counts as unread. Repeating is harmless, since fields said again are newer than the metadata and
// are skipped the next time.
bool repeat_early_details(service::Account& account, const Id& book) {
  if (account.cache->copies(book).empty()) return true;  // it was deleted
  const model::EntityState state = account.cache->entity_state(book.text());
  const auto file = state.fields.find("metadata");
  if (file == state.fields.end()) return false;
  Edits edits;
  core::sync::StampClock stamps(account.cache->replica_id());
  for (const std::string_view name : core::sync::layered_fields) {
    const auto field = state.fields.find(std::string(name));
    if (field == state.fields.end() || core::sync::is_from_service(field->second) ||
        core::sync::is_newer(field->second, file->second))
      continue;
    edits.push_back(core::sync::set_field("book", book.text(), name, field->second.value));
    // With metadata of time 1000, a title of time 900 is said again from 1001 on, while authors of
    // time 1500 are newer already and were skipped above.
    edits.back().hlc = stamps.tick(file->second.hlc.ms + 1).text();  // older than what is said from then on
  }
  account.cache->record(std::move(edits));
  return !is_unread(state);
}

// Cleans all the names first, so a bad one throws before anything is recorded. With tags a and b,
// asking for b, c, c takes out a and puts b and c once each.
BookSummary replace_tags(service::Account& account, const Id& book, std::span<const std::string> tags) {
  SetEdits edits(account, book, "tags");
  std::vector<std::string> wanted;
  for (const std::string& tag : tags) wanted.push_back(edits.clean(tag));
  for (const std::string& tag : edits.members()) {
    if (!std::ranges::count(wanted, tag)) edits.put(tag, false);
  }
  std::set<std::string> added;
  for (const std::string& tag : wanted) {
    if (added.insert(tag).second) edits.put(tag, true);
  }
  Edits all;
  std::move(edits).move_to(all);
  account.cache->record(std::move(all));
  return library_book(account, book);
}

Edits tag_additions(const service::Account& account, const Id& book, std::span<const std::string> tags) {
  SetEdits edits(account, book, "tags");
  std::set<std::string> added;
  for (const std::string& tag : tags) {
    // Compared after cleaning, so two spellings that come out the same count once. Unlike in
    // replace_tags, a bad name is skipped here; a missing book still throws.
    if (const auto clean = core::sync::clean_element(tag); clean && added.insert(*clean).second)
      edits.put(*clean, true);
  }
  Edits all;
  std::move(edits).move_to(all);
  return all;
}

BookSummary set_genre_hidden(service::Account& account, const Id& book, std::string_view genre, bool hidden) {
  const model::genres::Genre* known = model::genres::lookup(model::genres::fold(genre));
  // The lookup is by the folded name, but only the genre's exact name is accepted, so the set
  // can't collect several spellings of one genre.
  if (!known || known->name != genre) throw invalid("genre", "That isn't a genre.");
  edit_membership(account, {&book, 1}, "hidden_genres", genre, hidden);
  return library_book(account, book);
}

void set_tag(service::Account& account, std::span<const Id> books, std::string_view tag, bool present) {
  edit_membership(account, books, "tags", tag, present);
}

// Unknown and repeated ids are skipped: for a, a and an unknown x, one deletion is recorded and 1
// returned.
std::uint32_t delete_books(service::Account& account, std::span<const Id> books) {
  std::set<Id> there;
  Edits edits;
  for (const Id& book : books) {
    if (account.cache->book(book) && there.insert(book).second)
      edits.push_back(core::sync::delete_entity("book", book.text()));
  }
  if (there.empty()) return 0;
  // Works out its edits while the books are still in the cache; they are recorded together with
  // the deletions.
  std::ranges::move(leave_with_works(account, std::vector(there.begin(), there.end())), std::back_inserter(edits));
  account.cache->record(std::move(edits), {{owed(OwedKind::lost_highlights)}});
  // A second `record`, because the links are looked for in a library that no longer has the
  // deleted books.
  account.cache->record(lost_highlight_links(account, {}, false));  // there may be another copy
  remove_files(account, there);
  return static_cast<std::uint32_t>(there.size());
}

}  // namespace features
