/*
 * Defines the JSON form of profiles, relationships, people search results and suggestions. It
 * lists by hand the members that each record carries, so a change to a struct has to be repeated
 * here.
 */
#include "core/model/social/people.h"

#include "core/json/codec.h"

namespace model {

// The names given for SuggestionReason follow the order of its variant's alternatives:
// "followed_by" goes with FollowedBy, "new_reader" with NewReader. A new reason has to take the
// same place in both lists, or a kind would stand beside the wrong type.
JSON_RECORD(RelationshipView, F(is_self), F(following), F(followed_by), F(muted))
JSON_RECORD(FollowResult, F(status))
JSON_RECORD(MutualFollowers, F(sample), F(total))
JSON_RECORD(PersonResult, F(handle), F(display_name), F(account_visibility), F(relationship), F(mutuals))
JSON_RECORD(FollowedBy, F(sample), F(total))
JSON_RECORD(SharedWork, F(work), F(shelf))
JSON_EMPTY(PopularReader)
JSON_EMPTY(NewReader)
JSON_UNION(SuggestionReason, "kind", "followed_by", "shared_work", "popular", "new_reader")
JSON_RECORD(SuggestedPerson, F(person), F(reason), F(explanation))
JSON_RECORD(Profile, F(handle), F(display_name), F(bio), F(account_visibility), F(follower_count), F(following_count),
            F(relationship))
JSON_RECORD(MyProfile, F(handle), F(display_name), F(bio), F(account_visibility), F(default_audience),
            F(discoverable, dflt), F(created_at), F(updated_at))
JSON_RECORD(PutProfile, F(handle), F(display_name), F(bio), F(account_visibility), F(default_audience), F(discoverable))
JSON_RECORD(Page<ProfileSummary>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<PersonResult>, F(items, tolerant), F(next_cursor))
JSON_RECORD(Page<SuggestedPerson>, F(items, tolerant), F(next_cursor))

}  // namespace model
