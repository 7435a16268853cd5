/*
 * Draws fills, lines, shadows, texts and icons into an image, on whole pixels where the transform
 * allows it. The state holds a transform, an origin and a clip in pixels. place() turns a
 * rectangle into the place to draw at and also sets the painter's transform, so it comes before
 * the drawing; paths then go through onPixels(). beginLayer() starts a painter on an image of its
 * own, and endLayer() masks and blurs that image and puts it onto the layer below. save() and
 * restore(), like the two layer calls, must come in pairs and nest.
 */
#include "view/qt/painter.h"

#include <QCache>
#include <QGradient>
#include <cmath>
#include <map>

#include "view/qt/bitmap.h"
#include "view/qt/blur.h"
#include "view/qt/outline.h"
#include "view/qt/text.h"

namespace view {

QColor colorOf(Color c) {
  // Resolved at each call, so a change of theme shows at the next drawing. QColor drops the alpha
  // of a QRgb, which is why it is set apart.
  const Rgba now = theme().resolve(c);
  QColor color(QRgb(now.rgb));
  color.setAlphaF(float(std::clamp(now.alpha, 0.0, 1.0)));
  return color;
}

// Parts of pictures at the size they were drawn last, so that a repaint only copies pixels.
static QImage fitted(const QImage& image, const QRect& part, const QSize& size) {
  if (image.size() == size) return image;
  static QCache<std::pair<qint64, qint64>, QImage> kept(16 << 10);  // in KB
  // The cache key names the pixels of the image; the wanted width and height share one number, 32
  // bits each.
  const std::pair<qint64, qint64> key(image.cacheKey(), qint64(size.width()) << 32 | size.height());
  if (!kept.contains(key)) {
    const QImage from = part == image.rect() ? image : image.copy(part);
    auto scaled = std::make_unique<QImage>(from.scaled(size, Qt::IgnoreAspectRatio, Qt::SmoothTransformation));
    // QCache deletes at once what costs more than its limit, and the lookup below would then find
    // nothing. A larger picture therefore counts as exactly the limit and pushes out the others.
    const qsizetype cost = std::min<qsizetype>(scaled->sizeInBytes() >> 10, kept.maxCost());
    kept.insert(key, scaled.release(), int(cost));
  }
  return *kept.object(key);
}

static QBrush gradientBrush(const Gradient& g, const QRectF& r) {
  // Gradient points are shares of the place: 0.5, 0.5 is its middle. For a radial one, the
  // distance between the two points is the radius.
  const auto at = [&](Point p) { return QPointF(r.x() + p.x * r.width(), r.y() + p.y * r.height()); };
  const QPointF from = at(g.from), to = at(g.to);
  QGradient gradient =
      g.radial ? static_cast<QGradient>(QRadialGradient(from, std::hypot(to.x() - from.x(), to.y() - from.y())))
               : static_cast<QGradient>(QLinearGradient(from, to));
  for (const GradientStop& stop : g.stops) gradient.setColorAt(std::clamp(stop.at, 0.0, 1.0), colorOf(stop.color));
  return gradient;
}

static QBrush brushOf(const Fill& fill, const QRectF& r) {
  if (fill.gradient) return gradientBrush(*fill.gradient, r);
  if (!fill.picture) return colorOf(fill.color);
  const QImage& image = fill.picture->image;
  // The larger factor makes the picture cover the place, and what stands over is cut at both ends:
  // 100 x 50 on a place of 100 x 100 is doubled to 200 x 100.
  const double scale = std::max(r.width() / image.width(), r.height() / image.height());
  // A line that a book has for its cover would take all memory as high as a cover: most of its length is never seen.
  constexpr double most = 4;  // times its place
  // A picture of 1000 x 1 on a place of 100 x 150 is scaled by 150. Only ceil(4 * 100 / 150) = 3
  // of its columns are taken, which gives 450 x 150 pixels instead of 150000 x 150.
  const QSize seen(std::min(image.width(), int(std::ceil(most * r.width() / scale))),
                   std::min(image.height(), int(std::ceil(most * r.height() / scale))));
  const QRect part({(image.width() - seen.width()) / 2, (image.height() - seen.height()) / 2}, seen);
  const QSize size(std::max(1, int(std::lround(seen.width() * scale))),
                   std::max(1, int(std::lround(seen.height() * scale))));
  QBrush brush(fitted(image, part, size));
  // Centred, but moved by whole pixels, so that the scaled picture is copied and not smoothed
  // again.
  brush.setTransform(QTransform::fromTranslate(std::round(r.center().x() - size.width() / 2.0),
                                               std::round(r.center().y() - size.height() / 2.0)));
  return brush;
}

static bool shows(const Fill& fill) { return fill.gradient || fill.picture || fill.color.alpha > 0; }

// --- Places

PainterCanvas::PainterCanvas(QImage& image, double scale, const QRect& part)
    : now_{QTransform::fromScale(scale, scale), {}, part & image.rect()} {
  // The lowest layer paints straight into the caller's image, which must outlive the canvas.
  begin(image, {});
}

// Painters end in the reverse order of their start. A layer that is still open is dropped without
// being drawn.
PainterCanvas::~PainterCanvas() {
  while (!layers_.empty()) layers_.pop_back();
}

void PainterCanvas::begin(QImage& image, QPoint origin) {
  layers_.push_back({{}, std::make_unique<QPainter>(&image), origin});
  painter().setRenderHint(QPainter::Antialiasing);
  // Must come before the clip, which is given in pixels of the whole canvas and not of this
  // layer's image.
  painter().translate(-origin);
  painter().setClipRect(now_.clip);
}

// Places that lie between two pixels go the same way after scrolling, whatever the last digits are.
static double pixel(double x) { return std::floor(x + 0.5 + 1e-6); }

QRect snapped(const Rect& r, double scale) {
  // The edges are rounded, not the size, so neighbours meet without a gap. A QRect made of two
  // points includes the second one, hence the -1.
  return {QPoint(int(pixel(r.x * scale)), int(pixel(r.y * scale))),
          QPoint(int(pixel(r.right() * scale)) - 1, int(pixel(r.bottom() * scale)) - 1)};
}

// What stood at the same place before scrolling must come out the same to the last digit.
Point PainterCanvas::fromOrigin(Point p) const {
  // Steps of 1/64 swallow the different last digits that subtracting a scrolled origin leaves.
  const auto exact = [](double x) { return std::round(x * 64) / 64; };
  return {exact(p.x - now_.origin.x), exact(p.y - now_.origin.y)};
}

PainterCanvas::Place PainterCanvas::place(const Rect& r) {
  const QTransform& t = now_.to_pixels;
  const QPoint origin = layers_.back().origin;
  // Under any other transform the painter does the mapping itself: the rectangle stays in
  // untransformed units, and the scale of 1 keeps radii from being scaled twice.
  if (!upright()) {
    painter().setTransform(t * QTransform::fromTranslate(-origin.x(), -origin.y()));
    const Point a = fromOrigin({r.x, r.y}), b = fromOrigin({r.right(), r.bottom()});
    return {QRectF(a.x, a.y, b.x - a.x, b.y - a.y), 1};
  }
  painter().setTransform(QTransform::fromTranslate(-origin.x(), -origin.y()));
  const auto edges = [](double from, double length, double scale, double moved) {
    constexpr double thin = 2.5;
    // At a scale of 1.5 a line of 1 takes 1.5 pixels. Its rounded edges would be 2 pixels apart at
    // 0 but 1 apart at 1; rounding the length gives 2 at both.
    const double a = pixel(from * scale + moved), b = pixel((from + length) * scale + moved);
    // A thin line never vanishes, and is as thick as all others.
    return std::pair(a, length <= 0 ? 0 : length * scale < thin ? std::max(1.0, pixel(length * scale)) : b - a);
  };
  const auto [x, w] = edges(r.x - now_.origin.x, r.w, t.m11(), t.dx());
  const auto [y, h] = edges(r.y - now_.origin.y, r.h, t.m22(), t.dy());
  return {QRectF(x, y, w, h), t.m11()};
}

QRectF PainterCanvas::mapped(const Rect& r) const {
  return now_.to_pixels.mapRect(QRectF(r.x - now_.origin.x, r.y - now_.origin.y, r.w, r.h));
}

// The clip in the caller's own coordinates, a pixel wider on each side; an empty clip gives an
// empty rectangle.
Rect PainterCanvas::dirty() const {
  if (now_.clip.isEmpty()) return {};
  // A line may be a pixel thicker than its place.
  const QRectF r = now_.to_pixels.inverted().mapRect(QRectF(now_.clip.adjusted(-1, -1, 1, 1)));
  return {r.x() + now_.origin.x, r.y() + now_.origin.y, r.width(), r.height()};
}

void PainterCanvas::save() {
  saved_.push_back(now_);
  // The painter keeps its own clip and composition mode, so both states are saved together. It
  // belongs to the top layer: restore() must be called on the same layer as its save().
  painter().save();
}
void PainterCanvas::restore() {
  now_ = saved_.back();
  saved_.pop_back();
  painter().restore();
}
// Places are taken relative to the origin, so lowering it moves what is drawn next the other way,
// by x and y.
void PainterCanvas::move(double x, double y) { now_.origin.x -= x, now_.origin.y -= y; }

// The point that stays where it is comes to stand on a whole pixel.
void PainterCanvas::turn(const QTransform& by, Point about) {
  const Point from = upright() ? Point{about.x - now_.origin.x, about.y - now_.origin.y} : fromOrigin(about);
  QPointF at = now_.to_pixels.map(QPointF(from.x, from.y));
  if (upright()) at = {pixel(at.x()), pixel(at.y())};
  // Qt applies the left factor first, so the new transform works inside the current one. Its own
  // shift is dropped: the origin becomes the fixed point, and that lands at the rounded pixel.
  // With a scale of 2, a point at 10.3 maps to 20.6 and so to 21; enlarged by 1.5, a place 2
  // further right comes to 21 + 2 * 3 = 27.
  const QTransform all = by * now_.to_pixels;
  now_.to_pixels = QTransform(all.m11(), all.m12(), all.m21(), all.m22(), at.x(), at.y());
  now_.origin = about;
}
void PainterCanvas::scale(double factor, Point about) { turn(QTransform::fromScale(factor, factor), about); }
void PainterCanvas::rotate(double degrees, Point about) { turn(QTransform().rotate(degrees), about); }

// In pixels, as lines whose ends lie on whole parts of 64. Qt rounds towards zero, also when it divides curves, and
// would draw a shape in another way where it begins above the window.
QPainterPath PainterCanvas::onPixels(QPainterPath path) const {
  if (!upright()) path = now_.to_pixels.map(path);
  const auto exact = [](double x) { return std::floor(x * 64 + 0.5 + 1e-6) / 64; };
  QPainterPath out;
  // A new path would fill by odd and even, and overlapping parts of an icon would turn into holes.
  out.setFillRule(path.fillRule());
  QPointF last;
  for (int i = 0; i < path.elementCount(); ++i) {
    const QPointF p = path.elementAt(i);
    if (path.elementAt(i).type == QPainterPath::MoveToElement) {
      out.moveTo(exact(p.x()), exact(p.y()));
    } else if (path.elementAt(i).type == QPainterPath::LineToElement) {
      out.lineTo(exact(p.x()), exact(p.y()));
    } else {
      // Qt stores a curve as three elements, two handles and the end; the loop steps over the
      // latter two itself.
      const QPointF b = path.elementAt(i + 1), end = path.elementAt(i + 2);
      const double length =
          std::hypot(end.x() - last.x(), end.y() - last.y()) + std::hypot(p.x() - last.x(), p.y() - last.y());
      // Longer curves get more lines, but not in proportion: a length of 100 gives 16, one of 400
      // gives 31.
      const int parts = std::clamp(int(1.5 * std::sqrt(length)) + 1, 2, 100);
      for (int k = 1; k <= parts; ++k) {
        const double t = double(k) / parts, u = 1 - t;
        const QPointF at = last * (u * u * u) + p * (3 * u * u * t) + b * (3 * u * t * t) + end * (t * t * t);
        out.lineTo(exact(at.x()), exact(at.y()));
      }
      // The unrounded end is kept, so that rounding does not add up from one curve to the next.
      last = end;
      i += 2;
      continue;
    }
    last = p;
  }
  return out;
}

void PainterCanvas::draw(const QPainterPath& path, QBrush brush) {
  // The path is mapped to pixels before it is drawn, so a gradient or picture has to be mapped as
  // well. A plain colour has no place.
  if (!upright() && brush.style() != Qt::SolidPattern) brush.setTransform(brush.transform() * now_.to_pixels);
  const QPoint origin = layers_.back().origin;
  painter().setTransform(QTransform::fromTranslate(-origin.x(), -origin.y()));
  painter().setRenderHint(QPainter::SmoothPixmapTransform, !upright());  // slow, also where nothing is transformed
  painter().setPen(Qt::NoPen);
  painter().setBrush(brush);
  painter().drawPath(onPixels(path));
}

void PainterCanvas::clip(const Shape& shape, const Rect& r) {
  const Place p = place(r);
  if (upright() && shape.kind == Shape::rectangle) {
    painter().setClipRect(p.rect.toRect(), Qt::IntersectClip);  // in whole numbers: drawing stays on its fast way
  } else {
    const QPoint origin = layers_.back().origin;
    // place() may have set the full transform, which onPixels() has already applied to the path;
    // only the shift of the layer may remain.
    painter().setTransform(QTransform::fromTranslate(-origin.x(), -origin.y()));
    painter().setClipPath(onPixels(outline(shape, p.rect, p.scale)), Qt::IntersectClip);
  }
  // The clip is also kept as a box of pixels, which sizes new layers and answers dirty(). For a
  // round or turned shape the box is larger than what the painter lets through.
  now_.clip &= upright() ? p.rect.toRect() : mapped(r).toAlignedRect();
}

// Stays in force until restore(). A layer begun later starts with a normal painter, but is itself
// multiplied when it is put down here.
void PainterCanvas::ink() { painter().setCompositionMode(QPainter::CompositionMode_Multiply); }

// --- Layers

void PainterCanvas::beginLayer(const Rect& r, double opacity, double blur_radius, const Gradient* mask) {
  const double soft = blur_radius * now_.to_pixels.m11();
  // How far the blur spreads, in pixels: for a blur of 4 it is 6 + 1 = 7, without blur 0.
  const int reach = int(std::ceil(soft * 1.5)) + (soft > 0);
  const State before = now_;
  const QRect body = mapped(r).toAlignedRect();
  // The clip grows too, since what lies just outside it still spreads into it when blurred.
  now_.clip = body.adjusted(-reach, -reach, reach, reach) & now_.clip.adjusted(-reach, -reach, reach, reach);
  // An empty clip still gets one pixel: a QImage without size is null, and no painter can begin on
  // it.
  auto image = std::make_unique<QImage>(now_.clip.size().expandedTo({1, 1}), QImage::Format_ARGB32_Premultiplied);
  image->fill(0);
  // Uses the new clip; the state from before is handed over only afterwards, for endLayer() to
  // bring back.
  begin(*image, now_.clip.topLeft());
  Layer& layer = layers_.back();
  layer.image = std::move(image);
  layer.before = before, layer.opacity = opacity, layer.blur = soft;
  // Worked out now, while the transform of the layer's start still holds; drawing inside the layer
  // may change it.
  if (mask) layer.mask = gradientBrush(*mask, upright() ? place(r).rect : QRectF(body));
}

void PainterCanvas::endLayer() {
  Layer layer = std::move(layers_.back());
  layers_.pop_back();
  if (layer.mask) {
    layer.painter->setTransform(QTransform::fromTranslate(-layer.origin.x(), -layer.origin.y()));
    // Keeps what is painted, and multiplies it by the alpha of the mask. This comes before the
    // blur, so that the masked edge is softened as well.
    layer.painter->setCompositionMode(QPainter::CompositionMode_DestinationIn);
    layer.painter->fillRect(QRect(layer.origin, layer.image->size()), *layer.mask);
  }
  // Painting on the image must end before its pixels are blurred.
  layer.painter.reset();
  if (layer.blur > 0) blur(*layer.image, layer.blur);
  now_ = layer.before;
  if (now_.clip.isEmpty()) return;
  const QPoint origin = layers_.back().origin;
  painter().setTransform(QTransform::fromTranslate(-origin.x(), -origin.y()));
  // The layer fades as a whole, so parts that overlap inside it do not show through each other.
  // The clip of the painter below cuts off what the blur needed outside.
  painter().setOpacity(layer.opacity);
  painter().drawImage(layer.origin, *layer.image);
  painter().setOpacity(1);
}

// --- Shapes

void PainterCanvas::fill(const Shape& shape, const Rect& r, const Fill& fill) {
  if (!shows(fill)) return;
  const Place p = place(r);
  if (p.rect.isEmpty()) return;
  const QBrush brush = brushOf(fill, p.rect);
  if (shape.kind == Shape::rectangle && upright()) {
    // Qt would share a higher one among threads, and waking them takes longer than filling it.
    constexpr double most = 64;
    // Bands of whole pixels meet without a seam: a height of 150 is filled as 64, 64 and 22. The
    // brush keeps its place on the canvas, so gradients run on across them.
    for (double y = p.rect.top(); y < p.rect.bottom(); y += most)
      painter().fillRect(QRectF(p.rect.left(), y, p.rect.width(), std::min(most, p.rect.bottom() - y)), brush);
    return;
  }
  draw(outline(shape, p.rect, p.scale), brush);
}

void PainterCanvas::stroke(const Shape& shape, const Rect& r, const Fill& fill, const Stroke& stroke) {
  if (!shows(fill) || stroke.width <= 0) return;
  const double half = stroke.width / 2;
  const bool closed = shape.kind != Shape::arc && shape.kind != Shape::path;
  // The outer edge stands on whole pixels, so that lines are sharp.
  Place p = closed ? place({r.x - half, r.y - half, r.w + stroke.width, r.h + stroke.width}) : place(r);
  double width = stroke.width * p.scale;
  // Rounded like the outer edge, so that the inner edge is sharp too, and a fine line keeps at
  // least one pixel.
  if (upright() && closed) width = std::max(1.0, std::round(width));
  const QBrush brush = brushOf(fill, p.rect);
  if (closed && stroke.dash.empty()) {  // what lies between an outer and an inner shape
    const auto edge = [&](double by) {
      Shape drawn = shape;
      // The radius is meant for the middle of the line: 10 with a line of 2 gives 11 outside and 9
      // inside.
      if (shape.kind == Shape::rounded) drawn.radius = std::max(0.0, shape.radius + (width / 2 - by) / p.scale);
      return outline(drawn, p.rect.adjusted(by, by, -by, -by), p.scale);
    };
    QPainterPath path = edge(0);
    // Where the line would meet itself there is no inner shape, and the whole outer shape is
    // filled.
    if (p.rect.width() > 2 * width && p.rect.height() > 2 * width) path.addPath(edge(width));
    path.setFillRule(Qt::OddEvenFill);
    return draw(path, brush);
  }
  QPainterPathStroker stroker;
  stroker.setWidth(width);
  stroker.setCapStyle(stroke.round ? Qt::RoundCap : Qt::FlatCap);
  stroker.setJoinStyle(shape.kind == Shape::path ? Qt::RoundJoin : Qt::MiterJoin);
  if (!stroke.dash.empty()) {
    QList<qreal> dash;
    for (const double d : stroke.dash) dash.push_back(std::max(0.01, d * p.scale / width));
    // Qt wants pairs of dash and gap, so an odd pattern is repeated once: a single 4 becomes 4 on,
    // 4 off.
    if (dash.size() % 2) dash.append(QList<qreal>(dash));
    stroker.setDashPattern(dash);
  }
  // The place holds the outer edge, but the stroker draws to both sides of the outline, which must
  // therefore lie half a width further in.
  if (closed) p.rect.adjust(width / 2, width / 2, -width / 2, -width / 2);
  draw(stroker.createStroke(outline(shape, p.rect, p.scale)), brush);
}

void PainterCanvas::shadow(const Shape& shape, const Rect& r, const Shadow& shadow) {
  const QColor color = colorOf(shadow.color);
  if (color.alpha() == 0) return;
  const Place p = place(r);
  if (p.rect.isEmpty()) return;
  // Under a turn m11 alone shrinks with the angle; the length of the mapped x axis is the true
  // scale.
  const double s = upright() ? p.scale : std::hypot(now_.to_pixels.m11(), now_.to_pixels.m12());
  SoftShadow soft{0, int(std::lround(shadow.radius * s)), int(std::lround(shadow.x * s)),
                  int(std::lround(shadow.y * s)), color.rgba()};
  // Only an upright box, with or without round corners, can be given as a rectangle and a corner
  // radius. Anything else goes by its path.
  if (!upright() || shape.kind == Shape::arc || shape.kind == Shape::path) {
    const QPoint origin = layers_.back().origin;
    painter().setTransform(QTransform::fromTranslate(-origin.x(), -origin.y()));
    return drawShadow(painter(), onPixels(outline(shape, p.rect, p.scale)), soft);
  }
  const double side = std::min(p.rect.width(), p.rect.height());
  if (shape.kind == Shape::rounded) soft.corner = int(std::lround(std::min(shape.radius * s, side / 2)));
  if (shape.kind == Shape::capsule || shape.kind == Shape::circle) soft.corner = int(std::lround(side / 2));
  drawShadow(painter(), p.rect.toRect(), soft);
}

void PainterCanvas::glass(const Shape& shape, const Rect& r) {
  fill(shape, r, Color(ColorRole::surface).opacity(0.94));
  stroke(shape, {r.x + 0.5, r.y + 0.5, r.w - 1, r.h - 1}, ColorRole::rule, {});
}

// --- Texts and icons

void PainterCanvas::text(const TextBlock& block, Point at) {
  // Only the starting point is placed and rounded; the text takes no size from here.
  const Place p = place({at.x, at.y, 0, 0});
  if (upright()) {
    drawText(painter(), block, p.rect.topLeft(), p.scale);
  } else {
    // Under a turn the text is drawn as paths, each in its own colour.
    for (const TextShape& shape : shapesOf(block)) draw(shape.path.translated(p.rect.topLeft()), colorOf(shape.color));
  }
}

QPainterPath iconPath(const std::string& symbol, const QRectF& r) {
  const double side = std::min(r.width(), r.height());
  // QTransform applies the later call first: the field of 256 is scaled to the side, then moved so
  // that it is centred in the place.
  return QTransform::fromTranslate(r.center().x() - side / 2, r.center().y() - side / 2)
      .scale(side / 256, side / 256)
      .map(iconPath(symbol));
}

void PainterCanvas::icon(const std::string& symbol, const Rect& r, Color color) {
  const Place p = place(r);
  const QColor now = colorOf(color);
  // Large or turned icons are drawn as paths each time; the others are kept as ready images.
  if (!upright() || p.rect.width() > 64) return draw(iconPath(symbol, p.rect), now);
  struct Key {
    std::string symbol;
    int side;
    QRgb color;
    auto operator<=>(const Key&) const = default;
  };
  static std::map<Key, QImage> drawn;
  const int side = int(std::min(p.rect.width(), p.rect.height()));
  // Emptied before the reference below is taken, which would otherwise point to a removed image.
  // The key holds the resolved colour, so another theme gets its own images.
  if (drawn.size() > 500) drawn.clear();
  QImage& image = drawn[{symbol, side, now.rgba()}];
  if (image.isNull()) {
    image = QImage(side, side, QImage::Format_ARGB32_Premultiplied);
    image.fill(0);
    QPainter painter(&image);
    painter.setRenderHint(QPainter::Antialiasing);
    painter.fillPath(iconPath(symbol, QRectF(0, 0, side, side)), now);
  }
  const QPointF rest((p.rect.width() - side) / 2, (p.rect.height() - side) / 2);
  // Rounded to whole pixels, so that the image is copied as it is.
  painter().drawImage((p.rect.topLeft() + rest).toPoint(), image);
}

}  // namespace view
