#include "core/model/social/inbox.h"

#include "core/json/codec.h"

namespace model {

JSON_OPEN_ENUM(NotificationKind, "follow", "follow_request", "like", "comment", "reply", "mention", "club_invite",
               "club_join_request", "club_pick", "club_deadline", "club_reply", "club_mention", "club_meeting",
               "book_recommendation", "import_finished", "unknown")
JSON_ENUM(ImportFormat, "auto", "goodreads", "storygraph", "generic")
JSON_OPEN_ENUM(ImportState, "matching", "done", "failed", "queued", "running", "paused", "undone", "unknown")
JSON_OPEN_ENUM(ImportPass, "parse", "isbn", "title", "lookup", "create", "retry", "unknown")
JSON_OPEN_ENUM(ImportOutcome, "added", "created", "kept_existing", "failed", "invalid", "skipped", "unknown")
JSON_OPEN_ENUM(ImportMatchedBy, "isbn", "title", "lookup", "created", "chosen", "unknown")
JSON_ENUM(ReportTargetType, "review", "rating", "profile", "comment", "list", "quote", "club", "club_thread",
          "club_post", "activity", "shelf", "unknown")
JSON_ENUM(ReportReason, "spam", "harassment", "hate", "sexual_content", "violence", "self_harm", "spoiler",
          "impersonation", "other")
JSON_ENUM(ReportStatus, "open", "resolved")
JSON_ENUM(PushPlatform, "apns", "apns_sandbox")
JSON_RECORD(Notification, F(id), F(kind), F(actor), F(review_id), F(comment_id), F(quote_id), F(activity_id), F(work),
            F(club), F(club_post_id), F(club_thread_id), F(club_meeting_id), F(recommendation_id), F(import_id),
            F(text), F(read), F(created_at))
JSON_RECORD(NotificationPage, F(items), F(unread_count), F(next_cursor))
JSON_STRICT(NotificationSettings, F(push_enabled), F(email_digest))
JSON_RECORD(MarkNotificationsRead, F(up_to))
JSON_RECORD(RegisterPushDevice, F(platform), F(token))
JSON_RECORD(PushDevice, F(id), F(platform), F(token_suffix), F(created_at))
JSON_RECORD(ImportCounts, F(added), F(created), F(kept_existing), F(failed), F(invalid), F(skipped))
JSON_RECORD(ImportSummary, F(id), F(format), F(created_at), F(state), F(rows), F(pending), F(matched), F(unmatched),
            F(invalid), F(published), F(skipped), F(lookups_used), F(lookup_budget), F(audience), F(counts), F(pass),
            F(reason), F(resume_at), F(updated_at), F(finished_at))
JSON_RECORD(Page<ImportSummary>, F(items), F(next_cursor))
JSON_RECORD(ImportedRow, F(id), F(line), F(title), F(authors), F(work), F(pending_review, dflt), F(cover_url), F(shelf),
            F(shelves, dflt), F(half_stars), F(confidence), F(matched_by), F(outcome), F(error))
JSON_RECORD(ImportedRowPage, F(items), F(next_cursor), F(resume))
JSON_RECORD(UndoneImport, F(removed), F(kept))
JSON_RECORD(PublishFailure, F(draft_id), F(message))
JSON_RECORD(PublishRateLimited, F(action), F(retry_after), F(remaining))
JSON_RECORD(PublishResult, F(published), F(failures), F(rate_limited))
JSON_RECORD(FixImportRow, F(work_id), F(skip))
JSON_RECORD(UpdateImport, F(audience))
JSON_RECORD(PublishImport, F(audience), F(draft_ids))
JSON_RECORD(HighlightImportError, F(line), F(message))
JSON_RECORD(HighlightImport, F(id), F(format), F(state), F(created_at), F(finished_at), F(rows), F(pending), F(created),
            F(updated), F(unchanged), F(invalid), F(matched), F(unmatched), F(errors, dflt))
JSON_RECORD(CreateReport, F(target_type), F(target_id), F(reason), F(note))
JSON_RECORD(Report, F(id), F(status), F(created_at))

}  // namespace model
