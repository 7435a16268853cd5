/*
 * Shows where a book or work stands in its series: progress, the books before and after, and what
 * to read next. Block owns the model and ties its loading to events, while Shown draws whatever
 * block the model holds. A return, as counted by the library's sync, runs a full load; a change in
 * the library rereads just the stored block. The links and buttons lead on through Navigation.
 */
#include "app/ui/catalog/series_model.h"
#include "app/ui/catalog/views.h"
#include "app/ui/design/looks.h"
#include "app/ui/library/work_tile.h"
#include "core/base/text.h"

namespace app {
namespace {

View neighbour(Navigation& navigation, const std::string& caption, const std::optional<model::SeriesEntry>& entry) {
  // The first and last books of a series lack a neighbour on one side; that side stays empty.
  if (!entry) return {};
  const ListedWork work = listedWork(*entry);
  const View text = VStack(
      {.gap = 2, .align = Leading},
      {Text(*lineOf({core::upper(caption), entry->position_label}))
           .font(Caption, Weight::semibold)
           .tracking(0.6)
           .color(QvlColor::inkSecondary),
       Text(work.title).serif(Body).color(QvlColor::ink).lines(2).textAlign(Leading), StatusText(work.status())});
  // The spoken label uses the caption as given, "Previous book: …", not the capitals drawn above
  // the title.
  return work.button(navigation,
                     HStack({.gap = 12, .align = Top}, {View(work.cover(44)).frame(44), text}).fillWidth(Leading),
                     caption + " book: " + work.title);
}

View nextUp(Navigation& navigation, const model::NextUp& next, const model::SeriesEntry& entry) {
  // Serves as both the visible and the spoken text. A label "Next up", a title "Harbor" and a
  // position "#2" give "Next up: Harbor (#2)"; without a position the brackets go too.
  const std::string text =
      next.label + ": " + entry.title + (entry.position_label ? " (" + *entry.position_label + ")" : "");
  return listedWork(entry).button(
      navigation, Label(text, "bookmark").font(Subheadline, Weight::medium).color(QvlColor::accent), text);
}

View content(Navigation& navigation, const model::SeriesBlock& block) {
  // Name and id are copied into the action, since a reload may replace the block before the link
  // is used.
  const View all = ChevronLink(block.see_all, [&navigation, name = block.name,
                                               id = block.series_id] { navigation.openSeries(name, id); })
                       .font(Subheadline, Weight::medium)
                       .label(block.see_all + " in " + block.name);
  return VStack({.gap = 16, .align = Leading},
                {HStack({.align = Baseline}, {TitleText(block.headline).heading(), Spacer(12), all})
                     .padding(Bottom, 4)
                     .with(qvlRule()),
                 ReadProgress(block.progress, block.progress_line),
                 If(block.previous || block.next,
                    [&] {
                      return HStack({.gap = 24, .align = Top}, {neighbour(navigation, "Previous", block.previous),
                                                                neighbour(navigation, "Next", block.next)});
                    }),
                 If(block.next_up && block.next_up_entry,
                    [&] { return nextUp(navigation, *block.next_up, *block.next_up_entry); })});
}

// Block attaches its tasks to this view. Were it left out until a block arrived, nothing would
// start the load that brings one.
struct Shown {  // stands also while there is no block, to carry the tasks
  Navigation& navigation;
  std::shared_ptr<SeriesBlockModel> model;
  View body() const { return *model->block ? content(navigation, **model->block) : View(); }
};

struct Block {
  LibraryModel& library;
  State<std::shared_ptr<SeriesBlockModel>> model;  // the first stays

  View body() const {
    return View(Shown{library.navigation, model})
        .task(library.sync.returns.get(), [this] { model->load(); })
        .onChange(library.get<LibraryChanges>().count.get(), [this] { model->reloadLocal(); });
  }
};

}  // namespace

View SeriesBlockView(LibraryModel& library, const core::Id& series, const std::optional<core::Id>& work,
                     const std::optional<core::Id>& book) {
  // The state in Block keeps its first model, so the id has to change with everything the model
  // was made from. Two books of one series share the series' id but differ in the rest, and each
  // gets its own block.
  return View(Block{library, std::make_shared<SeriesBlockModel>(library, series, work, book)})
      .id(series.text() + work.value_or(core::Id()).text() + book.value_or(core::Id()).text());
}

}  // namespace app
