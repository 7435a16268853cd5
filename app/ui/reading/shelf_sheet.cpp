#include <algorithm>

#include "app/ui/design/looks.h"
#include "app/ui/design/toast_view.h"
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

struct PhoneWorkShelvesRows {
  CustomShelvesModel& shelves;
  PageSubject subject;
  State<std::shared_ptr<Prop<std::string>>> newName{std::make_shared<Prop<std::string>>()};
  State<std::optional<std::string>> issue{};
  State<bool> adding{false}, saving{false};

  bool hasName() const { return !core::trim(newName->get()).empty(); }

  void create() const {
    if (!hasName() || saving) return;
    saving = true;
    shelves.createAndAdd(newName->get(), subject,
                         [sent = newName->get(), name = *newName, issue = issue.bind(), adding = adding.bind(),
                          saving = saving.bind()](const std::optional<std::string>& problem) {
                           saving.set(false);
                           issue.set(problem);
                           if (!problem && name->get() == sent) name->set(""), adding.set(false);
                         });
  }

  View newShelf() const {
    if (!adding) return newRow("New Shelf…", [this] { adding = true, shelves.typedName = *newName; });
    const Action add = [this] { create(); };
    return Group(
        {HStack({Field(newName->bind(), {.hint = "Shelf name", .submit = add}).label("Shelf name").focusWhen(1),
                 Button("Add", add).disabled(!hasName() || saving)})
             .limit({.min_h = 44}),
         If(*issue, IssueLabel)});
  }

  View body() const {
    const std::vector<std::string> member = shelves.shelvesOf(subject);
    const CustomShelvesModel::Shelves all = shelves.customShelves();
    if (all.empty() && !shelves.canEditShelves()) return {};
    const View rows = ForEach(all, [&](const model::MyShelf& shelf) {
      const bool on = std::ranges::count(member, shelf.name) > 0;
      return choice(CustomShelfRow(shelf), on, "checkmark.circle.fill",
                    [this, name = shelf.name, on] { shelves.set(name, subject, !on); })
          .id(shelf.name);
    });
    return section("Your shelves", Group({rows, If(shelves.canEditShelves(), [&] { return newShelf(); })}))
        .guardInput(hasName());
  }
};

struct ListRows {
  State<std::shared_ptr<AddToListModel>> lists;  // the first stays

  View row(const model::BookList& list) const {
    const bool isAdded = lists->isAdded(list.id);
    const View mark = Icon(isAdded ? "checkmark.circle.fill" : "plus.circle", IconSize::large).color(QvlColor::accent);
    const View label = HStack({BookListRow(list).fillWidth(Leading), mark.silent()});
    return Button(label.padding(Vertical, 6).limit({.min_h = 44}), [this, id = list.id] { lists->add(id); })
        .buttonLook(PlainButton)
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

View listRows(LibraryModel& library, const PageSubject& subject) {
  if (!subject.work || !library.clients.social || !library.clients.community) return {};
  return If(library.get<SocialModel>().myHandle(), [&](const std::string& handle) {
    const model::WorkRef work{*subject.work, subject.title};
    return View(ListRows{std::make_shared<AddToListModel>(library.get<Lists>(), work, handle)}).id(work.id.text());
  });
}

}  // namespace

View PhoneShelfSheet::body() const {
  const Action close = dismiss;
  const View statuses = ForEach(options, [&](const Option& option) {
    return choice(option.title, option.id == current, "largecircle.fill.circle",
                  [select = select, id = option.id, close] { select(id), close(); });
  });
  const View progress = If(updateProgress, [&] {
    return Button(Label("Update Progress…", "chart.line.uptrend.xyaxis"),
                  [close, update = updateProgress] { close(), update(); })
        .with(qvlPill());
  });
  const View form =
      VStack({.gap = 24, .align = Leading},
             {section("Reading status of “" + subject.title + "”", statuses), progress,
              PhoneWorkShelvesRows{library.get<CustomShelvesModel>(), subject}, listRows(library, subject)});
  return ReadingSheet("Shelve", {Scroll(form)}, {Spacer(), Button("Done", close).buttonLook(ProminentButton)})
      .overlay(ToastHost{library.toasts, Top}, Top);  // the window's own is out of reach
}

}  // namespace app
