#pragma once
#include "app/gallery/books.h"
#include "app/ui/design/toasts.h"

namespace gallery {

using namespace app;

struct LibraryModel {
  Prop<std::string> sidebar{"books"}, query{}, notes{};
  Prop<std::vector<size_t>> shown{};  // by number
  Prop<Ids> selected{};
  Prop<bool> inspector{false};

  LibraryModel();
  void search();
};

// A library of 5,000 books with sidebar, search and inspector.
struct LibraryScreen {
  std::shared_ptr<LibraryModel> model;
  View body() const;
};

struct CoverCell {
  Book book;
  bool selected = false;
  State<bool> hovering{false};
  View body() const;
  bool operator==(const CoverCell&) const = default;
};

}  // namespace gallery
