/*
 * Draws the people suggested to a reader in two shapes: cards that scroll sideways in a module,
 * and rows on the page that stands in for a timeline with nothing on it. Both take their list from
 * PeopleModel and send taps back to it, and a dismissal names the person by handle. The empty page
 * stacks a heading, the people search, the suggestions while no search is running, and an
 * invitation that carries the reader's own card once their profile is known.
 */
#include "app/ui/design/looks.h"
#include "app/ui/design/share.h"
#include "app/ui/social/people_views.h"
#include "core/model/social/share_card.h"

namespace app {

// The reason is a variant, tested one alternative at a time. Whatever is none of the three named
// here gets the sparkle, so a new kind of reason shows that until it has a test of its own.
static const char* symbolOf(const model::SuggestionReason& reason) {
  if (std::holds_alternative<model::FollowedBy>(reason)) return "person.2.fill";
  if (std::holds_alternative<model::SharedWork>(reason)) return "book.fill";
  return std::holds_alternative<model::PopularReader>(reason) ? "flame.fill" : "sparkle";
}

View SuggestionCard(PeopleModel& people, const model::SuggestedPerson& suggestion) {
  const model::PersonResult& person = suggestion.person;
  // The handle is copied because the suggestion is only a reference and the tap comes later. The
  // model is held by reference and must outlive the card. The cross and the named action below
  // share this one.
  const Action hide = [&people, handle = person.handle] { people.dismiss(handle); };
  // An explanation takes one line or two. The minimum height with top alignment keeps room for
  // both, so that a short one doesn't pull the follow button up and leave the cards of a row
  // uneven.
  const View who = VStack({.gap = 6}, {View(AvatarView{person.display_name, person.handle, 56}).silent(),
                                       Text(person.display_name).font(Subheadline, Weight::semibold).lines(1),
                                       Text("@" + person.handle).font(Caption).color(QvlColor::inkSecondary).lines(1),
                                       Label(suggestion.explanation, symbolOf(suggestion.reason))
                                           .font(Caption2)
                                           .color(QvlColor::inkSecondary)
                                           .lines(2)
                                           .textAlign(Center)
                                           .limit({.min_h = 30, .align = Top})});
  // The follow button stands beside the large button, not inside it, so that following doesn't
  // also open the profile. The width grows with the reader's letters: 168 at a growth of 1, 252 at
  // 1.5.
  return VStack({Button(who.fillWidth(), [&people, person] { people.open({person.handle, person.display_name}); })
                     .buttonLook(PlainButton),
                 FollowButton(people, person, true)})
      .padding(12)
      .frame(168 * letterGrowth())
      .with(qvlFill(QvlColor::surface, QvlShape::card))
      .overlay(CrossButton("Not interested in " + person.display_name, hide).padding(4), TopTrailing)
      .role(Role::group)
      .action("Not interested", hide);
}

View SuggestionRow(PeopleModel& people, const model::SuggestedPerson& suggestion) {
  return PersonRow{people, suggestion.person, false, suggestion.explanation,
                   [&people, handle = suggestion.person.handle] { people.dismiss(handle); }};
}

View WhoToFollowModule(PeopleModel& people, Action hide) {
  // The handle is the identity of a card, so the others keep theirs when one in the middle is
  // dismissed.
  const View cards = HStack({.gap = 10, .align = Top}, {ForEach(people.suggestions(), [&](const auto& one) {
                              return SuggestionCard(people, one).id(one.person.handle);
                            })});
  return VStack({.gap = 10, .align = Leading}, {HStack({Text("Who to follow").font(Headline).heading(), Spacer(),
                                                        CrossButton("Hide suggestions", std::move(hide))}),
                                                Scroll(Axis::horizontal, cards, {.bars = false, .edgeButtons = true})})
      .padding(14)
      .background(QvlColor::well.opacity(0.5), QvlShape::largeCard);
}

// --- A timeline with nothing on it

static View note(const std::string& text) {
  return Text(text).font(Subheadline).color(QvlColor::inkSecondary).fixed(false, true);
}

static View suggested(PeopleModel& people) {
  // An empty list can mean that nothing was loaded yet or that there is nobody to suggest. The
  // note appears only in the second case; before that this part of the page stays blank.
  const auto all = people.suggestions();
  if (all.empty())
    return If(people.suggestionsLoaded.get(),
              [] { return note("No suggestions yet — search for someone you know, or invite a friend."); });
  // Follow All needs at least two starters. With three, its hint reads "Follows the 3 readers
  // below"; with one or none there is no button, only the title.
  const std::size_t starters = people.starterSet().size();
  const View followAll = If(starters >= 2, [&] {
    return Button("Follow All", [&people] { people.followAll(); })
        .buttonLook(PlainButton)
        .font(Subheadline, Weight::semibold)
        .color(QvlColor::accent)
        .hint("Follows the " + std::to_string(starters) + " readers below");
  });
  Views rows{HStack({Text("Suggested for you").font(Headline).heading(), Spacer(), followAll}).padding(Vertical, 4)};
  // The handles in their order are the value that the animation watches. Going from a, b, c to a,
  // c moves the rows, while a change within a row that leaves the handles alone doesn't start the
  // spring.
  std::vector<std::string> handles;
  for (const model::SuggestedPerson& one : all) {
    rows.push_back(
        SuggestionRow(people, one).transition({.from = reducedMotion ? Center : Leading}).id(one.person.handle));
    handles.push_back(one.person.handle);
  }
  return VStack({.gap = 4, .align = Leading}, rows)
      .padding(Vertical, 10)
      .padding(Horizontal, 16)
      .background(QvlColor::well.opacity(0.5), QvlShape::largeCard)
      .animate(spring(0.35, 1), handles);
}

static View invite(SocialModel& social) {
  const View label = Label("Invite a friend", "square.and.arrow.up");
  const auto me = social.myProfileSummary();
  const std::string text =
      me ? "I'm @" + me->handle + " on Quarrendel — come read with me." : "Come read with me on Quarrendel.";
  // Without a profile there is no handle to link to and no portrait to draw, so only the plain
  // sentence is shared. This return also guards the uses of `me` below.
  if (!me) return ShareButton(label, [text] { return std::vector<Drag>{{.text = text}}; });
  return RichShareButton{.card = {.kind = "Reader",
                                  .title = "Join me on Quarrendel",
                                  .subtitle = "@" + me->handle,
                                  .address = model::public_page("/@" + me->handle),
                                  .message = text},
                         .art = {.other = AvatarView{me->display_name, me->handle, 190}},
                         .label = label};
}

View TimelineEmptyView::body() const {
  return VStack({.gap = 18, .align = Leading},
                {VStack({.gap = 6, .align = Leading},
                        {Text("Find readers to follow").font(Title2, Weight::bold).heading(),
                         note("Follow people to see what they rate, review, quote and finish — as it happens. Your "
                              "library stays private.")}),
                 PeopleSearchOnPage(people), If(!people.isSearching(), [this] { return suggested(people); }),
                 invite(people.social)})
      .padding(20)
      .limit({.max_w = 520})
      .padding(Vertical, 16);
}

}  // namespace app
