/*
 * Ties the shared enums to their stored words and the small records to their field names.
 */
#include "core/model/refs.h"

#include "core/json/codec.h"

namespace model {

// The words stand in the order of the enum's values in refs.h; a new value needs its word at the
// same place.
JSON_ENUM(Audience, "private", "followers", "public")
std::string_view audience_label(Audience audience) {
  // Indexed by the enum's value: public_ is 2 and gives "Everyone".
  constexpr std::string_view labels[] = {"Only me", "Followers", "Everyone"};
  return labels[static_cast<int>(audience)];
}

JSON_ENUM(AccountVisibility, "public", "private")
JSON_ENUM(AccountState, "active", "suspended", "pending_deletion")
JSON_ENUM(ModerationState, "visible", "hidden")
JSON_ENUM(FollowStatus, "none", "pending", "accepted")
JSON_ENUM(Shelf, "want_to_read", "reading", "read", "abandoned")
JSON_RECORD(ProfileSummary, F(handle), F(display_name))
JSON_RECORD(WorkRef, F(id), F(title))
JSON_RECORD(ClubRef, F(id), F(name), F(emoji))
JSON_RECORD(CatalogCover, F(id), F(url), F(width), F(height), F(provider))
JSON_RECORD(EditionRef, F(id), F(title), F(cover))

}  // namespace model
