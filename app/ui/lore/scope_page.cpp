// All lore of a book or series.
#include <algorithm>

#include "app/ui/library/work_tile.h"
#include "app/ui/lore/parts.h"
#include "core/base/words.h"

namespace app {
namespace {

using Model = std::shared_ptr<LorePageModel>;

// The titles are listed only from two books on. Before the page has loaded, the model's title
// stands alone.
View heading(const LorePageModel& lore) {
  std::vector<std::string> books;
  if (*lore.page)
    for (const model::LoreBookView& book : lore.page->books) books.push_back(book.title);
  return VStack(
      {.gap = 4, .align = Leading},
      {Kicker("Lore"), Text(lore.title()).serif(Display).fixed(false, true).heading(), If(books.size() > 1, [&] {
         return Text(core::joined(books, " · ")).font(Subheadline).color(QvlColor::inkSecondary).fixed(false, true);
       })});
}

// `wanted` is a counter rather than a flag, so that each Ctrl+F gives a new value (0, 1, 2) and a
// second press still counts as a change.
struct SearchField {
  Model lore;
  std::string prompt;
  State<int> wanted{0};
  View body() const {
    const View field = HStack({Field(lore->query.bind(), {.hint = prompt, .search = true, .plain = true})
                                   .focusWhen(wanted)
                                   .shortcut("Ctrl+F", [this] { wanted = wanted + 1; })
                                   .tag("lore-search"),
                               If(*lore->isSearching, [] { return Spinner().controlSize(ControlSize::small); })});
    return FieldFrame(field.font(Body).frame(Ideal, 44).padding(Horizontal, 16), QvlColor::well, QvlShape::capsule);
  }
};

// `at` is copied into both callbacks, which the list may call later, so it has to own or share
// whatever its references lead into. `count` is separate so that a caller can show only the first
// part of its entries.
View entryRows(const Model& lore, std::size_t count,
               const std::function<const model::LoreEntryView&(std::size_t)>& at) {
  return LazyList(0, {count, [at](std::size_t i) { return at(i).id.text(); },
                      [lore, count, at](std::size_t i) {
                        // The divider stands between rows: with 3 entries it follows rows 0 and 1,
                        // but not row 2.
                        return VStack({.gap = 0}, {LoreEntryRow(*lore, at(i), false),
                                                   If(i + 1 < count, [] { return Divider().padding(Leading, 48); })});
                      }});
}

// Needs a search result to be present, which LoreScopeView checks first. The row callback holds
// its own copy of `found`, so its rows do not depend on the model keeping that result.
View results(const Model& lore) {
  const auto found = *lore->search;
  const std::size_t count = found->entries.size();
  return VStack(
             {.gap = 0, .align = Leading},
             {PageSectionTitle("Results", count ? std::optional(std::to_string(count)) : std::nullopt),
              count ? entryRows(lore, count, [found](std::size_t i) -> auto& { return found->entries[i]; })
                    : Text(found->empty_message).font(Subheadline).color(QvlColor::inkSecondary).padding(Vertical, 12)})
      .tag("lore-search-results");
}

View chip(const Model& lore, const std::string& title, std::optional<model::LoreKind> kind, bool isChosen) {
  const View label = Text(title)
                         .font(Subheadline, Weight::medium)
                         .color(isChosen ? QvlColor::paper : QvlColor::ink)
                         .padding(Horizontal, 12)
                         .padding(Vertical, 6)
                         .background(isChosen ? QvlColor::ink : QvlColor::well, QvlShape::capsule)
                         .border(isChosen ? Clear : QvlColor::rule, 1, QvlShape::capsule);
  // Pressing the chosen chip clears the filter, just as "All" does, whose `kind` is empty in any
  // case.
  return Button(label, [=] { lore->filter = isChosen ? std::nullopt : kind; })
      .buttonLook(PlainButton)
      .selected(isChosen);
}

// `of` must belong to the page the model holds now, since the row callback takes shared ownership
// of that page to keep the section alive.
View section(const Model& lore, const model::LoreSectionView& of) {
  const bool isOpen = lore->expanded->contains(of.kind);
  // The aliasing constructor of shared_ptr points at one section but owns the whole page. Lazily
  // built rows therefore stay valid when a reload puts another page in the model.
  const auto at = [held = std::shared_ptr<const model::LoreSectionView>(*lore->page, &of)](std::size_t i) -> auto& {
    // Joins both lists under one index: with 5 entries and 3 more, index 4 is entries[4] and index
    // 6 is more[1]. A closed section passes a count of 5, so `more` is not reached.
    return i < held->entries.size() ? held->entries[i] : held->more[i - held->entries.size()];
  };
  const View more = If(of.more_label, [&](const std::string& label) {
    return LoreTextButton(isOpen ? Label("Show fewer", "chevron.up") : Label(label, "chevron.down"),
                          [lore, kind = of.kind] { lore->toggle(kind); })
        .tag("lore-show-more")
        .padding(Top, 8);
  });
  const View note = If(of.minor_note, [](const std::string& text) {
    return Text(text).font(Caption).color(QvlColor::inkSecondary).padding(Top, 8);
  });
  // The number in the title is the total, whether or not the section is open: 5 entries, 3 more
  // and 2 minor ones show 10, though the minor ones get no rows here.
  return VStack({.gap = 0, .align = Leading},
                {PageSectionTitle(of.title, std::to_string(of.entries.size() + of.more.size() + of.minor_count)),
                 entryRows(lore, of.entries.size() + (isOpen ? of.more.size() : 0), at), more, note})
      .id(of.title);
}

// Dereferences the page without a check, so it may be called only once the page has loaded.
View sections(const Model& lore) {
  const model::LorePageView& page = **lore->page;
  if (page.sections.empty())
    return EmptyState(page.available ? "eye.slash" : "books.vertical", page.empty_title, page.empty_message)
        .tag("lore-empty");
  // At an earlier position the chosen kind may have no section, nor a chip that leads back.
  auto filter = *lore->filter;
  // Only the local copy is reset. The model keeps the reader's choice, which applies again once a
  // page has a section of that kind.
  if (filter && !std::ranges::count(page.sections, *filter, &model::LoreSectionView::kind)) filter.reset();
  Views chips{chip(lore, "All", {}, !filter)}, shown;
  for (const model::LoreSectionView& one : page.sections) {
    chips.push_back(chip(lore, one.title, one.kind, filter == one.kind));
    if (!filter || filter == one.kind) shown.push_back(section(lore, one));
  }
  return Group({If(page.sections.size() > 1, [&] { return Flow(8, chips); }), Group(shown)});
}

// The order of the cases matters: results() and sections() dereference what the earlier conditions
// have tested. While there is no page, the reader sees the waiting view, which can call load()
// again, and a present search result takes the place of the sections.
struct LoreScopeView {
  Model lore;
  View body() const {
    const auto& page = *lore->page;
    const View field = If(page && page->available, [&] { return SearchField{lore, page->search_prompt}; });
    const View content = !page           ? LoreWaiting(lore->failed, [lore = lore] { lore->load(); })
                         : *lore->search ? results(lore)
                                         : sections(lore);
    return LorePositionSheet(lore, LoreColumn({heading(*lore), LoreBoundaryCard(*lore, false), field, content}))
        .with(loreLoading(lore));
  }
};

class ScopePage final : public Page {
 public:
  explicit ScopePage(Model lore) : lore_(std::move(lore)) {}
  std::string key() const override { return "lore/" + lore_->scope.id.text(); }
  std::string title() const override { return "Lore"; }
  View view() override { return LoreScopeView{lore_}; }
  void refresh() override { lore_->load(); }

 private:
  const Model lore_;
};

}  // namespace

void openLore(LibraryModel& library, const model::LoreScopeRef& scope) {
  library.navigation.push(std::make_shared<ScopePage>(library.get<Lore>().open<LorePageModel>(scope)));
}

}  // namespace app
