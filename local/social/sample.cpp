// The readers of the sample world. They do what they do by the same functions and rules as real ones.
#include "core/base/time.h"
#include "core/sync/op.h"
#include "local/clubs/clubs.h"
#include "local/social/comments.h"
#include "local/social/lists.h"
#include "local/social/social.h"
#include "local/sync_log.h"

namespace local::social {
namespace {

using model::Shelf;

// The tables are played from 21 days ago, three hours for each step. With 30 opinions, 22 of them
// with a review, 5 passages and 9 plans there are 66 steps, or 198 hours, so the last is 306 hours
// ago. That is before the first deed of add_sample_weeks, 280 hours ago. Longer tables must keep
// this gap, or the two histories overlap.
constexpr std::uint64_t hour_ms = 3'600'000, history_ms = 21 * 24 * hour_ms, step_ms = 3 * hour_ms;
const char *const scarlet = "A Study in Scarlet", *const pride = "Pride and Prejudice";

// Bits that are joined with |, so that a reader can be pictured and private at once.
enum Trait : unsigned { plain = 0, pictured = 1, is_private = 2 };
struct Reader {
  const char *handle, *name, *bio;
  unsigned traits;
  // Handles of this table, further down or further up, since reader_id needs only the handle and
  // not a profile.
  std::vector<const char*> follows;
};
const Reader readers[] = {
    {"mira_reads",
     "Mira Okafor",
     "Night nurse. I read between rounds, mostly detectives and long Victorian novels.\nAsk me about Trollope.",
     pictured,
     {"tomas_v", "hana_s", "juniper", "odile"}},
    {"tomas_v",
     "Tomás Vidal",
     "Translator in Valparaíso. One chapter with every coffee.",
     pictured,
     {"mira_reads", "hana_s", "idris"}},
    {"hana_s", "佐藤 花", "Bookseller in Kanazawa. 推理小説が好きです。", pictured, {"mira_reads", "tomas_v"}},
    {"odile",
     "Odile Marchand",
     "I keep my shelves to myself, and to a few friends.",
     pictured | is_private,
     {"mira_reads", "juniper"}},
    {"juniper", "Juniper Hale", "Rereader. Margins are for writing in.", pictured, {"mira_reads", "odile", "wren"}},
    {"idris",
     "Idris Haddad",
     "Physics teacher, here for the submarines and the time machines.",
     plain,
     {"tomas_v", "mira_reads"}},
    {"wren", "Wren Abernathy", "", plain, {"juniper", "hana_s"}},
    {"katya_b", "Катя Белова", "Читаю в метро.", pictured, {"mira_reads", "tomas_v"}},
    {"old_pell", "Ambrose Pell", "Retired from the railways. Slow reader, long memory.", plain, {"mira_reads"}},
    {"noor", "Noor Rahimi", "Audiobooks on the bicycle, paper in the bath.", plain, {"hana_s", "juniper"}},
    {"felix_k", "Felix Krüger", "Fifty books a year, or so I say each January.", plain, {"idris"}},
    {"sunniva", "Sunniva Berg", "Lighthouse keeper's granddaughter.", pictured, {"juniper", "mira_reads"}},
    {"dev_anand", "Dev Anand Rao", "I always guess the murderer, and am always wrong.", plain, {"tomas_v"}},
    {"lou", "Lou", "", plain, {}},
};

// An empty review means that the work was only rated. Half stars count double: 8 is four stars.
struct Opinion {  // of a work that was read to its end
  const char *handle, *title;
  int half_stars;
  const char* review = "";
  bool spoiler = false;
};
// The order is the order in time. The last row comes latest, and it is the review that the remarks
// are written under, so it must keep its text.
const Opinion opinions[] = {
    {"mira_reads", "The Warden", 8, "A whole novel about one gentle man's conscience, and I could not put it down."},
    {"mira_reads", "Barchester Towers", 10, "**Mrs Proudie** is the best villain who never broke a law."},
    {"mira_reads", "The Sign of the Four", 8},
    {"mira_reads", "Middlemarch", 10},
    {"mira_reads", pride, 9, "Funnier each time. I used to be Elizabeth; I fear I have become her father."},
    {"tomas_v", "Frankenstein", 9,
     "Everybody knows the story, and nobody knows it: ||the creature is the eloquent one||."},
    {"tomas_v", "The Time Machine", 7},
    {"hana_s", "The Sign of the Four", 9, "The chase down the Thames is worth the whole book."},
    {"hana_s", "The Final Problem", 8},
    {"juniper", pride, 10, "My ninth reading. The letter in chapter 35 still makes me blush for her."},
    {"juniper", "Persuasion", 10},
    {"juniper", "Emma", 8},
    {"idris", "The Time Machine", 10, "Ninety pages, and the last ten are the loneliest I know."},
    {"idris", "Twenty Thousand Leagues Under the Seas", 7},
    {"odile", "Persuasion", 10, "The only one of the six that is about having waited too long."},
    {"noor", pride, 7},
    {"lou", scarlet, 6, "Good. Short. Odd in the middle."},
    {"felix_k", scarlet, 5, "I was enjoying a mystery, and then somebody handed me a western."},
    {"sunniva", scarlet, 8, "Read in one stormy evening, as it should be."},
    {"old_pell", scarlet, 9, "I first read it in 1961, under a blanket. The cab fares have changed; nothing else has."},
    {"odile", scarlet, 7, "Watson is the invention here. Holmes is only what he sees."},
    {"noor", scarlet, 7, "Lovely to listen to. I missed my turning twice."},
    {"katya_b", scarlet, 9, "Начало великой дружбы. Even better in English than I remembered it."},
    {"wren", scarlet, 4,
     "Holmes explains *afterwards* what he saw and I was not shown. That is not a puzzle, that is a lecture."},
    {"idris", scarlet, 8,
     "A man who does not know that the Earth goes round the Sun, and I forgive him. I give [the first "
     "chapters](https://example.org/scarlet) to my class as a lesson in observing."},
    {"dev_anand", scarlet, 8,
     "It was the cabman all along, and the two pills are the fairest murder I have met. I suspected the landlady's "
     "son.",
     true},
    {"hana_s", scarlet, 10, "すべてはここから始まった。I press it on every customer who asks where to begin."},
    {"juniper", scarlet, 7,
     "What stays with me:\n\n- the list of what Holmes does not know\n- the bull pup that is never seen again\n- the "
     "ring, and ||who comes to fetch it||"},
    {"tomas_v", scarlet, 8,
     "> There's the scarlet thread of murder running through the colourless skein of life.\n\nTry putting *that* into "
     "Spanish. Thank you for the push, @mira_reads."},
    {"mira_reads", scarlet, 9,
     "Two lonely men take rooms together, and a whole genre moves in with them. **The first half is perfect.**\n\nThe "
     "second wanders off to ||Utah, for five chapters,|| and I minded less than most. By the end I was sorry for ||the "
     "murderer||, which I had not planned."},
};

// A row sets a shelf and no more; only those with Shelf::reading also get a day on which they were
// started.
struct Plan {
  const char *handle, *title;
  Shelf shelf;
};
const Plan plans[] = {{"mira_reads", "Doctor Thorne", Shelf::reading},
                      {"mira_reads", "The Valley of Fear", Shelf::reading},
                      {"mira_reads", "Silas Marner", Shelf::want_to_read},
                      {"tomas_v", "Middlemarch", Shelf::reading},
                      {"hana_s", "The Valley of Fear", Shelf::reading},
                      {"juniper", "Mansfield Park", Shelf::reading},
                      {"odile", "Emma", Shelf::reading},
                      {"idris", "The Invisible Man", Shelf::want_to_read},
                      {"felix_k", "Hudibras", Shelf::abandoned}};

struct Passage {
  const char *handle, *title;
  model::CreateQuote quote;
};
const Passage passages[] = {
    {"mira_reads",
     scarlet,
     {"If you carry up everything that you’re given, you will never find your hat.",
      "This hangs in our ward's kitchen.", "Rooms to Let"}},
    {"mira_reads",
     "Middlemarch",
     {"What do we live for, if it is not to make life less difficult to each other?", {}, "Chapter 72"}},
    {"juniper",
     pride,
     {"People with large incomes don’t get enough practice.",
      "Said to a ribbon, by the *only* person in the room who listens.", "A Neighbour with an Income"}},
    {"tomas_v", "Frankenstein", {"Beware; for I am fearless, and therefore powerful.", {}, "Chapter 20"}},
    {"juniper", "Persuasion", {"You pierce my soul. I am half agony, half hope.", {}, "Chapter 23", true}},
};

// answers is an index into remarks, counted from 0. The third remark has 1, so it answers Mira's,
// which itself answers the first. An index must point upwards, because a comment's id is known
// only after it has been posted.
struct Remark {  // beneath Mira's review of "A Study in Scarlet"
  const char *handle, *text;
  int answers = -1;  // an earlier one
};
const Remark remarks[] = {
    {"tomas_v", "The first half *is* perfect. I have never forgiven the second."},
    {"mira_reads", "Give it one more try. It matters that ||he waited twenty years||.", 0},
    {"tomas_v", "For you, and with a strong coffee.", 1},
    {"hana_s", "私も同じです。@juniper, you said the same of the ring.", 0},
    {"old_pell", "Two lonely men take rooms together. That is the best account of it that I have read."}};

// Ids are made from the kind and the name, so the tables can speak of a reader or a work by its
// text alone, and both sample files arrive at the same id.
Id reader_id(const char* handle) { return sample::id_of("reader", handle); }
Id work_id(const char* title) { return sample::id_of("work", title); }

// Longer than a page.
void make_list(const Community& owner) {
  // Counts the two works that are put by hand below, as well as those that the loop adds.
  constexpr std::size_t length = 24;
  const model::BookList list =
      create_list(owner, {"Two Years of Nights", "One for each month, in the order in which I would read them again."});
  put_list_item(owner, list.id, work_id(scarlet), {.note = "Begin here. Everybody does."});
  put_list_item(owner, list.id, work_id("Middlemarch"), {.note = "For the longest nights of winter."});
  const std::vector<sample::Work>& works = owner.catalog.works;
  // Steps of seven reach each work once if their number is no multiple of seven: of ten works they
  // take 0, 7, 4, 1, 8 and so on. The length is asked of the list itself and not taken from i, so
  // a put that adds no row uses up a turn but no place. The bound on i ends the loop when the
  // catalog is too small.
  for (std::size_t i = 0; i < works.size() && list_items(owner, list.id).size() < length; ++i)
    put_list_item(owner, list.id, works[i * 7 % works.size()].id(), {});  // of one author after the other
}

void make_shelf(const Community& owner, const char* name, const char* description,
                std::initializer_list<const char*> titles) {
  using namespace core::sync;
  // The same name gives the same shelf id.
  const std::string id = sample::id_of("shelf", name).text();
  // A shelf is not written to a table of its own. It is a set of sync operations under the replica
  // "sample", from which shelves.cpp reads it back as it does any shelf.
  model::PushOps push{
      "sample",
      {set_field("collection", id, "name", name), set_field("collection", id, "description", description),
       set_field("collection", id, "audience", "public")}};
  // A work is tied to the shelf by the shelf's name and not by its id, because works_on looks for
  // that name in the set "collections". Both must be spelt alike.
  for (const char* title : titles)
    push.ops.push_back(add_to_set("shelved_work", work_id(title).text(), "collections", name));
  // Ids and clocks are filled in last, when all operations are there. They share one millisecond,
  // so the counter alone tells them apart and keeps their order: three fields and six titles get 1
  // to 9.
  for (std::uint32_t counter = 0; model::SyncOp & op : push.ops) {
    op.op_id = Id::at(owner.now_ms);
    op.hlc = model::Hlc{owner.now_ms, ++counter, push.replica_id}.text();
  }
  SyncLog(owner.database, owner.viewer).push(push, owner.now_ms);
}

}  // namespace

// The lock is held to the end. What is called from here is therefore given the database itself and
// not the state.
void add_sample_readers(State& state) {
  auto database = state.database.lock();
  // There is no viewer yet; as() sets one before anything is written.
  Community community{*database, state.catalog(), {}, state.clock.unix_ms() - history_ms, true};
  // One taken handle is enough to add nothing at all. This is what makes a second call harmless,
  // and it also spares a reader who already bears one of these names.
  for (const Reader& reader : readers)
    if (community.owner_of(reader.handle)) return;
  // Hands out the one shared community and not a copy. Each call changes the viewer for every
  // reference that was taken before, so a reference is good only until the next call.
  const auto as = [&](const char* handle) -> const Community& {
    community.viewer = reader_id(handle);
    return community;
  };
  // Time only moves forward here, by one step for each call, so what is written later also bears a
  // later time.
  const auto later_as = [&](const char* handle) -> const Community& {
    community.now_ms += step_ms;
    return as(handle);
  };

  // Begun after the check above, which may return with nothing written.
  core::Transaction transaction(*database);
  for (const Reader& reader : readers) {
    using enum model::AccountVisibility;
    // This call also makes the reader the viewer, on whom the avatar and the ties below rely.
    put_profile(as(reader.handle),
                {reader.handle, reader.name, reader.bio, reader.traits & is_private ? private_ : public_});
    if (reader.traits & pictured)
      database->run("INSERT INTO avatars VALUES (?, ?)", community.viewer.text(), reader.name);
    // The tie is set directly and not through follow(), for the followers of a private reader too.
    for (const char* other : reader.follows) community.set(community.viewer, Tie::follows, reader_id(other), true);
  }
  // The days of finishing lie a week apart. The first work was finished 30 weeks before the day of
  // its posting, the last one week before, as ago is lowered only after its use and so never
  // reaches 0 within the loop.
  for (std::chrono::weeks ago(std::size(opinions));
       const auto& [handle, title, half_stars, review, spoiler] : opinions) {
    const Community& reader = later_as(handle);
    put_status(reader, work_id(title),
               {.shelf = Shelf::read, .finished_on = core::day_text(core::local_day(reader.now_ms) - ago--)});
    put_rating(reader, work_id(title), {half_stars});
    // The review comes a step after the status and the rating, which share one moment. From here
    // on the reference above has the later time too.
    if (*review) post_review(later_as(handle), work_id(title), {review, spoiler});
  }
  for (const auto& [handle, title, quote] : passages) post_quote(later_as(handle), work_id(title), quote);
  for (const auto& [handle, title, shelf] : plans) {
    model::PutReadingStatus status{.shelf = shelf, .announce = true};
    const Community& reader = later_as(handle);
    // Of the three shelves in plans only this one has a beginning; the others leave the day unset.
    if (shelf == Shelf::reading) status.started_on = core::day_text(core::local_day(reader.now_ms));
    put_status(reader, work_id(title), status);
  }
  // Gets a community of its own at the true time. The one used here stays at the time of the last
  // plan, and so the remarks and the list below are dated with it.
  add_sample_weeks({*database, state.catalog(), {}, state.clock.unix_ms(), true});
  // Found by its kind, reader and work. value() throws if the opinions no longer hold this review.
  const Post talked_of = as("mira_reads").post({Kind::review, reader_id("mira_reads"), work_id(scarlet)}).value();
  std::vector<Id> said;
  for (const auto& [handle, text, answers] : remarks) {
    // said grows in step with remarks, so an index into the one fits the other. at() throws for an
    // answer to a remark that is not yet posted.
    const auto parent = answers < 0 ? std::nullopt : std::optional(said.at(answers));
    said.push_back(post_comment(as(handle), talked_of, {text, parent}).id);
    // Whoever remarks also likes the review, except its own author. Tomás remarks twice and merely
    // sets his like again, so three readers like it here.
    if (community.viewer != talked_of.reader) like_post(community, talked_of, true);
  }
  make_list(as("mira_reads"));
  clubs::add_sample_club({*database, state.catalog(), {}, state.clock.unix_ms(), true});
  transaction.commit();
  // The shelf goes through the sync log after the commit, and is no part of the transaction above.
  make_shelf(as("mira_reads"), "For the Night Shift",
             "Books that keep me awake, and can be put down when a bell rings.",
             {"The Invisible Man", "Frankenstein", "Barchester Towers", "The Warden", "The Sign of the Four", scarlet});
}

}  // namespace local::social
