#include "core/features/library/import.h"

#include "core/api_client/transfers.h"
#include "core/base/files.h"
#include "core/base/log.h"
#include "core/base/system_text.h"
#include "core/base/words.h"
#include "core/features/owed.h"
#include "core/features/sync/sync.h"
#include "core/formats/sniff.h"
#include "core/model/library/media_type.h"
#include "core/model/web_site.h"

namespace features {
namespace {

namespace fs = std::filesystem;
using core::ErrorCategory;
using core::Failure;
using model::Progress;
using service::Account;

constexpr std::uint64_t largest_book = 4ull << 30;
constexpr std::uintmax_t room_for_edits = 256 << 20;  // bytes that copies leave free on the disk

Failure unreadable(const fs::path& path, const std::string& why) {
  return {ErrorCategory::invalid_input, "can't read " + path.string() + ": " + why};
}

std::uint64_t checked_size(const fs::path& path) {
  std::error_code error;
  const std::uint64_t size = fs::file_size(path, error);
  if (error) throw unreadable(path, core::system_text(error.value()));
  if (size > largest_book)
    throw Failure(ErrorCategory::invalid_input, path.string() + " is " + core::human_bytes(size) +
                                                    "; books can be at most " + core::human_bytes(largest_book) + ".");
  return size;
}

std::string hash(const fs::path& path, const core::Stop& stop) try {
  return core::hash_file(path, stop).hash.text();
} catch (const core::FileError& error) { throw unreadable(path, error.error().message); }

// By its first bytes: many an EPUB is named ".mobi", and ".azw" is the name of all Amazon's books. An archive is what
// it is called.
std::string_view media_type(const fs::path& path, const std::string& name) try {
  const auto found = formats::sniff_format(core::read_start(path, 4096));
  return model::media_type(found && found != model::BookFormat::cbz ? found : model::BookFormat::from_filename(name));
} catch (const core::FileError& error) { throw unreadable(path, error.error().message); }

Failure library_full(const model::StorageUsage& usage) {
  return {ErrorCategory::quota_exceeded,
          "Your library is full: " + core::human_bytes(usage.used_bytes) + " of " +
              core::human_bytes(usage.quota_bytes) + " used by " + core::counted(usage.books, "book") +
              ". Upgrade your plan for more space (" + model::web_site + "/settings/plan), or delete some books."};
}

service::UploadOutcome upload(service::Core& core, Account& account, const fs::path& path,
                              const model::CreateUpload& about, const service::Uploads::Report& report,
                              const core::Stop& stop) {
  try {
    return core.uploads.upload_book(account, path, about, report, stop);
  } catch (const Failure& refusal) {
    if (refusal.error().category != ErrorCategory::quota_exceeded) throw;
    std::optional<model::StorageUsage> usage;
    try {
      usage = core.api.get<model::StorageUsage>("/v1/me/storage", core.session.fresh_credential(account, stop), stop);
    } catch (const Failure&) {}  // then without the figures
    if (!usage) throw;
    throw library_full(*usage);
  }
}

// Also one whose deletion can still be undone.
bool is_deleted_here(const Account& account, const core::Id& book) {
  return !account.cache->book(book) && !account.cache->entity_state(book.text()).fields.empty();
}

void send_deletion(const Context& context, Account& account, const core::Stop& stop) {
  context.edits.start([&](const core::Stop&) { service::finish_all(account); }).wait({});
  context.sync->pass([](Progress) {}, stop);
}

// Whoever deletes books to make room adds the next at once, before the service has heard of that.
service::UploadOutcome upload_once_there_is_room(const Context& context, Account& account, const fs::path& path,
                                                 const model::CreateUpload& about,
                                                 const service::Uploads::Report& report, const core::Stop& stop) {
  const auto undo_ends = [&] {
    return account.undo.lock()->open.transform([](const auto& change) { return change.until; });
  };
  try {
    return upload(context.core, account, path, about, report, stop);
  } catch (const Failure& refusal) {
    const bool has_unsent = undo_ends() || account.cache->pending_summary().queued > 0;
    if (refusal.error().category != ErrorCategory::quota_exceeded || !has_unsent) throw;
  }
  // It may have been the wrong book, and so may those that are deleted meanwhile.
  for (auto end = undo_ends(); end > context.clock.now(); end = undo_ends())
    context.clock.sleep(*end - context.clock.now(), stop);
  send_deletion(context, account, stop);
  return upload(context.core, account, path, about, report, stop);
}

// The book is the reader's by now, so nothing here may fail or be stopped.
void keep_copy(const service::Core& core, Account& account, const fs::path& path, const core::Id& book) {
  try {
    const std::uintmax_t size = fs::file_size(path);
    const bool can_be_fetched = size <= api_client::largest_download;
    std::error_code unknown;
    if (can_be_fetched && fs::space(account.folder, unknown).available < size + room_for_edits)
      throw Failure(ErrorCategory::internal, "the disk is nearly full");
    account.cache->put_blob_file(path, cache::BlobKind::original, book, false, {});
    // A first sync looks for no returned book among all that it brings.
    account.cache->owe({{owed(OwedKind::lost_highlights, book.text()), owed(OwedKind::returned_book, book.text())}});
    if (!can_be_fetched) account.cache->set_book_pinned(book, true);
  } catch (const std::exception& failure) {
    core::log(core::Level::warn, "qvl_core", "couldn't cache imported file", {{"error", failure}});
  }
  core.make_room(account, "an import");
}

}  // namespace

Imported import_file(const Context& context, Account& account, const fs::path& path,
                     const service::Uploads::Report& report, const core::Stop& stop,
                     const std::function<void(const std::string&)>& before) {
  const std::uint64_t size = checked_size(path);
  report({Progress::Phase::hashing, 0, size});
  const std::string name = path.filename().string();
  // With the size from before the file was read: the upload begins only if it still has it.
  const model::CreateUpload about{hash(path, stop), size, name, std::string(media_type(path, name))};
  if (before) before(about.blake3);
  take_part(account);
  service::UploadOutcome outcome = upload_once_there_is_room(context, account, path, about, report, stop);
  // The service has not heard of the deletion, which would take the book away again.
  if (outcome.already_present && is_deleted_here(account, outcome.completed.book_id)) {
    send_deletion(context, account, stop);
    outcome = upload(context.core, account, path, about, report, stop);
    if (outcome.already_present && is_deleted_here(account, outcome.completed.book_id))
      throw Failure(ErrorCategory::conflict,
                    "You deleted this book, but the deletion couldn't be synced. Try that again, then add the file.");
  }
  keep_copy(context.core, account, path, outcome.completed.book_id);
  report({Progress::Phase::done, size, size});
  return {outcome.completed.book_id, outcome.already_present};
}

}  // namespace features
