/*
 * Shows a PDF page by page and turns what the pointer, wheel and keys do there into requests to
 * the reader's model. The model answers with navigation commands; following one replaces the page,
 * drops the text, marks and selection of the one before, and asks for links and letters, which
 * arrive later and bring marks and sentence selection with them. Answers are numbered or hold a
 * weak pointer, so that a late one can't touch a page that is gone. Places stay in page points:
 * the views at the end multiply by the scale to draw and divide by it to hit.
 */
#include <algorithm>
#include <cmath>

#include "app/ui/design/links.h"
#include "app/ui/reader/pdf_text.h"
#include "app/ui/reader/window.h"
#include "core/base/text.h"
#include "view/paper.h"
#include "view/touch.h"

namespace app {
namespace {

// Shows one page of a PDF at a time: follows the model's navigation, paints its marks, and tells it where the reader
// is. Places are in the page's own points.
class Pdf : public std::enable_shared_from_this<Pdf> {
 public:
  // The line boxes are worked out once, when the marks arrive, and stay in page points, so that
  // hit tests and drawing at different scales share them.
  struct Painted {
    model::ReaderMark mark;
    std::vector<PageText::Line> lines;
    bool operator==(const Painted&) const = default;
  };
  Prop<std::shared_ptr<PdfPages>> pages{};  // null: they are being opened
  // Counted from 0, while the label on the picture counts from 1. It is 0 before a page has been
  // shown, too, so `showing_` tells the two apart.
  Prop<std::uint32_t> page{0};
  Prop<std::shared_ptr<const PageText>> text{std::make_shared<const PageText>()};  // empty until it has been read
  Prop<std::vector<Painted>> marks{};
  // Offsets into `text`, so it is emptied when the page changes. A span equal to `TextSpan()`
  // means that nothing is selected.
  Prop<TextSpan> selected{};
  Prop<Rect> chosen{};                                                 // the sentence that was selected last by keys
  static constexpr const char *sheet = "sheet", *passage = "passage";  // ids of all that scrolls, and within it
  Prop<std::string> arriving{};                                        // one of them, until it is in sight
  Prop<Align> arrivesAt{Top};
  Prop<bool> isInSight{false};  // so that also the first page may be late

  explicit Pdf(std::shared_ptr<ReaderModel> model) : model_(std::move(model)), book_(model_->book.peek()) {
    model_->selectionAction = [this](const std::optional<std::string>& colour, bool withNote) {
      highlight(colour, withNote);
    };
    model_->isSelected = [this] { return selected.peek() != TextSpan(); };
    model_->choose = [this](bool forward, bool isPart) { choose(forward, isPart); };
    selected.react([this] { model_->selectionBox = std::nullopt; });  // only what is chosen by keys has a bar
    // Not by the view, which would see only the last of several in one turn.
    model_->navigation.react([this] { follow(); });
  }
  // The model is shared and may live on, and what it was given holds a bare `this`, so it all has
  // to be taken back here.
  ~Pdf() {
    model_->navigation.react({});
    model_->selectionAction = {};
    model_->isSelected = {};
    model_->choose = {};
  }
  Pdf(const Pdf&) = delete;
  Pdf& operator=(const Pdf&) = delete;

  // Needs an object that a shared pointer already owns: in the constructor the weak pointer would
  // still be empty, and the answer would be dropped. Within the body `open` is the parameter,
  // which hides the method of that name.
  void open(const OpenPdf& open) {
    open(book_->path(), [here = weak_from_this()](std::shared_ptr<PdfPages> pages) {
      if (const auto self = here.lock()) self->opened(std::move(pages));
    });
  }

  // To be shown so many times as large. Until the page has been drawn, what was drawn last.
  struct Drawn {
    std::optional<std::uint32_t> page{};
    Picture picture{};
  };
  // An empty picture means that there is none yet for this page and scale; `drawn_` then keeps its
  // old picture and page number, and comparing that number with `page` tells whether what is
  // returned is the page that is wanted. `pages` must not be null.
  const Drawn& draw(double scale) {
    if (Picture picture = pages.peek()->image(page.peek(), scale)) drawn_ = {page.peek(), std::move(picture)};
    return drawn_;
  }
  // Not while a sentence key waits for this page or was replayed on it: then the sentence is what
  // is to be heard, not the whole page.
  bool isReadOut() const { return is_read_ && chooses_.empty(); }
  bool isAwaited() const { return drawn_.page != page.peek() && !pages.peek()->isTooCostly(page.peek()); }

  void paint() {
    const std::shared_ptr<const PageText> text = this->text.peek();
    if (text->text().empty()) return;
    // The callback keeps the very text that it was asked for, since the offsets of the marks count
    // in that one. Each call takes a new number, so of two that overlap only the later one paints,
    // in whichever order they are answered.
    model_->marks(page.peek(), text->text(),
                  [=, painting = ++painting_, here = weak_from_this()](const std::vector<model::ReaderMark>& found) {
                    const auto self = here.lock();
                    if (!self || painting != self->painting_) return;
                    std::vector<Painted> painted;
                    for (const model::ReaderMark& mark : found)
                      painted.push_back({mark, text->lines({mark.start, mark.end})});
                    self->marks = std::move(painted);
                  });
  }

  // True means that the event is taken; a touch that hits no mark or link is left to `thumbed`. A
  // double click runs press, release, press: the first release calls the controls, and the second
  // press takes that back before it selects the word.
  bool pointed(const PointerEvent& event, Point at) {
    if (event.button != 1) return false;
    if (event.kind == PointerEvent::press) {
      pressed_.reset();
      if (const Gesture now = gesture(); now != Gesture::none) return now == Gesture::tap && tapped(at);
      model_->callControls(false);
      // Must be read before the next line empties the selection, as the release needs to know what
      // the press has ended.
      had_selection_ = selected.peek() != TextSpan();
      selected = TextSpan();
      if (event.clicks > 1)
        selected = text.peek()->wordAt(at);
      else
        pressed_ = at, selected = restedOn(at);
      return true;
    }
    if (!pressed_) return false;
    if (event.kind == PointerEvent::move) {
      // In page points, across and down added up: 1 and 1 make 2 and are still a click, 2 and 2
      // make 4 and begin a selection. Once something is selected, coming back within this distance
      // changes the selection as well.
      const double least = 3;  // a click moves a little, too
      if (selected.peek() != TextSpan() || std::abs(at.x - pressed_->x) + std::abs(at.y - pressed_->y) > least)
        selected = joined(restedOn(*pressed_), text.peek()->between(*pressed_, at));
    } else if (event.kind == PointerEvent::release) {
      pressed_.reset();
      // The order counts: `tapped` acts, so it is tried only if nothing was dragged over, but also
      // when the press ended a selection. A link is then still followed, while a click on bare
      // paper only ends the selection.
      if (selected.peek() == TextSpan() && !tapped(at) && !had_selection_) model_->callControls(true);
    }
    return true;
  }

  // On the page, where nothing else takes it, and beside it: as in an EPUB.
  bool thumbed(const PointerEvent& event, double width) {
    // A tap turns by its part of the width, a swipe by its way once the finger is lifted. From 300
    // to 220 is -80, which pulls in the page on the right; from 300 to 270 is too short and turns
    // nothing, but is taken all the same.
    if (event.kind == PointerEvent::press) {
      const Gesture now = gesture();
      swiped_from_ = now == Gesture::swipe ? std::optional(event.at.x) : std::nullopt;
      if (now == Gesture::tap) turnAt(event.at.x / width);
      return now != Gesture::none;
    }
    if (event.kind != PointerEvent::release || !swiped_from_) return false;
    const double way = event.at.x - *std::exchange(swiped_from_, {}), least = 40;
    if (std::abs(way) > least) model_->turnTo(way < 0 ? ReaderModel::right : ReaderModel::left);
    return true;
  }

  Cursor cursorAt(Point at) const {
    if (markAt(at) || linkAt(at)) return Cursor::hand;
    return text.peek()->isAt(at) ? Cursor::text : Cursor::arrow;
  }

  // The wheel, where the page goes no further.
  bool rolledPast(double dx, double dy) {
    if (model_->zoom.peek() == PdfZoom()) return false;
    // Mostly sideways: taken, but not counted towards a page turn.
    if (std::abs(dx) > std::abs(dy)) return true;
    model_->rolled(dy / 3);  // a notch too many at the end of the page does not turn it
    return true;
  }

  std::string selectedText() const { return text.peek()->part(selected.peek()); }

 private:
  // A finger that rests takes the word, or one close by, and more by moving, as in an EPUB.
  TextSpan restedOn(Point at) const {
    // Tries the point itself first, then above, below, left and right of it. With a mouse it gives
    // an empty span, which `joined` passes over, so a drag selects just what lies between its
    // ends.
    constexpr double close = 6;
    if (!*touchMode) return {};
    for (const Point by : {Point{0, 0}, {0, -close}, {0, close}, {-close, 0}, {close, 0}})
      if (const TextSpan word = text.peek()->wordAt({at.x + by.x, at.y + by.y}); word != TextSpan()) return word;
    return {};
  }
  // An empty span counts as nothing rather than as a place, so it can't widen the other. {10, 15}
  // and {3, 12} give {3, 15}.
  static TextSpan joined(const TextSpan& a, const TextSpan& b) {
    if (a == TextSpan() || b == TextSpan()) return a == TextSpan() ? b : a;
    return {std::min(a.start, b.start), std::max(a.end, b.end)};
  }

  // Of a mark and a link the smaller one: a sentence is marked with what it cites.
  bool tapped(Point at) {
    // Compared by area: a link of 10 by 8 has 80, a mark with lines of 200 by 12 and 90 by 12 has
    // 3480, so the link is followed. A mark no larger than the link opens in the editor instead.
    const Painted* const mark = markAt(at);
    const model::PageLink* const link = linkAt(at);
    double marked = 0;
    if (mark)
      for (const PageText::Line& line : mark->lines) marked += line.box.w * line.box.h;
    if (link && (!mark || link->w * link->h < marked))
      follow(*link);
    else if (mark)
      model_->editHighlight(mark->mark.highlight_id);
    else
      return false;
    return true;
  }

  // A tap with something selected only ends the selection; the next one may turn the page.
  void turnAt(double part) {
    if (selected.peek() != TextSpan())
      selected = TextSpan();
    else
      model_->clicked(part);
  }

  void opened(std::shared_ptr<PdfPages> found) {
    if (!found) return model_->fail("This PDF can't be shown. It may be damaged, or locked with a password.");
    // Set before the model is told, because `follow` does nothing while it is null. The call of
    // `follow` below picks up a command that was given before the pages were there; one already
    // followed is known by its serial and skipped.
    pages = found;
    model_->pdfLoaded(found->count());  // which says where to go
    follow();
    found->texts([here = weak_from_this()](std::vector<std::string> texts) {
      if (const auto self = here.lock()) self->model_->pdfTextsLoaded(std::move(texts));
    });
  }

  // Turning past either end of the book does nothing, and a place beyond it is brought back: page
  // 12 of a book of 10 shows the last, which is 9 here. A place without a page is the first one.
  void follow() {
    const std::optional<ReaderNavigation> asked = model_->navigation.peek();
    if (!pages.peek() || !asked || asked->serial == serial_) return;
    serial_ = asked->serial;
    const std::uint32_t last = pages.peek()->count() - 1, now = page.peek();
    switch (asked->kind) {
      case ReaderNavigation::next: return now < last ? show(now + 1) : void();
      case ReaderNavigation::previous: return now > 0 ? show(now - 1, Bottom) : void();  // where one reads on
      case ReaderNavigation::go: return show(std::min(asked->to.page.value_or(0), last));
    }
  }

  void show(std::uint32_t shown, Align at = Top) {
    arriving = sheet;
    arrivesAt = at;
    // The page is there already, so it only scrolls and reports. `page` is 0 from the start, so
    // without the first condition the first page would count as shown and would not be loaded.
    if (showing_ > 0 && shown == page.peek()) return report();
    page = shown;
    text = std::make_shared<const PageText>();
    is_read_ = false;
    chooses_.clear();
    selected = TextSpan();
    pressed_.reset();
    ++painting_;  // marks of the page before may still be on their way
    marks = std::vector<Painted>();
    links_.clear();
    // Reported twice: now without text, so that the model knows the page at once, and again with
    // its quote when the letters have come.
    report();
    page_job_.cancel();
    // The number rises here, before the letters are asked for with the same one. Asked for
    // earlier, they would carry the old number and be thrown away on arrival.
    page_job_.run(book_->pdfPage(shown), [this, showing = ++showing_](core::Result<model::PdfPage> found) {
      if (!found || showing != showing_) return;
      links_ = std::move(found->links);
      // A link out of the book stays only if `bookLink` accepts its address; otherwise it would
      // show a hand and take clicks from the text below.
      std::erase_if(links_, [](const model::PageLink& link) { return !link.page && !bookLink(link.address); });
    });
    pages.peek()->letters(shown, [showing = showing_, here = weak_from_this()](PdfText letters) {
      const auto self = here.lock();
      if (!self || showing != self->showing_) return;
      self->text = std::make_shared<const PageText>(std::move(letters));
      // Before the steps that follow: `report` passes it on as whole or not, and `choose` would
      // put the keys back in the queue. It is also true for a page that turns out to have no
      // letters.
      self->is_read_ = true;
      self->report();
      self->paint();
      // Goes through a copy, because a choice that runs past the page's last sentence shows
      // another page, which empties and refills `chooses_` during the loop. The keys left over
      // then wait for that page.
      for (const auto& [isForward, isPart] : std::vector(self->chooses_)) self->choose(isForward, isPart);
    });
  }

  void report() {
    const std::uint32_t now = page.peek(), count = pages.peek()->count();
    // Pages count from 0, so page 9 of 10 is the end.
    model::PagePosition position{.page = now, .pages = count, .at_end = now + 1 == count};
    const std::size_t quoted = 120;
    const std::string& text = this->text.peek()->text();
    if (!text.empty()) position.quote = model::TextQuote{.highlight = std::string(core::cut(text, quoted))};
    model_->reported(position, is_read_);
  }

  // The shortest: a phrase within a marked paragraph has a note of its own.
  const Painted* markAt(Point at) const {
    // Widens each line's box on all four sides, so narrow gaps between the lines of a mark are hit
    // too. Of marks over {100, 400} and {150, 180} the second wins with a length of 30; of equal
    // ones, the first in the list.
    const double near = 2;
    const auto length = [](const Painted& painted) { return painted.mark.end - painted.mark.start; };
    const Painted* found = nullptr;
    for (const Painted& painted : marks.peek())
      for (const auto& [box, isVertical] : painted.lines)
        if (Rect{box.x - near, box.y - near, box.w + 2 * near, box.h + 2 * near}.contains(at) &&
            (!found || length(painted) < length(*found)))
          found = &painted;
    return found;
  }

  // The nearest. The number of a note is small, and is also hit beside it.
  const model::PageLink* linkAt(Point at) const {
    const auto gap = [](double at, double from, double size) { return std::max({from - at, at - from - size, 0.0}); };
    // A link smaller than this is widened evenly to it: one 4 wide is also hit up to 6 beside it,
    // one 40 wide only on itself. Where widened links overlap, the one with the shorter distance
    // is taken.
    constexpr double least = 16;
    const model::PageLink* found = nullptr;
    double nearest = HUGE_VAL;
    for (const model::PageLink& link : links_) {
      const double dx = gap(at.x, link.x, link.w), dy = gap(at.y, link.y, link.h), far = std::hypot(dx, dy);
      const bool isHit = dx <= std::max(least - link.w, 0.0) / 2 && dy <= std::max(least - link.h, 0.0) / 2;
      if (isHit && far < nearest) nearest = far, found = &link;
    }
    return found;
  }

  // A link within the book doesn't turn the page itself: it goes through the model, whose command
  // comes back to the other `follow`.
  void follow(const model::PageLink& link) {
    if (!link.page) return model_->requestExternalLink(link.address);
    model_->follow({.page = link.page, .pages = pages.peek()->count()});
  }

  // As in an EPUB: see page/hand.js. A passage ends with its page, as its highlight would.
  void choose(bool forward, bool isPart) {
    if (!is_read_) return void(chooses_.emplace_back(forward, isPart));
    const std::vector<TextSpan> sentences = text.peek()->sentences();
    const std::ptrdiff_t count = std::ssize(sentences);
    // Both count sentences to get an index, which needs them in reading order. With {0, 10}, {11,
    // 20} and {21, 30}, `behind(10)` is 1, the first that ends after 10, and `before(11)` is 0,
    // the last that begins before it. Past the ends they give 3 and -1.
    const auto behind = [&](std::uint32_t at) {  // the first that ends there
      return std::ranges::count_if(sentences, [=](const TextSpan& each) { return each.end <= at; });
    };
    const auto before = [&](std::uint32_t at) {  // the last that begins there
      return std::ranges::count_if(sentences, [=](const TextSpan& each) { return each.start < at; }) - 1;
    };
    const TextSpan now = selected.peek();
    std::ptrdiff_t last;
    if (now == TextSpan())
      last = forward ? behind(firstInSight()) : count - 1;
    else if (isPart)
      last = std::min(std::max(forward ? behind(now.end) : before(now.end) - 1, behind(now.start)), count - 1);
    else
      last = forward ? behind(now.end) : before(now.start);
    // With nothing selected and no sentence to take, as on a page without text, the empty words
    // say so. Otherwise the step leads off the page.
    if (last < 0 || last >= count) return now == TextSpan() ? model_->chose("") : chooseBeside(forward);

    const TextSpan found = sentences[std::size_t(last)];
    selected = isPart && now != TextSpan() ? TextSpan{now.start, found.end} : found;
    // After `selected`, whose reaction clears this box. `chosen` is only the newest sentence,
    // which is scrolled to and read out, while the box surrounds all that is selected.
    model_->selectionBox = text.peek()->around(selected.peek());
    chosen = text.peek()->around(found);
    arriving = passage;
    arrivesAt = AllSides;
    model_->chose(text.peek()->part(found));
  }

  // Counts on the command being followed within the call: `show` has then changed `page` and
  // emptied the queue, and the key is put in after that. Backward it takes the last sentence of
  // the page before, as nothing is selected there. At the end of the book the page stays, and so
  // does the selection.
  void chooseBeside(bool forward) {
    const std::uint32_t left = page.peek();
    forward ? model_->next() : model_->previous();
    if (page.peek() != left) chooses_ = {{forward, false}};
  }

  // Of an enlarged page, not its first letter.
  std::uint32_t firstInSight() const {
    // The part that is scrolled away, applied to the page's height: 300 of 1200 on a page 800 high
    // is 200 points down. An offset below 1 counts as the top, which also keeps a length of 0 out
    // of the division.
    const ScrollPlace& place = model_->scrolled;
    return place.offset < 1 ? 0
                            : text.peek()->firstBelow(place.offset / place.length * pages.peek()->size(page.peek()).h);
  }

  void highlight(const std::optional<std::string>& colour, bool withNote) {
    const TextSpan span = selected.peek();
    if (span.start >= span.end) return;
    // Takes the selected words along before the selection is emptied below; `selectedText` would
    // find nothing afterwards.
    model::ReaderSelection selection{.segment = page.peek(),
                                     .segment_text = text.peek()->text(),
                                     .start = span.start,
                                     .end = span.end,
                                     .text = selectedText(),
                                     .pages = pages.peek()->count()};
    selected = TextSpan();
    model_->highlight(std::move(selection), colour, withNote);
  }

  const std::shared_ptr<ReaderModel> model_;
  const std::shared_ptr<interface::ReaderBook> book_;
  int serial_ = 0;                              // of the last navigation followed
  int showing_ = 0, painting_ = 0;              // the newest wins
  bool is_read_ = false;                        // the page's text
  std::vector<std::pair<bool, bool>> chooses_;  // then: `forward` and `isPart` of each key
  std::vector<model::PageLink> links_;
  std::optional<Point> pressed_;
  bool had_selection_ = false;  // which a click only ends
  std::optional<double> swiped_from_;
  Drawn drawn_;
  // Stands last and so is destroyed before the members that its callback writes through a bare
  // `this`.
  Job page_job_;
};

View marked(const std::vector<PageText::Line>& lines, double scale, Color colour, bool hasNote = false) {
  return ForEach(lines, [&](const PageText::Line& line) {
    const Rect on{line.box.x * scale, line.box.y * scale, line.box.w * scale, line.box.h * scale};
    // Between 1 and 1.5 wide: the line stays visible on a small page and doesn't grow heavy on an
    // enlarged one. Dashes of no length with round ends become dots, two widths apart.
    const double dot = std::clamp(scale, 1.0, 1.5);
    const auto dots = [&] {  // below the letters, or to their left
      const Point end = line.isVertical ? Point{0, on.h} : Point{on.w, 0};
      return Stroked(path({{PathStep::move, {}}, {PathStep::line, end}}),
                     Color::hex(coloursOf(ReaderTheme::light).text),
                     {.width = dot, .dash = {0, 2 * dot}, .round = true})
          .frame(end.x, end.y)
          .offset(on.x - (line.isVertical ? dot : 0), line.isVertical ? on.y : on.bottom() + dot)
          .mouseThrough();
    };
    return Group(
        {inked(Filled(rectangle(), colour).frame(on.w, on.h)).offset(on.x, on.y).mouseThrough(), If(hasNote, dots)});
  });
}

// The page that is shown, so many times as large.
struct Paper {
  std::shared_ptr<Pdf> pdf;
  double scale;
  View body() const;
  bool operator==(const Paper&) const = default;
};

View Paper::body() const {
  PdfPages& pages = **pdf->pages;
  const std::uint32_t page = pdf->page;
  const PageText& text = **pdf->text;
  const double w = std::round(pages.size(page).w * scale), h = std::round(pages.size(page).h * scale);
  pages.drawn.get();  // another picture may be there
  const Pdf::Drawn& drawn = pdf->draw(scale);
  const bool isHere = drawn.page == page, isAwaited = *pdf->isInSight && pdf->isAwaited();
  // White between two pages would flicker: the one that was turned away stays for a moment.
  const View picture = Image(drawn.picture, w, h)
                           .opacity(isHere ? 1 : 0)
                           .background(White)
                           .label("Page " + std::to_string(page + 1))
                           .value(text.text())
                           .with([&](const View& page) { return pdf->isReadOut() ? page.live() : page; });
  const auto said = [&](const char* words) {
    return [=] { return Text(words).color(Black).textAlign(Center).padding(16).frame(w, h).transition(); };
  };
  // Shown only over their own page's picture, since the one before may still be there. The
  // selection comes last and so lies above the marks.
  const auto marks = [&] {
    return Group({ForEach(*pdf->marks,
                          [&](const Pdf::Painted& painted) {
                            const Color colour = highlightTint(painted.mark.colour, false);
                            return marked(painted.lines, scale, colour, painted.mark.note.has_value());
                          }),
                  marked(text.lines(pdf->selected), scale, Color::hex(0x3B82F6, 0.3))});
  };
  const View paper =
      ZStack(TopLeading, {picture, If(isAwaited, said("Loading…")),
                          If(pages.isTooCostly(page), said("This page can't be shown.")), If(isHere, marks)})
          .animate(patience(isAwaited), isAwaited)
          .frame(w, h)
          .border(Black.opacity(0.25), 1, {}, 1)
          .onAppear([pdf = pdf] { pdf->isInSight = true; })
          .onPointer([pdf = pdf, scale = scale](const PointerEvent& event) {
            // Back to page points: 150 on the screen at a scale of 1.5 is 100 on the page.
            return pdf->pointed(event, {event.at.x / scale, event.at.y / scale});
          });
  return cursor(paper, [pdf = pdf, scale = scale](Point at) { return pdf->cursorAt({at.x / scale, at.y / scale}); });
}

// Shows a sign of loading until the pages are open, and the page in a scrolling area after that.
// The `Pdf` lives in the state, so it outlasts a new body.
struct PdfPageView {
  std::shared_ptr<ReaderModel> model;
  OpenPdf open;
  State<std::shared_ptr<Pdf>> pdf{};
  View body() const;
};

View PdfPageView::body() const {
  const std::shared_ptr<Pdf> now = pdf;
  const std::shared_ptr<PdfPages> pages = now ? *now->pages : nullptr;
  if (!pages)
    return ZStack({now ? loadingSign(model->settings->theme) : View()})
        .fill()
        .animate(patience(true), bool(now))
        .onAppear([model = model, open = open, pdf = pdf.bind()] {
          const auto opened = std::make_shared<Pdf>(model);
          // Stored before it opens the file: the answer holds it only weakly and would find
          // nothing if the state didn't own it.
          pdf.set(opened);
          opened->open(open);
        });

  const View menu = If(now->selected != TextSpan(), [&] {
    const View items = SelectionMenu(model, [model = model, now] { model->copy(now->selectedText()); });
    return *touchMode ? items.onDisappear([now] { now->selected = TextSpan(); }) : items;  // the next word is another
  });
  const double zoom = model->zoom->factor;
  // The model remembers how far the page is scrolled, which `firstInSight` and `scrollsPdf` read.
  // `show` and `choose` name in `arriving` what is to come into sight.
  const ScrollOptions scrolling{.moved = [model = model](const ScrollPlace& place) { model->scrolled = place; },
                                .to = now->arriving.bind(),
                                .toward = now->arrivesAt};
  return Geometry([=, model = model](Size area) -> View {
           constexpr double margin = 8;
           const Size points = pages->size(now->page);
           // A comic or web page in one long strip would stay too small to read: enlarged, only a part is to fit.
           const double longest = (zoom > 1 ? 2 : HUGE_VAL) * std::min(points.w, points.h);
           // The tighter side decides. In an area of 616 by 816, a strip of 600 by 6000 at zoom 2
           // counts as 1200 long: the lesser of 600/600 and 800/1200, doubled, is 1.33. Measured
           // by its full length it would be 0.27.
           const double scale = zoom * std::min((area.w - 2 * margin) / std::min(points.w, longest),
                                                (area.h - 2 * margin) / std::min(points.h, longest));
           // The area is no larger than its margins, so there is nothing to draw in.
           if (scale <= 0) return {};
           const Rect& chosen = now->chosen;
           const Size bar = SelectionBar::room;
           // An unseen box around the sentence, with room for the bar above and below, is what
           // gets scrolled into sight. It is at least as wide as the bar and centred on the
           // sentence: 40 wide at 100, with a bar of 200 and a scale of 1, it begins at 20.
           const double wide = std::max(chosen.w * scale, bar.w);
           const View sentence = Filled(rectangle(), Clear)
                                     .frame(wide, chosen.h * scale + 2 * bar.h)
                                     .id(Pdf::passage)
                                     .padding(Leading, (chosen.x + chosen.w / 2) * scale - wide / 2)
                                     .padding(Top, chosen.y * scale - bar.h);
           const View paper =
               View(Paper{now, scale}).overlay(sentence, TopLeading, false).overlay(SelectionBar{model, scale});
           const auto side = [&](double shown, double length) {
             // Enlarged, the content is the page with its margins, but at least the area: 800
             // points at 1.5 make 1216. Otherwise it is just the area, and there is nothing to
             // scroll.
             return zoom > 1 ? std::max(shown, std::round(length * scale) + 2 * margin) : shown;
           };
           return Scroll(Axis::both,
                         ZStack({paper}).frame(side(area.w, points.w), side(area.h, points.h)).id(Pdf::sheet),
                         scrolling)
               .onPointer([now, w = area.w](const PointerEvent& event) { return now->thumbed(event, w); });
         })
      .onWheel([=](double dx, double dy) { return now->rolledPast(dx, dy); })
      .shortcut("Ctrl+Shift+H", [model = model] { model->highlightSelection({}, false); })  // as in an EPUB
      .shortcut("Ctrl+Shift+N", [model = model] { model->highlightSelection({}, true); })
      .contextMenu(menu)
      .onKey([model = model, now](const KeyPress& key) {
        // Swallows a held key until the page is drawn; a single press goes through even then.
        if (key.repeated && now->isAwaited()) return true;  // who leafs through the book sees each page
        if (now->selected.peek() == TextSpan()) return false;
        if (key.key == "Escape") return now->selected = TextSpan(), true;  // the next one closes the book
        if (key.key != "C" || key.modifiers != Ctrl) return false;
        model->copy(now->selectedText());
        return true;
      })
      .onChange(model->marksVersion.get(), [now] { now->paint(); });
}

}  // namespace

// Whether an enlarged page still has somewhere to go for this key. At its top PageUp gives false,
// and at its bottom PageDown and Space do; less than 1 left counts as the end. With Shift only the
// sideways arrows scroll.
bool scrollsPdf(const ReaderModel& model, const KeyPress& key) {
  if (model.zoom.peek() == PdfZoom()) return false;
  if (key.modifiers & Shift) return key.key == "Left" || key.key == "Right";
  if (key.key == "PageUp") return model.scrolled.offset >= 1;
  return (key.key == "PageDown" || key.key == "Space") && model.scrolled.left() >= 1;
}

View PdfView(std::shared_ptr<ReaderModel> model, const OpenPdf& open) { return PdfPageView{std::move(model), open}; }

}  // namespace app
