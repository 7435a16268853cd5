#include <algorithm>
#include <cmath>

#include "app/ui/reader/window.h"
#include "core/base/text.h"

namespace app {
namespace {

// Calls `f` with each character and its place in UTF-16 units, until it answers false.
template <class F>
void eachCharacter(const std::string& text, const F& f) {
  TextSpan place;
  for (std::size_t at = 0; at < text.size(); place.start = place.end) {
    const std::size_t start = at;
    const char32_t character = core::next_character(text, at);
    place.end = place.start + (character > 0xFFFF ? 2 : 1);
    if (!f(character, place, std::string_view(text).substr(start, at - start))) return;
  }
}

std::string textOf(const std::string& text, TextSpan span) {
  std::string part;
  eachCharacter(text, [&](char32_t, TextSpan place, std::string_view bytes) {
    if (place.start >= span.start && place.start < span.end) part += bytes;
    return place.end < span.end;
  });
  return part;
}

TextSpan wordAt(const std::string& text, std::uint32_t wanted) {
  TextSpan word;
  eachCharacter(text, [&](char32_t character, TextSpan place, std::string_view) {
    if (core::is_word_character(character)) {
      word.end = place.end;
      return true;
    }
    if (word.end > wanted) return false;
    word = {place.end, place.end};
    return true;
  });
  return word.start <= wanted && wanted < word.end ? word : TextSpan{};
}

// Shows one page of a PDF at a time: follows the model's navigation, paints its marks, and tells it where the reader
// is. Places are in the page's own points.
class Pdf : public std::enable_shared_from_this<Pdf> {
 public:
  struct Painted {
    model::ReaderMark mark;
    std::vector<Rect> lines;
    bool operator==(const Painted&) const = default;
  };
  Prop<std::uint32_t> page{0};
  Prop<std::vector<Painted>> marks{};
  Prop<TextSpan> selected{};
  static constexpr const char* sheet = "sheet";  // the id of all that scrolls
  Prop<std::string> arriving{};                  // that id, until the page that was turned to is in sight
  Prop<Align> arrives_at{Top};
  const std::shared_ptr<PdfPages> pages;

  Pdf(std::shared_ptr<ReaderModel> model, std::shared_ptr<PdfPages> pages)
      : pages(std::move(pages)), model_(std::move(model)), book_(model_->book.peek()) {
    model_->selectionAction = [this](const std::optional<std::string>& colour, bool with_note) {
      highlight(colour, with_note);
    };
    // Not by the view, which would see only the last of several in one turn.
    model_->navigation.react([this] { follow(); });
  }
  ~Pdf() {
    model_->navigation.react({});
    model_->selectionAction = {};
  }
  Pdf(const Pdf&) = delete;
  Pdf& operator=(const Pdf&) = delete;

  void start() {
    model_->pdfLoaded(pages->count());  // which says where to go
    follow();
    pages->texts([this](std::vector<std::string> texts) { model_->pdfTextsLoaded(std::move(texts)); });
  }

  void paint() {
    if (text_.empty()) return void(marks = std::vector<Painted>());
    model_->marks(page.peek(), text_,
                  [painting = ++painting_, here = weak_from_this()](const std::vector<model::ReaderMark>& found) {
                    const auto self = here.lock();
                    if (!self || painting != self->painting_) return;
                    std::vector<Painted> painted;
                    for (const model::ReaderMark& mark : found)
                      painted.push_back({mark, self->pages->boxes(self->page.peek(), {mark.start, mark.end})});
                    self->marks = std::move(painted);
                  });
  }

  bool pointed(const PointerEvent& event, Point at) {
    if (event.button != 1) return false;
    if (event.kind == PointerEvent::press) {
      pressed_.reset();
      selected = TextSpan();
      if (event.clicks > 1) return selectWord(at), true;
      if (const auto* mark = markAt(at)) return model_->editHighlight(mark->mark.highlight_id), true;
      pressed_ = at;
      return true;
    }
    if (!pressed_) return false;
    if (event.kind == PointerEvent::move) {
      const double least = 3;  // a click moves a little, too
      if (selected.peek() != TextSpan() || std::abs(at.x - pressed_->x) + std::abs(at.y - pressed_->y) > least)
        selected = pages->between(page.peek(), *pressed_, at);
    } else if (event.kind == PointerEvent::release) {
      pressed_.reset();
      if (selected.peek() == TextSpan()) openLink(at);
    }
    return true;
  }

  // The wheel, where the page goes no further. Who scrolls back reads on at the foot of the page before.
  bool rolledPast(double dx, double dy) {
    if (model_->zoom.peek() == PdfZoom()) return false;
    if (std::abs(dx) > std::abs(dy)) return true;
    const std::uint32_t before = page.peek();
    model_->rolled(dy / 3);  // a notch too many at the end of the page does not turn it
    if (page.peek() < before) arrives_at = Bottom;
    return true;
  }

  std::string selectedText() const { return textOf(text_, selected.peek()); }
  const std::string& text() const { return text_; }  // of the page

 private:
  void follow() {
    const std::optional<ReaderNavigation> asked = model_->navigation.peek();
    if (!asked || asked->serial == serial_) return;
    serial_ = asked->serial;
    const std::uint32_t last = pages->count() - 1, now = page.peek();
    switch (asked->kind) {
      case ReaderNavigation::next: return now < last ? show(now + 1) : void();
      case ReaderNavigation::previous: return now > 0 ? show(now - 1) : void();
      case ReaderNavigation::go: return show(std::min(asked->to.page.value_or(0), last));
    }
  }

  void show(std::uint32_t shown) {
    page = shown;
    arriving = sheet;
    arrives_at = Top;
    text_ = pages->text(shown);
    selected = TextSpan();
    ++painting_;  // marks of the page before may still be on their way
    marks = std::vector<Painted>();
    links_.clear();
    page_job_.cancel();
    page_job_.run(book_->pdfPage(shown), [=, this](core::Result<model::PdfPage> found) {
      if (shown != page.peek()) return;
      if (found && found->matrix) pages->setMatrix(shown, *found->matrix);
      if (found) links_ = std::move(found->links);
      paint();
    });

    model::PagePosition now{.page = shown, .pages = pages->count(), .at_end = shown + 1 == pages->count()};
    const std::size_t quoted = 120;
    if (!text_.empty()) now.quote = model::TextQuote{.highlight = std::string(core::cut(text_, quoted))};
    model_->reported(now);
  }

  const Painted* markAt(Point at) const {
    const double near = 2;
    for (const Painted& painted : marks.peek())
      for (const Rect& line : painted.lines)
        if (Rect{line.x - near, line.y - near, line.w + 2 * near, line.h + 2 * near}.contains(at)) return &painted;
    return nullptr;
  }

  void openLink(Point at) {
    for (const model::PageLink& link : links_) {
      if (!Rect{link.x, link.y, link.w, link.h}.contains(at)) continue;
      if (link.page) return model_->go({.page = link.page, .pages = pages->count()});
      return model_->requestExternalLink(link.address);
    }
  }

  void selectWord(Point at) {
    const double beside = 4;
    const TextSpan near = pages->between(page.peek(), {at.x - beside, at.y}, {at.x + beside, at.y});
    if (near == TextSpan()) return;
    const TextSpan word = wordAt(text_, near.start);
    selected = word == TextSpan() ? wordAt(text_, near.end - 1) : word;
  }

  void highlight(const std::optional<std::string>& colour, bool with_note) {
    const TextSpan span = selected.peek();
    if (span.start >= span.end) return;
    model::ReaderSelection selection{.segment = page.peek(),
                                     .segment_text = text_,
                                     .start = span.start,
                                     .end = span.end,
                                     .text = selectedText(),
                                     .pages = pages->count()};
    selected = TextSpan();
    model_->highlight(std::move(selection), colour, with_note);
  }

  const std::shared_ptr<ReaderModel> model_;
  const std::shared_ptr<interface::ReaderBook> book_;
  int serial_ = 0;  // of the last navigation followed
  std::string text_;
  std::vector<model::PageLink> links_;
  std::optional<Point> pressed_;
  int painting_ = 0;  // the newest wins
  Job page_job_;
};

struct PdfPageView {
  std::shared_ptr<ReaderModel> model;
  OpenPdf open;
  State<std::shared_ptr<Pdf>> pdf{};
  View body() const;
};

View coloured(const std::vector<Rect>& lines, double scale, Color colour) {
  return ForEach(lines, [&](const Rect& line) {
    return Filled(rectangle(), colour)
        .frame(line.w * scale, line.h * scale)
        .offset(line.x * scale, line.y * scale)
        .mouseThrough();
  });
}

View PdfPageView::body() const {
  const std::shared_ptr<Pdf> now = pdf;
  if (!now)
    return ZStack({}).fill().onAppear([model = model, open = open, pdf = pdf.bind()] {
      const auto book = model->book.peek();
      auto pages = book && open ? open(book->path()) : nullptr;
      if (!pages) return model->fail("This PDF can't be shown. It may be damaged, or locked with a password.");
      auto opened = std::make_shared<Pdf>(model, std::move(pages));
      pdf.set(opened);
      opened->start();
    });

  const std::uint32_t page = now->page;
  const TextSpan selected = now->selected;
  const std::vector<Pdf::Painted> marks = now->marks;
  const View menu = If(selected != TextSpan(), [&] {
    return SelectionMenu(model, [model = model, now] { model->copy(now->selectedText()); });
  });
  const double zoom = model->zoom->factor;
  const ScrollOptions scrolling{.moved = [model = model](const ScrollPlace& place) { model->scrolled = place; },
                                .to = now->arriving.bind(),
                                .toward = now->arrives_at};
  const auto zoomed = [model = model](void (PdfZoom::*change)()) {
    return [=] {
      PdfZoom changed = model->zoom.peek();
      (changed.*change)();
      model->zoom = changed;
    };
  };
  return Geometry([=](Size area) -> View {
           constexpr double margin = 8;
           const Size points = now->pages->size(page);
           const double scale = zoom * std::min((area.w - 2 * margin) / points.w, (area.h - 2 * margin) / points.h);
           if (scale <= 0) return {};
           const double w = std::round(points.w * scale), h = std::round(points.h * scale);
           const View paper =
               Image(now->pages->image(page, scale), w, h).label("Page " + std::to_string(page + 1)).value(now->text());
           const View marked =
               ZStack(TopLeading, {paper,
                                   ForEach(marks,
                                           [&](const Pdf::Painted& painted) {
                                             const Color colour = highlightTint(painted.mark.colour, false);
                                             return coloured(painted.lines, scale, colour);
                                           }),
                                   coloured(now->pages->boxes(page, selected), scale, Color::hex(0x3B82F6, 0.3))})
                   .frame(w, h)
                   .border(Black.opacity(0.25), 1, {}, 1)
                   .onPointer([=](const PointerEvent& event) {
                     return now->pointed(event, {event.at.x / scale, event.at.y / scale});
                   });
           const Size whole =
               zoom > 1 ? Size{std::max(area.w, w + 2 * margin), std::max(area.h, h + 2 * margin)} : area;
           return Scroll(Axis::both, ZStack({marked}).frame(whole.w, whole.h).id(Pdf::sheet), scrolling);
         })
      .onWheel([=](double dx, double dy) { return now->rolledPast(dx, dy); })
      .shortcut("Ctrl++", zoomed(&PdfZoom::grow))
      .shortcut("Ctrl+=", zoomed(&PdfZoom::grow))
      .shortcut("Ctrl+-", zoomed(&PdfZoom::shrink))
      .shortcut("Ctrl+0", [model = model] { model->zoom = PdfZoom(); })
      .contextMenu(menu)
      .onKey([model = model, now](const KeyPress& key) {
        if (now->selected.peek() == TextSpan()) return false;
        if (key.key != "C" || key.modifiers != Ctrl) return false;
        model->copy(now->selectedText());
        return true;
      })
      .onChange(model->marksVersion.get(), [now] { now->paint(); });
}

}  // namespace

bool scrollsPdf(const ReaderModel& model, const KeyPress& key) {
  if (model.zoom.peek() == PdfZoom()) return false;
  if (key.modifiers & Shift) return key.key == "Left" || key.key == "Right";
  if (key.key == "PageUp") return model.scrolled.offset >= 1;
  return (key.key == "PageDown" || key.key == "Space") && model.scrolled.left() >= 1;
}

View PdfView(std::shared_ptr<ReaderModel> model, const OpenPdf& open) { return PdfPageView{std::move(model), open}; }

}  // namespace app
