#pragma once
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "app/job.h"
#include "app/ui/reader/place.h"
#include "app/ui/reader/settings.h"
#include "core/interface/reader.h"
#include "core/interface/reading.h"

namespace app {

// One command for the page view.
struct ReaderNavigation {
  enum Kind : std::uint8_t { go, next, previous } kind = go;
  model::Locator to{};                    // of `go`
  std::optional<std::string> fragment{};  // an element there
  int serial = 0;                         // each command has a new one, and is followed once
  bool operator==(const ReaderNavigation& o) const { return serial == o.serial; }
};

// What the banner of a reader's window says and offers.
struct ReaderNotice {
  struct Offer {  // another device is further, or the book was read
    std::string message;
    model::Locator to;
    bool readsAgain = false;
  };
  struct Jumped {  // to where another device was
    std::string message;
    std::optional<model::Locator> back{};  // else the start
  };
  struct Followed {  // a link within the book, its contents or the slider
    std::string message;
  };
  struct Unsaved {  // the place can't be stored
    std::string message;
  };
  std::variant<Offer, Jumped, Followed, Unsaved, model::ReadingAutoChange, model::MarkReadPrompt> what;
  std::string problem{};  // why its action has failed
  const std::string& message() const;
};

// One open book: its place, its highlights, and the controls around it.
class ReaderModel {
 public:
  static constexpr const char* deviceName = "Linux computer";  // as seen on other devices

  struct Hooks {
    std::function<void(Action ended)> refresh{};  // a short sync when the book opens, or the reader comes back
    Action closed{};                              // and its place is stored
    Action highlightsChanged{};
    Action placeStored{};
    std::function<void(std::string why)> placeLost{};  // it could not be stored when the book closed
    std::function<std::optional<std::string>(const core::Id& highlight)> storedNote{};  // now
  };
  ReaderModel(core::Id book, std::string title, interface::ReaderClient&, interface::ReadingClient*,
              const Surroundings&, Hooks);
  ~ReaderModel();

  const core::Id id;

  enum class Phase : std::uint8_t { opening, failed, ready };
  Prop<Phase> phase{Phase::opening};
  Prop<std::optional<double>> progress{};  // of opening, 0 to 1
  Prop<std::string> failure{};             // why it can't be opened
  Prop<std::string> title{};
  Prop<std::shared_ptr<interface::ReaderBook>> book{};  // while ready: format, spine and contents
  Prop<std::optional<std::uint32_t>> pageCount{};       // of a PDF
  Prop<std::optional<model::ReaderPosition>> position{};
  Prop<std::optional<ReaderNavigation>> navigation{};
  Prop<ReaderSettings> settings;
  Prop<bool> isPicture{false};  // what is shown, as a page of a PDF or a comic: it is enlarged as a whole
  Prop<PdfZoom> zoom{};
  ScrollPlace scrolled{};  // down an enlarged page of a PDF
  Prop<std::optional<ReaderNotice>> notice{};
  Prop<bool> chromeVisible{true}, showContents{false}, showSettings{false};
  Prop<std::string> pendingLink{};  // out of the book; the reader is asked. Empty: none
  Prop<bool> isClosed{false};       // its window closes too

  void open();                 // also again, after a failure
  void fail(std::string why);  // the page view cannot show the book
  void reload();               // the library may have changed, by a sync or an edit
  void close();                // saves the place; a note that can't be stored keeps the book open

  // Going places. The page view does it, and says where the reader is then.
  void next();
  void previous();
  enum Hand : std::uint8_t { left, right };
  void turnTo(Hand);  // the page that lies there
  // On the page, from its left edge, 0, to its right one, 1. A second click that selects a word turns no other page.
  void clicked(double at, bool selectsWord = false);
  bool isRightToLeft() const { return book.peek() && book.peek()->isRightToLeft(); }
  bool rolled(double by);  // by the wheel, in points
  void go(const model::Locator&, std::optional<std::string> fragment = {});
  void open(const model::TocEntry&);
  void follow(const model::Locator&, std::optional<std::string> fragment = {});  // a link in the book
  void spineEdge(bool forward);  // a page turn went past the end, or the start, of a document
  // By the link: it begins there, whatever name the link has for the place.
  void cameToChapter() { trail_.cameToChapter(); }
  void scrub(double total);
  std::optional<model::ReaderPosition> preview(double total) const;
  void pdfLoaded(std::uint32_t pages);
  void pdfTextsLoaded(std::vector<std::string>);
  void reported(const model::PagePosition&, bool isWhole = true);  // else its text is still to come
  bool saveNow();                                                  // false: nobody reads here, so no place is stored
  void toggleChrome() { chromeVisible = !chromeVisible.peek(); }
  // By a click on a page of a PDF. They move it, so they wait whether a second click selects a word there.
  void callControls(bool isCalled);
  void requestExternalLink(const std::string& address);
  void openLink();  // the one that the reader was asked about
  void copy(const std::string& text) { surroundings_.desktop.copy(text); }
  bool isListenedTo() const { return surroundings_.desktop.screenReader(); }
  void say(const std::string& words) { surroundings_.desktop.announce(words); }

  // The notice
  void acceptOffer();
  void undoJump();
  void goBack();  // to where a link was followed
  void undoAutoChange();
  void markRead();
  void dismissNotice();

  // Highlights
  Prop<int> marksVersion{0};                         // rises when the page must ask for its marks again
  Prop<std::optional<model::ReaderMark>> editing{};  // in the editor
  Prop<bool> editingNote{false};                     // which was opened to write a note
  Prop<std::string> note{};                          // as typed there
  Prop<bool> storing{false};                         // a note is on its way
  Prop<std::optional<Rect>> selectionBox{};          // of the selected text, within the page view
  Prop<std::string> highlightError{};                // empty: none
  Prop<bool> barFocused{false};                      // the bar beside it has the keys
  // Makes a highlight of what is selected. Set by the page view, as the next ones.
  std::function<void(std::optional<std::string> colour, bool withNote)> selectionAction{};
  std::function<bool()> isSelected{};  // something, also where no bar stands beside it
  // Selects the next sentence, or the one before: alone, or as more or less of what is selected.
  std::function<void(bool forward, bool isPart)> choose{};
  void chose(std::string words);  // the last of them, which is read out once the key rests

  void marks(std::uint32_t segment, std::string text, std::function<void(std::vector<model::ReaderMark>)>);
  void highlight(model::ReaderSelection, std::optional<std::string> colour, bool withNote);
  void highlightSelection(std::optional<std::string> colour, bool withNote);
  void editHighlight(const core::Id&);
  void setColour(const std::string&);
  void deleteEditing();
  bool hasNewNote() const;
  void storeNote();                                      // as far as it is written
  void leaveEditor();                                    // without the note
  void endEditing();                                     // stores the note first, and stays open when that fails
  static constexpr std::chrono::seconds typingPause{2};  // after which it is stored as far as it is written

 private:
  void opened(std::shared_ptr<interface::ReaderBook>);
  void refresh();
  bool isReadThrough() const;
  void resume();
  bool lookElsewhere(bool jumps);
  void show(ReaderNavigation::Kind, model::Locator = {}, std::optional<std::string> fragment = {});
  void command(ReaderNavigation::Kind, model::Locator = {}, std::optional<std::string> fragment = {});  // of the reader
  model::Locator start() const;
  std::optional<model::Locator> find(const model::Locator&) const;
  void leaf(const model::Locator& to, std::optional<std::string> fragment);
  void offerWayBack();
  void save(bool force, Action then = {});
  void saved(const core::Result<model::SaveOutcome>&);
  template <class T>
  const T* shown() const;  // by the notice
  void endNotice();
  void acted(const core::Result<void>&);  // what its button did
  void edit(const model::ReaderMark&, bool withNote);
  void takeUp(model::ReaderMark now);
  void change(const core::Id& highlight, const std::function<void(model::ReaderMark&)>&);
  void highlightsChanged(const core::Result<void>&);

  interface::ReaderClient& client_;
  interface::ReadingClient* reading_;
  const Surroundings surroundings_;
  const Hooks hooks_;
  int serial_ = 0;
  double rolled_ = 0;  // since the last page turn
  core::Clock::Time rolled_at_{};
  bool has_rolled_on_ = false;  // to another page, in this movement
  bool is_opening_ = false, is_closing_ = false;
  PlaceKeeper keeper_;
  Trail trail_;
  core::Clock::Time left_;   // when the program was last used
  bool is_unsaved_ = false;  // the place could not be stored, and the reader was told
  std::map<core::Id, model::ReaderMark> drawn_;
  bool is_leaving_ = false;  // the editor closes once its note is stored
  Timer saving_, offering_, typing_, calling_, saying_;
  const Action unlisten_;
  Job opening_;
  Job job_;
};

}  // namespace app
