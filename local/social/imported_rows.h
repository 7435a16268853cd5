#pragma once
#include <map>
#include <set>
#include <utility>

#include "core/model/library/book.h"
#include "core/model/social/history_csv.h"
#include "core/model/sync/ops.h"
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
  bool has_set_status = true;  // not where the reader had set one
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
  struct Copy {  // a book of the viewer's library that is no work's yet
    Id book;
    model::BookMetadata file;
    std::optional<model::Shelf> status;
    std::optional<std::string> started_on, finished_on;
  };

  void match(HistoryRow& row) const;
  bool post(HistoryRow& row, model::Audience audience);
  void put_on_shelves(HistoryRow& row, bool only_new) const;
  void take_off_shelves(const HistoryRow& row) const;
  void add_earlier_reads(HistoryRow& row);
  void tell_library(const Id& work, const char* field, json::Value value) const;
  std::vector<Post> own_posts(const Id& work) const;  // the newest first

  Community community_;
  std::map<Id, std::optional<model::Shelf>> library_;  // the reading status of works, as the viewer's computers have it
  std::set<Id> dated_;                                 // works of which a day is known on which they were read
  std::set<Id> counted_;                               // works of which each read is there by itself
  std::map<Id, model::EntityState> books_;             // that are linked with these works
  std::map<Id, std::string> notes_;                    // and their private notes
  std::set<std::pair<Id, std::string>> shelved_;       // where they stand, or once stood
  std::set<Id> on_own_shelves_;                        // those that stand on such a shelf now
  std::multimap<std::string, Copy> copies_;            // by their match_key
};

}  // namespace local::social
