#pragma once
#include <QEvent>
#include <QObject>

// Counts the drags that begin at a widget: each is a new child of it.
struct Drags final : QObject {
  explicit Drags(QObject& source) { source.installEventFilter(this); }
  bool eventFilter(QObject*, QEvent* e) override {
    begun += e->type() == QEvent::ChildAdded;
    return false;
  }
  int begun = 0;
};
