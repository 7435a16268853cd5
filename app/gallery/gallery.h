#pragma once
#include "app/gallery/books.h"
#include "app/ui/program/app_model.h"
#include "tests/fakes/clients.h"

namespace gallery {

using namespace app;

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
  explicit Gallery(After);

  Prop<std::string> page{"library"};
  Prop<QvlTheme> theme{QvlTheme::system};
  Prop<double> text{1}, width{0};  // width 0: as wide as the window
  Prop<bool> still{false}, sidebar{true};

  // The program's own window, with all of books() in it. The main loop brings them.
  fakes::FakeClients fakes;
  core::SystemClock clock;
  FakeDesktop outside;
  FakeDecoder decoder;
  Preferences preferences;
  AppModel root;
  const std::shared_ptr<LibraryModel> library = root.library.peek();  // stays when the sample reader signs out
  const std::shared_ptr<app::Page> book;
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

// Reading.
View Years(Gallery&);
View GoalSheet(Gallery&);
View ProgressSheet(Gallery&);
View ShelfSheet(Gallery&);

// Other readers.
void addReaders(fakes::FakeSocialClient&);
View Readers(Gallery&);
void addPosts(fakes::FakeClients&);  // one for each kind of card
View Timeline(Gallery&);

// A page of examples, each below its name.
struct Example {
  std::string name;
  View view;
};
View examples(std::vector<Example>);

}  // namespace gallery
