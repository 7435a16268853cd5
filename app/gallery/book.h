#pragma once
#include "app/gallery/books.h"
#include "app/ui/design/toasts.h"

namespace gallery {

using namespace app;

struct BookModel {
  Book book = books()[1];
  Prop<std::string> status{"Reading"};
  Prop<int> rating{4}, percent{42};
  Prop<bool> linked{true}, description{false};
};

// A book's page: cover, facts, actions, description and highlights.
struct BookScreen {
  std::shared_ptr<BookModel> model;
  View body() const;
};

}  // namespace gallery
