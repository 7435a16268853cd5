/*
 * Keeps string settings in a map that is read from one text on construction and, whenever set
 * changes something, handed back whole to a callback.
 */
#include "app/ui/design/surroundings.h"

#include <sstream>

namespace app {

// A line each: the key, a blank, the value.
Preferences::Preferences(const std::string& text, std::function<void(std::string)> keep) : keep_(std::move(keep)) {
  std::istringstream lines(text);
  // Only the first blank splits: "name two words" gives the value "two words", and a line without
  // a blank is dropped.
  for (std::string line; std::getline(lines, line);)
    if (const std::size_t end = line.find(' '); end != std::string::npos)
      values_[line.substr(0, end)] = line.substr(end + 1);
}

std::string Preferences::get(const std::string& key, const std::string& otherwise) const {
  const auto value = values_.find(key);
  return value == values_.end() ? otherwise : value->second;
}

void Preferences::set(const std::string& key, const std::string& value) {
  // A new key counts as a change even when its value is empty, so it is still stored and handed
  // on.
  const auto [place, isNew] = values_.try_emplace(key);
  if (!isNew && place->second == value) return;
  place->second = value;
  if (!keep_) return;
  std::string text;
  for (const auto& [name, kept] : values_) text += name + ' ' + kept + '\n';
  keep_(std::move(text));
}

}  // namespace app
