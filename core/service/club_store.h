#pragma once
#include <cstdint>
#include <filesystem>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "core/base/gate.h"
#include "core/base/guarded.h"
#include "core/model/clubs/club.h"
#include "core/model/clubs/offline.h"

namespace service {

// Three files of the account's folder, each read and written whole. A missing one is empty; a damaged one is set
// aside, and its sound records are kept. Whatever else goes wrong is thrown.
class ClubFiles {
 public:
  explicit ClubFiles(std::filesystem::path folder) : folder_(std::move(folder)) {}

  model::ClubQueue queue();
  model::ClubDrafts drafts();
  model::ClubMarks marks() const;
  void write(const model::ClubQueue& queue);
  void write(const model::ClubDrafts& drafts);
  void write(const model::ClubMarks& marks);

  // The queued posts that are on their way, by key. True at the first attempt, for which the reader waits.
  std::map<std::string, bool> sending;
  // The names under which a damaged queue or drafts were set aside, until the reader is told.
  std::vector<std::string> damaged;

 private:
  const std::filesystem::path folder_;
};

// What was last heard of a club.
struct ClubContext {
  model::Club club;
  std::optional<model::ClubPick> pick;
  std::optional<model::PutClubProgress> my_progress;  // as the club knows it
};

// What this computer knows of an account's clubs.
struct ClubStore {
  explicit ClubStore(const std::filesystem::path& folder) : files(folder) {}

  core::Guarded<ClubFiles> files;  // held from reading to writing, so that no change is lost
  core::Gate flush;

  struct Memory {
    std::map<core::Id, ClubContext> contexts;
    std::set<core::Id> revealed;  // threads
    std::optional<std::uint32_t> quote_cap;
  };
  core::Guarded<Memory> memory;
};

}  // namespace service
