#pragma once
#include <optional>
#include <span>
#include <string>

#include "core/base/clock.h"
#include "core/interface/highlights.h"
#include "core/service/account.h"
#include "core/sync/edits.h"

// Passages and notes that the reader keeps, of books in the library and of others.
namespace features {

// Throws "That highlight isn't in your library."
model::Highlight highlight(const service::Account& account, const core::Id& id);

// Trimmed; nothing for an empty one. Throws "Note is too long."
std::optional<std::string> checked_note(const std::optional<std::string>& note);

// `made` says where it comes from (reader, manual), its checked text and note, its book, colour and place.
model::Highlight add_highlight(service::Account& account, const core::Clock& clock, const model::Highlight& made);
model::Highlight create_highlight(service::Account& account, const core::Clock& clock,
                                  const interface::NewHighlight& form);

model::Highlight set_highlight_note(service::Account& account, const core::Id& id,
                                    const std::optional<std::string>& note);
model::Highlight set_highlight_favourite(service::Account& account, const core::Id& id, bool favourite);
model::Highlight set_highlight_tags(service::Account& account, const core::Id& id, std::span<const std::string> tags);
// What was marked under the same title goes along where it has no book, and what came from an e-reader or a file also
// from the former one, to another or to none: after a slip, one choice mends them all.
model::Highlight link_highlight(service::Account& account, const core::Id& id, const std::optional<core::Id>& book);
void delete_highlight(service::Account& account, const core::Id& id);

// Once a book has come or gone: what links highlights whose book was deleted, or is only now in the library, to the
// one that is like it, if there is only one. It also looks for their passages in the texts of books, which takes a
// moment for each that is new.
core::sync::Edits lost_highlight_links(service::Account& account, const core::Stop& stop, bool reads_texts = true);

}  // namespace features
