/*
 * Each edit here ends at once in an internal Failure saying that it isn't available in this build,
 * before the account is read or changed.
 */
#include "core/features/book_edit.h"

namespace features {
namespace {
// Being noreturn, it lets the functions below that promise a value end without a return statement.
[[noreturn]] void missing() { throw core::Failure(core::ErrorCategory::internal, "Not available in this build."); }
}  // namespace

model::BookSummary update_metadata(service::Account&, const core::Id&, const model::MetadataInput&) { missing(); }
model::BookSummary replace_tags(service::Account&, const core::Id&, std::span<const std::string>) { missing(); }
model::BookSummary set_genre_hidden(service::Account&, const core::Id&, std::string_view, bool) { missing(); }
void set_tag(service::Account&, std::span<const core::Id>, std::string_view, bool) { missing(); }
void set_collection(service::Account&, std::span<const core::Id>, std::string_view, bool) { missing(); }
std::uint32_t delete_books(service::Account&, std::span<const core::Id>) { missing(); }

}  // namespace features
