// The club of the sample world. Its members do what they do by the same functions and rules as real ones.
#include "local/clubs/clubs.h"

namespace local::clubs {
namespace {

constexpr const char *mira = "mira_reads", *tomas = "tomas_v", *hana = "hana_s", *juniper = "juniper", *idris = "idris",
                     *pell = "old_pell", *dev = "dev_anand";

// Each percent must be at least 25, because the section index is worked out from it below by an
// unsigned subtraction.
constexpr std::pair<const char*, std::uint8_t> percents[] = {{mira, 100}, {hana, 100}, {tomas, 78}, {juniper, 55},
                                                             {dev, 80},   {idris, 31}, {pell, 26}};

struct Said {
  // Used directly as an index into club.threads. With four sections, 1 to 4 are the sections and 5
  // is the whole book, so another number of sections means new numbers here.
  int thread;  // 0: the general one; then the sections; then the whole book
  const char *handle, *text;
  bool is_reply = false;  // to the one before
  const char *quote = nullptr, *place = nullptr;
};
// The order matters. A reply answers the row right before it, and both must name the same thread,
// or create_post refuses it. The first row can't be a reply.
const Said talk[] = {
    {1, mira, "It opens with a wet Tuesday and a quarrel between friends. I had forgotten how **angry** Watson is."},
    {1, idris, "The watch! I am giving that page to my class on Monday.", true},
    {1, pell, "Six pearls in six years, and not one word with them. The post was more interesting then."},
    {1, juniper, "He decides this in chapter two, and the book spends ten more on proving him wrong.", false,
     "If one begins to like a seven, one is soon inclined to find sevens everywhere.", "Chapter 2"},
    {2, dev, "A locked room, and ||a poisoned thorn||. I suspect the housekeeper."},
    {2, hana, "You always suspect the housekeeper, @dev_anand.", true},
    {2, tomas, "Here it is, the sentence that hangs over my desk now.", false,
     "Strike out everything that can’t have happened, and be polite to whatever is left, even if it looks silly.",
     "Chapter 6"},
    {3, tomas, "Toby is the best detective in the book, even when ||he leads them to a barrel of creosote||."},
    {3, mira, "And they both *laugh*. It is my favourite moment of theirs.", true},
    {4, hana, "テムズ川の追跡! I read the chase standing behind the counter."},
    {4, mira, "||The box is empty||, and Watson says thank God. So did I."},
    {5, hana, "Better built than the first book: this time the long story at the end is told by the man who lived it."},
    {5, mira, "Yes. And Tonga deserved a better author than he got. Something for the meeting.", true},
};

// Makes the general thread three pages long: each member answers each question.
const char* const answerers[] = {tomas, hana, juniper, idris, pell, dev};
// Answer number n belongs to answerer number n. Seven questions with six answers each make 49
// posts. A row with too many answers does not compile, but one with too few leaves null pointers
// at its end.
const std::pair<const char*, std::array<const char*, std::size(answerers)>> questions[] = {
    {"Welcome, all. Where do you do your reading?",
     {"In the café under my flat.", "In the shop, when it rains.", "On the stairs, for no reason.",
      "In the preparation room.", "By the window that looks at the line.", "On the number 14 bus."}},
    {"Paper or screen?",
     {"Both, side by side.", "I sell paper, so: screen, secretly.", "Paper. I need the margins.", "Screen.",
      "Whichever has the larger letters.", "Screen. I can't peek at the end so easily."}},
    {"Who was your first detective?",
     {"Father Brown, in Spanish.", "明智小五郎.", "Miss Marple.", "Dupin.", "Sexton Blake.", "Feluda."}},
    {"Do you try to solve it as you go?",
     {"Never.", "Always, with notes.", "Only the second time.", "I check the physics.", "I check the timetables.",
      "Yes. It has not helped."}},
    {"Is a section a week too fast?",
     {"Just right.", "Too slow!", "Right for me.", "Not in the holidays.", "A little, but don't wait for me.",
      "Fine by me."}},
    {"What do we drink at the meeting?",
     {"Coffee.", "Hōjicha.", "Anything with a lid.", "Mint tea.", "A small Beaune, like Watson.",
      "Chai. I'll bring it."}},
    {"Last one: shall we stay with crime next time? The poll is open.",
     {"Something with a monster, please.", "More Holmes.", "You all know what I want.", "Martians.",
      "I go where the club goes.", "Crime. I am due a right guess."}},
};

}  // namespace

// Taken by value, as the viewer and the clock are changed from step to step, and the caller's own
// should stay as they are.
void add_sample_club(Community community) {
  // Kept before the clock is turned back, so the dates made by day() count from the real present
  // and not from the time of the step.
  const std::uint64_t now_ms = community.now_ms;
  const auto day = [&](int days) { return core::day_text(core::local_day(now_ms) + std::chrono::days(days)); };
  const auto work = [](const char* title) { return sample::id_of("work", title); };
  // Each step has an acting reader and a time, which the club functions take as author and
  // creation time. Call it before the function that is to act for that reader.
  const auto later_as = [&](const char* handle) {
    community.viewer = community.owner_of(handle);
    // Two hours a step keep the posts apart in time. There are 78 steps, 156 hours or 6.5 days, so
    // from a start nine days back the last one falls 2.5 days before now. More than 108 steps
    // would reach into the future.
    community.now_ms += 2 * hour_ms;
  };

  community.now_ms -= 9 * day_ms;
  later_as(mira);
  Club club = create_club(
      community, {"The Lamplighters",
                  "Old mysteries, a section a week. Slow readers are welcome, and **nobody tells the ending**.", "🔍",
                  model::ClubVisibility::public_, model::JoinPolicy::open});
  // The founder is not among the answerers, so nobody is admitted who is in the club already.
  for (const char* handle : answerers) admit(club, community.owner_of(handle));
  // Goes after the admissions, since it changes the record of a member who must be there by then.
  club.member(community.owner_of(hana))->record.role = Role::moderator;
  // No state is given and the club has no pick yet, so this one becomes the current pick. It also
  // creates the threads that the talk below refers to by number.
  const Id pick = create_pick(club, {.work_id = work("The Sign of the Four"),
                                     .schedule = {day(-9),
                                                  day(19),
                                                  model::SectionMode::percent,  // follows who reads the sample book
                                                  {{"Chapters 1–3", day(-2), 24},
                                                   {"Chapters 4–6", day(5), 49},
                                                   {"Chapters 7–9", day(12), 74},
                                                   {"Chapters 10–12", day(19), 100}}}})
                      .id;

  for (const auto& [question, answers] : questions) {
    later_as(mira);
    // The welcome questions go into thread 0. The threads of the pick have been placed after it by
    // now.
    create_post(club, club.threads[0].id, {question});
    for (std::size_t at = 0; at < answers.size(); ++at) {
      later_as(answerers[at]);
      create_post(club, club.threads[0].id, {answers[at]});
    }
  }

  later_as(mira);
  // The reference is used until the votes are in. That works because no second poll is opened
  // meanwhile. An empty wish sets no closing time.
  Poll& poll = open_poll(club, {});
  const auto nomination = [&](const char* handle, const char* title, const char* note) {
    later_as(handle);
    return nominate(club, poll, {work(title), note});
  };
  // The three are set up from left to right, so they are nominated in this order, two hours apart.
  // Their ids are needed for the votes.
  const Id monster = nomination(tomas, "Frankenstein", "Also a mystery, if you ask who the monster is."),
           valley = nomination(hana, "The Valley of Fear", ""),
           martians = nomination(idris, "The War of the Worlds", "Short, and it all happens near London.");
  // These lists give monster 3 approvals, martians 2 and valley 1, from 4 voters.
  const std::pair<const char*, std::vector<Id>> votes[] = {
      {tomas, {monster, martians}}, {hana, {valley}}, {idris, {martians, monster}}, {mira, {monster}}};
  for (const auto& [handle, approved] : votes) {
    later_as(handle);
    put_votes(club, poll, {approved});
  }

  // The meeting falls on day 20, one day after the last section is due.
  Meeting& meeting =
      create_meeting(club, {day(20) + "T18:00:00Z", 90, "Europe/London", "The back room of the Lantern",
                            "https://example.org/meet/lamplighters", "Bring the line that you liked best."});
  // Written straight into the meeting, without a save at this place. The next club.save comes with
  // the progress below.
  for (const char* handle : {mira, hana, dev}) meeting.answers[community.owner_of(handle)] = model::Rsvp::yes;
  meeting.answers[community.owner_of(pell)] = model::Rsvp::maybe;

  for (const auto& [handle, percent] : percents) {
    // Gives the index, from 0, of the last section read: 100 / 25 - 1 = 3, 78 gives 2, 55 gives 1
    // and 26 gives 0. Below 25 the subtraction would wrap round to a huge number.
    later_as(handle);
    put_progress(club, pick, {percent, percent == 100, percent / 25u - 1});  // a section is a quarter
  }
  // Carries the id of the last post from one row to the next, as parent for a reply.
  Id before;
  for (const Said& said : talk) {
    later_as(said.handle);
    model::CreateClubPost post{said.text, said.is_reply ? std::optional(before) : std::nullopt};
    if (said.quote) post.quote = {said.quote, said.place};
    // Whoever replies also likes the post replied to. This must happen before the id is
    // overwritten by that of the reply. The values go in by position: first the post, then the
    // reader.
    if (said.is_reply)
      community.database.run("INSERT INTO likes VALUES (?, ?)", before.text(), community.viewer.text());
    before = create_post(club, club.threads[said.thread].id, post).id;
  }
}

}  // namespace local::clubs
