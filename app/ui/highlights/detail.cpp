/*
 * Draws the page of one highlight: its passage, its book, the note, tags, colour and review. The
 * static functions each build a card or its content from the highlight and return changes to the
 * model through actions and bindings. Text being typed lives in the view's own state and reaches
 * the model on submitting, on leaving a field or when the page disappears. Where qvlStatic is set,
 * the fields become plain text.
 */
#include "app/ui/highlights/style.h"
#include "app/ui/highlights/views.h"
#include "app/ui/social/share_quote.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/base/words.h"

namespace app {

using model::Highlight;

// With fillsHeight the card takes the height it is offered, which lets two cards side by side end
// at the same line; otherwise it is as high as its content.
static View card(const View& content, bool fillsHeight = false) {
  return content.padding(16)
      .limit({.max_w = Unbounded, .max_h = fillsHeight ? Unbounded : Ideal, .align = TopLeading})
      .with(qvlFill(QvlColor::surface, QvlShape::card));
}

static View bookCard(HighlightsModel& model, const Highlight& highlight) {
  const HighlightsModel::Source source = model.sourceOf(highlight);
  const std::string about =
      dotted({core::joined(source.authors), highlightChapter(highlight), highlightPlace(highlight),
              std::string(model::source_label(highlight.source)), highlightDateLabel(highlight, DateFrame::of(model))});
  // Combined into one element, apart from the button, which stays separate so that it can be
  // reached by itself.
  const View identity =
      HStack({.gap = 16}, {HighlightCover(highlight, source, 44),
                           VStack({.gap = 3, .align = Leading},
                                  {Text(source.title).serif(Heading).color(QvlColor::ink).lines(2),
                                   Text(about).font(Callout).color(QvlColor::inkSecondary).fixed(false, true)})})
          .combine();
  // A highlight with a book opens it. One without sets model.linking, the same request that
  // "Change Book…" makes further down for a highlight that already has a book.
  const View button =
      (highlight.book_id ? Button(Label("Open Book", "book"),
                                  [&model, book = *highlight.book_id] { model.library.navigation.openBook(book); })
                         : Button(Label("Link to Book…", "link"), [&model, highlight] { model.linking = highlight; }))
          .with(qvlPill())
          .fixed();
  return card(FirstThatFits(Axis::horizontal, {HStack({.gap = 16}, {identity, Spacer(), button}),
                                               VStack({.gap = 12, .align = Leading}, {identity, button})}));
}

static View noteCard(HighlightsModel& model, const Highlight& highlight, const Binding<bool>& focused,
                     const Binding<std::string>& typed) {
  const std::string note = model.noteOf(highlight);
  const Action save = [&model, id = highlight.id] { model.saveNote(id); };
  // Passes the focus on and saves the note when it is lost, so that leaving the field is enough to
  // keep the text.
  const Binding<bool> savesAtLeaving{focused.get, [focused, save](bool on) {
                                       focused.set(on);
                                       if (!on) save();
                                     }};
  // A note is stored without its last blank, behind which the reader goes on after a look into the book.
  const Binding<std::string> written{[note, typed] { return core::trim(typed.get()) == note ? typed.get() : note; },
                                     [set = model.note(highlight).set, typed](const std::string& text) {
                                       typed.set(text);
                                       set(text);
                                     }};
  const View text =
      qvlStatic ? Text(note.empty() ? "Add a note…" : note).color(note.empty() ? QvlColor::inkSecondary : QvlColor::ink)
                : Field(written, {.hint = "Add a note…", .from = 1, .to = 12, .plain = true, .submit = save})
                      .focus(savesAtLeaving)
                      .label("Your note")
                      .tag("highlight-note");
  return card(
      VStack({.gap = 8, .align = Leading},
             {HStack({.gap = 5}, {Icon("pencil").color(QvlColor::accent).silent(), HighlightEyebrow("Your note")}),
              text.font(Body), If(!qvlStatic && note != highlight.note.value_or(""), [&] {
                return Button("Save Note", save).with(qvlPill({.prominent = true}));
              })}));
}

static View tagsCard(HighlightsModel& model, const Highlight& highlight, const Binding<std::string>& typed) {
  const core::Id id = highlight.id;
  const auto chip = [&](const std::string& tag) {
    const View remove = If(!qvlStatic, [&] {
      return Button(Icon("xmark", IconSize::small), [&model, id, tag] { model.removeTag(id, tag); })
          .buttonLook(PlainButton)
          .label("Remove tag " + tag);
    });
    const View name = Text("#" + tag).lines(1).limit({.max_w = 170 * textScale}).tooltip(tag);  // fits the least card
    // The right padding shrinks from 10 to 2 where the remove button is drawn.
    return HStack({.gap = 0}, {name, remove})
        .color(QvlColor::ink)
        .padding(Leading, 10)
        .padding(Trailing, remove ? 2 : 10)
        .limit({.min_h = 28})
        .border(QvlColor::rule, 1, QvlShape::capsule)
        .id("#" + tag);
  };
  // Empties the field after handing over the tag, so that the next one can be typed at once and
  // the same text isn't added again when the page disappears.
  const auto add = [&model, id, typed] {
    model.addTag(id, typed.get());
    typed.set("");
  };
  const View field = qvlStatic ? Text("+ Add tag").color(QvlColor::inkSecondary)
                               : Field(typed, {.hint = "+ Add tag", .plain = true, .submit = add})
                                     .label("Add tag")
                                     .tag("highlight-add-tag")
                                     .frame(110);
  // The chips' identities begin with "#", so a tag named "add" can't clash with the field, whose
  // identity is "add".
  return VStack({.gap = 12, .align = Leading},
                {HighlightEyebrow("Tags"),
                 Flow(6, {ForEach(highlight.tags, chip), field.limit({.min_h = 28}).id("add")}).font(Callout)});
}

static View colourCard(HighlightsModel& model, const Highlight& highlight) {
  const auto& review = highlight.review;
  // A highlight without review data counts as included; only a retired one is out.
  const bool included = !review || !review->retired;
  const DateFrame now = DateFrame::of(model);
  const std::string due = review ? relativeDate(review->due, now) : "";
  // The parsed date is dereferenced without a check of its own. The test of due comes first for
  // that reason, and it relies on relativeDate() giving text only for a date that parses. A date
  // equal to now isn't waiting yet.
  const bool waits = !due.empty() && std::int64_t(*core::parse_time(review->due)) < now.now;
  // The order decides: a retired highlight reads "Not in review" even if its date has passed, and
  // "In review" is left for one whose date gives no text.
  const std::string state = !review       ? "New in review"
                            : !included   ? "Not in review"
                            : waits       ? "Due for review"
                            : due.empty() ? "In review"
                                          : "Next: " + due;
  const View dot = Filled(circle(), Color::hex(highlightColour(highlight.colour.value_or("")).rgb))
                       .border(QvlColor::ink.opacity(0.25), 1, circle())
                       .frame(18, 18)
                       .silent();
  // The toggle shows the value from this drawing. Switching it only tells the model, and the new
  // position comes with the next drawing.
  const Binding<bool> inReview{[included] { return included; },
                               [&model, id = highlight.id](bool on) { model.setInReview(id, on); }};
  return VStack({.gap = 12, .align = Leading},
                {HighlightEyebrow("Colour · Review"),
                 HStack({.gap = 12}, {dot, Text(colourDisplayName(highlight.colour)).color(QvlColor::ink).lines(1),
                                      Spacer(8), Text(state).color(QvlColor::inkSecondary).textAlign(Trailing)}),
                 Toggle("Include in Daily Review", inReview, ToggleLook::onOff).tag("include-in-review")})
      .font(Callout);
}

View HighlightDetailView::body() const {
  const core::Id id = highlight.id;
  const Action remove = [&model = model, id] { model.remove(id); };
  // Deleting happens at once if the model can undo it; otherwise the button only sets
  // confirmDelete, which opens the alert at the end. Both ways use the same remove action.
  const View actions = Flow(
      12, {ShareToFeed(model.library, highlight).tag("share-quote"),
           If(highlight.book_id,
              [this] { return Button(Label("Change Book…", "book.closed"), [this] { model.linking = highlight; }); }),
           Button(
               Label("Delete Highlight", "trash"), model.canUndo() ? remove : [this] { confirmDelete = true; },
               ButtonRole::destructive)});
  const View content = Geometry([=, this](Size room) {
    const View tags = tagsCard(model, highlight, newTag.bind()), colour = colourCard(model, highlight);
    // A passage of 201 characters gets the smaller Title type, one of 200 still Display, unless
    // the phone or large text asks for the smaller one anyway.
    const bool isLong = core::length(highlight.text) > 200;  // and would leave no room in sight for the note
    // Room for two cards of 240, the gap of 16 between them and the page's padding of 24 at both
    // sides: 544 at a text scale of 1, and 784 at 1.5. Narrower pages put the cards below each
    // other. The numbers must follow the gap and padding used below.
    const bool isWide = room.w >= 2 * 240 * textScale + 16 + 2 * 24;
    const View page =
        VStack({.gap = 24, .align = Leading},
               {HighlightPassage(highlight, qvlPhone || qvlLargeText() || isLong ? Title : Display, Weight::regular)
                    .selectable()
                    .tag("highlight-passage"),
                bookCard(model, highlight), noteCard(model, highlight, noteFocused.bind(), typedNote.bind()),
                isWide ? HStack({.gap = 16, .align = Top, .equal = true}, {card(tags, true), card(colour, true)})
                       : VStack({.gap = 16}, {card(tags), card(colour)}),
                If(highlight.hidden_at_source,
                   [] {
                     return Text("Removed on the reader. It stays in your library.")
                         .font(Caption)
                         .color(QvlColor::inkSecondary);
                   }),
                actions.buttonLook(PlainButton).font(Callout).color(QvlColor::inkSecondary)});
    return Scroll(page.limit({.max_w = 760}).padding(24).fillWidth());
  });
  // Keeps what was typed but not submitted when the user goes to another page. It holds the model,
  // the id and the binding and not this view, because it runs as the view goes away. Both calls
  // are made even if nothing was typed, so addTag() may get an empty text.
  const auto keep = [&model = model, id, typed = newTag.bind()] {
    model.saveNote(id);
    model.addTag(id, typed.get());
  };
  return content.onDisappear(keep).alert(confirmDelete.bind(), [remove] {
    return Alert{.title = "Delete this highlight from your library?",
                 .message = "It is removed on all your devices. Nothing on your e-reader changes.",
                 .buttons = {{"Delete", remove, ButtonRole::destructive}}};
  });
}

}  // namespace app
