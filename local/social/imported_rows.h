#pragma once
#include <map>

#include "core/model/social/history_csv.h"
#include "local/social/community.h"

// What one row of a reading history does to the viewer's shelves.
namespace local::social {

struct Filed {
  std::string shelf;
  Id add;  // the operation
};
JSON_DECLARE(Filed);

struct EarlierRead {
  std::optional<std::string> started_on, finished_on;
  std::optional<Id> session;  // what it became
};
JSON_DECLARE(EarlierRead);

struct HistoryRow {
  model::ImportedRow shown;
  std::optional<std::string> isbn, review, started_on, finished_on, year, note;
  bool spoiler = false;
  std::optional<std::string> refusal;  // the parser's
  bool has_left_note = false;
  std::vector<Filed> filed;
  std::vector<EarlierRead> earlier;  // than that of the days above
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
  void post(HistoryRow& row, model::Audience audience);
  void put_on_shelves(HistoryRow& row) const;
  void take_off_shelves(const HistoryRow& row) const;
  void add_earlier_reads(HistoryRow& row) const;
  void tell_library(const Id& work, const char* field, json::Value value) const;
  std::vector<Post> own_posts(const Id& work) const;

  Community community_;
  std::map<Id, std::string> library_;  // the reading status of works, as the viewer's computers have it
  std::map<Id, std::string> notes_;    // and their private notes
};

}  // namespace local::social
