#pragma once
#include "app/gallery/book.h"
#include "app/gallery/library.h"
#include "app/gallery/timeline.h"
#include "tests/fakes/undo_client.h"

namespace gallery {

struct Gallery;
struct Page {
  std::string section, id, title, symbol;
  std::function<View(Gallery&)> make;
};
const std::vector<Page>& pages();
struct PageView {
  const Page& page;
  Gallery& gallery;
  View body() const { return page.make(gallery); }
};

// What the window shows, and how.
struct Gallery {
  explicit Gallery(ToastCenter::After after) : toasts(&undo, std::move(after), [] { return false; }) {}

  Prop<std::string> page{"library"};
  Prop<QvlTheme> theme{QvlTheme::system};
  Prop<double> text{1}, width{0};  // width 0: as wide as the window
  Prop<bool> still{false}, sidebar{true};

  std::shared_ptr<LibraryModel> library = std::make_shared<LibraryModel>();
  std::shared_ptr<BookModel> book = std::make_shared<BookModel>();
  std::shared_ptr<TimelineModel> timeline = std::make_shared<TimelineModel>();

  fakes::FakeLibrary shelf;
  fakes::FakeUndoClient undo{shelf};
  ToastCenter toasts;
  Job job;
};

struct GalleryView {
  Gallery& gallery;
  View body() const;
};

// Pages of controls, each struct with the state of what it shows.
View Buttons();
View Choices();
View Fields();
View Values();
View Texts();
View Lists();
View Tables();
View Forms();
View Arrangements();
View Modifiers();
View Windows();
View Dropping();
View Stacks();

// The design system.
View Colours();
View Letters();
View Icons();
View Looks();
View Toasts(Gallery&);

// A page of examples, each below its name.
struct Example {
  std::string name;
  View view;
};
View examples(std::vector<Example>);

}  // namespace gallery
