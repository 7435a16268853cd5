#pragma once
#include <QRectF>
#include <memory>
#include <string>
#include <vector>

class PDFDoc;

namespace pdf {

// A letter as it stands on its page.
struct Sign {
  char32_t code;
  QRectF box;           // in points from the upper left corner of the page as it is shown
  int turns;            // by which its line is turned, a quarter each, clockwise
  double across, size;  // where its line stands, from that corner too; of the font
};

bool is_right_to_left(char32_t letter);

// What a file says. Only this knows the library that tells where letters stand. Its headers are those that it keeps for
// itself, and newer versions may want a change here.
class Signs {
 public:
  explicit Signs(const std::string& path);
  ~Signs();
  Signs(const Signs&) = delete;
  Signs& operator=(const Signs&) = delete;

  std::vector<Sign> of_page(int page);  // in the order in which it was written; page 0 is the first

 private:
  std::unique_ptr<PDFDoc> document_;
};

}  // namespace pdf
