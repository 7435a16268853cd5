/*
 * Plain data about people: profiles, how the reader stands to them, search results and
 * suggestions. Profile and PersonResult share RelationshipView, and SuggestedPerson adds to a
 * PersonResult the reason why it is suggested. Each type is declared for JSON after its
 * definition.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "core/model/page.h"
#include "core/model/refs.h"

namespace model {

struct RelationshipView {
  bool is_self = false;
  FollowStatus following{};
  bool followed_by = false, muted = false;
};
JSON_DECLARE(RelationshipView);

struct FollowResult {
  FollowStatus status{};
};
JSON_DECLARE(FollowResult);

struct MutualFollowers {
  std::vector<ProfileSummary> sample;
  // A number of its own: do not take the size of sample for it.
  std::uint64_t total = 0;
};
JSON_DECLARE(MutualFollowers);

struct PersonResult {
  std::string handle, display_name;
  AccountVisibility account_visibility{};
  RelationshipView relationship;
  MutualFollowers mutuals;
};
JSON_DECLARE(PersonResult);

struct FollowedBy {
  std::vector<ProfileSummary> sample;
  std::uint64_t total = 0;
};
JSON_DECLARE(FollowedBy);

struct SharedWork {
  WorkRef work;
  Shelf shelf{};
};
JSON_DECLARE(SharedWork);

// Empty, but a type of its own, so that the variant below can tell this reason from NewReader
// without any data.
struct PopularReader {};
JSON_DECLARE(PopularReader);
struct NewReader {};
JSON_DECLARE(NewReader);
// A new one holds the first alternative, a FollowedBy with an empty sample. Changing the order
// changes that default and has to be matched in the list of names in people.cpp.
struct SuggestionReason : std::variant<FollowedBy, SharedWork, PopularReader, NewReader> {
  using variant::variant;
};
JSON_DECLARE(SuggestionReason);

struct SuggestedPerson {
  PersonResult person;
  SuggestionReason reason;
  std::string explanation;
};
JSON_DECLARE(SuggestedPerson);

struct Profile {
  std::string handle, display_name, bio;
  AccountVisibility account_visibility{};
  std::uint64_t follower_count = 0, following_count = 0;
  RelationshipView relationship;
};
JSON_DECLARE(Profile);

struct MyProfile {
  std::string handle, display_name, bio;
  AccountVisibility account_visibility{};
  Audience default_audience{};
  bool discoverable = true;
  std::string created_at, updated_at;
};
JSON_DECLARE(MyProfile);

// Only the two names are plain members. The others are optional, so an empty bio or a false
// discoverable can be told from one that was not given.
struct PutProfile {
  std::string handle, display_name;
  std::optional<std::string> bio;
  std::optional<AccountVisibility> account_visibility;
  std::optional<Audience> default_audience;
  std::optional<bool> discoverable;
};
JSON_DECLARE(PutProfile);

JSON_DECLARE(Page<ProfileSummary>);
JSON_DECLARE(Page<PersonResult>);
JSON_DECLARE(Page<SuggestedPerson>);

}  // namespace model
