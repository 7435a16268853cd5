// Finding readers: by name, and those whom the service suggests.
#include <algorithm>
#include <ranges>

#include "core/base/enumeration.h"
#include "core/base/folded.h"
#include "core/base/time.h"
#include "core/model/social/handle.h"
#include "core/model/social/texts.h"
#include "local/social/asked.h"
#include "local/social/social.h"

namespace local::social {
namespace {

using model::FollowStatus;

// The first limits how many shared acquaintances are shown, though all are counted; the second is
// the least number of followers that makes a reader popular.
constexpr std::size_t sample_size = 3, popular_from = 3;  // followers
// Thirty days are 2,592,000,000 milliseconds, more than a 32-bit int holds, hence the suffix on
// the first factor.
constexpr std::uint64_t new_for_ms = 30ull * 24 * 3600 * 1000;

struct Person {
  Id reader;
  model::MyProfile profile;
  std::size_t followers = 0;
};

// Leaves out those of whom the viewer may not even see the name. Both search and suggestions start
// here and keep this order among equals.
std::vector<Person> everybody(const Community& community) {  // the most followed first
  std::vector<Person> all;
  for (core::Statement row = community.database.query("SELECT reader, record FROM profiles ORDER BY handle");
       row.next();) {
    const Id reader = Id::parse(row.text(0));
    if (community.sight(reader) >= Sight::name)
      all.push_back({reader, record_of<model::MyProfile>(row.text(1)), community.tied_to(reader, Tie::follows).size()});
  }
  // Stable, so readers with equally many followers stay in the order of their handles.
  std::ranges::stable_sort(all, std::greater(), &Person::followers);
  return all;
}

// The mutuals are followers of this person whom the viewer follows. Of five, the total says 5 and
// the sample holds the first three; the total rises only once the tie is confirmed, as && stops
// before it.
model::PersonResult result_of(const Community& community, const Person& person) {
  model::PersonResult result{person.profile.handle, person.profile.display_name, person.profile.account_visibility,
                             relationship(community, person.reader)};
  for (const Tied& follower : community.tied_to(person.reader, Tie::follows))
    if (community.is(community.viewer, Tie::follows, follower.reader) && result.mutuals.total++ < sample_size)
      result.mutuals.sample.push_back(community.summary(follower.reader));
  return result;
}

// Who is not discoverable is found only by their whole handle, and by their followers.
json::Value search(Asked& asked) {
  const auto query = model::normalize_people_query(asked.request.query["q"]);
  if (!query) throw invalid("q is missing");
  const std::string wanted = core::folded(*query);
  // Within each of the three the most followed stay first, because everybody() hands them over in
  // that order.
  std::vector<Person> found[3];  // by the handle, by the start of a word, by any part
  for (Person& person : everybody(asked)) {
    const std::string& handle = person.profile.handle;
    // The spaces in front let a search for ' ' and the query find the start of a word. For Mira
    // Okafor "oka" is such a start and "kafor" is only a part.
    const std::string names = ' ' + handle + ' ' + core::folded(person.profile.display_name);
    const auto is_there = [&](const auto& word) { return names.contains(std::string_view(word.begin(), word.end())); };
    const bool is_listed = person.profile.discoverable || asked.is(asked.viewer, Tie::follows, person.reader);
    // Each word of the query must occur somewhere, in whatever order. "okafor mira" is found, but
    // ranks last, as the whole query starts no word. An exact handle passes without being listed.
    if (handle == wanted || (is_listed && std::ranges::all_of(std::views::split(wanted, ' '), is_there)))
      found[handle == wanted ? 0 : names.contains(' ' + wanted) ? 1 : 2].push_back(std::move(person));
  }
  json::Value::List items;
  // The limit is applied after the ranking, and only those who remain have their mutuals and
  // relationship worked out.
  for (const Person& person : std::views::join(found) | std::views::take(asked.limit()))
    items.push_back(json::to_value(result_of(asked, person)));
  return json::Value::Object{{"query", *query}, {"items", std::move(items)}};
}

// The first reason that fits wins: people in common, then a work on the same shelf, then
// popularity, then newness. Who has none is not suggested.
std::optional<model::SuggestedPerson> suggestion(const Community& community, const Person& person) {
  const model::PersonResult result = result_of(community, person);
  if (const auto text = model::followed_by_text(result.mutuals))
    return {{result, model::FollowedBy{result.mutuals.sample, result.mutuals.total}, *text}};
  for (const Post& post : community.posts({Kind::status, person.reader})) {
    // In the order of the values of Shelf, by which row_of picks the text.
    static constexpr const char* also[] = {"Also wants to read ", "Also reading ", "Also read ", "Also gave up on "};
    const auto theirs = record_of<model::ReadingStatus>(post.record);
    if (const auto mine = status_of(community, community.viewer, post.work); mine && mine->shelf == theirs.shelf)
      return {
          {result, model::SharedWork{theirs.work, theirs.shelf}, core::row_of(also, theirs.shelf) + theirs.work.title}};
  }
  if (person.followers >= popular_from) return {{result, model::PopularReader(), "Popular on Quarrendel"}};
  // A creation time that cannot be read counts as 0, and such a reader is never new.
  if (core::parse_time(person.profile.created_at).value_or(0) + new_for_ms > community.now_ms)
    return {{result, model::NewReader(), "New to Quarrendel"}};
  return {};
}

model::Page<model::SuggestedPerson> suggested(Asked& asked) {
  model::Page<model::SuggestedPerson> page{suggested_people(asked)};
  // Only ever shortens, since min keeps the size from growing past what is there.
  page.items.resize(std::min(page.items.size(), asked.limit()));
  return page;
}

}  // namespace

std::vector<model::SuggestedPerson> suggested_people(const Community& community) {
  std::vector<model::SuggestedPerson> all;
  for (const Person& person : everybody(community)) {
    const model::RelationshipView known = relationship(community, person.reader);
    // Any status but none leaves a person out, so also a request that waits for an answer.
    if (!person.profile.discoverable || known.is_self || known.muted || known.following != FollowStatus::none ||
        community.is(community.viewer, Tie::dismisses, person.reader))
      continue;
    if (auto made = suggestion(community, person)) all.push_back(std::move(*made));
  }
  // The index is the place of the reason's type in its variant, so the order of those types is the
  // order of strength. Equal reasons keep the most followed first.
  std::ranges::stable_sort(all, {}, [](const auto& item) { return item.reason.index(); });
  return all;
}

void add_search(Routes& routes) {
  add(routes, "GET /people/search", search);
  add(routes, "GET /people/suggested", suggested);
  add(routes, "POST /people/suggested/{handle}/dismiss", [](Asked& asked) {
    // Remembered as a tie of the viewer, which suggested_people checks from then on.
    asked.set(asked.viewer, Tie::dismisses, asked.reader(asked.handle(), Sight::profile), true);
  });
}

}  // namespace local::social
