#pragma once
// What lies between a sheet and all behind it in its window: dims that, and keeps mouse and keys from it.

#include <QPointer>
#include <QWidget>

namespace view {

class Veil final : public QWidget {
 public:
  explicit Veil(QWidget& window);
  void hold(QWidget& sheet);  // shows it, and gives it the keys
  void lift();                // the sheet goes; the keys go back to who had them
  bool lower(int by);         // moves a sheet at the foot; false: it doesn't stand there

  static QSize room(const QWidget& window);  // the largest sheet
  static QWidget* uppermostSheet(const QWidget& window);
  static void keepAbove(QWidget& window);        // of the fields and pages that have come since
  static void paintAnew(const QWidget& window);  // with all below: over a web page Qt would lay shade upon shade
  static void paintSheets(const QWidget& window, const QRect& part);  // or what has changed below may show through

 protected:
  bool event(QEvent*) override;
  bool eventFilter(QObject*, QEvent*) override;
  void paintEvent(QPaintEvent*) override;

 private:
  bool standsAtFoot() const { return sheet_->width() == width(); }
  void arrange();
  void focusMoved(const QWidget* from, QWidget* to);

  QWidget* sheet_ = nullptr;
  int lowered_ = 0;
  QPointer<QWidget> behind_;   // has the keys after the sheet
  QPointer<QWidget> popover_;  // out of which the sheet was opened; hidden meanwhile
};

}  // namespace view
