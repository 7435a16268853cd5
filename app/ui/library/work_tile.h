#pragma once
// A work in lists of the catalog, and the small things that the pages of authors and series share.

#include "app/ui/design/covers.h"
#include "app/ui/library/navigation.h"
#include "core/model/catalog/series.h"

namespace app {

struct ListedWork {
  core::Id work;
  std::optional<core::Id> copy;  // in the library
  std::string title;
  std::optional<std::string> author;
  std::optional<model::Shelf> shelf;

  std::optional<std::string> status() const;  // "Reading"; without a shelf "In your library", or nothing
  BookCover cover(double width) const;
  View markedCover(double width, bool lifted = false) const;  // with a check mark when there is a copy
  Action opener(Navigation&) const;                           // of the copy, else of the work
  View button(Navigation&, const View& label, const std::string& spoken) const;
};
ListedWork listedWork(const model::SeriesEntry&);

// A cover with some lines below it.
struct WorkTile {
  Navigation& navigation;
  ListedWork work;
  double width = 120;
  View above{}, below{};  // the title
  std::string spoken;
  bool isMain = true, awaitsDetails = false;
  State<bool> hovering{false};
  View body() const;
};

// Those that are there, joined; nothing when none is.
std::optional<std::string> lineOf(std::initializer_list<std::optional<std::string>>, std::string_view between = " · ");
std::string starsText(float stars);                                 // "4.3"
std::optional<std::string> ratingText(std::optional<float> stars);  // "★ 4.3"

// Each is nothing without its text.
View DetailText(const std::optional<std::string>&);
View StatusText(const std::optional<std::string>&);
View ReadProgress(float part, const std::optional<std::string>& line);

View Kicker(const std::string&);  // above a title
View TitleText(const std::string&);
View ChevronLink(const std::string& text, Action);
View ChevronCard(Views content, double gap);
// In place of a list that is not there: that it is looked for, or why it did not come.
View LoadingLine(bool isLoading, const std::string& text, const std::optional<core::CoreError>& failed, Action load);

}  // namespace app
