// What the local service finds in uploaded books and makes of them.
#include "local/book_copies.h"

#include "core/api_client/books.h"
#include "core/api_client/transfers.h"
#include "core/base/files.h"
#include "core/formats/book_file.h"
#include "core/interface/library.h"
#include "tests/core/convert/small_epub.h"
#include "tests/core/features/desk.h"
#include "tests/core/formats/mobi_maker.h"

using model::ArtefactKind;
using model::ArtefactStatus;

namespace {

// The href of the cover has to match the name under which epub() adds the image.
const std::string package =
    "<metadata><dc:title>Emma</dc:title><dc:creator>Jane Austen</dc:creator></metadata>"
    "<item id='c' href='c.gif' media-type='image/gif' properties='cover-image'/>";

std::string epub(std::vector<CraftedEntry> more = {}) {
  more.push_back({"c.gif", pixel});
  return small_epub({"<html><body><p>Emma Woodhouse, handsome, clever, and rich.</p></body></html>"}, std::move(more),
                    package);
}

// The records are the header, one text record and the image. That is why first_image is 2, and the
// cover's number 0 counts from there.
std::string mobi() {
  namespace exth = formats::mobi::exth;
  MobiHeader header;
  header.text_records = 1;
  header.first_image = 2;
  header.exth = {{exth::title, "Moby-Dick"}, {exth::cover, number(0)}};
  return palm_file({header.record(), "<p>Call me Ishmael.", pixel});
}

struct BookCopies : testing::Test, support::Desk {
  // Takes the way of a real upload: the file is written to disk, imported and synced, and only
  // then is the book looked up, so the summary has what the service found.
  model::BookSummary import(const std::string& name, const std::string& bytes) {
    core::write_file(folder / name, bytes);
    const core::Id id = get(clients.core->importFile(folder / name, [](model::Progress) {})).book_id;
    get(clients.core->sync([](model::Progress) {}));
    return get(clients.core->book(id));
  }
  template <class T>
  T ask(const api_client::RequestFor<T>& request) {
    return core.api.ask(request, api_client::Bearer{"token"}, {}).value;
  }
  // Asks for a ticket first and then downloads what the ticket points to, as the bytes are not in
  // the answer itself.
  std::string fetch(const core::Id& book, ArtefactKind kind) {
    const auto ticket = ask(api_client::download_ticket(book, kind));
    return api_client::fetch_file(core.api, ticket, [](model::Progress) {}, {});
  }
};

}  // namespace

// Title, authors and cover come from the file's contents where it can be read, and otherwise the
// title comes from the file's name.
TEST_F(BookCopies, UploadedBooksShowWhatTheirFilesSay) {
  // The third file is no readable PDF, yet it is taken in and named after its file, c.
  const auto emma = import("a.epub", epub()), whale = import("b.mobi", mobi()), other = import("c.pdf", "no PDF");
  EXPECT_EQ(emma.metadata.title, "Emma");
  EXPECT_EQ(emma.metadata.authors, std::vector{model::Author{"Jane Austen"}});
  // The version of a cover is the hash of the image's bytes, so the two books that share an image
  // have the same one.
  EXPECT_EQ(emma.cover_version, core::hex(core::blake3(pixel)));
  EXPECT_EQ(whale.metadata.title, "Moby-Dick");
  EXPECT_EQ(whale.cover_version, emma.cover_version);
  EXPECT_EQ(other.metadata.title, "c");
  EXPECT_EQ(other.cover_version, std::nullopt);
  EXPECT_EQ(other.protection, std::nullopt);
  // A comic without a description is named after its file. In the next one the folder inside the
  // archive gives the title instead of the file name, download.
  EXPECT_EQ(import("Tin Moon 3.cbz", crafted_zip({{"001.gif", pixel}})).metadata.title, "Tin Moon 3");
  EXPECT_EQ(import("download.cbz", crafted_zip({{"Tin Moon 4/001.gif", pixel}})).metadata.title, "Tin Moon 4");

  for (const auto& [name, bytes] : {std::pair{"d.fb2", "<?xml version='1.0'?><FictionBook/>"},
                                    {"e.cbr", "Rar!\x1A\x07"},
                                    {"f.djvu", "AT&TFORM1234DJVU"}})
    EXPECT_EQ(import(name, bytes).metadata.title, std::string(name, 1));

  std::string bad_cover = epub();
  // Breaks the GIF signature of the cover. The image is found as it is because the archive holds
  // it uncompressed, and the title must still be read.
  bad_cover[bad_cover.find(pixel)] = 'J';
  EXPECT_EQ(import("g.epub", bad_cover).metadata.title, "Emma");

  // Unlike the unreadable book above, an empty file is refused with a message.
  core::write_file(folder / "empty.txt", "");
  EXPECT_EQ(failure(clients.core->importFile(folder / "empty.txt", [](model::Progress) {})),
            "That didn't work: the file is empty");
  // A web page saved under the name of a PDF is refused too, although other text with that ending
  // was taken above.
  core::write_file(folder / "page.pdf", "\n<!DOCTYPE html><title>Sign in to download</title>");
  EXPECT_EQ(failure(clients.core->importFile(folder / "page.pdf", [](model::Progress) {})),
            "That didn't work: the file is damaged");
}

// Both uploads are created before either of them sends its bytes, so neither can find the other's
// finished book when it starts. Completing them, in whichever order, must give the same book id.
TEST_F(BookCopies, TwoComputersThatSendOneFileAtOnceBringOneBook) {
  const std::string file = epub();
  // The upload is announced by the hash and size of the very bytes that send writes later.
  const model::CreateUpload about{core::hex(core::blake3(file)), file.size(), "a.epub", "application/epub+zip"};
  const auto send = [&](const model::UploadTicket& ticket) {
    api_client::write_to_storage(core.api, *ticket.method, *ticket.url, ticket.headers, file, {});
    return ask(api_client::complete_upload(ticket.upload_id)).book_id;
  };
  const auto first = ask(api_client::create_upload(about, "one")),
             second = ask(api_client::create_upload(about, "two"));
  EXPECT_EQ(send(first), send(second));
}

// Downloads each kind of copy, then asks for its record and compares the two.
TEST_F(BookCopies, AreMadeWhenTheyAreAskedFor) {
  const core::Id emma = import("a.epub", epub()).id, whale = import("b.mobi", mobi()).id;
  const std::tuple<core::Id, ArtefactKind, std::string> made[] = {
      {emma, ArtefactKind::cover, "image/jpeg"},           {emma, ArtefactKind::thumbnail, "image/jpeg"},
      {emma, ArtefactKind::kepub, "application/epub+zip"}, {emma, ArtefactKind::azw3, "application/x-mobipocket-ebook"},
      {whale, ArtefactKind::epub, "application/epub+zip"}, {whale, ArtefactKind::thumbnail, "image/jpeg"}};
  for (const auto& [book, kind, media_type] : made) {
    SCOPED_TRACE(static_cast<int>(kind));
    const std::string bytes = fetch(book, kind);
    // Asked for after the download, so the copy has to be ready by now, and its version must be
    // the hash of the bytes that were fetched.
    const auto copy = ask(api_client::request_artefact(book, kind));
    EXPECT_EQ(copy.status, ArtefactStatus::ready);
    EXPECT_EQ(copy.media_type, media_type);
    EXPECT_EQ(copy.version, core::hex(core::blake3(bytes)));
    const std::string title = book == emma ? "Emma" : "Moby-Dick";
    // Pictures have no title, so only the converted books are read back to see that the title
    // survived.
    if (media_type != "image/jpeg") { EXPECT_EQ(formats::read_metadata(bytes).metadata.title, title); }
  }
  const auto ticket = ask(api_client::download_ticket(emma, ArtefactKind::kepub));
  // The name comes from the uploaded a.epub, with the ending of the new format.
  EXPECT_EQ(ticket.filename, "a.kepub.epub");
  // This book was uploaded as an EPUB, so there is no EPUB copy to make of it.
  EXPECT_EQ(ask(api_client::request_artefact(emma, ArtefactKind::epub)).status, ArtefactStatus::unavailable);
}

// The rights file in META-INF is enough for the book to count as protected. It is still imported,
// but a copy fails with the reason drm, and trying to download one throws.
TEST_F(BookCopies, AProtectedBookHasNone) {
  const auto book = import("a.epub", epub({{"META-INF/rights.xml", "x"}}));
  EXPECT_EQ(book.protection, "drm");
  const auto copy = ask(api_client::request_artefact(book.id, ArtefactKind::kepub));
  EXPECT_EQ(copy.status, ArtefactStatus::failed);
  EXPECT_EQ(copy.reason, "drm");
  EXPECT_THROW(fetch(book.id, ArtefactKind::kepub), api_client::ApiError);
}
