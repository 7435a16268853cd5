/*
 * Draws the search for readers: a field with its keys, the list below it, the rows in that list
 * and the follow button in them. PeopleModel holds the state, so the views here read it and hand
 * each press back to it, and what they keep themselves is focus, hover and handlers. The model's
 * phase picks what the list shows: recent people, a spinner, results, a word that nobody matched,
 * or a failure. Both kinds of person row go through one helper, so the keyboard highlight looks
 * the same in each.
 */
#include "app/ui/design/looks.h"
#include "app/ui/social/people_views.h"
#include "core/model/social/texts.h"

namespace app {

using model::FollowStatus;

// --- The follow button

// Many stand below one another, so none is filled.
template <bool follows>
static View followCapsule(const ButtonState& button) {
  return button.label.padding(Horizontal, 12)
      .padding(Vertical, 6)
      .color(follows ? QvlColor::inkSecondary : QvlColor::accent)
      .background(button.hovered ? QvlColor::accent.opacity(0.08) : Clear, QvlShape::capsule)
      .border(follows ? QvlColor::rule : QvlColor::accent.opacity(0.6), 1, QvlShape::capsule)
      .opacity(button.pressed ? 0.75 : 1)
      .scale(button.pressed ? 0.96 : 1);
}

// Looks at both directions of the relationship. FollowButton uses the title for the visible text
// and for the spoken label, so the two cannot differ.
static std::string followTitle(const model::PersonResult& person) {
  return std::string(model::follow_button_title(person.relationship.following, person.relationship.followed_by));
}

// The handler holds its own copy of the person, since the caller's may be gone when the press
// comes. The model is held by reference and has to outlive the view.
View FollowButton(PeopleModel& people, const model::PersonResult& person, bool compact) {
  if (person.relationship.is_self) return {};
  // A pending request counts as following here: it gets the quieter look and the undo hint, and
  // only the clock and the tooltip set it apart from an accepted one.
  const FollowStatus state = person.relationship.following;
  const bool follows = state != FollowStatus::none;
  const View mark = If(follows, [&] {
    return Icon(state == FollowStatus::pending ? "clock" : "checkmark").transition({.scale = 0.00001});
  });
  // The least width, 72 when compact and 92 otherwise, keeps a short title from making a narrower
  // button than its neighbours have.
  const View label = HStack({.gap = 4}, {mark, Text(followTitle(person)).lines(1)})
                         .font(compact ? Caption : Subheadline, Weight::semibold)
                         .fixed()
                         .limit({.min_w = compact ? 72. : 92.});
  // The animation hangs on the follow status alone, so hovering or a new name does not set it off.
  // In the label a comma parts title and name once the person is followed; before that a space
  // lets them read as one phrase.
  return Button(label, [&people, person] { people.toggleFollow(person); })
      .buttonLook({follows ? followCapsule<true> : followCapsule<false>})
      .animate(reducedMotion ? easeInOut(0.15) : spring(0.35, 0.7), state)
      .label(followTitle(person) + (follows ? ", " : " ") + person.display_name)
      .hint(follows ? "Press to undo" : "")
      .tooltip(state == FollowStatus::pending ? "Request sent. Click to cancel it." : "");
}

// --- Rows

static View quiet(const std::string& text) { return Text(text).font(Caption).color(QvlColor::inkSecondary); }

// Picture and names make one button that opens the person. The controls stand beside it and not
// inside, so pressing one of them does not open the person too.
static View row(const View& avatar, const View& names, Action open, const Views& controls, double padding,
                bool highlighted, double inset = PersonRow::inset) {
  const View who = HStack({.gap = 12}, {avatar.silent(), names}).fillWidth(Leading);
  const View person = Button(who, std::move(open)).buttonLook(PlainButton).selected(highlighted);
  // The background comes after the paddings, so the highlight also covers the space around the
  // content.
  return HStack({.gap = 12}, {highlighted ? person.live() : person, Group(controls)})  // the field keeps the focus
      .padding(Horizontal, inset)
      .padding(Vertical, padding)
      .background(highlighted ? QvlColor::accent.opacity(0.14) : Clear, rounded(QvlRadius::m));
}

// An icon has no words, so the name is both its spoken label and its tooltip. The padding is
// inside the button and makes the small cross easier to hit.
View CrossButton(const std::string& name, Action press) {
  return Button(Icon("xmark", IconSize::small).padding(4), std::move(press))
      .buttonLook(PlainButton)
      .color(QvlColor::inkSecondary)
      .label(name)
      .tooltip(name);
}

View PersonRow::body() const {
  const View lock = If(person.account_visibility == model::AccountVisibility::private_, [] {
    return Icon("lock.fill", IconSize::small).color(QvlColor::inkSecondary).label("Private account");
  });
  // With handle "ann" and a person who follows the reader, the second line is "@ann · Follows
  // you". The third line is the subtitle if there is one, else the text about mutuals, and it is
  // left out when neither gives a text.
  const View names =
      VStack({.gap = 1, .align = Leading},
             {HStack({.gap = 4}, {Text(person.display_name).font(Subheadline, Weight::semibold).lines(1), lock}),
              quiet("@" + person.handle + (person.relationship.followed_by ? " · Follows you" : "")).lines(1),
              If(subtitle ? subtitle : model::followed_by_text(person.mutuals),
                 [](const std::string& text) { return quiet(text).lines(2); })});
  // Whether onDismiss is set decides two things: the cross is shown, and the side inset falls from
  // 10 to 0.
  return row(
      AvatarView{person.display_name, person.handle, 40}, names,
      [this] { people.open({person.handle, person.display_name}); },
      {FollowButton(people, person, true),
       If(onDismiss, [this] { return CrossButton("Not interested in " + person.display_name, onDismiss); })},
      8, highlighted, onDismiss ? 0 : inset);  // suggestions are part of a page, and stand in its column
}

static View RecentPersonRow(PeopleModel& people, const model::ProfileSummary& person, bool highlighted) {
  const View names =
      VStack({.gap = 0, .align = Leading},
             {Text(person.display_name).font(Subheadline, Weight::semibold), quiet("@" + person.handle)});
  return row(
      AvatarView{person.display_name, person.handle, 32}, names, [&people, person] { people.open(person); },
      {CrossButton("Remove " + person.display_name, [&people, person] { people.removeRecent(person.handle); })}, 6,
      highlighted);
}

// --- Results

static View recentPeople(PeopleModel& people) {
  // Without recent people the heading and its "Clear" go too, rather than stand over nothing.
  if (people.recent->empty()) return {};
  Views rows{HStack({quiet("Recent").weight(Weight::semibold).heading(), Spacer(),
                     Button("Clear", [&people] { people.clearRecent(); }).buttonLook(PlainButton).font(Caption)})
                 .padding(Horizontal, 10)
                 .padding(Top, 4)};
  // The index is counted apart from `rows`, which already holds the heading: the first person is 0
  // for the highlight, while rows.size() would say 1.
  for (std::size_t i = 0; const model::ProfileSummary& person : *people.recent)
    rows.push_back(RecentPersonRow(people, person, people.highlighted == i++).id(person.handle));
  return Group(rows);
}

// Quotes the query that the results belong to, since the text in the field may have moved on. When
// `suggests` is false the suggestions are not even asked for.
static View nobodyFound(PeopleModel& people, bool suggests) {
  const auto suggestions = suggests ? people.suggestions() : std::vector<model::SuggestedPerson>();
  return Group({VStack({.gap = 6, .align = Leading},
                       {Text("No readers match “" + *people.resultsQuery + "”").font(Subheadline, Weight::semibold),
                        quiet("Check the spelling, or try their display name. Handles are letters, numbers and _.")})
                    .padding(10)
                    .combine()
                    .live(),
                If(!suggestions.empty(), [&] {
                  // Only the first suggestion is offered, with its explanation as the subtitle. It
                  // has no onDismiss, so its inset of 10 lines up with the heading.
                  return Group({quiet("You might like").weight(Weight::semibold).padding(Horizontal, 10),
                                PersonRow{people, suggestions[0].person, false, suggestions[0].explanation}});
                })});
}

View PeopleSearchResults::body() const {
  using enum PeopleModel::SearchPhase;
  Views rows;
  // Filled only for results, and used as the animation's value: the list moves when people come,
  // go or change places, not when the highlight does.
  std::vector<std::string> handles;
  switch (people.phase()) {
    case idle: rows = {recentPeople(people)}; break;
    case searching:
      rows = {HStack({Spinner().controlSize(ControlSize::small), quiet("Searching readers…")}).padding(10).combine()};
      break;
    case results:
      for (const model::PersonResult& person : people.results()) {
        // rows.size() is read before the row is added, so it is this person's index: 0 for the
        // first. That holds only while nothing else is put in `rows` before the people.
        rows.push_back(View(PersonRow{people, person, people.highlighted == rows.size()}).id(person.handle));
        handles.push_back(person.handle);
      }
      break;
    case noResults: rows = {nobodyFound(people, showSuggestionsOnEmpty)}; break;
    case failed: rows = {LoadFailure(people.failure, [this] { people.search(); }).padding(10)};
  }
  return VStack({.gap = 2, .align = Leading}, rows).fillWidth(Leading).animate(easeOut(0.15), handles);
}

// --- The field

Place::Search peopleSearch(PeopleModel& people) {
  // The handler returns true for a key it has used and false to leave it to the field, as it must
  // for ordinary typing.
  return {people.text.bind(), "Search readers by name or @handle", [&people](const KeyPress& press) {
            // Keys with a modifier are left alone, so the field's own shortcuts still work.
            if (press.modifiers) return false;
            // Escape is used only while there is text to clear. In an empty field it is passed on,
            // so that something else can act on it.
            if (press.key == "Down" || press.key == "Up")
              people.moveHighlight(press.key == "Down" ? 1 : -1);
            else if (press.key == "Return")
              people.activateHighlighted();
            else if (press.key == "Escape" && !people.text.peek().empty())
              people.clear();
            else
              return false;
            return true;
          }};
}

View PeopleSearchField::body() const {
  const Place::Search search = peopleSearch(people);
  const View field = HStack({Icon("magnifyingglass").color(QvlColor::inkSecondary).silent(),
                             Field(search.text, {.hint = search.hint, .plain = true})
                                 .focus(focused.bind())
                                 .onKey(search.key)
                                 .label("Search readers"),
                             If(!people.text->empty(),
                                [this] {
                                  // Does the same as Escape in the field, for those who use the
                                  // pointer.
                                  return Button(Icon("xmark.circle.fill"), [this] { people.clear(); })
                                      .buttonLook(PlainButton)
                                      .color(QvlColor::inkSecondary)
                                      .label("Clear");
                                })})
                         .limit({.min_h = 36})
                         .padding(Horizontal, 12);
  // A click on a recent reader takes the focus from the field; the list must still be there when the click ends.
  const bool shows = people.isSearching() || ((focused || hovering) && !people.recent->empty());
  return VStack({.gap = 6, .align = Leading},
                {FieldFrame(field, QvlColor::well, QvlShape::capsule),
                 If(shows,
                    [this] {
                      // The list can vanish under a resting pointer. Without the reset `hovering`
                      // could stay true and keep the recent people open with the focus long gone.
                      return View(PeopleSearchResults{people})
                          .onHover(hovering.bind())
                          .onDisappear([hovering = hovering.bind()] { hovering.set(false); })
                          .transition({.from = Top});
                    })})
      .animate(easeOut(0.18), people.isSearching());
}

View PeopleSearchOnPage(PeopleModel& people) {
  // Without a field of its own this view knows no focus, so the recent people show whenever there
  // are some.
  if (qvlPhone) return PeopleSearchField{people};
  return If(people.isSearching() || !people.recent->empty(), [&] { return PeopleSearchResults{people}; });
}

}  // namespace app
