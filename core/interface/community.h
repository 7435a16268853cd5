#pragma once
#include <cstddef>
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <vector>

#include "core/base/call.h"
#include "core/model/account/account.h"
#include "core/model/social/community_forms.h"
#include "core/model/social/history_csv.h"
#include "core/model/social/imports.h"
#include "core/model/social/inbox.h"
#include "core/model/social/reviews.h"

namespace interface {

struct ListPage {
  model::BookList list;
  model::Page<model::ListItem> items;
};

struct ImportProgress {
  model::ImportSummary summary;
  std::vector<model::ImportedRow> rows;  // those that were not reported before
  std::optional<std::string> cursor;     // goes on after them
  bool live = false;                     // else the service is asked from time to time
};

struct ImportUndone {
  std::uint64_t removed = 0, kept = 0;
  std::string text;
};

// What surrounds reviews: likes and comments, lists, the inbox, the reader's social data, and a reading history from
// another service. Nothing of it is stored on this computer.
class CommunityClient {
 public:
  virtual ~CommunityClient() = default;

  // Each comment is followed by its replies.
  virtual core::Call<model::Page<model::Comment>> comments(core::Id review, std::optional<std::string> cursor) = 0;
  // With the same key it is posted once, however often it is sent.
  virtual core::Call<model::Comment> postComment(core::Id review, std::string body, std::optional<core::Id> parent,
                                                 std::optional<std::string> idempotency_key) = 0;
  virtual core::Call<void> deleteComment(core::Id) = 0;
  virtual core::Call<void> setLiked(core::Id review, bool liked) = 0;
  virtual core::Call<model::Review> setCommentsEnabled(core::Id review, bool enabled) = 0;

  virtual core::Call<model::Page<model::BookList>> userLists(std::string handle, std::optional<std::string> cursor) = 0;
  virtual core::Call<ListPage> listPage(core::Id list, std::optional<std::string> cursor) = 0;
  // Without a list it is a new one. Changes only what differs from what the reader had `seen`.
  virtual core::Call<model::BookList> saveList(std::optional<core::Id> list, model::ListInput,
                                               std::optional<model::ListInput> seen = {}) = 0;
  virtual core::Call<void> deleteList(core::Id) = 0;
  // Adds the work at the end, or changes its note.
  virtual core::Call<model::ListItem> putListItem(core::Id list, core::Id work, std::optional<std::string> note) = 0;
  virtual core::Call<void> removeListItem(core::Id list, core::Id work) = 0;
  // `items` are all of the list, and `to` is the place after the move. Gives the new order. After a failure the list
  // may be in neither.
  virtual core::Call<std::vector<model::ListItem>> moveListItem(core::Id list, std::vector<model::ListItem> items,
                                                                std::size_t from, std::size_t to) = 0;

  virtual core::Call<model::NotificationPage> notifications(std::optional<std::string> cursor) = 0;
  virtual core::Call<std::uint64_t> unreadNotifications() = 0;
  virtual core::Call<void> markNotificationsRead(std::optional<core::Id> up_to) = 0;  // none: all
  virtual core::Call<model::NotificationSettings> notificationSettings() = 0;
  virtual core::Call<model::NotificationSettings> saveNotificationSettings(  // as `saveList`
      model::NotificationSettings, std::optional<model::NotificationSettings> seen = {}) = 0;
  virtual core::Call<void> registerPushDevice(std::string token_hex, bool sandbox) = 0;

  virtual core::Call<std::string> exportSocialData() = 0;  // the bytes of a file
  virtual core::Call<void> saveSocialData(std::string path, std::string bytes) = 0;
  virtual core::Call<std::optional<model::AccountDeletion>> accountDeletion() = 0;  // nothing: none is asked for
  virtual core::Call<model::AccountDeletion> setAccountDeletion(bool is_wanted) = 0;

  virtual core::Call<model::ImportFile> previewImport(std::string path, model::ImportFormat) = 0;  // sends nothing
  virtual core::Call<model::ImportSummary> startImport(std::shared_ptr<const std::string> csv, model::ImportFormat,
                                                       model::Audience) = 0;
  // Until the import stops running, or for ten minutes. Gives the last summary.
  virtual core::Call<model::ImportSummary> followImport(core::Id, std::optional<std::string> after,
                                                        std::function<void(ImportProgress)> on_progress) = 0;
  virtual core::Call<std::optional<model::ImportSummary>> currentImport() = 0;  // it runs, or has ended this week
  virtual core::Call<model::ImportSummary> importStatus(core::Id) = 0;
  virtual core::Call<model::ImportedRowPage> importRows(core::Id, std::optional<model::ImportOutcome>,
                                                        std::optional<std::string> after) = 0;
  virtual core::Call<model::ImportSummary> setImportAudience(core::Id, model::Audience) = 0;
  virtual core::Call<ImportUndone> undoImport(core::Id) = 0;
  // Without a work the row is left out.
  virtual core::Call<model::ImportedRow> fixImportRow(core::Id, core::Id row, std::optional<core::Id> work) = 0;
  virtual core::Call<model::ImportSummary> retryImport(core::Id) = 0;
  virtual core::Call<void> deleteImport(core::Id) = 0;
};

}  // namespace interface
