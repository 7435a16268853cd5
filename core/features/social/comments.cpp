/*
 * Checks ids and text on this computer, then sends one request per action. Only switching comments
 * on or off takes two, since the edit has to name the version that it changes.
 */
#include "core/features/social/comments.h"

#include "core/api_client/addresses.h"
#include "core/api_client/reviews.h"
#include "core/features/invalid.h"
#include "core/model/social/content.h"

namespace features {

using core::Id;

static std::string below(const Id& review, const char* suffix) {
  return api_client::review(valid("review_id", review)).address + suffix;
}

model::Page<model::Comment> review_comments(const Asking& service, const Id& review,
                                            const std::optional<std::string>& cursor) {
  return service.get<model::Page<model::Comment>>(api_client::page_address(below(review, "/comments"), cursor, {}));
}

model::Comment post_comment(const Asking& service, const Id& review, const std::string& body,
                            const std::optional<Id>& parent, const std::optional<std::string>& key) {
  const std::string address = below(review, "/comments");
  const model::CreateComment comment{valid("body", model::validate_comment(body)).body, parent};
  if (parent) valid("parent_id", *parent);
  try {
    // The key lets the service tell a repeated post from a second comment. A caller who tries
    // again must pass the key of the first try, since without one a new key is made.
    return service.ask<model::Comment>({.method = "POST",
                                        .address = address,
                                        .body = api_client::json_body(comment),
                                        .idempotency_key = key.value_or(service.new_key("comment-" + review.text()))});
  } catch (const core::Failure& failure) {
    // Being forbidden is read as comments being off; other failures pass unchanged.
    if (failure.error().category != core::ErrorCategory::forbidden) throw;
    throw core::Failure(core::ErrorCategory::forbidden, "Comments are turned off for this review.");
  }
}

void delete_comment(const Asking& service, const Id& comment) {
  service.send({.method = "DELETE", .address = "/v1/social/comments/" + valid("comment_id", comment).text()});
}

// PUT and DELETE can be repeated to the same effect, so no key is sent.
void set_liked(const Asking& service, const Id& review, bool liked) {
  service.send({.method = liked ? "PUT" : "DELETE", .address = below(review, "/like")});
}

model::Review set_comments_enabled(const Asking& service, const Id& review, bool enabled) {
  // Asked through service_for, as that gives the etag along with the review. Without an etag from
  // the service, one is worked out from the review itself. Should the review change before the
  // edit arrives, the edit can be refused as a conflict.
  const auto now = service.context.service_for(*service.account)
                       .ask(service.errors, api_client::review(valid("review_id", review)), service.stop);
  return service.ask(
      api_client::edit_review(review, now.etag.value_or(model::etag(now.value)), {.comments_enabled = enabled}));
}

}  // namespace features
