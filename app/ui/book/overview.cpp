// The story so far, in place of a book's description.
#include "app/ui/book/views.h"
#include "app/ui/lore/parts.h"

namespace app {
namespace {

// Holds the story so far of one work. `load` starts the request through `refresh_`, and the view
// follows `overview`: while it is empty, the book's description stands in its place.
class BookOverviewModel final : public LoreHolder {
 public:
  // The request keeps its own copy of the work's id but only a reference to the library, which
  // must outlive the model.
  BookOverviewModel(LibraryModel& library, const core::Id& work)
      : LoreHolder(library),
        refresh_([&library, work] { return library.clients.lore->bookOverview(work); },
                 [this](core::Result<std::optional<model::BookOverview>> answer) {
                   // An answer of either kind settles `failed`, but only a good one replaces the
                   // overview, so a failed refresh leaves the earlier text on show. A good answer
                   // may itself be empty, which brings the description back.
                   failed = answer ? std::nullopt : std::optional(answer.error());
                   if (answer) overview = *std::move(answer);
                 }) {}

  Prop<std::optional<model::BookOverview>> overview{};

  void load() override { refresh_.run(); }
  void forget(Change) override {
    // Cancelled before the overview is dropped, so that an answer still on its way does not bring
    // back what is being forgotten.
    refresh_.cancel();
    overview = std::nullopt;
  }

 private:
  Refresh refresh_;
};

View paragraph(const std::string& text) { return Text(text).serif(Body).selectable().fixed(false, true); }

View bullet(const std::string& text) {
  return HStack({.align = Baseline},
                {Text("•").color(QvlColor::inkSecondary).silent(), Text(text).serif(Body).fixed(false, true)});
}

View item(LibraryModel& library, const model::BookOverviewItem& one) {
  const View row =
      VStack(
          {.gap = 2, .align = Leading},
          {Text(one.name).font(Subheadline, Weight::semibold).color(one.entity_id ? QvlColor::accent : QvlColor::ink),
           Text(one.line).font(Subheadline).color(QvlColor::inkSecondary).fixed(false, true)})
          .textAlign(Leading)
          .fillWidth(Leading);
  // Without an entity there is nothing to open, so the row stays plain text, in ink instead of the
  // accent colour.
  if (!one.entity_id) return row.combine();
  // The action copies the item, because the overview it came from can be replaced by a refresh
  // while the row still stands.
  return Button(row, [&library, one] { openLoreEntity(library, *one.entity_id, one.name, {}); })
      .buttonLook(PlainButton);
}

View content(LibraryModel& library, const model::BookOverview& overview) {
  // Heading and content appear or vanish together, so an empty part leaves no heading behind.
  // `below` is built before the test, so building it must also work for an empty list or text.
  const auto part = [](bool isShown, const char* title, const View& below) {
    return If(isShown,
              [&] { return VStack({.gap = 12, .align = Leading}, {Text(title).font(Headline).heading(), below}); });
  };
  const auto row = [&](const model::BookOverviewItem& one) { return item(library, one); };
  // The premise and the story so far stand without a condition; the parts after them appear only
  // when they have something to say.
  return VStack({.gap = 24, .align = Leading},
                {VStack({.gap = 4, .align = Leading},
                        {PageSectionTitle("About this book"),
                         Text(overview.caption).font(Caption).color(QvlColor::inkSecondary)}),
                 paragraph(overview.premise), part(true, "Story so far", ForEach(overview.story, paragraph)),
                 part(!overview.frame.empty(), "The frame story", paragraph(overview.frame)),
                 part(!overview.standing.empty(), "Where things stand", ForEach(overview.standing, bullet)),
                 part(!overview.characters.empty(), "Main characters", ForEach(overview.characters, row)),
                 part(!overview.places.empty(), "Places", ForEach(overview.places, row)),
                 part(!overview.themes.empty(), "Themes",
                      LoreChips(overview.themes, 3).font(Caption, Weight::medium).color(QvlColor::inkSecondary)),
                 If(overview.later_note,
                    [](const std::string& note) {
                      return Label(note, "eye.slash").font(Caption).color(QvlColor::inkSecondary);
                    })})
      .color(QvlColor::ink)
      .tag("book-overview");
}

struct Shown {  // stands also while there is nothing to show, to carry the tasks
  std::shared_ptr<BookOverviewModel> lore;
  View description;
  View body() const { return *lore->overview ? content(lore->library, **lore->overview) : description; }
};

struct OfWork {
  State<std::shared_ptr<BookOverviewModel>> lore;  // the first stays
  View description;
  // The loading is attached around `Shown` and not to the overview inside it, so it also runs
  // while the description is still showing.
  View body() const { return View(Shown{lore, description}).with(loreLoading(*lore)); }
};

}  // namespace

// Without a lore client the description is returned untouched. Otherwise the work's id marks the
// view: its state keeps the first model it gets, so another work must count as another view to get
// its own.
View BookAbout::body() const {
  if (!library.clients.lore) return description;
  return View(OfWork{library.get<Lore>().open<BookOverviewModel>(work), description}).id(work.text());
}

}  // namespace app
