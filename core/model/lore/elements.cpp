/*
 * Turns books, reading positions, kinds and statuses as the service sends them into the values and
 * sentences that the lore pages show. Most of it rests on lore_book, which finds a book by its
 * work id and may return null, so its callers bring their own fallback. The index of a book in
 * `books` serves as its place in the reading order, which makes that order a precondition for
 * comparing positions and for knowing the last book. The label tables are read by enumeration
 * value, so their rows must keep the order of the enumerations.
 */
#include "core/model/lore/elements.h"

#include <algorithm>
#include <utility>

#include "core/base/enumeration.h"

namespace model {
namespace {

// The index of a row is its LoreKind, while of_service holds the EntityKind it stands for. Moving
// a row therefore changes both the labels and the result of lore_kind.
constexpr struct {
  EntityKind of_service;
  const char *name, *label, *title;
} kinds[] = {  // in the order of LoreKind
    {EntityKind::character, "character", "Character", "Characters"},
    {EntityKind::place, "place", "Place", "Places"},
    {EntityKind::faction, "faction", "Faction", "Factions"},
    {EntityKind::organisation, "organisation", "Organisation", "Organisations"},
    {EntityKind::magic, "magic", "Magic", "Magic"},
    {EntityKind::creature, "creature", "People or creature", "Peoples & Creatures"},
    {EntityKind::object, "object", "Object", "Objects"},
    {EntityKind::event, "event", "Event", "Events"},
    {EntityKind::concept_, "concept", "Concept", "Concepts"},
    {EntityKind::title, "title", "Title or rank", "Titles & Ranks"},
    {EntityKind::unknown, "other", "Entry", "Other"}};

// Tells the reader where the shown knowledge ends. A missing chapter means the whole book and
// chapter 0 means that only the description counts, so the two must be told apart: the optional is
// tested first and read only after that.
std::string boundary(const LorePositionView& at, bool is_last_book) {
  const std::string &title = at.book_title, hidden = " hidden; click one to reveal it.";
  if (!at.chapter && is_last_book) return "You've finished " + title + ": everything published so far is shown.";
  if (!at.chapter) return "Showing everything up to the end of " + title + ". Details from later books are" + hidden;
  if (*at.chapter > 0)
    return "Showing what's known up to chapter " + std::to_string(*at.chapter) + " of " + title +
           ". Later details are" + hidden;
  // The chapter is 0 from here on. A default position gets the request to say how far one has
  // read; a position of another source gets the plainer sentence below.
  if (at.source == LorePositionSource::default_)
    return "Only what's known before you start " + title +
           " is shown. Tell Quarrendel how far you've read to see more.";
  return "You're at the start of " + title + ", so only what its description says is shown. Later details are" + hidden;
}

}  // namespace

std::string lore_kind_title(LoreKind kind) { return core::row_of(kinds, kind).title; }
std::string lore_kind_label(LoreKind kind) { return core::row_of(kinds, kind).label; }
std::string lore_kind_name(LoreKind kind) { return core::row_of(kinds, kind).name; }

LoreKind lore_kind(EntityKind kind) {
  // The distance of the found row from the start of the table is the LoreKind. EntityKind::unknown
  // has a row too, the last one, so it comes out as "Other" without a special case.
  return LoreKind(std::ranges::find(kinds, kind, [](const auto& row) { return row.of_service; }) - kinds);
}

const LoreBook* lore_book(const LoreBooks& books, const Id& work) {
  const auto found = std::ranges::find(books, work, &LoreBook::work_id);
  // Points into the caller's vector, so it is good only as long as that vector lives and is not
  // changed.
  return found == books.end() ? nullptr : &*found;
}

bool further(const LoreBooks& books, const LorePosition& position, const LorePosition& than) {
  // Pairs compare by book first and by chapter only within the same book. A missing chapter counts
  // as the largest number, the end of the book: the third book at chapter 2 gives (2, 2), which is
  // further than the whole second book with (1, UINT32_MAX). Equal positions are not further.
  const auto place = [&](const LorePosition& at) {
    const LoreBook* book = lore_book(books, at.work_id);
    return std::pair(book ? book - books.data() : 0, at.chapter.value_or(UINT32_MAX));
  };
  return place(position) > place(than);
}

bool is_begun(const LoreBooks& books, const LoreBook& book, double part) {
  // The first book always counts as begun, which needs a list that isn't empty. Otherwise the part
  // must cover one whole chapter: 0.1 of 20 chapters makes 2 and is enough, 0.01 makes 0.2 and is
  // not. With no chapters known the book counts as one chapter and has to be read to its end.
  return book.work_id == books.front().work_id || part * std::max(book.chapters, 1u) >= 1;
}

std::string seen_label(const LoreBooks& books, const Reveal& point) {
  const std::string chapter = std::to_string(point.chapter);
  // With a single book its title would add nothing, so it is left out. Chapter 0 stands for the
  // description in both forms.
  if (books.size() < 2) return point.chapter ? "Chapter " + chapter : "From the book's description";
  const LoreBook* book = lore_book(books, point.work_id);
  return (book ? book->title : "") + (point.chapter ? ", ch. " + chapter : ", from its description");
}

LoreProminence lore_prominence(Prominence prominence) {
  if (prominence == Prominence::main) return LoreProminence::main;
  // An unknown prominence ends up as supporting, so callers have just three values to deal with.
  return prominence == Prominence::minor ? LoreProminence::minor : LoreProminence::supporting;
}

LoreScopeRef lore_scope(const LoreScope& scope) { return {scope.kind == ScopeKind::series, scope.id, scope.title}; }

LorePositionView lore_position(const LoreBooks& books, const LorePosition& position, LorePositionSource source) {
  constexpr const char* notes[] = {"From your reading progress", "For this page", "You set this", "From your shelf",
                                   "Not set yet"};
  const LoreBook* book = lore_book(books, position.work_id);
  LorePositionView view{.work_id = position.work_id,
                        .book_title = book ? book->title : "",
                        .chapter = position.chapter,
                        .chapters = book ? book->chapters : 0,
                        .source = source,
                        .label = position.text,
                        .source_note = core::row_of(notes, source)};
  // Comes last because it reads the title, chapter and source already put in the view. Comparing
  // addresses works since lore_book returns a pointer into this same vector; a book that wasn't
  // found is never the last.
  view.boundary = boundary(view, book && book == &books.back());
  return view;
}

LoreStatusView lore_status(const LoreBooks& books, const LoreStatus& status) {
  using enum LoreStatusTone;
  // The tone travels with the label, so both come from one lookup. The last row serves an unknown
  // value, which reads as "Status changed" in a neutral tone.
  constexpr std::pair<const char*, LoreStatusTone> values[] = {// in the order of StatusValue
                                                               {"Alive", fine},
                                                               {"Dead", gone},
                                                               {"Missing", trouble},
                                                               {"Captured", trouble},
                                                               {"Imprisoned", trouble},
                                                               {"Injured", trouble},
                                                               {"Identity revealed", neutral},
                                                               {"Destroyed", gone},
                                                               {"Status changed", neutral}};
  const auto& [label, tone] = core::row_of(values, status.value);
  return {label, status.text, tone, seen_label(books, status.revealed)};
}

}  // namespace model
