#pragma once
#include <QRectF>
#include <memory>
#include <string>
#include <vector>

class PDFDoc;

namespace pdf {

// Letters that stand close together, in the order in which they stand: from the left, where they are upright.
struct Word {
  struct Letter {
    char32_t code;
    QRectF box;  // in points from the upper left corner of the page as it is shown
  };
  std::vector<Letter> letters;
  int turns;                        // a quarter each, clockwise
  double start, end, across, size;  // along its line, and where that stands; of the font
};

bool is_right_to_left(char32_t letter);

// What a file says. Only this knows the library that tells where letters stand. Its headers are those that it keeps for
// itself, and newer versions may want a change here.
class Words {
 public:
  explicit Words(const std::string& path);
  ~Words();
  Words(const Words&) = delete;
  Words& operator=(const Words&) = delete;

  std::vector<Word> of_page(int page);  // in the order in which it was written; page 0 is the first

 private:
  std::unique_ptr<PDFDoc> document_;
};

}  // namespace pdf
