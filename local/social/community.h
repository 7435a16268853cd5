#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/social/people.h"
#include "local/answers.h"
#include "local/state.h"

// Who is there, what they have posted, and who may see it. All of the social side stands on this.
namespace local::social {

using core::Id;

// A rating, a review, a reading status or a quote. An announcement is a status as followers were told of it.
enum class Kind : std::uint8_t { rating, review, status, announcement, quote };  // stored as numbers
struct Post {
  std::int64_t number = 0;  // later ones have higher numbers; 0 until it is stored
  Id id;
  Kind kind{};
  Id reader, work;
  model::Audience audience{};
  std::string at;
  std::string record;  // as it is answered, without what depends on who asks and when
};
struct Wanted {  // what is left out may be anything
  std::optional<Kind> kind{};
  Id reader{}, work{}, id{};
};

enum class Tie : std::uint8_t { follows, asks_to_follow, mutes, blocks, dismisses };  // stored as numbers
struct Tied {
  std::int64_t number = 0;
  Id reader;
};

enum class Sight : std::uint8_t {
  nothing,  // the reader is not there for the viewer
  profile,  // blocked by the viewer: in no list, but the page remains on which that is taken back
  name,     // in lists of people too
  all
};

// The community as one reader meets it at one time. Whoever makes it holds the database.
struct Community {
  core::Database& database;
  const sample::Catalog& catalog;
  Id viewer;
  std::uint64_t now_ms;
  bool is_quiet = false;  // what it stores is no news to anybody

  static void prepare(core::Database& database);
  std::string now() const;

  // The one rule of who sees what: of `owner`, and of a thing of theirs for this audience.
  Sight sight(const Id& owner, model::Audience audience = model::Audience::public_) const;
  bool sees(const Id& owner, model::Audience audience) const { return sight(owner, audience) == Sight::all; }
  bool hears(const Id& writer) const;  // in what several readers say together: comments, and all in clubs

  std::optional<model::MyProfile> profile(const Id& reader) const;
  model::MyProfile my_profile() const;  // refuses a viewer who has none
  model::ProfileSummary summary(const Id& reader) const;
  Id owner_of(std::string_view handle) const;                // nothing: it is free
  Id reader(std::string_view handle, Sight at_least) const;  // refuses as "not found", or as private
  sample::Work work(const Id& id) const;  // of the catalog, or made by an import; refuses as "not found"

  bool is(const Id& reader, Tie tie, const Id& other) const;
  bool set(const Id& reader, Tie tie, const Id& other, bool is_tied) const;  // false: it was so
  std::vector<Tied> tied_by(const Id& reader, Tie tie) const;                // both newest first
  std::vector<Tied> tied_to(const Id& other, Tie tie) const;

  std::vector<Post> posts(const Wanted& wanted) const;  // those that the viewer sees, newest first
  std::optional<Post> post(const Wanted& wanted) const;
  std::vector<Post> counted_posts(Kind kind, const Id& work) const;  // for numbers that name nobody
  void store(const Post& post) const;                                // in place of the one with its id
  void remove(const Post& post) const;

  // Of a post here or in a club: how many, and whether one is the viewer's.
  std::pair<std::uint64_t, bool> likes(const Id& post) const;
  bool set_liked(const Id& post, bool is_liked) const;  // false: it was so
};

Refused invalid(std::string why);

template <class Record>
Record record_of(std::string_view stored) {
  Record record;
  json::Error error;
  if (!json::decode(stored, record, error)) throw core::Failure(core::ErrorCategory::internal, error.message);
  return record;
}

// What a rule has let pass.
template <class T, class Why>
T passed(std::expected<T, Why> checked) {
  if (checked) return *std::move(checked);
  if constexpr (std::is_same_v<Why, core::CoreError>)
    throw invalid(checked.error().issues.at(0).message);
  else
    throw invalid(std::string(checked.error()));
}

}  // namespace local::social
