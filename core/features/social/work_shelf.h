#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "core/base/clock.h"
#include "core/features/asking.h"
#include "core/model/reading/status.h"
#include "core/model/social/pages.h"

namespace features {

struct SyncPass;

// What the library says of a work's reading, with or without a copy; of several copies the one whose status was set
// last. Nothing: it never said where the work stands.
std::optional<model::BookReading> work_reading(const service::Account& account, const core::Id& work);

// Where a work stands, for all who show or change it: as the library says, else as the service, whose answer is `said`.
std::optional<model::WorkShelf> where_it_stands(const service::Account& account, const core::Clock& clock,
                                                const core::Id& work, const std::optional<model::WorkShelf>& said);
model::WorkShelf work_shelf(const model::ReadingStatus& status);
template <class Works>  // of the catalog, with the service's answers
void put_where_they_stand(const service::Account& account, Works& works) {
  for (auto& work : works)
    if (const auto reading = work_reading(account, work.id)) work.viewer_shelf = reading->status;
}

// No status can be taken away at the service. One that the library no longer has is for the reader alone there, and for
// whom it was stands in the library until the work gets a status again, on whichever computer.
class FormerAudience {
 public:
  static constexpr std::string_view field = "status_audience";  // of a shelved work

  FormerAudience(cache::Cache& cache, const core::Id& work) : cache_(cache), work_(work) {}
  std::optional<model::Audience> get() const;
  void keep(std::optional<model::Audience> audience);
  void forget() { keep({}); }

 private:
  cache::Cache& cache_;
  const core::Id work_;
};

// The service has taken a status. The next sync looks whether the library still says so: it may have changed elsewhere.
void has_told_status(cache::Cache& cache, const core::Id& work);

// A change of a work's shelf or a rating went out, and the library has not heard whether it arrived.
void hear_sent_shelf(SyncPass& pass, const core::Id& work, const std::string& details);

}  // namespace features
