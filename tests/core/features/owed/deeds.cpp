/*
 * Supplies deeds in two halves, a preparation and a deed that can be broken off and done once
 * more. Many preparations leave something owed: a change that one side has not heard of, a file
 * not yet imported, a reader whose contents have changed. The deed settles it, often by a single
 * sync, and several deeds look first at what is already there so that a second run adds nothing
 * twice. The halves share no variables: what the second needs it finds again in the world's
 * folder, at the service or in the computer's cache.
 */
#include "tests/core/features/owed/deeds.h"

#include <algorithm>

#include "core/api_client/profiles.h"
#include "core/base/files.h"
#include "core/interface/book_page.h"
#include "core/interface/calibre.h"
#include "core/interface/clubs.h"
#include "core/interface/community.h"
#include "core/interface/devices.h"
#include "core/interface/highlights.h"
#include "core/interface/reading.h"
#include "core/interface/social.h"
#include "core/interface/undo.h"
#include "core/model/library/metadata_form.h"
#include "core/sync/op.h"
#include "local/sample/books.h"
#include "local/sample/calibre.h"
#include "local/sample/catalog.h"
#include "local/sync_log.h"

namespace player {
namespace {

using core::Id;

const Id emma = local::sample::id_of("work", "Emma");

const model::WorkShelf as_public{.audience = model::Audience::public_};

// For deeds that start from the bare world; before has no default in Deed, so each entry names a
// function.
void nothing(World&, Computer&) {}

// The title is also the file name without its ending, so it must be exactly that of a sample book.
// Callers count on the sync at the end: some read the work_id straight afterwards, and a second
// computer can find the book only once the service has it.
Id import(World& world, Computer& here, const std::string& title) {
  local::sample::write_books(world.folder / "books");
  const Id book = here.get(here->core->importFile(world.folder / "books" / (title + ".epub"), [](auto) {})).book_id;
  here.sync_later();
  return book;
}

// Deeds look a book up by title because they cannot be handed the id from their preparation. The
// first match wins; without one the id is empty and tests as false.
Id book_called(Computer& here, const std::string& title) {
  for (const model::BookSummary& book : here.cache().list_books())
    if (book.metadata.title == title) return book.id;
  return {};
}

// On a second computer, of which the first has not heard yet.
template <class F>
void elsewhere(World& world, const F& deed) {
  // The first sync brings in the books that the deed names, and the second hands its changes to
  // the service. The first computer is left alone, so it meets these changes only at its own next
  // sync.
  Computer there(world, "elsewhere");
  there.sync_later();
  deed(there);
  there.sync_later();
}

void sync(World&, Computer& here) { here.sync(); }

// A book that is already on the reader is not sent again, which lets a deed repeat this call. A
// refusal for a single book comes back as a value in the result, so it has to be turned into a
// failure here.
void send(Computer& here, const std::string& title) {
  const Id book = book_called(here, title);
  // Presence is asked without naming a reader, so the list of this one is read first; its result
  // is not needed.
  here.get(here->devices->listBooks(here.reader, {}));
  if (here.get(here->devices->presence({book})).at(0).state == model::DevicePresenceState::on_device) return;
  const auto sent = here.get(here->devices->sendBooks(here.reader, {book}, {}, {})).at(0);
  if (sent.problem) fail(sent.problem->message);
}

// All titles go into one fact, so that their order counts and not just which of them are there. As
// first filled, the list reads "the list, Emma, The Lost World, A Study in Scarlet, Pride and
// Prejudice".
void look_at_list(Computer& here, Facts& facts) {
  std::string order;
  const Id list = here.get(here->community->userLists("ann", {})).items.at(0).id;
  for (const model::ListItem& item : here.get(here->community->listPage(list, {})).items.items)
    order += ", " + item.work.title;
  facts.insert("the list" + order);
}

// Reviews by others on the same page are passed over, or ReviewWithARating would take one of them
// for its own and post nothing.
void look_at_reviews(Computer& here, Facts& facts) {
  for (const model::Review& review : here.get(here->social->workPage(emma)).reviews)
    if (review.author.handle == "ann") facts.insert("a review, " + review.body);
}

// Takes the first club and its first thread, so the reader must be in a club that has one; at()
// throws otherwise.
std::pair<Id, Id> club_and_thread(Computer& here) {
  const Id club = here.get(here->clubs->myClubs({})).items.at(0).id;
  return {club, here.get(here->clubs->clubThreads(club)).at(0).id};
}

// A post in the thread and a text still unsent give different facts, so it shows whether the words
// have arrived or are only kept.
void look_at_club(Computer& here, Facts& facts) {
  here.get(here->clubs->flushClubQueue());  // as the window does when it opens
  const auto [club, thread] = club_and_thread(here);
  for (const model::ClubPostView& post : here.get(here->clubs->clubThread(club, thread, {})).posts)
    facts.insert("a post, " + post.body);
  for (const model::ClubDraft& text : here.get(here->clubs->unsentClubTexts())) facts.insert("unsent, " + text.body);
}

// Emma stands first, because ListSortedByHand moves it and compares the rest with this list from
// its second title on.
constexpr const char* list_titles[] = {"Emma", "The Lost World", "A Study in Scarlet", "Pride and Prejudice"};

// The functions are kept as plain pointers, so these lambdas can capture nothing. Initializers
// must follow the order of the fields in Deed; those left out keep their defaults, such as no
// reader and no look.
const Deed all[] = {
    {.name = "WantToRead",
     .before = nothing,
     .deed =
         [](World&, Computer& here) {
           // The date is fixed, so doing it once more says exactly the same.
           here.get(here->rate_read->setWorkShelf(emma, model::Shelf::want_to_read, {}, "2026-06-02"));
         },
     .is_whole = true},
    {.name = "RatingWithRead",
     .before = nothing,
     .deed =
         [](World&, Computer& here) {
           here.get(here->rate_read->rateAndMarkRead(emma, {}, 8, "2026-06-01", "2026-06-02"));
         },
     .is_whole = true},
    {.name = "RatingOfAnOwnedBook",
     .before = [](World& world, Computer& here) { import(world, here, "A Study in Scarlet"); },
     .deed =
         [](World&, Computer& here) {
           const Id book = book_called(here, "A Study in Scarlet");
           // Both the book and its work must be there; the import in the preparation has seen to
           // that.
           const Id work = *here.cache().book(book)->work_id;
           here.get(here->rate_read->rateAndMarkRead(work, book, 8, "2026-06-01", "2026-06-02"));
         },
     .is_whole = true},
    {.name = "ReviewWithARating",
     .before = nothing,
     .deed =
         [](World&, Computer& here) {
           Facts there;
           look_at_reviews(here, there);
           // Posting is not repeated blindly: a review that arrived before the break is found by
           // the look above and left as it is. Eight half stars make four stars.
           if (there.empty()) here.get(here->social->postReview(emma, {.body = "Handsome, clever", .half_stars = 8}));
         },
     .look = look_at_reviews},
    {.name = "ReadingHistoryImported",
     .before = nothing,
     .deed =
         [](World&, Computer& here) {
           // The second row leaves out the rating and the date and writes its shelf with spaces,
           // so gaps and spelling are read as well as a full row.
           const auto csv = std::make_shared<const std::string>(
               "title,rating,shelf,date_read,tags\nEmma,4,read,2026-05-01,gifts\nPersuasion,,want to read,,sea\n");
           // An import that was started before the break is followed to its end; a new one is
           // started only if there is none.
           std::optional<model::ImportSummary> import = here.get(here->community->currentImport());
           if (!import) import = here.get(here->community->startImport(csv, {}, model::Audience::public_));
           here.get(here->community->followImport(import->id, {}, [](auto) {}));
           // The import is done at the service, so what it made reaches this computer by a sync.
           here.sync();
         }},
    {.name = "MatchMadeElsewhere",
     .before =
         [](World& world, Computer& here) {
           const Id book = import(world, here, "Pride and Prejudice");
           const Id work = local::sample::id_of("work", "Pride and Prejudice");
           here.get(here->reading_sessions->setWorkPrivateNote(work, "on the work"));
           here.get(here->reading_sessions->addReadingSession(work, "2025-01-02", "2025-02-03", "Pride and Prejudice",
                                                              {"Jane Austen"}));
           // What was said of the work goes out now, while the reading and the note on the copy
           // stay here. When the match arrives, two notes and two readings of the same book come
           // together.
           here.sync_later();
           here.get(here->reading->markAsRead(book));
           here.get(here->reading_sessions->setBookPrivateNote(book, "on the copy"));
           elsewhere(world, [&](Computer& there) { there.get(there->book_page->confirmLinkSuggestion(book)); });
         },
     .deed = sync},
    {.name = "DetailsTypedBeforeTheServiceHadReadTheFile",
     .before =
         [](World& world, Computer& here) {
           const Id book = Id::random();
           // Speaks in place of the service, by writing single operations into the sync log in its
           // folder under the account signed in here.
           const auto say = [&](const char* field, json::Value value) {
             core::Database state(world.folder / "service");
             local::SyncLog(state, here.get(here->core->me()).id)
                 .say(book, model::OpKind::set_field, field, std::move(value), world.clock.unix_ms());
           };
           // The book has to be known here as pending before anybody can type details for it.
           say("status", "pending");
           here.sync_later();
           here.get(here->core->updateMetadata(book, {.title = "Emma"}));
           here.sync_later();
           // Quay is typed on top of the title that was sent before, and this computer does not
           // know of it yet.
           elsewhere(world, [&](Computer& there) {
             there.get(there->core->updateMetadata(book, {.title = "Emma", .publisher = "Quay"}));
           });
           // These details disagree with the typed title and publisher, and they alone name an
           // author. The sync thus has to settle two clashes and also fill a gap.
           const json::Value::List authors{json::Value::Object{{"name", "Jane Austen"}}};
           say("metadata", json::Value::Object{{"title", "emma_v2"}, {"authors", authors}, {"publisher", "Harbour"}});
           // Said after the details, so that the book does not count as ready without them.
           say("status", "ready");
         },
     .deed = sync},
    {.name = "NotesWrittenApart",
     .before =
         [](World& world, Computer& here) {
           const Id book = import(world, here, "A Study in Scarlet");
           // This note reaches the service first; the one written below is still unsent when the
           // deed begins, so both meet in its sync.
           elsewhere(world, [&](Computer& there) {
             there.get(there->reading_sessions->setBookPrivateNote(book, "written elsewhere"));
           });
           here.get(here->reading_sessions->setBookPrivateNote(book, "written here"));
         },
     .deed = sync},
    {.name = "BookDeletedElsewhereThatWasFinishedHere",
     .before =
         [](World& world, Computer& here) {
           const Id book = import(world, here, "A Study in Scarlet");
           elsewhere(world, [&](Computer& there) { there.get(there->core->deleteBooks({book})); });
           // Comes after the deletion elsewhere but before any word of it, so the sync brings news
           // of a book that is gone from the service.
           here.get(here->reading->markAsRead(book));
         },
     .deed = sync},
    {.name = "ReadApart",
     .before =
         [](World& world, Computer& here) {
           const Id book = import(world, here, "A Study in Scarlet");
           elsewhere(world, [&](Computer& there) {
             // Recorded as bare fields because markAsRead takes no date, and the two computers
             // have to disagree on when the book was finished.
             there.cache().record({core::sync::set_field("book", book.text(), "reading_status", "read"),
                                   core::sync::set_field("book", book.text(), "finished_at", "2025-02-03T12:00:00Z")});
           });
           here.get(here->reading->markAsRead(book));
         },
     .deed = sync},
    {.name = "ReadBookThatWasDeletedAndComesAgain",
     .before =
         [](World& world, Computer& here) {
           const Id book = import(world, here, "A Study in Scarlet");
           here.get(here->reading->markAsRead(book));
           here.get(here->core->deleteBooks({book}));
           // The deletion must be at the service before the second computer imports the file, or
           // that computer would still find the old book there.
           here.sync_later();
           elsewhere(world, [&](Computer& there) { import(world, there, "A Study in Scarlet"); });
         },
     .deed = sync},
    {.name = "LongAbsence",
     .before =
         [](World& world, Computer& here) {
           const Id scarlet = import(world, here, "A Study in Scarlet"),
                    pride = import(world, here, "Pride and Prejudice"),
                    four = import(world, here, "The Sign of the Four");
           // Each book gets the same three changes, none of them sent. What happens elsewhere then
           // differs from book to book, so one sync meets many kinds of conflict at once.
           for (const Id& book : {scarlet, pride, four}) {
             here.get(here->reading->markAsRead(book));
             here.get(here->reading_sessions->setBookPrivateNote(book, "written here"));
             here.get(here->highlights->createHighlight({book, "a passage"}));
           }
           // Pride and Prejudice gets another status and a match, A Study in Scarlet another note
           // and no match any more, and The Sign of the Four is deleted.
           elsewhere(world, [&](Computer& there) {
             there.get(there->reading->setReadingStatus(pride, model::Shelf::reading));
             there.get(there->reading_sessions->setBookPrivateNote(scarlet, "written elsewhere"));
             there.get(there->book_page->confirmLinkSuggestion(pride));
             there.get(there->book_page->unlinkBook(scarlet));
             there.get(there->core->deleteBooks({four}));
           });
         },
     .deed = sync},
    {.name = "CalibreLibraryWithADamagedFile",
     .before =
         [](World& world, Computer&) {
           const fs::path library = local::sample::write_calibre(world.folder, 3);
           core::write_file(library / "Book (1)" / "Book 1.pdf", "%PDF-1.4 Book 1");
           // Calibre finds the files of a book through this table, so the PDF needs a row besides
           // the file itself. The first book now has a second format.
           core::Database(library / "metadata.db", core::Database::Access::foreign)
               .script("INSERT INTO data(book, format, name) VALUES (1, 'PDF', 'Book 1')");
         },
     .deed =
         [](World& world, Computer& here) {
           // Makes the service fail on the EPUB of the first book. It is said in the deed and not
           // before it, so it is said again for each run.
           world.service.leave_book("Book 1.epub", model::BookStatus::failed);
           const auto report = here.get(here->calibre->importCalibreLibrary(world.folder / "Calibre Library",
                                                                            {"read", "date_read"}, false, [](auto) {}));
           // The import reports books that failed instead of throwing, so the first of them is
           // thrown here.
           if (!report.failed.empty()) fail(report.failed[0].message);
         }},
    {.name = "ListSortedByHand",
     .before =
         [](World&, Computer& here) {
           const Id list = here.get(here->community->saveList({}, {"Winter"})).id;
           const auto credential = here.core.session.fresh_credential(*here.core.accounts.current(), {});
           // Puts the items at fixed places through the service's own interface: the counter is
           // raised before use, so Emma gets 1 and Pride and Prejudice 4.
           for (std::int64_t position = 0; const char* title : list_titles)
             here.core.api.ask(
                 api_client::put_list_item(list, local::sample::id_of("work", title), {.position = ++position}),
                 credential, {});
         },
     .deed =
         [](World&, Computer& here) {
           const Id list = here.get(here->community->userLists("ann", {})).items.at(0).id;
           const std::vector<model::ListItem> items = here.get(here->community->listPage(list, {})).items.items;
           std::vector<std::string> untouched;
           for (const model::ListItem& item : items)
             if (item.work.id != emma) untouched.push_back(item.work.title);
           // Holds for a second run too: only Emma is ever moved, so the other three must keep
           // their order even if the first run broke off halfway.
           EXPECT_TRUE(std::ranges::equal(untouched, std::span(list_titles).subspan(1))) << "others have moved";
           // Looked up anew, since Emma may have moved already before the break. The move then
           // starts from where it is now.
           const auto from = std::ranges::find(items, emma, [](const auto& item) { return item.work.id; });
           here.get(here->community->moveListItem(list, items, from - items.begin(), 2));
         },
     .look = look_at_list},
    {.name = "EditsOfADay",
     .before =
         [](World& world, Computer& here) {
           const Id book = import(world, here, "A Study in Scarlet");
           const Id work = *here.cache().book(book)->work_id;
           here.get(here->rate_read->setWorkShelf(work, model::Shelf::reading, as_public, "2026-06-01"));
           // The public shelf entry is known to the service as being read; the four changes below
           // are made after it and wait for the deed.
           here.sync_later();
           here.get(here->reading->markAsRead(book));
           here.get(here->core->setTag({book}, "Baker Street", true));
           here.get(here->core->setCollection({book}, "Winter", true));
           here.get(here->highlights->createHighlight({book, "It is a capital mistake"}));
         },
     .deed = sync},
    {.name = "BookOfWhichTheHighlightsWereHere",
     .before =
         [](World& world, Computer& here) {
           here.plug("kindle");
           const fs::path clippings = world.folder / "readers/kindle/main/documents/My Clippings.txt";
           // Adds an entry in the form a Kindle writes: title and author, a line with the place,
           // an empty line, the passage and a row of equals signs. The old entries stay in front
           // of it.
           core::write_file(clippings, core::read_file(clippings, 1 << 20) +
                                           "A Study in Scarlet (Arthur Conan Doyle)\r\n- Your Highlight on Location "
                                           "10\r\n\r\nIt is a capital mistake\r\n==========\r\n");
           // The highlight is taken in while the library has no such book; the deed imports the
           // book only afterwards.
           here.do_chores();
           here.eject();
           // Only lays the files out; import() would bring the book in too early.
           local::sample::write_books(world.folder / "books");
         },
     .deed =
         [](World& world, Computer& here) {
           here.get(here->core->importFile(world.folder / "books/A Study in Scarlet.epub", [](auto) {}));
           here.sync();
         }},
    {.name = "MatchRefused",
     .before =
         [](World& world, Computer& here) {
           const Id book = import(world, here, "A Study in Scarlet");
           here.get(here->rate_read->setWorkShelf(*here.cache().book(book)->work_id, model::Shelf::reading, as_public,
                                                  "2026-06-01"));
           here.sync_later();
         },
     .deed =
         [](World&, Computer& here) {
           const Id book = book_called(here, "A Study in Scarlet");
           // A book without a work has been unlinked before the break, and there is nothing left
           // to refuse.
           if (here.cache().book(book)->work_id) here.get(here->book_page->unlinkBook(book));
         }},
    {.name = "FinishedBookDeleted",
     .before =
         [](World& world, Computer& here) {
           const Id book = import(world, here, "A Study in Scarlet");
           here.get(here->reading->markAsRead(book));
           here.get(here->reading_sessions->setBookPrivateNote(book, "worth it"));
           // Reading, note and highlight have not been sent when the deletion comes, so they are
           // owed along with it.
           here.get(here->highlights->createHighlight({book, "It is a capital mistake"}));
         },
     .deed =
         [](World&, Computer& here) {
           // Once the book is gone from the cache, a second run goes straight to the sync, which
           // still has to carry the deletion.
           if (const Id book = book_called(here, "A Study in Scarlet")) {
             const auto toast = here.get(here->undo->deleteBooksUndoable({book}, false));
             // The deletion can be undone until it is committed. A failure to commit comes back as
             // a value and would pass unnoticed without this.
             if (const auto failure = here.get(here->undo->commitUndo(toast.id)).failure) fail(failure->message);
           }
           here.sync();
         }},
    {.name = "PostInAClub",
     .before =
         [](World&, Computer& here) {
           here.get(here->clubs->createClub({"Night Owls", "", {}, model::ClubVisibility::public_}));
         },
     .deed =
         [](World&, Computer& here) {
           // A post left in the queue by the first run is sent from there, so that it is not
           // written a second time.
           for (const model::QueuedPost& post : here.get(here->clubs->queuedClubPosts()))
             here.get(here->clubs->retryQueuedClubPost(model::pending_post(post).pending_id));
           Facts there;
           look_at_club(here, there);
           // Either a post in the thread or an unsent text means that the words are not lost, and
           // writing them again would double them.
           if (!there.empty()) return;
           const auto [club, thread] = club_and_thread(here);
           const auto post =
               here.get(here->clubs->postToClubThread(club, thread, {"Who has read it?"}, {"ann", "Ann"}));
           if (post.refusal) fail(*post.refusal);
         },
     .look = look_at_club},
    {.name = "BookSentToAKobo",
     .before =
         [](World& world, Computer& here) {
           here.plug("kobo");
           // Gone through once before the deed, so that the reader is no stranger when it is
           // plugged in again.
           here.do_chores();
           here.eject();
           import(world, here, "A Study in Scarlet");
         },
     .deed =
         [](World&, Computer& here) {
           send(here, "A Study in Scarlet");
           here.do_chores();
         },
     .reader = "kobo"},
    {.name = "BookUpdatedOnAKobo",
     .before =
         [](World& world, Computer& here) {
           const Id book = import(world, here, "A Study in Scarlet");
           here.plug("kobo");
           here.do_chores();
           send(here, "A Study in Scarlet");
           // Ejected before the title changes, so the copy on the reader keeps the old one until
           // the deed.
           here.eject();
           // Starts from the details as they are, so that the title is the only one to change.
           model::MetadataInput input = model::metadata_input(*here.cache().book(book));
           input.title = "A Study in Crimson";
           here.get(here->core->updateMetadata(book, input));
           here.sync_later();
         },
     .deed =
         [](World&, Computer& here) {
           // The library knows the book by its new title by now, so the old one would not find it.
           send(here, "A Study in Crimson");
           here.do_chores();
         },
     .reader = "kobo"},
    {.name = "BookFinishedOnAKobo",
     .before =
         [](World& world, Computer& here) {
           here.plug("kobo");
           here.do_chores();
           here.eject();
           // Written straight into the reader's own database after its first round of chores, so
           // that the next round meets the finished book as news.
           core::Database(world.folder / "readers/kobo/main/.kobo/KoboReader.sqlite", core::Database::Access::foreign)
               .run(
                   "UPDATE content SET ReadStatus = 2, ___PercentRead = 100, DateLastRead = '2026-06-01T21:00:00Z' "
                   "WHERE Title = 'The Salt Ledger'");
         },
     .deed = [](World&, Computer& here) { here.do_chores(); },
     .reader = "kobo"},
    {.name = "BookPulledFromAKobo",
     .before =
         [](World& world, Computer& here) {
           here.plug("kobo");
           here.do_chores();
           here.eject();
           // Put there after the first round, as a book this computer has not seen. The file name
           // says nothing about it; title, author and ISBN are inside.
           core::write_file(world.folder / "readers/kobo/main/download (1).epub",
                            local::sample::epub("The Long Harbour", "Ada Ek", {{"One", {"Text."}}},
                                                {{{model::IdentifierScheme::isbn}, "9780141439587"}}));
         },
     .deed = [](World&, Computer& here) { here.do_chores(); },
     .reader = "kobo"},
    {.name = "HighlightsOfABookThatIsRemoved",
     .before = nothing,
     .deed =
         [](World&, Computer& here) {
           try {
             here.do_chores();
           } catch (const core::Failure&) {}  // "Cancel", and then "Remove"
           std::vector<std::string> keys;
           // Only copies tied to a book in the library are chosen. If the first run has removed
           // them, the list of keys is empty and nothing is kept.
           for (const auto& book : here.get(here->devices->booksOnDevice(here.reader)))
             if (book.title == "The Salt Ledger" && book.library_book_id) keys.push_back(book.device_key);
           const auto kept = here.get(here->devices->deleteBooks(here.reader, keys));
           // What could not be removed comes back as a list, and one entry is enough to make this
           // a failure.
           if (!kept.empty()) fail("It is still on the reader.");
         },
     .reader = "kobo"},
    {.name = "KindleWithBooksAndClippings",
     .before = nothing,
     .deed = [](World&, Computer& here) { here.do_chores(); },
     .reader = "kindle"},
    {.name = "KindleOverMtp",
     .before = nothing,
     .deed = [](World&, Computer& here) { here.do_chores(); },
     .reader = "kindle-mtp"},
};

}  // namespace

// The span points into the table above, which lives as long as the program.
std::span<const Deed> deeds() { return all; }

}  // namespace player
