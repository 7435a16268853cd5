#include "app/pdf/text.h"

#include <unicode/ubidi.h>

#include <QString>
#include <algorithm>
#include <cmath>
#include <string_view>
#include <utility>

namespace pdf {
namespace {

// Along its line.
double start(const Sign& sign) {
  const QRectF& box = sign.box;
  return sign.turns == 0 ? box.left() : sign.turns == 1 ? box.top() : sign.turns == 2 ? -box.right() : -box.bottom();
}
double end(const Sign& sign) { return start(sign) + (sign.turns % 2 == 0 ? sign.box.width() : sign.box.height()); }
double middle(const Sign& sign) { return (start(sign) + end(sign)) / 2; }

bool is_vowel(const Sign& sign) { return QChar::category(sign.code) == QChar::Mark_NonSpacing; }  // or another mark

// Chinese, Japanese and Korean letters and their signs.
bool is_wide(char32_t code) { return (code >= 0x2E80 && code < 0xFB00) || (code > 0xFF00 && code <= 0xFF60); }

// The accent that takes the place of one that stands by itself. 0: it is none.
char16_t combining(char32_t code) {
  constexpr std::u32string_view alone = U"`´ˆ˜¯˘˙¨˚˝ˇ¸˛";
  constexpr std::u16string_view above = u"\x300\x301\x302\x303\x304\x306\x307\x308\x30A\x30B\x30C\x327\x328";
  const std::size_t at = alone.find(code);
  return at == alone.npos ? 0 : above[at];
}

class Page {
 public:
  explicit Page(const std::vector<Sign>& written) {
    for (const Sign& sign : written)
      runs_back_ += is_right_to_left(sign.code) - (QChar::direction(sign.code) == QChar::DirL);
    std::vector<Sign> line;
    for (const Sign& sign : written) {
      if (!line.empty() && !continues(line.back(), sign)) add(std::exchange(line, {}));
      if (!is_bold(line, sign)) line.push_back(sign);
    }
    add(line);
    turn_swapped();
    set_accents();
  }

  Text text() const {
    QString text;
    std::vector<Letter> letters;
    for (const Sign& sign : signs_) {
      const auto start = std::uint32_t(text.size());
      text += QChar::fromUcs4(sign.code);
      const QSizeF size = sign.box.size().expandedTo({0.5, 0.5});
      if (sign.code != ' ')
        letters.push_back({start, std::uint32_t(text.size()), float(sign.box.x()), float(sign.box.y()),
                           float(size.width()), float(size.height())});
    }
    return {text.toUtf8(), std::move(letters)};
  }

 private:
  using Signs = std::vector<std::vector<Sign>>;  // each letter with its vowels
  static constexpr Sign blank{U' ', {}, 0, 0, 0};

  static bool continues(const Sign& last, const Sign& next) {
    return last.turns == next.turns && std::abs(last.across - next.across) < 0.6 * std::max(last.size, next.size);
  }

  // Many programs print a letter several times, a little beside itself. The same vowel of two letters may stand as
  // close.
  static bool is_bold(const std::vector<Sign>& line, const Sign& next) {
    return !is_vowel(next) && std::ranges::any_of(line, [&](const Sign& sign) {
      const QPointF way = sign.box.center() - next.box.center();
      return sign.code == next.code && std::abs(way.x()) + std::abs(way.y()) < 0.1 * next.size;
    });
  }

  void add(std::vector<Sign> line) {
    const bool is_mixed = std::ranges::any_of(line, is_right_to_left, &Sign::code);
    if (is_mixed && is_written_as_shown(line)) std::ranges::reverse(line);
    Signs letters;
    for (Sign sign : line) {
      if (QChar::category(sign.code) == QChar::Other_Control || sign.code == 0xFFFD) continue;  // as large brackets
      if (QChar::isSpace(sign.code)) sign.code = ' ';
      if (!letters.empty() && is_vowel(sign) && start(sign) - end(letters.back()[0]) < 0.3 * sign.size)
        letters.back().push_back(sign);
      else
        letters.push_back({sign});
    }
    if (letters.empty()) return;
    if (is_mixed) std::ranges::stable_sort(letters, {}, [](const auto& letter) { return middle(letter[0]); });
    Signs words;
    for (std::vector<Sign>& letter : letters) {
      if (!words.empty() && are_parted(words.back(), letter)) words.push_back({blank});
      words.push_back(std::move(letter));
    }
    if (is_mixed) words = as_read(words);
    if (!signs_.empty() && parts_words(words[0][0].code)) signs_.push_back(blank);
    for (const std::vector<Sign>& letter : words)
      for (Sign sign : letter)
        sign.box = letter[0].box, signs_.push_back(sign);  // a letter is selected with its vowels
  }

  // Whether what is read from the right was written from the left.
  static bool is_written_as_shown(const std::vector<Sign>& line) {
    int steps = 0;
    const Sign* last = nullptr;
    for (const Sign& sign : line) {
      if (!is_right_to_left(sign.code)) continue;
      if (last) steps += middle(sign) > middle(*last) ? 1 : -1;
      last = &sign;
    }
    return steps > 0;
  }

  static bool are_parted(const std::vector<Sign>& last, const std::vector<Sign>& next) {
    const double size = std::min(last[0].size, next[0].size), gap = room(next).first - room(last).second;
    return gap > 0.12 * size || gap < -size;
  }
  // Vowels that are one sign with their letter have a part of its room.
  static std::pair<double, double> room(const std::vector<Sign>& letter) {
    double from = start(letter[0]), to = end(letter[0]);
    for (const Sign& vowel : letter) {
      if (std::abs(end(vowel) - from) < 1e-6) from = std::min(from, start(vowel));
      if (std::abs(start(vowel) - to) < 1e-6) to = std::max(to, end(vowel));
    }
    return {from, to};
  }

  // A line in which something is read from the right. What turned it for the page turns it back again, but for few.
  Signs as_read(const Signs& shown) {
    std::u16string text;
    std::ptrdiff_t runs_back = 0;
    for (const std::vector<Sign>& letter : shown) {
      const char32_t code = letter[0].code;
      text += code > 0xFFFF ? u'x' : char16_t(code);
      runs_back += is_right_to_left(code) - (QChar::direction(code) == QChar::DirL);
    }
    const bool is_from_right = runs_back >= 0 || runs_back_ >= 0;
    std::vector<std::int32_t> order(shown.size());
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<UBiDi, decltype(&ubidi_close)> line(ubidi_open(), ubidi_close);
    ubidi_setPara(line.get(), text.data(), std::int32_t(text.size()), is_from_right, nullptr, &error);
    ubidi_getVisualMap(line.get(), order.data(), &error);
    if (U_FAILURE(error)) return shown;
    Signs read;
    for (const std::int32_t at : order) read.push_back(shown[std::size_t(at)]);

    // Some programs tell the shape of a bracket, which is that of the other one where one reads from the right.
    std::vector<char32_t*> brackets;
    for (std::size_t i = 0; i < read.size(); ++i)
      if (ubidi_getLevelAt(line.get(), order[i]) % 2 == 1 && QChar::hasMirrored(read[i][0].code))
        brackets.push_back(&read[i][0].code);
    if (brackets.empty()) return read;
    const auto opens = [](char32_t code) { return QChar::category(code) == QChar::Punctuation_Open; };
    shapes_ += opens(*brackets.back()) - opens(*brackets.front());
    if (shapes_ > 0)
      for (char32_t* const code : brackets) *code = QChar::mirroredChar(*code);
    return read;
  }

  // Whether a blank stands for the end of the last line: not behind a hyphen that divides a word, nor within a Chinese
  // or Japanese sentence.
  bool parts_words(char32_t next) const {
    const auto is_unspaced = [](char32_t code) { return is_wide(code) && QChar::script(code) != QChar::Script_Hangul; };
    const char32_t last = signs_.back().code;
    const bool is_behind_word = signs_.size() > 1 && QChar::isLetterOrNumber(signs_.end()[-2].code);
    const bool divides = last == 0x2010 || (last == '-' && is_behind_word && QChar::isLetterOrNumber(next));
    return !divides && !(is_unspaced(last) && is_unspaced(next));
  }

  // Ghostscript has written "fi" and its like, where they are one sign, with swapped bytes: "昀椀".
  void turn_swapped() {
    const auto is_one = [&](std::size_t at) {
      return at < signs_.size() && std::u32string_view(U"昀椀氀琀").contains(signs_[at].code);
    };
    for (std::size_t at = 0; at < signs_.size(); ++at) {
      if (!is_one(at) || !is_one(at + 1)) continue;
      for (; is_one(at); ++at) signs_[at].code >>= 8;
    }
  }

  // Many of TeX's fonts have no letters with accents. It prints these above them, as signs that may come anywhere in
  // the text.
  void set_accents() {
    for (std::size_t at = signs_.size(); at-- > 0;) {
      const Sign accent = signs_[at];
      if (!combining(accent.code)) continue;
      const auto is_under = [&](const Sign& letter) {
        const QPointF way = letter.box.center() - accent.box.center();
        return QChar::isLetter(letter.code) && !combining(letter.code) &&
               std::abs(way.x()) < 0.5 * letter.box.width() && std::abs(way.y()) < 0.6 * letter.box.height();
      };
      const auto letter = std::ranges::find_if(signs_, is_under);
      if (letter == signs_.end()) continue;
      const char32_t both[] = {letter->code == U'ı' ? U'i' : letter->code, combining(accent.code)};
      const QString whole = QString::fromUcs4(both, 2).normalized(QString::NormalizationForm_C);
      if (whole.size() != 1) continue;
      letter->code = whole[0].unicode();
      const bool is_alone =
          at > 0 && signs_[at - 1].code == ' ' && at + 1 < signs_.size() && signs_[at + 1].code == ' ';
      signs_.erase(signs_.begin() + long(at), signs_.begin() + long(at) + (is_alone ? 2 : 1));
    }
  }

  std::vector<Sign> signs_;       // a blank takes no room
  std::ptrdiff_t runs_back_ = 0;  // how many letters more are read from the right than from the left
  int shapes_ = 0;                // how many lines more tell shapes
};

}  // namespace

Text text_of(const std::vector<Sign>& written) { return Page(written).text(); }

}  // namespace pdf
