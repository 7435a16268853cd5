// Arrangement, modifiers and the design system.
#include "app/gallery/gallery.h"
#include "app/ui/design/icons.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/placeholder.h"
#include "app/ui/design/samples.h"
#include "app/ui/design/toast_view.h"

namespace gallery {

// Sample pages that show arrangement, modifiers, colours, type, icons, covers and toasts. A page
// function assembles named views and hands them to examples(), which sets them under their names
// in one scrolling column; the icon page instead lays out its own lazy grid. Samples that react to
// the user keep their state in a small struct, so that an action or the mouse and the drawing
// share one value, while the toast page acts on the gallery's library model. box() is the tinted
// block of text that stands in wherever a sample needs something to arrange.
static View box(std::string text, Color color = QvlColor::accent) {
  return Text(std::move(text)).font(Callout).padding(10).background(color.opacity(0.18), rounded(6));
}

View Arrangements() {
  // The same ten tags serve two samples. Flow may break them over several lines, while
  // FirstThatFits gets them as one unbroken row and as its first candidate, followed by the two
  // short boxes for when that row is too wide. A tag added here changes both.
  const View words = ForEach(std::vector<std::string>{"Fantasy", "Travel", "To lend", "A longer tag", "Sea", "Essays",
                                                      "History", "Poems", "Letters", "Mystery"},
                             [](const std::string& tag) { return box(tag, CardTone::blue); });
  return examples(
      {{"Row with a spacer, column, layers",
        VStack({.gap = 12, .align = Leading},
               {HStack({box("First"), box("Second"), Spacer(), box("Last")}),
                HStack({.align = Top}, {VStack({.align = Leading}, {box("One"), box("Two, longer")}),
                                        ZStack(BottomTrailing, {box("Below").frame(160, 80).background(QvlColor::well),
                                                                box("Above", CardTone::violet)})})})},
       {"First baselines", HStack({.align = Baseline}, {Text("Title").serif(Display), Text("subtitle"), box("box")})},
       {"Equal heights", HStack({.equal = true}, {box("Short"), box("One\nTwo\nThree"), box("Two\nlines")})},
       {"Flow", Flow(8, {words})},
       {"The first that fits", FirstThatFits(Axis::horizontal, {HStack({words}), HStack({box("Too"), box("narrow")})})},
       {"Grid of labels and values",
        Grid(16, 8, {{"Published", "1848"}, {"Publisher", "T. C. Newby, London"}, {Divider()}, {"Pages", "492"}})},
       {"Proportion", Filled({}, QvlColor::well).aspect(16.0 / 9).frame(240)},
       {"A rail with buttons at its edges",
        Scroll(Axis::horizontal,
               HStack({.gap = 16}, {ForEach(std::vector<size_t>{0, 1, 2, 3, 4, 5, 6, 7, 8, 9, 10, 11},
                                            [](size_t i) {
                                              // The rail uses the fixed places 0 to 11, so books()
                                              // must have at least twelve entries. The width 96 is
                                              // given twice, once to the frame and once to the
                                              // cover style; change both together, or the style is
                                              // worked out for another size than the cover has.
                                              const Book& book = books()[i];
                                              return View(CoverPlaceholder{book.title, book.author})
                                                  .frame(96)
                                                  .with(qvlCoverStyle(96));
                                            })})
                   .padding(Vertical, 16),
               {.edgeButtons = true})}});
}

struct ModifiersPage {
  // The flags start opposite and flip together. At first the circle is 30 wide at offset 0 and the
  // box is there; one press makes the circle 60 wide at offset 240, turned by 180, and takes the
  // box away. A second press restores both.
  State<bool> moved{false}, shown{true};
  View body() const {
    const auto card = [](const char* text) {
      return Text(text).frame(110, 70).background(QvlColor::surface, rounded(10));
    };
    const Gradient warm{.stops = {{QvlColor::accent, 0}, {CardTone::gold, 1}}, .to = {1, 1}};
    // The action holds this, not copies of the flags, so it changes the same state that body()
    // reads. It may therefore run only while this struct is alive.
    const View toggle = Button("Move", [this] { moved = !moved, shown = !shown; });
    // Where a modifier stands decides what it covers. The opacity is put on the whole ZStack, so
    // the card and the circle fade as one picture and the card doesn't show through the circle. In
    // the motion sample the moved circle ends at 240 + 60 = 300, exactly the width of its row. The
    // row around the box that comes and goes has a fixed height of 40, so the page keeps its
    // height when the box is gone. Each animate() names the one flag whose change it follows.
    return examples(
        {{"Edges and shadows", Flow(24, {card("Border").border(QvlColor::rule, 1, rounded(10)),
                                         card("Dashed").border(QvlColor::accent, 1.5, rounded(10), 0, {5, 4}),
                                         card("Outside").border(QvlColor::accent, 2, rounded(12), 4),
                                         card("Shadow").shadow({}), card("Glass").glass(rounded(10))})},
         {"Fills and shapes",
          Flow(24, {Filled(rounded(10), warm).frame(70, 70), Filled(circle(), warm).frame(70, 70),
                    Filled(capsule(), QvlColor::well).frame(110, 40),
                    Stroked(arc(0, 0.7), QvlColor::accent, {.width = 6, .round = true}).frame(60, 60),
                    Filled(rounded(16, Top), CardTone::blue).frame(70, 70)})},
         {"As one layer",
          Flow(24,
               {ZStack({card("Half"), Filled(circle(), QvlColor::accent).frame(30, 30).offset(40, 20)}).opacity(0.5),
                card("Blurred").blur(3),
                card("Fades out").background(QvlColor::well).mask({.stops = {{Black, 0}, {Clear, 1}}, .to = {1, 0}})})},
         {"Moved, scaled, turned",
          Flow(24, {card("Offset").offset(0, 8), card("Scaled").scale(0.8), card("Turned").rotation(-6),
                    card("Clipped").background(QvlColor::well).clip(circle())})},
         {"Motion", VStack({.gap = 12, .align = Leading},
                           {toggle,
                            HStack({.gap = 0}, {Filled(circle(), QvlColor::accent)
                                                    .frame(moved ? 60 : 30, 30)
                                                    .offset(moved ? 240 : 0, 0)
                                                    .rotation(moved ? 180 : 0),
                                                Spacer()})
                                .frame(300, 40)
                                .animate(QvlMotion::standard, *moved),
                            HStack({If(shown, [] { return box("Comes and goes").transition({.from = Leading}); })})
                                .frame(Ideal, 40, Leading)
                                .animate(QvlMotion::emphasized, *shown)})}});
  }
};
View Modifiers() { return ModifiersPage{}; }

// --- The design system

View Colours() {
  // The thin border is needed because examples() paints the page in paper: without it the swatch
  // of that very colour would have no visible edge.
  const auto swatch = [](const char* name, Color color) {
    return VStack({.gap = 6}, {Filled(rounded(10), color).frame(96, 56).border(QvlColor::rule, 1, rounded(10)),
                               Text(name).font(Caption).color(QvlColor::inkSecondary)});
  };
  std::vector<View> cloth;
  // These titles aren't shown. They are just inputs for placeholderTint(), which picks the colour
  // of a cover from its title, so the squares show what different titles lead to. Nothing here
  // makes sure that the tints differ.
  for (const char* title : {"abc", "a", "b", "c", "d", "e", "f", "g"})
    cloth.push_back(Filled(rounded(6), placeholderTint(title)).frame(56, 56));
  return examples({{"Grounds", Flow(16, {swatch("paper", QvlColor::paper), swatch("surface", QvlColor::surface),
                                         swatch("well", QvlColor::well)})},
                   {"Inks", Flow(16, {swatch("ink", QvlColor::ink), swatch("inkSecondary", QvlColor::inkSecondary),
                                      swatch("inkTertiary", QvlColor::inkTertiary)})},
                   {"Lines", Flow(16, {swatch("rule", QvlColor::rule), swatch("edge", QvlColor::edge),
                                       swatch("coverEdge", QvlColor::coverEdge)})},
                   {"Accents", Flow(16, {swatch("accent", QvlColor::accent), swatch("onAccent", QvlColor::onAccent),
                                         swatch("red", QvlColor::red), swatch("orange", QvlColor::orange),
                                         swatch("green", QvlColor::green)})},
                   {"Cards", Flow(16, {swatch("green", CardTone::green), swatch("blue", CardTone::blue),
                                       swatch("violet", CardTone::violet), swatch("stone", CardTone::stone),
                                       swatch("gold", CardTone::gold)})},
                   {"Cloth", Flow(12, cloth)}});
}

View Letters() {
  // Title and Body stand in both tables, because a style alone doesn't choose the typeface: the
  // same value goes to font() for this table and to serif() for the next. Both tables are static,
  // so their entries stay in place for the whole run, whatever ForEach keeps of them.
  static constexpr std::pair<TextStyle, const char*> sans[] = {
      {LargeTitle, "Large Title"}, {Title, "Title"},    {Title2, "Title 2"},  {Title3, "Title 3"},
      {Headline, "Headline"},      {Body, "Body"},      {Callout, "Callout"}, {Subheadline, "Subheadline"},
      {Footnote, "Footnote"},      {Caption, "Caption"}};
  static constexpr std::pair<TextStyle, const char*> serif[] = {
      {Display, "Display"}, {Title, "Title"}, {Heading, "Heading"}, {Body, "Body"}, {Quote, "Quote"}};
  // A name is set in the very style it names, so the pairs in the tables must stay matched. The
  // weights all use Title3, which leaves the weight as the one thing that differs between them.
  return examples(
      {{"Serif, for what is read",
        VStack({.gap = 10, .align = Leading},
               {ForEach(serif, [](const auto& s) { return Text(s.second).serif(s.first); })})},
       {"Sans, for what is used", VStack({.gap = 10, .align = Leading},
                                         {ForEach(sans, [](const auto& s) { return Text(s.second).font(s.first); })})},
       {"Weights",
        HStack({.gap = 16},
               {Text("Regular").font(Title3, Weight::regular), Text("Medium").font(Title3, Weight::medium),
                Text("Semibold").font(Title3, Weight::semibold), Text("Bold").font(Title3, Weight::bold)})}});
}

View Icons() {
  // Fetched on the first visit and kept. Being static, the list can be used in the functions below
  // without a capture, and it is still there when the grid asks for a cell after this function has
  // returned.
  static const auto names = icons();
  // Items takes a count, a function for the key of a place and one that builds its cell. The key
  // is the icon's name and not its index, so the names have to be unique. The lazy grid can call
  // the builder for just the cells it needs, instead of building a view for each icon beforehand.
  const Items cells{
      names.size(), [](size_t i) { return std::string(names[i]); },
      [](size_t i) {
        // Names with several parts can be wider than a column of 110, so they may take two centred
        // lines. The gap between rows is larger than the one between columns, which keeps a
        // caption closer to its own icon than to the one below.
        return VStack(
            {.gap = 6},
            {Icon(std::string(names[i])).font({.size = 20}),
             Text(std::string(names[i])).font(Caption).color(QvlColor::inkSecondary).lines(2).textAlign(Center)});
      }};
  // The padding and the background are those of examples(), but its limit of 900 is left out, so a
  // wide window gets more columns.
  return Scroll(LazyGrid({.least = 110, .gap = 12, .row_gap = 20}, cells).padding(32)).background(QvlColor::paper);
}

// A cover with a hover flag of its own, so pointing at one cover doesn't lift its neighbours.
// onHover() writes the flag and the cover style reads it. The book is held by value, so the struct
// doesn't depend on where the book came from.
struct HoveredCover {
  Book book;
  double width;
  State<bool> hovering{false};
  View body() const {
    return View(CoverPlaceholder{book.title, book.author})
        .frame(width)
        .with(qvlCoverStyle(width, hovering))
        .onHover(hovering.bind());
  }
};

View Looks() {
  std::vector<View> covers;
  // The number of covers made so far picks the next book, and it is read before push_back() adds
  // the new one: width 168 gets books()[0], 118 gets books()[1], and 32 gets books()[5]. A further
  // width needs a further book.
  for (const double width : {168.0, 118.0, 90.0, 70.0, 56.0, 32.0})
    covers.push_back(HoveredCover{books()[covers.size()], width});
  // The words and numbers are fixed samples. “24 books”, for example, isn't counted from books(),
  // and the button of the section header does nothing.
  return examples(
      {{"Covers; the mouse lifts them", Flow(24, covers)},
       {"Section header", SectionHeader{"Recently Added", "24 books", [] {}}},
       {"Page section title", PageSectionTitle("Highlights", "12")},
       {"Progress", VStack({ProgressLine{0}, ProgressLine{42}, ProgressLine{100, "Finished"}}).limit({.max_w = 320})},
       {"Issue", IssueLabel("A title is needed.")},
       {"Fan", View(BookFanArt{{{"Persuasion", "Jane Austen"},
                                {"Middlemarch", "George Eliot"},
                                {"Little Women", "Louisa May Alcott"}},
                               118})
                   .frame(320)}});
}

View Toasts(Gallery& gallery) {
  // These are the toasts of the library model, the same ones that Stage hands to its ToastHost. A
  // button on this page therefore brings up a live toast over the stage, not inside the example.
  ToastCenter& toasts = gallery.library->toasts;
  // The id is looked up at the press and not when the page is built, so the request is for the
  // book that is last at that moment.
  const auto remove = [&gallery] { gallery.library->edits.requestDelete({gallery.fakes.library.books.back().id}); };
  // Draws a toast without going through ToastCenter, so it isn't queued and needs no host. The
  // symbol comes from the toast itself, while the caller picks the tint. Both callbacks are empty,
  // so pressing anything in the picture has no effect.
  const auto still = [](const ToastCenter::Toast& toast, Color tint) {
    return View(QvlToastView{toast.message, toast.symbol(), tint, toast.actionTitle, [] {}, [] {}})
        .limit({.max_w = 528})
        .environment(qvlStatic, true);
  };
  using Style = ToastCenter::Style;
  // The first example goes through the live model, the second only draws. The long failure text is
  // there to show how a message breaks within the width limit of 528, and the last toast has no
  // action title.
  return examples(
      {{"Removing, failing, telling",
        Flow(10, {Button("Delete a Book", remove),
                  Button("Fail", [&toasts] { toasts.failure({"That comment couldn't be sent.", true}, [] {}); }),
                  Button("Tell", [&toasts] { toasts.info("Imported 12 books", "import", "Show", [] {}); })})},
       {"As still pictures",
        VStack({.gap = 12, .align = Leading},
               {still({.message = "Deleted “Emma”", .style = Style::undo, .actionTitle = "Undo"}, QvlColor::accent),
                still({.message = "That comment couldn't be sent. Check your connection, then try again. What you "
                                  "wrote is kept until then.",
                       .style = Style::failure,
                       .actionTitle = "Retry"},
                      QvlColor::orange),
                still({.message = "Imported 12 books", .style = Style::info}, QvlColor::accent)})}});
}

}  // namespace gallery
