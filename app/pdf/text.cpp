#include "app/pdf/text.h"

#include <unicode/ubidi.h>

#include <QString>
#include <algorithm>
#include <cmath>
#include <string_view>
#include <utility>

namespace pdf {
namespace {

using Sign = Word::Letter;  // a blank has no box

// Chinese, Japanese and Korean letters and their signs.
bool is_wide(char32_t code) { return (code >= 0x2E80 && code < 0xFB00) || (code > 0xFF00 && code <= 0xFF60); }

// The accent that takes the place of one that stands by itself. 0: it is none.
char16_t combining(char32_t code) {
  constexpr std::u32string_view alone = U"`´ˆ˜¯˘˙¨˚˝ˇ¸˛";
  constexpr std::u16string_view above = u"\x300\x301\x302\x303\x304\x306\x307\x308\x30A\x30B\x30C\x327\x328";
  const std::size_t at = alone.find(code);
  return at == alone.npos ? 0 : above[at];
}

// The letter that has it. 0: there is none.
char32_t with_accent(char32_t letter, char32_t accent) {
  const char32_t both[] = {letter == U'ı' ? U'i' : letter, accent};
  const QString whole = QString::fromUcs4(both, 2).normalized(QString::NormalizationForm_C);
  return whole.size() == 1 ? whole[0].unicode() : 0;
}

class Page {
 public:
  explicit Page(const std::vector<Word>& words) {
    std::vector<const Word*> line;
    for (const Word& word : words) {
      if (!line.empty() && !continues(*line.back(), word)) add(std::exchange(line, {}));
      line.push_back(&word);
    }
    add(line);
    turn_swapped();
    set_accents();
  }

  Text text() const {
    QString text;
    std::vector<Letter> letters;
    for (const auto& [code, box] : signs_) {
      const auto start = std::uint32_t(text.size());
      text += QChar::fromUcs4(code);
      if (!box.isEmpty())
        letters.push_back({start, std::uint32_t(text.size()), float(box.x()), float(box.y()), float(box.width()),
                           float(box.height())});
    }
    return {text.toUtf8(), std::move(letters)};
  }

 private:
  static bool continues(const Word& last, const Word& next) {
    return last.turns == next.turns && std::abs(last.across - next.across) < 0.6 * std::max(last.size, next.size);
  }

  void add(std::vector<const Word*> words) {
    const auto runs_back = [](const Word* word) {
      return std::ranges::any_of(word->letters, is_right_to_left, &Sign::code);
    };
    const bool is_mixed = std::ranges::any_of(words, runs_back);
    if (is_mixed) std::ranges::stable_sort(words, {}, &Word::start);
    std::vector<Sign> line;
    const Word* last = nullptr;
    for (const Word* const word : words) {
      const double size = last ? std::min(last->size, word->size) : 0, gap = last ? word->start - last->end : 0;
      if (!line.empty() && (gap > 0.12 * size || gap < -size)) line.push_back({U' ', {}});
      for (const Sign& letter : word->letters) add(letter, line);
      last = word;
    }
    if (is_mixed) line = as_read(line);
    if (line.empty()) return;
    if (!signs_.empty() && parts_words(line.front().code)) signs_.push_back({U' ', {}});
    std::ranges::move(line, std::back_inserter(signs_));
  }

  static void add(Sign letter, std::vector<Sign>& line) {
    const QChar::Category category = QChar::category(letter.code);
    if (category == QChar::Other_Control || QChar::isSpace(letter.code)) return;  // as large brackets of formulas
    // Browsers write the letter of a page, as "生", as the radical that looks the same.
    if (letter.code >= 0x2E80 && letter.code < 0x2FE0 && QChar::decompositionTag(letter.code) == QChar::Compat)
      letter.code = QChar::decomposition(letter.code)[0].unicode();
    letter.box.setSize(letter.box.size().expandedTo({0.5, 0.5}));
    if (category == QChar::Mark_NonSpacing && !line.empty() && !line.back().box.isEmpty())
      if (const char32_t whole = with_accent(line.back().code, letter.code)) {
        line.back() = {whole, line.back().box | letter.box};
        return;
      }
    line.push_back(letter);
  }

  // A line in which something is read from the right.
  static std::vector<Sign> as_read(const std::vector<Sign>& shown) {
    std::u16string text;
    std::ptrdiff_t left = 0;
    for (const Sign& sign : shown) {
      text += sign.code > 0xFFFF ? u'x' : char16_t(sign.code);
      left += is_right_to_left(sign.code) - (QChar::direction(sign.code) == QChar::DirL);
    }
    const auto length = std::int32_t(text.size());
    std::vector<std::int32_t> order(shown.size());
    UErrorCode error = U_ZERO_ERROR;
    const std::unique_ptr<UBiDi, decltype(&ubidi_close)> lines(ubidi_open(), ubidi_close);
    // What turns a line for the page turns it back again, but for few.
    ubidi_setPara(lines.get(), text.data(), length, left >= 0 ? UBIDI_RTL : UBIDI_LTR, nullptr, &error);
    ubidi_getVisualMap(lines.get(), order.data(), &error);
    if (U_FAILURE(error)) return shown;
    std::vector<Sign> read;
    for (const std::int32_t at : order) read.push_back(shown[std::size_t(at)]);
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

  // TeX prints the accents of capital letters above them, as signs that may come anywhere in the text. The library
  // joins others.
  void set_accents() {
    for (std::size_t at = signs_.size(); at-- > 0;) {
      const auto [code, accent] = signs_[at];
      if (code == '`' || !combining(code)) continue;
      const auto is_under = [&, box = accent](const Sign& letter) {
        return QChar::isLetter(letter.code) && !combining(letter.code) && letter.box.left() <= box.center().x() &&
               box.center().x() <= letter.box.right() &&
               std::abs(letter.box.center().y() - box.center().y()) < 0.6 * letter.box.height();
      };
      const auto letter = std::ranges::find_if(signs_, is_under);
      const char32_t whole = letter == signs_.end() ? 0 : with_accent(letter->code, combining(code));
      if (!whole) continue;
      *letter = {whole, letter->box | accent};
      const bool is_alone =
          at > 0 && signs_[at - 1].code == ' ' && at + 1 < signs_.size() && signs_[at + 1].code == ' ';
      signs_.erase(signs_.begin() + long(at), signs_.begin() + long(at) + (is_alone ? 2 : 1));
    }
  }

  std::vector<Sign> signs_;
};

}  // namespace

Text text_of(const std::vector<Word>& words) { return Page(words).text(); }

}  // namespace pdf
