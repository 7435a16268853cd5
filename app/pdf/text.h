#pragma once
#include <QByteArray>
#include <vector>

#include "app/pdf/exchange.h"
#include "app/pdf/signs.h"

namespace pdf {

// What a page says, as one reads it.
struct Text {
  QByteArray text;  // UTF-8, with a blank at the end of each line
  std::vector<Letter> letters;
};
Text text_of(const std::vector<Sign>& written);

}  // namespace pdf
