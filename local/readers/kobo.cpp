// A Kobo Libra 2. It shares no code with the driver, so that the two cannot be wrong together.
#include <algorithm>
#include <filesystem>

#include "core/base/ascii.h"
#include "core/base/files.h"
#include "core/base/sqlite.h"
#include "core/convert/kepub.h"
#include "core/formats/book_file.h"
#include "core/formats/error.h"
#include "local/readers/kinds.h"

namespace local {
namespace {

namespace fs = std::filesystem;

// Counted from the reader's own folder, not from the volume, hence the leading "main".
constexpr const char* database_path = "main/.kobo/KoboReader.sqlite";
// The third field, 4.38.21908, appears again in the product name in kobo_reader; the two should
// change together.
constexpr const char* version = "N418000000001,4.1.15,4.38.21908,4.1.15,4.1.15,00000000-0000-0000-0000-000000000388";

// The order of columns matters for Bookmark, Shelf and ShelfContent, because fill_kobo inserts
// into them without naming columns. A column added to one of these needs a value there as well.
// Truth values are kept as the texts 'true' and 'false'.
constexpr const char* tables = R"(
CREATE TABLE DbVersion(version INTEGER);
INSERT INTO DbVersion VALUES (174);
CREATE TABLE content(
  ContentID TEXT NOT NULL PRIMARY KEY, ContentType TEXT NOT NULL, MimeType TEXT, BookID TEXT, ImageId TEXT,
  Title TEXT COLLATE NOCASE, Attribution TEXT COLLATE NOCASE, DateLastRead TEXT, FirstTimeReading BOOL DEFAULT 'true',
  VolumeIndex INTEGER, ReadStatus INTEGER DEFAULT 0, ___ExpirationStatus INTEGER, ___FileSize INTEGER,
  ___PercentRead INTEGER DEFAULT 0, Accessibility INTEGER DEFAULT -1, IsDownloaded BOOL DEFAULT 'true',
  ExternalId TEXT, ReadStateSynced BIT NOT NULL DEFAULT 'true', Series TEXT, SeriesNumber TEXT, SeriesID TEXT,
  SeriesNumberFloat REAL, Language TEXT);
CREATE TABLE Bookmark(
  BookmarkID TEXT NOT NULL PRIMARY KEY, VolumeID TEXT NOT NULL, ContentID TEXT, StartContainerPath TEXT,
  StartContainerChildIndex INTEGER, StartOffset INTEGER, EndContainerPath TEXT, Text TEXT, Annotation TEXT,
  DateCreated TEXT, ChapterProgress REAL DEFAULT 0, Hidden BOOL DEFAULT 'false', DateModified TEXT, Type TEXT,
  Color INTEGER DEFAULT 0);
CREATE TABLE Shelf(
  CreationDate TEXT, Id TEXT, InternalName TEXT, LastModified TEXT, Name TEXT, Type TEXT, _IsDeleted BOOL,
  _IsVisible BOOL, _IsSynced BOOL, _SyncTime TEXT, LastAccessed TEXT, PRIMARY KEY (Id));
CREATE TABLE ShelfContent(
  ShelfName TEXT, ContentId TEXT, DateModified TEXT, _IsDeleted BOOL, _IsSynced BOOL,
  PRIMARY KEY (ShelfName, ContentId));
CREATE TABLE content_keys(volumeId TEXT, elementId TEXT, elementKey TEXT);
CREATE TABLE volume_shortcovers(volumeId TEXT, shortcoverId TEXT, VolumeIndex INTEGER);
CREATE TABLE content_settings(ContentID TEXT, DateModified TEXT);
CREATE TABLE ratings(ContentID TEXT, Rating INTEGER);
CREATE TABLE Activity(Id TEXT, Type TEXT, Date TEXT);
)";

std::string content_id(const std::string& path) { return "file:///mnt/onboard/" + path; }

const char* media_type(const std::string& path) {
  // The first match wins, so ".kepub.epub" must stand before ".epub", with which it ends too.
  constexpr std::pair<const char*, const char*> known[] = {{".kepub.epub", "application/x-kobo-epub+zip"},
                                                           {".epub", "application/epub+zip"},
                                                           {".pdf", "application/pdf"},
                                                           {".cbz", "application/x-cbz"},
                                                           {".cbr", "application/x-cbr"},
                                                           {".txt", "text/plain"}};
  for (const auto& [ending, type] : known)
    if (core::lower_ascii(path).ends_with(ending)) return type;
  // Null tells index_new_files that the file is not a book, and it gets no row.
  return nullptr;
}

// Expects that the path has no row yet, since ContentID is the primary key, and that media_type
// knows its ending.
void add_row(core::Database& database, const fs::path& file, const std::string& path) {
  // The fallback loses just the last ending: "Tides.kepub.epub" is called "Tides.kepub" until its
  // metadata gives a title.
  std::string title = file.stem(), author;
  std::optional<std::string> language;
  try {
    const auto metadata = formats::read_metadata(core::read_file(file, formats::input_file.most)).metadata;
    if (!metadata.title.empty()) title = metadata.title;
    language = metadata.language;
    if (!metadata.authors.empty()) author = metadata.authors[0].name;
  } catch (const formats::FormatError&) {
    // It goes by the name of its file.
  }
  std::string image_id = content_id(path);
  std::ranges::replace_if(image_id, [](char c) { return c == ' ' || c == '.' || c == '/' || c == ':'; }, '_');
  // Type 6 marks the book itself; its chapters get 899 in fill_kobo. The size stored here is what
  // index_new_files compares the next time.
  database.run(
      "INSERT INTO content(ContentID, ContentType, MimeType, ImageId, Title, Attribution, ___FileSize, "
      "Language) VALUES (?, 6, ?, ?, ?, ?, ?, ?)",
      content_id(path), media_type(path), image_id, title, author, fs::file_size(file), language);
}

// Also a file that has changed, as another book: its marks go.
void index_new_files(const fs::path& folder) {
  const fs::path root = folder / "main";
  try {
    core::Database database(folder / database_path, core::Database::Access::foreign);
    core::Transaction indexing(database);
    // A file is passed over if its row has the same size or none at all, as IFNULL then puts in
    // the file's own. A row that says 1000 for a file of 1200 bytes does not match, and the book
    // is indexed anew. A change that keeps the size goes unnoticed.
    for (auto entry = fs::recursive_directory_iterator(root); entry != end(entry); ++entry) {
      const std::string path = entry->path().lexically_relative(root);
      if (entry->path().filename().string().starts_with('.')) {
        // Keeps the walk out of hidden folders, above all .kobo, where the database lies. The
        // iterator is written out in the loop because this call needs it.
        entry.disable_recursion_pending();
      } else if (entry->is_regular_file() && media_type(path) &&
                 !database
                      .query("SELECT 1 FROM content WHERE ContentID = ?1 AND IFNULL(___FileSize, ?2) = ?2",
                             content_id(path), entry->file_size())
                      .next()) {
        // The old rows must go before add_row, or the primary key would refuse the new one.
        database.run("DELETE FROM Bookmark WHERE VolumeID = ?1", content_id(path));
        // Matching BookID as well takes the chapters' rows along with the book's.
        database.run("DELETE FROM content WHERE ?1 IN (ContentID, BookID)", content_id(path));
        add_row(database, entry->path(), path);
      }
    }
    // Reached once the whole walk is done, so the rows of one indexing belong together.
    indexing.commit();
  } catch (const core::DatabaseError&) {
    // A damaged database stays for whoever wants to look at it.
  }
}

// The order matters: books first, then the tables, then the indexing that gives the books their
// rows, and last the reading state, which refers to those rows.
void fill_kobo(const fs::path& folder) {
  const std::string half_read = "Marit Oyelaran/The Salt Ledger.kepub.epub",
                    unread = "Tobias Wrenfield/A Field Guide to Small Hours.epub";
  const std::vector<sample::Chapter> chapters = sample::chapters_of("The Salt Ledger");

  const auto put = [&](const std::string& path, std::string_view bytes) {
    fs::create_directories((folder / "main" / path).parent_path());
    core::write_file(folder / "main" / path, bytes);
  };
  put(".kobo/version", version);
  put(half_read, convert::to_kepub(sample::book("The Salt Ledger", "Marit Oyelaran"), [](float) {}, {}).bytes);
  put(unread, sample::book("A Field Guide to Small Hours", "Tobias Wrenfield"));
  // The database object is a temporary, gone at the end of this statement and so before
  // index_new_files opens the same file.
  core::Database(folder / database_path).script(tables);
  index_new_files(folder);

  core::Database database(folder / database_path);
  const std::string book = content_id(half_read);
  const auto chapter_id = [&](std::size_t number) {
    return "/mnt/onboard/" + half_read + "!OEBPS!chapter" + std::to_string(number) + ".xhtml";
  };
  core::Transaction reading(database);
  for (std::size_t index = 0; index < chapters.size(); ++index) {
    // VolumeIndex counts from 0 while the id counts from 1, so chapter1.xhtml has the index 0.
    // BookID ties the row to its book, by which index_new_files later finds it for removal.
    database.run("INSERT INTO content(ContentID, ContentType, BookID, Title, VolumeIndex) VALUES (?, 899, ?, ?, ?)",
                 chapter_id(index + 1) + "-1", book, chapters[index].title, index);
  }
  // Needs the row from index_new_files; without it the update would change nothing and raise no
  // error.
  database.run(
      "UPDATE content SET ReadStatus = 1, ___PercentRead = 52, DateLastRead = '2026-03-14T21:05:11Z', "
      "FirstTimeReading = 'false' WHERE ContentID = ?",
      book);
  database.script(
      "INSERT INTO Shelf VALUES ('2026-03-01T08:00:00Z', 'Bedside', 'Bedside', '2026-03-01T08:00:00Z', 'Bedside', "
      "'UserTag', 'false', 'true', 'true', NULL, NULL)");
  // The shelf is referred to by its name, not by its Id, though here both are "Bedside".
  database.run("INSERT INTO ShelfContent VALUES ('Bedside', ?, '2026-03-01T08:00:00Z', 'false', 'true')", book);

  // Chapter and paragraph count from 1, so both are lowered by one to index the samples. The note
  // is what makes a mark a "note" rather than a "highlight".
  const struct {
    const char* id;
    std::size_t chapter, paragraph;
    std::optional<std::string> note;
    int colour;
    const char* time;
  } highlights[] = {{"5c1f0a52-7d0e-4b5b-9a43-1e6f3b8c2d01", 1, 1, {}, 0, "2026-03-12T22:10:04.000"},
                    {"b83e6c17-2f94-4c0a-8d75-6a2c9e4f1b02", 2, 1, {}, 2, "2026-03-14T20:41:37.000"},
                    {"0d9a4e83-c651-47f2-b3e8-5f7d1a0c6e03", 2, 2, "Tell Jonas.", 1, "2026-03-14T20:58:20.000"}};
  for (const auto& mark : highlights) {
    const auto& paragraphs = chapters[mark.chapter - 1].paragraphs;
    // Paragraph 1 thus gives span#kobo\.2\.1. The backslashes belong to the text: they escape the
    // dots, which a CSS selector would otherwise take for classes.
    const std::string span = "span#kobo\\." + std::to_string(mark.paragraph + 1) + "\\.1";  // the heading is the first
    // Some values serve twice: ?4 is both the start and the end container, and ?7 both the
    // creation and the change. The progress is the share of paragraphs before the mark, so the
    // second of four gives 0.25.
    database.run("INSERT INTO Bookmark VALUES (?1, ?2, ?3, ?4, -99, 0, ?4, ?5, ?6, ?7, ?8, 'false', ?7, ?9, ?10)",
                 mark.id, book, chapter_id(mark.chapter), span, paragraphs[mark.paragraph - 1], mark.note, mark.time,
                 static_cast<double>(mark.paragraph - 1) / static_cast<double>(paragraphs.size()),
                 mark.note ? "note" : "highlight", mark.colour);
  }
  reading.commit();
}

}  // namespace

// The SCSI model is the product name cut to 16 characters, the room that an INQUIRY answer has for
// it.
ReaderKind kobo_reader() {
  return {.usb = {.vendor_id = 0x2237,
                  .product_id = 0x4234,
                  .release = 0x0401,
                  .manufacturer = "Kobo",
                  .product = "eReader-4.38.21908",
                  .interfaces = {disk_interface}},
          .scsi_vendor = "Kobo",
          .scsi_model = "eReader-4.38.219",
          .volumes = {{"main", "KOBOeReader"}},
          .fill = fill_kobo,
          .after_eject = index_new_files};
}

}  // namespace local
