#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/refs.h"

namespace model {

// A shelf that the reader made. Its name identifies it, in exact case. (CustomShelf is another reader's.)
struct MyShelf {
  std::optional<Id> id;  // absent while only books name the shelf
  std::string name;
  Audience audience = Audience::private_;
  std::string description;
  std::optional<double> position;
  std::uint32_t count = 0;  // of works
  bool operator==(const MyShelf&) const = default;
};

// A work on a shelf that has no copy in the library.
struct MyShelfWork {
  Id work_id;
  std::string title;
  std::vector<std::string> authors;
  std::optional<Shelf> status;       // of reading
  std::vector<std::string> shelves;  // all that hold it
  bool operator==(const MyShelfWork&) const = default;
};

// What is to change; an absent setting stays.
struct ShelfSettings {
  std::optional<std::string> name;
  std::optional<Audience> audience;
  std::optional<std::string> description;
  std::optional<double> position;
  bool clear_position = false;
};

}  // namespace model
