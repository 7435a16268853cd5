#pragma once
#include <optional>

namespace core {

// Somebody read `seen` and made `mine` of it, while the thing became `now`: the fields that they left alone follow it.
template <class Record, class... Field>
Record merged(const Record& seen, Record mine, const Record& now, Field Record::*... fields) {
  ((mine.*fields == seen.*fields ? void(mine.*fields = now.*fields) : void()), ...);
  return mine;
}

// For a request that changes only what it names: `clean` of a field, unless it was left alone. Who saw nothing before
// has written all of it.
template <class Record, class Field>
auto if_changed(const std::optional<Record>& seen, const Record& mine, const Record& clean, Field Record::* field) {
  auto value = std::optional(clean.*field);
  if (seen && (*seen).*field == mine.*field) value.reset();
  return value;
}

}  // namespace core
