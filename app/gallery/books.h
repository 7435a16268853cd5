/*
 * Declares the book record and the one read-only list that the gallery's pages share.
 */
#pragma once
#include <string>
#include <vector>

namespace gallery {

// A made-up library.
struct Book {
  std::string id, title, author;
  int year = 0;
  bool locked = false;
  bool operator==(const Book&) const = default;
};
const std::vector<Book>& books();  // 500

}  // namespace gallery
