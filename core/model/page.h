#pragma once
#include <optional>
#include <string>
#include <vector>

#include "core/json/record.h"

namespace json {
class Reader;
class Writer;
}  // namespace json

namespace model {

// What the service is given to go on with a list; empty at the list's end. An empty text from the service is an end
// too: sent back, it would bring the first page again.
struct Cursor : std::optional<std::string> {
  using optional::optional;
};
bool operator==(const Cursor& a, const Cursor& b);
bool json_read(json::Reader&, Cursor&);
void json_write(json::Writer&, const Cursor&);

// A part of a list that the service gives out piece by piece. Rows that can't be read are left out. The instances are
// declared beside their items.
template <class T>
struct Page {
  std::vector<T> items;
  Cursor next_cursor;
};

}  // namespace model
