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

// The one answer to which book of the library a file or a note is of. Only a sure one may change or remove anything, or
// give a book what was read and marked.
class Match {
 public:
  // What says so, the surest first. The last two are guesses. Stored by their numbers.
  enum Sign {
    file,        // the library has these very bytes, or Quarrendel has put them there
    identifier,  // they share one
    names,       // the same title and authors
    several,     // likewise, but the library has more than one, and this is any of them
    likeness,    // one of the two says less: it lacks a subtitle, its authors or its volume
    none
  };

  Match() = default;
  Match(Sign sign, const core::Id& book) : sign_(sign), book_(book) {}

  Sign sign() const { return sign_; }
  explicit operator bool() const { return sign_ != none; }
  std::optional<core::Id> sure() const { return sign_ <= names ? std::optional(book_) : std::nullopt; }
  std::optional<model::PossibleBook> possible() const {
    return *this && !sure() ? std::optional(model::PossibleBook{book_}) : std::nullopt;
  }
  const core::Id& any() const { return book_; }  // sure or not, for notes of it

 private:
  Sign sign_ = none;
  core::Id book_;
};

// Answers in the time of a look-up, however large the library is.
//
// Two may be one book when they share an identifier, else when they have the same title and authors, of which one of
// them may name only some; where the asked one has no authors, its title decides. A subtitle or another addition may be
// missing on one side, but an addition never equals another one, no volume of a series is another volume, "Volume 1"
// alone names none, and no book has the ISBN of another. Copies of one work count as one book.
class MatchIndex {
 public:
  explicit MatchIndex(std::span<const model::BookSummary> library);

  Match match(const model::BookMetadata& book) const;
  Match match(std::string_view title, const std::vector<std::string>& authors) const;
  Match match(const MatchIndex& other, const core::Id& book) const;  // by all that the other one knows of its book

  // What has some of the title or the authors, the likeliest first. It only says where to look: it takes many books for
  // another one, but seldom misses one that shops and catalogs name in their own ways.
  std::vector<core::Id> kin(const model::BookMetadata& book) const;

  bool contains(const core::Id& book) const { return protections_.contains(book); }
  std::optional<std::string> protection(const core::Id& book) const;

 private:
  struct Traits {
    explicit Traits(const model::BookMetadata& book);
    bool is_by_same(const Traits& other) const;
    std::vector<std::string> identifiers, isbns;
    std::string title, name;  // without additions; empty where it does not name one book alone
    std::string series, language;
    std::optional<double> volume;
    bool has_addition = false;
    std::vector<std::string> authors, words, first_words;  // of the names, the title, and it without additions; sorted
    std::optional<core::Id> work;
  };
  Match match(const Traits& asked) const;
  static bool are_volumes(const Traits& here, const Traits& asked);
  static bool are_copies(const Traits& one, const Traits& other);
  static Match::Sign compare_names(const Traits& here, const Traits& asked);

  std::vector<std::pair<core::Id, Traits>> books_;
  using Hashes = std::vector<std::pair<std::size_t, std::uint32_t>>;
  Hashes keys_, words_;  // of identifiers and titles, of words in titles and names; and whose they are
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
