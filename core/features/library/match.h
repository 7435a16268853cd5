#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/base/gate.h"
#include "core/model/library/book.h"
#include "core/service/account.h"

// Which book of the library a book from elsewhere is a copy of.
namespace features {

std::string identifier_key(std::string_view value);  // "978-0-14" and "978014" are one

// Answers in the time of a look-up, however large the library is.
class MatchIndex {
 public:
  explicit MatchIndex(std::span<const model::BookSummary> library);

  // The only book that shares an identifier, else the only one with this title and these authors. Without authors the
  // title alone decides.
  std::optional<core::Id> match_library_book(std::span<const model::Identifier> identifiers, std::string_view title,
                                             const std::vector<std::string>& authors) const;
  std::optional<core::Id> match_library_book(const model::BookMetadata& book) const;

  bool contains(const core::Id& book) const { return protections_.contains(book); }
  std::optional<std::string> protection(const core::Id& book) const;

 private:
  using Books = std::unordered_map<std::string, core::Id>;  // an empty id where there are several
  Books by_identifier_, by_title_, by_title_and_authors_;
  std::unordered_map<core::Id, std::optional<std::string>> protections_;  // of every book
};

// The index of an account's library, kept until that changes. For workers: making it lists the library.
class KeptMatchIndex {
 public:
  std::shared_ptr<const MatchIndex> of(const service::Account& account, const core::Stop& stop);

 private:
  core::Gate one_at_a_time_;  // guards the other two
  std::string state_;
  std::shared_ptr<const MatchIndex> index_;
};

}  // namespace features
