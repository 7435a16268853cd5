/*
 * Lists the fields of a highlight that its JSON document holds, from its ids to its deletion mark.
 */
#include "core/model/highlight.h"

#include "core/json/codec.h"

namespace model {

JSON_DOCUMENT(Highlight, F(id), F(book_id), F(source), F(source_key), F(source_title), F(source_authors), F(kind),
              F(text), F(note), F(location), F(colour), F(highlighted_at), F(favourite), F(tags), F(review),
              F(hidden_at_source), F(deleted))

}  // namespace model
