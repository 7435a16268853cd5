/*
 * Ties the report types to the JSON codec.
 */
#include "core/model/social/report.h"

#include "core/json/codec.h"

namespace model {

// Only their position links these names to the enumerators in the header, so both lists must keep
// the same order and length.
JSON_ENUM(ReportTargetType, "review", "rating", "profile", "comment", "list", "quote", "club", "club_thread",
          "club_post", "activity", "shelf", "unknown")
JSON_ENUM(ReportReason, "spam", "harassment", "hate", "sexual_content", "violence", "self_harm", "spoiler",
          "impersonation", "other")
JSON_ENUM(ReportStatus, "open", "resolved")
JSON_RECORD(CreateReport, F(target_type), F(target_id), F(reason), F(note))
JSON_RECORD(Report, F(id), F(status), F(created_at))

}  // namespace model
