/*
 * Draws the box in which a reader writes to a club thread, and the sheet that picks a highlight to
 * quote. The views share the thread page's model: they show what its composer holds and write
 * typed text, a cancelled reply or a removed quote straight back into it. Sending and quoting are
 * handed to the page itself. The quote button asks the page to choose a quote, and a row tapped in
 * the picker hands it the highlight's id.
 */
#include "app/ui/clubs/thread_views.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/social/form_sheet.h"
#include "app/ui/social/mentions.h"
#include "core/base/text.h"

namespace app {
namespace {

using Thread = std::shared_ptr<ClubThreadModel>;

View iconButton(const std::string& name, const std::string& symbol, Action action) {
  return Button(Icon(symbol).padding(4), std::move(action)).buttonLook(PlainButton).label(name).tooltip(name);
}

// Whom the post answers, and what it quotes.
struct Attachments {
  Thread page;
  // Compares the pointers, not what the models hold: two values are equal when they belong to the
  // same thread model.
  bool operator==(const Attachments&) const = default;

  View body() const {
    ClubComposerModel& composer = page->composer;
    // Without a known author the line reads "Replying to a post".
    const auto reply = [&](const core::Id& post) {
      return HStack(
                 {Label("Replying to " + page->authorOf(post).value_or("a post"), "arrowshape.turn.up.left").lines(1),
                  Spacer(), iconButton("Cancel Reply", "xmark", [&composer] { composer.replyingTo = std::nullopt; })})
          .font(Caption);
    };
    const auto quote = [&](const model::ClubQuoteDraft& passage) {
      return HStack({.align = Top},
                    {Text(inQuotes(passage.text)).serif(Body).italic().lines(3).color(QvlColor::ink), Spacer(),
                     iconButton("Remove Quote", "xmark", [&composer] { composer.quote = std::nullopt; }).font(Caption)})
          .padding(Leading, 12)
          .overlay(Filled(capsule(), QvlColor::accent.opacity(0.75)).frame(3), Leading, false);
    };
    // The two are independent, so a post can answer one and quote a passage at once, and
    // cancelling one leaves the other in place.
    return Group({If(*composer.replyingTo, reply), If(*composer.quote, quote)});
  }
};

View footer(const ClubComposerModel& composer) {
  std::string notified;
  // The first handle gets "@" and later ones ", @", so "ana" and "ben" give "@ana, @ben". With no
  // mentions the string stays empty and the line is left out below.
  for (const std::string& handle : composer.check->mentions) notified += (notified.empty() ? "@" : ", @") + handle;
  return HStack({.align = Top},
                {VStack({.gap = 4, .align = Leading},
                        {ForEach(composer.visibleIssues(),
                                 [](const core::FieldIssue& issue) { return IssueLabel(issue.message); }),
                         If(!notified.empty(), [&] { return Text("Notifies " + notified).font(Caption); })}),
                 Spacer(), Text(composer.counter()).font(Caption).equalDigits().fixed()});
}

}  // namespace

View ClubComposer::body() const {
  static constexpr char prompt[] = "Add to the discussion";
  ClubComposerModel& composer = page->composer;
  const Action send = [page = page] { page->send(); };
  // What the suggestions read and write in place of the plain body binding: a completed mention
  // also moves the caret.
  const Binding<std::string> completed{[&composer] { return *composer.body; },
                                       [&composer, selection = selection.bind()](std::string text) {
                                         // Measured before the text is moved away on the next
                                         // line.
                                         const int end = int(core::length(text));
                                         composer.body = std::move(text);
                                         // Equal ends select nothing and leave the caret behind
                                         // the last character, so typing goes on after the
                                         // completed handle. It is set after the body, as the
                                         // position counts in the new text.
                                         selection.set({end, end});
                                       }};
  const View quote = If(page->canQuote(), [&] {
    return iconButton("Quote a Highlight", "quote.opening", [page = page] { page->chooseQuote(); })
        .color(QvlColor::accent)
        .padding(Bottom, 3);
  });
  const View field =
      Field(composer.body.bind(), {.hint = prompt, .from = 1, .to = 6, .submit = send, .selection = selection.bind()})
          .color(QvlColor::ink)
          .label(prompt)
          .focusWhen(page->focusRequest);
  // Taken once, so that the button's colour and its disabled state can't disagree.
  const bool sends = page->canPost && composer.canSend();
  const View button = iconButton("Send", "arrow.up.circle.fill", send)
                          .font(Title2)
                          .color(sends ? QvlColor::accent : QvlColor::inkTertiary)
                          .shortcut("Ctrl+Return")
                          .disabled(!sends);
  return VStack({.gap = 8, .align = Leading}, {Attachments{page}, MentionSuggestions(page->social, completed),
                                               HStack({.align = Bottom}, {quote, field, button}), footer(composer)})
      .color(QvlColor::inkSecondary)
      .fixed(false, true)
      .padding(Horizontal, 16)
      .padding(Vertical, 12);
}

View ClubQuotePicker::body() const {
  // Copied so that the row maker, which the lazy list keeps, captures this action and the page but
  // not the view.
  const Action close = dismiss;
  const auto row = [page = page, close](std::size_t i) -> View {
    const auto& all = **page->bookHighlights;
    // Each row reads the list anew, so an index from a longer, earlier list gives an empty view
    // instead of reading past the end.
    if (i >= all.size()) return {};
    const model::Highlight& one = all[i];
    const View note =
        If(one.note && !one.note->empty(), [&] { return Text(*one.note).font(Caption).color(QvlColor::inkSecondary); });
    return Button(VStack({.gap = 4, .align = Leading}, {Text(one.text).serif(Body).color(QvlColor::ink).lines(4), note})
                      .textAlign(Leading)
                      .fillWidth(Leading)
                      .padding(Vertical, 10),
                  [page, close, id = one.id] { close(), page->quote(id); })
        .buttonLook(PlainButton)
        .with(qvlRule());
  };
  // Until the highlights are there the sheet shows only its title and Cancel. An empty list is a
  // different case and gets a text of its own.
  const View content = If(*page->bookHighlights, [&](const auto& all) {
    return all.empty()
               ? EmptyState("highlighter", "No highlights yet", "Highlights you make in this book show up here.")
               : LazyList(0, {.n = all.size(), .make = row});
  });
  return FormSheet("Quote a Highlight", {content}, {Button("Cancel", close, ButtonRole::cancel)}).frame(Ideal, 460);
}

}  // namespace app
