/*
 * Tells whether a book can be read and opens it, going by the library's book list and the answers
 * a test has stored in the client. Opening sends the stored progress to the caller before it
 * checks support, so a book that is then refused has still reported its progress.
 */
#include "tests/fakes/reader_client.h"

namespace fakes {

std::optional<model::ReaderSupport> FakeReaderClient::readerSupport(const core::Id& id) {
  // The book list is asked first, so an id that is not in it gets no answer even when support
  // holds one.
  const auto book = std::ranges::find(library_.books, id, &model::BookSummary::id);
  if (book == library_.books.end()) return {};
  if (const auto found = support.find(id); found != support.end()) return found->second;
  return model::ReaderSupport{.format = format(*book), .downloaded = true};
}

core::Call<std::optional<model::ReaderSupport>> FakeReaderClient::refreshReaderSupport(core::Id book, bool) {
  return library_.later("refreshReaderSupport", [&] { return readerSupport(book); });
}

core::Call<std::shared_ptr<interface::ReaderBook>> FakeReaderClient::openReader(
    core::Id id, std::string, std::function<void(model::Progress)> report) {
  return library_.later("openReader", [&]() -> std::shared_ptr<interface::ReaderBook> {
    for (const model::Progress& step : progress) report(step);
    const model::BookSummary& book = library_.book(id);
    if (const auto why = model::reader_message(*readerSupport(id)))
      throw core::Failure(core::ErrorCategory::forbidden, *why);
    return std::make_shared<Book>(*this, id, book.metadata.title, format(book));
  });
}

model::ReaderFormat FakeReaderClient::format(const model::BookSummary& book) {
  // Anything but this exact media type counts as an EPUB.
  return book.media_type == "application/pdf" ? model::ReaderFormat::pdf : model::ReaderFormat::epub;
}

}  // namespace fakes
