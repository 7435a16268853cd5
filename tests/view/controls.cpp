/*
 * Tests the ready-made controls from the user's side: pickers, menus, fields, sliders, steppers,
 * dates, popovers, sharing and form rows. The usual path is to bind a control to a Prop, put it
 * into a Probe and then click, type or press by name. Checks go both ways, to the bound value and
 * to what the page, its menu or its sheet tells. A value that is changed from outside needs
 * settle() before the page is read again. Tests of dates set locale and zone through
 * support::Settings first, and some call writtenMoment() without a page.
 */
#include "view/controls.h"

#include <gtest/gtest.h>

#include <filesystem>
#include <fstream>

#include "tests/support/settings.h"
#include "view/dates.h"
#include "view/desktop.h"
#include "view/input.h"
#include "view/layout.h"
#include "view/probe.h"
#include "view/touch.h"

using namespace view;
using namespace std::chrono_literals;

namespace {

using Texts = std::vector<std::string>;

// A control and the model that it changes.
struct Shown {
  // Runs anew at each body(), so it reads the values of that moment. What it captures by reference
  // has to outlive the page.
  std::function<View()> make;
  View body() const { return make(); }
};

}  // namespace

// Doubles the letters in a sidebar of 240 beside a form of 360, then walks the element tree and
// fails for a text block that is marked as cut.
TEST(Controls, InTheLargestLettersNamesAreWhole) {
  Prop<std::string> chosen{"hide"}, place{"books"};
  Prop<std::int64_t> day{0};
  const View picker = Picker<std::string>("When locked", chosen.bind(), {{"hide", "Hide Highlights"}});
  const View form =
      Form({Section({}, {picker, DateField("Started", day.bind()), Button("Export Highlights…", [] {})})});
  Probe page(
      HStack({List(place.bind(), {Row("books", Label("Recently Added", "clock"), 3)}, {.sidebar = true}).frame(240),
              form.frame(360)}));
  page.with(textScale, 2.0);
  // A lambda has no name for itself, so it is handed in as self to go down into the children. A
  // skipped element returns before the loop, and what is beneath it is not checked either.
  const auto look = [](const auto& self, Element& e) -> void {
    if (e.skipped) return;
    // KeptText is asked for only where the element is a text, and a block that is null counts as
    // not cut.
    const auto block = e.kind() == Kind::text ? e.kept<KeptText>().block : nullptr;
    EXPECT_FALSE(block && block->cut) << e.find<TextAttribute>()->runs[0].text;
    for (auto& child : e.children) self(self, *child);
  };
  look(look, page.tree().root());
}

// Measures gaps: the message begins less than 25 below the field's name, and the next row more
// than 20 below the message, so it reads as part of the row above.
TEST(Controls, WhatIsWrongWithAFieldStandsRightBelowIt) {
  const View wrong = Text("That is no link.").live();
  Probe page(Form({Section({}, {Text("Video link"), wrong, Text("Note")})}).frame(360));
  const Rect field = page.place("Video link"), told = page.place("That is no link."), next = page.place("Note");
  EXPECT_LT(told.y - field.bottom(), 25);
  EXPECT_GT(next.y - told.bottom(), 20);
}

// The message is a row that comes and goes before the focused Note field. The loop shows it and
// takes it away again, so the focus has to survive the field's move in both directions.
TEST(Controls, AMistakeThatIsToldAboveAFieldTakesNoKeysFromIt) {
  Prop<std::string> link, note;
  Prop<bool> isWrong{false}, hasKeys{false};
  const auto rows = [&] {
    const View wrong = If(isWrong, [] { return Text("That is no link.").live(); });
    return Form({Section(
        {}, {Field(link.bind()).label("Video link"), wrong, Field(note.bind()).label("Note").focus(hasKeys.bind())})});
  };
  Probe page(Later{rows});
  page.type("Note", "Bring tea");
  for (const bool wrong : {true, false}) {
    isWrong = wrong, page.settle();
    EXPECT_EQ(page.has("That is no link."), wrong);
    EXPECT_TRUE(hasKeys);
  }
}

// Clicks one unit inside two opposite corners. A button that reacted only where its icon is drawn
// would count fewer than 2.
TEST(Controls, AButtonsWholeRectangleCanBePressedUnlessItIsDisabled) {
  int presses = 0;
  for (const ButtonLook& look : {PlainButton, BorderedButton, ProminentButton, BorderlessButton, ToolbarButton}) {
    Probe page(HStack({Button(Icon("trash"), [&] { ++presses; }).label("Delete"),
                       Button("Off", [&] { presses = 100; }).disabled()})
                   .buttonLook(look));
    const Rect place = page.place("Delete");
    EXPECT_GE(place.w, 28);
    EXPECT_GE(place.h, 28);
    // Begins again for each look, so the 2 below are the clicks of this round.
    presses = 0;
    page.click({place.x + 1, place.y + 1}).click({place.right() - 1, place.bottom() - 1});
    EXPECT_EQ(presses, 2);
    EXPECT_THROW(page.press("Off"), std::runtime_error);
  }
}

// Starts at Author, the second of three choices, so that one step forward leads to Added. A menu
// tells its choice as a value, while lines and segments have an element for each choice that is
// checked or not, which is why the two branches ask differently.
TEST(Controls, AChoiceReadsAndWritesTheSameValueInEveryLook) {
  struct Case {
    const char* name;
    PickerLook look;
    bool in_form;
  };
  for (const Case& c : {Case{"menu", PickerLook::menu, false},
                        {"lines", PickerLook::lines, false},
                        {"segments", PickerLook::segments, false},
                        {"menu in a form", PickerLook::menu, true},
                        {"segments in a form", PickerLook::segments, true}}) {
    Prop<std::string> sort{"author"};
    const Shown picker{[&] {
      return Picker<std::string>("Sort by", sort.bind(), {{"title", "Title"}, {"author", "Author"}, {"added", "Added"}},
                                 c.look);
    }};
    Probe page(c.in_form ? Form({Section("Order", {picker})}) : View(picker));
    if (c.look == PickerLook::menu) {
      EXPECT_EQ(page.find("Sort by").value, "Author") << c.name << page.dump();
      EXPECT_TRUE(page.menu("Sort by").item("Author").checked);
      page.menu("Sort by").press("Added");
      EXPECT_EQ(page.find("Sort by").value, "Added") << c.name;
    } else {
      EXPECT_EQ(page.find("Author").checked, true) << c.name << page.dump();
      // Tab brings the keys to the picker. Lines go on with Down, segments with Right.
      page.key("Tab").key(c.look == PickerLook::lines ? "Down" : "Right");
      EXPECT_EQ(*sort, "added") << c.name;
      page.press("Title");
      EXPECT_EQ(page.find("Title").checked, true) << c.name;
      EXPECT_EQ(page.find("Author").checked, false) << c.name;
    }
  }
}

// Both pickers are bound to sort. The one with lines puts its choices straight into the menu under
// the header Order, the other becomes a submenu, so Author is found in the menu itself and Writer
// one level down.
TEST(Controls, MenusShowTheStateOfTheirItemsAlsoWhileOpen) {
  Prop<bool> covers{true};
  Prop<std::string> sort{"title"};
  int added = 0;
  Probe page(Menu("View", {
                              Toggle("Covers", covers.bind()).shortcut("Ctrl+K"),
                              Divider(),
                              Section("Order", {Picker<std::string>("Sort by", sort.bind(),
                                                                    {{"title", "Title"}, {"author", "Author"}},
                                                                    PickerLook::lines)}),
                              Picker<std::string>("Group by", sort.bind(), {{"title", "None"}, {"author", "Writer"}}),
                              Button(Label("Add", "plus", "From a folder"), [&] { ++added; }).disabled(),
                              Button(
                                  Icon("trash"), [] {}, ButtonRole::destructive)
                                  .label("Delete"),
                          }));
  Probe::Menu menu = page.menu("View");
  EXPECT_EQ(menu.titles(), (Texts{"Covers", "-", "Order", "Title", "Author", "Group by", "Add", "Delete"}));
  EXPECT_TRUE(menu.item("Covers").checked);
  EXPECT_EQ(menu.item("Covers").shortcut, "Ctrl+K");
  EXPECT_TRUE(menu.item("Order").header);
  // sort is "title", which this picker calls None.
  EXPECT_TRUE(menu.menu("Group by").item("None").checked);
  EXPECT_FALSE(menu.item("Add").enabled);
  EXPECT_EQ(menu.item("Add").second_line, "From a folder");
  EXPECT_TRUE(menu.item("Delete").destructive);
  covers = false;
  page.settle();
  // Without a name menu() gives the one that is open, so the new state is read without opening
  // View again. The older handle still presses an item after that.
  EXPECT_FALSE(page.menu().item("Covers").checked);
  menu.press("Author");
  EXPECT_EQ(*sort, "author");
}

// Escape empties a search but leaves the focus in it. The password field tells nothing of its text
// until Show password is used, although the Prop holds 1234 all along.
TEST(Controls, FieldsClearRevealAndKeepWhatIsTyped) {
  Prop<std::string> search{"austen"}, secret{"1234"};
  Probe page(VStack({Field(search.bind(), {.hint = "Search", .search = true}),
                     Field(secret.bind(), {.hint = "Password", .secure = true})}));
  page.act("Search", "Clear");
  EXPECT_EQ(*search, "");
  page.type("Search", "bront").key("Escape");
  EXPECT_EQ(*search, "");
  EXPECT_TRUE(page.find("Search").focused);
  EXPECT_EQ(page.find("Password").value, "");
  page.act("Password", "Show password");
  EXPECT_EQ(page.find("Password").value, "1234");
}

// Clicks 20 from the right edge and 3 below the top. In the second field this is in the padding of
// 16, outside the inner Field, so the frame has to lead the click to it.
TEST(Controls, AClickBesideTheTextOfAFieldPutsTheCursorIntoIt) {
  Prop<std::string> text;
  const View fields[] = {
      Field(text.bind(), {.hint = "Name"}),
      FieldFrame(
          HStack({Icon("magnifyingglass").silent(), Field(text.bind(), {.hint = "Name", .plain = true})}).padding(16),
          ColorRole::surface, capsule())};
  for (const View& field : fields) {
    Probe page(field.tag("frame"));
    const Rect frame = page.place("frame");
    page.click({frame.right() - 20, frame.y + 3});
    EXPECT_TRUE(page.find("Name").focused);
  }
}

// Each case begins at 7, so a refused text is known by the 7 that stays in the value and on the
// screen. The text counts as one piece: 12.5 without decimals leaves 7 and not 12, and 1000 is
// over the 999 allowed and leaves 7 and not 100.
TEST(Controls, ANumberFieldTakesOnlyWhatMeansANumberInItsRange) {
  struct Case {
    const char* typed;
    int decimals;
    std::optional<double> expected;
    const char* shown;  // while typing
  };
  // A text that is taken stays as it was written: "12." and "012" are shown unchanged while the
  // value is 12. A decimal comma and the digits of other scripts count, but an exponent, nan or a
  // word after the number does not.
  for (const Case& c : {Case{"12", 0, 12, "12"},
                        {"", 0, {}, ""},
                        {"12.", 1, 12, "12."},
                        {"12,5", 1, 12.5, "12,5"},
                        {"012", 0, 12, "012"},
                        {"12.5", 0, 7, "7"},
                        {"1e2", 0, 7, "7"},
                        {"nan", 0, 7, "7"},
                        {"1000", 0, 7, "7"},
                        {"-1", 0, 7, "7"},
                        {"９０", 0, 90, "９０"},
                        {"١٢٫٥", 1, 12.5, "١٢٫٥"},
                        {"３冊", 0, 7, "7"},
                        {"3 books", 0, 7, "7"}}) {
    Prop<std::optional<double>> pages{7};
    Probe page(NumberField(pages.bind(), {.hint = "Pages", .least = 0, .most = 999, .decimals = c.decimals}));
    page.type("Pages", c.typed);
    EXPECT_EQ(*pages, c.expected) << c.typed;
    EXPECT_EQ(page.find("Pages").value, c.shown) << c.typed;
  }
  // A closing zero stays while the field has the focus, and 3.50 becomes 3.5 when Tab leaves it.
  // Coming back must not change the text again.
  Prop<std::optional<double>> rating{4.5};
  Probe page(VStack({NumberField(rating.bind(), {.hint = "Rating", .decimals = 2}), Button("Next", [] {})}));
  page.type("Rating", "3.50");
  EXPECT_EQ(page.find("Rating").value, "3.50");
  page.key("Tab");
  EXPECT_EQ(page.find("Rating").value, "3.5");
  page.key("Shift+Tab");
  EXPECT_EQ(page.find("Rating").value, "3.5") << "a text that changed under a double click would not be selected";
}

// Three raises from 0.5 end at 1, the upper end, and the action for the release runs for each of
// them. The click makes it four.
TEST(Controls, SlidersAndSteppersStayInTheirRange) {
  Prop<double> volume{0.5}, size{2};
  int released = 0;
  Probe page(
      VStack({Slider("Volume", volume.bind(), 0, 1, 0.25, [&] { ++released; }), Stepper("Size", size.bind(), 1, 3)}));
  EXPECT_EQ(page.find("Volume").value, "0.5");
  page.act("Volume", "raise").act("Volume", "raise").act("Volume", "raise");
  EXPECT_EQ(volume, 1);
  EXPECT_EQ(released, 3);
  const Rect place = page.place("Volume");
  // A quarter of the width from the right end and at half the height. Only a value strictly
  // between the ends is asked for, not an exact one.
  page.click({place.right() - place.w / 4, place.y + place.h / 2});
  EXPECT_GT(volume, 0);
  EXPECT_LT(volume, 1);
  EXPECT_EQ(released, 4);
  // One More takes 2 to the upper end 3, where the button is disabled. The first Less gives 2 and
  // the second 1, the lower end.
  page.press("More");
  EXPECT_EQ(page.find("Size").value, "3");
  EXPECT_FALSE(page.find("More").enabled);
  page.press("Less").press("Less");
  EXPECT_EQ(size, 1);
}

// Three seconds of holding have to bring 12 to between 40 and 60, which single steps at a press
// and a release would never reach. Afterwards a plain press counts one again.
TEST(Controls, AStepperGoesOnWhileItIsHeld) {
  Prop<double> books{12};
  Probe page(Stepper("Books", books.bind(), 1, 999));
  const Rect more = page.place("More");
  const Point at{more.x + more.w / 2, more.y + more.h / 2};
  Input& input = page.tree().input();
  // Mouse and finger enter Input by different calls, so both are held. books goes back to 12 to
  // give each round the same start.
  for (const bool by_finger : {false, true}) {
    const auto send = [&](PointerEvent::Kind kind) { by_finger ? input.touch({kind, at}) : input.pointer({kind, at}); };
    books = 12;
    page.settle();
    send(PointerEvent::press);
    page.wait(std::chrono::seconds(3));
    send(PointerEvent::release);
    page.settle();
    const double reached = books;
    EXPECT_GT(reached, 40);
    EXPECT_LT(reached, 60);
    // Another second after the release shows that the repeating has ended with it.
    page.wait(std::chrono::seconds(1));
    EXPECT_EQ(books, reached);
    page.press("More");
    EXPECT_EQ(books, reached + 1);
  }
}

// The words stay English while LC_TIME decides the order of day and month and the clock of 12 or
// 24 hours. Thailand, Iran and Saudi Arabia have other calendars in common locale data, yet the
// year has to read 2026. Endings such as .utf8, .eucJP and @euro have to be understood too.
TEST(Controls, DatesAreGregorianInTheOrderOfTheReadersCountry) {
  support::Settings desktop;
  desktop.set("LANG", "en_US.UTF-8"), desktop.set("LC_ALL", "");
  const std::pair<const char*, const char*> cases[] = {
      {"th_TH.UTF-8", "Dec 27, 2026, 18:05"},  {"fa_IR", "Dec 27, 2026, 18:05"},
      {"ar_SA.utf8", "Dec 27, 2026, 6:05 PM"}, {"tr_TR.UTF-8", "Dec 27, 2026, 18:05"},
      {"ja_JP.eucJP", "Dec 27, 2026, 18:05"},  {"de_DE@euro", "27 Dec 2026, 18:05"},
      {"", "Dec 27, 2026, 6:05 PM"},           {"C", "Dec 27, 2026, 6:05 PM"}};
  for (const auto& [formats, written] : cases) {
    desktop.set("LC_TIME", formats);
    // The moment is 18:05 in UTC, so a country with a clock of 12 hours gets 6:05 PM.
    EXPECT_EQ(writtenMoment(1'798'394'700'000, "yMMMdjm", "UTC"), written) << formats;
  }
}

// Auckland is 13 hours ahead in December, so 18:05 on Sunday becomes 07 on Monday. Honolulu is 10
// behind, which gives 08 on Sunday. No Prop changes between the two, yet the page has to write its
// text anew.
TEST(Controls, TimesFollowTheReaderOverTheDateLine) {
  support::Settings desktop;
  // TZ has to be set before readComputersZone(), which would otherwise find the zone of the place
  // just left.
  const auto fly = [&](const char* zone) { desktop.set("TZ", zone), readComputersZone(); };
  fly("Pacific/Auckland");
  constexpr std::int64_t moment = 1'798'394'700'000;  // 27 December 2026, 18:05 in Greenwich
  Probe page(Shown{[] { return Text(writtenMoment(moment, "EEEEH", "")); }});
  EXPECT_EQ(page.text(), "Monday, 07\n");
  fly("Pacific/Honolulu");
  page.settle();
  EXPECT_EQ(page.text(), "Sunday, 08\n");
  EXPECT_EQ(computersZone(), "Pacific/Honolulu");
  // The C library counts in seconds, the moments here in milliseconds.
  const std::time_t seconds = moment / 1000;
  std::tm local{};
  EXPECT_EQ(localtime_r(&seconds, &local)->tm_hour, 8) << "all clocks of the program go with it";
  // An old or short name is turned into that of a city, and a name that is one already stays.
  const std::pair<const char*, const char*> names[] = {
      {"GB", "Europe/London"}, {"CET", "Europe/Brussels"}, {"Asia/Kolkata", "Asia/Kolkata"}};
  for (const auto& [here, everywhere] : names) {
    fly(here);
    EXPECT_EQ(computersZone(), everywhere);
  }
  // The zone belongs to the whole process. Without this line the last one read here would be
  // Asia/Kolkata.
  fly("UTC");
}

// ICU brings its own rules, and those in Debian are older than these changes.
TEST(Controls, TimesFollowTheRulesThatCountriesHaveNow) {
  support::Settings desktop;
  desktop.set("LC_ALL", "en_US");
  constexpr std::int64_t summer = 1'782'000'000'000;  // 21 June 2026, midnight in Greenwich
  // Mexico City has no summer time any more and stays 6 hours behind, so midnight is 6:00 PM on
  // the day before. Cairo has it again with 3 hours ahead, and Almaty is at 5 instead of 6.
  const std::pair<const char*, const char*> cases[] = {{"America/Mexico_City", "Jun 20, 6:00 PM CST"},
                                                       {"Africa/Cairo", "Jun 21, 3:00 AM GMT+3"},
                                                       {"Asia/Almaty", "Jun 21, 5:00 AM GMT+5"},
                                                       {"America/New_York", "Jun 20, 8:00 PM EDT"},
                                                       {"Europe/Dublin", "Jun 21, 1:00 AM GMT+1"}};
  for (const auto& [zone, written] : cases) EXPECT_EQ(writtenMoment(summer, "MMMdjmz", zone), written);
}

// Slim zone files leave out the changes that the rule at their end describes, so a reader that
// passed over this rule would miss later summers. Rome is 2 hours ahead in June and shows 2:00 AM
// for midnight in Greenwich, while Monterrey stays 6 behind.
TEST(Controls, ShortZoneFilesKeepTheirSummers) {
  // The process id keeps test runs at the same time out of each other's folder.
  const auto folder = std::filesystem::temp_directory_path() / ("zones" + std::to_string(getpid()));
  // Needs zic and tzdata.zi at just these paths. The test stops if no files were made, since the
  // expectations below are about them.
  ASSERT_EQ(std::system(("/usr/sbin/zic -b slim -d " + folder.string() + " /usr/share/zoneinfo/tzdata.zi").c_str()), 0);
  support::Settings desktop;
  desktop.set("LC_ALL", "en_US"), desktop.set("TZDIR", folder.c_str());
  EXPECT_EQ(writtenMoment(1'782'000'000'000, "MMMdjm", "Europe/Rome"), "Jun 21, 2:00 AM");
  EXPECT_EQ(writtenMoment(1'782'000'000'000, "MMMdjm", "America/Monterrey"), "Jun 20, 6:00 PM");
  std::filesystem::remove_all(folder);
}

// The latest moment is 1 April 2024, 21:33:20 in Berlin. The steps below change the day by key and
// by press, run into that limit, and then change hour and minute, while the field on the page
// follows the calendar in its sheet.
TEST(Controls, ADateIsChosenInItsZoneAndNotAfterTheLatest) {
  support::Settings desktop;
  desktop.set("LC_ALL", "en_US");
  // 30 March 2024, 23:30 in Berlin; clocks go forward in the next night.
  Prop<int64_t> read{1711837800000};
  Probe page(DateField("Finished", read.bind(), {.time = true, .zone = "Europe/Berlin", .latest = 1712000000000}));
  EXPECT_EQ(page.find("Finished").value, "Mar 30, 2024, 11:30 PM");
  page.act("Finished", "raise");
  // One day on the calendar, not 24 hours: 23:30 on 31 March comes only 23 hours later, as the
  // night between loses one.
  EXPECT_EQ(*read, 1711837800000 + 23 * 3'600'000);
  page.key("Tab").key("Return");
  ASSERT_TRUE(page.hasSheet());
  Probe& calendar = page.sheet();
  EXPECT_TRUE(calendar.find("March 31, 2024").selected) << calendar.dump();
  // Up goes back one week, from 31 to 24 March, and the time of day stays.
  calendar.key("Up");
  EXPECT_EQ(page.find("Finished").value, "Mar 24, 2024, 11:30 PM");
  EXPECT_EQ(calendar.find("March 2024").value, "Sunday, March 24, 2024") << "what a screen reader says of the keys";
  calendar.press("Next month");
  EXPECT_FALSE(calendar.find("April 2, 2024").enabled);
  // The time of day would be kept as 23:30, which is past 21:33:20, so the value stops exactly at
  // the latest moment.
  calendar.press("April 1, 2024");
  EXPECT_EQ(*read, 1712000000000) << "later on that day than allowed";
  calendar.press("Previous year").press("April 2, 2023");
  EXPECT_EQ(page.find("Finished").value.substr(0, 11), "Apr 2, 2023");
  calendar.press("Next year").press("April 1, 2024");
  // The 33 minutes come from the latest moment. An 8 means the morning, although the time before
  // was 9:33 in the evening.
  calendar.type("Hour", "8");
  EXPECT_EQ(page.find("Finished").value, "Apr 1, 2024, 8:33 AM");
  // The single 5 is written as 05 after typing has gone on in the Hour field.
  calendar.type("Minute", "5").type("Hour", "9");
  EXPECT_EQ(calendar.find("Minute").value, "05");
  calendar.key("Escape");
  EXPECT_FALSE(page.hasSheet());
}

// Runs the same form plain, in touch mode and with doubled letters, in a window as narrow as 390.
// Next month has to act inside the sheet and leave it open.
TEST(Controls, ADateInAFormOpensItsCalendarAlsoForFingersAndInTheLargestLetters) {
  Prop<int64_t> read{0};
  const View form = Form({DateField("Finished", read.bind())});
  for (const View& shown : {form, form.environment(touchMode, true), form.environment(textScale, 2.0)}) {
    Probe page(shown, {390, 600});
    page.press("Finished");
    ASSERT_TRUE(page.hasSheet());
    page.sheet().press("Next month");
    EXPECT_TRUE(page.hasSheet());
  }
}

// The text stands 2000 down in a window 600 high. It is opened through its binding, so no click
// has scrolled it into sight before.
TEST(Controls, APopoverOpensAlsoWhereItsButtonIsOutOfSight) {  // as a screen reader presses it
  Prop<bool> rating{false};
  const View stars = Text("Stars").popover(rating.bind(), [] { return Text("Rate this book"); });
  Probe page(Scroll(VStack({Spacer().frame(1, 2000), stars})), {390, 600});
  rating = true;
  page.settle();
  EXPECT_TRUE(page.hasSheet());
}

// The menu is made from what is shared: a link can be copied, a picture and a file can be saved,
// the file under its own name. Saving is tried once into a folder that exists and once into one
// that does not.
TEST(Controls, WhatIsSharedIsCopiedOrSaved) {
  const auto folder = std::filesystem::temp_directory_path() / ("share" + std::to_string(getpid()));
  std::filesystem::create_directories(folder);
  std::ofstream(folder / "meeting.ics") << "calendar";
  // Declared before the page, which keeps a pointer to it, so it is destroyed after it.
  FakeDesktop outside;
  Probe page(ShareButton("Share", [&] {
    return std::vector<Drag>{{.text = "https://example.org/b", .picture = Text("card").frame(300, 200)},
                             {.files = {folder / "meeting.ics"}}};
  }));
  page.with(desktop, &outside);
  EXPECT_EQ(page.menu("Share").titles(), (Texts{"Copy Link", "Save Picture…", "Save \"meeting.ics\"…"}));
  page.menu("Share").press("Copy Link");
  EXPECT_EQ(outside.copied, "https://example.org/b");
  // This is the place that the desktop answers with when asked where to save.
  outside.files = {folder / "copy.ics"};
  page.menu("Share").press("Save \"meeting.ics\"…");
  EXPECT_TRUE(std::filesystem::exists(folder / "copy.ics"));
  EXPECT_FALSE(page.hasSheet());
  // Nobody has made the folder "missing", so the copy fails and a sheet has to say so. The success
  // above opens none.
  outside.files = {folder / "missing" / "copy.ics"};
  page.menu("Share").press("Save \"meeting.ics\"…");
  EXPECT_TRUE(page.sheet().has("\"meeting.ics\" could not be saved."));
  page.sheet().press("OK");
  EXPECT_FALSE(page.hasSheet());
  std::filesystem::remove_all(folder);
}

// The field has neither hint nor label of its own, so typing into "Name" works only if the row
// lends it its title.
TEST(Controls, ARowOfAFormNamesItsControl) {
  Prop<std::string> name;
  Prop<bool> covers{false}, more{false};
  Probe page(
      Form({Section("Profile", {FormRow("Name", Field(name.bind())), FormRow("Version", "1.2"),
                                Toggle("Covers", covers.bind()), Disclosure("More", more.bind(), Text("hidden"))})}));
  page.type("Name", "Ada").press("Covers");
  EXPECT_EQ(*name, "Ada");
  EXPECT_TRUE(covers);
  EXPECT_TRUE(page.has("1.2"));
  EXPECT_FALSE(page.has("hidden"));
  // The content of a Disclosure is not found in the page until it is opened.
  page.press("More");
  EXPECT_TRUE(page.has("hidden"));
  EXPECT_EQ(page.find("More").expanded, true);
}
