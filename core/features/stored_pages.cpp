/*
 * Keeps pages in the account's cache and treats that cache as a mere help. When it fails, reading
 * reports no page, and storing or forgetting logs a warning, so callers needn't handle a
 * core::Failure from it. Without an account id nothing is read or written.
 */
#include "core/features/stored_pages.h"

#include "core/base/log.h"
#include "core/model/library/texts.h"

namespace features {
namespace {

constexpr std::string_view log_target = "qvl_core::page_cache";

}  // namespace

bool StoredPage::read(const std::function<bool(std::string_view, json::Error&)>& decode) const {
  std::optional<cache::Page> page;
  try {
    if (account_.id) page = account_.cache->get_page(account_.id->text(), kind_, key_);
  } catch (const core::Failure&) { return false; }
  if (!page) return false;
  json::Error error;
  if (decode(page->body, error)) return true;
  core::log(core::Level::debug, log_target, "unreadable cached page",
            {{"error", error.message}, {"kind", cache::page_kind_text(kind_)}});
  // Dropped so that the next read doesn't stumble over the same body.
  forget();
  return false;
}

void StoredPage::store(std::string_view body) const {
  try {
    if (account_.id) account_.cache->put_page(account_.id->text(), kind_, key_, body);
  } catch (const core::Failure& error) {
    core::log(core::Level::warn, log_target, "couldn't cache a page", {{"error", error}});
  }
}

void StoredPage::forget() const {
  try {
    if (account_.id) account_.cache->drop_page(account_.id->text(), kind_, key_);
  } catch (const core::Failure& error) {
    core::log(core::Level::warn, log_target, "couldn't drop a cached page", {{"error", error}});
  }
}

std::string name_key(std::string_view author) {
  std::string key = model::title_key(author);
  // Names of which title_key leaves nothing stand for themselves; otherwise they would all share
  // the empty key.
  return key.empty() ? std::string(author) : key;
}

}  // namespace features
