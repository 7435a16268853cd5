#pragma once
#include <string>
#include <vector>

namespace gallery {

// A made-up library.
struct Book {
  std::string id, title, author;
  int year = 0;
  int percent = -1;  // read; -1: not begun
  bool pending = false, locked = false;
  bool operator==(const Book&) const = default;
};
const std::vector<Book>& books();  // 5,000

}  // namespace gallery
