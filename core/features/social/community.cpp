/*
 * Gives the interface its social calls: comments, lists, notifications, account data and imports.
 * Each method packs its arguments into an operation and hands back a Call. Most go through run,
 * which gives the operation an Asking for the service, while those that touch only the disk go
 * straight to the workers. The object keeps nothing from one call to the next, so cursors, seen
 * versions and file contents travel through the caller.
 */
#include "core/interface/community.h"

#include "core/api_client/account.h"
#include "core/api_client/imports.h"
#include "core/api_client/profiles.h"
#include "core/features/invalid.h"
#include "core/features/makers.h"
#include "core/features/social/account_data.h"
#include "core/features/social/comments.h"
#include "core/features/social/history_import.h"
#include "core/features/social/inbox.h"
#include "core/features/social/lists.h"
#include "core/features/sync/sync.h"
#include "core/model/social/forms.h"

namespace features {
namespace {

using core::Call;
using core::Id;
using model::ImportSummary;
using model::ListItem;
using Service = const Asking&;
using Text = std::optional<std::string>;

// Methods take their arguments by value, because the operation may outlast the method that made
// it.
class Community final : public interface::CommunityClient {
 public:
  explicit Community(const Context& context) : context_(context) {}

  Call<model::Page<model::Comment>> comments(Id review, Text cursor) override {
    return run(review_comments, review, cursor);
  }
  Call<model::Comment> postComment(Id review, std::string body, std::optional<Id> parent, Text key) override {
    return run(post_comment, review, body, parent, key);
  }
  Call<void> deleteComment(Id id) override { return run(delete_comment, id); }
  Call<void> setLiked(Id review, bool liked) override { return run(set_liked, review, liked); }
  Call<model::Review> setCommentsEnabled(Id review, bool on) override { return run(set_comments_enabled, review, on); }

  Call<model::Page<model::BookList>> userLists(std::string handle, Text cursor) override {
    // The handle is checked inside the operation, so a bad one fails there, as a refusal by the
    // service does.
    return run([=](Service service) {
      return service.ask(api_client::user_lists(valid(model::check_handle(handle)), cursor));
    });
  }
  Call<interface::ListPage> listPage(Id list, Text cursor) override { return run(list_page, list, cursor); }
  Call<model::BookList> saveList(std::optional<Id> list, model::ListInput input,
                                 std::optional<model::ListInput> seen) override {
    return run(save_list, list, input, seen);
  }
  Call<void> deleteList(Id list) override { return run(delete_list, list); }
  Call<ListItem> putListItem(Id list, Id work, Text note) override { return run(put_list_item, list, work, note); }
  Call<void> removeListItem(Id list, Id work) override { return run(remove_list_item, list, work); }
  Call<std::vector<ListItem>> moveListItem(Id list, std::vector<ListItem> items, std::size_t from,
                                           std::size_t to) override {
    return run(move_list_item, list, items, from, to);
  }

  Call<model::NotificationPage> notifications(Text cursor) override { return run(notification_page, cursor); }
  Call<std::uint64_t> unreadNotifications() override { return run(unread_notifications); }
  Call<void> markNotificationsRead(std::optional<Id> up_to) override { return run(mark_notifications_read, up_to); }
  Call<model::NotificationSettings> notificationSettings() override { return run(notification_settings); }
  Call<model::NotificationSettings> saveNotificationSettings(model::NotificationSettings settings,
                                                             std::optional<model::NotificationSettings> seen) override {
    return run(save_notification_settings, settings, seen);
  }
  Call<void> registerPushDevice(std::string token, bool sandbox) override {
    return run(register_push_device, token, sandbox);
  }

  Call<std::string> exportSocialData() override { return run(export_social_data); }
  Call<void> saveSocialData(std::string path, std::string bytes) override {
    // Needs no Asking, as the service has no part in it. The bytes are moved into the closure to
    // spare a copy of the whole export. The stop token is unused: a write that has begun isn't
    // broken off by it.
    return {context_.workers, [path, bytes = std::move(bytes)](const core::Stop&) { save_social_data(path, bytes); }};
  }
  Call<std::optional<model::AccountDeletion>> accountDeletion() override {
    // No deletion being there is an ordinary answer, given as an empty optional and not as a
    // failure.
    return run([](Service service) { return service.ask_if_there(api_client::account_deletion()); });
  }
  Call<model::AccountDeletion> setAccountDeletion(bool is_wanted) override {
    return run([=](Service service) { return service.ask(api_client::set_account_deletion(is_wanted)); });
  }

  Call<model::ImportFile> previewImport(std::string path, model::ImportFormat format) override {
    // Reads and checks the file without the service. The ImportFile holds the text by shared
    // pointer, the kind that startImport takes, so the file needn't be read twice.
    return {context_.workers, [=](const core::Stop&) { return read_import_file(path, format); }};
  }
  Call<ImportSummary> startImport(std::shared_ptr<const std::string> csv, model::ImportFormat format,
                                  model::Audience audience) override {
    // The closure copies the pointer, not the text, and so keeps the text alive while the
    // operation runs. csv must not be null.
    return run([=](Service service) { return start_import(service, *csv, format, audience); });
  }
  Call<ImportSummary> followImport(Id id, Text after, std::function<void(interface::ImportProgress)> report) override {
    // report is called from within the operation, on its thread, after each good round of answers.
    // The last summary also comes back as the result.
    return run(follow_import, id, after, report);
  }
  Call<std::optional<ImportSummary>> currentImport() override { return run(current_import); }
  Call<ImportSummary> importStatus(Id id) override {
    return run([=](Service service) { return service.ask(api_client::import_status(valid("import_id", id))); });
  }
  Call<model::ImportedRowPage> importRows(Id id, std::optional<model::ImportOutcome> outcome, Text after) override {
    return run(import_rows, id, outcome, after);
  }
  Call<ImportSummary> setImportAudience(Id id, model::Audience audience) override {
    return run([=](Service service) {
      return service.ask(api_client::set_import_audience(valid("import_id", id), audience));
    });
  }
  Call<interface::ImportUndone> undoImport(Id id) override { return run(undo_import, id); }
  Call<model::ImportedRow> fixImportRow(Id id, Id row, std::optional<Id> work) override {
    return run([=](Service service) {
      // All ids are checked before take_part, so bad input ends the operation before it has done
      // anything.
      valid("import_id", id);
      valid("row_id", row);
      if (work) valid("work_id", *work);
      take_part(*service.account);
      return service.ask(api_client::fix_import_row(id, row, work));
    });
  }
  Call<ImportSummary> retryImport(Id id) override { return run(retry_import, id); }
  Call<void> deleteImport(Id id) override {
    return run([=](Service service) { service.send(api_client::delete_import(valid("import_id", id))); });
  }

 private:
  // A function given by name arrives as a pointer: run(set_liked, review, true) gives a Call<void>
  // whose operation is set_liked(service, review, true). Such a function can't be overloaded, and
  // its default arguments would have to be written out.
  template <class F, class... Arguments>
  Call<std::invoke_result_t<F, Service, Arguments...>> run(F operation, Arguments... arguments) const {
    // Captures copies, since the parameters of run are gone once it returns. It uses no member, so
    // the operation doesn't depend on this object.
    return asking(context_, [=](Service service) { return operation(service, arguments...); });
  }

  // A copy, so the Context object given to make_community may go away first.
  const Context context_;
};

}  // namespace

std::unique_ptr<interface::CommunityClient> make_community(const Context& context) {
  return std::make_unique<Community>(context);
}

}  // namespace features
