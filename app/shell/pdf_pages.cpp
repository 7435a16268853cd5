#include "app/shell/pdf_pages.h"

#include <QGuiApplication>
#include <QPainter>
#include <QPdfDocument>
#include <QTimer>
#include <QTransform>
#include <algorithm>
#include <cmath>

#include "view/qt/bitmap.h"

namespace shell {
namespace {

using app::TextSpan;

constexpr int most_pixels = 8192;          // on a side
constexpr double most_pixels_ahead = 8e6;  // larger neighbours would hold up the scrolling of an enlarged page

// The library ends a line with two characters, and has one of its own for the hyphen that divides a word.
QString plain(QString text) {
  return text.replace("\r\n", " ").replace('\r', ' ').replace(QChar(0xFFFE), '-').replace(QChar(2), '-');
}

// The place in the library's text for one in the plain text.
int raw_offset(const QString& raw, std::uint32_t offset) {
  int at = 0;
  for (; offset > 0 && at < raw.size(); --offset) at += QStringView(raw).mid(at).startsWith(u"\r\n") ? 2 : 1;
  return at;
}

view::Rect rect_of(const QRectF& box) { return {box.x(), box.y(), box.width(), box.height()}; }

class Pages final : public app::PdfPages {
 public:
  explicit Pages(const std::filesystem::path& path) {
    document_.load(QString::fromStdString(path.string()));
    QObject::connect(&ahead_, &QTimer::timeout, [this] { draw_ahead(); });
    QObject::connect(&reading_, &QTimer::timeout, [this] { read_on(); });
  }
  bool is_open() const { return document_.status() == QPdfDocument::Status::Ready && document_.pageCount() > 0; }

  std::uint32_t count() const override { return std::uint32_t(document_.pageCount()); }
  view::Size size(std::uint32_t page) const override {
    const QSizeF size = document_.pagePointSize(int(page));
    return {std::max(size.width(), 1.0), std::max(size.height(), 1.0)};
  }

  // The library measures boxes upwards from the corner of the uncropped sheet, as if the page was not turned, and takes
  // them from the height that the page is shown with.
  void setMatrix(std::uint32_t page, const model::PageMatrix& m) override {
    shown_by_[page] = QTransform(1, 0, 0, -1, 0, size(page).h) * QTransform(m.a, m.b, m.c, m.d, m.e, m.f);
  }

  view::Picture image(std::uint32_t page, double scale) override {
    shown_ = page;
    scale_ = scale;
    std::erase_if(drawn_,
                  [&](const Drawn& old) { return old.scale != scale || old.page + 1 < page || old.page > page + 1; });
    const view::Size points = size(page);
    ahead_.stop();
    if (points.w * points.h * scale * scale <= most_pixels_ahead) ahead_.start(0);
    return draw(page);
  }

  std::string text(std::uint32_t page) override { return plain(all(page).text()).toStdString(); }

  // The library gives a box for almost every letter.
  std::vector<view::Rect> boxes(std::uint32_t page, TextSpan span) override {
    std::vector<view::Rect> lines;
    if (span.start >= span.end) return lines;
    for (const QPolygonF& bounds : selection(page, span).bounds()) {
      const view::Rect box = rect_of(shown_by(page).mapRect(bounds.boundingRect()));
      if (box.empty()) continue;
      if (!lines.empty() && continues(lines.back(), box)) {
        view::Rect& line = lines.back();
        const double right = std::max(line.right(), box.right()), bottom = std::max(line.bottom(), box.bottom());
        line.x = std::min(line.x, box.x), line.y = std::min(line.y, box.y);
        line.w = right - line.x, line.h = bottom - line.y;
      } else {
        lines.push_back(box);
      }
    }
    return lines;
  }

  TextSpan between(std::uint32_t page, view::Point from, view::Point to) override {
    const auto a = nearest(page, from), b = nearest(page, to);
    if (!a || !b) return {};
    const QPdfSelection found = document_.getSelection(int(page), *a, *b);
    if (!found.isValid()) return {};
    const int start = found.startIndex(), end = end_between(page, start, found.endIndex(), *a, *b);
    return start < end ? TextSpan{offset(page, start), offset(page, end)} : TextSpan();
  }

  void texts(std::function<void(std::vector<std::string>)> answer) override {
    answer_ = std::move(answer);
    texts_.clear();
    reading_.start(0);
  }

 private:
  struct Drawn {
    std::uint32_t page;
    double scale;
    view::Picture picture;
  };

  QTransform shown_by(std::uint32_t page) const {
    const auto known = shown_by_.find(page);
    return known == shown_by_.end() ? QTransform() : known->second;
  }

  view::Picture draw(std::uint32_t page) {
    for (const Drawn& old : drawn_)
      if (old.page == page) return old.picture;
    const view::Size points = size(page);
    const double sharp = scale_ * qGuiApp->devicePixelRatio();
    const auto pixels = [&](double length) {
      return int(std::clamp(std::round(length * sharp), 1.0, 1.0 * most_pixels));
    };
    const QSize size(pixels(points.w), pixels(points.h));
    QImage paper(size, QImage::Format_RGB32);
    if (paper.isNull()) return {};
    paper.fill(Qt::white);
    QPdfDocumentRenderOptions options;  // with the marks and stamps of other programs
    options.setRenderFlags(QPdfDocumentRenderOptions::RenderFlag::Annotations);
    QPainter(&paper).drawImage(0, 0, document_.render(int(page), size, options));
    return drawn_.emplace_back(page, scale_, view::pictureOf(std::move(paper))).picture;
  }

  // The neighbours of the page that is shown, one a step.
  void draw_ahead() {
    for (const std::uint32_t page : {shown_ + 1, shown_ - 1}) {
      if (page >= count() || std::ranges::count(drawn_, page, &Drawn::page)) continue;
      draw(page);
      return;
    }
    ahead_.stop();
  }

  // One page a step: the window goes on answering.
  void read_on() {
    if (texts_.size() < count()) {
      texts_.push_back(plain(document_.getAllText(int(texts_.size())).text()).toStdString());
      return;
    }
    reading_.stop();
    std::exchange(answer_, {})(std::exchange(texts_, {}));
  }

  const QPdfSelection& all(std::uint32_t page) {
    if (!text_ || text_page_ != page) {
      text_ = document_.getAllText(int(page));
      text_page_ = page;
    }
    return *text_;
  }

  // The library counts the characters of a page, among them some that its text leaves out or writes as two units.
  std::uint32_t offset(std::uint32_t page, int character) {
    if (character <= 0) return 0;
    return std::uint32_t(plain(document_.getSelectionAtIndex(int(page), 0, character).text()).size());
  }
  int character(std::uint32_t page, std::uint32_t offset) {
    int low = 0, high = all(page).endIndex();
    while (low < high) {
      const int middle = low + (high - low) / 2;
      if (this->offset(page, middle) < offset)
        low = middle + 1;
      else
        high = middle;
    }
    return low;
  }
  QPdfSelection selection(std::uint32_t page, TextSpan span) {
    const QString raw = all(page).text();
    const int from = raw_offset(raw, span.start), length = raw_offset(raw, span.end) - from;
    QPdfSelection found = document_.getSelectionAtIndex(int(page), from, length);
    if (found.text() == raw.mid(from, length)) return found;
    const int start = character(page, span.start);
    return document_.getSelectionAtIndex(int(page), start, character(page, span.end) - start);
  }

  static bool continues(const view::Rect& line, const view::Rect& box) {
    const double shared = std::min(line.bottom(), box.bottom()) - std::max(line.y, box.y);
    const double height = std::max(line.h, box.h);
    return shared > std::min(line.h, box.h) / 2 && box.x > line.x - height && box.x - line.right() < 2 * height;
  }

  // The library's place for the letter that is nearest to a point on the page.
  std::optional<QPointF> nearest(std::uint32_t page, view::Point point) {
    std::optional<QPointF> place;
    double least = 0;
    for (const QPolygonF& bounds : all(page).bounds()) {
      const QRectF box = shown_by(page).mapRect(bounds.boundingRect());
      if (box.isEmpty()) continue;
      const bool is_wide = box.width() > box.height();
      const double x = is_wide ? 0.2 : box.width() / 4, y = is_wide ? box.height() / 4 : 0.2;
      const QPointF inside(std::clamp(point.x, box.left() + x, box.right() - x),
                           std::clamp(point.y, box.top() + y, box.bottom() - y));
      const double distance = std::hypot(inside.x() - point.x, 8 * (inside.y() - point.y));  // rather along the line
      if (place && distance >= least) continue;
      least = distance;
      place = shown_by(page).inverted().map(inside);
    }
    return place;
  }

  // A letter belongs to a selection when the mouse is past its middle. The library looks only to the right, also where
  // lines run another way.
  int end_between(std::uint32_t page, int start, int end, QPointF a, QPointF b) {
    const auto box = [&](int letter) {
      return letter < 0 ? QRectF() : document_.getSelectionAtIndex(int(page), letter, 1).boundingRectangle();
    };
    const auto away = [](const QRectF& from, QPointF point) {
      if (from.isEmpty()) return 1e9;
      return std::hypot(point.x() - std::clamp(point.x(), from.left(), from.right()),
                        point.y() - std::clamp(point.y(), from.top(), from.bottom()));
    };
    const QRectF first = box(start);
    const QPointF last = away(first, a) > away(first, b) ? a : b;
    const QRectF before = box(end - 1), behind = box(end);
    const bool is_behind = away(behind, last) < away(before, last);
    const int letter = is_behind ? end : end - 1;
    const QRectF here = is_behind ? behind : before;
    QPointF way(1, 0);
    for (const int beside : {letter - 1, letter + 1}) {  // the nearer one: the other may stand on another line
      const QRectF there = box(beside);
      if (there.isEmpty() || away(there, here.center()) > 2 * std::max(here.width(), here.height())) continue;
      way = beside < letter ? here.center() - there.center() : there.center() - here.center();
      break;
    }
    const bool is_past = QPointF::dotProduct(last - here.center(), way) > 0;
    return letter + is_past;
  }

  QPdfDocument document_;
  std::map<std::uint32_t, QTransform> shown_by_;  // from the library's places to those on the page
  std::vector<Drawn> drawn_;
  std::uint32_t shown_ = 0;
  double scale_ = 1;
  std::optional<QPdfSelection> text_;  // of the page asked for last
  std::uint32_t text_page_ = 0;
  std::vector<std::string> texts_;
  std::function<void(std::vector<std::string>)> answer_;
  QTimer ahead_, reading_;
};

}  // namespace

std::shared_ptr<app::PdfPages> openPdf(const std::filesystem::path& path) {
  auto pages = std::make_shared<Pages>(path);
  return pages->is_open() ? pages : nullptr;
}

}  // namespace shell
