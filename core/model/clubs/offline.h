#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <vector>

#include "core/model/refs.h"

namespace model {

struct ClubQuoteDraft {
  std::string text;
  std::optional<std::string> location_label;
};
JSON_DECLARE(ClubQuoteDraft);

struct ClubPostInput {
  std::string body;
  std::optional<Id> parent_id;
  std::optional<ClubQuoteDraft> quote;
};
JSON_DECLARE(ClubPostInput);

struct QueuedPost {
  std::string key;
  Id club_id, thread_id;
  ClubPostInput input;
  ProfileSummary author;
  std::uint64_t queued_ms = 0;
  std::uint32_t attempts = 0;
  std::optional<std::string> last_error;
  std::optional<std::string> refusal;  // what the reader is told; such a post is not sent again by itself
};
JSON_DECLARE(QueuedPost);

struct ClubDraft {
  Id club_id, thread_id;
  std::string body;
  std::optional<Id> parent_id;
  std::optional<ClubQuoteDraft> quote;
  std::string key;
  std::uint64_t updated_ms = 0;
};
JSON_DECLARE(ClubDraft);

// The files: what waits to be sent, in its order; one draft a thread; how far a club's book was marked read.
using ClubQueue = std::vector<QueuedPost>;
using ClubDrafts = std::map<Id, ClubDraft>;
using ClubMarks = std::map<Id, std::uint64_t>;

}  // namespace model
