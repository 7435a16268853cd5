#pragma once
// What the lists of the phone layout are made of.

#include "app/ui/design/tokens.h"

namespace app {

double phoneIconWidth();  // of the column in which the rows' icons stand
View PhoneRowIcon(const std::string& symbol);
View LibraryChevron();

// Leads to another screen. `detail` stands at its end: a count, as a rule.
struct PhoneRow {
  View icon{};
  std::string title;
  View label{};  // in place of the title, which is still its spoken name
  std::string detail{};
  Color detailColor = QvlColor::inkSecondary;
  Action open;
  View body() const;
};

// Of a list that reaches to both edges of the screen, so that it can be swiped.
View listRow(const View& content, Action open);

View PhoneSearchField(Binding<std::string> text, const std::string& hint);  // below the title

}  // namespace app
