/*
 * Builds the sheet on which a book gets its reading status, goes on or off custom shelves and is
 * added to lists. PhoneShelfSheet hands itself to ShelfForm, which adds the state of a new shelf's
 * name to it. A press on a status, shelf or list row acts at once, while a typed name waits for
 * Enter, Add or Done. As long as such a name stands, the other buttons leave the sheet open.
 */
#include <algorithm>

#include "app/ui/design/looks.h"
#include "app/ui/library/window_toasts.h"
#include "app/ui/reading/views.h"
#include "app/ui/social/lists.h"
#include "app/ui/social/lists_model.h"
#include "app/ui/social/paging.h"
#include "core/base/text.h"

namespace app {
namespace {

View section(const std::string& title, const View& rows) {
  const View header =
      Text(core::upper(title)).font(Caption, Weight::medium).tracking(0.8).color(QvlColor::inkSecondary);
  return VStack({.gap = 0, .align = Leading}, {header.heading().padding(Bottom, 8), rows});
}

// One row for statuses and shelves alike: mark is the icon of a chosen row, and any other shows an
// empty circle.
View choice(const View& name, bool on, const char* mark, Action press) {
  const View row = HStack(
      {name.font(Body).color(QvlColor::ink), Spacer(),
       Icon(on ? mark : "circle", IconSize::large).color(on ? QvlColor::accent : QvlColor::inkTertiary).silent()});
  return Button(row.limit({.min_h = 44}), std::move(press)).buttonLook(PlainButton).selected(on).with(qvlRule());
}

View newRow(const std::string& title, Action press) {
  return Button(Label(title, "plus").color(QvlColor::accent).limit({.min_h = 44}), std::move(press))
      .buttonLook(PlainButton);
}

struct ListRows {
  State<std::shared_ptr<AddToListModel>> lists;  // the first stays

  // Adding goes one way here: a list that has the work is marked and disabled, while a shelf row
  // can be pressed again to take the book off.
  View row(const model::BookList& list) const {
    const bool isAdded = lists->isAdded(list.id);
    const View mark = Icon(isAdded ? "checkmark.circle.fill" : "plus.circle", IconSize::large).color(QvlColor::accent);
    const View label = HStack({BookListRow(list).fillWidth(Leading), mark.silent()});
    return Button(label.padding(Vertical, 6).limit({.min_h = 44}), [this, id = list.id] { lists->add(id); })
        .buttonLook(isAdded ? LegibleButton : PlainButton)
        .value(isAdded ? "Added" : "Add")
        .disabled(isAdded)
        .with(qvlRule())
        .id(list.id.text());
  }

  View body() const {
    ListsModel& mine = lists->mine;
    return section("Add to a list",
                   Group({ForEach(mine.lists(), [this](const auto& list) { return row(list); }),
                          PagingFooter(mine.pages), newRow("New List…", [this] { lists->newList(); })}))
        .task(*mine.all.changes, [this] { lists->mine.pages.refresh(); });
  }
};

// Lists hold works, so a book without one gets no section, nor does an account without a handle.
// The id is that of the work, so the state kept in ListRows belongs to this work alone.
View listRows(LibraryModel& library, const PageSubject& subject) {
  if (!subject.work || !library.clients.social || !library.clients.community) return {};
  return If(library.get<SocialModel>().myHandle(), [&](const std::string& handle) {
    const model::WorkRef work{*subject.work, subject.title};
    return View(ListRows{std::make_shared<AddToListModel>(library.get<Lists>(), work, handle)}).id(work.id.text());
  });
}

// The name of a new shelf belongs to the whole sheet, so that none of its buttons closes it past that name.
struct ShelfForm {
  PhoneShelfSheet sheet;
  CustomShelvesModel& shelves;
  // Shared because the model looks at it through typedName, which doesn't own it: once the form
  // and a running create have let go, there is no name left to ask about.
  State<std::shared_ptr<Prop<std::string>>> newName{std::make_shared<Prop<std::string>>()};
  State<std::optional<std::string>> issue{};
  State<bool> adding{false}, saving{false};
  // Counts failed attempts. The field's focus hangs on 1 + refusals, so it is 1 when the field
  // appears and 2 after the first failure, and each new value asks for the focus again.
  State<int> refusals{0};

  bool hasName() const { return !core::trim(newName->get()).empty(); }

  // Runs created only if the shelf was made and the name is still the one that was sent. The
  // answer works through bindings and the shared name, so it doesn't need this view.
  void create(const Action& created = {}) const {
    if (!hasName() || saving) return;
    saving = true;
    shelves.createAndAdd(
        newName->get(), sheet.subject,
        [created, sent = newName->get(), name = *newName, issue = issue.bind(), adding = adding.bind(),
         saving = saving.bind(), refusals = refusals.bind()](const std::optional<std::string>& problem) {
          saving.set(false);
          issue.set(problem);
          if (problem) return refusals.set(refusals.get() + 1);
          // Typed on meanwhile: if “Sci” was sent and the field now says “Sci-Fi”, the shelf “Sci”
          // exists, but the field keeps its text and the sheet stays open.
          if (name->get() != sent) return;
          name->set(""), adding.set(false);
          if (created) created();
        });
  }

  View newShelf() const {
    // From the first press on, the model knows of the name and can ask about it before it is lost.
    if (!adding) return newRow("New Shelf…", [this] { adding = true, shelves.typedName = *newName; });
    const Action add = [this] { create(); };
    const View field = Field(newName->bind(), {.hint = "Shelf name", .submit = add}).label("Shelf name");
    return Group({HStack({field.focusWhen(1 + *refusals), Button("Add", add).disabled(!hasName() || saving)})
                      .limit({.min_h = 44}),
                  If(*issue, IssueLabel)});
  }

  View shelfRows() const {
    const std::vector<std::string> member = shelves.shelvesOf(sheet.subject);
    const CustomShelvesModel::Shelves all = shelves.customShelves();
    // With no shelf to show and no way to make one, the heading goes too.
    if (all.empty() && !shelves.canEditShelves()) return {};
    const View rows = ForEach(all, [&](const model::MyShelf& shelf) {
      const bool on = std::ranges::count(member, shelf.name) > 0;
      return choice(CustomShelfRow(shelf), on, "checkmark.circle.fill",
                    [this, name = shelf.name, on] { shelves.set(name, sheet.subject, !on); })
          .id(shelf.name);
    });
    return section("Your shelves", Group({rows, If(shelves.canEditShelves(), [&] { return newShelf(); })}));
  }

  View body() const {
    const Action close = dismiss;
    // Closing now would lose a typed name, so a status or the progress button then does its work
    // without closing.
    const Action leave = hasName() ? Action([] {}) : close;
    const View statuses = ForEach(sheet.options, [&](PhoneShelfSheet::Status option) {
      return choice(std::string(model::reading_title(option)), option == sheet.current, "largecircle.fill.circle",
                    [select = sheet.select, option, leave] { select(option), leave(); });
    });
    const View progress = If(sheet.updateProgress, [&] {
      return Button(Label("Update Progress…", "chart.line.uptrend.xyaxis"),
                    [leave, update = sheet.updateProgress] { leave(), update(); })
          .with(qvlPill());
    });
    const View form =
        VStack({.gap = 24, .align = Leading}, {section("Reading status of “" + sheet.subject.title + "”", statuses),
                                               progress, shelfRows(), listRows(sheet.library, sheet.subject)});
    // With a name typed, Done makes the shelf first and closes on success; after a failure the
    // sheet stays with the issue under the field.
    const View done = Button("Done", [this, close] { hasName() ? create(close) : close(); });
    return ReadingSheet("Shelve", {Scroll(form)}, {Spacer(), done.buttonLook(ProminentButton).disabled(saving)})
        .guardInput(hasName())
        .pinned(Bottom, SheetToasts{sheet.library});
  }
};

}  // namespace

View PhoneShelfSheet::body() const { return ShelfForm{*this, library.get<CustomShelvesModel>()}; }

}  // namespace app
