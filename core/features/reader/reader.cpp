/*
 * Gives the window its open book: a thin layer that passes calls to the shared ReaderSession.
 * Short questions are answered on the calling thread, reading goes to the workers, and changes go
 * through edit(). Jobs hold the account and session themselves, so they can finish after the Book
 * is gone. The text of an EPUB is gathered from the start, while that of a PDF has to come from
 * the window.
 */
#include "core/features/reader/reader.h"

#include <utility>

#include "core/features/reader/highlights.h"
#include "core/features/reader/position.h"
#include "core/features/reader/session.h"

namespace features {
namespace {

using core::Call;
using core::Id;
using core::Stop;
using std::optional;
using std::string;

class Book final : public interface::ReaderBook {
  // The reader's changes end though the window closes, with the account for which the book was opened.
  template <class F>
  auto edit(const F& body) const -> Call<std::invoke_result_t<const F&, service::Account&, const ReaderSession&>> {
    // Copies both shared pointers instead of capturing this, since the Book may be destroyed
    // before the body runs. The body isn't given the Stop, so a change that has begun isn't cut
    // short by it.
    return {context_.edits, [account = account_, session = session_, body](Stop) { return body(*account, *session); }};
  }

 public:
  Book(const Context& context, std::shared_ptr<service::Account> account, OpenedBook book, string device_name)
      : context_(context),
        account_(std::move(account)),
        session_(std::make_shared<ReaderSession>(std::move(book), std::move(device_name))) {
    // Starts gathering the texts at once. A PDF has no epub and waits for setPageTexts().
    if (session_->book.epub) {
      *session_->texts.lock() =
          context_.workers.start([session = session_, closed = closed_.get_token()](const Stop& stop) {
            // Joins two reasons to stop, the workers' own and the closing of the book, into one
            // token. It must be declared before the callbacks: they are destroyed first and so
            // never touch a source that is gone. A stop already asked for runs its callback at
            // once.
            std::stop_source end;
            const auto ask = [&] { end.request_stop(); };
            const std::stop_callback at_quit(stop, ask), at_close(closed, ask);
            return std::make_shared<SegmentTexts>(*session, end.get_token());
          });
    }
  }
  // Ends only the gathering of texts; edits go on. A pending place isn't stored here, so flush()
  // has to be called for it.
  ~Book() override { closed_.request_stop(); }

  const Id& id() const override { return session_->book.id; }
  const string& title() const override { return session_->book.title; }
  model::ReaderFormat format() const override { return session_->book.format; }
  const std::filesystem::path& path() const override { return session_->book.path; }
  // For a PDF the session answers with an empty publication, so this and toc() are empty rather
  // than an error.
  const std::vector<model::SpineEntry>& spine() const override { return session_->publication().spine(); }
  const std::vector<model::TocEntry>& toc() const override { return session_->publication().toc(); }
  bool isRightToLeft() const override { return session_->publication().is_right_to_left; }
  // Leading slashes in the path are ignored. A PDF has no resources, and asking for one fails with
  // not_found.
  Call<model::ReaderResource> resource(string path) override {
    return {context_.workers,
            [session = session_, path = std::move(path)](const Stop& stop) { return session->resource(path, stop); }};
  }

  // Pages count from 0. A page past the end, a PDF that can't be read or a book that is no PDF
  // gives an empty PdfPage.
  Call<model::PdfPage> pdfPage(std::uint32_t page) override {
    return {context_.workers, [session = session_, page](const Stop& stop) { return session->pdf_page(page, stop); }};
  }

  // Runs on the calling thread without a Call to carry a failure, so whatever is thrown is turned
  // into an error value here.
  core::Result<model::ResumePlan> resume(optional<std::uint32_t> pages) override {
    try {
      return reader_resume(*account_, *session_, pages);
    } catch (...) { return std::unexpected(core::to_error(std::current_exception())); }
  }
  model::ReaderPosition describe(const model::PagePosition& position) override {
    // The anchor helps to find the chapter within the spine entry; it isn't part of the locator,
    // so resolve() does without it.
    return session_->describe(session_->locator(position), position.anchor);
  }
  model::ReaderPosition resolve(const model::Locator& place, optional<std::uint32_t> pages) override {
    return session_->describe(session_->resolve(place, pages));
  }
  model::ReaderPosition locateTotal(double total, optional<std::uint32_t> pages) override {
    // With only a total, the session derives the rest. In a PDF of 101 pages, 0.5 gives index 50,
    // shown as "Page 51 of 101"; without a page count no page is worked out. In an EPUB the total
    // is turned into a spine entry and a progression by the entries' weights.
    return resolve({.total = total}, pages);
  }
  Call<model::SaveOutcome> savePosition(model::PagePosition position, bool force) override {
    // The position is turned into a locator inside the job. Without force the outcome may be a
    // deferral, and nothing here writes that place later by itself.
    return edit([=, &clock = context_.clock](service::Account& account, const ReaderSession& session) {
      return save_reader_position(account, clock, session, position, force);
    });
  }
  Call<model::SaveOutcome> flush() override {
    return edit([&clock = context_.clock](service::Account& account, const ReaderSession& session) {
      return flush_reader_position(account, clock, session);
    });
  }

  void setPageTexts(std::vector<string> pages) override {
    // For an EPUB this does nothing, or it would replace the texts that the constructor set going.
    if (format() != model::ReaderFormat::pdf) return;
    *session_->texts.lock() = context_.workers.start(
        [pages = std::move(pages)](const Stop&) { return std::make_shared<SegmentTexts>(pages); });
  }
  Call<std::vector<model::ReaderMark>> highlightMarks(std::uint32_t segment, string text) override {
    // Goes to the workers with a Stop, not through edit(), as it is no change by the reader.
    return {context_.workers, [=, account = account_, session = session_](const Stop& stop) {
              return reader_marks(*account, *session, segment, text, stop);
            }};
  }
  Call<model::ReaderMark> createHighlight(model::ReaderSelection selection, string colour,
                                          optional<string> note) override {
    return edit([=, &clock = context_.clock](service::Account& account, const ReaderSession& session) {
      return create_reader_highlight(account, clock, session, selection, colour, note);
    });
  }
  Call<void> setHighlightColour(Id highlight, string colour) override {
    return edit([=](service::Account& account, const ReaderSession&) {
      set_reader_highlight_colour(account, highlight, colour);
    });
  }
  Call<void> setHighlightNote(Id highlight, optional<string> note) override {
    return edit(
        [=](service::Account& account, const ReaderSession&) { set_reader_highlight_note(account, highlight, note); });
  }
  Call<void> deleteHighlight(Id highlight) override {
    return edit([=](service::Account& account, const ReaderSession&) { delete_reader_highlight(account, highlight); });
  }

 private:
  const Context context_;
  const std::shared_ptr<service::Account> account_;
  const std::shared_ptr<const ReaderSession> session_;
  // The token taken in the constructor shares this source's state, so a job can still ask it after
  // the Book is destroyed.
  std::stop_source closed_;
};

}  // namespace

std::shared_ptr<interface::ReaderBook> make_reader_book(const Context& context,
                                                        std::shared_ptr<service::Account> account, OpenedBook book,
                                                        string device_name) {
  return std::make_shared<Book>(context, std::move(account), std::move(book), std::move(device_name));
}

}  // namespace features
