/*
 * Draws the daily review from a ReviewModel: one card in a scroll view, the answers pinned below
 * it, a note sheet and a menu. The views keep no state of their own; they read the model's
 * properties and call its methods from their buttons. DailyReviewView::body starts the load
 * through its task, and until the model says it is loaded the content is a spacer and the answers
 * are absent. An answer moves the model's index on, which makes another card current. Actions hold
 * the model by reference, so it has to outlive the views.
 */
#include <algorithm>

#include "app/ui/highlights/style.h"
#include "app/ui/highlights/views.h"
#include "app/ui/social/share_quote.h"
#include "core/base/words.h"

namespace app {
namespace {

using model::Highlight;
using model::ReviewChoice;

// Position counts from 0, so mark i is lit when i <= position. With position 2 and total 5, marks
// 0, 1 and 2 are lit and the label reads "3 of 5".
View ReviewProgress(std::size_t position, std::size_t total) {
  Views marks;
  // A total of 0 still draws one mark, so the bar does not collapse to nothing.
  for (std::size_t i = 0; i < std::max<std::size_t>(total, 1); ++i)
    marks.push_back(Filled(capsule(), i <= position ? QvlColor::accent : QvlColor::ink.opacity(0.15))
                        .limit({.max_w = 18})
                        .frame(Ideal, 4));
  return HStack({.gap = 4}, marks)
      .combine()
      .label(std::to_string(std::min(position + 1, total)) + " of " + std::to_string(total))
      .tag("review-progress");
}

View DailyReviewCard(ReviewModel& model, const Highlight& highlight) {
  const HighlightsModel::Source source = model.highlights.sourceOf(highlight);
  const std::string chapter = highlightChapter(highlight);
  // The chapter takes the middle slot when there is one, otherwise highlightPlace fills it.
  const std::string about = dotted({core::joined(source.authors), chapter.empty() ? highlightPlace(highlight) : chapter,
                                    highlightRelativeDate(highlight, DateFrame::of(model.highlights))});
  // The click passes no id: toggleFavourite acts on whichever card is current at that moment. The
  // icon shows the present state, while the label says what a click will do.
  const View star = Button(Icon(highlight.favourite ? "star.fill" : "star")
                               .font(Title3)
                               .color(highlight.favourite ? QvlColor::accent : QvlColor::inkSecondary)
                               .frame(44, 44),
                           [&model] { model.toggleFavourite(); })
                        .buttonLook(PlainButton)
                        .label(highlight.favourite ? "Remove from Favourites" : "Add to Favourites");
  const View book = VStack({.gap = 2, .align = Leading},
                           {Text(source.title).font(Subheadline, Weight::semibold).color(QvlColor::ink).lines(2),
                            Text(about).font(Caption).color(QvlColor::inkSecondary)})
                        .combine();
  // The opening quotation mark and the divider are decoration and are silenced. The note gets its
  // box only beside a quote; when the text is empty the box is left out.
  return VStack({.gap = 16, .align = Leading},
                {Text("“")
                     .font({.size = 48, .family = Family::serif})
                     .color(QvlColor::accent)
                     .fixed()
                     .frame(Ideal, 28, Top)
                     .silent(),
                 HighlightPassage(highlight, Title, Weight::regular).selectable().live(),
                 If(highlight.note && !highlight.text.empty(), [&] { return HighlightNoteBox(*highlight.note); }),
                 Divider().padding(Top, 12).silent(),
                 HStack({.gap = 12}, {HighlightCover(highlight, source, 32), book, Spacer(8), star})})
      .padding(24)
      .with(qvlFill(QvlColor::surface, QvlShape::largeCard));
}

// The flag is a template parameter, so that each value gives a plain function of ButtonState for
// ReviewChoices to put into a ButtonLook.
template <bool prominent>
View choiceLook(const ButtonState& button) {
  return button.label.font(Body, Weight::semibold)
      .lines(1)
      .shrink(0.8)
      .color(prominent ? QvlColor::onAccent : QvlColor::ink)
      .padding(Horizontal, 8)
      .limit({.max_w = Unbounded, .min_h = 48})
      .background(prominent ? QvlColor::accent : QvlColor::ink.opacity(0.07), QvlShape::tile)
      .opacity(button.pressed ? 0.75 : 1);
}

// The four answers differ only in title, spoken label, key and choice. The usual one is prominent,
// its neighbours are quiet, and the one that ends the reviews stands apart below them as plain
// text.
View ReviewChoices(ReviewModel& model) {
  // The key serves twice, as the shortcut and in the tooltip, so "2" also gives "Key 2" and the
  // two cannot drift apart.
  const auto button = [&model](const View& title, const char* spoken, const std::string& key, ReviewChoice choice) {
    return Button(title, [&model, choice] { model.choose(choice); }).shortcut(key).label(spoken).tooltip("Key " + key);
  };
  const ButtonLook quiet{choiceLook<false>}, prominent{choiceLook<true>};
  const View never = Text("Don’t show again").font(Callout).color(QvlColor::inkSecondary).padding(Vertical, 8);
  constexpr double roomForToasts = 72;  // one may offer to undo the last choice
  return VStack({.gap = 12},
                {HStack({button("Less often", "Show me less often", "1", ReviewChoice::less_often).buttonLook(quiet),
                         button("Keep", "Keep the usual schedule", "2", ReviewChoice::keep).buttonLook(prominent),
                         button("More often", "Show me more often", "3", ReviewChoice::more_often).buttonLook(quiet)}),
                 button(never, "Don’t show this again", "4", ReviewChoice::never_again)
                     .hint("It stays in your library. Turn it back on from the highlight.")
                     .buttonLook(PlainButton)})
      .limit({.max_w = 600})
      .padding(Horizontal, 16)
      .padding(Top, 12)
      .padding(Bottom, roomForToasts)
      .fillWidth()
      .tag("review-choices");
}

struct DailyReviewContent {
  ReviewModel& model;

  View body() const {
    // A failed load sets isLoaded as well, so a first load that fails leads on to the empty state
    // with its Check Again button instead of a lasting blank.
    if (!model.isLoaded) return Spacer();
    const Highlight* current = model.current();
    // There is no current card when the session came back empty or the index has passed its last
    // card. The model tells the two apart by the total when it words the title.
    if (!current)
      return EmptyState("checkmark.seal", model.finishedTitle(), model.finishedDetail(),
                        Button("Check Again", [this] { model.start(); }))
          .padding(Top, 48);
    // The id follows the highlight, so it changes with the next card but stays the same when only
    // the star or the note was edited.
    return VStack({.gap = 24}, {ReviewProgress(model.position(), *model.total),
                                DailyReviewCard(model, *current).id(current->id.text())});
  }
};

struct ReviewNoteSheet {
  ReviewModel& model;

  View body() const {
    // The highlight is gone once closeNote has run, so this check has to precede the double
    // dereference below: the first star reads the property, the second the optional.
    if (!*model.editingNote) return {};
    const Highlight& highlight = **model.editingNote;
    // Shared by the field's submit and the Save button. Submitting is not held back by the
    // disabled button, but saveNote itself returns while a save is running.
    const Action save = [this] { model.saveNote(); };
    // The input is guarded while the draft differs from the stored note. A missing note counts as
    // "", so opening the sheet and typing nothing leaves it unguarded.
    return VStack({.gap = 16, .align = Leading},
                  {Text("Note").serif(Title2).heading(),
                   If(!highlight.text.empty(),
                      [&] { return Text(highlight.text).color(QvlColor::inkSecondary).lines(6); }),
                   Field(model.highlights.note(highlight), {.hint = "Your note", .from = 3, .to = 10, .submit = save})
                       .label("Your note")
                       .tag("review-note")
                       .defaultFocus(),
                   If(!model.noteError->empty(), [this] { return IssueLabel(model.noteError); }),
                   HStack({Spacer(), Button("Cancel", dismiss, ButtonRole::cancel),
                           Button("Save", save, ButtonRole::standard).disabled(model.isSavingNote)})})
        .padding(24)
        .guardInput(model.highlights.noteOf(highlight) != highlight.note.value_or(""))
        .keepOpen(model.isSavingNote);
  }
};

struct ReviewMenuItems {
  ReviewModel& model;

  View body() const {
    std::vector<std::uint32_t> sizes{3, 5, 10, 15, 20};
    // A size that is not on offer is put in front, so that the picker has an entry for the present
    // value: 7 gives 7, 3, 5, 10, 15, 20.
    if (!std::ranges::count(sizes, *model.dailySize)) sizes.insert(sizes.begin(), *model.dailySize);
    std::vector<Choice<std::uint32_t>> choices;
    for (const std::uint32_t size : sizes) choices.push_back({size, std::to_string(size) + " a day"});
    // Writing goes through setDailySize rather than into the property, so the picker shows the old
    // size until the client has stored the new one.
    const Binding<std::uint32_t> size{[this] { return *model.dailySize; },
                                      [this](std::uint32_t wanted) { model.setDailySize(wanted); }};
    // The note action copies the highlight, so it still refers to that card if the items are
    // reloaded while the menu is open. Skip takes no card and acts on the current one.
    const View ofCard = If(model.current(), [this](const Highlight& current) {
      return Group({Button(Label(current.note ? "Edit Note" : "Add Note", "note.text"),
                           [this, current] { model.editingNote = current; }),
                    ShareToFeed(model.highlights.library, current),
                    Button(Label("Skip", "forward"), [this] { model.skip(); }), Divider()});
    });
    return Group({ofCard, Picker("Highlights per Day", size, choices)});
  }
};

}  // namespace

// The sheet is open as long as editingNote holds a highlight. Its setter ignores the value it is
// given and calls closeNote, which also discards the draft.
View DailyReviewView::body() const {
  // The choices stay where they are, however high the next card is: many press them one after the other.
  return Scroll(View(DailyReviewContent{model}).limit({.max_w = 600}).padding(16).fillWidth())
      .fill()
      .pinned(Bottom, If(model.isLoaded && model.current(), [this] { return ReviewChoices(model); }))
      .sheet({[this] { return bool(model.editingNote); }, [this](bool) { model.closeNote(); }},
             [this] { return ReviewNoteSheet{model}; }, {.width = 480})
      .with(highlightErrors(model.highlights))
      .task([this] { model.start(); });
}

View DailyReviewTools(ReviewModel& model) {
  return Menu(Icon("ellipsis.circle"), View(ReviewMenuItems{model}))
      .label("More")
      .tooltip("More")
      .tag("review-actions");
}

}  // namespace app
