/*
 * Turns shapes into painter paths at a given place, and icon drawings into paths on a square field
 * that is scaled later. For an icon, the text of its SVG path goes through a small reader that
 * keeps a position in the text and a current point; each step takes one command with its numbers
 * and adds to the path. A slash or a badge is then cut out of the result and drawn into the gap.
 * The finished path is kept by symbol, so later calls for the same symbol read no text.
 */
#include "view/qt/outline.h"

#include <cmath>
#include <numbers>
#include <unordered_map>

#include "view/icons.h"

namespace view {

static QPainterPath roundedPath(const QRectF& r, double radius, unsigned sides) {
  QPainterPath path;
  // More than half the shorter side would make the corners overlap: 30 on a place of 100 x 40
  // becomes 20.
  radius = std::min({radius, r.width() / 2, r.height() / 2});
  if (radius <= 0) {
    path.addRect(r);
    return path;
  }
  if ((sides & AllSides) == AllSides) {
    path.addRoundedRect(r, radius, radius);
    return path;
  }
  // A corner is round when one of its sides is named; opposite sides alone would mean all.
  const auto round = [&](unsigned x, unsigned y) {
    // With Top alone both top corners are round; with Top and Trailing only the one where they
    // meet. Without Top or Bottom the horizontal side decides alone.
    return sides & (Top | Bottom) ? (sides & y) && (!(sides & Horizontal) || sides & x) : bool(sides & x);
  };
  const double d = 2 * radius;
  // Qt counts angles anticlockwise from three o'clock, so -90 goes clockwise. arcTo() first draws
  // a line to where the arc begins, which gives the straight edges.
  const auto corner = [&](bool on, QPointF at, double x, double y, double from) {
    if (on)
      path.arcTo(QRectF(x, y, d, d), from, -90);
    else
      path.lineTo(at);
  };
  // Starting in the middle of the top edge leaves the first corner whole; closing the path draws
  // the other half of the edge.
  path.moveTo(r.left() + r.width() / 2, r.top());
  corner(round(Trailing, Top), r.topRight(), r.right() - d, r.top(), 90);
  corner(round(Trailing, Bottom), r.bottomRight(), r.right() - d, r.bottom() - d, 0);
  corner(round(Leading, Bottom), r.bottomLeft(), r.left(), r.bottom() - d, 270);
  corner(round(Leading, Top), r.topLeft(), r.left(), r.top(), 180);
  path.closeSubpath();
  return path;
}

QPainterPath outline(const Shape& shape, const QRectF& r, double scale) {
  QPainterPath path;
  const double side = std::min(r.width(), r.height());
  const QRectF square(r.center().x() - side / 2, r.center().y() - side / 2, side, side);
  switch (shape.kind) {
    case Shape::rectangle: path.addRect(r); break;
    case Shape::rounded: return roundedPath(r, shape.radius * scale, shape.corners);
    case Shape::capsule: return roundedPath(r, side / 2, AllSides);
    case Shape::circle: path.addEllipse(square); break;
    case Shape::arc:
      // Shares of a turn, clockwise from the top: from 0 to 0.25 starts at Qt's 90 degrees and
      // sweeps -90, to three o'clock. Without arcMoveTo() a line from the path's start would be
      // added.
      path.arcMoveTo(square, 90 - shape.from * 360);
      path.arcTo(square, 90 - shape.from * 360, (shape.from - shape.to) * 360);
      break;
    case Shape::path: {
      // Steps count from the top left corner of the place and follow the scale, not the size of
      // the place.
      const auto at = [&](Point p) { return QPointF(r.left() + p.x * scale, r.top() + p.y * scale); };
      if (shape.steps)
        for (const PathStep& step : *shape.steps) switch (step.kind) {
            case PathStep::move: path.moveTo(at(step.a)); break;
            case PathStep::line: path.lineTo(at(step.a)); break;
            case PathStep::curve: path.cubicTo(at(step.a), at(step.b), at(step.c)); break;
            case PathStep::close: path.closeSubpath(); break;
          }
      break;
    }
  }
  return path;
}

// --- Icons: the `d` of an SVG path

class Drawing {
 public:
  explicit Drawing(std::string_view d) : d_(d) {}
  // Numbers that follow without a new letter repeat the last command. Reading ends at the first
  // command that fails, and the path is returned as far as it got.
  QPainterPath read() {
    char command = 0;
    for (skip(); at_ < d_.size(); skip()) {
      if (std::isalpha(uint8_t(d_[at_]))) command = d_[at_++];
      if (!step(command)) break;
      // Further pairs after a move are lines: "M0 0 5 5" draws a line to 5, 5.
      if (command == 'M') command = 'L';
      if (command == 'm') command = 'l';
    }
    return path_;
  }

 private:
  void skip() {
    while (at_ < d_.size() && (d_[at_] == ' ' || d_[at_] == ',' || d_[at_] == '\n')) ++at_;
  }
  double number() {
    skip();
    const size_t from = at_;
    bool dot = false;
    for (; at_ < d_.size(); ++at_) {
      const char c = d_[at_];
      const bool sign = (c == '-' || c == '+') && (at_ == from || d_[at_ - 1] == 'e');
      // Numbers may stand without a gap: a second dot or a sign in the middle starts the next one,
      // so "1.5.5-2" reads as 1.5, 0.5 and -2.
      if (c == '.' ? std::exchange(dot, true) : !std::isdigit(uint8_t(c)) && c != 'e' && !sign) break;
    }
    failed_ |= at_ == from;
    return QByteArray::fromRawData(d_.data() + from, qsizetype(at_ - from)).toDouble();
  }
  double flag() {  // may stand without a space after it
    // Takes a single digit, where number() would read too far: in "0110" the flags are 0 and 1,
    // and 10 is left as the next number.
    skip();
    return at_ < d_.size() ? d_[at_++] - '0' : 0;
  }
  QPointF point(bool relative) {
    // Two declarations, not two arguments of a call, whose order would be open: x must be read
    // first.
    const double x = number(), y = number();
    return relative ? now_ + QPointF(x, y) : QPointF(x, y);
  }
  bool step(char command) {
    const bool relative = std::islower(uint8_t(command));
    const QPointF before = now_;
    switch (std::toupper(uint8_t(command))) {
      case 'M': path_.moveTo(now_ = point(relative)); break;
      case 'L': path_.lineTo(now_ = point(relative)); break;
      case 'H':
        now_.setX(number() + (relative ? now_.x() : 0));
        path_.lineTo(now_);
        break;
      case 'V':
        now_.setY(number() + (relative ? now_.y() : 0));
        path_.lineTo(now_);
        break;
      case 'C':
      case 'S': {
        const bool smooth = std::toupper(uint8_t(command)) == 'S';
        // A smooth curve mirrors the last handle at the current point: with the point at 10 and
        // the handle at 7 the new one is at 13. After anything but C or S it starts at the point
        // itself.
        const QPointF a = !smooth ? point(relative) : curved_ ? now_ * 2 - handle_ : now_;
        // now_ stays unchanged until the curve is added, since relative handles and the end all
        // count from its start.
        const QPointF b = point(relative), end = point(relative);
        path_.cubicTo(a, b, end);
        handle_ = b, now_ = end;
        curved_ = true;
        return !failed_;
      }
      case 'Q': {
        const QPointF a = point(relative), end = point(relative);
        path_.quadTo(a, end);
        now_ = end;
        break;
      }
      case 'A': {
        const double rx = number(), ry = number(), turn = number();
        const bool large = flag() != 0, sweep = flag() != 0;
        now_ = point(relative);
        arc(before, rx, ry, turn, large, sweep, now_);
        break;
      }
      case 'Z':
        path_.closeSubpath();
        // The current point goes back to where the subpath began, so that a relative command after
        // it counts from there.
        now_ = path_.currentPosition();
        break;
      default: return false;
    }
    curved_ = false;
    return !failed_;
  }

  // From two ends to the middle and angles, as the SVG standard works it out (appendix B.2.4).
  void arc(QPointF from, double rx, double ry, double turn, bool large, bool sweep, QPointF to) {
    rx = std::abs(rx), ry = std::abs(ry);
    if (from == to) return;
    if (rx == 0 || ry == 0) return path_.lineTo(to);
    const double phi = turn * std::numbers::pi / 180, c = std::cos(phi), s = std::sin(phi);
    const QPointF half = (from - to) / 2;
    // Half the way between the ends, seen along the axes of the turned ellipse.
    const double x = c * half.x() + s * half.y(), y = c * half.y() - s * half.x();
    const double excess = x * x / (rx * rx) + y * y / (ry * ry);
    // Radii too short to reach both ends grow until they just do: radius 1 for ends 4 apart gives
    // an excess of 4, and so radius 2.
    if (excess > 1) rx *= std::sqrt(excess), ry *= std::sqrt(excess);
    const double below = rx * rx * y * y + ry * ry * x * x;
    // Rounding can bring the difference just below zero when the radii only just reach. The sign
    // picks one of the two possible middles.
    const double root = std::sqrt(std::max(0.0, rx * rx * ry * ry / below - 1)) * (large == sweep ? -1 : 1);
    const double cx = root * rx * y / ry, cy = -root * ry * x / rx;
    const QPointF middle(c * cx - s * cy + (from.x() + to.x()) / 2, s * cx + c * cy + (from.y() + to.y()) / 2);
    const double start = std::atan2((y - cy) / ry, (x - cx) / rx);
    double sweep_angle = std::atan2((-y - cy) / ry, (-x - cx) / rx) - start;
    // atan2 differences may point the other way round; a whole turn more or less gives the asked
    // direction.
    if (sweep && sweep_angle < 0) sweep_angle += 2 * std::numbers::pi;
    if (!sweep && sweep_angle > 0) sweep_angle -= 2 * std::numbers::pi;
    // One curve for each quarter turn at most. The small deduction keeps an exact quarter from
    // becoming two parts through rounding.
    const int parts = std::max(1, int(std::ceil(std::abs(sweep_angle) / (std::numbers::pi / 2) - 1e-9)));
    const double step = sweep_angle / parts, k = 4.0 / 3 * std::tan(step / 4);
    const auto at = [&](double px, double py) {
      return QPointF(middle.x() + c * rx * px - s * ry * py, middle.y() + s * rx * px + c * ry * py);
    };
    for (int i = 0; i < parts; ++i) {
      const double a = start + step * i, b = a + step;
      // The handles lie along the tangents, at a length of k. The last part ends at the given
      // point itself, so that rounding leaves no gap before the next command.
      path_.cubicTo(at(std::cos(a) - k * std::sin(a), std::sin(a) + k * std::cos(a)),
                    at(std::cos(b) + k * std::sin(b), std::sin(b) - k * std::cos(b)),
                    i + 1 == parts ? to : at(std::cos(b), std::sin(b)));
    }
  }

  std::string_view d_;
  size_t at_ = 0;
  QPainterPath path_;
  QPointF now_, handle_;
  bool curved_ = false, failed_ = false;
};

static QPainterPath stroked(const QPainterPath& line, double width) {
  QPainterPathStroker stroker;
  stroker.setWidth(width);
  stroker.setCapStyle(Qt::RoundCap);
  stroker.setJoinStyle(Qt::RoundJoin);
  return stroker.createStroke(line).simplified();
}

const QPainterPath& iconPath(const std::string& symbol) {
  // Nothing is ever removed, and the map does not move its values when it grows, so returned
  // references stay valid.
  static std::unordered_map<std::string, QPainterPath> known;
  if (const auto at = known.find(symbol); at != known.end()) return at->second;
  const IconDrawing drawing = iconDrawing(symbol);
  QPainterPath path = Drawing(drawing.path).read();
  // Overlapping parts stay filled; a hole must run the other way round.
  path.setFillRule(Qt::WindingFill);
  if (drawing.path.empty()) {  // a neutral mark
    QPainterPath mark;
    mark.addRoundedRect(56, 56, 144, 144, 24, 24);
    path = stroked(mark, 16);
  }
  if (drawing.crossed) {
    QPainterPath line;
    line.moveTo(48, 40), line.lineTo(208, 216);
    // The wider cut comes first and leaves a gap of 16 on both sides of the line: (48 - 16) / 2.
    path = path.subtracted(stroked(line, 48)).united(stroked(line, 16));
  }
  if (drawing.badge) {
    QPainterPath room, mark;
    // The room is cleared after the slash is drawn, so that a badge also stands free of the slash.
    room.addEllipse(QPointF(200, 200), 52, 52);
    if (drawing.badge == 'v') {
      mark.moveTo(176, 202), mark.lineTo(194, 220), mark.lineTo(226, 184);
    } else if (drawing.badge == '!') {
      mark.moveTo(200, 168), mark.lineTo(200, 206);
      // So short a line with round ends comes out as a dot.
      mark.moveTo(200, 231), mark.lineTo(200, 232);
    } else {
      mark.moveTo(168, 200), mark.lineTo(232, 200);
      mark.moveTo(200, 168), mark.lineTo(200, 232);
    }
    path = path.subtracted(room).united(stroked(mark, 18));
  }
  return known.emplace(symbol, std::move(path)).first->second;
}

}  // namespace view
