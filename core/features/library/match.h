#pragma once
#include <cstdint>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <unordered_map>
#include <utility>
#include <vector>

#include "core/base/gate.h"
#include "core/model/library/book.h"
#include "core/service/account.h"

// Which book of the library a book from elsewhere is a copy of.
namespace features {

std::string identifier_key(std::string_view value);  // "978-0-14" and "978014" are one

// Without a title that names no book: each series has a "Volume 1", and many a comic says no more about itself.
model::BookMetadata telling(model::BookMetadata book);

// Answers in the time of a look-up, however large the library is.
//
// Two are one book when they share an identifier, else when they have the same title and authors; where the asked one
// has no authors, its title decides. A subtitle or another addition may be missing on one side, but an addition never
// equals another one, no volume of a series is another volume, and no book has the ISBN of another.
class MatchIndex {
 public:
  explicit MatchIndex(std::span<const model::BookSummary> library);

  // The only book that it is by the surest sign.
  std::optional<core::Id> match_library_book(const model::BookMetadata& book) const;
  std::optional<core::Id> match_library_book(std::span<const model::Identifier> identifiers, std::string_view title,
                                             const std::vector<std::string>& authors) const;
  std::optional<core::Id> any_match(const model::BookMetadata& book) const;  // by the surest sign, one of several too
  // One of the two lacks an addition, and nothing else says that they are one: "The Road" may also be the first volume
  // before "The Road: The Second Night".
  bool is_only_alike(const core::Id& id, const model::BookMetadata& book) const;

  bool contains(const core::Id& book) const { return protections_.contains(book); }
  std::optional<std::string> protection(const core::Id& book) const;

 private:
  enum Sign { identifier, whole_title, title_without_addition };  // the surest first
  struct Traits {
    explicit Traits(const model::BookMetadata& book);
    std::vector<std::string> identifiers, isbns;
    std::string title, name;  // without additions; empty where it does not name one book alone
    std::string authors, series;
    std::optional<double> volume;
    bool has_addition = false;
  };
  template <class See>
  static void compare(const Traits& here, const Traits& asked, const See& see);  // tells of each sign
  template <class See>
  void look_up(const Traits& asked, const See& see) const;  // of each book, some more than once

  std::vector<std::pair<core::Id, Traits>> books_;
  std::vector<std::pair<std::size_t, std::uint32_t>> keys_;  // hashes of identifiers and titles, and whose they are
  std::unordered_map<core::Id, std::optional<std::string>> protections_;  // of every book
};

// The index of an account's library, kept until that changes. For workers: making it lists the library.
class KeptMatchIndex {
 public:
  enum Of { library, deleted_books };
  explicit KeptMatchIndex(Of of = library) : of_(of) {}

  std::shared_ptr<const MatchIndex> of(const service::Account& account, const core::Stop& stop);

 private:
  const Of of_;
  core::Gate one_at_a_time_;  // guards the other two
  std::string state_;
  std::shared_ptr<const MatchIndex> index_;
};

}  // namespace features
