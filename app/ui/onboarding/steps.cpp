/*
 * Builds the controls for the profile, privacy, calibre and goal steps, the view that marks a goal
 * just set, and two small pieces, Remark and RoundButton, that the search steps use as well.
 * Fields, toggles and pickers write straight into OnboardingModel through bindings, while moving
 * on goes through its primary(). Texts and marks are worked out from the model's present values at
 * each build, so the views have nothing to keep in step. Their own state is just the focused
 * profile field and whether the seal has made its entrance.
 */
#include "app/ui/onboarding/steps.h"

#include <filesystem>

#include "app/ui/account/form_controls.h"
#include "app/ui/design/texts.h"

namespace app {

View Remark(std::string text) {
  return Text(std::move(text)).font(Subheadline).color(QvlColor::inkSecondary).fixed(false, true);
}

View RoundButton(std::string symbol, double size, Action action) {
  const View face = Icon(std::move(symbol)).frame(size, size).glass(circle()).border(QvlColor::rule, 1, circle());
  return Button(face, std::move(action)).buttonLook(PlainButton);
}

static View named(std::string name, std::string remark) {
  return VStack({.gap = 4, .align = Leading},
                {Text(std::move(name)).font(Body, Weight::semibold).color(QvlColor::ink).fixed(false, true),
                 Remark(std::move(remark))})
      .fillWidth(Leading);
}

// --- Profile

View ProfileStep::body() const {
  // The preview above the fields reads the same two props that the fields write, so it follows the
  // typing. Until there is a name it shows "Your name" and a question mark for the face.
  OnboardingModel& m = model;
  const std::string& name = m.displayName;
  const Binding<Field> at = focus.bind();
  const View names = VStack({.gap = 2, .align = Leading},
                            {Text(name.empty() ? "Your name" : name).serif(Heading).color(QvlColor::ink).lines(2),
                             Remark('@' + *m.handle).lines(1)});
  View face = AvatarView{name.empty() ? "?" : name, m.handle, 64};
  if (!m.hasProfile()) face = face.environment(avatars, nullptr);  // a picture would be of whoever has that handle
  const View preview = HStack({.gap = 16}, {face, names});
  // Submitting the handle moves the focus to the name, and submitting the name does what the
  // primary button does. The keys given to issue() name the refused value, and the labels "Handle"
  // and "Name" double as scroll targets for the frame in view.cpp, so a label can't be changed
  // here alone.
  return VStack({.gap = 16, .align = Leading}, {preview.combine().padding(Bottom, 8),
                                                FloatingField{.kind = FloatingField::handle,
                                                              .label = "Handle",
                                                              .text = m.handle.bind(),
                                                              .error = m.issue("handle"),
                                                              .focused = holds(at, Field::handle),
                                                              .submit = [at] { at.set(Field::name); }},
                                                Text("Letters, numbers and underscores. Your email is never shown.")
                                                    .font(Footnote)
                                                    .color(QvlColor::inkSecondary)
                                                    .fixed(false, true),
                                                FloatingField{.label = "Name",
                                                              .text = m.displayName.bind(),
                                                              .error = m.issue("display_name"),
                                                              .focused = holds(at, Field::name),
                                                              .submit = [&m] { m.primary(); }}});
}

// --- Privacy

View PrivacyStep(OnboardingModel& m) {
  // Makes one card of the pair. Whether it is chosen comes from comparing its value with the
  // model's, so the two can't both be marked, and neither is marked if the model holds some other
  // value.
  const auto option = [&m](model::AccountVisibility value, const char* symbol, const char* title, const char* text) {
    const bool chosen = m.visibility == value;
    const View card =
        HStack({.gap = 16, .align = Top},
               {Icon(symbol).font(Title3).color(chosen ? QvlColor::accent : QvlColor::inkSecondary).frame(28).silent(),
                named(title, text),
                Icon(chosen ? "checkmark.circle.fill" : "circle")
                    .font(Title3)
                    .color(chosen ? QvlColor::accent : QvlColor::inkTertiary)
                    .silent()})
            .padding(16)
            .background(chosen ? QvlColor::accent.opacity(0.08) : QvlColor::well.opacity(0.6), QvlShape::tile)
            .border(chosen ? QvlColor::accent : Clear, 1.5, QvlShape::tile);
    // The value is captured by copy, as the parameter is gone by the time the card is pressed.
    return Button(card, [&m, value] { m.visibility = value; }).buttonLook(PlainButton).selected(chosen);
  };
  return VStack({.gap = 12},
                {option(model::AccountVisibility::private_, "lock", "Private",
                        "You approve each follower. What you share reaches only the people you approve.")
                     .tag("privacy-private"),
                 option(model::AccountVisibility::public_, "globe", "Public",
                        "Anyone can follow you and see what you share publicly. You still choose who sees each post.")
                     .tag("privacy-public")});
}

// --- calibre

static std::string folderName(const std::string& path) {
  // A path that ends in a separator has an empty last part, so its parent is taken first:
  // "/data/Books/" and "/data/Books" both give "Books". A bare root gives an empty string.
  const std::filesystem::path folder(path);
  return (folder.has_filename() ? folder : folder.parent_path()).filename().string();
}

// Joins the counts that have something to say. With 120 books, 117 importable, 10 imported and
// none marked read, the parts are the 117 to bring with their size, "10 already here" and "3
// without a file we can read".
static std::string summary(const interface::CalibreLibraryInfo& info) {
  std::vector<std::string> parts{counted(info.importable, "book") + " to bring (" + core::human_bytes(info.bytes) +
                                 ')'};
  if (info.imported) parts.push_back(std::to_string(info.imported) + " already here");
  if (info.marked_read) parts.push_back(std::to_string(info.marked_read) + " marked read");
  // The comparison keeps the difference below above zero, so the part is left out when every book
  // can be brought.
  if (info.importable < info.books)
    parts.push_back(std::to_string(info.books - info.importable) + " without a file we can read");
  return core::joined(parts, " · ");
}

// Offers the library's columns of one kind, dates or the rest, for marking books as read or dating
// them. The text shows both names, but the column's label is what gets stored: label "done" with
// name "Finished" reads "Finished (#done)" and stores "done".
static View columnPicker(OnboardingModel& m, const char* title, const char* none, bool dates) {
  using Columns = model::CalibreReadColumns;
  std::vector<Choice<std::optional<std::string>>> choices{{std::nullopt, none}};
  for (const auto& column : m.calibreInfo->columns)
    if (column.is_date == dates) choices.push_back({column.label, column.name + " (#" + column.label + ')'});
  // The first choice, standing for no column, is there from the start, so a size of one means that
  // no column of this kind exists and there is nothing to pick.
  if (choices.size() == 1) return {};
  // The binding reaches into one member of the model's pair of columns, so the two pickers can be
  // set independently.
  return Picker(title, m.calibreReadColumns.bind().member(dates ? &Columns::date : &Columns::read), choices)
      .tag(dates ? "calibre-date-column" : "calibre-read-column");
}

// Lays out the choice of library, a card with its state, and the options for the import. What
// appears grows with what is known: the library picker needs at least two libraries, the options
// need the library's info, and the ratings toggle needs rated books.
View CalibreStep(OnboardingModel& m) {
  std::vector<Choice<std::string>> libraries;
  for (const std::string& path : *m.calibreLibraries) libraries.push_back({path, folderName(path)});
  // Loading is asked first, so the counts of a library read earlier are not shown while another is
  // being read. The two stars take the value out of the prop and then out of its optional.
  const std::string status = m.calibreLoading ? "Reading the library…"
                             : m.calibreInfo  ? summary(**m.calibreInfo)
                                              : "Nothing in calibre is changed.";
  const View card =
      HStack({.gap = 16, .align = Top}, {Icon("books.vertical").font(Title2).color(QvlColor::accent).frame(32).silent(),
                                         named(m.calibrePath->empty() ? "calibre" : folderName(m.calibrePath), status)})
          .padding(16)
          .background(QvlColor::well.opacity(0.6), QvlShape::tile);
  const auto choices = [&m](const interface::CalibreLibraryInfo& info) {
    // Without a reader profile the toggle stays visible but disabled, and its remark gives the
    // reason. Its setting remains in the model either way.
    const auto ratings = [&] {
      return Toggle(named("Bring " + counted(info.rated, "rating"),
                          m.hasProfile() ? "Private: only you see them."
                                         : "Ratings need a reader profile; create one first."),
                    m.calibreRatings.bind(), ToggleLook::onOff)
          .disabled(!m.hasProfile());
    };
    return Group({columnPicker(m, "Read books are marked by", "No column (leave shelves alone)", false),
                  columnPicker(m, "Date read", "None", true), If(info.rated > 0, ratings)});
  };
  return VStack({.gap = 16, .align = Leading},
                {If(libraries.size() > 1,
                    [&] { return Picker("Library", m.calibrePath.bind(), libraries).tag("calibre-library"); }),
                 card, If(*m.calibreInfo, choices),
                 Remark("It runs in the background: carry on, and keep Quarrendel open until it’s done. Only add books "
                        "you own.")});
}

// --- Goal

static std::string booksIn(const OnboardingModel& m) {
  // A goal of 1 takes the singular, any other number, 0 included, the plural. The number itself is
  // left to the callers, as GoalStep shows it in a separate, larger text.
  return (m.goal == 1 ? "book in " : "books in ") + std::to_string(m.year);
}

View GoalStep(OnboardingModel& m) {
  // The round buttons and the adjustable number share these two actions, so both ways of stepping
  // pass through changeGoal and whatever bounds it keeps.
  const Action fewer = [&m] { m.changeGoal(-1); }, more = [&m] { m.changeGoal(1); };
  const View number = Text(std::to_string(m.goal))
                          .font({.size = 72, .weight = Weight::semibold, .family = Family::serif, .equalDigits = true})
                          .color(QvlColor::ink)
                          .fixed();
  // Digits of equal width and the minimum of 120 keep the round buttons from shifting as the
  // number changes, say from 9 to 10.
  const View stepper =
      HStack(
          {.gap = 32},
          {RoundButton("minus", 52, fewer).label("Fewer"),
           VStack({.gap = 0}, {number, Remark(booksIn(m))}).limit({.min_w = 120}).combine().live().adjust(more, fewer),
           RoundButton("plus", 52, more).label("More")})
          .font(Title2, Weight::semibold)
          .color(QvlColor::ink)
          .animate(QvlMotion::pick(QvlMotion::quick), *m.goal);
  // A chip sets the goal outright instead of stepping to it. It is marked by comparing numbers, so
  // a goal of 12 reached with the round buttons marks the chip for 12 too.
  const auto chip = [&m](int books) {
    const bool chosen = m.goal == books;
    const View face = Text(std::to_string(books))
                          .font(Subheadline, Weight::medium)
                          .color(chosen ? QvlColor::onAccent : QvlColor::ink)
                          .padding(Horizontal, 16)
                          .padding(Vertical, 8)
                          .background(chosen ? QvlColor::accent : QvlColor::well, QvlShape::capsule);
    return Button(face, [&m, books] { m.goal = books; })
        .buttonLook(PlainButton)
        .label(counted(books, "book"))
        .selected(chosen);
  };
  return VStack({.gap = 24}, {stepper, HStack({chip(6), chip(12), chip(24), chip(52)})}).fillWidth().padding(Top, 24);
}

// The whole area is the button here: a tap anywhere and the named action both run next, which goes
// on through primary().
View GoalSetBeat::body() const {
  OnboardingModel& m = model;
  const Action next = [&m] {
    if (m.step() == OnboardingModel::Step::goal_set) m.primary();  // a second click may find it fading
  };
  // The seal is built at 0.6 of its size and springs to full size once onAppear has set shown.
  // With reduced motion it has full size from the first build, so nothing moves.
  const View seal = Icon("checkmark.seal.fill")
                        .font({.size = 64})
                        .color(QvlColor::accent)
                        .scale(shown || reducedMotion ? 1 : 0.6)
                        .animate(spring(0.4, 0.5), *shown)
                        .silent();
  const View words = Text(std::to_string(m.goal) + ' ' + booksIn(m) + ". " + m.screen->subtitle)
                         .font(Body)
                         .color(QvlColor::inkSecondary)
                         .textAlign(Center)
                         .padding(Horizontal, 32);
  return VStack({.gap = 16}, {seal, Text(m.screen->title).serif(Display).color(QvlColor::ink), words})
      .fill()
      .onTap(next)
      .combine()
      .live()
      .action(m.screen->primary, next)
      .onAppear([shown = shown.bind()] { shown.set(true); });
}

}  // namespace app
