/*
 * Tests how a change to a book is saved: first on one desk through the client interface, then on
 * two computers that meet through a simulated service. The usual path is to read a book into a
 * form with metadata_input, change a few fields, save, and compare the stored book, often along
 * with the number of edits that the save put in the queue. Operations that come from elsewhere are
 * built by hand, which is why they get their own op_id and hlc before they enter the service's log
 * or the cache. A computer learns of them when it makes a pass, so the order of passes and clock
 * steps is part of what each of those tests sets up.
 */
#include "core/features/library/edit.h"

#include <random>

#include "core/features/library/library.h"
#include "core/interface/library.h"
#include "tests/core/features/desk.h"
#include "tests/core/features/sync/pass.h"
#include "tests/support/seed.h"

using core::Id;
using model::MetadataInput;
using Names = std::vector<std::string>;

namespace {

// The Desk base is built before the members, so library can bind to its client here. Each test
// gets a fresh fixture and thus starts counting edits from zero.
struct BookEdit : testing::Test, support::Desk {
  // How many edits wait for the service since the last time.
  std::uint32_t edits() {
    // Stores the new total and subtracts the old one: if 5 were queued at the last call and 7 are
    // now, the result is 2. A call whose result is dropped just moves the mark. The numbers are
    // unsigned, so the queue must not shrink between two calls.
    const std::uint32_t before = std::exchange(queued_, cache().pending_summary().queued);
    return queued_ - before;
  }

  interface::CoreClient& library = *clients.core;

 private:
  std::uint32_t queued_ = 0;
};

// Three times in four the text has 0 to 11 pieces, otherwise exactly most pieces. The count is in
// pieces, not bytes, and some pieces take several bytes, so a text of 1000 pieces can be far
// longer than 1000 bytes.
std::string random_text(std::mt19937& random, std::size_t most) {
  // Blanks at the ends, control characters, quotes and letters of several bytes are mixed so that
  // trimming, length checks and storage all meet awkward input.
  constexpr const char* parts[] = {"a",
                                   "É",
                                   "ß",
                                   "\xE2\x80\x8B",
                                   "\xF0\x9F\x93\x9A",
                                   " ",
                                   "\n",
                                   "\"",
                                   "\\",
                                   "\t",
                                   "\x01",
                                   "<",
                                   "-",
                                   "2",
                                   "漢",
                                   "\x7F",
                                   "K",
                                   "'",
                                   "%",
                                   "ﬁ"};
  std::string text;
  for (std::size_t left = random() % 4 ? random() % 12 : most; left > 0; --left)
    text += parts[random() % std::size(parts)];
  return text;
}

}  // namespace

// A save has to compare the form with the book field by field. Queuing the whole form would also
// send values that the reader never touched.
TEST_F(BookEdit, WritesOnlyWhatTheFormChanged) {
  const json::Value::List authors{json::Value::Object{{"name", "Ann Lee"}, {"sort", "Lee, Ann"}},
                                  json::Value::Object{{"name", "ann lee"}}};
  // The title ends in a blank and the two authors differ only in case and sort name. Saving the
  // untouched form must still queue nothing, so tidying alone doesn't count as a change.
  const Id book = add_book({{"metadata", json::Value::Object{{"title", "Emma "}, {"authors", authors}}}});
  MetadataInput form = model::metadata_input(get(library.book(book)));
  get(library.updateMetadata(book, form));
  EXPECT_EQ(edits(), 0);

  // The name is trimmed, and name and number together make one edit; the publisher makes the
  // second, hence 2 below.
  form.series = " River Saga ";
  form.series_index = 2.5;
  form.publisher = "Harbour";
  const auto edited = get(library.updateMetadata(book, form));
  EXPECT_EQ(edits(), 2);
  EXPECT_EQ(edited.metadata.series, (model::Series{"River Saga", 2.5}));
  // The form carries plain author names, so the sort name has to be kept from the stored book when
  // the authors are saved back.
  EXPECT_EQ(edited.metadata.authors.at(0).sort, "Lee, Ann");

  // A blank name means no series, and a number can't stand without one. The refused save queues
  // nothing: the single edit counted at the end is the removal of the series, while the unchanged
  // publisher adds none.
  form.series = " ";
  EXPECT_EQ(failure(library.updateMetadata(book, form)), "series_index: A series number needs a series name.");
  form.series_index.reset();
  EXPECT_EQ(get(library.updateMetadata(book, form)).metadata.series, std::nullopt);
  EXPECT_EQ(edits(), 1);
}

// The edited book knows its author under the name "Lee, Ann", so it has no sort name for "Ann
// Lee". That one comes from the second book. No book has "Bo Ray", whose sort name therefore stays
// empty.
TEST_F(BookEdit, KeepsAuthorsSortedAsInTheirOtherBooks) {
  const auto add = [&](const char* name, const char* sort) {
    const json::Value::List authors{json::Value::Object{{"name", name}, {"sort", sort}}};
    return add_book({{"metadata", json::Value::Object{{"title", "Emma"}, {"authors", authors}}}});
  };
  const Id book = add("Lee, Ann", "Lee, Ann");
  add("Ann Lee", "Lee, Ann");
  MetadataInput form = model::metadata_input(get(library.book(book)));
  form.authors = {"Ann Lee", "Bo Ray"};
  const auto authors = get(library.updateMetadata(book, form)).metadata.authors;
  EXPECT_EQ(authors, (std::vector<model::Author>{{"Ann Lee", "Lee, Ann"}, {"Bo Ray", {}}}));
}

// Files write dates and languages as they like.
TEST_F(BookEdit, LetsABookBeRenamedWhoseFileBreaksTheRulesOfTheForm) {
  // One date is more exact than a form might ask for, the other is no date at all. Both must come
  // back unchanged when just the title is edited.
  for (const char* published : {"2003-02-01T08:30:17Z", "Spring 1815"}) {
    const Id book = add_book(
        {{"metadata",
          json::Value::Object{
              {"title", "Emma"}, {"authors", json::Value::List()}, {"published", published}, {"language", "en_US"}}}});
    MetadataInput form = model::metadata_input(get(library.book(book)));
    form.title = "Emma, mine";
    const model::BookMetadata edited = get(library.updateMetadata(book, form)).metadata;
    EXPECT_EQ(edited.title, "Emma, mine");
    EXPECT_EQ(edited.published, published);
    // "en_US" was let through above because it was not changed. "en_GB" has the same shape but is
    // a new value, so now the rule for language tags applies.
    form.language = "en_GB";
    EXPECT_EQ(failure(library.updateMetadata(book, form)), "language: Use a language tag such as \"en\" or \"pt-BR\".");
  }
}

TEST_F(BookEdit, KeepsWhatAnOldBooksFileSays) {
  // Title and publisher are fields of the book itself here, not members of a metadata object as in
  // the tests above.
  const Id book = add_book({{"title", "From the file"}, {"publisher", "Harbour"}});
  model::SyncOp op = core::sync::set_field("book", book.text(), "title", "From the service");
  op.op_id = Id::random();
  op.hlc = model::Hlc{clock.unix_ms(), 9, "api"}.text();
  // The operation arrives as one from the service and not as an edit made here, so its id and
  // clock text have to be filled in beforehand.
  cache().apply_remote({&op, 1}, "");

  MetadataInput form = model::metadata_input(get(library.book(book)));
  form.publisher = "Quay";
  const auto edited = get(library.updateMetadata(book, form));
  // The whole form must read back as it was saved: the title still from the service, the publisher
  // from the reader.
  EXPECT_EQ(model::metadata_input(edited), form);
  // Pointing the publisher back at the file brings "Harbour" up again, so the edit to "Quay" must
  // have covered the file's value without destroying it.
  cache().record({core::sync::set_field("book", book.text(), "publisher", json::Value::Object{{"$source", "file"}})});
  EXPECT_EQ(get(library.book(book)).metadata.publisher, "Harbour");
}

// The rule under test is that a form which validate_metadata accepts reads back exactly as
// clean_metadata leaves it. Refused forms are skipped.
TEST_F(BookEdit, SavesWhateverTheFormAccepts) {
  std::mt19937 random(support::seed());
  const Id book = add_book({{"title", "Emma"}});
  service::Account& account = *core.accounts.current();
  int saved = 0;
  for (int i = 0; i < 60; ++i) {
    // The same book takes one form after another, so a save must also clear what an earlier one
    // set. If this form has no publisher and the last had one, the publisher has to be gone
    // afterwards.
    MetadataInput form{.title = random_text(random, 1000), .series = random_text(random, 5000)};
    for (std::size_t count = random() % 103; count > 0; --count) form.authors.push_back(random_text(random, 100));
    // Eighths from 0 to 124.875 have an exact binary form, so the comparison can't fail through
    // rounding.
    if (random() % 2) form.series_index = static_cast<double>(random() % 1000) / 8;
    if (random() % 8 == 0) form.description = random_text(random, 100'000);
    if (random() % 2) form.publisher = random_text(random, 6000);
    if (!model::validate_metadata(form).empty()) continue;
    ++saved;
    EXPECT_EQ(model::metadata_input(features::update_metadata(account, book, form)), model::clean_metadata(form));
  }
  // Guards against a run in which nearly all forms are refused and the comparison above hardly
  // happens.
  EXPECT_GT(saved, 5);
}

// The fifty saves are started without waiting for one another, so they must take effect in the
// order in which they were started for "50" to remain.
TEST_F(BookEdit, TheLastOfQuickEditsStands) {
  const Id book = add_book({{"title", "Emma"}});
  const auto caller = std::make_shared<::core::Caller>(loop);
  int done = 0;
  for (int i = 1; i <= 50; ++i)
    library.updateMetadata(book, {.title = std::to_string(i)}).start(caller, [&](const auto&) { ++done; });
  // The callbacks count into a local variable, so the test must not return before all fifty have
  // run. They count failures too; it is the title below that shows the outcome.
  loop.until([&] { return done == 50; });
  EXPECT_EQ(get(library.book(book)).metadata.title, "50");
}

TEST_F(BookEdit, ReplacesTagsOneByOne) {
  const Id book = add_book({{"title", "Emma"}});
  get(library.replaceTags(book, {"Sea", "Sky"}));
  // Drops the count of the edits made so far, so that the next one covers a single replacement.
  edits();
  // From Sea and Sky to Sea and SEA: blanks are trimmed and the repeated Sea is dropped, but names
  // that differ in case are different tags. That leaves two edits, adding SEA and removing Sky;
  // Sea is not written again.
  EXPECT_EQ(get(library.replaceTags(book, {" Sea ", "Sea", "SEA"})).metadata.tags, (Names{"SEA", "Sea"}));
  EXPECT_EQ(edits(), 2);
  get(library.setTag({book, book}, "Sea", true));
  get(library.setCollection({book}, "Nowhere", false));
  // Setting a tag that is already there, even with the book named twice, and leaving a collection
  // that the book was never in change nothing and so queue nothing.
  EXPECT_EQ(edits(), 0);

  EXPECT_EQ(failure(library.setTag({book}, std::string(201, 'x'), true)), "tags: Name is too long.");
  EXPECT_EQ(failure(library.setCollection({book}, "a\tb", true)), "tags: Name can't contain control characters.");
  const Id nowhere = Id::random();
  // One unknown book refuses the whole call. The known book must not get the tag either, which the
  // count of 0 below confirms.
  EXPECT_EQ(failure(library.setTag({book, nowhere}, "New", true)), "That book isn't in your library.");
  EXPECT_EQ(edits(), 0);

  // A name that came from elsewhere, and that nobody could type, can still be taken away and does not hinder.
  cache().record({core::sync::add_to_set("book", book.text(), "tags", "a\tb")});
  // The same name would be refused as a new one, as shown above for a collection. Here the book
  // already has it, so the replacement goes through.
  EXPECT_EQ(get(library.replaceTags(book, {"a\tb", "Sea"})).metadata.tags, (Names{"Sea", "a\tb"}));
  get(library.setTag({book}, "a\tb", false));
  EXPECT_EQ(get(library.book(book)).metadata.tags, Names{"Sea"});
}

// Else the form would take away whatever it doesn't show.
TEST_F(BookEdit, ShowsTheTagsOfABookWhoseFileIsStillToBeRead) {
  // The book has a status but no metadata yet. replaceTags takes away whatever its list lacks, so
  // if Sea were missing from the tags read here, saving them with Sky added would delete it.
  const Id book = add_book({{"status", "pending"}});
  get(library.setTag({book}, "Sea", true));
  Names tags = get(library.book(book)).metadata.tags;
  tags.push_back("Sky");
  EXPECT_EQ(get(library.replaceTags(book, tags)).metadata.tags, (Names{"Sea", "Sky"}));
}

// The tags come inside the metadata and were never added one by one. Each computer changes a
// different tag before it has heard of the other's change, and the merge must neither lose New nor
// bring back Sea.
TEST(BookTags, ThatOnlyTheMetadataHoldsAreTheSameOnAllDevices) {
  support::SyncService service;
  support::Computer one(service), other(service);
  const Id book = Id::random();
  model::SyncOp op = core::sync::create(
      "book", book.text(),
      json::Value::Object{
          {"metadata", json::Value::Object{{"title", "Emma"}, {"tags", json::Value::List{"Sea", "Sky"}}}}});
  op.op_id = Id::random();
  op.hlc = model::Hlc{1'600'000'000'000, 0, "api"}.text();
  service.log.push_back(op);
  one.pass();
  other.pass();

  features::set_tag(*one.accounts.current(), {&book, 1}, "New", true);
  features::set_tag(*other.accounts.current(), {&book, 1}, "Sea", false);
  // The third pass is needed because one went first, before other had sent the removal of Sea.
  for (support::Computer* computer : {&one, &other, &one}) computer->pass();
  EXPECT_EQ(one.cache().book(book)->metadata.tags, (Names{"New", "Sky"}));
  EXPECT_EQ(other.cache().book(book)->metadata.tags, (Names{"New", "Sky"}));
}

// The fields of this book were written one at a time by different replicas. Each computer then
// makes its first edit without knowing of the other's, and both edits must survive.
TEST(OldBook, KeepsTheFirstEditsOfTwoComputers) {
  support::SyncService service;
  support::Computer one(service), other(service);
  const Id book = Id::random();
  const auto say = [&](std::uint64_t ms, std::string replica, std::string field, std::string value) {
    model::SyncOp op = core::sync::set_field("book", book.text(), field, value);
    // The first entry has to create the book; later calls find the log filled and just set a
    // field.
    if (service.log.empty()) op = core::sync::create("book", book.text(), json::Value::Object{{field, value}});
    op.op_id = Id::random();
    op.hlc = model::Hlc{ms, 0, replica}.text();
    service.log.push_back(op);
  };
  say(1'600'000'000'000, "z", "title", "Emma");
  say(1'600'000'000'001, "api", "publisher", "Harbour");
  say(1'600'000'000'002, "z", "language", "en");
  one.pass();
  other.pass();

  const auto edit = [&](support::Computer& computer, auto change) {
    computer.clock.advance(std::chrono::seconds(1));
    // The form is filled from this computer's own cache, so it shows what that computer knew at
    // its last pass.
    MetadataInput form = model::metadata_input(*computer.cache().book(book));
    change(form);
    features::update_metadata(*computer.accounts.current(), book, form);
  };
  edit(one, [](MetadataInput& form) { form.title = "Emma, mine", form.publisher = "Quay"; });
  other.clock.advance(std::chrono::seconds(1));
  // This form still holds the old title and publisher, because other hasn't passed since one's
  // edit. If a save wrote those along with the language, it could undo what was typed on one.
  edit(other, [](MetadataInput& form) { form.language = "fr"; });
  for (support::Computer* computer : {&one, &other, &one}) computer->pass();
  for (support::Computer* computer : {&one, &other}) {
    const model::BookMetadata book_now = computer->cache().book(book)->metadata;
    EXPECT_EQ(book_now.title, "Emma, mine");
    EXPECT_EQ(book_now.publisher, "Quay");
    EXPECT_EQ(book_now.language, "fr");
  }
}

namespace {

// Two computers of a reader, and a book whose file the service has still to read.
struct EarlyDetails : testing::Test {
  // Both computers must know the book before a test starts, since edit and expect dereference what
  // the cache returns for it.
  EarlyDetails() {
    say("status", "pending");
    sync();
  }

  void say(const std::string& field, json::Value value) {
    pass_time();
    // The operation goes straight into the service's log, so the computers hear of it at their
    // next pass. The reference is used at once, before another entry can move the log's storage.
    model::SyncOp& op = service.log.emplace_back(core::sync::set_field("book", book.text(), field, std::move(value)));
    op.op_id = Id::random();
    op.hlc = model::Hlc{one.clock.unix_ms(), 0, "worker"}.text();
  }
  // The file's details arrive as one object. Its title is a poor one that a typed title has to
  // beat, while authors and publisher fill what nobody typed.
  void say_what_the_file_says() {
    const json::Value::List authors{json::Value::Object{{"name", "Jane Austen"}}};
    say("metadata", json::Value::Object{{"title", "emma_v2"}, {"authors", authors}, {"publisher", "Harbour"}});
  }
  void edit(support::Computer& computer, const std::function<void(MetadataInput&)>& change) {
    pass_time();
    MetadataInput form = model::metadata_input(*computer.cache().book(book));
    change(form);
    features::update_metadata(*computer.accounts.current(), book, form);
  }
  void sync() {
    // Two rounds: in the first, other hears from one; in the second, one hears from other, and
    // whatever a computer sends in answer to the news still gets across.
    for (support::Computer* computer : {&one, &other, &one, &other}) computer->pass();
  }
  // Besides the details themselves, nothing may be left as owed on either computer once they have
  // settled.
  void expect(const MetadataInput& details) {
    for (support::Computer* computer : {&one, &other}) {
      EXPECT_EQ(model::metadata_input(*computer->cache().book(book)), details);
      EXPECT_EQ(computer->cache().owed(), std::vector<cache::Owed>());
    }
  }

  // The service is declared before the computers that are built on it, so it also outlives them.
  support::SyncService service;
  support::Computer one{service}, other{service};
  const Id book = Id::random();

 private:
  // Both clocks move together, so each operation is stamped later than those before it, whichever
  // computer makes it.
  void pass_time() {
    for (support::Computer* computer : {&one, &other}) computer->clock.advance(std::chrono::seconds(1));
  }
};

}  // namespace

// What was typed while the file was unread must outlast a failed reading, a change of status and
// the arrival of the file's metadata. The second title replaces the first, and the date typed on
// the other computer counts as well.
TEST_F(EarlyDetails, StandOnAllComputersOnceTheFileIsRead) {
  edit(one, [](MetadataInput& form) { form.title = "Ema"; });
  edit(one, [](MetadataInput& form) { form.title = "Emma"; });
  sync();
  EXPECT_EQ(other.cache().book(book)->metadata.title, "Emma");
  edit(other, [](MetadataInput& form) { form.published = "1815"; });
  say("status", "failed");  // the first time
  sync();
  say("status", "ready");
  sync();
  say_what_the_file_says();
  // The file's metadata reaches this computer while the book is hidden, and the typed details must
  // be applied to it all the same.
  one.cache().set_books_hidden({&book, 1}, true);  // its deletion is taken back later
  sync();
  one.cache().set_books_hidden({&book, 1}, false);
  expect({.title = "Emma", .authors = {"Jane Austen"}, .publisher = "Harbour", .published = "1815"});
}

TEST_F(EarlyDetails, GiveWayToWhatIsTypedLaterOnAnotherComputer) {
  edit(one, [](MetadataInput& form) { form.title = "Emma", form.publisher = "Quay"; });
  one.pass();
  say("status", "ready");
  say_what_the_file_says();
  // This pass brings other the early edit and the file's metadata together, so the form it fills
  // next already builds on both.
  other.pass();
  edit(other, [](MetadataInput& form) { form.title = "Emma, a novel"; });
  other.pass();
  sync();
  // The later title wins, but other did not touch the publisher, so "Quay" from the first computer
  // still stands over the file's "Harbour".
  expect({.title = "Emma, a novel", .authors = {"Jane Austen"}, .publisher = "Quay"});
}

TEST_F(EarlyDetails, OfABookThatIsDeletedAreForgotten) {
  edit(one, [](MetadataInput& form) { form.title = "Emma"; });
  sync();
  // Deleted on the other computer, so one has to drop what it owes the book merely on hearing of
  // the deletion.
  features::delete_books(*other.accounts.current(), {{book}});
  sync();
  sync();
  EXPECT_EQ(one.cache().owed(), std::vector<cache::Owed>());
}

TEST_F(BookEdit, HidesAGenreByItsExactName) {
  const Id book =
      add_book({{"metadata", json::Value::Object{{"title", "Emma"}, {"subjects", json::Value::List{"Fantasy"}}}}});
  // The name is checked before the book: the id is unknown too, yet the message is about the
  // genre. Small letters are enough to miss "Fantasy".
  EXPECT_EQ(failure(library.setGenreHidden(Id::random(), "fantasy", true)), "genre: That isn't a genre.");
  EXPECT_EQ(get(library.setGenreHidden(book, "Fantasy", true)).hidden_genres, Names{"Fantasy"});
  EXPECT_EQ(get(library.setGenreHidden(book, "Fantasy", false)).genres, Names{"Fantasy"});
}

TEST_F(BookEdit, ADeletedBookTakesOnlyItsOwnFilesAlong) {
  using cache::BlobKind;
  // Stored without an owner at first; books refer to it by its hash.
  const auto shared = cache().put_blob("file", BlobKind::original, {});
  const std::string file = shared.hash.text(), cover = core::BlobHash(core::blake3("cover")).text();
  const Id one = add_book({{"title", "Emma"}, {"blake3", file}});
  const Id twin = add_book({{"title", "Emma"}, {"blake3", file}});
  const json::Value::Object same_cover{{"blake3", cover}};
  const Id epub = add_book({{"title", "Persuasion"}, {"cover", same_cover}});
  const Id pdf = add_book({{"title", "Persuasion"}, {"cover", same_cover}});
  // Storing the same bytes again gives the blob to one, so deleting one puts the file that twin
  // shares at risk.
  cache().put_blob("file", BlobKind::original, one);
  const auto thumbnail = cache().put_blob("thumbnail", BlobKind::thumbnail, epub);
  const auto own = cache().put_blob("converted", BlobKind::reading, epub);
  const auto stuck = cache().put_blob("stuck", BlobKind::derived, epub);
  const auto path = *cache().blob_path(stuck.hash);
  // A folder with something in it now stands where the file was, so an ordinary remove fails. The
  // deletion has to succeed in spite of that.
  std::filesystem::remove(path);
  std::filesystem::create_directories(path / "in the way");
  cache().set_books_hidden({&twin, 1}, true);  // and may come back

  // The repeated id counts once and the unknown one not at all, which makes 2.
  EXPECT_EQ(get(library.deleteBooks({one, epub, one, Id::random()})), 2);
  EXPECT_EQ(get(library.listBooks({})).size(), 1);
  // Files that another book still names pass to that book: the original to twin, although it is
  // hidden, and the thumbnail to pdf, which has the same cover. The converted copy served epub
  // alone and goes.
  EXPECT_EQ(cache().blob(shared.hash)->book_id, twin);
  EXPECT_EQ(cache().blob(thumbnail.hash)->book_id, pdf);
  EXPECT_EQ(cache().blob(own.hash), std::nullopt);

  cache().set_books_hidden({&twin, 1}, false);
  // With the last books that name them gone, the shared file and the thumbnail have no one left to
  // pass to.
  EXPECT_EQ(get(library.deleteBooks({twin, pdf})), 2);
  EXPECT_EQ(cache().blob(shared.hash), std::nullopt);
  EXPECT_EQ(cache().blob(thumbnail.hash), std::nullopt);
}
