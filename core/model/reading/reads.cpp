/*
 * Names a read for use in a list and words a count of reads.
 */
#include "core/model/reading/reads.h"

namespace model {

std::string list_id(const WorkRead& read) {
  // A read without a session but finished on 2024-05-01 becomes "shelf:2024-05-01".
  return read.session_id ? read.session_id->text() : "shelf:" + read.finished_on.value_or("");
}

std::string read_summary(std::size_t reads) {
  switch (reads) {
    case 0: return {};
    case 1: return "Read once";
    case 2: return "Read twice";
    default: return "Read " + std::to_string(reads) + " times";
  }
}

}  // namespace model
