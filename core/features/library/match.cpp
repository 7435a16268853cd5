#include "core/features/library/match.h"

#include "core/base/ascii.h"
#include "core/base/words.h"
#include "core/cache/meta.h"
#include "core/model/library/texts.h"
#include "core/sync/highlight.h"

namespace features {
namespace {

using core::Id;

// Empty for one without a letter or digit, which tells no book from another.
std::string key_of(const model::Identifier& identifier) {
  const std::string value = identifier_key(identifier.value);
  if (value.empty()) return {};
  return value + ':' + std::to_string(identifier.scheme.kind) + identifier.scheme.name;
}

std::string authors_key(const std::vector<std::string>& names) {
  return core::sync::normalise_author(core::joined(names, " "));
}

// Every edit and everything from the service moves one of the first four on; hiding a book, the last.
std::string library_state(const service::Account& account) {
  const cache::Cache& cache = *account.cache;
  return core::joined({std::to_string(account.generation), cache.get_meta(cache::meta::newest_stamp).value_or(""),
                       cache.cursor().value_or(""), std::to_string(cache.pending_summary().queued),
                       std::to_string(cache.count_books())});
}

}  // namespace

std::string identifier_key(std::string_view value) {
  std::string key;
  for (const char c : value)
    if (core::is_letter(c) || core::is_digit(c)) key += core::lower_letter(c);
  return key;
}

MatchIndex::MatchIndex(std::span<const model::BookSummary> library) {
  for (Books* books : {&by_identifier_, &by_title_, &by_title_and_authors_}) books->reserve(library.size());
  protections_.reserve(library.size());
  for (const model::BookSummary& book : library) {
    const auto add = [&](Books& books, std::string key) {
      if (key.empty()) return;
      Id& only = books.try_emplace(std::move(key), book.id).first->second;
      if (only != book.id) only = {};
    };
    protections_.emplace(book.id, book.protection);
    for (const model::Identifier& identifier : book.metadata.identifiers) add(by_identifier_, key_of(identifier));
    const std::string title = core::sync::normalise_title(book.metadata.title);
    add(by_title_, title);
    add(by_title_and_authors_, title + '/' + authors_key(model::author_names(book.metadata)));
  }
}

std::optional<Id> MatchIndex::match_library_book(std::span<const model::Identifier> identifiers, std::string_view title,
                                                 const std::vector<std::string>& authors) const {
  std::optional<Id> shared;
  for (const model::Identifier& identifier : identifiers) {
    const auto found = by_identifier_.find(key_of(identifier));
    if (found != by_identifier_.end()) shared = shared.value_or(found->second) == found->second ? found->second : Id();
  }
  if (shared && *shared) return shared;

  const std::string name = core::sync::normalise_title(title), by = authors_key(authors);
  if (name.empty()) return {};
  const Books& books = by.empty() ? by_title_ : by_title_and_authors_;
  const auto found = books.find(by.empty() ? name : name + '/' + by);
  return found != books.end() && found->second ? std::optional(found->second) : std::nullopt;
}

std::optional<Id> MatchIndex::match_library_book(const model::BookMetadata& book) const {
  return match_library_book(book.identifiers, book.title, model::author_names(book));
}

std::optional<std::string> MatchIndex::protection(const Id& book) const {
  const auto found = protections_.find(book);
  return found == protections_.end() ? std::nullopt : found->second;
}

std::shared_ptr<const MatchIndex> KeptMatchIndex::of(const service::Account& account, const core::Stop& stop) {
  const auto alone = one_at_a_time_.enter(stop);
  std::string state = library_state(account);  // before the list, so that a change between the two is seen next time
  if (state != state_) {
    index_ = std::make_shared<const MatchIndex>(account.cache->list_books());
    state_ = std::move(state);
  }
  return index_;
}

}  // namespace features
