/*
 * Tells the JSON codec which members of queued posts, drafts and their quotes are fields, and
 * which of them are treated specially when absent.
 */
#include "core/model/clubs/offline.h"

#include "core/json/codec.h"

namespace model {

JSON_DOCUMENT(ClubQuoteDraft, F(text), F(location_label))
JSON_DOCUMENT(ClubPostInput, F(body), F(parent_id), F(quote))
JSON_DOCUMENT(QueuedPost, F(key), F(club_id), F(thread_id), F(input), F(author), F(queued_ms), F(attempts, dflt),
              F(last_error, dflt), F(refusal, omit))
JSON_DOCUMENT(ClubDraft, F(club_id), F(thread_id), F(body), F(parent_id), F(quote), F(key), F(updated_ms))

}  // namespace model
