/*
 * Takes files through the highlight import from end to end: the client uploads one, the service
 * works through its rows as the test clock advances, and the client asks for the job until it is
 * over. The results are read back through the job's summary, the synced highlights and a new
 * export. Books and highlights that should match a file must reach the service before the import
 * starts, either written into its own database or synced from the cache. The remaining tests
 * script the service's answers to look at the upload headers and the pauses between questions.
 */
#include "core/model/highlights/import.h"

#include <set>

#include "core/base/files.h"
#include "core/formats/zip.h"
#include "core/interface/highlights.h"
#include "core/interface/library.h"
#include "core/sync/op.h"
#include "local/sample/highlights.h"
#include "local/sync_log.h"
#include "tests/core/features/desk.h"

using namespace std::chrono_literals;
using core::Id;
using interface::HighlightExportFormat;
using model::Highlight;
using model::HighlightImport;

namespace {

const std::string imports = "/v1/highlights/imports";

// Kept apart from `testing::Test` so that a test can make several readers itself, as the last one
// does.
struct Reader : support::Desk {
  interface::HighlightsClient& client = *clients.highlights;

  // Moves the clock 300 ms at a time until the service says the job is over, because the import
  // waits on that clock between rows. It asks the service directly, so the client's own pauses
  // play no part, and stops after 1,000 steps so that a stuck job can't loop forever. The client
  // then fetches the finished job.
  HighlightImport finish(const Id& job) {
    const auto is_over = [&] {
      return is_finished(core.api.get<HighlightImport>(imports + "/" + job.text(), api_client::Bearer{"token"}, {}));
    };
    for (int times = 0; times < 1'000 && !is_over(); ++times) clock.advance(300ms);
    return get(client.waitForHighlightImport(job, [](const HighlightImport&) {}));
  }
  Id put(const std::string& title, const std::string& author) {  // a book that only the service has yet
    const Id book = Id::random();
    // The service's own database, not the reader's cache: the client doesn't learn of the book
    // until it syncs.
    core::Database state(folder / "service");
    local::SyncLog(state, get(clients.core->me()).id)
        .say(book, model::OpKind::create, {},
             json::Value::Object{{"metadata", json::to_value(model::BookMetadata{title, {{author}}})}},
             clock.unix_ms());
    return book;
  }
  HighlightImport import(const std::string& bytes) {
    return finish(get(client.startHighlightImport(bytes, "a.csv")).id);
  }
  std::string sample() { return core::read_file(local::sample::write_highlights(folder.path), 1 << 20); }
  // The service writes the export, so the edits made here have to be synced to it first.
  std::string exported(HighlightExportFormat format, std::optional<Id> book = {}) {
    get(clients.core->sync([](model::Progress) {}));
    return get(client.exportHighlights(format, book)).bytes;
  }
  // A multiset ignores the order but still counts repeats, so a passage that is there twice must
  // be found twice. Ids are left out because they differ between accounts.
  auto words() {
    std::multiset<std::tuple<std::string, std::optional<std::string>, std::vector<std::string>>> all;
    for (const Highlight& each : get(client.highlights({}))) all.emplace(each.text, each.note, each.tags);
    return all;
  }
  // The job is captured by value, since the answer is given after this call has returned. The
  // request's body is read before answering.
  void answer_next(const char* method, const std::string& path, HighlightImport job) {
    service.answer_next(method, path, [=](local::Visit& visit) { visit.body(), visit.answer(200, json::encode(job)); });
  }
};
struct ImportOfHighlights : testing::Test, Reader {};

}  // namespace

TEST(ImportSummary, SaysWhatTheJobHasDone) {
  // Rows done are rows less pending: 120 - 20 = 100. With 9 pending of 5 the result stops at 0. A
  // failed job shows no counts, and an unknown state is summed up like a finished one. New,
  // updated and unchanged are named even at zero, while unmatched and skipped rows appear only
  // when there are some.
  const std::pair<HighlightImport, const char*> cases[] = {
      {{.state = "processing", .rows = 120, .pending = 20}, "Importing… 100 of 120 rows"},
      {{.state = "processing", .rows = 5, .pending = 9}, "Importing… 0 of 5 rows"},
      {{.state = "failed", .created = 2}, "The import failed."},
      {{.state = "done", .created = 3, .unchanged = 1, .unmatched = 2},
       "3 new, 0 updated, 1 unchanged · 2 not matched to a book"},
      {{.state = "whatever", .updated = 4, .invalid = 2}, "0 new, 4 updated, 0 unchanged · 2 rows skipped"}};
  for (const auto& [job, line] : cases) EXPECT_EQ(summary(job), line);
  // Of 25 errors the first ten are listed, which keeps a badly broken file from filling the
  // screen.
  EXPECT_EQ(error_lines(HighlightImport{.errors = {25, {7, "bad"}}}), std::vector<std::string>(10, "line 7: bad"));
}

TEST_F(ImportOfHighlights, SendsAFileWithItsTypeAndANewKeyUnlessItsSizeIsWrong) {
  const std::size_t before = service.requests().size();
  EXPECT_EQ(failure(client.startHighlightImport("", "a.csv")), "file: The file is empty.");
  // One byte more than 10 × 1,024 × 1,024. Both refusals come before sending, as the unchanged
  // number of requests shows.
  EXPECT_EQ(failure(client.startHighlightImport(std::string(10'485'761, 'x'), "a.csv")),
            "file: The file is larger than 10 MB. Split the export and import the parts.");
  EXPECT_EQ(service.requests().size(), before);

  // The first bytes outweigh the name: a zip called notes.txt is sent as a zip. Otherwise the
  // extension decides, in upper or lower case, and "csv" without a dot isn't one. The last file
  // has exactly the largest size allowed.
  const std::tuple<std::string, const char*, const char*> cases[] = {
      {"PK\x03\x04", "notes.txt", "application/zip"},
      {"x", "NOTES.MD", "text/markdown"},
      {"x", "a.csv", "text/csv"},
      {std::string(10'485'760, 'x'), "csv", "application/octet-stream"}};
  std::vector<std::string> keys;
  for (const auto& [bytes, name, type] : cases) {
    answer_next("POST", imports, {.id = Id::random()});
    get(client.startHighlightImport(bytes, name));
    const net::Headers headers = service.requests().back().headers;
    EXPECT_EQ(*headers.find("Content-Type"), type);
    keys.push_back(*headers.find("Idempotency-Key"));
  }
  // The keys of these two uploads agree in their first 27 characters, so they differ only in what
  // follows. Two uploads must not share a whole key, or the service would take the second for a
  // repeat of the first.
  EXPECT_EQ(keys[1].substr(0, 27), keys[2].substr(0, 27));
  EXPECT_NE(keys[1], keys[2]);
}

TEST_F(ImportOfHighlights, AsksLessAndLessOftenAndGivesUpAfterTenMinutes) {
  const HighlightImport job{.id = Id::random(), .state = "processing"};
  // One answer for the first question, seven for those after the pauses below and one for the
  // last, after the long jump: nine, which is also the number of reports.
  for (int i = 0; i < 9; ++i) answer_next("GET", imports + "/" + job.id.text(), job);
  std::atomic<int> reports = 0;
  std::optional<core::Result<HighlightImport>> last;
  client.waitForHighlightImport(job.id, [&](const HighlightImport&) { ++reports; })
      .start(std::make_shared<core::Caller>(loop), [&](auto answer) { last = answer; });
  // Each pause is one and a half times the one before, in whole milliseconds: 1,125 gives 1,687
  // and that gives 2,530. After 3,795 would come 5,692, which is cut to the limit of five seconds.
  for (const auto pause : {500ms, 750ms, 1125ms, 1687ms, 2530ms, 3795ms, 5000ms}) {
    // The client must already be waiting when the clock moves; otherwise its pause would start
    // after the jump and not end.
    clock.await_waiter(pause);
    clock.advance(pause);
  }
  clock.await_waiter(5s);
  clock.advance(600s);
  loop.until([&] { return last.has_value(); });
  // Giving up isn't an error: the caller gets the last state of the job and can see that it is
  // unfinished.
  EXPECT_FALSE(is_finished(get(*last)));
  EXPECT_EQ(reports, 9);
}

TEST_F(ImportOfHighlights, BringsTheSampleFileOnceAndLinksItByItsNames) {
  const Id book = put("Time Machine", "Wells, H. G.");
  const HighlightImport started = get(client.startHighlightImport(sample(), "a.csv"));
  EXPECT_EQ(summary(started), "Importing… 0 of 32 rows");
  // The clock hasn't moved since the first upload, so that job is still running and a second one
  // is refused.
  EXPECT_EQ(failure(client.startHighlightImport(sample(), "a.csv")),
            "Another highlight import is still running. Wait for it to finish.");
  const HighlightImport first = finish(started.id);
  // 31 new and one skipped make up the 32 rows. Of the 31, 26 found no book, and the other five
  // are those counted under the book below.
  EXPECT_EQ(summary(first), "31 new, 0 updated, 0 unchanged · 26 not matched to a book · 1 row skipped");
  EXPECT_EQ(first.errors.at(0).line, 21u);
  EXPECT_EQ(get(client.highlights({.book_id = book})).size(), 5u);

  // Rows that were already there are recognised and not added again. The unmatched count is gone
  // because it covers new highlights, not those left as they were.
  EXPECT_EQ(summary(import(sample())), "0 new, 0 updated, 31 unchanged · 1 row skipped");
  EXPECT_EQ(words().size(), 31u);

  EXPECT_TRUE(exported(HighlightExportFormat::markdown, book).starts_with("# Time Machine\n"));
  // Markdown for one book is plain text, but for the whole library it comes as a zip archive.
  const std::string archive = exported(HighlightExportFormat::markdown);
  EXPECT_EQ(formats::ZipArchive(archive).entries().size(), 6u);
  json::Value all;
  json::Error error;
  ASSERT_TRUE(json::decode(exported(HighlightExportFormat::json), all, error));
  EXPECT_EQ(all.list()->size(), 31u);
}

TEST_F(ImportOfHighlights, APassageStaysWithoutABookWhereOnlyOneOfALikeNameIsThere) {
  const Id fox = put("Diary of a Fox", "Ada Ek");
  put("C++ by Night", "Ada Ek");
  // Only the first row agrees in both title and author. The others differ by a subtitle, by the
  // author and by the "++", and stay without a book.
  const HighlightImport job = import(
      "title,authors,text\nDiary of a Fox,Ada Ek,Mine\nDiary of a Fox: Dog Days,Ada Ek,Another volume\n"
      "Diary of a Fox,Maya Roth,Another author\nC by Night,Ada Ek,Another language\n");
  EXPECT_EQ(summary(job), "4 new, 0 updated, 0 unchanged · 3 not matched to a book");
  EXPECT_EQ(get(client.highlights({.book_id = fox})).at(0).text, "Mine");
}

TEST_F(ImportOfHighlights, NamesTheLinesOfBadRowsAndFailsOnAnotherKindOfFile) {
  const HighlightImport job = import("\xEF\xBB\xBFTitle,Text\n\"two\nlines\",5\" of rain\n\nA\nA,\nA,\xFF\nA,\"open\n");
  EXPECT_EQ(error_lines(job),
            (std::vector<std::string>{"line 5: 1 column in place of 2", "line 6: there is neither a passage nor a note",
                                      "line 7: it is not UTF-8", "line 8: a quotation mark is not closed"}));
  EXPECT_EQ(get(client.highlights({})).at(0).text, "5\" of rain");
  // `get` throws when the job has failed, so the line after the import is reached only if this
  // text was wrongly accepted as a table.
  try {
    import("# Emma\n\n> Handsome");
    ADD_FAILURE();
  } catch (const core::Failure& failure) {
    EXPECT_EQ(failure.error().message, "The highlight import failed. Check the file and try again.");
  }
}

TEST_F(ImportOfHighlights, ReadsAnExportOfReadwise) {
  const HighlightImport job = import(
      "Highlight,Book Title,Book Author,Amazon Book ID,Note,Color,Tags,Location Type,Location,Highlighted at,Document "
      "tags\n\"Call me\nIshmael.\",Moby-Dick,Herman Melville,,First,blue,\"sea,openings\",location,12,"
      "2021-05-03 12:34:56+00:00,\nLater,Moby-Dick,,,,,,page,3,\"May 4, 2021\",\n");
  EXPECT_EQ(summary(job), "2 new, 0 updated, 0 unchanged · 2 not matched to a book");
  const auto both = get(client.highlights({}));
  // The order of the list isn't relied on: the comparison gives 1 when "Later" comes first and 0
  // otherwise, which picks the other highlight.
  const Highlight& found = both.at(both[0].text == "Later");
  EXPECT_EQ(place_label(found.location.value()), "Location 12");
  EXPECT_EQ(std::tuple(found.text, found.note, found.source_title, found.source_authors, found.tags.size()),
            std::tuple("Call me\nIshmael.", "First", "Moby-Dick", std::vector<std::string>{"Herman Melville"}, 2u));
  // The time is kept just as the file writes it, not turned into another form.
  EXPECT_EQ(found.highlighted_at, "2021-05-03 12:34:56+00:00");
  const std::string text = exported(HighlightExportFormat::markdown);
  // Page 3 comes before location 12, although the file has them the other way round. The two
  // spaces before the line break keep it as a break in Markdown.
  EXPECT_LT(text.find("> Later"), text.find("> Call me  \n> Ishmael."));  // as they stand in the book
}

TEST_F(ImportOfHighlights, AddsTagsAndNotesToWhatIsThere) {
  // Adds a highlight from another source under a new key, so the rows of the file can match it by
  // title and words but not by key.
  const auto bring = [&](const char* text, const char* note) {
    const std::string id = Id::random().text();
    json::Value::Object fields{{"source", "kobo"}, {"source_key", id}, {"source_title", "Emma"}, {"text", text}};
    // Leaves the field out altogether when there is no note.
    if (*note) fields["note"] = note;
    cache().record({core::sync::create("highlight", id, fields)});
  };
  bring("It rained.", "");
  bring("", "Mine.");
  bring("We stayed.", "");
  bring("Clever", "Here");
  get(clients.core->sync([](model::Progress) {}));
  // The first row matches despite the subtitle and the double space. It adds its tag, but not its
  // note, because "Mine." is already there as a note of its own. The second fills in a missing
  // note. The third has a different note from the one present, so it becomes a new highlight and
  // "Here" isn't overwritten. The fourth has the same words but another title, so it is new as
  // well.
  const std::string file =
      "title,text,note,tags\nEmma: A Novel,It  rained.,Mine.,sea\nEmma,We stayed.,New,\nEmma,Clever,There,\n"
      "Persuasion,It rained.,,\n";
  EXPECT_EQ(summary(import(file)), "2 new, 2 updated, 0 unchanged · 2 not matched to a book");
  EXPECT_EQ(words(), (decltype(words()){{"It rained.", {}, {"sea"}},
                                        {"", "Mine.", {}},
                                        {"We stayed.", "New", {}},
                                        {"Clever", "Here", {}},
                                        {"Clever", "There", {}},
                                        {"It rained.", {}, {}}}));
  EXPECT_EQ(summary(import(file)), "0 new, 0 updated, 4 unchanged");
  // A passage that was first imported without a note takes one from a later file and isn't added
  // twice.
  EXPECT_EQ(summary(import("title,text,note\nPersuasion,It rained.,Written since\n")), "0 new, 1 updated, 0 unchanged");
}

TEST_F(ImportOfHighlights, TheSameKeyGetsTheSameJob) {
  const api_client::Request request{"POST", imports, api_client::Body{"text/csv", sample()}, "key"};
  // The second request comes while the first job may still be running. Because the key is the
  // same, it gets that job's id and not the refusal that another upload would get.
  const auto send = [&] { return core.api.ask<HighlightImport>(request, api_client::Bearer{"token"}, {}).value.id; };
  EXPECT_EQ(send(), send());
}

TEST_F(ImportOfHighlights, GoesOnDuringAnExport) {
  get(client.createHighlight({.text = "Mine"}));
  const Id job = get(client.startHighlightImport(sample(), "a.csv")).id;
  clock.await_waiter(300ms);  // between two rows
  // The export, and the sync before it, must be answered while the import is waiting between rows,
  // so the import can't hold the service up in the meantime.
  EXPECT_TRUE(exported(HighlightExportFormat::csv).contains("Mine"));
  EXPECT_EQ(finish(job).created, 31u);
  // The 31 imported ones and the one written by hand.
  EXPECT_EQ(words().size(), 32u);
}

TEST_F(ImportOfHighlights, IsNothingToTheReaderWhoSignsInMeanwhile) {
  const Id job = get(client.startHighlightImport(sample(), "a.csv")).id;
  clock.await_waiter(300ms);
  get(clients.core->signOut());
  // The service has to know the token before the session starts to use it.
  service.accept_token("bo", "bo@example.org");
  core.session.adopt({"bo", {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
  // The job belongs to the account that signed out. The new one must get an error and no report of
  // progress; the wording is left open.
  EXPECT_NE(failure(client.waitForHighlightImport(job, [](const HighlightImport&) { ADD_FAILURE(); })), "");
  EXPECT_FALSE(exported(HighlightExportFormat::csv).contains("Austen"));
  EXPECT_TRUE(words().empty());
}

TEST(ExportAndImport, AnotherAccountGetsTheSameWordsAndTheOwnOneNothingTwice) {
  std::string file;
  // Names the type that `words` returns without making a Reader. Both variables stand outside the
  // block because they are still needed after the first reader is gone.
  decltype(std::declval<Reader>().words()) words;
  {
    // The block ends this reader, with its desk, before the second one is made.
    Reader ann;
    // Texts that are easy to lose in CSV: quotation marks and commas, a line break of two
    // characters, a repeated passage, letters outside ASCII and a note without a passage.
    for (const char* text : {"\"Quoted\", she said", "two\r\nlines", "twice", "twice", "雨, κόσμος 🌧", ""})
      ann.get(ann.client.setHighlightTags(ann.get(ann.client.createHighlight({{}, text, "a,\n\"b\""})).id,
                                          {"sea, salt", "x"}));
    // In CSV each quotation mark is doubled, so this passage takes 65,536 characters in the file.
    // The length limit has to apply to the text after it is read, or the export couldn't be
    // imported again.
    ann.get(ann.client.createHighlight({.text = std::string(32'768, '"')}));
    file = ann.exported(HighlightExportFormat::csv);
    words = ann.words();
    // All seven count as unchanged, including both copies of "twice": repeats must be matched one
    // to one, neither merged nor added again.
    EXPECT_EQ(summary(ann.import(file)), "0 new, 0 updated, 7 unchanged");
  }
  Reader bo;
  bo.import(file);
  EXPECT_EQ(bo.words(), words);
}
