#pragma once
// What a list or a table and its rows know of each other.

#include "view/controls/parts.h"

namespace view {

struct ListContext {
  Ids selected{};            // as last evaluated
  Binding<Ids> selection{};  // unbound: rows cannot be selected
  bool many = false, grid = false;
  ListOptions options{};
  Binding<std::string> lead{}, anchor{};  // where the arrow keys stand, and where a selection with Shift began
  enum Focus : uint8_t { none, by_mouse, by_keys };
  Binding<Focus> focus{};
  std::string ringed{};  // the row that shows the focus

  struct Mouse {  // from a press to its click, during which the list may be evaluated again
    unsigned modifiers = NoModifier;
    std::string dragged{}, picked{};
    size_t last = 0;                // place of the row that was used last: it is looked for from there,
    std::string before{}, after{};  // and between these if it has gone
  };
  std::shared_ptr<Mouse> mouse{};
};
using ListOf = std::shared_ptr<const ListContext>;
extern const Environment<ListOf> nearestList;

// On each row, and on a lazy list of rows, which do not all exist.
struct RowsAttribute {
  static constexpr unsigned effect = NoEffect;
  Items rows;
};

// Gives a view all that a row does by mouse. `whole`: it is read out as one thing.
View selectableRow(const std::string& id, const View& content, bool whole, const ListOf&, Binding<bool> dropping);
// An accent where a dragged row would come to stand, for use in the body of a row.
View dropLine(const std::string& id, const ListOf&);
// Takes the focus and the keys for all rows in it.
View selectableList(const View& scroll, const ListOf&);
// Brings the row into sight on which the keys stand.
void showLead(Element& list);

}  // namespace view
