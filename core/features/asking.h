#pragma once
#include <memory>
#include <optional>
#include <stop_token>
#include <string>
#include <type_traits>

#include "core/api_client/addresses.h"
#include "core/features/context.h"
#include "core/model/page.h"

namespace features {

template <class T>
constexpr bool is_page = false;
template <class T>
constexpr bool is_page<model::Page<T>> = true;

// An operation that asks the service. All its requests go out for the account that it began with, or not at all.
//
//   Call<Review> Social::review(Id id) {
//     return asking(context_, [=](const Asking& service) { return service.ask(api_client::review(id)); });
//   }
class Asking {
 public:
  Asking(const Context& context, Errors errors, const core::Stop& stop)
      : Asking(context, context.core.session.account(stop), errors, stop) {}
  Asking(const Context& context, std::shared_ptr<service::Account> account, Errors errors, const core::Stop& stop)
      : context(context), account(std::move(account)), errors(errors), stop(stop) {}
  Asking worded(Errors otherwise) const { return {context, account, otherwise, stop}; }

  // The first page of a list may be empty though more follow; then the next one that has something stands for it.
  template <class T>
  T ask(const api_client::Request& request) const {
    const auto once = [&](const api_client::Request& one) {
      return context.service_for(*account).ask<T>(errors, one, stop).value;
    };
    T answer = once(request);
    if constexpr (is_page<T>) {
      constexpr int most_pages = 10;
      const bool is_first = !request.address.contains("cursor=");
      for (int read = 1; is_first && answer.items.empty() && answer.next_cursor && read < most_pages; ++read) {
        const model::Cursor next = answer.next_cursor;
        answer = once({.address = api_client::with_query(request.address, {{"cursor", next}})});
        if (answer.next_cursor == next) answer.next_cursor.reset();  // it would lead in a circle
      }
    }
    return answer;
  }
  template <class T>
  T get(std::string address) const {
    return ask<T>({.address = std::move(address)});
  }
  template <class T>
  T ask(const api_client::RequestFor<T>& request) const {
    return ask<T>(static_cast<const api_client::Request&>(request));
  }
  template <class T>
  std::optional<T> ask_if_there(const api_client::RequestFor<T>& request) const {
    try {
      return ask(request);
    } catch (const core::Failure& failure) {
      if (failure.error().category != core::ErrorCategory::not_found) throw;
      return {};
    }
  }
  template <class T, class Record>
  T write(const char* method, std::string address, const Record& record, std::optional<std::string> key = {}) const {
    return ask<T>(api_client::Request{method, std::move(address), api_client::json_body(record), std::move(key)});
  }
  // A change of the version that the reader has seen. Where an earlier try has arrived and only its answer was lost,
  // the service refuses the next one, though nobody else has changed anything: what `look` finds has all of it.
  template <class T, class Look>
  T edit(const api_client::RequestFor<T>& change, const Look& look) const {
    try {
      return ask(change);
    } catch (const core::Failure& failure) {
      if (failure.error().category != core::ErrorCategory::conflict || failure.error().is_profile_required()) throw;
      if (T now = look(); has_all(json::to_value(now), change.body->bytes)) return now;
      throw;
    }
  }
  api_client::Answer send(const api_client::Request& request) const {
    return context.service_for(*account).send(errors, request, stop);
  }

  // Begins `body`, which takes an Asking and captures copies, while the operation goes on. Both stop together.
  template <class F>
  auto beside(F body) const {
    return context.workers.start([same = *this, body](const core::Stop& program_ends) mutable {
      std::stop_source either;
      const auto end = [&] { either.request_stop(); };
      const std::stop_callback with_operation(same.stop, end), with_program(program_ends, end);
      same.stop = either.get_token();
      return body(same);
    });
  }
  template <class T>
  core::Work<T> begin(api_client::RequestFor<T> request) const {
    return beside([request](const Asking& same) { return same.ask(request); });
  }

  std::string new_key(const std::string& prefix) const {  // by which the service knows a repeated request
    return prefix + "-" + core::Id::at(context.clock.unix_ms()).text();
  }

  // The same for each `attempt` with this text. None: a new one.
  std::string new_key(const std::string& prefix, const core::Id& attempt, std::string_view text) const;

  const Context& context;
  std::shared_ptr<service::Account> account;
  Errors errors;
  core::Stop stop;

 private:
  static bool has_all(const json::Value& thing, std::string_view change);
};

// `context` is the feature's own, which outlives its calls.
template <class F>
auto asking(const Context& context, F body, Errors errors = Errors::social)
    -> core::Call<std::invoke_result_t<const F&, const Asking&>> {
  return {context.workers,
          [&context, body, errors](const core::Stop& stop) { return body(Asking(context, errors, stop)); }};
}

}  // namespace features
