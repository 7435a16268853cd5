#include "core/features/owed.h"

#include <algorithm>
#include <optional>
#include <utility>
#include <vector>

#include "core/base/log.h"
#include "core/cache/meta.h"
#include "core/features/devices/library_files.h"
#include "core/features/highlights/highlights.h"
#include "core/features/library/calibre_import.h"
#include "core/features/library/edit.h"
#include "core/features/reading/reading.h"
#include "core/features/social/work_shelf.h"
#include "core/features/sync/pass.h"
#include "core/sync/shelved.h"

namespace features {
namespace {

using core::Id;

// Texts of books are read for it, while the reader's edits go on.
void link_lost_highlights(SyncPass& pass) {
  cache::Cache& cache = *pass.account.cache;
  const std::string since = cache.get_meta(cache::meta::newest_stamp).value_or("");
  core::sync::Edits links = lost_highlight_links(pass.account, pass.stop);
  pass.edit([&] {
    std::erase_if(links, [&](const model::SyncOp& link) {  // the reader has chosen a book meanwhile
      const auto fields = cache.entity_state(link.entity_id).fields;
      const auto chosen = fields.find("book_id");
      return chosen != fields.end() && chosen->second.hlc.text() > since;
    });
    cache.record(std::move(links));
  });
}

// A deleted book may have left its reads while there is another copy, which takes them up as if it came now.
constexpr std::uint32_t most_copies = 20;
void look_for_copies(cache::Cache& cache, const Id& book_or_work) {
  auto left = cache.shelved_work(work_left_by(book_or_work));
  if (!left) left = cache.shelved_work(book_or_work);
  const auto about = left ? core::sync::read_snapshot(*left) : std::nullopt;
  if (!about) return;
  std::vector<cache::Owed> copies;
  for (const model::BookSummary& book : cache.search(about->title, most_copies))
    copies.push_back(owed(OwedKind::returned_book, book.id.text()));
  cache.owe(copies);
}

void take_up_returned(SyncPass& pass) {
  std::vector<Id> come;
  for (const cache::Owed& one : all_owed(*pass.account.cache, OwedKind::returned_book))
    come.push_back(Id::parse(one.about));
  pass.edit([&] { take_up_left_works(pass.account, come); });
}

// These look at all that is owed of their kind.
bool is_done_at_once(OwedKind kind) { return kind == OwedKind::lost_highlights || kind == OwedKind::returned_book; }

// Whether it is done, or no longer wanted. A failure leaves it for the next pass.
bool settle(SyncPass& pass, OwedKind kind, const cache::Owed& one) {
  service::Account& account = pass.account;
  const Id id = Id::parse(one.about.substr(0, one.about.find(' ')));
  switch (kind) {
    case OwedKind::device_book: return describe_device_book(pass, one);
    case OwedKind::early_details: {
      bool is_done = false;
      pass.edit([&] { is_done = repeat_early_details(account, id); });
      return is_done;
    }
    case OwedKind::lost_highlights: link_lost_highlights(pass); break;
    case OwedKind::matched_book: pass.edit([&] { account.cache->record(settle_match(account, id)); }); break;
    case OwedKind::former_work: pass.edit([&] { end_status_from(account, id, Id::parse(one.details)); }); break;
    case OwedKind::sent_word: break;  // all of the log is here, so nobody has said it before
    case OwedKind::lost_text: pass.edit([&] { keep_lost_text(account, one.about, one.details); }); break;
    case OwedKind::deleted_book:
      pass.edit([&] {
        account.cache->record(leave_with_works(account, {&id, 1}));
        end_status_from(account, id, work_of(account, id));
      });
      look_for_copies(*account.cache, id);
      break;
    case OwedKind::lost_read:
      pass.edit([&] { keep_lost_read(account, one); });
      look_for_copies(*account.cache, id);
      break;
    case OwedKind::returned_book: take_up_returned(pass); break;
    case OwedKind::calibre_copy: return end_calibre_copy(pass, one.about, one.details);
    case OwedKind::sent_shelf: hear_sent_shelf(pass, id, one.details); break;
    case OwedKind::status: return tell_status(pass, id);
  }
  return true;
}

// Adds what is done to `done`. False: the service is away, and nothing else can be done either.
bool settle_all(SyncPass& pass, OwedKind kind, std::vector<cache::Owed>& done) {
  if (pass.is_of_series && (kind == OwedKind::lost_highlights || kind == OwedKind::calibre_copy)) return true;
  for (const cache::Owed& one : all_owed(*pass.account.cache, kind)) {
    core::check(pass.stop);
    pass.accounts.check(pass.account);
    if (is_done_at_once(kind) && !done.empty()) {
      done.push_back(one);
      continue;
    }
    try {
      if (settle(pass, kind, one)) done.push_back(one);
    } catch (const core::Failure& error) {
      core::log(core::Level::warn, "qvl_core", "something owed waits for the next sync",
                {{"kind", one.kind}, {"error", error}});
      if (is_away(error) || error.error().category == core::ErrorCategory::unauthenticated) return false;
      if (is_done_at_once(kind)) break;
    }
  }
  return true;
}

}  // namespace

JSON_ENUM(OwedKind, "device_book", "early_details", "lost_highlights", "matched_book", "former_work", "sent_note",
          "lost_text", "deleted_book", "lost_read", "returned_book", "calibre_copy", "sent_shelf", "status")

cache::Owed owed(OwedKind kind, std::string about, std::string details) {
  return {*json::to_value(kind).text(), std::move(about), std::move(details)};
}

std::vector<cache::Owed> all_owed(const cache::Cache& cache, OwedKind kind) { return cache.owed(owed(kind).kind); }

void strike_out(cache::Cache& cache, OwedKind kind, std::string_view about) {
  for (const cache::Owed& one : all_owed(cache, kind))
    if (one.about == about) cache.strike_out({&one, 1});
}

bool is_refusal(const core::Failure& failure) {
  switch (failure.error().category) {
    case core::ErrorCategory::unauthenticated:
    case core::ErrorCategory::rate_limited:
    case core::ErrorCategory::internal:
    case core::ErrorCategory::unavailable: return false;
    case core::ErrorCategory::forbidden:
    case core::ErrorCategory::not_found:
    case core::ErrorCategory::invalid_input:
    case core::ErrorCategory::conflict:
    case core::ErrorCategory::quota_exceeded: break;
  }
  return true;
}

bool is_away(const core::Failure& failure) {
  const core::ErrorCategory category = failure.error().category;
  const auto* const answer = dynamic_cast<const api_client::ApiError*>(&failure);
  return category == core::ErrorCategory::unavailable || category == core::ErrorCategory::rate_limited ||
         (answer && (answer->status == 502 || answer->status == 504));  // as gateways say while it starts
}

void settle_owed(SyncPass& pass) {
  const std::size_t kinds = json_type(static_cast<const OwedKind*>(nullptr)).words.size();
  bool goes_on = true;
  for (std::size_t next = 0; goes_on && next < kinds; ++next) {
    std::vector<cache::Owed> done;  // struck out together: each change of the library waits for the disk
    try {
      goes_on = settle_all(pass, OwedKind(next), done);
    } catch (...) {
      pass.account.cache->strike_out(done);
      throw;
    }
    pass.account.cache->strike_out(done);
  }
  const bool has_told_all = goes_on && all_owed(*pass.account.cache, OwedKind::status).empty();
  if (has_told_all && !pass.is_of_series) pass.account.cache->delete_meta(cache::meta::speaks);
}

}  // namespace features
