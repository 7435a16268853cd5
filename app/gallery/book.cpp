/*
 * Builds the page of one book out of views. BookScreen::body hands its model to a BookPage, which
 * chooses between a wide and a compact arrangement and stacks the hero, the description with the
 * highlights, and the details. The model is the only state: views read its properties while they
 * are built, and button actions hold the shared pointer and write to it, so the model lives as
 * long as a button that may change it.
 */
#include "app/gallery/book.h"

#include "app/ui/design/looks.h"
#include "app/ui/design/placeholder.h"
#include "core/base/text.h"

namespace gallery {

// The last group depends on model->linked. Its button sets that to false, so the next time the
// menu is built the divider and the entry are both gone; nothing on this page sets it back. The
// action copies the shared pointer because it runs long after this function has returned.
static View more(const std::shared_ptr<BookModel>& model) {
  return Menu(Icon("ellipsis"), {Button(Label("Edit Details…", "pencil"), [] {}),
                                 Button(Label("Show in Library", "books.vertical"), [] {}),
                                 If(model->linked,
                                    [&] {
                                      return Group({Divider(), Button(Label("Not This Book", "link.badge.plus",
                                                                            "Use the file's own details instead"),
                                                                      [model] { model->linked = false; })});
                                    })})
      .label("More actions")
      .with(qvlPill())
      .fixed();
}

static View stars(const std::shared_ptr<BookModel>& model) {
  std::vector<View> all;
  // Stars up to the rating take the accent colour and the others a faint ink: a rating of 4 gives
  // four bright stars and one pale one.
  for (int i = 1; i <= 5; ++i)
    all.push_back(Icon("star.fill").color(i <= model->rating ? QvlColor::accent : QvlColor::inkTertiary.opacity(0.45)));
  // The menu lists five stars first and sets a rating directly, where a click on the pill can only
  // step through them.
  std::vector<View> choices;
  for (int i = 5; i > 0; --i)
    choices.push_back(Button(std::to_string(i) + (i == 1 ? " star" : " stars"), [model, i] { model->rating = i; }));
  // A click moves on by one and wraps: 4 % 5 + 1 is 5, then 5 % 5 + 1 is 1. A rating of 0 would
  // become 1, so clicking does not lead back to "no rating".
  return Button(HStack({.gap = 3}, all), [model] { model->rating = model->rating % 5 + 1; })
      .contextMenu(Group(choices))
      .label("Your rating")
      .value(std::to_string(model->rating) + " of 5 stars")
      .with(qvlPill())
      .fixed();
}

// Offers the same seven pills twice and lets FirstThatFits choose: one row if the width allows it,
// otherwise a row of three above a row of four. The alignment matters only for the two rows, which
// differ in length.
static View actions(const std::shared_ptr<BookModel>& model, Align align) {
  // Each string is both the stored value and the text shown. hero() compares the status with
  // "Reading" letter by letter, so a new wording here must be changed there too. Capturing by
  // reference is fine because the lambda is called before actions() returns.
  const auto status = [&] {
    std::vector<Choice<std::string>> all;
    for (const char* one : {"Want to Read", "Reading", "Read", "Set Aside"}) all.push_back({one, one});
    return Picker<std::string>("", model->status.bind(), all).with(qvlPill()).fixed();
  };
  const auto pill = [](const char* text, const char* symbol, bool prominent = false) {
    return Button(Label(text, symbol), [] {}).with(qvlPill({.prominent = prominent})).fixed();
  };
  const Views first{pill("Continue", "book", true), status(), pill("Shelves", "bookmark")};
  const Views second{pill("Buy", "cart"), stars(model), pill("Send", "arrow.up.forward.app"), more(model)};
  Views both = first;
  both.insert(both.end(), second.begin(), second.end());
  return FirstThatFits(Axis::horizontal,
                       {HStack({.gap = 12}, both), VStack({.gap = 12, .align = align},
                                                          {HStack({.gap = 12}, first), HStack({.gap = 12}, second)})});
}

// Wide, the cover is 232 across and stands to the left of the text, both resting on the same lower
// edge. Compact, it is 168 across and sits above centred text. The one flag decides the alignment,
// the cover's width and the stack used at the end, so these change together.
static View hero(const std::shared_ptr<BookModel>& model, bool wide) {
  const Book& book = model->book;
  const Align align = wide ? Leading : Center;
  const double width = wide ? 232 : 168;
  const View cover = View(CoverPlaceholder{book.title, book.author}).frame(width).with(qvlCoverStyle(width));
  const View facts = HStack({Icon("star.fill", IconSize::small).color(QvlColor::accent),
                             Text("4.5").font(Subheadline, Weight::semibold).color(QvlColor::ink), Text("(1204)"),
                             Text("·").color(QvlColor::inkTertiary), Text("1848  ·  EPUB, 1.2 MB")})
                         .font(Subheadline)
                         .color(QvlColor::inkSecondary)
                         .combine();
  // The progress line is there only while the status is "Reading". Its bar follows model->percent
  // but its words are fixed: 131 of 312 pages is 42 %, which matches the model's starting value
  // and no other.
  const View text =
      VStack({.gap = 12, .align = align},
             {Text(core::upper("Yorkshire Novels · Book 2"))
                  .font(Caption, Weight::semibold)
                  .tracking(1)
                  .color(QvlColor::accent),
              Text(book.title).serif(Display).color(QvlColor::ink).fixed(false, true).heading(),
              Text({{.text = "by ", .color = QvlColor::inkSecondary}, {.text = book.author, .action = [] {}}})
                  .serif(Heading, Weight::regular),
              facts,
              If(*model->status == "Reading",
                 [&] { return View(ProgressLine{model->percent, "Page 131 of 312"}).limit({.max_w = 320}); }),
              actions(model, align).padding(Top, 8)})
          .textAlign(align);
  // The spacer takes the width that is left over, which keeps cover and text at the leading edge
  // once the text has reached its limit of 560.
  if (wide)
    return HStack({.gap = 32, .align = Bottom},
                  {cover, text.limit({.max_w = 560, .align = Leading}).padding(Bottom, 8), Spacer()})
        .padding(Top, 48);
  return VStack({.gap = 24}, {cover, text}).fillWidth().padding(Top, 24);
}

static View about(const std::shared_ptr<BookModel>& model) {
  const bool open = model->description;
  return VStack({.gap = 12, .align = Leading},
                {PageSectionTitle("About"),
                 Text("A young widow moves with her son into a lonely hall that has stood empty for years. The "
                      "neighbours talk; one of them falls in love with her, and is given the diary in which she has "
                      "written down why she left her husband and took a name that is not her own.\n\nFew novels of "
                      "their time speak so plainly of drink, of money and of what a wife may keep. It sold out within "
                      "weeks and was called coarse and brutal, and its author answered in the preface to the second "
                      "edition that she wished to tell the truth.")
                     .serif(Body)
                     .color(QvlColor::ink)
                     .selectable()
                     .lines(open ? 0 : 4)
                     .fixed(false, true),
                 Button(open ? "Show Less" : "Read More", [model, open] {
                   // Writes the opposite of what was shown when the button was built instead of
                   // flipping the stored value, so a second click before the page is rebuilt
                   // changes nothing further.
                   model->description = !open;
                 }).buttonLook(BorderlessButton)});
}

static View highlights() {
  // The leading padding of 16 makes room for the gold bar, 3 wide, which is laid over that edge
  // and takes its height from the quotation.
  const auto one = [](const char* text, const char* place) {
    return VStack({.gap = 6, .align = Leading}, {Text(text).serif(Quote).color(QvlColor::ink).fixed(false, true),
                                                 Text(place).font(Caption).color(QvlColor::inkTertiary)})
        .padding(Leading, 16)
        .overlay(Filled(capsule(), CardTone::gold).frame(3, Ideal), Leading, false);
  };
  // The "2" in the title is written by hand and has to change along with the quotations below it.
  return VStack({.gap = 16, .align = Leading},
                {PageSectionTitle("Highlights", "2"),
                 one("He that dares not grasp the thorn should never crave the rose.", "Chapter 10 · Page 88"),
                 one("All our talents increase in the using.", "Chapter 23 · Page 201")});
}

static View details() {
  // Gives two cells, label and value, for one row of the grid. Only the value keeps its full
  // height, so a long one may wrap.
  const auto row = [](const char* label, const char* value) {
    return Views{Text(label).color(QvlColor::inkSecondary), Text(value).fixed(false, true)};
  };
  return VStack({.gap = 12, .align = Leading},
                {PageSectionTitle("Details"),
                 Grid(16, 10,
                      {row("Published", "1848"), row("Publisher", "T. C. Newby, London"), row("Language", "English"),
                       row("File", "EPUB, 1.2 MB"), row("Shelves", "Classics, To lend")})
                     .font(Callout)});
}

struct BookPage {  // evaluated where it stands: its width counts
  std::shared_ptr<BookModel> model;
  View body() const {
    // Read once, so that the hero and the part below it cannot disagree about the arrangement.
    const bool wide = wideLayout;
    const View text = VStack({.gap = 48, .align = Leading}, {about(model), highlights()});
    const View below =
        wide ? HStack({.gap = 48, .align = Top}, {text.limit({.max_w = QvlTokens::readingWidth}), details().frame(300)})
             : VStack({.gap = 48, .align = Leading}, {text, details()});
    // The tint comes from the title, and fades from 0.22 to nothing over the top 480. It lies
    // behind the content inside the scroll view, so it moves away with it, and it is added after
    // fillWidth() so that it reaches past the page's greatest width to both edges.
    const Color tint = placeholderTint(model->book.title);
    return Scroll(
               VStack({.gap = 48, .align = Leading}, {hero(model, wide), below})
                   .padding(Horizontal, wide ? QvlSpace::pageWide : QvlSpace::pageCompact)
                   .padding(Bottom, 48)
                   .limit({.max_w = QvlTokens::pageWidth})
                   .fillWidth()
                   .background(
                       Filled({}, Gradient{.stops = {{tint.opacity(0.22), 0}, {tint.opacity(0), 1}}}).frame(Ideal, 480),
                       Top))
        .background(QvlColor::paper);
  }
};

View BookScreen::body() const { return BookPage{model}; }

}  // namespace gallery
