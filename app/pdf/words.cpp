/*
 * Reads the words of a PDF page, with a box for each letter, through Poppler's text device.
 * `Words` opens the document once. `of_page` then draws the asked page into a fresh `Page`, which
 * puts letters in order and counts them on the way, and copies the word list that results into
 * plain `Word` values.
 */
#include "app/pdf/words.h"

#include <Error.h>
#include <GlobalParams.h>
#include <PDFDoc.h>
#include <TextOutputDev.h>

#include <QChar>
#include <algorithm>

namespace pdf {
namespace {

// A page with more of them takes seconds to read, and more to show what is selected there.
constexpr int most_letters = 100'000;

class Page final : public TextOutputDev {
 public:
  Page() : TextOutputDev(nullptr, false, 0, true, false) {}

  // Those of one sign are told in the order in which they stand, as "لا" from the right.
  void drawChar(GfxState* state, double x, double y, double dx, double dy, double from_x, double from_y, CharCode code,
                int bytes, const Unicode* letters, int count) override {
    count_ += count;
    // The count starts anew with a new `Page`, so the bound is for one page: letter 100,000 still
    // passes, the next ends the whole process.
    if (count_ > most_letters) std::abort();
    std::vector<Unicode> shown(letters, letters + count);
    if (count > 1 && is_right_to_left(shown[0])) std::ranges::reverse(shown);
    TextOutputDev::drawChar(state, x, y, dx, dy, from_x, from_y, code, bytes, shown.data(), count);
  }

 private:
  int count_ = 0;
};

// Newer versions have a list.
template <class List>
std::vector<TextWord*> words_of(List& list) {
  // Chosen while compiling. This has to be a template: elsewhere the branch not taken would have
  // to compile too, and a list lacks the functions of one of them.
  if constexpr (requires { list.getWords(); }) {
    return list.getWords();
  } else {
    std::vector<TextWord*> words;
    for (int i = 0; i < list.getLength(); ++i) words.push_back(list.get(i));
    return words;
  }
}

}  // namespace

bool is_right_to_left(char32_t letter) {
  const QChar::Direction direction = QChar::direction(letter);
  return direction == QChar::DirR || direction == QChar::DirAL;
}

Words::Words(const std::string& path) {
  // The library reads this global while it opens and draws, so it is set before the document is
  // made.
  globalParams = std::make_unique<GlobalParams>();
  setErrorCallback([](ErrorCategory, Goffset, const char*) {});
  document_ = std::make_unique<PDFDoc>(std::make_unique<GooString>(path));
}
Words::~Words() = default;

std::vector<Word> Words::of_page(int page) {
  std::vector<Word> words;
  if (!document_->isOk()) return words;
  Page found;
  // The library counts pages from 1. At 72 dots an inch its units are points, as `Word` promises.
  document_->displayPage(&found, page + 1, 72, 72, 0, false, true, false);
  const std::unique_ptr<TextWordList> list = found.makeWordList();
  for (const TextWord* const told : words_of(*list)) {
    const auto box = [](double left, double top, double right, double bottom) {
      return QRectF(left, top, right - left, bottom - top);
    };
    double left = 0, top = 0, right = 0, bottom = 0;
    told->getBBox(&left, &top, &right, &bottom);
    // By quarter turns, so that `start` is below `end` whichever way the line runs. A word upside
    // down (2) between 100 and 140 starts at -140 and ends at -100.
    const double starts[] = {left, top, -right, -bottom}, ends[] = {right, bottom, -left, -top};
    const int turns = told->getRotation();
    Word& word = words.emplace_back(std::vector<Word::Letter>(), turns, starts[turns], ends[turns], told->getBaseline(),
                                    told->getFontSize());
    for (int i = 0; i < told->getLength(); ++i) {
      told->getCharBBox(i, &left, &top, &right, &bottom);
      word.letters.push_back({*told->getChar(i), box(left, top, right, bottom)});
    }
  }
  return words;
}

}  // namespace pdf
