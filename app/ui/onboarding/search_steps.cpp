/*
 * Builds the content of the onboarding steps in which a reader searches: for books they are
 * reading or have loved, and for people to follow. Both put a field bound to the model's text over
 * a list of rows, and what the list holds depends on whether that text is empty. The views keep no
 * state of their own: a tap on a row's button calls toggle or toggleFollow on OnboardingModel, and
 * the next build reads the outcome back from it. The actions hold the model by reference, so it
 * must outlive them.
 */
#include "app/ui/design/looks.h"
#include "app/ui/onboarding/steps.h"
#include "core/model/social/texts.h"

namespace app {

static View searchStep(const View& field, bool searching, const View& rows) {
  const View line =
      HStack({Icon("magnifyingglass").color(QvlColor::inkSecondary).silent(), field.font(Body),
              If(searching, [] { return Spinner().controlSize(ControlSize::small).label("Searching"); })});
  return VStack(
      {.gap = 16, .align = Leading},
      {FieldFrame(line.padding(Horizontal, 16).padding(Vertical, 12), QvlColor::well, QvlShape::capsule), rows});
}

static View searchField(Prop<std::string>& text, const std::string& hint) {
  return Field(text.bind(), {.hint = hint, .plain = true}).label(hint);
}

static View row(const View& picture, const View& name, const View& detail, const View& button) {
  return HStack({.gap = 16},
                {picture.silent(),
                 VStack({.gap = 2, .align = Leading}, {name.color(QvlColor::ink), detail}).fillWidth(Leading), button})
      .padding(Vertical, 4);
}

// --- Books

static View OnboardingBookRow(OnboardingModel& m, const model::CatalogHit& hit) {
  const bool picked = m.isPicked(hit);
  const BookCover cover{.work = hit.work_id,
                        .title = hit.title,
                        .author = hit.authors.empty() ? std::nullopt : std::optional(hit.authors.front()),
                        .width = 44,
                        .showsTitle = false};
  // The action keeps its own copy of the hit, because the list the hit came from can be replaced
  // by the next search while the button still stands.
  const View button = RoundButton(picked ? "checkmark" : "plus", 36, [&m, hit] { m.toggle(hit); })
                          .font(Body, Weight::semibold)
                          .color(picked ? QvlColor::accent : QvlColor::ink)
                          .label((picked ? "Remove " : "Add ") + hit.title);
  return row(View(cover).frame(44, 66), Text(hit.title).serif(Heading).lines(2), Remark(model::byline(hit)).lines(1),
             button)
      .id(hit.work_id.text());
}

View BookPickStep(OnboardingModel& m) {
  using Phase = WorkSearch::Phase;
  // More hits still to come count as searching too, so the spinner can stay beside hits that are
  // already listed.
  const bool typed = !m.books.text->empty(), searching = m.books.phase == Phase::searching || m.books.moreComing;
  // Typed text lists the hits and an empty field lists the picks, so clearing the field leads back
  // to the picked books, where a tap takes one off again. The returns after the list deal with
  // having nothing to show, and their order matters.
  const auto rows = [&]() -> View {
    if (const auto& hits = typed ? *m.books.hits : m.picked(); !hits.empty())
      return ForEach(hits, [&m](const model::CatalogHit& hit) { return OnboardingBookRow(m, hit); });
    if (!typed)
      return Remark(m.step() == OnboardingModel::Step::loved ? "Search for a book you loved and tap + to add it."
                                                             : "Search for what you're reading and tap + to add it.");
    // An empty list proves nothing while hits may still come or after a failed search, so these
    // cases leave before the remark that no books were found.
    if (searching || m.books.phase == Phase::failed) return {};
    if (m.books.phase == Phase::unreachable && m.books.notice) return Remark(m.books.notice->message);
    return Remark("No books found yet. Try another spelling, or the author's name.");
  };
  return searchStep(searchField(m.books.text, "Search by title or author").tag("onboarding-book-search"), searching,
                    rows());
}

// --- Readers

static View OnboardingPersonRow(OnboardingModel& m, const model::PersonResult& person,
                                const std::optional<std::string>& detail) {
  using enum model::FollowStatus;
  // With none the button offers to follow, with pending it reads "Requested", and any other status
  // counts as following.
  const model::FollowStatus status = person.relationship.following;
  const std::string title = status == none ? "Follow" : status == pending ? "Requested" : "Following";
  const View label = status == none ? Text(title) : Label(title, "checkmark");
  const View button = Button(label, [&m, person] { m.toggleFollow(person); })
                          .with(qvlPill({.size = Pill::card}))
                          .fixed()
                          .label(title + (status == none ? " " : ", ") + person.display_name);
  // A detail that is absent or empty leaves the handle alone, without a dangling dot. The reader's
  // own row gets an empty view where the button would be.
  return row(AvatarView{person.display_name, person.handle, 44},
             Text(person.display_name).font(Body, Weight::semibold).lines(1),
             Remark('@' + person.handle + (detail && !detail->empty() ? " · " + *detail : "")).lines(2),
             person.relationship.is_self ? View() : button)
      .id(person.handle);
}

View FriendsStep(OnboardingModel& m) {
  // The people model may be absent, and everything below dereferences it.
  if (!m.people) return {};
  PeopleModel& people = *m.people;
  const auto rows = [&]() -> View {
    if (!people.text->empty())
      return ForEach(people.results(), [&m](const model::PersonResult& person) {
        return OnboardingPersonRow(m, person, model::followed_by_text(person.mutuals));
      });
    const auto suggested = people.suggestions();
    // Until the suggestions have loaded the space stays blank, so the reader isn't told that there
    // are none too early.
    if (suggested.empty())
      return If(*people.suggestionsLoaded, [] {
        return Remark("No suggestions yet. Search for friends by name or @handle, or find readers later in Explore.");
      });
    return ForEach(suggested, [&m](const auto& one) { return OnboardingPersonRow(m, one.person, one.explanation); });
  };
  return searchStep(searchField(people.text, "Search by name or @handle"), false, rows());
}

}  // namespace app
