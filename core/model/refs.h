/*
 * Small types that several models share: enums for visibility and state, and short references to
 * people, works, clubs and editions. Each is declared for JSON here, and its words or fields are
 * listed in refs.cpp, so a change to one needs the other.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/ids.h"
#include "core/json/record.h"

namespace model {

using core::Id;

// The underscores are there because private and public are keywords. The labels are picked by
// these values.
enum class Audience { private_, followers, public_ };
JSON_DECLARE(Audience);
std::string_view audience_label(Audience audience);  // "Only me"

// Public comes first here but last in Audience, so the numbers of the two don't match.
enum class AccountVisibility { public_, private_ };
JSON_DECLARE(AccountVisibility);

enum class AccountState { active, suspended, pending_deletion };
JSON_DECLARE(AccountState);

enum class ModerationState { visible, hidden };
JSON_DECLARE(ModerationState);

enum class FollowStatus { none, pending, accepted };
JSON_DECLARE(FollowStatus);

// reading_title has its titles in this order too.
enum class Shelf { want_to_read, reading, read, abandoned };
JSON_DECLARE(Shelf);

struct ProfileSummary {
  std::string handle, display_name;
};
JSON_DECLARE(ProfileSummary);

struct WorkRef {
  Id id;
  std::string title;
};
JSON_DECLARE(WorkRef);

struct ClubRef {
  Id id;
  std::string name;
  std::optional<std::string> emoji;
};
JSON_DECLARE(ClubRef);

struct CatalogCover {
  Id id;
  std::string url;
  std::optional<std::uint32_t> width, height;
  std::string provider;
};
JSON_DECLARE(CatalogCover);

struct EditionRef {
  Id id;
  std::string title;
  std::optional<CatalogCover> cover;
};
JSON_DECLARE(EditionRef);

}  // namespace model
