#pragma once
#include <QCoreApplication>

inline void settle() {
  for (int i = 0; i < 20; ++i) QCoreApplication::processEvents();
}
