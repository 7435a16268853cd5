#pragma once
#include <cstddef>
#include <optional>
#include <string>
#include <vector>

#include "core/model/refs.h"

// What the reader keeps of a work for themselves. Days are "YYYY-MM-DD".
namespace model {

struct WorkRead {
  std::optional<Id> session_id;  // absent: known only from the work's status
  std::optional<std::string> started_on, finished_on;
  bool operator==(const WorkRead&) const = default;
};
std::string list_id(const WorkRead& read);

struct BookPersonal {
  std::optional<std::string> shelved_on, private_note;
  bool operator==(const BookPersonal&) const = default;
};

struct WorkReads {
  Id work_id;
  std::optional<Id> book_id;  // the library's copy
  std::vector<WorkRead> reads;
  BookPersonal personal;
  bool operator==(const WorkReads&) const = default;
};
std::string read_summary(std::size_t reads);  // "Read twice"; empty for none

}  // namespace model
