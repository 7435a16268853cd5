#include <algorithm>

#include "app/ui/design/looks.h"
#include "app/ui/reading/views.h"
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

struct PhoneWorkShelvesRows {
  CustomShelvesModel& shelves;
  PageSubject subject;
  State<std::string> newName{};
  State<std::optional<std::string>> issue{};
  State<bool> adding{false}, saving{false};

  void create() const {
    if (core::trim(*newName).empty() || saving) return;
    saving = true;
    shelves.createAndAdd(newName, subject,
                         [sent = *newName, name = newName.bind(), issue = issue.bind(), adding = adding.bind(),
                          saving = saving.bind()](const std::optional<std::string>& problem) {
                           saving.set(false);
                           issue.set(problem);
                           if (!problem && name.get() == sent) name.set(""), adding.set(false);
                         });
  }

  View newShelf() const {
    if (!adding)
      return Button(Label("New Shelf…", "plus").color(QvlColor::accent).limit({.min_h = 44}), [this] { adding = true; })
          .buttonLook(PlainButton);
    const Action add = [this] { create(); };
    return Group({HStack({Field(newName.bind(), {.hint = "Shelf name", .submit = add}).label("Shelf name").focusWhen(1),
                          Button("Add", add).disabled(core::trim(*newName).empty() || saving)})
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
        .guardInput(!core::trim(*newName).empty());
  }
};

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
  return ReadingSheet("Shelve",
                      {section("Reading status of “" + subject.title + "”", statuses), progress,
                       PhoneWorkShelvesRows{library.get<CustomShelvesModel>(), subject}},
                      {Spacer(), Button("Done", close).buttonLook(ProminentButton)});
}

}  // namespace app
