// What the sample readers did in the last two weeks: enough for a timeline of several pages.
#include "core/base/time.h"
#include "local/social/social.h"

namespace local::social {
namespace {

using model::Shelf;

// Empty fields mean that this part did not happen: no shelf leaves the status alone, and 0 half
// stars give no rating. A note is kept only in a status, so a deed with a note needs a shelf.
struct Deed {
  // Falls from row to row, or stays equal for things done in one go, so that deeds are written
  // from the oldest to the newest.
  int hours_ago;
  const char *handle, *title;
  std::optional<Shelf> shelf;
  // 0 stands for no progress given, and on the shelf of books being read it marks the day of
  // starting.
  int percent = 0;
  const char* note = nullptr;
  int half_stars = 0;
  const char *review = nullptr, *quote = nullptr;
};
const char *const mira = "mira_reads", *const tomas = "tomas_v", *const thorne = "Doctor Thorne",
                  *const marner = "Silas Marner", *const valley = "The Valley of Fear",
                  *const worlds = "The War of the Worlds", *const eighty = "Around the World in Eighty Days";
// A book may come back several times, each row replacing its status: Doctor Thorne goes from 12 to
// 31 to 64 percent.
const Deed deeds[] = {
    {280, tomas, eighty, Shelf::reading},
    {276, mira, marner, Shelf::reading},
    {270, "idris", worlds, Shelf::reading},
    {262, mira, thorne, Shelf::reading, 12},
    {255, tomas, "Middlemarch", Shelf::reading, 9, "Eight hundred pages to go, and I already want to shake Dorothea."},
    {240, "juniper", "Mansfield Park", Shelf::reading, 30, "Nobody is fair to Fanny. I was not, the first two times."},
    {231, "hana_s", valley, Shelf::reading, 25},
    {222, tomas, eighty, Shelf::reading, 55},
    {214, mira, marner, Shelf::reading, 48,
     "A quiet night on the ward. The gold is gone, and the child has not come yet."},
    {200, "noor", "Northanger Abbey", Shelf::want_to_read},
    {190, tomas, "Hudibras", Shelf::abandoned},
    {181, mira, "The Time Machine", {}, 0, nullptr, 7},
    {170, "idris", worlds, Shelf::reading, 60, "Read the heat-ray chapter to my class. Nobody looked at a phone."},
    {160, tomas, eighty, Shelf::read, 0, "Finished with a day to spare, like Fogg.", 8},
    {150, "katya_b", "Frankenstein", Shelf::reading, 35, "Проехала свою станцию."},
    {141, mira, thorne, Shelf::reading, 31},
    {133, "juniper", "Sense and Sensibility", Shelf::want_to_read},
    {133, "juniper", "Northanger Abbey", Shelf::want_to_read},
    {126, tomas, "Middlemarch", Shelf::reading, 24},
    {120, "idris", worlds, Shelf::read, 0, nullptr, 9,
     "The invasion is the least of it. ||They die of a cold||, and I believed it."},
    {110, mira, "Frankenstein", {}, 0, nullptr, 8},
    {101, tomas, worlds, Shelf::reading},
    {96, "hana_s", valley, Shelf::read, 0, "後半は一気に読みました。", 8},
    {88, mira, valley, Shelf::reading, 20},
    {80, "sunniva", "Persuasion", Shelf::reading, 15},
    {73, tomas, "The Warden", Shelf::want_to_read},
    {66, "wren", "The Lost World", Shelf::abandoned},
    {58, mira, "Framley Parsonage", Shelf::want_to_read},
    {58, mira, "The Way We Live Now", Shelf::want_to_read},
    {58, mira, "The Mill on the Floss", Shelf::want_to_read},
    {50, "felix_k", eighty, Shelf::read, 0, nullptr, 7},
    {44, tomas, worlds, Shelf::read, 0, nullptr, 9,
     "Wells destroys his own suburb street by street, with the care of a man who has cycled through all of it. I "
     "expected the machines. I did not expect **the curate**, nor to be so ashamed of the narrator when ||he strikes "
     "him down||."},
    {37, "hana_s", "The Lost World", Shelf::reading},
    {30, mira, eighty, {}, 0, nullptr, 8},
    {25, "juniper", "Mansfield Park", Shelf::reading, 72},
    {20,
     tomas,
     "Middlemarch",
     {},
     0,
     nullptr,
     0,
     nullptr,
     "It is a narrow mind which cannot look at a subject from various points of view."},
    {9, mira, marner, Shelf::read, 0, "I cried in the linen room. Short, and not a word too many.", 9},
    {5, tomas, "Middlemarch", Shelf::reading, 41, "Casaubon has a key to all mythologies, and none to his own wife."},
    {2, mira, thorne, Shelf::reading, 64, "Miss Dunstable has arrived, and the book has woken up."},
};

// Takes the community by value, so that the followers who act as viewers here do not replace the
// reader whose deed it is.
void gather_likes(Community community, const Post& post) {  // of two in three followers
  for (const Tied& follower : community.tied_to(post.reader, Tie::follows)) {
    community.viewer = follower.reader;
    // Chosen by arithmetic and not by chance. For post 7 the followers 2, 5 and 8 do not like it,
    // since 9, 12 and 15 divide by three; for post 8 it is others who do not.
    community.set_liked(post.id, (follower.number + post.number) % 3 != 0);
  }
}

}  // namespace

// The readers must have their profiles already, because they are looked up by handle. The copy
// lets the viewer and the time change without the caller noticing.
void add_sample_weeks(Community community) {
  // Kept apart, since the loop overwrites the community's time and each deed counts back from the
  // same present.
  const std::uint64_t now_ms = community.now_ms;
  for (const Deed& deed : deeds) {
    community.viewer = community.owner_of(deed.handle);
    // The suffix makes the product 64 bits wide; as an int it would overflow from 597 hours on.
    community.now_ms = now_ms - deed.hours_ago * 3'600'000ull;
    const Id work = sample::id_of("work", deed.title);
    // The day of the deed and not of today, as the time has just been set back.
    const std::string day = core::day_text(core::local_day(community.now_ms));
    if (deed.shelf) {
      model::PutReadingStatus status{.shelf = *deed.shelf, .announce = true};
      if (deed.percent) status.progress_percent = deed.percent;
      // A deed with a percentage tells of a book begun earlier, so it names no day of starting.
      if (deed.shelf == Shelf::reading && !deed.percent) status.started_on = day;
      if (deed.shelf == Shelf::read) status.finished_on = day;
      if (deed.note) status.note = deed.note;
      put_status(community, work, status);
    }
    // Comes after the status, so that a book is finished before it is judged.
    if (deed.half_stars) put_rating(community, work, {deed.half_stars});
    if (deed.review) post_review(community, work, {deed.review});
    if (deed.quote) post_quote(community, work, {deed.quote});
    // A deed gets likes only if it has words. With a note they go to the announcement, asked for
    // by its kind because a rating may have been written after it. Otherwise no kind is given, and
    // the post wanted is the review or quote just made. value() throws if there is none.
    if (deed.note || deed.review || deed.quote)
      gather_likes(community, community
                                  .post({.kind = deed.note ? std::optional(Kind::announcement) : std::nullopt,
                                         .reader = community.viewer})
                                  .value());
  }
}

}  // namespace local::social
