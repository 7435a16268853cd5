/*
 * Answers community calls from containers in memory: comments, book lists, notifications, account
 * data and imports. Each call hands library_.later its own name and a lambda that does the work,
 * and a refusal leaves that lambda as core::Failure. Reviews, the reader's profile and paging
 * belong to social_, so posting, deleting and liking change the social client's own reviews.
 * Comment counts are adjusted along with the threads, while the item count of a list is worked out
 * afresh whenever list() fetches it. Imports do not advance by themselves: their state changes
 * only through a call or through the test.
 */
#include "tests/fakes/community_client.h"

#include "core/base/merge.h"

namespace fakes {

core::Call<model::Page<model::Comment>> FakeCommunityClient::comments(core::Id review,
                                                                      std::optional<std::string> cursor) {
  // A review without a thread gets an empty one through [], so it answers with an empty page and
  // not with an error.
  return library_.later("comments", [&] { return social_.page_of(threads[review], cursor); });
}

core::Call<model::Comment> FakeCommunityClient::postComment(core::Id id, std::string body,
                                                            std::optional<core::Id> parent,
                                                            std::optional<std::string> key) {
  return library_.later("postComment", [&] {
    // Comes before the key is taken, so a call that is refused here leaves nothing in posted_.
    social_.need_profile();
    // The first call with a key adds an empty entry, which is filled below. A repeat finds is_new
    // false, posts nothing and gets the stored comment, even if its body differs. Without a key a
    // new id serves as one, so each such call posts. The argument of value_or is evaluated in both
    // cases, so an id is used up even when a key is given.
    const auto [first, is_new] = posted_.try_emplace(key.value_or(library_.new_id().text()));
    if (is_new) {
      if (!review(id).comments_enabled) {
        // Gives the key back, so the same key can post once comments are on again. Left in place,
        // it would make a repeat answer with an empty comment.
        posted_.erase(first);
        throw core::Failure(core::ErrorCategory::forbidden, "Comments are turned off for this review.");
      }
      std::vector<model::Comment>& thread = threads[id];
      // Worked out before the insertion, from the thread as it stands. The slot supplies both the
      // depth of the comment and the index where it goes in, so the two always fit together.
      const model::CommentSlot slot = model::pending_comment_slot(thread, parent);
      first->second = {library_.new_id(), id, parent, slot.depth, me(), model::normalize_post(body)};
      thread.insert(thread.begin() + static_cast<std::ptrdiff_t>(slot.index), first->second);
      ++review(id).comment_count;
    }
    // Stands after the store and outside the branch, so a repeat fails too while the flag is set.
    // Once it is cleared, the same key returns the comment stored the first time, and
    // comment_count has gone up by one, not two.
    if (loses_answers) throw core::Failure(core::ErrorCategory::unavailable, "the connection was lost");
    return first->second;
  });
}

core::Call<void> FakeCommunityClient::deleteComment(core::Id id) {
  return library_.later("deleteComment", [&] {
    // Only the comment's id is known, so every thread is searched. erase_if returns how many it
    // removed, so the count drops by 1 where the comment was and by 0 elsewhere. The review is
    // looked up for each thread, also where nothing is removed.
    for (auto& [of, thread] : threads)
      review(of).comment_count -= std::erase_if(thread, [&](const model::Comment& one) { return one.id == id; });
  });
}

core::Call<void> FakeCommunityClient::setLiked(core::Id id, bool liked) {
  return library_.later("setLiked", [&] {
    model::Review& one = review(id);
    // exchange returns the old value, so the count moves only on a real change: with 3 likes,
    // liking twice gives 4 and 4, and taking the like back gives 3.
    if (std::exchange(one.liked_by_me, liked) != liked) liked ? ++one.like_count : --one.like_count;
  });
}

core::Call<model::Review> FakeCommunityClient::setCommentsEnabled(core::Id id, bool enabled) {
  return library_.later("setCommentsEnabled", [&] {
    review(id).comments_enabled = enabled;
    // Goes up on each call, even if the setting stays the same.
    ++review(id).version;
    return review(id);
  });
}

core::Call<model::Page<model::BookList>> FakeCommunityClient::userLists(std::string handle,
                                                                        std::optional<std::string> cursor) {
  return library_.later("userLists", [&] {
    std::vector<model::BookList> theirs;
    // Goes through list() to get a fresh item_count, then copies, so the page holds copies and not
    // the stored lists.
    for (const model::BookList& one : lists)
      if (one.owner.handle == handle) theirs.push_back(list(one.id));
    return social_.page_of(theirs, cursor);
  });
}

core::Call<interface::ListPage> FakeCommunityClient::listPage(core::Id id, std::optional<std::string> cursor) {
  // Braces evaluate from left to right, so the list is looked up before items[id] could add an
  // entry for an unknown id.
  return library_.later("listPage", [&] { return interface::ListPage{list(id), social_.page_of(items[id], cursor)}; });
}

core::Call<model::BookList> FakeCommunityClient::saveList(std::optional<core::Id> id, model::ListInput input,
                                                          std::optional<model::ListInput> seen) {
  return library_.later("saveList", [&] {
    social_.need_profile();
    // With an id the list must exist already; without one a new list goes to the front, owned by
    // the reader, and its fields are filled below. There is no key as in postComment, so two calls
    // without an id make two lists.
    model::BookList& saved = id ? list(*id) : *lists.insert(lists.begin(), {library_.new_id(), me()});
    using Input = model::ListInput;
    // Three versions meet here: what the caller last saw, what they want now and what is stored.
    // Without seen there is nothing to compare with, and the input is taken as it is.
    if (seen)
      input = core::merged(*seen, input, {saved.title, saved.description, saved.audience}, &Input::title,
                           &Input::description, &Input::audience);
    saved.title = input.title;
    saved.description = input.description;
    // An input without an audience keeps the stored one.
    saved.audience = input.audience.value_or(saved.audience);
    // The list is already changed at this point; only the answer is lost.
    if (loses_answers) throw core::Failure(core::ErrorCategory::unavailable, "the connection was lost");
    return saved;
  });
}

core::Call<void> FakeCommunityClient::deleteList(core::Id id) {
  return library_.later("deleteList",
                        [&] { std::erase_if(lists, [&](const model::BookList& one) { return one.id == id; }); });
}

core::Call<model::ListItem> FakeCommunityClient::putListItem(core::Id id, core::Id work,
                                                             std::optional<std::string> note) {
  return library_.later("putListItem", [&] {
    // Looking the list up first keeps an unknown id from getting items of its own.
    std::vector<model::ListItem>& all = items[list(id).id];
    auto item = std::ranges::find(all, work, [](const model::ListItem& one) { return one.work.id; });
    // A work that is already listed keeps its place. A new one goes last, one list_spacing after
    // the current last item: the first item gets 1 spacing, the next 2. The made-up title uses the
    // id's text from its 33rd character on, so the text needs at least 32 characters, or substr
    // throws.
    if (item == all.end())
      item = all.insert(item, {{work, "Work " + work.text().substr(32)},
                               (all.empty() ? 0 : all.back().position) + model::list_spacing});
    // No note leaves the old one alone, while a given text, even an empty one, replaces it.
    if (note) item->note = model::normalize_post(*note);
    return *item;
  });
}

core::Call<void> FakeCommunityClient::removeListItem(core::Id id, core::Id work) {
  return library_.later("removeListItem", [&] {
    // The other items keep their positions. The gap does no harm, as only the order of positions
    // counts.
    std::erase_if(items[id], [&](const model::ListItem& one) { return one.work.id == work; });
  });
}

core::Call<std::vector<model::ListItem>> FakeCommunityClient::moveListItem(core::Id id,
                                                                           std::vector<model::ListItem> seen,
                                                                           std::size_t from, std::size_t to) {
  return library_.later("moveListItem", [&] {
    // The plan is made from the order the caller saw, since from and to are indexes into that list
    // and may not fit the stored one.
    const auto plan = model::reorder_plan(seen, from, to);
    // The same new positions go to the stored items and to the caller's copy. They are matched by
    // work, so a stored item the caller has not seen keeps its position, and a planned work that
    // is no longer stored is passed over.
    for (std::vector<model::ListItem>* all : {&items[id], &seen}) {
      for (const model::ListPlace& place : plan)
        for (model::ListItem& item : *all)
          if (item.work.id == place.work) item.position = place.position;
      model::sort_by_position(*all);
    }
    return seen;
  });
}

core::Call<model::NotificationPage> FakeCommunityClient::notifications(std::optional<std::string> cursor) {
  return library_.later("notifications", [&] {
    auto page = social_.page_of(inbox, cursor);
    // Unread counts the whole inbox, not the page: a page of 2 items can come with an unread count
    // of 5.
    return model::NotificationPage{std::move(page.items), unread(), page.next_cursor};
  });
}

core::Call<std::uint64_t> FakeCommunityClient::unreadNotifications() {
  return library_.later("unreadNotifications", [&] { return unread(); });
}

core::Call<void> FakeCommunityClient::markNotificationsRead(std::optional<core::Id> up_to) {
  return library_.later("markNotificationsRead", [&] {
    // The inbox has the newest first, so going from up_to to the end marks that one and all older
    // ones. With c, b, a in the inbox, up_to b marks b and a and leaves c. None marks everything,
    // and an unknown id marks nothing.
    for (auto one = up_to ? std::ranges::find(inbox, up_to, &model::Notification::id) : inbox.begin();
         one != inbox.end(); ++one)
      one->read = true;
  });
}

core::Call<model::NotificationSettings> FakeCommunityClient::notificationSettings() {
  return library_.later("notificationSettings", [&] { return settings; });
}

core::Call<model::NotificationSettings> FakeCommunityClient::saveNotificationSettings(
    model::NotificationSettings wanted, std::optional<model::NotificationSettings> seen) {
  using Settings = model::NotificationSettings;
  return library_.later("saveNotificationSettings", [&] {
    // Without seen the stored settings serve as the base too, so no field counts as changed in the
    // meantime. The assignment stores the result and returns it.
    return settings = core::merged(seen.value_or(settings), wanted, settings, &Settings::push_enabled,
                                   &Settings::email_digest);
  });
}

core::Call<void> FakeCommunityClient::registerPushDevice(std::string, bool) {
  return library_.later("registerPushDevice", [] {});
}

core::Call<std::string> FakeCommunityClient::exportSocialData() {
  return library_.later("exportSocialData", [&] { return exported; });
}

core::Call<std::optional<model::AccountDeletion>> FakeCommunityClient::accountDeletion() {
  return library_.later("accountDeletion", [&] { return deletion; });
}

core::Call<model::AccountDeletion> FakeCommunityClient::setAccountDeletion(bool is_wanted) {
  return library_.later("setAccountDeletion", [&] {
    // The two times are fixed and thirty days apart, independent of the clock. Cancelling stores a
    // default value rather than none, so the dereference below has something to read.
    deletion = is_wanted ? model::AccountDeletion{model::AccountState::pending_deletion, "2026-01-01T00:00:00Z",
                                                  "2026-01-31T00:00:00Z"}
                         : model::AccountDeletion{};
    return *deletion;
  });
}

core::Call<void> FakeCommunityClient::saveSocialData(std::string path, std::string bytes) {
  return library_.later("saveSocialData", [&] { files[path] = bytes; });
}

core::Call<model::ImportFile> FakeCommunityClient::previewImport(std::string path, model::ImportFormat format) {
  return library_.later("previewImport", [&] {
    // A path without a file reads as empty bytes, and preview_import decides what to make of them.
    const auto preview = model::preview_import(files[path], format);
    if (!preview) throw core::Failure(preview.error());
    // The bytes are copied, so a later change to files does not reach a preview already handed
    // out.
    return model::ImportFile{std::make_shared<std::string>(files[path]), *preview};
  });
}

core::Call<model::ImportSummary> FakeCommunityClient::startImport(std::shared_ptr<const std::string>,
                                                                  model::ImportFormat format,
                                                                  model::Audience audience) {
  return library_.later("startImport", [&] {
    // The file's bytes are not read, so import_rows stays as the test set it. The new import goes
    // to the front, where currentImport looks.
    return *imports.insert(
        imports.begin(),
        {.id = library_.new_id(), .format = format, .state = model::ImportState::queued, .audience = audience});
  });
}

core::Call<model::ImportSummary> FakeCommunityClient::followImport(
    core::Id id, std::optional<std::string>, std::function<void(interface::ImportProgress)> on_progress) {
  return library_.later("followImport", [&] {
    // Reports once, before the answer, with the import as it stands. on_progress must hold a
    // function, since calling an empty one throws.
    on_progress({import(id), import_rows});
    return import(id);
  });
}

core::Call<std::optional<model::ImportSummary>> FakeCommunityClient::currentImport() {
  return library_.later("currentImport", [&] { return imports.empty() ? std::nullopt : std::optional(imports[0]); });
}

core::Call<model::ImportSummary> FakeCommunityClient::importStatus(core::Id id) {
  return library_.later("importStatus", [&] { return import(id); });
}

core::Call<model::ImportedRowPage> FakeCommunityClient::importRows(core::Id, std::optional<model::ImportOutcome>,
                                                                   std::optional<std::string>) {
  // Import, outcome and cursor are ignored: all rows come back in a single page.
  return library_.later("importRows", [&] { return model::ImportedRowPage{import_rows}; });
}

core::Call<model::ImportSummary> FakeCommunityClient::setImportAudience(core::Id id, model::Audience audience) {
  return library_.later("setImportAudience", [&] { return import(id).audience = audience, import(id); });
}

core::Call<interface::ImportUndone> FakeCommunityClient::undoImport(core::Id id) {
  return library_.later("undoImport", [&] {
    import(id).state = model::ImportState::undone;
    // Counts all rows as undone, though the rows themselves stay in import_rows.
    return interface::ImportUndone{import_rows.size(), 0, "Import undone."};
  });
}

core::Call<model::ImportedRow> FakeCommunityClient::fixImportRow(core::Id, core::Id id, std::optional<core::Id> work) {
  return library_.later("fixImportRow", [&] {
    model::ImportedRow& row = FakeLibrary::find(import_rows, id, "there is no such row");
    // The row's own title becomes the title of the chosen work. Without a work the match is
    // cleared and the row counts as skipped.
    row.work = work ? std::optional(model::WorkRef{*work, row.title}) : std::nullopt;
    row.outcome = work ? model::ImportOutcome::added : model::ImportOutcome::skipped;
    return row;
  });
}

core::Call<model::ImportSummary> FakeCommunityClient::retryImport(core::Id id) {
  // Any state goes back to queued. The comma makes the change first, then returns a copy that
  // shows it.
  return library_.later("retryImport", [&] { return import(id).state = model::ImportState::queued, import(id); });
}

core::Call<void> FakeCommunityClient::deleteImport(core::Id id) {
  return library_.later("deleteImport",
                        [&] { std::erase_if(imports, [&](const model::ImportSummary& one) { return one.id == id; }); });
}

// The count is refreshed on each lookup, so items that a test puts in directly are counted too.
// The lookup comes first, so an unknown id adds no entry to items.
model::BookList& FakeCommunityClient::list(const core::Id& id) {
  model::BookList& found = FakeLibrary::find(lists, id, "there is no such list");
  found.item_count = items[id].size();
  return found;
}

}  // namespace fakes
