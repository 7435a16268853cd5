/*
 * Draws the cards for reviews and quotes, plus ReviewExcerpt, which NoteCard uses as well. What is
 * expanded, revealed or loading is kept in the TimelineModel under the item's id; the views here
 * read it and hand clicks back. Each card joins two sources: the TimelineEntry, for such things as
 * the book's title and the top comment, and the model's row found by `main_id`, for the text
 * itself.
 */
#include "app/ui/social/review_card.h"

#include "app/ui/design/texts.h"
#include "app/ui/timeline/card_parts.h"
#include "core/model/social/markdown.h"
#include "core/model/timeline/texts.h"

namespace app {

// --- Reviews

static View SpoilerVeil(bool loading, Action reveal) {
  // Bars stand in for the text, so no word of the review gets into this view. Their widths are
  // shares of the space given: at 400 they are 400, 368, 388 and 240 wide.
  const View lines = Geometry([](Size size) {
    const auto line = [&](double part) {
      return Filled(capsule(), QvlColor::inkSecondary.opacity(0.35)).frame(size.w * part, 9);
    };
    return VStack({.gap = 7, .align = Leading}, {line(1), line(0.92), line(0.97), line(0.6)}).blur(3);
  });
  const View words = (loading ? Label("Loading…", "hourglass") : Label("Contains spoilers — show", "eye"))
                         .font(Caption, Weight::semibold)
                         .color(QvlColor::ink)
                         .padding(Horizontal, 12)
                         .padding(Vertical, 6)
                         .background(QvlColor::surface, capsule())
                         .border(QvlColor::rule, 1, capsule());
  // 57 is the height of the bars, four of 9 and three gaps of 7, so a change to them has to be
  // carried over here.
  return Button(ZStack({lines.frame(Ideal, 57).padding(Vertical, 12), words}), std::move(reveal))
      .buttonLook(PlainButton)
      .label("This review contains spoilers. Show it");
}

static View quoteRule(const View& text) {
  return text.color(QvlColor::ink).padding(Leading, 16).overlay(Filled({}, QvlColor::accent).frame(2), Leading, false);
}

static constexpr std::string_view spoilerMark = "[spoiler]";

// Turns each spoiler mark into a hidden run: "He [spoiler] at sea" becomes "He ", a hidden run and
// " at sea". Each pass cuts the excerpt past the mark it found, which is what ends the loop. A
// mark at the very start gives an empty text run before it.
static View maskedExcerpt(std::string_view excerpt, std::vector<Run> runs = {}) {  // after `runs`
  for (std::size_t mark; (mark = excerpt.find(spoilerMark)) != excerpt.npos;) {
    // Copied into a string, so that the run does not depend on how long the caller's excerpt
    // lives.
    runs.push_back({.text = std::string(excerpt.substr(0, mark))});
    runs.push_back(hiddenSpoiler());
    excerpt.remove_prefix(mark + spoilerMark.size());
  }
  runs.push_back({.text = std::string(excerpt)});
  return Text(std::move(runs)).fixed(false, true);
}

static View TopCommentView(TimelineModel& model, const std::optional<model::FeedCommentPreview>& top) {
  return If(top, [&](const model::FeedCommentPreview& comment) {
    const std::string name = model::actor_label(comment.author);
    const View words = maskedExcerpt(comment.excerpt, {leadingName(name)})
                           .label(name + ' ' + model::hide_spoilers(comment.excerpt))
                           .font(Subheadline)
                           .color(QvlColor::inkSecondary);
    return HStack({.gap = 12, .align = Top}, {BadgedAvatar(model, comment.author, {}, 22), words.padding(Top, 3)})
        .padding(Horizontal, 12)
        .padding(Vertical, 10)
        .fillWidth(Leading)
        .background(QvlColor::well, QvlShape::tile);
  });
}

View ReviewExcerpt(TimelineModel& model, const core::Id& item, const model::ReviewedItem& posted) {
  const bool loading = model.loadingReview->contains(item), revealed = model.revealed->contains(item);
  // Copies the id, as a click comes after this call has returned. The model is held by reference
  // and has to outlive the action.
  const Action toggle = [&model, item] { model.toggleSpoilers(item); };
  const View spoilers =
      CardLink(revealed ? Label("Hide spoilers", "eye.slash") : Label("Show spoilers", "eye"), toggle);

  // Both are needed: a review that is loaded but not expanded keeps its short form, and so does
  // one that is expanded while its body is not there yet.
  const auto loaded = model.fullReviews->find(item);
  if (loaded != model.fullReviews->end() && model.expanded->contains(item)) {
    const model::Review& full = loaded->second;
    // `spoiler` covers the review as a whole, `spoiler_spans` counts passages within it. The one
    // `revealed` flag answers for both, so lifting the veil opens the passages too.
    if (full.spoiler && !revealed) return SpoilerVeil(loading, toggle);
    // A click on one hidden passage is the same as "Show spoilers".
    const Binding<Spans> shown{[spans = revealed ? allSpans(full.body) : Spans()] { return spans; },
                               [toggle](const Spans&) { toggle(); }};
    return Group({quoteRule(ReviewBodyView{.text = full.body, .revealed = shown, .font = serifFont(Body)}),
                  If(full.spoiler_spans > 0, [&] { return spoilers.padding(Leading, 16); })});
  }
  // `revealed` is not asked here: a post marked as a spoiler stays veiled until the full body
  // takes its place above.
  if (posted.spoiler) return SpoilerVeil(loading, toggle);
  const std::string excerpt = posted.excerpt.value_or("");
  if (excerpt.empty()) return {};
  const View more = CardLink(loading ? "Loading…" : "Read the full review →", [&model, item] { model.expand(item); });
  // The excerpt has marks where the passages would be, so it stays masked even when `revealed` is
  // set. Both links are disabled while loading, which keeps a second click from asking again.
  return VStack(
      {.gap = 8, .align = Leading},
      {quoteRule(maskedExcerpt(excerpt).serif(Body).lines(6).label(model::hide_spoilers(excerpt))),
       Flow(16, {more, excerpt.contains(spoilerMark) ? spoilers : View()}).disabled(loading).padding(Leading, 16)});
}

View ReviewPostCard(const EntryParts& card) {
  const model::TimelineEntry& entry = card.entry;
  const View book = HStack({.gap = 16, .align = Top},
                           {VStack({.gap = 4, .align = Leading}, {card.title(), CardStars(entry.half_stars, 14)}),
                            Spacer(), card.cover(56)});
  // The row may be missing, and its item may be of another kind. Both end in a null pointer below,
  // and the card then goes without the review's text.
  const model::TimelineRow* const row = card.model.row(entry.main_id);
  const View review =
      If(row ? std::get_if<model::ReviewedItem>(&row->item.kind) : nullptr,
         [&](const model::ReviewedItem& posted) { return ReviewExcerpt(card.model, entry.main_id, posted); });
  return VStack({.gap = 16, .align = Leading},
                {card.who, book, review, TopCommentView(card.model, entry.top_comment),
                 CardBar({card.like, CardComments{&card.model, entry.main_id}, If(entry.offers_want_to_read, [&] {
                            return WantToReadButton{&card.model, entry.work_id};
                          })})});
}

// --- Quotes

namespace {
struct SaveQuoteButton {
  TimelineModel* model;
  model::TimelineEntry entry;
  bool operator==(const SaveQuoteButton&) const = default;

  View body() const {
    // Once saved, a plain label takes the button's place, so the quote cannot be saved a second
    // time from here.
    if (model->isSaved(entry)) return Label("In your highlights", "checkmark").color(CardTone::green);
    const Action save = [this] { model->saveQuote(entry); };
    return FirstThatFits(Axis::horizontal, {CardBarButton("Save to my highlights", "bookmark", save),
                                            CardBarButton("Save", "bookmark", save).label("Save to my highlights")});
  }
};
}  // namespace

static View passage(const std::string& text) {
  // A glyph of size 56 in a frame 30 high, drawn 16 above its place. As the stack has no gap, the
  // passage starts right below those 30.
  const View mark = Text("“")
                        .font(qvlFixed({.size = 56, .family = Family::serif}))
                        .color(QvlColor::accent)
                        .offset(0, -16)
                        .frame(Ideal, 30, TopLeading)
                        .silent();
  return VStack({.gap = 0, .align = Leading},
                {mark, Text(text).serif(Title, Weight::regular).italic().color(QvlColor::ink).fixed(false, true)});
}

// With what its reader says of it.
static View quoted(TimelineModel& model, const model::QuotedItem& quote, const std::string& text) {
  // The task on the passage asks the model for this comment under the quote's id. Until there is
  // an entry, or if its text is empty, the passage stands alone.
  const auto said = model.quoteComments->find(quote.quote_id);
  const bool hasComment = said != model.quoteComments->end() && !said->second.empty();
  return Group({passage(text).task(quote.quote_id, [&model, id = quote.quote_id] { model.loadQuoteComment(id); }),
                If(hasComment, [&] { return ReviewBodyView{said->second}; })});
}

// Empty for another kind of item, for a spoiler and for a quote without text, so callers need a
// single test before they show or share the passage.
std::string openPassage(const model::FeedItem& item) {
  const auto* const quote = std::get_if<model::QuotedItem>(&item.kind);
  return quote && !quote->spoiler ? quote->text.value_or("") : "";
}

View QuoteCard(const EntryParts& card) {
  const model::TimelineEntry& entry = card.entry;
  const model::TimelineRow* const row = card.model.row(entry.main_id);
  const std::string text = row ? openPassage(row->item) : "";
  const View words = If(row, [&] {
    // A text that is not empty came from openPassage and so proves that the row holds a
    // QuotedItem, which is why std::get cannot throw here.
    return text.empty() ? Label("This quote has spoilers.", "eye.slash").font(Subheadline).color(QvlColor::inkSecondary)
                        : quoted(card.model, std::get<model::QuotedItem>(row->item.kind), text);
  });
  const View cover = BookCover{.work = entry.work_id, .title = entry.work_title, .width = 32, .showsTitle = false};
  const View book =
      HStack({.gap = 12}, {cover.frame(32, 48).silent(),
                           VStack({.gap = 2, .align = Leading},
                                  {Text(entry.work_title).font(Subheadline, Weight::semibold).color(QvlColor::ink),
                                   CardCaption(entry.source_line)}),
                           Spacer()});
  const auto sharing = [&] {
    const std::string shared = inQuotes(text) + " — " + entry.work_title;
    return Group(
        {ShareButton(Label("Share", "square.and.arrow.up"), [shared] { return std::vector<Drag>{{.text = shared}}; })
             .buttonLook(PlainButton)
             .fixed(),
         Spacer(), If(!entry.is_mine, [&] { return SaveQuoteButton{&card.model, entry}; })});
  };
  return VStack({.gap = 16, .align = Leading},
                {card.who, words, Button(book.textAlign(Leading), card.openBook()).buttonLook(PlainButton),
                 TopCommentView(card.model, entry.top_comment),
                 CardBar({card.like, CardComments{&card.model, entry.main_id, false}, If(!text.empty(), sharing)})});
}

}  // namespace app
