/*
 * Maps the token set and the stored session to JSON through the codec's macros.
 */
#include "core/model/account/session.h"

#include "core/json/codec.h"

namespace model {

JSON_DOCUMENT(TokenSet, F(access_token), F(refresh_token), F(id_token), F(expires_at), F(token_type, dflt))
JSON_DOCUMENT(StoredSession, F(tokens, flat), F(dpop_key, omit), F(account, omit))

}  // namespace model
