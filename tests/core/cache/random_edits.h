/*
 * Makes random but acceptable edits for tests that need a long and varied history. Each call of
 * next reads the present state from the cache, draws one act and returns its edits without
 * recording them; the caller records them before it asks again, so that later acts build on
 * earlier ones. Few ids and recurring names make the edits meet in the same entities, also between
 * readers with different seeds. Where a name cannot be used or there is nothing to change, the
 * result is empty.
 */
#pragma once
#include <iterator>
#include <random>
#include <string>
#include <utility>
#include <vector>

#include "core/base/text.h"
#include "core/base/time.h"
#include "core/cache/cache.h"
#include "core/sync/edits.h"
#include "core/sync/highlight.h"
#include "core/sync/op.h"
#include "core/sync/reading.h"
#include "core/sync/review.h"
#include "core/sync/session.h"
#include "core/sync/settings.h"
#include "core/sync/shelved.h"
#include "core/sync/state.h"

namespace support {

// A reader who does all that the program offers with a few books, works, shelves and highlights, and gives them any
// names. Whatever the program accepts from them must be recorded.
class RandomEdits {
 public:
  explicit RandomEdits(unsigned seed) : random_(seed) {}

  // The next thing that the reader does, with what their library shows. May be nothing.
  core::sync::Edits next(const cache::Cache& cache, std::uint64_t unix_ms) {
    using namespace core::sync;
    const std::string now = core::utc_text(unix_ms / 1000);
    // Four ids of each kind, so these are often entities that earlier edits have changed.
    const core::Id book = one_of('b'), work = one_of('c'), shelf = one_of('d');
    const model::EntityState of_book = cache.entity_state(book.text()), of_work = cache.entity_state(work.text());
    const Entity as_book{"book", book, of_book}, as_work{"shelved_work", work, of_work};
    const auto status = maybe(model::Shelf(pick(4)));
    // One of nine days in a row, from 2022-01-08 to 2022-01-16.
    const auto day = core::day_text(core::Day(std::chrono::days(19'000 + pick(9))));

    // Seventeen equal chances: sets of a book and changes of a highlight have two each, and 16
    // falls to the default.
    switch (pick(17)) {
      case 0: return {set_field("book", book.text(), "title", text())};
      case 1:
        return {set_field("book", book.text(), "metadata",
                          json::Value::Object{{"title", text()},
                                              {"authors", json::Value::List{json::Value::Object{{"name", text()}}}},
                                              {"tags", json::Value::List{text(), text()}}})};
      case 2:
        return {set_field("book", book.text(), "series", json::Value::Object{{"name", text()}, {"index", pick(9)}})};
      case 3:
      // Half of the time tags, else collections or hidden_genres, a quarter each.
      case 4: return change_set(as_book, pick(2) ? "tags" : pick(2) ? "collections" : "hidden_genres");
      case 5: return set_status(book, read_reading(of_book), status, now);
      case 6: return mark_read_on(book, read_reading(of_book), maybe(day), now);
      case 7: {
        // One act with three edits, which are recorded together: the place, its event in the log
        // and an event for the status.
        model::ReadingProgress progress = manual_progress(pick(101), now);
        progress.source = pick(2) ? "manual" : reader_source_;
        return {set_progress(book, progress), create("reading_event", new_id(), progress_event(book, progress)),
                create("reading_event", new_id(), status_event(book, status, now, "manual"))};
      }
      case 8: return set_work_status(work, of_work, status, {}, work_snapshot("A " + text(), {text()}), now);
      case 9: {
        const auto name = clean_element(text());
        // A name of which nothing usable is left makes no edit.
        return name ? set_member(pick(2) ? as_book : as_work, "collections", *name, pick(2)) : Edits();
      }
      case 10: {
        const auto name = clean_element(text());
        if (!name) return {};
        // Positions run from 0 to 4 in halves, so several shelves may have the same one.
        return change_collection(shelf, read_collection(shelf, cache.entity_state(shelf.text())),
                                 {.name = *name, .position = maybe(pick(9) / 2.0)});
      }
      case 11: return {create_session({core::Id::random(), work, "manual", maybe(book), maybe(day), {}, {}})};
      case 12: {
        const auto edit = pick(2) ? set_setting("theme", pick(2) ? json::Value("dark") : json::Value())
                                  : set_reading_goal(2026, maybe<std::uint32_t>(1 + pick(99)));
        // value() throws if the setting was refused; a theme of "dark" or null and a goal from 1
        // to 99 have to be accepted.
        return {edit.value()};
      }
      case 13:
        return {create("highlight", new_id(),
                       json::Value::Object{{"source", "manual"},
                                           {"source_key", manual_key(std::to_string(pick(40)))},  // some are known
                                           {"text", text()},
                                           {"book_id", maybe(book.text())},
                                           {"location", json::Value::Object{{"scheme", "page"}, {"start", text()}}},
                                           {"highlighted_at", now}})};
      case 14:
      case 15: return change_highlight(cache, unix_ms);
      default:  // rare
        // Two of three times nothing happens, so a deletion comes about once in 51 calls. More of
        // them would leave little to edit.
        if (pick(3)) return {};
        return {pick(2) ? delete_entity("book", book.text()) : delete_entity("collection", shelf.text())};
    }
  }

  // From 0 to below - 1. `below` must be positive, so callers check for an empty list before they
  // pick from it.
  int pick(int below) { return static_cast<int>(random_() % below); }

 private:
  // Some names come again, others are of any script, with blanks and unseen characters.
  std::string text() {
    constexpr const char* known[] = {"Sea", "sea", "Fantasy", "The Ärger", "Ann Lee", " "};
    if (pick(3)) return known[pick(std::size(known))];
    // The next characters are reached by adding up to 19 to one of these, and none of the sums is
    // a surrogate.
    constexpr char32_t starts[] = {U' ',  U'a',  U'À',  U'α',   U'Я',   U'א',   U'क',
                                   U'漢', U'😀', 0x300, 0x2028, 0x200D, 0xFFFD, 0x7F};
    std::string text;
    // Seven of eight texts have at most 8 characters, the others up to 259, which tries the limits
    // on length. A length of 0 gives an empty text.
    for (int length = pick(pick(8) ? 9 : 260); length-- > 0;)
      core::append(text, starts[pick(std::size(starts))] + static_cast<char32_t>(pick(2) * pick(20)));
    return text;
  }
  template <class T>
  std::optional<T> maybe(T value) {
    // Nothing in one of three cases.
    return pick(3) ? std::optional<T>(std::move(value)) : std::nullopt;
  }
  core::Id one_of(char kind) {
    // The kind must be a hexadecimal digit, since it becomes part of the id: 'b' and 3 end it in
    // "00b3".
    return core::Id::parse(std::string("0190a0b1-0000-7000-8000-0000000000") + kind + std::to_string(pick(4)));
  }
  static std::string new_id() { return core::Id::random().text(); }

  core::sync::Edits change_set(const core::sync::Entity& entity, std::string_view set) {
    const auto name = core::sync::clean_element(text());
    if (!name) return {};
    const auto there = core::sync::members(entity.state, set);
    // An empty set has to leave here, because pick(0) below would divide by zero. A set with
    // members gets a new one half of the time; otherwise a present member is removed or renamed, a
    // quarter each.
    if (there.empty() || pick(2)) return core::sync::set_member(entity, set, *name, true);
    const std::string& old = there[pick(static_cast<int>(there.size()))];
    return pick(2) ? core::sync::set_member(entity, set, old, false)
                   : core::sync::rename_member(entity, set, old, *name);
  }

  core::sync::Edits change_highlight(const cache::Cache& cache, std::uint64_t unix_ms) {
    // Bookmarks are in the list too and get the same changes as highlights.
    const auto all = cache.list_highlights({.include_bookmarks = true});
    if (all.empty()) return {};
    const model::Highlight& highlight = all[pick(static_cast<int>(all.size()))];
    const std::string& id = highlight.id.text();
    const auto set = [&](const char* field, json::Value value) {
      return core::sync::Edits{core::sync::set_field("highlight", id, field, std::move(value))};
    };
    switch (pick(7)) {
      // Without a text the note is set to null, which is an edit as well.
      case 0: return set("note", maybe(text()));
      case 1: return set("favourite", !highlight.favourite);
      case 2: return set("colour", text());
      case 3:
      case 4:
        // Builds on the review that the highlight has now, so repeated choices go on from one
        // another.
        return set("review", json::to_value(
                                 core::sync::schedule(highlight.review, model::ReviewChoice(pick(4)), unix_ms / 1000)));
      case 5: {
        const model::EntityState state = cache.entity_state(id);
        return change_set({"highlight", highlight.id, state}, "tags");
      }
      // Deletes one highlight in 28 calls: one of seven cases, and a quarter of that.
      default: return pick(4) ? core::sync::Edits() : core::sync::Edits{core::sync::delete_entity("highlight", id)};
    }
  }

  // Must be declared before reader_source_, whose initialiser already draws from it.
  std::mt19937 random_;
  // Drawn once and kept, so that the places of one reader come from the same source.
  const std::string reader_source_ = "reader-" + std::to_string(pick(1000));
};

}  // namespace support
