/*
 * Turns a stored highlight into a quote that can be shared. `preview_for` fits the text to the
 * cap, finds the book and its attribution, and gathers whatever stands in the way. The preview
 * shows these issues to the reader, while sharing builds the same preview again and refuses to
 * send if there are any.
 */
#include "core/features/social/quotes.h"

#include "core/api_client/reviews.h"
#include "core/base/graphemes.h"
#include "core/features/highlights/highlights.h"
#include "core/model/social/quote.h"

namespace features {
namespace {

model::QuotePreview preview_for(const service::Account& account, const model::Highlight& highlight,
                                const std::string& comment, std::uint32_t max_chars) {
  // 0 is turned into no value, or it would be taken for a cap and not for an unknown one.
  const std::uint32_t cap = model::clamp_quote_cap(max_chars ? std::optional(max_chars) : std::nullopt);
  const model::FittedQuote fitted = model::fit_quote(highlight.text, cap);
  model::QuotePreview preview{fitted.text, fitted.clipped,
                              static_cast<std::uint32_t>(core::grapheme_count(fitted.text)), cap};
  if (highlight.location) preview.location_label = model::quote_location_label(*highlight.location);

  // The highlight's own title and authors serve only while its book isn't in the cache. A book
  // that is there replaces both, so the two sources are never mixed.
  std::string title = highlight.source_title.value_or("");
  std::vector<std::string> authors = highlight.source_authors;
  const auto book = highlight.book_id ? account.cache->book(*highlight.book_id) : std::nullopt;
  if (book) {
    title = book->metadata.title;
    authors.clear();
    for (const model::Author& author : book->metadata.authors) authors.push_back(author.name);
    preview.work_id = book->work_id;
  }
  preview.attribution = model::quote_attribution(title, authors, preview.location_label);

  // Issues are gathered, not thrown at the first, so the reader can see them together. The book
  // adds one at most.
  auto& issues = preview.issues;
  if (const auto text = model::validate_quote_text(fitted.text, cap); !text)
    issues.push_back({"highlight", text.error()});
  if (!book)
    issues.push_back({"highlight", "Link this highlight to a book in your library first."});
  else if (!book->work_id)
    issues.push_back({"highlight", "This book isn't matched to the catalog yet, so there's no work to quote."});
  if (const auto checked = model::validate_quote_comment(comment); !checked)
    issues.push_back({"comment", checked.error()});
  return preview;
}

}  // namespace

model::QuotePreview quote_preview(const service::Account& account, const core::Id& id, const std::string& comment,
                                  std::uint32_t max_chars) {
  return preview_for(account, highlight(account, id), comment, max_chars);
}

std::uint32_t quote_max_chars(const Asking& service) {
  return service.get<model::QuotePolicy>("/v1/social/quote-policy").max_chars;
}

model::Quote share_quote(const Asking& service, const core::Id& id, std::optional<model::Audience> audience,
                         const std::optional<std::string>& typed, bool spoiler, const core::Id& attempt) {
  const model::Highlight passage = highlight(*service.account, id);
  const std::string comment = model::normalize_post(typed.value_or(""));
  // The preview is made anew with the cap the service gives now, so a quote fitted to an older cap
  // isn't sent.
  const model::QuotePreview preview = preview_for(*service.account, passage, comment, quote_max_chars(service));
  // This also keeps `*preview.work_id` below sound: a missing book or work id has left an issue,
  // and so ends here.
  if (!preview.issues.empty()) throw core::Failure(core::CoreError::invalid(preview.issues));

  const model::CreateQuote quote{preview.text, comment.empty() ? std::nullopt : std::optional(comment),
                                 preview.location_label, spoiler, audience};
  return service.ask<model::Quote>({.method = "POST",
                                    .address = api_client::work_address(*preview.work_id, "/quotes"),
                                    .body = api_client::json_body(quote),
                                    .idempotency_key = service.new_key("quote", attempt, json::encode(quote))});
}

}  // namespace features
