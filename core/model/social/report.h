/*
 * Data for reporting content: one record says what is reported and why, the other holds the
 * resulting report's state.
 */
#pragma once
#include <optional>
#include <string>

#include "core/model/refs.h"

namespace model {

enum class ReportTargetType {
  review,
  rating,
  profile,
  comment,
  list,
  quote,
  club,
  club_thread,
  club_post,
  activity,
  shelf,
  unknown
};
JSON_DECLARE(ReportTargetType);

enum class ReportReason { spam, harassment, hate, sexual_content, violence, self_harm, spoiler, impersonation, other };
JSON_DECLARE(ReportReason);

enum class ReportStatus { open, resolved };
JSON_DECLARE(ReportStatus);

struct CreateReport {
  // The braces pick the first enumerator, so an unset target reads as review and an unset reason
  // as spam.
  ReportTargetType target_type{};
  std::string target_id;
  ReportReason reason{};
  std::optional<std::string> note;
};
JSON_DECLARE(CreateReport);

struct Report {
  Id id;
  ReportStatus status{};
  std::string created_at;
};
JSON_DECLARE(Report);

}  // namespace model
