/*
 * Checks how a book is opened for reading: from the cache if its file is there, else from the
 * service, whose answers each test scripts beforehand. EPUB and PDF files open as they are; a
 * Kindle book needs a reading copy, an EPUB that the service makes or that is converted here from
 * the book's own file. What is fetched must match a known hash before it is kept. Counting the
 * requests before and after a step shows that a later opening asks nobody.
 */
#include "core/features/reader/opening.h"

#include "core/base/files.h"
#include "core/features/library/files.h"
#include "core/features/makers.h"
#include "core/features/reader/support.h"
#include "core/interface/reader.h"
#include "tests/core/convert/small_epub.h"
#include "tests/core/features/desk.h"
#include "tests/core/formats/mobi_maker.h"
#include "tests/support/scripted_server.h"

using core::ErrorCategory;
using core::Id;
using features::fetch_reading_copy;
using features::OpenedBook;
using features::reader_support;
using model::Artefact;
using model::ArtefactKind;
using model::ArtefactStatus;
using model::Progress;
using model::ReaderFormat;
using model::ReaderSupport;

namespace {

constexpr const char *epub_type = "application/epub+zip", *kindle_type = "application/x-mobipocket-ebook",
                     *amazon_type = "application/vnd.amazon.ebook";

// The same form as the book's "blake3" field and a copy's version, against which downloaded bytes
// are checked.
std::string hash_of(std::string_view bytes) { return core::hex(core::blake3(bytes)); }

// The smallest book that can be converted: a header and one text record. Another text gives
// another hash, and so a file that isn't in the cache yet. With an encryption of 2 it is refused
// as copy-protected.
std::string kindle_book(const std::string& text = "<p>Call me Ishmael.", int encryption = 0) {
  MobiHeader header;
  header.text_records = 1;
  header.encryption = static_cast<std::uint16_t>(encryption);
  return palm_file({header.record(), text});
}

// The context hands out a fixed token, so no test has to sign in for its requests. Progress piles
// up over all openings of a test; whoever checks it clears it first.
struct Opening : testing::Test, support::Desk {
  service::Account& account = *core.accounts.current();
  const features::Context context{core, [](const auto&, const auto&) { return api_client::Bearer{"token"}; }};
  std::vector<Progress> progress;

  Id book(const std::string& bytes, const json::Value& media_type, bool is_here = false) {
    // Stored without the book's id, so the file is found by its hash alone, and any book with the
    // same bytes has it too.
    if (is_here) cache().put_blob(bytes, cache::BlobKind::original, {});
    return add_book({{"title", "A book"}, {"blake3", hash_of(bytes)}, {"media_type", media_type}});
  }
  OpenedBook open(const Id& book, const core::Stop& stop = {}) {
    return open_book(context, account, book, [&](Progress step) { progress.push_back(step); }, stop);
  }
  std::string bytes_of(const OpenedBook& file) { return core::read_file(file.path, 1 << 20); }
  // The message of a failure, or "" when the book opens. A cancelled opening isn't a failure and
  // passes through.
  std::string refusal(const Id& book) {
    try {
      open(book);
      return "";
    } catch (const core::Failure& failure) { return failure.error().message; }
  }

  // What the service says next.
  void reply(const std::string& method, const std::string& path, int status, const std::string& body) {
    // Copies the status and the body, as the answer is given later, when the arguments are gone.
    // Answers for the same path are used up in the order in which they were scripted.
    service.answer_next(method, path, [=](support::Visit& visit) { visit.answer(status, body); });
  }
  // A download takes two requests, one for the ticket and one for the file it points to. The
  // ticket has the size of the bytes that follow, even of wrong ones, so a test of wrong bytes
  // turns on their hash.
  void give(const Id& book, const std::string& bytes) {
    const model::DownloadTicket ticket{"GET", service.url() + "storage/file", {}, "", bytes.size(), "", ""};
    reply("GET", "/v1/books/" + book.text() + "/download", 200, json::encode(ticket));
    reply("GET", "/storage/file", 200, bytes);
  }
  void refuse(const Id& book, int status) { reply("GET", "/v1/books/" + book.text() + "/download", status, ""); }
  // Lists a cover before the copy, so the copy has to be picked by its kind and not by its
  // position. The kind is set here, and callers may leave it out.
  void list_copy(const Id& book, Artefact copy) {
    copy.kind = ArtefactKind::epub;
    reply("GET", "/v1/books/" + book.text() + "/artefacts", 200,
          json::encode(model::ArtefactList{{{.kind = ArtefactKind::cover}, copy}}));
  }
  std::size_t requests() { return service.requests().size(); }
};

}  // namespace

TEST_F(Opening, FetchesAFileOnceAndOnlyTheRightOne) {
  const std::string epub = small_epub({"<html/>"});
  const Id id = book(epub, epub_type);
  // Only a 404 says that the book is gone; a 500 leaves room to try again.
  refuse(id, 500);
  EXPECT_EQ(refusal(id), "Something went wrong opening this book. Try again.");
  refuse(id, 404);
  EXPECT_EQ(refusal(id), "That book isn't in your library.");
  give(id, "other bytes");
  EXPECT_EQ(refusal(id), "The downloaded file didn't match the library's copy. Try again.");
  // The stop is requested before the opening begins, so it must end without any scripted answer
  // and with its own exception.
  std::stop_source stop;
  stop.request_stop();
  EXPECT_THROW(open(id, stop.get_token()), core::Cancelled);
  // None of the four attempts may leave a file behind, as the next opening would take it for the
  // book.
  EXPECT_EQ(cache().blob_usage().count, 0u);
  EXPECT_FALSE(reader_support(account, id).downloaded);

  // The failed attempts have reported steps too; without this, the first step checked below would
  // be one of theirs.
  progress.clear();
  give(id, epub);
  const OpenedBook file = open(id);
  EXPECT_EQ(bytes_of(file), epub);
  EXPECT_EQ(file.format, ReaderFormat::epub);
  EXPECT_EQ(progress.front(), (Progress{Progress::Phase::downloading, 0, epub.size()}));
  EXPECT_EQ(progress.back(), (Progress{Progress::Phase::done, epub.size(), epub.size()}));

  const auto before = requests();
  EXPECT_EQ(open(id).path, file.path);
  // The media type is compared without regard to capitals, and the file is in the cache already,
  // so this adds no request either.
  EXPECT_EQ(open(book("%PDF-1.4", "Application/PDF", true)).format, ReaderFormat::pdf);
  EXPECT_EQ(requests(), before);
  EXPECT_TRUE(reader_support(account, id).downloaded);
}

TEST_F(Opening, TellsSharedAndMissingMediaTypesByTheFile) {
  // The first message is what is said when the file is here, the second when only the media type
  // is known. One type covers several formats: without the file it is taken for KFX, while the
  // first bytes may show TOPAZ, or a Kindle book that can be read. "" means that nothing speaks
  // against reading.
  const struct {
    std::string bytes;
    json::Value media_type;
    std::string message, message_without_file;
  } cases[] = {
      {kindle_book(), amazon_type, "", "KFX books aren't supported in the reader yet."},
      {"TPZ", amazon_type, "TOPAZ books aren't supported in the reader yet.",
       "KFX books aren't supported in the reader yet."},
      {"%PDF-1", "application/octet-stream", "", "These books aren't supported in the reader yet."},
      {"%PDF-2", nullptr, "", ""},
      {"Once", "text/plain", "TXT books aren't supported in the reader yet.",
       "TXT books aren't supported in the reader yet."},
  };
  for (const auto& [bytes, media_type, message, message_without_file] : cases) {
    SCOPED_TRACE(bytes.substr(0, 6));
    const auto said = [&](const Id& id) { return model::reader_message(reader_support(account, id)).value_or(""); };
    // The order matters: both books have the same hash, so once the second has put its file into
    // the cache, the first would no longer be without one.
    EXPECT_EQ(said(book(bytes, media_type)), message_without_file);
    EXPECT_EQ(said(book(bytes, media_type, true)), message);
  }

  // A book of which nothing is known turns out to be a Kindle book once it is here.
  const std::string kindle = kindle_book("<p>Unnamed");
  // Its text differs from that of the Kindle book in the cases above, whose file the loop has left
  // in the cache; with the same text there would be nothing to fetch.
  const Id unnamed = book(kindle, nullptr);
  give(unnamed, kindle);
  // The first answer for this path is the ticket for the book's own file, the second refuses the
  // reading copy. The book is then converted here, which shows in the "PK" with which a ZIP file
  // begins.
  refuse(unnamed, 500);
  EXPECT_TRUE(bytes_of(open(unnamed)).starts_with("PK"));
  EXPECT_EQ(open(book("%PDF-2", nullptr, true)).format, ReaderFormat::pdf);
}

TEST_F(Opening, AsksForAReadingCopyAndRemembersHowFarItIs) {
  // The status and the reason together choose the message; a reason that isn't known, as
  // "another", gets the general one.
  const struct {
    ArtefactStatus status;
    const char* reason;
    ErrorCategory category;
    std::string message;
  } cases[] = {
      {ArtefactStatus::pending, "", ErrorCategory::unavailable,
       "This book is still being prepared for reading. Try again in a moment."},
      {ArtefactStatus::failed, "malformed", ErrorCategory::invalid_input,
       "This Kindle book's file looks damaged, so it can't be opened in the reader."},
      {ArtefactStatus::unavailable, "not_convertible", ErrorCategory::invalid_input,
       "This Kindle book is stored in a way the reader can't open yet."},
      {ArtefactStatus::failed, "too_large", ErrorCategory::invalid_input,
       "This Kindle book is too large to prepare for reading."},
      {ArtefactStatus::failed, "drm", ErrorCategory::forbidden,
       "This book is copy-protected, so it can't be opened in Quarrendel's reader."},
      {ArtefactStatus::failed, "another", ErrorCategory::invalid_input,
       "Something went wrong preparing this book for reading. Try again."},
  };
  for (const auto& [status, reason, category, message] : cases) {
    SCOPED_TRACE(message);
    // A new book for each case, so nothing is remembered from the one before and the verdict
    // starts as "preparing".
    const Id id = book("kindle", kindle_type);
    EXPECT_EQ(reader_support(account, id).verdict, ReaderSupport::preparing);
    list_copy(id, {.status = status, .version = "not ready", .reason = reason});
    try {
      open(id);
      ADD_FAILURE();
    } catch (const core::Failure& failure) {
      EXPECT_EQ(failure.error().category, category);
      EXPECT_EQ(failure.error().message, message);
    }
    // The service named a version here although the copy isn't ready. It must not be kept, or a
    // later opening would expect a file with that hash.
    EXPECT_EQ(features::copy_state(account, cache().book(id).value())->version, std::nullopt);
    const auto before = requests();
    // A pending copy may be ready at any time, so it is asked for again. The other answers are
    // final: they are remembered, and the second refusal comes without a request.
    if (status == ArtefactStatus::pending) continue;
    EXPECT_EQ(refusal(id), message);
    EXPECT_EQ(requests(), before);
  }

  // One that failed is made again only when the reader wants it.
  const Id id = book("kindle", kindle_type);
  const std::string address = "/v1/books/" + id.text() + "/artefacts";
  list_copy(id, {.status = ArtefactStatus::failed});
  // The flag says whether the reader has asked for another try. Without it a failed copy stays
  // failed and nothing is posted.
  EXPECT_EQ(fetch_reading_copy(context, account, id, false, {}).verdict, ReaderSupport::failed);
  list_copy(id, {.status = ArtefactStatus::failed});
  reply("POST", address, 200, json::encode(Artefact{.kind = ArtefactKind::epub}));
  EXPECT_EQ(fetch_reading_copy(context, account, id, true, {}).verdict, ReaderSupport::preparing);
  // A remembered state that can't be read counts as none. The service then lists no copy, so one
  // is requested even without the reader's wish: nothing has failed yet.
  cache().set_meta("reader.copy." + id.text(), "damaged");
  reply("GET", address, 200, R"({"artefacts":[]})");
  reply("POST", address, 200, json::encode(Artefact{.kind = ArtefactKind::epub, .status = ArtefactStatus::ready}));
  EXPECT_EQ(fetch_reading_copy(context, account, id, false, {}).verdict, ReaderSupport::readable);
}

TEST_F(Opening, FetchesTheReadingCopyThatTheServiceNames) {
  const std::string epub = small_epub({"<html/>"}), newer = small_epub({"<html/>", "<html/>"});
  const Id id = book("kindle", kindle_type);
  // The version of a copy is the hash of its bytes, so it also tells whether the right file has
  // arrived.
  const auto ready = [](const std::string& copy) {
    return Artefact{.status = ArtefactStatus::ready, .version = hash_of(copy)};
  };
  list_copy(id, ready(epub));
  give(id, "other bytes");
  // Listed a second time for the bytes that don't match: had the service made a newer copy
  // meanwhile, its new version would explain them. As it names the same one, the opening fails.
  list_copy(id, ready(epub));
  EXPECT_EQ(refusal(id), "The downloaded book didn't match the library's copy. Try again.");
  EXPECT_EQ(cache().blob_usage().count, 0u);

  // The version known so far is that of the first copy. The service now hands out another file and
  // names its hash, so the file is accepted although it doesn't match what was remembered.
  give(id, newer);
  list_copy(id, ready(newer));
  EXPECT_EQ(bytes_of(open(id)), newer);
  const auto before = requests();
  EXPECT_EQ(bytes_of(open(id)), newer);
  EXPECT_EQ(requests(), before);
}

TEST_F(Opening, ConvertsAKindleBookOnceWhenTheServiceHasNoCopy) {
  const Id id = book(kindle_book(), kindle_type, true);
  const Artefact pending{.status = ArtefactStatus::pending};
  // Neither a missing download nor a pending copy stops the reader here: the book's own file is in
  // the cache and is converted.
  refuse(id, 404);
  list_copy(id, pending);
  const OpenedBook file = open(id);
  EXPECT_TRUE(bytes_of(file).starts_with("PK"));
  EXPECT_EQ(file.format, ReaderFormat::epub);
  const auto before = requests();
  EXPECT_EQ(open(id).path, file.path);
  EXPECT_EQ(requests(), before);
  // A copy converted here keeps the book readable, whatever the service says about its own.
  list_copy(id, pending);
  EXPECT_EQ(fetch_reading_copy(context, account, id, false, {}).verdict, ReaderSupport::readable);
  EXPECT_EQ(open(id).path, file.path);

  const std::pair<std::string, std::string> refused[] = {
      {kindle_book("", 2), "This book is copy-protected, so it can't be opened in Quarrendel's reader."},
      {"no book", "This Kindle book's file looks damaged, so it can't be opened in the reader."}};
  for (const auto& [bytes, message] : refused) {
    const Id other = book(bytes, kindle_type, true);
    // With the service failing, the conversion decides, so the messages come from the file itself.
    refuse(other, 500);
    EXPECT_EQ(refusal(other), message);
  }
  // The same bytes were converted above, but a 403 is a refusal and no lack of a copy, so the file
  // that is here isn't used in its place.
  const Id forbidden = book(kindle_book(), kindle_type, true);
  refuse(forbidden, 403);
  EXPECT_EQ(refusal(forbidden), "unexpected HTTP 403");
}

TEST_F(Opening, TakesAnEarlierFileOnlyWhileTheServiceIsOutOfReach) {
  const std::string epub = small_epub({"<html/>"}), newer = small_epub({"<html/>", "<html/>"});
  const Id id = book(epub, epub_type), kindle = book(kindle_book(), kindle_type);
  // Stored with the books' ids, unlike in book(): after the change below, the new hashes no longer
  // lead to these files.
  cache().put_blob(epub, cache::BlobKind::original, id);
  cache().put_blob(kindle_book(), cache::BlobKind::original, kindle);
  open(id);
  refuse(kindle, 500);
  const OpenedBook copy = open(kindle);

  // The service has changed both files.
  for (const auto& [book, bytes] : {std::pair(id, newer), std::pair(kindle, std::string("newer"))}) {
    model::SyncOp change = core::sync::set_field("book", book.text(), "blake3", hash_of(bytes));
    change.op_id = Id::random();
    // One millisecond ahead of this device's clock, so the change is later than the creation of
    // the book and wins over it.
    change.hlc = model::Hlc{clock.unix_ms() + 1, 0, "service"}.text();
    cache().apply_remote({&change, 1}, "");
  }
  // A 503 counts as out of reach, and the earlier file will do. A 500 is an answer from the
  // service, so the opening fails instead of showing an outdated file.
  refuse(id, 503);
  EXPECT_EQ(bytes_of(open(id)), epub);
  refuse(id, 500);
  EXPECT_NE(refusal(id), "");
  give(id, newer);
  EXPECT_EQ(bytes_of(open(id)), newer);

  // The same rule for a converted copy: it serves while the list can't be had, but not once the
  // service says that a new one is being prepared.
  reply("GET", "/v1/books/" + kindle.text() + "/artefacts", 503, "");
  EXPECT_EQ(open(kindle).path, copy.path);
  list_copy(kindle, {.status = ArtefactStatus::pending});
  EXPECT_EQ(refusal(kindle), "This book is still being prepared for reading. Try again in a moment.");
}

TEST_F(Opening, RefusesAnEpubThatItCantShow) {
  const std::string can_not = "This book can't be opened: ";
  // An archive with so many empty entries, all named "a". With 50,001 it is refused for their
  // number; with 50,000 it passes that check and fails at the next, which fixes the limit exactly.
  const auto zip = [](std::size_t entries) { return crafted_zip(std::vector<CraftedEntry>(entries, {"a", ""})); };
  const std::pair<std::string, std::string> cases[] = {
      {"no archive", can_not + "not a valid container: no end of the central directory"},
      {"", can_not + "not a valid container: no end of the central directory"},
      {small_epub({"<html/>"}, {{"a/../b", ""}}), can_not + "not a valid container: unsafe zip entry name \"a/../b\""},
      {zip(50'001), can_not + "input exceeds safety limit: zip entry count"},
      {zip(50'000), can_not + "input is malformed: required entry missing: META-INF/container.xml"},
      {small_epub({"<html/>"}, {{"META-INF/rights.xml", "x"}}),
       "This book is copy-protected, so it can't be opened in Quarrendel's reader."},
  };
  for (const auto& [bytes, message] : cases) EXPECT_EQ(refusal(book(bytes, epub_type, true)), message);

  core::write_file(folder / "large.epub", "");
  // One byte more than 2 GiB, made by setting the length instead of writing the bytes. The size
  // must be checked before the content, or the message would be the one for a broken archive.
  std::filesystem::resize_file(folder / "large.epub", (2ull << 30) + 1);
  try {
    features::EpubFile(folder / "large.epub");
    ADD_FAILURE();
  } catch (const core::Failure& failure) {
    EXPECT_EQ(failure.error().message, can_not + "input exceeds safety limit: input file size");
  }
}

TEST_F(Opening, AnOpenBookOutlivesItsFile) {
  const OpenedBook open_book = open(book(small_epub({"<html/>"}), epub_type, true));
  // The spine and the page are read after the path is gone, so EpubFile must not open the file by
  // its path again.
  std::filesystem::remove(open_book.path);
  EXPECT_EQ(open_book.title, "A book");
  EXPECT_EQ(open_book.epub->publication().spine().size(), 1u);
  EXPECT_EQ(open_book.epub->archive().read(open_book.epub->archive().find("0.xhtml").value(), {"page", 100}),
            "<html/>");
}

TEST_F(Opening, TheInterfaceAnswersWhatItCan) {
  const auto reader = features::make_reader(context);
  const Id id = book("kindle", kindle_type);
  EXPECT_EQ(reader->readerSupport(id)->verdict, ReaderSupport::preparing);
  // An unknown book gives no value instead of an error.
  EXPECT_EQ(reader->readerSupport(Id::random()), std::nullopt);
  list_copy(id, {.status = ArtefactStatus::ready});
  EXPECT_EQ(get(reader->refreshReaderSupport(id, false))->verdict, ReaderSupport::readable);
  // A refresh that fails gives no value either, though the service named a copy just before.
  reply("GET", "/v1/books/" + id.text() + "/artefacts", 500, "");
  EXPECT_EQ(get(reader->refreshReaderSupport(id, false)), std::nullopt);
}
