/*
 * Keeps the readers' book lists and answers the routes for them. Every lookup of a list goes
 * through seen(), which drops those the viewer may not see; changes to an existing list also pass
 * own_list(), which demands the owner. Lists and items are JSON records, and an item's position is
 * inside its record, so items are sorted and cut into pages here and not in SQL. Changing an item
 * also saves its list, which renews the list's updated_at.
 */
#include "local/social/lists.h"

#include <charconv>
#include <tuple>

#include "core/model/social/community_forms.h"
#include "local/social/asked.h"

namespace local::social {
namespace {

using model::BookList;
using model::ListItem;

// Reader and list are filters that can be left out: seen_list() gives only the list, seen_lists()
// only the reader. Owner and item count are filled in afresh for each answer, whatever the stored
// record says.
std::vector<KeptList> seen(const Community& community, const Id& reader, const Id& id) {
  std::vector<KeptList> all;
  core::Statement row = community.database.query(
      "SELECT number, reader, record, (SELECT count(*) FROM list_items WHERE list = id) FROM lists"
      " WHERE ?1 IN ('', reader) AND ?2 IN ('', id) ORDER BY number DESC",
      reader.text(), id.text());
  while (row.next()) {
    KeptList one{row.integer(0), Id::parse(row.text(1)), record_of<BookList>(row.text(2))};
    if (!community.sees(one.reader, one.list.audience)) continue;
    one.list.owner = community.summary(one.reader);
    one.list.item_count = row.integer(3);
    all.push_back(std::move(one));
  }
  return all;
}

// A list that is hidden from the viewer gets the same answer as one that does not exist.
KeptList seen_list(const Community& community, const Id& id) {
  std::vector<KeptList> found = seen(community, {}, id);
  if (found.empty()) throw not_found("there is no such list");
  return std::move(found[0]);
}

// The order of the checks matters: 403 goes only to those who can see the list anyway, while
// others get the 404 of seen_list() and do not learn that it exists.
BookList own_list(const Community& community, const Id& id) {
  KeptList kept = seen_list(community, id);
  if (kept.reader != community.viewer)
    throw refused(403, "not-yours", core::ErrorCategory::forbidden, "only its owner may do that");
  return std::move(kept.list);
}

// Files a new list under the viewer, so an existing one must have passed own_list() first. An
// update keeps the number, and with it the list's place among the newest.
BookList save(const Community& community, BookList list) {
  list.updated_at = community.now();
  community.database.run(
      "INSERT INTO lists(id, reader, record) VALUES (?1, ?2, ?3) ON CONFLICT(id) DO UPDATE SET record = ?3",
      list.id.text(), community.viewer.text(), json::encode(list));
  return list;
}

BookList edit_list(Asked& asked) {
  BookList list = own_list(asked, asked.request.id());
  const auto wish = asked.body<model::UpdateList>();
  // Fields that the request leaves out stay as they are. Nothing is stored until all that were
  // sent have passed.
  if (wish.title) list.title = passed(model::validate_list_title(*wish.title));
  if (wish.description) list.description = passed(model::validate_list_description(*wish.description));
  list.audience = wish.audience.value_or(list.audience);
  return save(asked, list);
}

void delete_list(Asked& asked) {
  const Id list = own_list(asked, asked.request.id()).id;
  asked.database.run("DELETE FROM list_items WHERE list = ?", list.text());
  asked.database.run("DELETE FROM lists WHERE id = ?", list.text());
}

// A cursor is position and work of the last item that was given out: "2048_0190…".
model::Page<ListItem> items(Asked& asked) {
  std::vector<ListItem> all = list_items(asked, seen_list(asked, asked.request.id()).list.id);
  if (const std::string_view text = asked.request.query["cursor"]; !text.empty()) {
    std::int64_t position = 0;
    const Id work = Id::parse(text.substr(text.find('_') + 1));
    if (!work || std::from_chars(text.begin(), text.end(), position).ec != std::errc()) throw invalid("bad cursor");
    // Drops all up to and including the cursor. Comparing, instead of looking for that item, works
    // even if it has been removed since. After "2048_" and a work's id, an item at 2048 with a
    // higher id still follows, so equal positions must be sorted by work.
    std::erase_if(
        all, [&](const ListItem& item) { return std::tie(item.position, item.work.id) <= std::tie(position, work); });
  }
  const std::size_t most = asked.limit();
  if (all.size() <= most) return {std::move(all)};
  all.resize(most);
  const std::string next = std::to_string(all.back().position) + '_' + all.back().work.id.text();
  return {std::move(all), next};
}

void remove_item(Asked& asked) {
  const BookList list = own_list(asked, asked.request.id());
  // No deleted row means that the work was not on the list; then updated_at stays as it was.
  if (!asked.database.run("DELETE FROM list_items WHERE list = ? AND work = ?", list.id.text(),
                          asked.request.id("work").text()))
    throw not_found("the list has no such book");
  save(asked, list);
}

}  // namespace

std::vector<KeptList> seen_lists(const Community& community, const Id& reader) { return seen(community, reader, {}); }

// Does not ask who may see the list: that is up to the caller, as items() does with seen_list()
// and put_list_item() with own_list().
std::vector<ListItem> list_items(const Community& community, const Id& list) {
  std::vector<ListItem> all;
  for (core::Statement row = community.database.query("SELECT record FROM list_items WHERE list = ?", list.text());
       row.next();)
    all.push_back(record_of<ListItem>(row.text(0)));
  model::sort_by_position(all);
  return all;
}

BookList create_list(const Community& community, const model::CreateList& wish) {
  const model::ListInput clean = passed(model::clean_list({wish.title, wish.description.value_or("")}));
  return save(community, {.id = Id::at(community.now_ms),
                          .owner = community.summary(community.viewer),
                          .title = clean.title,
                          .description = clean.description,
                          .audience = wish.audience.value_or(community.my_profile().default_audience),
                          .created_at = community.now()});
}

// Adds a work or changes its entry. An entry that is there keeps its position, note and date
// unless the wish names a new position or note.
ListItem put_list_item(const Community& community, const Id& list, const Id& work, const model::PutListItem& wish) {
  save(community, own_list(community, list));
  const std::vector<ListItem> all = list_items(community, list);
  const auto there = std::ranges::find(all, work, [](const ListItem& item) { return item.work.id; });
  // A new item goes behind the last one with a gap, the first of a list to list_spacing itself.
  // Gaps let an item move without touching others: between neighbours at 10 and 20, a wish for 15
  // is enough.
  const std::int64_t last = all.empty() ? 0 : all.back().position;
  ListItem item = there != all.end()
                      ? *there
                      : ListItem{{work, community.work(work).title}, last + model::list_spacing, "", community.now()};
  // Bounds only positions that are asked for. Even behind an item at 2^53, adding the spacing
  // stays far below the 2^63 at which the sum would overflow.
  constexpr std::int64_t farthest = std::int64_t{1} << 53;  // leaves room behind it
  if (wish.position && (*wish.position > farthest || *wish.position < -farthest)) throw invalid("bad position");
  item.position = wish.position.value_or(item.position);
  if (wish.note) item.note = passed(model::validate_list_note(*wish.note));
  community.database.run("INSERT OR REPLACE INTO list_items VALUES (?, ?, ?)", list.text(), work.text(),
                         json::encode(item));
  return item;
}

// Reading is open to whoever may see the list, while PATCH, PUT and DELETE reach own_list() before
// they write.
void add_lists(Routes& routes) {
  add(routes, "POST /lists", [](Asked& asked) {
    asked.status = 201;
    return create_list(asked, asked.body<model::CreateList>());
  });
  add(routes, "GET /lists/{id}", [](Asked& asked) { return seen_list(asked, asked.request.id()).list; });
  add(routes, "PATCH /lists/{id}", edit_list);
  add(routes, "DELETE /lists/{id}", delete_list);
  add(routes, "GET /lists/{id}/items", items);
  add(routes, "PUT /lists/{id}/items/{work}", [](Asked& asked) {
    return put_list_item(asked, asked.request.id(), asked.request.id("work"), asked.body<model::PutListItem>());
  });
  add(routes, "DELETE /lists/{id}/items/{work}", remove_item);
  add(routes, "GET /users/{handle}/lists", [](Asked& asked) {
    return asked.page(seen_lists(asked, asked.reader(asked.handle(), Sight::all)),
                      [](const KeptList& kept) { return kept.list; });
  });
}

}  // namespace local::social
