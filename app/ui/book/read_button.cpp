/*
 * Shows a button that opens a book in the reader, or the reason there is none. ReadButton picks
 * the wording and hands over to Face, which creates a BookSupport on appearing and keeps it in its
 * state. BookSupport starts with what the client returns at once and polls while the verdict is
 * preparing; each usable answer goes to `now`, from which Face chooses its look.
 */
#include "app/ui/book/read_button.h"

#include "app/ui/design/looks.h"
#include "app/ui/library/model.h"
#include "core/interface/reader.h"
#include "core/model/reading/board.h"

namespace app {
namespace {

using Support = std::optional<model::ReaderSupport>;

// Whether a book can be read. While the service prepares it, this goes on asking.
class BookSupport {
 public:
  BookSupport(interface::ReaderClient& client, core::Id book, const After& after)
      : now(client.readerSupport(book)), client_(client), book_(std::move(book)), waiting_(after) {
    if (isPreparing()) ask(false);
  }
  Prop<Support> now;
  Prop<bool> isRetrying{false};

  // Only the first request carries the retry flag, as later polls pass false. Resetting the count
  // gives the retry a full round, and isRetrying keeps the button disabled until that round ends.
  void retry() {
    isRetrying = true;
    asked_ = 0;
    ask(true);
  }

 private:
  bool isPreparing() const { return now.peek() && now.peek()->verdict == model::ReaderSupport::preparing; }

  void ask(bool retry) {
    ++asked_;
    job_.run(client_.refreshReaderSupport(book_, retry), [this](const core::Result<Support>& answer) {
      if (answer && *answer) now = *answer;
      // At most 45 requests go out per round with 4 seconds between them, so polling lasts about
      // 44 × 4 = 176 seconds plus the time of the answers. A failed or empty answer leaves the old
      // verdict and still uses up a turn.
      if (isPreparing() && asked_ < 45) return waiting_.start(std::chrono::seconds(4), [this] { ask(false); });
      isRetrying = false;
    });
  }

  interface::ReaderClient& client_;
  const core::Id book_;
  int asked_ = 0;
  Timer waiting_;
  Job job_;
};

struct Face {
  LibraryModel& library;
  core::Id book;
  const char* name;
  State<std::shared_ptr<BookSupport>> support{};
  View body() const;
};

View Face::body() const {
  const std::shared_ptr<BookSupport> known = support;
  // Creating the support can send a request, so it waits for the view to appear instead of
  // happening while the body is drawn.
  if (!known)
    return Spacer().frame(0, 0).onAppear(
        [this] { support = std::make_shared<BookSupport>(*library.clients.reader, book, library.surroundings.after); });
  if (!*known->now) return {};
  const model::ReaderSupport& now = **known->now;
  if (now.verdict == model::ReaderSupport::readable)
    return Button(Label(name, "book"), [this] { library.navigation.openReader(book); })
        .with(qvlPill({.prominent = true}))
        .tooltip(now.downloaded ? "Read this book" : "Download and read this book")
        .tag("read-book")
        .fixed();

  const std::string why = model::reader_message(now).value_or("");
  const auto label = [&](const char* text, const char* symbol) { return Label(text, symbol).tooltip(why).hint(why); };
  View face;
  if (now.verdict == model::ReaderSupport::preparing)
    face = HStack({.gap = 8}, {Spinner().controlSize(ControlSize::small).silent(), Text(why)}).combine();
  else if (now.verdict == model::ReaderSupport::protected_)
    face = label("Copy-protected", "lock");
  else
    face = HStack({.gap = 12},
                  {label("Not in the reader yet", "book.closed"), If(now.verdict == model::ReaderSupport::failed, [&] {
                     return Button("Try Again", [known] { known->retry(); })
                         .with(qvlPill())
                         .tooltip(why)
                         .disabled(known->isRetrying);
                   })});
  return face.font(Callout).color(QvlColor::inkSecondary);
}

}  // namespace

View ReadButton::body() const {
  if (!library || !library->clients.reader) return {};
  const char* const name = isFinished ? "Read Again" : hasProgress ? "Continue Reading" : "Read";
  return View(Face{*library, book, name}).id(book.text());
}

}  // namespace app
