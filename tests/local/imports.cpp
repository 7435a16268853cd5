// A reading history at the local service, and the reader's data as a whole.
#include "local/social/imports.h"

#include <gtest/gtest.h>

#include "core/base/files.h"
#include "core/interface/catalog.h"
#include "core/interface/community.h"
#include "core/interface/library.h"
#include "core/interface/reading.h"
#include "core/interface/shelves.h"
#include "core/interface/social.h"
#include "core/model/social/import_texts.h"
#include "core/sync/state.h"
#include "local/sample/books.h"
#include "local/sample/histories.h"
#include "tests/local/community.h"

namespace {

using namespace std::chrono_literals;
using core::Id;
using model::Audience;
using support::work;
using Lines = std::vector<std::string>;

// Each test starts from the sample world, the sample history files in the folder, and a public
// profile named ada. The import advances only when the clock does, so a test that wants its result
// has to call finish() between starting it and looking at the rows.
struct Histories : testing::Test, support::Desk {
  interface::CommunityClient& client = *clients.community;

  Histories() {
    service.add_sample_world();
    local::sample::write_histories(folder.path);
    get(clients.social->saveProfile({"ada", "Ada", "", model::AccountVisibility::public_}));
  }
  // The preview hands back the handle of the file, and the import is started from that handle. The
  // result is returned unopened, so a test can pass it to get() for the summary or to failure()
  // for the message of a refusal.
  auto start(const std::string& layout) {
    return client.startImport(get(client.previewImport(folder / ("History (" + layout + ").csv"), {})).csv, {},
                              Audience::public_);
  }
  // Moves the clock one step at a time and asks the service after each step. The limit of 1,000
  // steps keeps an import that never ends from hanging the tests; the id comes back in either
  // case, so the checks that follow have to notice it.
  Id finish(model::ImportSummary import) {
    const auto is_active = [&] { return model::is_active(get(client.importStatus(import.id))); };
    for (int times = 0; times < 1'000 && is_active(); ++times) clock.advance(local::social::Imports::step_time);
    return import.id;
  }
  Lines rows(const Id& import) {
    Lines lines;
    for (const model::ImportedRow& row : get(client.importRows(import, {}, {})).items)
      lines.push_back((row.work ? row.work->title : "") + (needs_check(row) ? "? " : ": ") + import_row_status(row));
    return lines;
  }
  // Syncs before it reads the cache, because an import changes the shelves at the service and not
  // here. Nothing comes back both for a work without a state and for a state without a reading
  // status. Some tests drop the result and call this just for the sync.
  std::optional<std::string> in_library(const std::string& title) {
    get(clients.core->sync([](auto) {}));
    const auto state = core.accounts.current()->cache->shelved_work(work(title));
    return state ? core::sync::text_of(*state, "reading_status") : std::nullopt;
  }
  json::Value exported() { return local::body_of<json::Value>(get(client.exportSocialData())); }
  // Rates and shelves the book in one call, the way a reader does by hand. The tests use it to
  // make a book that was there before an import, or one that was changed after it.
  void rate(const std::string& title) { get(clients.rate_read->rateAndMarkRead(work(title), {}, 9, {}, "2023-11-14")); }
};

TEST_F(Histories, AnImportKeepsWhatWasThereAndItsUndoWhatWasChanged) {
  // The clock starts on 2023-11-14, so this brings it to January 2026. A row whose day still lies
  // ahead would be refused.
  clock.advance(24h * 800);  // past the days of the samples
  rate("A Study in Scarlet");
  // Counted before the import and again after it: a whole history comes in as public, and still
  // the feed must not grow by a single item.
  const auto feed = [&] { return get(clients.social->feed({})).items.size(); };
  const std::size_t news = feed();
  const model::ImportSummary started = get(start("Goodreads"));
  // While one import runs, both a second start and an undo of the first are refused, each with its
  // own message.
  EXPECT_EQ(failure(start("generic")), "Another import is still running. Wait for it to finish.");
  EXPECT_EQ(failure(client.undoImport(started.id)), "The import is still running. Undo it once it has finished.");
  const Id import = finish(started);
  // The row without a title stands first. The book rated by hand above is reported as already
  // there, and two uncertain matches carry the question mark.
  EXPECT_EQ(rows(import),
            (Lines{": Line 6 has no title", "Persuasion: On Read", "A Study in Scarlet: You already had it",
                   "The Lost World? On Read", "Frankenstein: On Read",
                   "Der Schimmelreiter? Added; waiting for a quick check", "The Gilded Age: On Want to Read",
                   "Hudibras: On Did Not Finish", "The Warden: On Want to Read", "Middlemarch: On Currently Reading"}));
  EXPECT_EQ(get(client.notifications({})).items.at(0).import_id, import);
  EXPECT_EQ(feed(), news);
  // A match that waits for its check is on the shelf already, while no review stands on the page
  // of its work. The search still finds exactly one such book.
  EXPECT_EQ(in_library("Der Schimmelreiter"), "read");
  EXPECT_EQ(get(clients.social->workPage(work("Der Schimmelreiter"))).reviews.size(), 0u);
  EXPECT_EQ(get(clients.catalog_search->retryCatalogSearch("schimmelreiter storm")).items.size(), 1u);

  // Row 3 is The Lost World and row 7 is Hudibras. The first is given to Emma, the second to no
  // work at all. Reading on from the resume mark of this page then brings two rows, as many as
  // were fixed since.
  const model::ImportedRowPage page = get(client.importRows(import, {}, {}));
  get(client.fixImportRow(import, page.items[3].id, work("Emma")));
  get(client.fixImportRow(import, page.items[7].id, {}));
  EXPECT_EQ(get(client.importRows(import, {}, page.resume)).items.size(), 2u);
  // A fix moves what the row had brought: the wrong book leaves the library and the right one
  // takes over its status.
  EXPECT_EQ(in_library("The Lost World"), std::nullopt);
  EXPECT_EQ(in_library("Emma"), "read");

  get(client.setImportAudience(import, Audience::private_));
  // The audience was changed after the import had ended, so this shows that reviews already
  // written follow it.
  EXPECT_EQ(exported()["reviews"].list()->at(0)["audience"], "private");
  // Rating the book again makes it one that the reader changed after the import, and the undo has
  // to leave it alone.
  rate("Frankenstein");
  // Of the ten rows, one has no title, one was there before and one was fixed to no work. That
  // leaves seven books: Frankenstein is kept and the other six go.
  EXPECT_EQ(get(client.undoImport(import)).text,
            "Import undone. 6 books taken off your shelves. 1 book kept: you’d changed it since the import.");
  // What remains are the two ratings given by hand, A Study in Scarlet and Frankenstein.
  EXPECT_EQ(exported()["ratings"].list()->size(), 2u);
  EXPECT_EQ(in_library("Persuasion"), std::nullopt);
  EXPECT_EQ(get(client.currentImport()).has_value(), false);
}

TEST_F(Histories, TagsAndNotesComeAlongAndGoWithTheUndoButNeverTheReadersOwn) {
  // Gives the custom shelves of a book, followed by its private note or "no note". The call to
  // in_library() is there for its sync; without it the cache would show the state from before the
  // import or the undo.
  const auto kept = [&](const std::string& title) {
    in_library(title);
    const auto state = core.accounts.current()->cache->shelved_work(work(title));
    Lines lines = core::sync::members(state.value(), "collections");
    lines.push_back(core::sync::text_of(*state, "private_note").value_or("no note"));
    return lines;
  };
  get(clients.custom_shelves->setWorkCustomShelf(work("Emma"), "sea", true, "Emma", {}));
  get(clients.reading_sessions->setWorkPrivateNote(work("Emma"), "Mine"));
  // Called for the sync, so that the service knows the reader's own shelf and note before the
  // import starts.
  in_library("Emma");
  // Emma meets a shelf and a note that the reader already has, Persuasion has neither, and the
  // line of Frankenstein ends after the title. No column names a shelf, which puts Frankenstein on
  // want to read.
  const auto file = std::make_shared<const std::string>(
      "title,tags,note\nEmma,\"sea,gifts\",Theirs\nPersuasion,sea,Lent\nMiddlemarch,,Long\nFrankenstein\n");
  const Id import = finish(get(client.startImport(file, {}, Audience::private_)));
  // Shelves are added to those already there, but a note is not replaced: Emma gains "gifts" and
  // keeps "Mine", where the file says "Theirs".
  EXPECT_EQ(kept("Emma"), (Lines{"gifts", "sea", "Mine"}));
  EXPECT_EQ(kept("Persuasion"), (Lines{"sea", "Lent"}));
  EXPECT_EQ(in_library("Frankenstein"), "want_to_read");

  get(clients.reading_sessions->setWorkPrivateNote(work("Middlemarch"), "Worth it"));
  // The new note has to reach the service before the undo, which then counts Middlemarch as the
  // one book that is kept.
  in_library("Middlemarch");
  EXPECT_EQ(get(client.undoImport(import)).kept, 1u);
  // The undo takes "gifts" away again but leaves "sea", which the file named too, because the
  // reader had put Emma there first.
  EXPECT_EQ(kept("Emma"), (Lines{"sea", "Mine"}));
  EXPECT_EQ(kept("Persuasion"), Lines{"no note"});
  EXPECT_EQ(kept("Middlemarch"), Lines{"Worth it"});

  // What was rated and read before gets the shelves on which it never stood.
  rate("Silas Marner");
  // Puts the book on the shelf and takes it off again. That counts as the reader's decision, so
  // the import below brings "gifts" but does not bring "sea" back.
  for (const bool stands : {true, false})
    get(clients.custom_shelves->setWorkCustomShelf(work("Silas Marner"), "sea", stands, "Silas Marner", {}));
  in_library("Silas Marner");
  const auto marner =
      std::make_shared<const std::string>("title,rating,shelf,tags,note\nSilas Marner,3,read,\"sea,gifts\",Lent\n");
  const Id second = finish(get(client.startImport(marner, {}, Audience::private_)));
  EXPECT_EQ(kept("Silas Marner"), (Lines{"gifts", "Lent"}));
  // The book counts as removed although it stays on the read shelf: only the shelf and the note
  // from the file go.
  EXPECT_EQ(get(client.undoImport(second)).removed, 1u);
  EXPECT_EQ(kept("Silas Marner"), Lines{"no note"});
  EXPECT_EQ(in_library("Silas Marner"), "read");
}

TEST_F(Histories, EachTimeThatABookWasReadComesAndGoesWithTheUndo) {
  // Emma has two spans in one row and a third read under another edition's title. Persuasion is
  // being read for the second time, and The Warden has a day but was given up.
  const auto file = std::make_shared<const std::string>(
      "Title,Read Status,Star Rating,Dates Read,Read Count\n"
      "Emma,read,,\"2023/02/20-2023/03/05, 2021/01/02-2021/02/03\",2\nPersuasion,currently-reading,,2020/05/06,2\n"
      "Emma (Classics),read,,2012/01/08,1\nMiddlemarch,read,4,2016/04/05,1\n"
      "The Warden,did-not-finish,,2021/07/11,1\n");
  // Writes each read as "start to end", with nothing in the place of a day that is not known. A
  // read on no day at all is therefore " to ".
  const auto reads = [&](const std::string& title) {
    in_library(title);
    Lines lines;
    for (const model::WorkRead& read : get(clients.reading_sessions->workReads(work(title))).reads)
      lines.push_back(read.started_on.value_or("") + " to " + read.finished_on.value_or(""));
    return lines;
  };
  // As the first steps do with a book that was loved: on no day.
  get(clients.rate_read->setWorkShelf(work("Middlemarch"), model::Shelf::read, model::WorkShelf{model::Shelf::read},
                                      "2023-11-14"));
  EXPECT_EQ(reads("Middlemarch"), Lines{" to "});
  const Id import = finish(get(client.startImport(file, {}, Audience::private_)));
  // The same file once more, to show that no read is doubled. The undo further down names the
  // first import.
  finish(get(client.startImport(file, {}, Audience::private_)));
  // The dated read fills in the one without a day instead of standing beside it; after the undo
  // that one is without a day again.
  EXPECT_EQ(reads("Middlemarch"), Lines{" to 2016-04-05"});
  EXPECT_EQ(reads("Emma"), (Lines{"2023-02-20 to 2023-03-05", "2021-01-02 to 2021-02-03", " to 2012-01-08"}));
  // Of the two reads counted in the file one is still going on, so only the finished one is
  // listed.
  EXPECT_EQ(reads("Persuasion"), (Lines{" to 2020-05-06"}));
  EXPECT_EQ(reads("The Warden"), Lines{}) << "given up on that day";
  get(client.undoImport(import));
  EXPECT_EQ(reads("Middlemarch"), Lines{" to "});
  EXPECT_EQ(reads("Emma"), Lines{});
}

TEST_F(Histories, ReadsWithoutADayCountAndComeOnce) {
  // The count includes the read that is going on and those with a day. Emma gets three reads
  // without a day, Persuasion one with and one without, and Middlemarch, still being read, only
  // one: hence "32112".
  const auto file = std::make_shared<const std::string>(
      "title,shelf,date_read,read_count,isbn\nEmma,read,,3\nPersuasion,read,2020-05-06,2\nLady Susan,read,,1\n"
      "Middlemarch,reading,,2\nSult,read,,2,9780374531102\nThe Warden,some-day,,\n");
  for (int time = 0; time < 2; ++time) {
    const Id import = finish(get(client.startImport(file, {}, Audience::private_)));
    // The second round publishes nothing, and the numbers of reads stay as they were.
    EXPECT_EQ(get(client.importStatus(import)).published, time ? 0u : 6u);
    get(clients.core->sync([](auto) {}));
    std::string reads;
    for (const char* const title : {"Emma", "Persuasion", "Lady Susan", "Middlemarch", "Sult"})
      reads += std::to_string(get(clients.reading_sessions->workReads(work(title))).reads.size());
    EXPECT_EQ(reads, "32112");
  }
  // Another title with the ISBN of Sult joins the book that is there, and the row shows that
  // book's title.
  const auto translated = std::make_shared<const std::string>("title,isbn,rating\nHunger,9780374531102,4\n");
  EXPECT_EQ(rows(finish(get(client.startImport(translated, {}, Audience::private_)))), Lines{"Sult: Added"});
  EXPECT_EQ(get(client.notifications({})).items.at(0).text, "Imported 1 rating");
}

TEST_F(Histories, BooksOfTheLibraryJoinTheirHistoryAndKeepWhatTheReaderSet) {
  // Brings a book into the library as a reader would: it writes an EPUB, imports it and syncs, so
  // that the service knows the book before the next step.
  const auto add = [&](const char* title, const char* author) {
    core::write_file(folder / title, local::sample::epub(title, author, {{"One", {title}}}));
    const Id book = get(clients.core->importFile(folder / title, [](auto) {})).book_id;
    get(clients.core->sync([](auto) {}));
    return book;
  };
  const Id dune = add("Dune", "Frank Herbert"), emma = add("Emma", "Jane Austen"),
           persuasion = add("Persuasion", "Jane Austen"), bone = add("Bone", "Jeff Smith"),
           eyes = add("Bone: Eyes of the Storm", "Jeff Smith");
  get(clients.reading->setReadingStatus(emma, model::Shelf::reading));
  get(clients.reading->setReadingStatus(persuasion, model::Shelf::read));
  const auto finished = [&] {
    return get(clients.reading->bookReading(persuasion)).finished_at.value_or("").substr(0, 10);
  };
  const std::string day = finished();
  get(clients.core->sync([](auto) {}));
  // The titles differ from those of the books in series, subtitle, apostrophe, accent and
  // ampersand. The service has to see through all of these to find the same book.
  const auto file = std::make_shared<const std::string>(
      "title,author,rating,shelf\n\"Dune: A Novel (Saga, #1)\",Frank Herbert,4,read\nEmma,Jane Austen,5,read\n"
      "The Angel's Game,Carlos Ruiz Zafón,3,read\nCafés & Bars,Bo Lee,2,read\nPersuasion,Jane Austen,5,read\n"
      "\"Bone (Bone, #1)\",Jeff Smith,4,read\n\"Bone: Eyes of the Storm (Bone, #3)\",Jeff Smith,4,read\n");
  const Id import = finish(get(client.startImport(file, {}, Audience::private_)));
  // These two arrive after the import has ended and have to find their history all the same.
  const Id angel = add("The Angel’s Game", "Carlos Ruiz Zafon"), bars = add("Cafes and Bars", "Bo Lee");

  // Gives the status of each book with its rating in half stars, so 4 stars in the file read as 8.
  // The value() calls throw for a book that was linked to no work, which fails the test.
  const auto stands = [&] {  // with the rating of the book's work
    get(clients.core->sync([](auto) {}));
    Lines lines;
    for (const Id& book : {dune, emma, angel, bars}) {
      const Id of = get(clients.core->book(book)).work_id.value();
      const auto rating = get(clients.social->workPage(of)).my_rating;
      lines.push_back(model::status_word(get(clients.reading->bookReading(book)).status) + " " +
                      std::to_string(rating ? rating->half_stars : 0));
    }
    return lines;
  };
  // Emma stays on reading, which the reader had set, though the file says read; the rating is
  // still taken over, as there was none.
  EXPECT_EQ(stands(), (Lines{"read 8", "reading 10", "read 6", "read 4"}));
  // The short title must not swallow the longer one that begins with it.
  EXPECT_NE(get(clients.core->book(bone)).work_id, get(clients.core->book(eyes)).work_id);
  const Id of = get(clients.core->book(persuasion)).work_id.value();
  EXPECT_EQ(finished(), day) << "the file tells none";
  EXPECT_EQ(get(clients.reading_sessions->workReads(of)).reads.size(), 1u);
  // All seven rows are undone. Emma loses the rating but keeps the status that the reader gave it.
  EXPECT_EQ(get(client.undoImport(import)).removed, 7u);
  EXPECT_EQ(stands(), (Lines{"none 0", "reading 0", "none 0", "none 0"}));
  EXPECT_EQ(finished(), day);
}

TEST_F(Histories, ABookOfTwoHistoriesIsOneAlsoWhereOnlyOneNamesItsSeriesOrSubtitle) {
  const auto bring = [&](const char* books) {
    const auto file = std::make_shared<const std::string>(std::string("title,author,shelf\n") + books);
    finish(get(client.startImport(file, {}, Audience::private_)));
  };
  bring(
      "\"Dune (Saga, #1)\",Frank Herbert,read\nKim,Rudyard Kipling,read\nSaga (1),Bo Vaughan,read\n"
      "Sapiens,Yuval Harari,read\nStar Wars: Thrawn,Timothy Zahn,read\nBone,Jeff Smith,read\n"
      "Bone: Eyes of the Storm,Jeff Smith,read\nThe Gift,Vladimir Nabokov,read\nThe Gift,Lewis Hyde,read\n");
  bring(
      "Dune,Frank Herbert,read\n\"Kim (Empire, #1)\",Rudyard Kipling,read\nSaga (2),Bo Vaughan,read\n"
      "Sapiens: A Brief History,Yuval Harari,read\nStar Wars: Scoundrels,Timothy Zahn,read\n"
      "The Gift,Lewis Hyde,read\nBone: Out from Boneville,Jeff Smith,read\nBone,Jeff Smith,read\n");
  get(clients.core->sync([](auto) {}));
  Lines read;
  for (const model::BoardColumn& column : get(clients.reading->readingBoard(model::BoardSort::title)))
    for (const auto& card : column.cards) read.push_back(card.title);
  // The nine books of the first file gain only three from the second: Saga (2), Scoundrels and Out
  // from Boneville. The other five join theirs and keep the title from the first file. Two books
  // called The Gift are told apart by author, and volumes by number.
  EXPECT_EQ(read, (Lines{"Bone", "Bone: Eyes of the Storm", "Bone: Out from Boneville", "Dune (Saga, #1)", "The Gift",
                         "The Gift (Lewis Hyde)", "Kim", "Saga (1)", "Saga (2)", "Sapiens", "Star Wars: Scoundrels",
                         "Star Wars: Thrawn"}));
}

TEST_F(Histories, WhatWasReadLastStandsFirstThoughTheFileBeginsWithIt) {
  clock.advance(24h * 800);
  const auto file = std::make_shared<const std::string>(
      "title,author,shelf,date_read\nEmma,Jane Austen,read,2024-05-01\nMiddlemarch,George Eliot,read,2021-03-02\n"
      "Emma (Classics),Jane Austen,read,2012-01-08\nPersuasion,Jane Austen,read,2015-09-04\n");
  finish(get(client.startImport(file, {}, Audience::private_)));
  const json::Value shelves = exported()["shelves"];
  Lines read;
  for (const json::Value& status : *shelves.list())
    read.push_back(*status["work"]["title"].text() + " " + *status["finished_on"].text());
  // Both rows of Emma become one entry with the later day, 2024-05-01, so the read of 2012 does
  // not push it down the list.
  EXPECT_EQ(read, (Lines{"Emma 2024-05-01", "Middlemarch 2021-03-02", "Persuasion 2015-09-04"}));
}

TEST_F(Histories, AReviewInHtmlComesAsText) {
  const auto file = std::make_shared<const std::string>(
      "title,review\nPersuasion,*Mine* <3\nEmma,<div>A <i>fine</i> book.</div><div>5 &lt; 6</div>\n"
      "Lady Susan,<spoiler>She marries.</spoiler>\n");
  finish(get(client.startImport(file, {}, Audience::private_)));
  const json::Value reviews = exported()["reviews"];
  // The reviews come out in the reverse order of the file, so this is Lady Susan. The spoiler tag
  // turns into the flag.
  EXPECT_EQ(reviews.list()->at(0)["spoiler"], true);
  // Each div becomes a paragraph and the entity a plain sign. In the review below, "<3" begins no
  // tag, so that text stays as it was written.
  EXPECT_EQ(reviews.list()->at(1)["body"], "A fine book.\n\n5 < 6");
  EXPECT_EQ(reviews.list()->at(2)["body"], "*Mine* <3");
}

TEST_F(Histories, ARowThatIsRefusedLeavesNothingAndCanBeTriedAgain) {
  const Id import = finish(get(start("StoryGraph")));  // some of its days are still to come
  // Two rows have days after the clock's start and fail. Once the clock has moved past them a
  // retry brings the total to five, and a further retry is refused.
  EXPECT_EQ(get(client.importStatus(import)).counts->failed, 2u);
  EXPECT_EQ(exported()["ratings"].list()->size(), 1u);
  clock.advance(24h * 800);
  finish(get(client.retryImport(import)));
  EXPECT_EQ(get(client.importStatus(import)).published, 5u);
  EXPECT_NE(failure(client.retryImport(import)), "");
  EXPECT_EQ(get(client.importStatus(finish(get(start("generic"))))).published, 5u);
}

TEST_F(Histories, ATitleMayBeAsLongAsABook) {
  // The middle title has 100,001 letters and shares its author and its first two letters with both
  // neighbours. All three have to arrive as separate books.
  const auto file = std::make_shared<const std::string>("title,author\nEmily Z,A B\nE" + std::string(100'000, 'm') +
                                                        ",A B\nEmma Z,A B\n");
  const Id import = finish(get(client.startImport(file, {}, Audience::private_)));
  EXPECT_EQ(get(client.importStatus(import)).published, 3u);
}

TEST_F(Histories, RowsThatCannotBeReadEndTheImport) {
  const model::ImportSummary import = get(start("generic"));
  // Empties the rows directly in the service's database before the clock has made a single step.
  // The import must still reach its end and not stay active for ever.
  core::Database(folder / "service").run("UPDATE import_rows SET record = '{}' WHERE outcome = -1");
  EXPECT_EQ(get(client.importStatus(finish(import))).state, model::ImportState::done);
}

TEST_F(Histories, TheExportHasWhatWasWrittenAndADeletionWaitsForItsDay) {
  const Id review = get(clients.social->postReview(work("Emma"), {.body = "A review"})).id;
  get(client.postComment(review, "A comment", {}, {}));
  get(client.putListItem(get(client.saveList({}, {"A list"})).id, work("Emma"), "A note"));
  const std::string file = get(client.exportSocialData());
  for (const char* words : {"A review", "A comment", "A list", "A note"}) EXPECT_TRUE(file.contains(words)) << words;

  get(client.setAccountDeletion(true));
  clock.advance(24h * 29);
  EXPECT_EQ(get(client.setAccountDeletion(false)).state, model::AccountState::active);
  // The clock stands 29 days after its start when the deletion is asked for again, and the 30 days
  // count from then: 2023-12-13 becomes 2024-01-12. The first request leaves no trace.
  EXPECT_EQ(get(client.setAccountDeletion(true)).purge_after, "2024-01-12T22:13:20Z");
  clock.advance(24h * 30);
  EXPECT_FALSE(get(client.accountDeletion()));
  get(clients.social->saveProfile({"ada", "Ada", "", model::AccountVisibility::public_}));
  // Each text written above begins with "A ", so the quote and these two characters would find any
  // of them in the export of the new profile.
  EXPECT_FALSE(get(client.exportSocialData()).contains("\"A "));
}

}  // namespace
