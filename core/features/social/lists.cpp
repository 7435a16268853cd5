/*
 * Reads and changes a reader's book lists at the service. Ids and typed text are checked first,
 * then the request is sent and the service's answer is handed back. Nothing is stored here. Moving
 * a book is the one change that may take several requests, so it keeps track of how far it has
 * come.
 */
#include "core/features/social/lists.h"

#include <algorithm>

#include "core/api_client/profiles.h"
#include "core/base/merge.h"
#include "core/features/invalid.h"

namespace features {

using api_client::json_body;
using core::Id;
using model::ListItem;

static std::string list_address(const Id& list) { return "/v1/social/lists/" + valid("list_id", list).text(); }

interface::ListPage list_page(const Asking& service, const Id& list, const std::optional<std::string>& cursor) {
  // The items are begun before the list itself is asked for, so the two requests overlap. They are
  // waited for last.
  const auto items = service.begin(api_client::RequestFor<model::Page<ListItem>>{
      {.address = api_client::page_address(list_address(list) + "/items", cursor, {})}});
  return {service.get<model::BookList>(list_address(list)), items.wait(service.stop)};
}

model::BookList save_list(const Asking& service, const std::optional<Id>& list, const model::ListInput& input,
                          const std::optional<model::ListInput>& seen) {
  using Input = model::ListInput;
  const Input clean = valid(model::clean_list(input));
  // For a change, each field is decided on its own from `seen`, the typed input and the cleaned
  // one. A new list has no earlier state, so it sends all three cleaned fields.
  const auto changed = [&](auto field) { return core::if_changed(seen, input, clean, field); };
  if (list)
    return service.ask<model::BookList>(
        {.method = "PATCH",
         .address = list_address(*list),
         .body = json_body(
             model::UpdateList{changed(&Input::title), changed(&Input::description), changed(&Input::audience)})});
  return service.ask<model::BookList>(
      {.method = "POST",
       .address = "/v1/social/lists",
       .body = json_body(model::CreateList{clean.title, clean.description, clean.audience})});
}

void delete_list(const Asking& service, const Id& list) {
  service.send({.method = "DELETE", .address = list_address(list)});
}

ListItem put_list_item(const Asking& service, const Id& list, const Id& work, const std::optional<std::string>& note) {
  valid("list_id", list);
  valid("work_id", work);
  // No note stays no note: the check runs only on one that was given.
  const auto clean = note.transform([](const std::string& typed) { return valid(model::clean_list_note(typed)); });
  return service.ask(api_client::put_list_item(list, work, {.note = clean}));
}

void remove_list_item(const Asking& service, const Id& list, const Id& work) {
  const std::string items = list_address(list) + "/items/";
  service.send({.method = "DELETE", .address = items + valid("work_id", work).text()});
}

std::vector<ListItem> move_list_item(const Asking& service, const Id& list, std::vector<ListItem> items,
                                     std::size_t from, std::size_t to) {
  // All ids are checked before the first request, so a bad one can't stop the move halfway.
  for (const ListItem& item : items) valid("work_id", item.work.id);
  valid("list_id", list);
  bool is_begun = false;
  for (const model::ListPlace& place : model::reorder_plan(items, from, to)) try {
      const ListItem stored = service.ask(api_client::put_list_item(list, place.work, {.position = place.position}));
      // The found item is used without a test, so the plan may name only works that are in
      // `items`. The position kept is the one the service answers with, not the one asked for.
      std::ranges::find(items, place.work, [](const ListItem& item) { return item.work.id; })->position =
          stored.position;
      is_begun = true;
    } catch (const core::Failure&) {
      // If the first place fails, none is known to be stored and its own error goes on. If the
      // plan has three places and the second fails, the first is already stored, so the caller
      // hears of a conflict instead.
      if (!is_begun) throw;
      throw core::Failure(core::ErrorCategory::conflict, "The book has come only a part of the way. Move it again.");
    }
  // The loop changes positions but not the order of the vector, so it is sorted at the end.
  model::sort_by_position(items);
  return items;
}

}  // namespace features
