#pragma once
// A Canvas on a picture in memory.

#include <QImage>
#include <QPainter>
#include <QPainterPath>

#include "view/canvas.h"

namespace view {

QColor colorOf(Color);  // in the theme of this moment
QPainterPath iconPath(const std::string& symbol, const QRectF&);

// The whole pixels that a place is painted on.
QRect snapped(const Rect&, double scale);

class PainterCanvas final : public Canvas {
 public:
  // Paints `part`, in pixels, of a picture with so many pixels a point.
  PainterCanvas(QImage&, double scale, const QRect& part);
  ~PainterCanvas() override;

  Rect dirty() const override;
  void save() override;
  void restore() override;
  void move(double x, double y) override;
  void scale(double factor, Point about) override;
  void rotate(double degrees, Point about) override;
  void clip(const Shape&, const Rect&) override;
  void ink() override;
  void beginLayer(const Rect&, double opacity, double blur, const Gradient* mask) override;
  void endLayer() override;
  void fill(const Shape&, const Rect&, const Fill&) override;
  void stroke(const Shape&, const Rect&, const Fill&, const Stroke&) override;
  void shadow(const Shape&, const Rect&, const Shadow&) override;
  void glass(const Shape&, const Rect&) override;
  void text(const TextBlock&, Point) override;
  void icon(const std::string& symbol, const Rect&, Color) override;

 private:
  struct State {
    QTransform to_pixels;  // of what is reckoned from `origin`, so that a card that was scrolled is drawn alike
    Point origin;
    QRect clip;  // in pixels
  };
  struct Layer {
    std::unique_ptr<QImage> image;  // null: the picture itself
    std::unique_ptr<QPainter> painter;
    QPoint origin;
    State before{};
    double opacity = 1, blur = 0;
    std::optional<QBrush> mask{};
  };
  // The same place in the coordinates that the painter now has. Unless turned, these are whole pixels.
  struct Place {
    QRectF rect;
    double scale;  // of radii and widths
  };
  Place place(const Rect&);
  Point fromOrigin(Point) const;
  void turn(const QTransform&, Point about);
  QRectF mapped(const Rect&) const;
  QPainterPath onPixels(QPainterPath) const;
  void draw(const QPainterPath&, QBrush);
  bool upright() const { return now_.to_pixels.type() <= QTransform::TxScale; }
  QPainter& painter() { return *layers_.back().painter; }
  void begin(QImage&, QPoint origin);

  State now_;
  std::vector<State> saved_;
  std::vector<Layer> layers_;
};

}  // namespace view
