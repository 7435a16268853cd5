#pragma once
#include <functional>
#include <optional>
#include <string>
#include <string_view>

#include "core/json/record.h"
#include "core/service/account.h"

namespace features {

// The last answer of the service for one page, to show at once and while the service is out of reach. Nothing is kept
// for nobody, and what goes wrong with keeping never fails a page.
class StoredPage {
 public:
  // Of the account that the operation began with, which must outlive this.
  StoredPage(service::Account& account, cache::PageKind kind, std::string key)
      : account_(account), kind_(kind), key_(std::move(key)) {}

  template <class T>
  std::optional<T> read() const {
    T page;
    const auto decode = [&](std::string_view body, json::Error& error) { return json::decode(body, page, error); };
    return read(decode) ? std::optional(std::move(page)) : std::nullopt;
  }

  // `ask` gives the page, which is stored. One that the service no longer has, or no longer shows to this reader, goes.
  template <class Ask>
  auto load(const Ask& ask) const {
    try {
      auto page = ask();
      remember(page);
      return page;
    } catch (const core::Failure& failure) {
      const core::ErrorCategory category = failure.error().category;
      if (category == core::ErrorCategory::forbidden || category == core::ErrorCategory::not_found) forget();
      throw;
    }
  }

  void forget() const;

 private:
  bool read(const std::function<bool(std::string_view, json::Error&)>& decode) const;
  void store(std::string_view body) const;
  template <class T>
  void remember(const T& page) const {
    store(json::encode(page));
  }
  template <class T>
  void remember(const std::optional<T>& page) const {
    page ? remember(*page) : forget();
  }

  service::Account& account_;
  const cache::PageKind kind_;
  const std::string key_;
};

std::string name_key(std::string_view author);  // the key of an author's page

}  // namespace features
