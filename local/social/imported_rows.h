#pragma once
#include <map>

#include "core/model/social/history_csv.h"
#include "local/social/community.h"

// What one row of a reading history does to the viewer's shelves.
namespace local::social {

struct HistoryRow {
  model::ImportedRow shown;
  std::optional<std::string> isbn, review, started_on, finished_on, year;
  bool spoiler = false;
  std::optional<std::string> refusal;  // the parser's
};
JSON_DECLARE(HistoryRow);
HistoryRow history_row(const model::ImportRow& row, std::uint64_t now_ms);

class Shelving {
 public:
  explicit Shelving(const Community& community);

  void land(HistoryRow& row, model::Audience audience, const Id& chosen_work = {});  // gives it its outcome
  bool take_back(const HistoryRow& row);  // false: the reader has changed the book since, and all of it stays
  void set_audience(const HistoryRow& row, model::Audience audience) const;

 private:
  void match(HistoryRow& row) const;
  void post(const HistoryRow& row, model::Audience audience);
  void tell_library(const Id& work, const char* field, json::Value value) const;
  std::vector<Post> own_posts(const Id& work) const;

  Community community_;
  std::map<Id, std::string> library_;  // the reading status of works, as the viewer's computers have it
};

}  // namespace local::social
