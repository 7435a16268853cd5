/*
 * Turns the markup of a review into views and keeps its spoilers covered. Card and body share one
 * set of revealed span numbers: the caller's binding if there is one, else the state of the view.
 * A click on a placeholder adds one number, the buttons of the card fill or empty the set, and an
 * empty set means closed. Links go another way: a click stores the address, which raises an alert,
 * and the desktop opens it once the reader agrees.
 */
#include "app/ui/social/review_card.h"

#include <algorithm>

#include "app/ui/design/links.h"
#include "app/ui/social/stars.h"
#include "core/base/text.h"
#include "core/model/social/markdown.h"
#include "view/desktop.h"

namespace app {

// Counted here: the service's number is only a claim.
Spans allSpans(const std::string& text) {
  // Span 0 is in the set from the start: the card reads an empty set as closed, and a text without
  // spoilers, or one that doesn't parse, must still open. Three spans give {0, 1, 2}, none gives
  // {0}.
  Spans all{0};
  const auto document = model::parse_post(text);
  for (std::uint32_t span = 1; document && span < document->spoiler_spans; ++span) all.insert(span);
  return all;
}

Run hiddenSpoiler(Action reveal) {
  return {.text = "\u00A0spoiler\u00A0",  // never broken across lines
          .color = QvlColor::inkSecondary,
          .background = Color::hex(0x8E8E93, 0.25),
          .action = std::move(reveal)};
}

static View textOf(const model::TextBlock& block, const Binding<Spans>& revealed, const Spans& open,
                   const Binding<std::string>& asked) {
  std::vector<Run> runs;
  std::optional<std::uint32_t> hidden;  // the span of the run before
  for (const model::TextRun& run : block.runs) {
    if (!run.spoiler || open.contains(*run.spoiler)) {
      // Visible text ends the placeholder, so a span that goes on after it gets a new one.
      hidden.reset();
      // An address that webLink turns down leaves its words as plain text, with no color,
      // underline or action.
      const std::string link = run.link ? webLink(*run.link).value_or("") : "";
      runs.push_back({.text = run.line_break ? "\n" : run.text,
                      .color = link.empty() ? std::nullopt : std::optional(QvlColor::accent),
                      .weight = run.strong ? Weight::bold : Weight::automatic,
                      .italic = run.emphasis,
                      .underline = !link.empty(),
                      .link = link,
                      .action = link.empty() ? Action() : [asked, link] { asked.set(link); }});
    } else if (std::exchange(hidden, run.spoiler) != run.spoiler) {
      // One placeholder covers neighboring runs of the same span: a plain and a bold run of span 2
      // give one, since the exchange finds 2 already there at the second.
      runs.push_back(hiddenSpoiler([revealed, span = *run.spoiler] {
        Spans more = revealed.get();
        more.insert(span);
        revealed.set(std::move(more));
      }));
    }
  }
  return Text(std::move(runs)).fixed(false, true);
}

// Whether it begins with a letter of Hebrew, Arabic or a script near them.
static bool isReadLeftwards(const model::TextBlock& block) {
  // The first word character decides and what stands before it is skipped, so punctuation ahead of
  // a Hebrew word doesn't matter.
  for (const model::TextRun& run : block.runs)
    for (std::size_t at = 0; at < run.text.size();)
      if (const char32_t c = core::next_character(run.text, at); core::is_word_character(c))
        return (c >= 0x590 && c < 0x900) || (c >= 0xFB1D && c < 0xFE00) || (c >= 0xFE70 && c < 0xFF00);
  return false;
}

static Alert linkQuestion(const std::string& link, Desktop* outside) {
  const LinkQuestion question = askBeforeOpening(link, "This text");
  const Action open = [=] {
    if (outside) outside->openAddress(link);
  };
  return {.title = "Open This Link?",
          .message = question.message,
          .buttons = {{question.button, open}, {"Cancel", {}, ButtonRole::cancel}}};
}

View ReviewBodyView::body() const {
  const Binding<std::string> asked = link.bind();
  const Binding<Spans> spans = revealed.bound() ? revealed : own.bind();
  const Spans open = spans.get();
  const auto show = [&](const model::TextBlock& block) {
    const bool leftwards = isReadLeftwards(block);
    const Side start = leftwards ? Trailing : Leading;
    View shown = textOf(block, spans, open, asked);
    if (block.kind == model::BlockKind::list_item) {
      Views parts{Text("•").silent(), shown};
      // The row is laid out from the left, so the bullet has to come last to stand at the right,
      // where such a text begins.
      if (leftwards) std::ranges::reverse(parts);
      shown = HStack({.gap = 6, .align = Baseline}, parts);
    } else if (block.kind == model::BlockKind::quote) {
      shown = shown.color(QvlColor::inkSecondary)
                  .padding(start, 8)
                  .overlay(Filled({}, QvlColor::inkTertiary).frame(3), start, false);
    }
    // Without the full width the block would be as wide as its text and stand at the left with the
    // others.
    return leftwards ? shown.fillWidth(Trailing) : shown;
  };
  const double gap = 6 + font.lineSpacing;  // else paragraphs stand as close as their lines
  return VStack({.gap = gap, .align = Leading}, {ForEach(model::render_review(text), show)})
      .font(font)
      .textAlign(Leading)
      .selectable()
      .alert({[asked] { return !asked.get().empty(); }, [asked](bool) { asked.set(""); }},
             [asked, outside = desktop.get()] { return linkQuestion(asked.get(), outside); });
}

View ReviewCard::body() const {
  const Binding<Spans> spans = revealed.bound() ? revealed : own.bind();
  const bool isOpen = !spans.get().empty();
  // One open spoiler is enough for isOpen, so the button then hides what is open instead of
  // opening the rest.
  const Action toggle = [this, spans] { spans.set(spans.get().empty() ? allSpans(review.body) : Spans()); };

  const View author =
      Button(VStack({.gap = 0, .align = Leading},
                    {Text(review.author.display_name).font(Headline).color(QvlColor::ink).lines(1),
                     Text("@" + review.author.handle).font(Caption).color(QvlColor::inkSecondary).lines(1)}),
             openAuthor)
          .buttonLook(PlainButton);
  const View dots = Icon("ellipsis.circle").color(QvlColor::inkSecondary);
  const View more = If(menu, [&] {
    return (qvlStatic ? dots : Menu(dots, menu).buttonLook(ToolbarButton))
        .fixed()
        .label("More about " + review.author.display_name)
        .tag("review-more");
  });
  const View stars = If(review.half_stars, [](std::uint8_t half) { return StarsView{half}; });

  // Stands in place of the body while a review marked as a spoiler is closed. Its click fills the
  // set, which opens the spans inside the text as well.
  const auto gate = [&] {
    return Button(Label("This review contains spoilers. Show it", "eye")
                      .fillWidth(Leading)
                      .padding(10)
                      .background(QvlColor::well, rounded(8)),
                  toggle)
        .buttonLook(PlainButton);
  };
  const auto spoilers = [&] {
    return Button(isOpen ? Label("Hide spoilers", "eye.slash") : Label("Show spoilers", "eye"), toggle)
        .buttonLook(PlainButton)
        .font(Caption)
        .color(QvlColor::accent);
  };
  return VStack(
             {.gap = 8, .align = Leading},
             {HStack({.align = Baseline}, {author, Spacer(), stars, more}),
              If(review.moderation_state == model::ModerationState::hidden,
                 [] { return Label("Hidden by moderators", "eye.slash").font(Caption).color(QvlColor::inkSecondary); }),
              review.spoiler && !isOpen ? gate() : View(ReviewBodyView{review.body, spans}),
              If(!review.spoiler && review.spoiler_spans > 0, spoilers),
              If(review.edited_at, [] { return Text("Edited").font(Caption2).color(QvlColor::inkSecondary); }),
              actions})
      .padding(Vertical, 6)
      .role(Role::group)
      .label("Review by " + review.author.display_name);
}

}  // namespace app
