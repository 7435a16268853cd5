#pragma once
#include <exception>
#include <expected>
#include <memory>
#include <type_traits>
#include <utility>

#include "core/base/call.h"
#include "core/base/error.h"
#include "core/base/workers.h"
#include "core/features/service_call.h"
#include "core/service/core.h"

namespace features {

struct CoverDownloads;  // covers.cpp
std::shared_ptr<CoverDownloads> make_cover_downloads();
class Sync;  // sync/sync.h
std::shared_ptr<Sync> make_sync(service::Core& core, service::Credentials credentials);

// What a feature's class stands on. It keeps a copy; Features owns what it refers to, and outlives all calls.
//
//   Call<Highlight> Highlights::setHighlightNote(Id id, std::optional<std::string> note) {
//     return context_.edit([=](service::Account& account) { return set_highlight_note(account, id, note); });
//   }
struct Context {
  Context(service::Core& core, service::Credentials credentials)
      : core(core),
        workers(core.workers),
        edits(core.edits),
        accounts(core.accounts),
        clock(core.clock),
        credentials(std::move(credentials)) {}

  // The three ways to the account in use: at once, on a worker, and in the order of the reader's changes. What asks the
  // service is an `asking` (asking.h).
  template <class F>
  auto now(const F& look) const -> core::Result<std::invoke_result_t<const F&, service::Account&>> {
    try {
      return look(*accounts.current());
    } catch (...) { return std::unexpected(core::to_error(std::current_exception())); }
  }
  template <class F>
  auto read(F body) const -> core::Call<std::invoke_result_t<const F&, service::Account&>> {
    return {workers, [&accounts = accounts, body](core::Stop) { return body(*accounts.current()); }};
  }
  template <class F>
  auto edit(F body) const -> core::Call<std::invoke_result_t<const F&, service::Account&>> {
    try {  // the account is that of the moment, though another one may be in use when its turn comes
      return {edits, [account = accounts.current(), body](core::Stop) { return body(*account); }};
    } catch (...) { return {std::unexpected(core::to_error(std::current_exception()))}; }
  }

  // For requests that go out for this account or not at all. Used only while `account` is held.
  ServiceCall service_for(const service::Account& account) const {
    return {core.api, [&account, ask = credentials](const core::Stop& stop) { return ask(account, stop); }};
  }

  service::Core& core;
  core::Workers& workers;  // for what lists a library, reads a file or asks the service
  core::Workers& edits;    // for what the reader changes; see Core::edits
  service::Accounts& accounts;
  const core::Clock& clock;
  const service::Credentials credentials;  // for the sync pass and uploads
  const std::shared_ptr<CoverDownloads> covers = make_cover_downloads();
  const std::shared_ptr<Sync> sync = make_sync(core, credentials);
};

}  // namespace features
