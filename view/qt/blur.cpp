/*
 * Draws the soft shadow around a host, given as a path or as a rectangle with rounded corners. The
 * host is painted as an alpha mask, blurred by running means across and down, then coloured and
 * shifted, with nothing left where the host fully covers it. A path has its whole picture blurred;
 * a rectangle has a small one blurred and stretched into four strips, so a large host needs no
 * large blur. Both keep recent pictures in static lists without a lock, so calls have to come from
 * one thread.
 */
#include "view/qt/blur.h"

#include <QPainter>
#include <QPainterPath>
#include <algorithm>
#include <cmath>
#include <list>

namespace view {

// One pass of a running mean over `n` values that lie `step` bytes apart.
static void mean(const uchar* from, uchar* to, int n, qsizetype step, int half) {
  // The sum is divided by the full width even at the ends, so what lies outside counts as zero: 0
  // 0 255 0 0 with half = 1 becomes 0 85 85 85 0. `from` and `to` must be different memory, since
  // a value is read again when it leaves the sum.
  const int width = 2 * half + 1;
  int sum = 0;
  for (int i = 0; i < std::min(half, n); ++i) sum += from[i * step];
  for (int i = 0; i < n; ++i) {
    if (i + half < n) sum += from[(i + half) * step];
    if (i - half - 1 >= 0) sum -= from[(i - half - 1) * step];
    to[i * step] = uchar(sum / width);
  }
}

void blur(QImage& image, double radius) {
  // A radius of 10 gives half = 5, so three passes reach 15 pixels, the 3/2 of the radius that
  // marginOf() allows for.
  const int half = int(std::lround(radius / 2));  // three passes come close to a bell curve
  if (half <= 0 || image.isNull()) return;
  const int channels = image.depth() / 8, w = image.width(), h = image.height();
  QImage other(image.size(), image.format());
  const auto pass = [&](const QImage& from, QImage& to, bool across) {
    const uchar* source = from.constBits();
    uchar* target = to.bits();
    const qsizetype line = from.bytesPerLine();
    const int lines = across ? h : w;
    for (int i = 0; i < lines; ++i)
      for (int c = 0; c < channels; ++c) {
        const qsizetype start = (across ? i * line : qsizetype(i) * channels) + c;
        mean(source + start, target + start, across ? w : h, across ? channels : line, half);
      }
  };
  for (int i = 0; i < 3; ++i) pass(image, other, true), pass(other, image, false);
}

// The shadow of a host that is drawn `margin` pixels from the corner of a picture of this size.
static QImage shadowOf(const QPainterPath& host, const QSize& size, const SoftShadow& s) {
  QImage hard(size, QImage::Format_Alpha8);
  hard.fill(0);
  {
    QPainter p(&hard);
    p.setRenderHint(QPainter::Antialiasing);
    p.fillPath(host, Qt::black);
  }
  // Shares its pixels with `hard` until blur() writes to it and so gets its own; `hard` stays
  // sharp for the test below.
  QImage soft = hard;
  blur(soft, s.radius);
  QImage image(size, QImage::Format_ARGB32_Premultiplied);
  for (int y = 0; y < image.height(); ++y) {
    auto* out = reinterpret_cast<QRgb*>(image.scanLine(y));
    for (int x = 0; x < image.width(); ++x) {
      const QPoint from(x - s.x, y - s.y);
      const int alpha = soft.rect().contains(from) ? soft.constScanLine(from.y())[from.x()] : 0;
      const bool below = hard.constScanLine(y)[x] == 255;  // nothing shows through a translucent host
      const int shown = below ? 0 : alpha * qAlpha(s.color) / 255;
      out[x] = qPremultiply(qRgba(qRed(s.color), qGreen(s.color), qBlue(s.color), shown));
    }
  }
  return image;
}

static int marginOf(const SoftShadow& s) { return s.radius * 3 / 2 + 2 + std::max(std::abs(s.x), std::abs(s.y)); }

void drawShadow(QPainter& painter, const QPainterPath& host, const SoftShadow& s) {
  struct Kept {
    SoftShadow key;
    QPainterPath host;
    QImage image;
  };
  static std::list<Kept> known;
  const int margin = marginOf(s);
  const QRect all = host.boundingRect().toAlignedRect().adjusted(-margin, -margin, margin, margin);
  // Just the fraction of a pixel is left of its position, so a host moved by whole pixels finds
  // its picture again.
  const QPainterPath own = host.translated(-all.topLeft());
  auto kept = std::find_if(known.begin(), known.end(), [&](const Kept& k) { return k.key == s && k.host == own; });
  if (kept == known.end()) {
    if (known.size() >= 24) known.pop_back();
    known.push_front({s, own, shadowOf(own, all.size(), s)});
  } else {
    // Moved to the front, which is what gets drawn below. The last one is thus the one unused for
    // longest, and is dropped first.
    known.splice(known.begin(), known, kept);
  }
  painter.drawImage(all.topLeft(), known.front().image);
}

// Four strips around a host: above, below, left and right of what it covers.
struct Frame {
  SoftShadow key;
  QSize host;
  std::array<std::pair<QPoint, QImage>, 4> strips;
};

// Blurs a host that is as small as its corners allow, and repeats its middle lines.
static Frame makeFrame(const SoftShadow& s, const QSize& host) {
  const int margin = marginOf(s), end = margin + std::max(s.corner, 1) + margin;  // how far corners are felt
  const auto less = [&](int full) { return std::min(full, 2 * (end - margin) + 1); };
  // With a margin of 21 and a corner of 8, `end` is 50. The host is cut to 59 at most and its tile
  // to 101: fifty lines for either side and one in the middle.
  const QSize small(less(host.width()), less(host.height())), room(2 * margin, 2 * margin);
  QPainterPath body;
  body.addRoundedRect(QRectF(QPointF(margin, margin), small), s.corner, s.corner);
  const QImage tile = shadowOf(body, small + room, s);
  const QSize all = host + room;
  const auto from = [end](int at, int full, int tiled) {
    return full == tiled || at < end ? at : at >= full - end ? at - full + tiled : end;
  };
  Frame frame{s, host, {}};
  // Half the size at most, so that the strips of a small host do not overlap. What lies deeper
  // than `end` is under the host and blank, so no strip covers it.
  const int high = std::min(end, all.height() / 2), wide = std::min(end, all.width() / 2);
  const QRect places[] = {{0, 0, all.width(), high},
                          {0, all.height() - high, all.width(), high},
                          {0, high, wide, all.height() - 2 * high},
                          {all.width() - wide, high, wide, all.height() - 2 * high}};
  for (size_t i = 0; i < 4; ++i) {
    const QRect& r = places[i];
    if (r.isEmpty()) continue;
    QImage strip(r.size(), tile.format());
    for (int y = 0; y < r.height(); ++y) {
      const auto* in = reinterpret_cast<const QRgb*>(tile.constScanLine(from(r.y() + y, all.height(), tile.height())));
      auto* out = reinterpret_cast<QRgb*>(strip.scanLine(y));
      for (int x = 0; x < r.width(); ++x) out[x] = in[from(r.x() + x, all.width(), tile.width())];
    }
    frame.strips[i] = {r.topLeft() - QPoint(margin, margin), std::move(strip)};
  }
  return frame;
}

void drawShadow(QPainter& painter, const QRect& host, const SoftShadow& s) {
  static std::list<Frame> known;
  if (host.isEmpty()) return;
  auto frame =
      std::find_if(known.begin(), known.end(), [&](const Frame& f) { return f.key == s && f.host == host.size(); });
  if (frame == known.end()) {
    if (known.size() >= 64) known.pop_back();
    known.push_front(makeFrame(s, host.size()));
  } else {
    known.splice(known.begin(), known, frame);
  }
  for (const auto& [at, strip] : known.front().strips)
    if (!strip.isNull()) painter.drawImage(host.topLeft() + at, strip);
}

}  // namespace view
