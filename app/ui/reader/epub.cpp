/*
 * Shows the documents of an EPUB in a page view and steers the script that runs in them. The
 * model's `navigation` leads through follow() to open() or to a `qvl` command; the script answers
 * with JSON messages, which heard() turns into calls on the model. A document counts as shown only
 * after the script has said so, and turns and choices made earlier wait until then. `document_`
 * numbers each opening, so that late messages and answers can be told from current ones. EpubPages
 * makes the Epub when it appears and passes on changes of settings, zoom and marks.
 */
#include <algorithm>
#include <cstdio>

#include "app/ui/reader/window.h"
#include "core/json/value.h"
#include "core/model/highlights/place.h"

namespace app {
namespace {

using json::Value;

// Gives "#RRGGBB", or "#RRGGBBAA" below full opacity: 0.4 becomes 102, written as 66. The alpha is
// printed in either case and cut off by the length of 7; the buffer holds nine characters and the
// final null.
std::string css(std::uint32_t rgb, double opacity = 1) {
  char text[10];
  std::snprintf(text, sizeof text, "#%06X%02X", rgb & 0xFFFFFF, unsigned(opacity * 255 + 0.5));
  return {text, opacity < 1 ? 9u : 7u};
}

// Makes a copy, so the result may outlive the message. A value that isn't text gives nothing.
std::optional<std::string> textOf(const Value& value) {
  return value.text() ? std::optional(*value.text()) : std::nullopt;
}

bool says(const Value& message, const char* member, std::string_view word) {
  const std::string* const text = message[member].text();
  return text && *text == word;
}

// The member names are what the script looks for, so they can change only together with it. The
// marks' opacity depends on the theme, which is why a change of theme has to send them again.
std::string optionsOf(const ReaderSettings& settings, const PdfZoom& zoom, bool keepsTables) {
  const ReaderColours colours = coloursOf(settings.theme);
  Value::Object marks;
  for (const char* name : {"yellow", "green", "blue", "pink", "orange", "purple"})
    marks[name] = css(highlightColour(name).rgb, highlightOpacity(settings.theme == ReaderTheme::dark));
  return json::encode(Value(Value::Object{{"bg", css(colours.background)},
                                          {"fg", css(colours.text)},
                                          {"link", css(colours.link)},
                                          {"scale", settings.fontScale},
                                          {"zoom", zoom.factor},
                                          {"themed", settings.theme != ReaderTheme::light},
                                          {"dark", settings.theme == ReaderTheme::dark},
                                          {"whole", keepsTables},
                                          {"mx", 28},
                                          {"my", 40},
                                          {"hl", std::move(marks)}}));
}

// Runs the documents of an EPUB through a page view: follows the model's navigation, paints its marks, and tells it
// what the reader does on the page. page/chapter.js is the other end.
class Epub : public std::enable_shared_from_this<Epub> {
 public:
  // From `loading` to `layingOut` when the page view has the document, and to `shown` at the
  // script's "loaded". Only open() leads out of `failed`.
  enum class Phase : std::uint8_t { loading, layingOut, shown, failed };
  Prop<Phase> phase{Phase::loading};
  const std::shared_ptr<BookPage> page;

  Epub(std::shared_ptr<ReaderModel> model, std::shared_ptr<BookPage> page)
      : page(std::move(page)), model_(std::move(model)), book_(model_->book.peek()) {
    this->page->onMessage = [this](const std::string& json) {
      Value message;
      json::Error error;
      if (!json::decode(json, message, error)) return;
      const auto document = message["document"].natural();
      // An edge from the document just left is still a turn: if document 4 leads to 5 and then
      // posts another edge, turn() counts it for 5. `document` is tested by itself because two
      // empty optionals are equal, and `passed_` is often empty.
      if (document == document_)
        heard(message);
      else if (document && document == passed_ && says(message, "type", "edge") && !message["chooses"].boolean())
        turn(says(message, "dir", "next"));
    };
    this->page->onLoaded = [this](bool ok) { loaded(ok); };
    model_->selectionAction = [this](std::optional<std::string> colour, bool withNote) {
      highlight(std::move(colour), withNote);
    };
    model_->isSelected = [this] { return isSelected(); };
    model_->choose = [this](bool forward, bool isPart) { choose(forward, isPart); };
    // Not by the view, which would see only the last of several in one turn.
    model_->navigation.react([this] { follow(); });
    // Sets the ground before the first document is opened. No script is run yet, since nothing is
    // laid out.
    applySettings();
    // For a navigation that was asked for before the reaction was set. Should it be reported
    // again, `serial_` keeps it from being followed twice.
    follow();
  }
  // The model and the page are shared and may live on, while their callbacks hold a bare `this`;
  // so each of them is taken back.
  ~Epub() {
    model_->navigation.react({});
    model_->selectionAction = {};
    model_->isSelected = {};
    model_->choose = {};
    page->onMessage = {};
    page->onLoaded = {};
  }
  Epub(const Epub&) = delete;
  Epub& operator=(const Epub&) = delete;

  // Before the layout only the ground changes; nothing is lost, because loaded() hands the options
  // of that moment to the script.
  void applySettings() {
    const ReaderSettings& settings = model_->settings.peek();
    page->setGround(coloursOf(settings.theme).background);
    if (isLaidOut()) page->run("qvl.restyle(" + options() + ")");
  }

  // Without the text there is nothing to find marks in; askForText() calls this again when it has
  // come. Each call takes a new number, so an answer to an older call is dropped instead of
  // painting over a newer one. open() raises the number too, which keeps one chapter's marks out
  // of the next.
  void paint() {
    if (!text_) return;
    const int painting = ++painting_;
    model_->marks(spine_, *text_, [=, here = weak_from_this()](const std::vector<model::ReaderMark>& marks) {
      const auto self = here.lock();
      if (!self || painting != self->painting_) return;
      Value::List list;
      for (const model::ReaderMark& mark : marks)
        list.push_back(Value::Object{{"id", mark.highlight_id.text()},
                                     {"start", mark.start},
                                     {"end", mark.end},
                                     {"colour", std::string(highlightColour(mark.colour).name)},
                                     {"note", mark.note.has_value()}});
      self->page->run("qvl.paint(" + json::encode(Value(std::move(list))) + ")");
    });
  }

  // The caller has checked that `spine` is in the book, and has set `target_` by aim(). The new
  // number makes what is still under way for the earlier document stale. `turns_` is left alone on
  // purpose: turns that were counted belong to the document that is coming.
  void open(std::uint32_t spine) {
    spine_ = spine;
    passed_.reset();
    ++document_;
    ++painting_;
    text_.reset();
    chooses_.clear();
    is_choosing_ = false;
    phase = Phase::loading;
    page->open(book_->spine()[spine].href);
  }
  void tryAgain() { open(spine_); }
  bool isLoading() const { return phase.peek() == Phase::loading || phase.peek() == Phase::layingOut; }
  bool isBusy() const { return isLoading() || is_choosing_; }

  // True from the request to choose, before the script has sent a box.
  bool isSelected() const { return is_choosing_ || model_->selectionBox.peek(); }
  void dropSelection() {
    is_choosing_ = false;
    model_->selectionBox = std::nullopt;
    page->run("qvl.clearSelection()");
  }

  // Holds the model and not `this`, so that the text is still copied if this object goes before
  // the answer comes.
  void copy() {
    page->ask("qvl.quoted()", [model = model_](const std::optional<std::string>& json) {
      Value text;
      json::Error error;
      if (json && json::decode(*json, text, error) && text.text()) model->copy(*text.text());
    });
  }

 private:
  bool isLaidOut() const { return phase.peek() == Phase::layingOut || phase.peek() == Phase::shown; }

  void follow() {
    const std::optional<ReaderNavigation> asked = model_->navigation.peek();
    // The serial tells a new navigation from one that was followed already, even if both lead to
    // the same place.
    if (!asked || asked->serial == serial_) return;
    serial_ = asked->serial;
    model_->selectionBox = std::nullopt;
    if (asked->kind != ReaderNavigation::go) return turn(asked->kind == ReaderNavigation::next);

    const std::uint32_t spine = asked->to.spine.value_or(0);
    if (spine >= book_->spine().size()) return;
    // `spine_` is 0 from the start, so `document_` must tell whether anything was opened at all. A
    // chapter that failed is opened again. If the right one is still loading, a new `target_` is
    // enough, as setup() will get it.
    const bool isOpen = document_ > 0 && spine == spine_ && phase.peek() != Phase::failed;
    aim(asked->to.prog, asked->to.text, asked->fragment);
    // Turns that still wait were meant from the earlier place.
    turns_ = 0;
    // A newly opened chapter may keep its tables whole again, even if the one before had to give
    // that up.
    if (!isOpen)
      keeps_tables_ = true, open(spine);
    else if (isLaidOut())
      page->run("qvl.go(" + target_ + ")");
  }

  // Keeps the target as JSON, ready for both go() and setup(). A progression of 1.0, as goBeside()
  // gives for the way back, sets "end"; 0.5 doesn't.
  void aim(double progression, const std::optional<model::TextQuote>& quote,
           const std::optional<std::string>& fragment = {}) {
    target_ = json::encode(Value(Value::Object{{"progression", progression},
                                               {"quote", quote ? json::to_value(*quote) : Value()},
                                               {"fragment", fragment},
                                               {"end", progression >= 0.999}}));
  }

  // A failed chapter has no pages, so the turn leads to the chapter beside it. While loading,
  // turns are added up: two forward and one back leave 1.
  void turn(bool forward) {
    if (phase.peek() == Phase::failed) return goBeside(forward);
    if (phase.peek() == Phase::shown) return page->run(forward ? "qvl.next()" : "qvl.prev()");
    turns_ += forward ? 1 : -1;  // once the page is there
  }

  // One at a time, since each may lead to another chapter.
  void turnOn() {
    // Called when the document is shown and after each position reported from then on. With 2
    // waiting, it turns once and leaves 1, which the next "position" brings about.
    if (turns_ == 0) return;
    page->run(turns_ > 0 ? "qvl.next()" : "qvl.prev()");
    turns_ += turns_ > 0 ? -1 : 1;
  }

  // From a chapter that can't be shown; the model still knows the place before it.
  void goBeside(bool forward) {
    // `spine_` is unsigned, so going back from 0 would wrap round.
    if (!forward && spine_ == 0) return;
    const std::uint32_t spine = forward ? spine_ + 1 : spine_ - 1;
    if (spine >= book_->spine().size()) return;
    // Goes through the model, whose navigation comes back to follow(). Backwards it asks for the
    // end of the chapter, forwards for its start.
    model_->go({.href = book_->spine()[spine].href, .spine = spine, .prog = forward ? 0.0 : 1.0});
  }

  // If a document is lost after its layout, it is opened once more without whole tables.
  // std::exchange clears the flag in the same step, so a second loss ends in `failed` and not in a
  // loop.
  void loaded(bool ok) {
    if (ok && phase.peek() != Phase::loading) return;
    // The engine may crash over tables that stay whole on a page.
    if (!ok && isLaidOut() && std::exchange(keeps_tables_, false)) return open(spine_);
    phase = ok ? Phase::layingOut : Phase::failed;
    // After a failure, turns that waited are dropped; turn() goes by chapters then.
    turns_ = ok ? turns_ : 0;
    // The script gets the document's number here, by which its messages are told apart.
    if (ok)
      page->run("qvl.setup(" + std::to_string(document_) + ", " + options() + ", " + target_ + ", " + aboutDocument() +
                ")");
  }

  std::string options() const {
    return optionsOf(model_->settings.peek(), isBeforeText() ? PdfZoom() : model_->zoom.peek(), keeps_tables_);
  }

  // A novel's cover. Who wants larger letters there means those of the text.
  bool isBeforeText() const {
    // With weights of 300 and 20000 the first document counts as a cover; with 300 and 400 it
    // doesn't, as the whole book may be pictures and its first page then zooms like the others.
    const auto& spine = book_->spine();
    constexpr std::uint64_t text = 4096;  // a page with one picture is shorter
    return spine_ == 0 && !spine[0].is_fixed &&
           std::ranges::any_of(spine, [](const model::SpineEntry& page) { return page.weight > text; });
  }

  // Entries without a fragment are kept as an empty anchor, so that they count too.
  std::string aboutDocument() const {
    Value::List anchors;
    for (const model::TocEntry& entry : book_->toc())
      if (entry.spine == spine_) anchors.emplace_back(entry.fragment.value_or(""));
    return json::encode(Value(Value::Object{{"fixed", book_->spine()[spine_].is_fixed},
                                            {"leftwards", book_->isRightToLeft()},
                                            {"anchors", std::move(anchors)}}));
  }

  void heard(const Value& message) {
    const std::string* const type = message["type"].text();
    // The document's number has been checked by the caller. After a failure, what it still posts
    // is ignored.
    if (!type || !isLaidOut()) return;
    if (*type == "position") {
      // Set before the position is reported. A cover isn't treated as a picture, so the text
      // buttons change its font scale and not a zoom.
      model_->isPicture = message["picture"].boolean() && !isBeforeText();
      if (!model_->isPicture.peek()) model_->zoom = PdfZoom();  // it was for the picture before
      reported(message);
      // Read out only where the reader comes to rest: not while turns or choices still wait, nor
      // after a new layout or a choice.
      if (turns_ == 0 && !message["again"].boolean() && !message["chosen"].boolean() && chooses_.empty()) readOut();
      if (phase.peek() == Phase::shown) turnOn();
    } else if (*type == "loaded") {
      // The phase comes first, or choose() would put the waiting choices back in the list. The
      // text is asked for before anything else is run, which highlight() counts on.
      phase = Phase::shown;
      askForText();
      turnOn();
      for (const auto& [isForward, isPart] : std::exchange(chooses_, {})) choose(isForward, isPart);
    } else if (*type == "failed") {
      loaded(false);
    } else if (*type == "edge") {
      is_choosing_ = false;
      // spineEdge() may come back through follow() at once, which sets `turns_` to 0 and opens the
      // next document. So the rest is put aside: of three turns, the first meets the edge and the
      // other two are restored for the new chapter. If the number hasn't changed, no chapter was
      // opened and they are dropped.
      const int left = std::exchange(turns_, 0);  // they go on in the chapter beside
      const std::uint64_t document = document_;
      const bool forward = says(message, "dir", "next");
      model_->spineEdge(forward);
      if (document == document_) return;
      turns_ = left, passed_ = document;
      // A choice that ran over the edge starts anew in the chapter beside, in the same direction.
      // It is set after open(), which clears the list.
      if (message["chooses"].boolean()) chooses_ = {{forward, false}};
    } else if (*type == "tap") {
      model_->clicked(message["at"].number().value_or(0.5), message["again"] == Value(true));
    } else if (*type == "swipe") {
      model_->turnTo(says(message, "dir", "next") ? ReaderModel::right : ReaderModel::left);
    } else if (*type == "leave") {
      if (!model_->selectionBox.peek()) model_->chromeVisible = true;
      page->passTab(says(message, "dir", "prev"));
    } else if (*type == "mark") {
      if (const std::string* id = message["id"].text()) model_->editHighlight(core::Id::parse(*id));
    } else if (*type == "chosen") {
      is_choosing_ = false;
      model_->chose(textOf(message["words"]).value_or(""));
    } else if (*type == "selection") {
      const Value& box = message["box"];
      const auto x = box["x"].number(), y = box["y"].number(), w = box["w"].number(), h = box["h"].number();
      // All four numbers or none: a box that is missing or incomplete means that nothing is
      // selected. A coordinate of 0 is still a number.
      model_->selectionBox = x && y && w && h ? std::optional(Rect{*x, *y, *w, *h}) : std::nullopt;
    } else if (*type == "link") {
      followLink(message);
    }
  }

  void reported(const Value& message) {
    // Pages count from 0. Without numbers it is taken for a single page, which is also the last.
    const auto page = message["page"].natural().value_or(0), count = message["count"].natural().value_or(1);
    model::PagePosition now{.spine = spine_, .progression = message["progression"].number().value_or(0)};
    model::TextQuote quote;
    json::Error error;
    // A quote that can't be read is left out; the progression still tells the place.
    if (json::from_value(message["quote"], quote, error)) now.quote = std::move(quote);
    // Who has reached the end stays there, though larger letters or a notice make another page of its last lines.
    const bool isAgain = message["again"].boolean(), wasAtEnd = is_at_end_;
    // On page 4 of 5 in the last chapter, 4 + 1 >= 5 holds. If larger letters make it 6 pages, the
    // second condition keeps the end, while a real turn back gives it up, as "again" is false
    // then.
    is_at_end_ = spine_ + 1 == book_->spine().size() && (page + 1 >= count || (is_at_end_ && isAgain));
    if (isAgain && is_at_end_ == wasAtEnd) return;  // the window has another size, but nobody read on
    now.at_end = is_at_end_;
    now.anchor = textOf(message["anchor"]);
    aim(now.progression, now.quote);  // "Try Again" comes back here
    if (message["chapter"].boolean()) model_->cameToChapter();
    model_->reported(now);
  }

  // A screen reader finds no text on the later pages of a chapter by itself.
  void readOut() {
    if (!model_->isListenedTo()) return;
    page->ask("qvl.spoken()", [model = model_](const std::optional<std::string>& json) {
      Value words;
      json::Error error;
      if (!json || !json::decode(*json, words, error) || !words.text()) return;
      const std::optional<model::ReaderPosition>& now = model->position.peek();
      // A page without words is told by the label of its place, if there is one.
      model->say(words.text()->empty() && now ? now->label : *words.text());
    });
  }

  void followLink(const Value& message) {
    // An address outside the book is only requested from the model. Otherwise the link needs a
    // path; without one nothing happens.
    if (const std::string* address = message["address"].text()) return model_->requestExternalLink(*address);
    auto path = textOf(message["path"]), fragment = textOf(message["fragment"]);
    if (fragment == "") fragment.reset();
    if (path) model_->follow({.href = std::move(path)}, std::move(fragment));
  }

  // The core finds marks in just the text that the page paints them in.
  void askForText() {
    // The number is kept with the question, so that a late answer can't pair one chapter's text
    // with the `spine_` of another.
    page->ask("qvl.text()", [document = document_, here = weak_from_this()](const std::optional<std::string>& json) {
      const auto self = here.lock();
      Value text;
      json::Error error;
      if (!self || !json || document != self->document_ || !json::decode(*json, text, error) || !text.text()) return;
      // Only now can marks be painted, so the first painting starts here.
      self->text_ = *text.text();
      self->paint();
    });
  }

  void choose(bool forward, bool isPart) {
    const auto text = [](bool is) { return is ? "true" : "false"; };
    if (phase.peek() != Phase::shown) return void(chooses_.emplace_back(forward, isPart));
    // Stays set until the script answers with "chosen" or "edge", unless open() or dropSelection()
    // ends it first. Meanwhile isBusy() holds back repeated keys.
    is_choosing_ = true;
    page->run(std::string("qvl.choose(") + text(forward) + ", " + text(isPart) + ")");
  }

  void highlight(std::optional<std::string> colour, bool withNote) {
    page->ask("qvl.selection()",
              [=, document = document_, here = weak_from_this()](const std::optional<std::string>& json) {
                const auto self = here.lock();
                Value selection;
                json::Error error;
                // The text was asked for before, so it is here by now.
                if (!self || !json || document != self->document_ || !self->text_) return;
                if (!json::decode(*json, selection, error)) return;
                // Tested as optionals, since a selection may well start at 0.
                const auto start = selection["start"].natural(), end = selection["end"].natural();
                if (!start || !end) return;
                self->page->run("qvl.clearSelection()");
                // The offsets count in `text_`, so the very same text goes to the model with them.
                self->model_->highlight({.segment = self->spine_,
                                         .segment_text = *self->text_,
                                         .start = std::uint32_t(*start),
                                         .end = std::uint32_t(*end),
                                         .text = textOf(selection["text"]),
                                         .anchor = textOf(selection["anchor"])},
                                        colour, withNote);
              });
  }

  const std::shared_ptr<ReaderModel> model_;
  // Must stand after `model_`: members are set up in the order of their declaration, and the
  // constructor takes the book from there.
  const std::shared_ptr<interface::ReaderBook> book_;
  int serial_ = 0;                       // of the last navigation followed
  std::uint32_t spine_ = 0;              // of the document that is open, or is being opened
  std::uint64_t document_ = 0;           // counts them; messages of an earlier one are dropped
  std::optional<std::uint64_t> passed_;  // the document whose edge led here. Turns past it may still come from there
  std::string target_ = "null";          // where to go in it, or where the reader is there
  int turns_ = 0;                        // of pages, asked for while it was loading; below 0: back
  // Of the open document, as the script gives it; empty until then, and paint() and highlight() do
  // nothing meanwhile.
  std::optional<std::string> text_;
  std::vector<std::pair<bool, bool>> chooses_;  // once it is shown: `forward` and `isPart` of each key
  bool is_choosing_ = false;                    // and has not said yet what
  bool keeps_tables_ = true;                    // those that fit on a page
  int painting_ = 0;                            // the newest wins
  bool is_at_end_ = false;                      // as reported last
};

// Holds the Epub as state, so that it lasts from one drawing to the next.
struct EpubPages {
  std::shared_ptr<ReaderModel> model;
  MakeBookPage make;
  State<std::shared_ptr<Epub>> epub{};
  View body() const;
  View page() const;
};

View EpubPages::body() const {
  const std::shared_ptr<Epub> now = epub;
  // Not over what still stands there of the chapter before.
  const View menu = now && !now->isLoading() ? SelectionMenu(model, [now] { now->copy(); }) : View();
  return page().overlay(SelectionBar{model}).contextMenu(menu).onKey([now](const KeyPress& key) {
    if (key.repeated && now && now->isBusy()) return true;  // else pages would go on turning when it is let go
    const bool copies =
        key.key == "C" && key.modifiers == Ctrl;  // which the engine hears only if the page has the keys
    // Copying and Escape are taken only with a selection; without one the key goes on to others.
    if (!now || !now->isSelected() || !(copies || key.key == "Escape")) return false;
    copies ? now->copy() : now->dropSelection();
    return true;
  });
}

View EpubPages::page() const {
  const std::shared_ptr<Epub> now = epub;
  if (!now)
    return ZStack({}).fill().onAppear([this] {
      // Made on appearing and not while drawing, since it changes the state. Without a maker, or
      // if that gives no page, the empty view stays.
      if (auto page = make ? make(model->book.peek()) : nullptr) epub = std::make_shared<Epub>(model, std::move(page));
    });

  const ReaderColours colours = coloursOf(model->settings->theme);
  const Epub::Phase phase = now->phase;
  const bool isLoading = phase == Epub::Phase::loading || phase == Epub::Phase::layingOut;
  const auto failed = [&] {
    return VStack({.gap = QvlSpace::m},
                  {Text("This chapter can't be shown."),
                   Button("Try Again", [now] { now->tryAgain(); }).with(readerPill(model->settings->theme))})
        .fill();
  };
  return ZStack(
             {
                 phase == Epub::Phase::failed ? View(failed()) : Native(now->page).fill().label("Text of the book"),
                 isLoading ? loadingSign(model->settings->theme) : View(),  // the chapter before may still stand below
             })
      .animate(patience(isLoading), isLoading)
      .color(Color::hex(colours.text))
      .background(Color::hex(colours.background))
      .onChange(model->settings.get(), [now] { now->applySettings(); })
      .onChange(model->zoom.get(),
                [now, model = model] {
                  // Only a picture is laid out anew. When heard() resets the zoom for a text, that
                  // change ends here.
                  if (model->isPicture.peek()) now->applySettings();
                })
      .onChange(model->marksVersion.get(), [now] { now->paint(); });
}

}  // namespace

View EpubView(std::shared_ptr<ReaderModel> model, const MakeBookPage& make) {
  return EpubPages{std::move(model), make};
}

}  // namespace app
