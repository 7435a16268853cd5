#include "view/qt/veil.h"

#include <QApplication>
#include <QEvent>
#include <QPainter>
#include <QPainterPath>

#include "view/qt/painter.h"
#include "view/qt/surface.h"
#include "view/theme.h"

namespace view {

static constexpr int margin = 12, radius = 12, shadow = 16;

// Those that hold a sheet, the uppermost last.
static QList<Veil*> veilsOf(const QWidget& window) {
  QList<Veil*> all;
  for (QObject* child : window.children())
    if (auto* veil = child->objectName() == u"veil" ? static_cast<Veil*>(child) : nullptr; veil && !veil->isHidden())
      all.push_back(veil);
  return all;
}

Veil::Veil(QWidget& window) : QWidget(&window) {
  setObjectName("veil");
  setAttribute(Qt::WA_NoMousePropagation);
  setAcceptDrops(true);  // in order to refuse them
  setCursor(Qt::ArrowCursor);
  hide();
}

QSize Veil::room(const QWidget& window) { return window.size().shrunkBy({margin, margin, margin, margin}); }

QWidget* Veil::uppermostSheet(const QWidget& window) {
  const auto all = veilsOf(window);
  return all.empty() ? nullptr : all.back()->sheet_;
}

void Veil::keepAbove(QWidget& window) {
  const auto all = veilsOf(window);
  if (!all.empty() && window.children().back() != all.back())
    for (Veil* veil : all) veil->raise();
}

void Veil::paintAnew(const QWidget& window) {
  for (Veil* veil : veilsOf(window)) veil->update(), veil->sheet_->update();
}

void Veil::paintSheets(const QWidget& window, const QRect& part) {
  for (const Veil* veil : veilsOf(window)) veil->sheet_->update(part.translated(-veil->sheet_->pos()));
}

void Veil::hold(QWidget& sheet) {
  sheet_ = &sheet;
  popover_ = qobject_cast<SurfaceWidget*>(QApplication::activePopupWidget());
  if (popover_ && popover_->parentWidget()->window() != window()) popover_.clear();
  if (popover_) popover_->hide();  // or it would keep the mouse
  behind_ = window()->focusWidget();
  window()->installEventFilter(this);
  sheet.installEventFilter(this);
  arrange();
  sheet.show();
  show();
  raise();
  sheet.setFocus();
  connect(qApp, &QApplication::focusChanged, this, [this](QWidget* from, QWidget* to) { focusMoved(from, to); });
}

void Veil::lift() {
  const auto all = veilsOf(*window());
  const qsizetype at = all.indexOf(this);
  disconnect(qApp, nullptr, this, nullptr);
  window()->removeEventFilter(this);
  if (at >= 0 && at + 1 < all.size()) {  // another has opened before this one was taken away
    all[at + 1]->behind_ = behind_;
  } else if (at >= 0) {
    QWidget* const below = at ? all[at - 1]->sheet_ : window();
    // The keys of a field that goes fall to the window, which may lie behind another sheet still.
    const bool may = behind_ && below->isAncestorOf(behind_) && behind_->isVisibleTo(window()) && behind_->isEnabled();
    (may ? behind_.get() : below)->setFocus();
    if (popover_) QMetaObject::invokeMethod(popover_, &QWidget::show, Qt::QueuedConnection);  // unless it goes too
  }
  hide();
  sheet_ = nullptr;
  deleteLater();
}

// A page that has loaded or a view behind may ask for the keys: they get them afterwards.
void Veil::focusMoved(const QWidget* from, QWidget* to) {
  if (!to || to->window() != window() || isAncestorOf(to) || uppermostSheet(*window()) != sheet_) return;
  if (!from || from->isEnabled()) behind_ = to;  // else Qt has taken them from a field that was disabled
  QWidget* const last = sheet_->focusWidget();
  (last && last->isEnabled() ? last : sheet_)->setFocus();
}

void Veil::arrange() {
  setGeometry(window()->rect());
  const int spare = height() - sheet_->height();
  sheet_->move((width() - sheet_->width()) / 2, standsAtFoot() ? spare + lowered_ : spare * 2 / 5);
  QPainterPath outline;
  outline.addRoundedRect(sheet_->rect().adjusted(0, 0, 0, standsAtFoot() ? radius : 0), radius + 1, radius + 1);
  sheet_->setMask(outline.toFillPolygon().toPolygon());
  update();
}

bool Veil::lower(int by) {
  if (!sheet_ || !standsAtFoot()) return false;
  lowered_ = by;
  arrange();
  return true;
}

bool Veil::eventFilter(QObject*, QEvent* e) {
  if (e->type() == QEvent::Resize && sheet_) arrange();
  return false;
}

bool Veil::event(QEvent* e) {
  switch (e->type()) {
    case QEvent::KeyPress:
    case QEvent::Wheel:
    case QEvent::ContextMenu:
    case QEvent::DragEnter: e->accept(); return true;
    case QEvent::DragMove:
    case QEvent::Drop: e->ignore(); return true;
    case QEvent::Enter:  // Qt doesn't tell the window, as this is a part of it: a button behind would stay lit
      QCoreApplication::postEvent(parentWidget(), new QEvent(QEvent::Leave));
      return QWidget::event(e);
    default: return QWidget::event(e);
  }
}

// The sheet is cut to whole pixels; its smooth corners and its edge are painted here.
void Veil::paintEvent(QPaintEvent*) {
  Tree* const tree = sheet_ ? static_cast<SurfaceWidget*>(sheet_)->tree() : nullptr;
  if (!tree) return;
  const Wearing colours(*tree);
  QPainter painter(this);
  painter.fillRect(rect(), QColor(0, 0, 0, colorOf(ColorRole::paper).lightness() < 128 ? 140 : 84));
  painter.setRenderHint(QPainter::Antialiasing);
  painter.setPen(Qt::NoPen);
  painter.setBrush(QColor(0, 0, 0, 5));
  const QRectF place = sheet_->geometry();
  for (int by = 2; by <= shadow; by += 2)
    painter.drawRoundedRect(place.adjusted(-by, 4 - by, by, 4 + by), radius + by, radius + by);
  painter.setPen(colorOf(Color(ColorRole::ink).opacity(0.22)));
  painter.setBrush(colorOf(ColorRole::paper));
  painter.drawRoundedRect(place.adjusted(-0.5, -0.5, 0.5, 0.5), radius, radius);
}

}  // namespace view
