// The sidebar's "Lore": the books and series that have some.
#include <algorithm>

#include "app/ui/design/in_sight.h"
#include "app/ui/library/enrichment.h"
#include "app/ui/lore/parts.h"

namespace app {
namespace {

using Entries = std::vector<model::LoreDirectoryEntry>;

View row(LibraryModel& library, const model::LoreDirectoryEntry& entry) {
  const View icon = Icon(entry.scope.is_series ? "books.vertical" : "book.closed")
                        .color(QvlColor::accent)
                        .frame(36, 36)
                        .background(QvlColor::well, rounded(QvlRadius::m));
  const View text =
      VStack({.gap = 2, .align = Leading}, {Text(entry.scope.title).font(Headline).color(QvlColor::ink),
                                            Text(entry.subtitle).font(Caption).color(QvlColor::inkSecondary)});
  return Button(HStack({.gap = 12}, {icon, text.textAlign(Leading).fillWidth(Leading), LoreChevron()})
                    .padding(Vertical, 8),
                [&library, scope = entry.scope] { openLore(library, scope); })
      .buttonLook(PlainButton)
      .label(entry.scope.title + ", " + entry.subtitle);
}

View group(LibraryModel& library, const std::string& title, Entries entries) {
  // An empty group leaves out its title too.
  if (entries.empty()) return {};
  // The list makes its rows from these closures, possibly after this function has returned. Both
  // share ownership of one unchanging vector, so neither refers to the local parameter nor needs a
  // copy of its own.
  const auto all = std::make_shared<const Entries>(std::move(entries));
  return VStack(
      {.align = Leading},
      {PageSectionTitle(title), LazyList(8, {all->size(), [all](std::size_t i) { return (*all)[i].scope.id.text(); },
                                             [&library, all](std::size_t i) { return row(library, (*all)[i]); }})});
}

// A place whose refresh_ asks the lore client and stores the answer in entries_ and failed_, from
// which groups() chooses what to show.
class LoreDirectory final : public Place {
 public:
  explicit LoreDirectory(LibraryModel& library) : Place(library, "lore", "Library") {}

  View rows() override { return Row(rowId(), Label("Lore", "text.book.closed")); }
  std::string title(const std::string&) override { return "Lore"; }
  void refresh(const std::string&) override { refresh_.run(); }

  View content(const std::string&) override {
    const View intro = Text("Characters, places and events of the books you read, never past where you are.")
                           .font(Subheadline)
                           .color(QvlColor::inkSecondary);
    // Two counts in one value: the pair differs as soon as either of them changes, be it a return
    // of the service or a change in the library.
    const std::pair readAgainAt(*library.sync.returns, *library.get<LibraryChanges>().count);
    return whileInSight(LoreColumn({intro, groups()}).id(kind), readAgainAt, [this] { refresh_.run(); });
  }

 private:
  View groups() {
    // Entries that are not set mean that no load has succeeded yet. An empty list followed by a
    // failure also ends here, since "No lore yet" may no longer be true. A list with entries stays
    // in view despite a failure.
    if (!*entries_ || (entries_->empty() && *failed_)) return LoreWaiting(failed_, [this] { refresh_.run(); });
    if (entries_->empty())
      return EmptyState("books.vertical", "No lore yet", "Lore appears here as it's published for the books you read.")
          .tag("lore-directory-empty");
    Entries yours, others;
    // Entries keep the order of the answer within their group.
    for (const model::LoreDirectoryEntry& entry : **entries_) (entry.yours ? yours : others).push_back(entry);
    // "More" needs something above it, so without books of the reader's own the second group is
    // called "All lore".
    return Group(
        {group(library, "Your books", yours), group(library, yours.empty() ? "All lore" : "More lore", others)});
  }

  Prop<std::optional<Entries>> entries_{};  // stay when a later load fails
  Prop<std::optional<core::CoreError>> failed_{};
  Refresh refresh_{[this] { return library.clients.lore->loreDirectory(); },
                   [this](core::Result<Entries> answer) {
                     // A good answer clears the last error, so that an empty list then counts as
                     // really empty in groups().
                     failed_ = answer ? std::nullopt : std::optional(answer.error());
                     if (answer) entries_ = *std::move(answer);
                   }};
};

}  // namespace

// Null without a lore client, which the caller has to expect. The refresh of LoreDirectory uses
// that client unchecked, so this condition must stay ahead of its creation.
std::unique_ptr<Place> lorePlace(LibraryModel& library) {
  return library.clients.lore ? std::make_unique<LoreDirectory>(library) : nullptr;
}

}  // namespace app
