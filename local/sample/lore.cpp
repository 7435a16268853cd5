// Who is who in "The Sign of the Four".
#include "local/lore.h"

namespace local::lore {
namespace {

using enum Sort;
using enum model::Prominence;
using Kind = model::EntityKind;

// Names that are needed more than once. Ids are made from these very words, so an entity and the
// relations that point to it must spell its name alike. One constant for both keeps them together.
// Names that no relation points to, such as "Toby", stand only where they are used.
const char *const title = "The Sign of the Four", *const holmes = "Sherlock Holmes", *const watson = "Dr Watson",
                  *const mary = "Mary Morstan", *const thaddeus = "Thaddeus Sholto",
                  *const bartholomew = "Bartholomew Sholto", *const small = "Jonathan Small", *const tonga = "Tonga",
                  *const four = "The Four", *const irregulars = "The Baker Street Irregulars";

// The point in the book from which something may be known. Chapters count from 1, so 0 lies before
// the first and suits what gives nothing away, such as the premise. The work's id is made from the
// title on each call, which lets all details name the same work without passing it around.
model::Reveal chapter(std::uint32_t number) { return {sample::id_of("work", title), number}; }

// A short way to write a Detail as a row in braces. It has constructors but no fields of its own,
// and must stay so: the rows are copied into plain Details later, and whatever Line added would be
// cut off there. The type of the second value and the number of values choose the constructor.
struct Line : Detail {
  // For sorts that need no key, as in {2, trait, "blonde"}.
  Line(std::uint32_t number, Sort sort, const char* text) : Detail{sort, chapter(number), text} {}
  // The row has the key before the text, but Detail takes the text first, so the two change places
  // here. {2, info, "role", "Governess"} becomes the text "Governess" under the key "role". Both
  // are plain strings, so the compiler would not notice if they were swapped.
  Line(std::uint32_t number, Sort sort, const char* key, const char* text) : Detail{sort, chapter(number), text, key} {}
  // A name in second place, instead of a sort, makes the row a relationship to that entity. Under
  // Mary Morstan, {2, holmes, "employer", ...} points from her to Holmes. Only the id is made from
  // the name, and nothing is looked up, so two entities can point to each other whichever comes
  // first. A misspelt name would still compile, and point to an id that no entity here has.
  Line(std::uint32_t number, const char* other, const char* key, const char* text)
      : Detail{relationship, chapter(number), text, key, sample::id_of("lore", other)} {}
};

// `first` is the chapter from which the entity itself is known, apart from the chapter of each
// line. In the data below no line is earlier than the `first` of its entity, and no relationship
// is earlier than that of the entity it points to. Keep to this when adding lines, or a detail
// would come before the one it is about.
Entity entity(const char* name, Kind kind, model::Prominence prominence, std::uint32_t first,
              std::initializer_list<Line> lines) {
  // The range copies each Line as a Detail. The copy is needed, since the array behind an
  // initializer list is gone once the call that it was written for is over.
  return {sample::id_of("lore", name), kind, name, chapter(first), prominence, {lines.begin(), lines.end()}};
}

// What changes in the course of the book gets a further line and does not replace the earlier one:
// Thaddeus is alive from chapter 4, imprisoned from 6 and alive again from 9. Within an entity the
// lines go up by chapter. A relationship belongs to the entity that lists it, so Holmes and Watson
// each have a line for the other, while Small's friendship with Tonga is told only on Small's
// side. The owner of the pearls uses the constant for Mary as mere text: the second value there is
// `info`, so no link is made.
std::vector<Entity> entities() {
  return {
      entity(mary, Kind::character, main, 2,
             {{2, summary, "A governess whose father vanished ten years ago."},
              {2, info, "role", "Governess"},
              {2, passage, "overview", "Each year somebody unknown sends her a pearl, without a word."},
              {2, alias, "title", "Miss Morstan"},
              {2, trait, "blonde"},
              {2, trait, "plainly dressed"},
              {2, fact, "history", "Her father, an officer home from India, left his hotel and never came back."},
              {2, passage, "personality", "Composed and exact: she has kept every box and every address."},
              {2, passage, "history", "A letter calls her a wronged woman, and she asks Holmes to come with her."},
              {2, holmes, "employer", "She brings him the case."},
              {4, passage, "history", "She learns how her father died, and that part of a treasure is hers by right."},
              {11, passage, "history", "The box is opened in front of her. It is empty, and she is glad."},
              {11, watson, "romantic", "With the fortune gone, he can ask her, and she says yes."},
              {12, info, "role", "Engaged to Dr Watson"}}),
      entity(
          holmes, Kind::character, main, 1,
          {{1, summary, "The only consulting detective, and bored without a case."},
           {1, info, "role", "Consulting detective"},
           {1, fact, "ability", "Reads the life of Watson's brother from a watch."},
           {1, passage, "overview", "He cannot bear a quiet day, and is saved from one by a visitor."},
           {1, passage, "abilities", "From the scratches on a watch he tells the whole life of its last owner."},
           {1, watson, "friend", "They share the rooms in Baker Street."},
           {6, passage, "history", "In the locked room he finds the marks of a wooden leg and of a very small foot."},
           {8, irregulars, "employer", "He pays them a shilling a day to search the river."},
           {9, alias, "false_identity", "the old sailor"},
           {10, passage, "history", "He finds the launch in a repair yard, and runs it down on the river."}}),
      entity(watson, Kind::character, main, 1,
             {{1, summary, "An army doctor home from Afghanistan, who tells the story."},
              {1, info, "role", "Doctor and narrator"},
              {1, holmes, "friend", "He worries about his friend, and says so."},
              {2, passage, "history", "He finds their client very attractive, and reminds himself of his income."},
              {7, passage, "history", "He fetches a dog, and follows it across London at dawn."},
              {11, mary, "romantic", "He proposes over the empty box."}}),
      entity(thaddeus, Kind::character, supporting, 4,
             {{4, summary, "A nervous collector, who has been sending the pearls."},
              {4, trait, "bald, with a fringe of red hair"},
              {4, status, "alive", "Receives his guests beside a hookah."},
              {4, bartholomew, "family", "His twin, who would rather not share."},
              {4, passage, "overview", "He thinks that his family has wronged Miss Morstan, and wants to mend it."},
              {6, status, "imprisoned", "Arrested for the death of his brother."},
              {9, status, "alive", "Released: he has an alibi."}}),
      entity(bartholomew, Kind::character, supporting, 4,
             {{4, summary, "The twin who has found the treasure, in a sealed garret."},
              {4, status, "alive", "Said to be at home with the treasure."},
              {4, thaddeus, "family", "His twin."},
              {5, summary, "Found dead in his locked room."},
              {5, status, "dead", "A poisoned thorn is in his scalp."}}),
      entity(
          small, Kind::character, main, 6,
          {{6, summary, "A man with a wooden leg, who climbed into the locked room."},
           {6, alias, "epithet", "the wooden-legged man"},
           {6, info, "origin", "A convict settlement"},
           {6, passage, "overview", "Holmes has his name from an old plan, and the rest from a window sill."},
           {7, four, "member", "He is the one Englishman among them."},
           {10, status, "captured", "His wooden leg sinks into the mud of the marshes."},
           {12, tonga, "friend", "He nursed him through a fever, and they escaped together."},
           {12, passage, "history", "Cheated by Major Sholto, he came for the jewels, and threw them in the river."}}),
      entity(tonga, Kind::character, supporting, 11,
             {{11, summary, "Small's companion from the Andaman Islands."},
              {11, status, "dead", "Shot during the chase on the river."},
              {11, fact, "secret", "It was he who killed Bartholomew Sholto, against Small's wish."}}),
      entity("Toby", Kind::creature, minor, 7,
             {{7, summary, "Half spaniel and half lurcher, with the best nose in London."},
              {7, fact, "history", "Follows a trail of creosote, and ends at a barrel of it."}}),
      entity("The Thames", Kind::place, main, 0,
             {{0, summary, "The river down which the trail leads."},
              {0, info, "type", "River"},
              {10, passage, "history", "A police launch chases the Aurora past Greenwich, at night."}}),
      entity("Pondicherry Lodge", Kind::place, main, 4,
             {{4, summary, "The Sholtos' house in Upper Norwood."},
              {4, info, "region", "Upper Norwood"},
              {5, fact, "description", "Six years of digging have left its grounds like a gravel pit."}}),
      entity(
          four, Kind::faction, main, 3,
          {{3, summary, "Four names under four crosses, on an old plan."},
           {7, small, "member", "He signs for them all."},
           {12, info, "purpose", "To keep the treasure for each other"},
           {12, passage, "history", "Four guards of the fort at Agra killed a merchant, and swore to share alike."}}),
      entity(irregulars, Kind::organisation, supporting, 8,
             {{8, summary, "A dozen street boys, who go everywhere and overhear everyone."},
              {8, info, "leader", "Wiggins"}}),
      entity(
          "The Pearls", Kind::object, main, 0,
          {{0, summary, "Somebody unknown sends one to a governess each year."},
           {2, info, "owner", mary},
           {4, passage, "history", "Thaddeus Sholto took them from a chaplet that his father could not part with."}}),
      entity("The Agra Treasure", Kind::object, main, 4,
             {{4, summary, "Jewels from India, worth half a million."},
              {4, info, "owner", "Bartholomew Sholto"},
              {5, status, "missing", "Taken from the locked room."},
              {12, status, "destroyed", "Scattered over five miles of the river's bed."}})};
}

}  // namespace

// Puts the story together from two sets of lines: those of the entities, and those about the work
// as a whole, which belong to no entity.
Story sample_story() {
  // These use sorts that the entities do not: premise, frame, story, theme and standing. They go
  // up by chapter too, and a chapter can have several of one sort, as 6 has two of `standing`. A
  // later standing is a line of its own, so that of chapter 2, where nobody knows what became of
  // the Captain, stays beside the one of chapter 4.
  const std::initializer_list<Line> overview{
      {0, premise, "A governess who is sent a pearl each year sets out to learn who sends them, and why."},
      {1, frame, "Dr Watson tells it, some time afterwards."},
      {1, story, "Holmes has no case, and passes the time by reading Watson's watch."},
      {1, theme, "reason and feeling"},
      {2, story, "Mary Morstan brings him six pearls, a vanished father and an invitation from a stranger."},
      {2, standing, "Nobody knows what became of Captain Morstan."},
      {4, story, "The stranger is Thaddeus Sholto, whose father hid a treasure and kept the Captain's share."},
      {4, standing, "The treasure is found, and Bartholomew Sholto does not want to part with it."},
      {4, theme, "what greed costs"},
      {6, story, "They find Bartholomew dead in a locked room. The treasure is gone, and the police take Thaddeus."},
      {6, standing, "An innocent man is under arrest."},
      {6, standing, "Holmes is looking for a man with a wooden leg."},
      {10, story, "The trail ends at the river. After days of waiting, a chase at night ends in the marshes."},
      {10, standing, "The iron box is recovered, and still locked."},
      {12, story, "The box is empty. Small tells of Agra and of his betrayal, and Watson is engaged."},
      {12, standing, "The police have the credit, Watson has a wife, and Holmes has nothing to do."}};
  // Taken from a reveal, so that the scope and all the lines are sure to carry the same id. The
  // chapter number plays no part in it.
  const core::Id work = chapter(0).work_id;
  // The braces are filled by position: the scope, the list of works with just this one, the
  // entities, and the overview copied into Details. The 12 is also the highest chapter that a line
  // uses, so a line for a later one would need it raised.
  return {{model::ScopeKind::work, work, title}, {{work, title, 12}}, entities(), {overview.begin(), overview.end()}};
}

}  // namespace local::lore
