#include "app/pdf/signs.h"

#include <Error.h>
#include <GlobalParams.h>
#include <PDFDoc.h>
#include <TextOutputDev.h>

#include <QString>
#include <algorithm>
#include <functional>
#include <span>

namespace pdf {
namespace {

// A page with far more takes seconds and hundreds of megabytes to read. It ends this process, as others that cost too
// much.
constexpr int most_letters = 100'000;

// Many files tell the form that a letter has at its place, as "ﻼ" or "ﬁ", or the radical that looks like "生".
std::vector<Unicode> without_forms(const Unicode* letters, int count) {
  std::vector<Unicode> found;
  for (const Unicode letter : std::span(letters, std::size_t(count))) {
    const bool is_form = (letter >= 0xFB00 && letter < 0xFF00) || (letter >= 0x2E80 && letter < 0x2FE0);
    const QString plain = is_form ? QChar::decomposition(letter) : QString();
    if (plain.isEmpty()) found.push_back(letter);
    for (const QChar each : plain.trimmed()) found.push_back(each.unicode());
  }
  return found;
}

// Of UTF-16 with its mark. The other one stands for the other order of bytes.
std::string turned(const std::string& text) {
  const auto byte = [&](std::size_t at) { return static_cast<unsigned char>(text[at]); };
  const bool is_turned = text.size() > 3 && text.starts_with("\xFE\xFF") && is_right_to_left(byte(2) * 256u + byte(3));
  return is_turned ? "\xFF\xFE" + std::string(text.rbegin(), text.rend() - 2) : text;
}

// The library takes the letters of one sign from the left, also where they are read from the right, as "لا". `Told` is
// a string's type, which has changed.
template <class Told>
class Page final : public TextOutputDev {
 public:
  Page() : TextOutputDev(nullptr, false, 0, true, false) { setMergeCombining(false); }

  void drawChar(GfxState* state, double x, double y, double dx, double dy, double from_x, double from_y, CharCode code,
                int bytes, const Unicode* letters, int count) override {
    count_ += count;
    if (count_ > most_letters) std::abort();
    std::vector<Unicode> shown = without_forms(letters, count);
    if (!shown.empty() && is_right_to_left(shown[0])) std::ranges::reverse(shown);
    const auto draw = [=, this, shown = std::move(shown)] {  // from its lower left corner, also in a vertical line
      TextOutputDev::drawChar(state, x - from_x, y - from_y, dx, dy, from_x, from_y, code, bytes, shown.data(),
                              int(shown.size()));
    };
    const bool has_room = dx != 0 || dy != 0;
    // A sign ends where the next one of its word begins, and a vowel begins above its letter. A blank ends the word.
    if (!has_room && !is_replaced_) {
      const Unicode blank = ' ';
      TextOutputDev::drawChar(state, x, y, 0, 0, 0, 0, code, bytes, &blank, 1);
    }
    // A text in the place of some signs has the room from the first to the last, which may be vowels without any.
    if (has_room || !is_replaced_)
      draw(), vowel_ = {};
    else if (!has_room_)
      vowel_ = draw;
    has_room_ |= has_room;
  }

  void beginActualText(GfxState* state, Told told) override {
    is_replaced_ = true, has_room_ = false;
    if constexpr (std::is_pointer_v<Told>) {
      const std::remove_pointer_t<Told> shown(turned(told->toStr()));
      TextOutputDev::beginActualText(state, &shown);
    } else {
      TextOutputDev::beginActualText(state, Told(turned(told)));
    }
  }

  void endActualText(GfxState* state) override {
    if (const auto draw = std::exchange(vowel_, {})) draw();
    is_replaced_ = false;
    TextOutputDev::endActualText(state);
  }

 private:
  int count_ = 0;
  bool is_replaced_ = false, has_room_ = false;
  std::function<void()> vowel_;
};
template <class Told>
Page<Told> page_for(void (TextOutputDev::*)(GfxState*, Told));

// Newer versions have a list.
template <class List>
std::vector<TextWord*> words_of(List& list) {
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

Signs::Signs(const std::string& path) {
  globalParams = std::make_unique<GlobalParams>();
  setErrorCallback([](ErrorCategory, Goffset, const char*) {});
  document_ = std::make_unique<PDFDoc>(std::make_unique<GooString>(path));
}
Signs::~Signs() = default;

std::vector<Sign> Signs::of_page(int page) {
  std::vector<Sign> signs;
  if (!document_->isOk()) return signs;
  decltype(page_for(&TextOutputDev::beginActualText)) found;
  document_->displayPage(&found, page + 1, 72, 72, 0, false, true, false);
  const std::unique_ptr<TextWordList> words = found.makeWordList();
  for (const TextWord* const word : words_of(*words)) {
    // Across their line, letters take the same room in all fonts, which claim anything: nothing, or three times their
    // size. Those that are written downwards fill a square.
    const bool is_column = int(word->getFontInfo(0)->getWMode()) != 0;
    const int turns = word->getRotation();
    const double across = word->getBaseline(), size = word->getFontSize();
    const double above = size * (is_column ? 1 : 0.8), below = size * (is_column ? 0 : 0.23);
    const double from = across - (turns % 3 == 0 ? above : below);
    for (int i = 0; i < word->getLength(); ++i) {
      double left = 0, top = 0, right = 0, bottom = 0;
      word->getCharBBox(i, &left, &top, &right, &bottom);
      const QRectF box = turns % 2 == 0 ? QRectF(left, from, right - left, above + below)
                                        : QRectF(from, top, above + below, bottom - top);
      signs.push_back({*word->getChar(i), box, turns, across, size});
    }
  }
  return signs;
}

}  // namespace pdf
