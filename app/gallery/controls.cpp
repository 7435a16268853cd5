// Every control in each of its states.
#include "app/gallery/gallery.h"

#include <algorithm>
#include <tuple>
#include "app/ui/design/looks.h"

namespace gallery {

// For controls that are here for their looks alone.
static void nothing() {}

// Gives every control a least height of 36, scaled with the size of the letters, so that small and
// large ones on the same line take up equal room. Flow starts a new line when the width runs out.
static View inRow(const Views& all) {  // of different heights, and as many lines as it takes
  return Flow(10, {ForEach(all, [](const View& one) { return one.limit({.min_h = 36 * letterGrowth()}); })});
}

// --- Buttons and menus

struct ButtonsPage {
  // One counter for all the rows, shown in the first heading, so that a press in any look can be
  // seen to arrive. The actions below hold a pointer to the page, not a copy of it, and write its
  // State from const methods.
  State<int> presses{0};
  State<bool> mark{true};
  State<std::string> order{"Title"};

  // The same five buttons for each look, which is set once on the whole row. The disabled one has
  // the counting action too, so the heading would show it if a press got through.
  View row(ButtonLook look) const {
    const auto press = [this] { presses = presses + 1; };
    return inRow({Button("Normal", press), Button(Label("With Icon", "plus"), press),
                  Button(Icon("gearshape"), press).label("Settings").tooltip("An icon needs a tooltip"),
                  Button("Delete", press, ButtonRole::destructive), Button("Disabled", press).disabled()})
        .buttonLook(look);
  }
  // Built anew for each of the five places that open it, yet all of them are bound to the same
  // mark and order: a tick set in one menu is there in the others, and in the context menu.
  View menu() const {
    return Group(
        {Button(Label("Open Book", "book"), nothing).shortcut("Ctrl+O"),
         Button(Label("Send to Device", "arrow.up.forward.app", "12 books, 34 MB"), nothing), Divider(),
         Toggle("Show Covers", mark.bind()),
         Picker<std::string>("Sort By", order.bind(), {{"Title", "Title"}, {"Author", "Author"}, {"Added", "Added"}}),
         Menu(Label("Shelves", "books.vertical"), {Button("Classics", nothing), Button("To lend", nothing)}), Divider(),
         Button(Label("Delete…", "trash"), nothing, ButtonRole::destructive), Button("Disabled", nothing).disabled()});
  }
  View body() const {
    const auto sizes = [](ControlSize size, const char* name) { return Button(name, nothing).controlSize(size); };
    const auto press = [this] { presses = presses + 1; };
    // Sharing takes a function instead of a value, so what is shared need not exist before it is
    // asked for.
    return examples(
        {{"Pressed " + std::to_string(presses) + " times. Bordered, as delivered", row(BorderedButton)},
         {"Prominent", row(ProminentButton)},
         {"Borderless", row(BorderlessButton)},
         {"Plain", row(PlainButton)},
         {"Of toolbars", row(ToolbarButton)},
         {"Sizes", inRow({sizes(ControlSize::mini, "Mini"), sizes(ControlSize::small, "Small"),
                          sizes(ControlSize::regular, "Regular"), sizes(ControlSize::large, "Large")})},
         {"Pills",
          inRow({Button(Label("Continue", "book"), press).with(qvlPill({.prominent = true})),
                 Button("Shelves", press).with(qvlPill()), Menu("Reading", menu()).with(qvlPill()),
                 Button(Label("Want to read", "plus"), press).with(qvlPill({.size = Pill::card, .prominent = true})),
                 Button("Join", press).with(qvlPill({.size = Pill::card})),
                 Button("Disabled", press).with(qvlPill()).disabled()})},
         {"Menus. The text below has one too",
          inRow({Menu("Actions", menu()), Menu(Icon("ellipsis"), menu()).label("More"),
                 Menu("Disabled", menu()).disabled()})},
         {"Context menu", Text("Right click, or focus and Shift+F10")
                              .padding(16)
                              .border(QvlColor::rule, 1, rounded(8), 0, {4, 3})
                              .focusable()
                              .contextMenu(menu())},
         {"Link and share", HStack({Link("quarrendel.example", "https://quarrendel.example"),
                                    ShareButton(Label("Share", "square.and.arrow.up"),
                                                [] { return std::vector<Drag>{{.text = "“Call me Ishmael.”"}}; })})}});
  }
};
View Buttons() { return ButtonsPage{}; }

// --- Choices

struct ChoicesPage {
  // Each value is shared by several controls, which makes the looks easy to compare: a drives
  // "Show finished books", "Sync" and "Bold" at once, b their neighbours. c is bound to disabled
  // toggles only, so it stays on.
  State<bool> a{true}, b{false}, c{true};
  // Each start value has to equal the first string of one of its picker's choices, the stored
  // value, and not the second, which is the text shown: "Daily" is stored where "Every day" is
  // read.
  State<std::string> size{"Medium"}, layout{"Grid"}, when{"Daily"};
  State<std::vector<std::string>> tags{std::vector<std::string>{"sea", "to lend", "summer"}};

  View body() const {
    const std::vector<Choice<std::string>> sizes{{"Small", "Small"}, {"Medium", "Medium"}, {"Large", "Large"}};
    const std::vector<Choice<std::string>> times{{"Daily", "Every day"}, {"Weekly", "Once a week"}, {"Never", "Never"}};
    // The toggle that is disabled and off needs no State: a constant binding gives it a value that
    // cannot change. Both pickers in segments share layout, so the disabled one follows the other,
    // but it has no "Board" to show when that is chosen.
    return examples(
        {{"Check boxes", VStack({.gap = 2, .align = Leading},
                                {Toggle("Show finished books", a.bind()), Toggle("Show samples", b.bind()),
                                 Toggle("Disabled, on", c.bind()).disabled(),
                                 Toggle("Disabled, off", Binding<bool>::constant(false)).disabled()})},
         {"Switches",
          HStack({.gap = 24}, {Toggle("Sync", a.bind(), ToggleLook::onOff), Toggle("Off", b.bind(), ToggleLook::onOff),
                               Toggle("Disabled", c.bind(), ToggleLook::onOff).disabled()})},
         {"Buttons that stay down",
          HStack({Toggle("Bold", a.bind(), ToggleLook::button), Toggle("Italic", b.bind(), ToggleLook::button)})},
         {"Picker as a menu", Picker<std::string>("Text size", size.bind(), sizes)},
         {"In lines", Picker<std::string>("Remind me", when.bind(), times, PickerLook::lines)},
         {"In segments",
          Picker<std::string>(
              "Layout", layout.bind(),
              {{"Grid", Label("Grid", "square.grid.2x2")}, {"Table", Label("Table", "tablecells")}, {"Board", "Board"}},
              PickerLook::segments)},
         {"Disabled",
          Picker<std::string>("Layout", layout.bind(), {{"Grid", "Grid"}, {"Table", "Table"}}, PickerLook::segments)
              .disabled()},
         {"Tags", FlowTags{tags.bind()}}});
  }
};
View Choices() { return ChoicesPage{}; }

// --- Fields

struct FieldsPage {
  // name is bound to five fields, so typing in one of them changes the others, the disabled one
  // included. The other texts have a field each.
  State<std::string> name{"Ada"}, empty{}, search{"austen"}, secret{"correct horse"}, note{"One line\nand another"};
  // Optional, so that the field can also stand for no number at all, which is not the same as 0.
  State<std::optional<double>> pages{312.0};
  State<int> sent{0};

  View body() const {
    // Keeps the text fields from growing with the window. The number field is given a fixed width
    // of 120 instead, as its content is short.
    const auto wide = [](const View& field) { return field.limit({.max_w = 360}); };
    return examples(
        {{"One line. Return pressed " + std::to_string(sent) + " times",
          wide(Field(name.bind(), {.hint = "Name", .submit = [this] { sent = sent + 1; }}))},
         {"Empty", wide(Field(empty.bind(), {.hint = "Email"}))},
         {"With a problem", VStack({.gap = 6, .align = Leading}, {wide(Field(name.bind(), {.hint = "Handle"})),
                                                                  IssueLabel("That handle is taken.")})},
         {"Search", wide(Field(search.bind(), {.hint = "Search books, authors", .search = true}))},
         {"Secret", wide(Field(secret.bind(), {.hint = "Password", .secure = true}))},
         {"Number", NumberField(pages.bind(), {.hint = "Pages", .least = 1}).frame(120)},
         {"Grows from 2 to 6 lines", wide(Field(note.bind(), {.hint = "Note", .from = 2, .to = 6}))},
         {"Plain", wide(Field(name.bind(), {.hint = "Name", .plain = true}))},
         {"With a frame of its own",
          wide(FieldFrame(
              HStack({Icon("person").silent(), Field(name.bind(), {.hint = "Name", .plain = true})}).padding(12),
              ColorRole::surface, rounded(12), ColorRole::rule))},
         {"Disabled", wide(Field(name.bind(), {.hint = "Name"})).disabled()}});
  }
};
View Fields() { return FieldsPage{}; }

// --- Values and progress

struct ValuesPage {
  // The disabled slider and stepper are bound to the same size and year as the working ones above
  // them, so they can be seen to follow without taking input. year is a double because the stepper
  // is bound to one.
  State<double> size{18}, year{1998}, part{0.4};
  State<int> released{0};
  // Shared by both date fields, so a day picked in one moves the other. The number is too large
  // for 32 bits.
  State<int64_t> day{1'700'000'000'000};
  State<bool> open{true};

  View body() const {
    // The year is cut to an int for its label, since std::to_string would print a double as
    // "1998.000000". "Read On" adds a quarter and stops at 1: 0.4, 0.65, 0.9, then 1 instead of
    // 1.15. The press after that starts again at 0. ProgressBar takes the fraction itself,
    // ProgressLine whole per cent, so 0.4 is passed to it as 40.
    return examples(
        {{"Slider. Released " + std::to_string(released) + " times",
          Slider("Text size", size.bind(), 10, 40, 1, [this] { released = released + 1; }).limit({.max_w = 360})},
         {"Stepper", Stepper("Year: " + std::to_string(int(year)), year.bind(), 1900, 2100)},
         {"Disabled", VStack({.align = Leading}, {Slider("Text size", size.bind(), 10, 40).limit({.max_w = 360}),
                                                  Stepper("Year", year.bind(), 1900, 2100)})
                          .disabled()},
         {"Day", DateField("Finished", day.bind())},
         {"Day and time", DateField("Meets", day.bind(), {.time = true, .zone = "Europe/Berlin"})},
         {"Progress", VStack({.gap = 16, .align = Leading},
                             {HStack({.gap = 16}, {Spinner().controlSize(ControlSize::small), Spinner(),
                                                   Spinner().controlSize(ControlSize::large)}),
                              ProgressBar(part), ProgressLine{int(part * 100)}, ProgressLine{72, "Page 224 of 312"},
                              Button("Read On", [this] { part = part >= 1 ? 0 : std::min(1.0, part + 0.25); })})
                          .limit({.max_w = 360, .align = Leading})},
         {"Disclosure",
          Disclosure("More about this book", open.bind(),
                     Text("It was written in 1848 and printed in three volumes.").padding(Leading, 22))}});
  }
};
View Values() { return ValuesPage{}; }

// --- Texts

View Texts() {
  // One passage for four of the examples, long enough to wrap at their widths, so that the
  // differences seen come from the limits and the alignment and not from the words.
  const std::string lorem =
      "The fog came up the river before the lamps were lit, and by six nobody on the bridge could see the water. "
      "She counted her steps, as she had been taught, and stopped at four hundred and twelve.";
  const Color yellow = Color::pair(0xF2C94C, 0xC4A340, 0.38);
  return examples(
      {{"Runs", Text({{.text = "A text may be "},
                      {.text = "bold", .weight = Weight::bold},
                      {.text = ", "},
                      {.text = "slanted", .italic = true},
                      {.text = ", "},
                      {.text = "marked", .background = yellow},
                      {.text = ", "},
                      {.text = "linked", .color = QvlColor::accent, .link = "https://quarrendel.example"},
                      {.text = " and "},
                      {.text = "hidden until it is clicked", .masked = true},
                      {.text = "."}})
                    .font(Title3, Weight::regular)
                    .fixed(false, true)},
       {"Can be selected",
        Text(lorem).serif(Body).selectable().limit({.max_w = 480, .align = Leading}).fixed(false, true)},
       {"Two lines", Text(lorem).lines(2).limit({.max_w = 320, .align = Leading})},
       {"Shrinks to 60 % before it is cut", Text("Twenty Thousand Leagues Under the Seas")
                                                .serif(Title)
                                                .lines(1)
                                                .shrink(0.6)
                                                .limit({.max_w = 300, .align = Leading})},
       {"Centred and trailing",
        VStack({.gap = 12}, {Text(lorem).textAlign(Center).limit({.max_w = 320}).fixed(false, true),
                             Text(lorem).textAlign(Trailing).limit({.max_w = 320}).fixed(false, true)})},
       {"Digits of one width",
        VStack({.gap = 2, .align = Trailing}, {Text("1,111.11").equalDigits(), Text("9,908.80").equalDigits()})},
       {"Other scripts", Text("Θάλασσα · Море · 海 · بحر · ים · समुद्र · ทะเล").font(Title3, Weight::regular)},
       {"While loading",
        VStack({.gap = 6, .align = Leading}, {Text("A title of a book").serif(Heading), Text("Its author")})
            .redacted()}});
}

// --- Lists, tables, forms

struct ListsPage {
  // Selections are kept as row ids, not positions. "b" is the id of "Pears" in the first list.
  State<std::string> one{"b"};
  State<Ids> many{Ids{"1", "3"}};
  State<std::vector<std::string>> order{std::vector<std::string>{"Middlemarch", "Emma", "Kim", "Walden", "Dracula"}};
  State<std::string> opened{};

  // The height is fixed at 320 while the width is left open, so a list of 20,000 rows takes no
  // more of the page than one of five and has to scroll within its frame.
  View framed(const View& list) const {
    return list.frame(Ideal, 320).background(QvlColor::surface, rounded(10)).border(QvlColor::rule, 1, rounded(10));
  }
  View body() const {
    // The ids run on from "a" to "e" across both sections. They must differ within the whole list,
    // because the selection stores the id without its section.
    const View first = List(one.bind(), {Section("Fruits", {Row("a", Label("Apples", "tag"), 3), Row("b", "Pears"),
                                                            Row("c", Label("Plums", "tag", "From the garden"))}),
                                         Section("Others", {Row("d", "Nuts"), Row("e", "Bread", 12)}, "A footer")});
    // The rows are given as a count and a function that makes the text of one index, so no vector
    // of 20,000 views is built here. Indices start at 0 and the text at 1: index 0 reads "Row 1".
    const View second =
        List(many.bind(), {Rows({20'000, {}, [](size_t i) { return Text("Row " + std::to_string(i + 1)); }})},
             {.open = [this](const std::string& id) { opened = id; },
              .menu =
                  [](const Ids& ids) {
                    // The menu is given the ids it is opened for, so its text can name their
                    // number. The button itself deletes nothing.
                    return Group({Button("Delete " + std::to_string(ids.size()) + " rows", nothing)});
                  }});
    // An empty binding stands in for the selection, as this list is only about order. Each string
    // is both the id and the text of its row, so the titles have to differ.
    const View third = List(Binding<Ids>{}, {ForEach(*order, [](const std::string& s) { return Row(s, s); })},
                            {.reorder = [this](size_t from, size_t to) {
                              // Takes the title out first and then puts it in, so "to" is a
                              // position in the list without it. From 0 to 2, "Middlemarch" is
                              // removed, leaving Emma, Kim, Walden, Dracula, and goes in after
                              // Kim, where its index is 2 again.
                              order.edit([&](auto& all) {
                                // Copied before erase, which destroys or overwrites the element.
                                // "from" is not checked, so it must be a valid index.
                                const std::string moved = all[from];
                                all.erase(all.begin() + long(from));
                                // The size is read after the removal: with five titles, 4 is the
                                // last position allowed, and a larger "to" is brought down to it
                                // and puts the title at the end.
                                all.insert(all.begin() + long(std::min(to, all.size())), moved);
                              });
                            }});
    // Stays empty until a row is opened, and the heading then leaves out its second sentence.
    const std::string last = *opened;
    return examples({{"One can be selected", framed(first)},
                     {last.empty() ? "Many of 20,000" : "Many of 20,000. Opened " + last, framed(second)},
                     {"Can be put in order, by mouse or with Alt+Up and Alt+Down", framed(third)}});
  }
};
View Lists() { return ListsPage{}; }

struct TablesPage {
  // Holds the ids of books, not row numbers, so the same books stay selected when the sorting
  // changes.
  State<Ids> selected{};
  State<SortOrder> sort{SortOrder{"title", true}};
  State<std::string> columns{};

  View body() const {
    // Maps a row of the table to an index in books(), which itself is not reordered. The 500 must
    // not exceed the number of books made there. Parentheses are needed: braces would make a
    // vector with the single element 500.
    std::vector<size_t> order(500);
    for (size_t i = 0; i < order.size(); ++i) order[i] = i;
    const SortOrder by = sort;
    // A key is compared from left to right. By year it is year, title, index, so "Bleak House"
    // comes before "Villette", both of 1853. By author or title the year is 0 for every book and
    // has no say. Any other column sorts by title. The index comes last because made-up titles and
    // authors repeat, and it gives equal ones a definite order.
    const auto key = [&](size_t i) {
      const Book& book = books()[i];
      return std::tuple(by.column == "year" ? book.year : 0, by.column == "author" ? book.author : book.title, i);
    };
    // Descending swaps the two sides instead of negating the result. Negating would make a key
    // come before itself, which std::ranges::sort does not allow.
    std::ranges::sort(order, [&](size_t a, size_t b) { return by.ascending ? key(a) < key(b) : key(b) < key(a); });
    // Turns a function from book to text into one from row to view. Both lambdas copy the order,
    // because the table may ask for cells after body() has returned and the local vector is gone.
    const auto cell = [order](auto text) {
      return [=](size_t row) -> View { return Text(text(books()[order[row]])).lines(1); };
    };
    // The three sortable ids, "title", "author" and "year", are the ones that key tells apart; a
    // further sortable column needs a case there, or it will sort by title. Rows are identified by
    // the book's id, as titles are not unique. The "Number" column starts out hidden, and every
    // column looks up its book through the same order, which keeps the cells of a row together.
    return Table({{.id = "title",
                   .title = "Title",
                   .cell = cell([](const Book& b) { return b.title; }),
                   .ideal = 260,
                   .sortable = true,
                   .always = true},
                  {.id = "author",
                   .title = "Author",
                   .cell = cell([](const Book& b) { return b.author; }),
                   .sortable = true},
                  {.id = "year",
                   .title = "Published",
                   .cell = cell([](const Book& b) { return std::to_string(b.year); }),
                   .ideal = 90,
                   .sortable = true,
                   .align = Trailing},
                  {.id = "state",
                   .title = "Lock",
                   .cell = [order](size_t row) -> View {
                     // Most books are not locked, and their cell stays empty. The icon has a label
                     // because there is no text beside it to say what it means.
                     return If(books()[order[row]].locked,
                               [] { return Icon("lock.fill", IconSize::small).label("Protected"); });
                   },
                   .ideal = 60},
                  {.id = "id", .title = "Number", .cell = cell([](const Book& b) { return b.id; }), .hidden = true}},
                 {{.rows = {order.size(), [order](size_t i) { return books()[order[i]].id; }, {}}}},
                 {.selected = selected.bind(), .sort = sort.bind(), .columns = columns.bind()})
        .background(QvlColor::paper);
  }
};
View Tables() { return TablesPage{}; }

struct FormsPage {
  // Every input is bound to a State of its own, so edits last as long as the page's state and go
  // no further: books() is not touched.
  State<std::string> title{"Emma"}, author{"Jane Austen"}, about{};
  State<bool> read{true}, shared{false};
  State<std::string> shelf{"Classics"};
  State<std::optional<double>> pages{474.0};
  State<double> rating{4};
  State<int64_t> finished{1'700'000'000'000};

  View body() const {
    // The form lays out controls that carry their own label, such as Picker and Toggle, as they
    // are. The file's size is a mere text, so FormRow supplies the label. The rating is a double
    // for the stepper's sake and is cut to an int to be shown.
    return Form({Section("Book",
                         {Field(title.bind(), {.hint = "Title"}), Field(author.bind(), {.hint = "Author"}),
                          NumberField(pages.bind(), {.hint = "Pages"}),
                          Picker<std::string>("Shelf", shelf.bind(), {{"Classics", "Classics"}, {"Lent", "Lent"}})},
                         "Names are shown as you write them."),
                 Section("Reading", {Toggle("Read", read.bind()), Toggle("Shared with friends", shared.bind()),
                                     DateField("Finished", finished.bind()),
                                     Stepper("Rating: " + std::to_string(int(rating)), rating.bind(), 0, 5),
                                     FormRow("File", Text("EPUB, 1.2 MB").color(QvlColor::inkSecondary))}),
                 Section("Description", {Field(about.bind(), {.hint = "What it is about", .from = 3, .to = 8})})})
        .background(QvlColor::paper);
  }
};
View Forms() { return FormsPage{}; }

// --- Pages and tabs

struct StacksPage {
  // The titles of the pages opened above "Contents", the last one on top. With one entry at the
  // start, the example opens on "Chapter One" and there is already a page to go back to.
  State<std::vector<std::string>> path{std::vector<std::string>{"Chapter One"}};
  State<std::string> tab{"general"};

  View leaf(const std::string& title) const {
    // Adds one title to the path, and the stack then calls leaf() with it to make the page. From
    // "Chapter One" this gives "After Chapter One", then "After After Chapter One". The title is
    // copied because the action outlives the reference passed in.
    const auto deeper = [this, title] { path.edit([&](auto& pages) { pages.push_back("After " + title); }); };
    return VStack({.gap = 16}, {Text(title).serif(Title), Button("Go Deeper", deeper)}).fill().title(title);
  }
  View body() const {
    // Returns a function that makes the page, not the page, so a tab's content can wait until it
    // is wanted. It keeps only the pointer to the text, which must therefore be a literal or live
    // as long.
    const auto tab_page = [](const char* text) { return [text] { return Text(text).fill(); }; };
    // The border comes after the clip: the pages are cut to the rounded corners, and the line is
    // then drawn whole around them.
    const auto framed = [](const View& view) {
      return view.frame(Ideal, 260)
          .background(QvlColor::surface, rounded(10))
          .clip(rounded(10))
          .border(QvlColor::rule, 1, rounded(10));
    };
    return examples(
        {{"A stack of pages; Alt+Left goes back",
          framed(Pages(leaf("Contents"), path.bind(), [this](const std::string& p) { return leaf(p); }))},
         {"Tabs", framed(Tabs(tab.bind(), {{"general", "General", "gearshape", tab_page("General")},
                                           {"reading", "Reading", "book", tab_page("Reading")},
                                           {"devices", "Devices", "externaldrive", tab_page("Devices")}}))}});
  }
};
View Stacks() { return StacksPage{}; }

// --- What opens above the page

struct WindowsPage {
  // One flag for each window. The button sets it to open the window, and the binding passed along
  // lets the window clear it again when it closes.
  State<bool> sheet{false}, alert{false}, question{false}, name{false}, popover{false};
  // Kept by the page and not by the windows, so what was typed is still there after one of them
  // closes.
  State<std::string> typed{}, answer{"nothing yet"}, list{};

  View body() const {
    // Makes an action that records which button was pressed. The windows' functions copy it, since
    // they run after body() has returned, and it stores the bare pointer, so it should be given
    // literals.
    const auto say = [this](const char* text) { return [this, text] { answer = text; }; };
    return examples(
        {{"Last answer: " + *answer,
          Flow(10, {Button("Sheet…", [this] { sheet = true; })
                        .sheet(sheet.bind(),
                               [this] {
                                 // Taken inside the sheet's own function, so that it closes the
                                 // sheet, and used by both buttons. "Create" can be pressed only
                                 // once something is typed, and from that moment the input is
                                 // guarded too, with a function that clears it.
                                 const Action close = dismiss;
                                 return VStack({.gap = 16, .align = Leading},
                                               {Text("New List").serif(Title),
                                                Field(typed.bind(), {.hint = "Name"}).defaultFocus(),
                                                HStack({Spacer(), Button("Cancel", close, ButtonRole::cancel),
                                                        Button("Create", close, ButtonRole::standard)
                                                            .disabled(typed->empty())})})
                                     .padding(24)
                                     .guardInput(!typed->empty(), [this] { typed = ""; });
                               }),
                    Button("Alert", [this] { alert = true; })
                        .alert(alert.bind(),
                               [] {
                                 return Alert{.title = "The file could not be read",
                                              .message = "It may be damaged, or still copying."};
                               }),
                    Button("Question…", [this] { question = true; })
                        .alert(question.bind(),
                               [say] {
                                 // The button only records the answer; no books are deleted.
                                 return Alert{.title = "Delete 3 books?",
                                              .message = "Their highlights stay.",
                                              .buttons = {{"Delete", say("Delete"), ButtonRole::destructive}}};
                               }),
                    Button("Rename…", [this] { name = true; })
                        .alert(name.bind(),
                               [this, say] {
                                 // The field writes to list as it is edited, apart from the
                                 // button: pressing "Rename" records that word as the answer, not
                                 // the new name.
                                 return Alert{.title = "Rename shelf",
                                              .buttons = {{"Rename", say("Rename"), ButtonRole::standard}},
                                              .field = list.bind(),
                                              .field_hint = "Name"};
                               }),
                    Button("Popover", [this] { popover = true; })
                        .popover(popover.bind(),
                                 [] {
                                   return VStack({.gap = 8, .align = Leading},
                                                 {Text("Filter").font(Headline), Button("Unread", nothing),
                                                  Button("On a device", nothing)})
                                       .padding(16);
                                 })})},
         {"Tooltip", Text("Rest the mouse here").tooltip("It explains what the words cannot")}});
  }
};
View Windows() { return WindowsPage{}; }

// --- Drag and drop

struct DroppingPage {
  // Set through the binding given to onDrop, and read only for the colours of the target.
  State<bool> over{false};
  State<std::string> dropped{"nothing yet"};
  State<Point> at{Point{60, 60}};

  View body() const {
    // Files win over text: a drop with two files shows "2 files" even if it also carries text.
    // Returning true reports every drop as accepted.
    const auto take = [this](const Drop& drop) {
      dropped = drop.files.empty() ? drop.text : std::to_string(drop.files.size()) + " files";
      return true;
    };
    const View target = Text("Dropped: " + *dropped)
                            .frame(Ideal, 120)
                            .fillWidth()
                            .background(over ? QvlColor::accent.opacity(0.12) : QvlColor::surface, rounded(10))
                            .border(over ? QvlColor::accent : QvlColor::rule, 1, rounded(10), 0, {4, 3})
                            .onDrop({"text", "files"}, take, over.bind());
    // The dot is 12 wide and placed by its corner, so 6 is taken off each coordinate to put its
    // middle under the mouse: at 60, 60 the corner is at 54, 54. The clip cuts it off at the edge
    // when the mouse is dragged outside.
    const View pad =
        Filled({}, QvlColor::surface)
            .frame(Ideal, 120)
            .overlay(Filled(circle(), QvlColor::accent).frame(12, 12).offset(at->x - 6, at->y - 6), TopLeading, false)
            .clip(rounded(10))
            .border(QvlColor::rule, 1, rounded(10))
            .onPointer([this](const PointerEvent& event) {
              // Relies on the order of the event kinds. Those up to move place the dot; those
              // after it, up to release, leave it where it is but are still reported as handled;
              // later ones are passed over. A kind added in between would change this.
              if (event.kind <= PointerEvent::move) at = event.at;
              return event.kind <= PointerEvent::release;
            });
    return examples({{"Drag one of these",
                      HStack({.gap = 12},
                             {Text("Middlemarch").padding(10).border(QvlColor::rule, 1, rounded(8)).drag("Middlemarch"),
                              Text("Emma").padding(10).border(QvlColor::rule, 1, rounded(8)).drag("Emma")})},
                     {"Drop texts or files here", target},
                     {"Follows the mouse while it is down", pad}});
  }
};
View Dropping() { return DroppingPage{}; }

}  // namespace gallery
