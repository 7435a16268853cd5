/*
 * Holds comments, book lists, notifications, account data and imports in public members that a
 * test can fill before a call and inspect after it. Reviews and the reader's profile are not kept
 * here but reached through the social client, so both fakes see one set of reviews. The private
 * lookups return references into the stored data, which lets a call change it in place.
 */
#pragma once
#include "core/interface/community.h"
#include "tests/fakes/social_client.h"

namespace fakes {

// Comments, lists and an inbox around the reviews of the social client, whose reader and page size it shares.
class FakeCommunityClient final : public interface::CommunityClient {
 public:
  // Both are kept by reference and must outlive this object.
  FakeCommunityClient(FakeLibrary& library, FakeSocialClient& social) : library_(library), social_(social) {}

  // Each key needs a review in the social client, because deleteComment looks up the review of
  // every thread.
  std::map<core::Id, std::vector<model::Comment>> threads;  // by review
  // An item_count set by hand does not last: list() overwrites it with the size of the entry in
  // items.
  std::vector<model::BookList> lists;
  // putListItem takes the position of the last item as the highest, so items set up by a test
  // should have rising positions.
  std::map<core::Id, std::vector<model::ListItem>> items;  // by list, in their order
  std::vector<model::Notification> inbox;                  // the newest first
  model::NotificationSettings settings;
  // Only postComment and saveList look at this flag. Deleting, liking and changing list items
  // answer as usual.
  bool loses_answers = false;  // of comments and lists: they are stored, and the call fails

  std::string exported = "{}";
  std::map<std::string, std::string> files;  // by path: histories to read, and exports that were saved
  // Starts as a default value, which is not the same as none; a test can reset it to have
  // accountDeletion answer with none.
  std::optional<model::AccountDeletion> deletion = model::AccountDeletion{};
  std::vector<model::ImportSummary> imports;  // the newest first
  // One set of rows for all imports, whichever import id a call names.
  std::vector<model::ImportedRow> import_rows;

  core::Call<model::Page<model::Comment>> comments(core::Id review, std::optional<std::string> cursor) override;
  core::Call<model::Comment> postComment(core::Id id, std::string body, std::optional<core::Id> parent,
                                         std::optional<std::string> key) override;
  core::Call<void> deleteComment(core::Id id) override;
  core::Call<void> setLiked(core::Id id, bool liked) override;
  core::Call<model::Review> setCommentsEnabled(core::Id id, bool enabled) override;

  core::Call<model::Page<model::BookList>> userLists(std::string handle, std::optional<std::string> cursor) override;
  core::Call<interface::ListPage> listPage(core::Id id, std::optional<std::string> cursor) override;
  core::Call<model::BookList> saveList(std::optional<core::Id> id, model::ListInput input,
                                       std::optional<model::ListInput> seen) override;
  core::Call<void> deleteList(core::Id id) override;
  core::Call<model::ListItem> putListItem(core::Id id, core::Id work, std::optional<std::string> note) override;
  core::Call<void> removeListItem(core::Id id, core::Id work) override;
  core::Call<std::vector<model::ListItem>> moveListItem(core::Id id, std::vector<model::ListItem> seen,
                                                        std::size_t from, std::size_t to) override;

  core::Call<model::NotificationPage> notifications(std::optional<std::string> cursor) override;
  core::Call<std::uint64_t> unreadNotifications() override;
  core::Call<void> markNotificationsRead(std::optional<core::Id> up_to) override;
  core::Call<model::NotificationSettings> notificationSettings() override;
  core::Call<model::NotificationSettings> saveNotificationSettings(
      model::NotificationSettings wanted, std::optional<model::NotificationSettings> seen) override;
  core::Call<void> registerPushDevice(std::string token, bool) override;

  core::Call<std::string> exportSocialData() override;
  core::Call<void> saveSocialData(std::string path, std::string bytes) override;
  core::Call<std::optional<model::AccountDeletion>> accountDeletion() override;
  core::Call<model::AccountDeletion> setAccountDeletion(bool is_wanted) override;

  core::Call<model::ImportFile> previewImport(std::string path, model::ImportFormat format) override;
  core::Call<model::ImportSummary> startImport(std::shared_ptr<const std::string>, model::ImportFormat format,
                                               model::Audience audience) override;
  core::Call<model::ImportSummary> followImport(core::Id id, std::optional<std::string>,
                                                std::function<void(interface::ImportProgress)> on_progress) override;
  core::Call<std::optional<model::ImportSummary>> currentImport() override;
  core::Call<model::ImportSummary> importStatus(core::Id id) override;
  core::Call<model::ImportedRowPage> importRows(core::Id, std::optional<model::ImportOutcome>,
                                                std::optional<std::string>) override;
  core::Call<model::ImportSummary> setImportAudience(core::Id id, model::Audience audience) override;
  core::Call<interface::ImportUndone> undoImport(core::Id id) override;
  core::Call<model::ImportedRow> fixImportRow(core::Id, core::Id id, std::optional<core::Id> work) override;
  core::Call<model::ImportSummary> retryImport(core::Id id) override;
  core::Call<void> deleteImport(core::Id id) override;

 private:
  // Needs a profile in social_.me, which is why postComment and saveList call need_profile()
  // first.
  model::ProfileSummary me() const { return {social_.me->handle, social_.me->display_name}; }
  // Refers to the social client's own review, so a changed count or version shows up there too.
  model::Review& review(const core::Id& id) { return FakeLibrary::find(social_.reviews, id, "no such review"); }
  // The reference is good only until imports grows or shrinks, so look the import up again after
  // either.
  model::ImportSummary& import(const core::Id& id) { return FakeLibrary::find(imports, id, "no such import"); }
  model::BookList& list(const core::Id& id);
  // Counted afresh on each call, so there is no stored number to keep in step with the inbox.
  std::uint64_t unread() const { return std::ranges::count(inbox, false, &model::Notification::read); }

  FakeLibrary& library_;
  FakeSocialClient& social_;
  // Holds each comment as it was first posted. deleteComment does not touch it, so a repeated key
  // still gets its old answer and posts nothing new.
  std::map<std::string, model::Comment> posted_;  // by idempotency key
};

}  // namespace fakes
