#pragma once
#include <optional>
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "core/json/value.h"
#include "core/model/reading/status.h"

namespace service {

// A change of a book's reading status, to take it back.
struct StatusChange {
  core::Id operation, event;                           // that set the status; of the reading log, if any
  json::Value status;                                  // before it, as it was stored
  std::optional<std::string> started_at, finished_at;  // before it
  std::optional<core::Id> kept_read;                   // the session that it has made of the read before
};

struct AutoChange {
  model::ReadingAutoChange shown;  // under the id of the operation
  StatusChange change;
};

// What progress in books has changed by itself since the program began, and what it asks the reader.
struct ReadingNotices {
  std::vector<AutoChange> changes;
  std::vector<model::MarkReadPrompt> prompts;  // one a book at most
  // Books whose status the reader has set since opening them: turning pages leaves it, until they come to the end.
  std::set<core::Id> chosen;

  void add(AutoChange change) {
    if (change.shown.to_status == model::Shelf::read) forget_prompt(change.shown.book_id);
    changes.push_back(std::move(change));
  }
  void ask(model::MarkReadPrompt prompt) {
    forget_prompt(prompt.book_id);
    prompts.push_back(std::move(prompt));
  }
  void forget_prompt(const core::Id& book) {
    std::erase_if(prompts, [&](const model::MarkReadPrompt& prompt) { return prompt.book_id == book; });
  }
};

}  // namespace service
