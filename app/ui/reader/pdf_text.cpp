#include "app/ui/reader/pdf_text.h"

#include <unicode/brkiter.h>
#include <unicode/regex.h>

#include <algorithm>
#include <cmath>

namespace app {

using view::Point;
using view::Rect;

namespace {

struct Range {  // of a box, along its line or across it
  double from, to;
  double length() const { return to - from; }
  double middle() const { return (from + to) / 2; }
  double away(double at) const { return std::max({from - at, at - to, 0.0}); }
  double shared(const Range& o) const { return std::min(to, o.to) - std::max(from, o.from); }  // below 0: the gap
};
Range along(const Rect& box, bool isVertical) {
  return isVertical ? Range{box.y, box.bottom()} : Range{box.x, box.right()};
}
Range across(const Rect& box, bool isVertical) { return along(box, !isVertical); }
double along(Point at, bool isVertical) { return isVertical ? at.y : at.x; }
double across(Point at, bool isVertical) { return along(at, !isVertical); }

Rect united(const Rect& a, const Rect& b) {
  const double x = std::min(a.x, b.x), y = std::min(a.y, b.y);
  return {x, y, std::max(a.right(), b.right()) - x, std::max(a.bottom(), b.bottom()) - y};
}

// Whether a line is the next one of a paragraph.
bool continues(const Rect& paragraph, const PageText::Line& last, const PageText::Line& next) {
  const bool isVertical = next.isVertical;
  const Range above = across(last.box, isVertical), own = across(next.box, isVertical);
  const double step = isVertical ? above.middle() - own.middle() : own.middle() - above.middle();
  return last.isVertical == isVertical && step > own.length() / 2 && -above.shared(own) < 2 * own.length() &&
         along(paragraph, isVertical).shared(along(next.box, isVertical)) > 0;
}

// The height from which letters may be those of a "DRAFT" behind whole lines, which would be selected in their place.
double heightOfStamps(const std::vector<PdfLetter>& letters) {
  const double least = 15;
  std::vector<Point> middles;
  for (const auto& [place, box] : letters) middles.push_back({box.x + box.w / 2, box.y + box.h / 2});
  std::ranges::sort(middles, {}, &Point::y);
  double height = HUGE_VAL;
  for (const auto& [place, box] : letters) {
    if (box.h < least || box.h / 2 >= height) continue;
    const auto covers = [&](Point middle) { return box.contains(middle); };
    const auto from = std::ranges::lower_bound(middles, box.y, {}, &Point::y);
    if (std::count_if(from, std::ranges::upper_bound(middles, box.bottom(), {}, &Point::y), covers) > 5)
      height = box.h / 2;
  }
  return height;
}

}  // namespace

PageText::PageText(PdfText page) : text_(std::move(page.text)) {
  std::erase_if(page.letters,
                [height = heightOfStamps(page.letters)](const PdfLetter& letter) { return letter.box.h > height; });
  for (const PdfLetter& letter : page.letters) {
    if (const std::optional<bool> isVertical = continues(letter))
      lines_.back() = {united(lines_.back().box, letter.box), *isVertical};
    else
      lines_.push_back({letter.box});
    letters_.push_back({letter.place, letter.box, lines_.size() - 1});
  }
  for (Letter& letter : letters_) {
    const bool isVertical = lines_[letter.line].isVertical;
    double way = 0;  // from the letter before or to the next, whichever is nearer: numbers run on their own way
    for (const int beside : {-1, 1}) {
      double step = 0;  // none between a letter and its vowels
      for (int far = 1; step == 0 && far < 4; ++far) {
        const std::size_t other = std::size_t(&letter - letters_.data()) + std::size_t(beside * far);
        if (other >= letters_.size() || letters_[other].line != letter.line) break;
        step = beside * (along(letters_[other].box, isVertical).middle() - along(letter.box, isVertical).middle());
      }
      if (step != 0 && (way == 0 || std::abs(step) < std::abs(way))) way = step;
    }
    letter.runsBack = way < 0;
  }
  findParagraphs();
  findRooms();
}

void PageText::findParagraphs() {
  constexpr std::size_t most = 8;  // between two lines: their numbers, parts of a formula, other cells of a table
  for (std::size_t i = 0; i < lines_.size(); ++i) {
    std::size_t paragraph = paragraphs_.size();
    for (std::size_t back = 1; back <= std::min(i, most) && paragraph == paragraphs_.size(); ++back)
      if (const std::size_t its = paragraphOf_[i - back]; app::continues(paragraphs_[its], lines_[i - back], lines_[i]))
        paragraph = its;
    if (paragraph == paragraphs_.size()) paragraphs_.push_back(lines_[i].box);
    paragraphs_[paragraph] = united(paragraphs_[paragraph], lines_[i].box);
    paragraphOf_.push_back(paragraph);
  }
}

// A line may fill its paragraph. But a title above the first of two columns makes that as wide as both: then it is as
// wide as those lines that have room beside the other column.
void PageText::findRooms() {
  for (std::size_t i = 0; i < lines_.size(); ++i) {
    const auto& [box, isVertical] = lines_[i];
    rooms_.push_back(paragraphs_[paragraphOf_[i]]);
    if (rooms_[i] == box) continue;
    const Range own = along(box, isVertical), height = across(box, isVertical);
    Range free{-HUGE_VAL, HUGE_VAL};
    for (std::size_t j = 0; j < lines_.size(); ++j) {
      const Range other = along(lines_[j].box, isVertical);
      if (paragraphOf_[j] == paragraphOf_[i] || across(lines_[j].box, isVertical).shared(height) <= 0) continue;
      if (other.from >= own.to) free.to = std::min(free.to, other.from);
      if (other.to <= own.from) free.from = std::max(free.from, other.to);
    }
    std::optional<Rect> column;
    for (std::size_t j = 0; j < lines_.size(); ++j) {
      const Range other = along(lines_[j].box, isVertical);
      if (j != i && paragraphOf_[j] == paragraphOf_[i] && other.from >= free.from && other.to <= free.to)
        column = united(column.value_or(box), lines_[j].box);
    }
    if (column) rooms_[i] = *column;
  }
}

// Whether a line that goes on with this letter is vertical; nothing: another line begins. The second letter decides. It
// stands below the first one and follows it without a blank, which ends the short lines of a list.
std::optional<bool> PageText::continues(const PdfLetter& next) const {
  if (lines_.empty()) return {};
  const Line& line = lines_.back();
  const Letter& last = letters_.back();
  const auto joins = [&](bool isVertical) {
    const Range wide = across(line.box, isVertical), own = across(next.box, isVertical);
    const double gap = -along(last.box, isVertical).shared(along(next.box, isVertical));
    return wide.shared(own) > std::min(wide.length(), own.length()) / 3 &&  // an index hangs below its line
           gap < 2 * std::max(wide.length(), own.length());
  };
  const bool isSecond = line.box == last.box && last.place.end == next.place.start;
  if (!line.isVertical && joins(false)) return false;
  if ((line.isVertical || isSecond) && joins(true)) return true;
  return {};
}

static bool isInAddress(const icu::UnicodeString& text, std::int32_t at) {
  const std::int32_t start = text.lastIndexOf(u' ', 0, at) + 1;
  return text.indexOf(u'/', start, at - start) >= 0 || text.indexOf(u'@', start, at - start) >= 0;
}

// The hyphens at the ends of lines that divide a word, from the last to the first.
template <class F>
void PageText::eachDivision(const icu::UnicodeString& text, const F& use) const {
  for (std::size_t i = letters_.size(); i-- > 1;) {
    const Letter &hyphen = letters_[i - 1], &next = letters_[i];
    const auto at = std::int32_t(hyphen.place.start);
    if (hyphen.line != next.line && hyphen.place.end == next.place.start &&
        (text.charAt(at) == '-' || text.charAt(at) == 0x2010) && u_islower(text.char32At(at + 1)) &&
        !isInAddress(text, at))
      use(at);
  }
}

// As in "Hard- und Software", where only a blank is missing.
static bool isOfPair(const icu::UnicodeString& text, std::int32_t hyphen) {
  const auto follows = [&](const icu::UnicodeString& word) {
    return text.compare(hyphen + 1, word.length(), word) == 0;
  };
  return follows(u"und ") || follows(u"oder ") || follows(u"and ") || follows(u"or ");
}

// Words are whole, since no search would find their halves.
std::string PageText::part(TextSpan span) const {
  icu::UnicodeString part = icu::UnicodeString::fromUTF8(text_);
  part.truncate(std::int32_t(span.end));
  eachDivision(part, [&](std::int32_t hyphen) {
    if (hyphen >= std::int32_t(span.start)) part.replace(hyphen, 1, isOfPair(part, hyphen) ? u"- " : u"");
  });
  std::string text;
  return part.remove(0, std::int32_t(span.start)).toUTF8String(text);
}

std::vector<PageText::Line> PageText::lines(TextSpan span) const {
  std::vector<Line> found;
  std::size_t last = lines_.size();
  for (const Letter& letter : letters_) {
    if (letter.place.end <= span.start || letter.place.start >= span.end) continue;
    if (std::exchange(last, letter.line) == letter.line)
      found.back().box = united(found.back().box, letter.box);
    else
      found.push_back({letter.box, lines_[letter.line].isVertical});
  }
  return found;
}

Rect PageText::around(TextSpan span) const {
  const std::vector<Line> covered = lines(span);
  Rect all = covered.empty() ? Rect() : covered.front().box;
  for (const Line& line : covered) {
    if (line.box.bottom() < all.y) break;
    all = united(all, line.box);
  }
  return all;
}

// First the line, then its letter: another line may have one that is nearer.
const PageText::Letter* PageText::nearest(Point at) const {
  const auto isBeside = [&](const Line& line) {
    return across(line.box, line.isVertical).away(across(at, line.isVertical)) == 0;
  };
  Range free[2] = {{-HUGE_VAL, HUGE_VAL}, {-HUGE_VAL, HUGE_VAL}};  // up to the next lines, which hide those behind them
  for (const Line& line : lines_) {
    if (!isBeside(line)) continue;
    const Range length = along(line.box, line.isVertical);
    auto& [from, to] = free[line.isVertical];
    if (length.to < along(at, line.isVertical)) from = std::max(from, length.to);
    if (length.from > along(at, line.isVertical)) to = std::min(to, length.from);
  }
  std::size_t nearest = 0;
  double least = HUGE_VAL;
  for (std::size_t i = 0; i < lines_.size(); ++i) {
    const auto& [box, isVertical] = lines_[i];
    const Range length = along(box, isVertical), height = across(box, isVertical);
    if (isBeside(lines_[i]) && free[isVertical].shared(length) < 0) continue;
    const double beside = along(at, isVertical), above = across(at, isVertical);
    const Range room = along(rooms_[i], isVertical);  // beside a short line it is its own
    // Rather along the line. Where two boxes overlap, the one whose middle is nearer.
    const double distance = std::hypot(room.away(beside), 8 * height.away(above)) +
                            0.02 * (length.away(beside) + std::abs(above - height.middle()));
    if (distance < least) least = distance, nearest = i;
  }
  const Letter* found = nullptr;
  for (const Letter& letter : letters_) {
    if (letter.line != nearest) continue;
    const bool isVertical = lines_[nearest].isVertical;
    const double distance = along(letter.box, isVertical).away(along(at, isVertical)) +
                            0.01 * std::abs(across(at, isVertical) - across(letter.box, isVertical).middle());
    if (!found || distance < least) least = distance, found = &letter;
  }
  return found;
}

// Also just beside a letter, and above a small one on its line.
const PageText::Letter* PageText::letterAt(Point at) const {
  const Letter* const letter = nearest(at);
  if (!letter) return nullptr;
  const Line& line = lines_[letter->line];
  const double near = 0.3 * across(line.box, line.isVertical).length();
  const Rect& box = letter->box;
  return Rect{box.x - near, box.y - near, box.w + 2 * near, box.h + 2 * near}.contains(at) ? letter : nullptr;
}

// A letter belongs to a selection when the mouse is past its middle, and its vowels with it.
std::uint32_t PageText::boundary(Point at) const {
  const Letter* letter = nearest(at);
  const bool isVertical = lines_[letter->line].isVertical;
  const bool isPast = along(at, isVertical) > along(letter->box, isVertical).middle();
  if (isPast == letter->runsBack) return letter->place.start;
  while (letter != &letters_.back() && letter[1].box == letter->box) ++letter;
  return letter->place.end;
}

TextSpan PageText::between(Point from, Point to) const {
  if (letters_.empty()) return {};
  const auto [start, end] = std::minmax({boundary(from), boundary(to)});
  return start < end ? TextSpan{start, end} : TextSpan();
}

// With a sign that ends nothing for each hyphen that divides a word.
icu::UnicodeString PageText::joined() const {
  icu::UnicodeString text = icu::UnicodeString::fromUTF8(text_);
  eachDivision(text, [&](std::int32_t hyphen) {
    if (!isOfPair(text, hyphen)) text.setCharAt(hyphen, 0xAD);
  });
  return text;
}

TextSpan PageText::wordAt(Point at) const {
  const Letter* const letter = letterAt(at);
  UErrorCode error = U_ZERO_ERROR;
  const std::unique_ptr<icu::BreakIterator> words(icu::BreakIterator::createWordInstance("", error));
  if (!letter || U_FAILURE(error)) return {};
  const icu::UnicodeString text = joined();
  words->setText(text);
  const std::int32_t end = words->following(std::int32_t(letter->place.start));
  if (end == icu::BreakIterator::DONE || words->getRuleStatus() < UBRK_WORD_NONE_LIMIT) return {};
  return {std::uint32_t(words->previous()), std::uint32_t(end)};
}

// Whether a line ends though the next word would have had room on it, or stands far above the next one: a heading, an
// item, the last of a paragraph.
bool PageText::endsEarly(const Letter& last) const {
  const Letter* next = &last + 1;
  Rect word = next->box;
  for (; next != &letters_.back() && next[1].line == next->line && next[1].place.start == next->place.end; ++next)
    word = united(word, next[1].box);
  const Line& line = lines_[last.line];
  const Rect& paragraph = paragraphs_[paragraphOf_[last.line]];
  const Range room = along(paragraph, line.isVertical), end = along(last.box, line.isVertical);
  const Range above = across(line.box, line.isVertical), below = across(lines_[next->line].box, line.isVertical);
  const double gap = line.isVertical ? above.from - below.to : below.from - above.to, height = above.length();
  return paragraph == line.box || gap > height ||
         along(word, lines_[next->line].isVertical).length() + height / 3 <
             (last.runsBack ? end.from - room.from : room.to - end.to);
}

std::vector<TextSpan> PageText::sentences() const {
  UErrorCode error = U_ZERO_ERROR;
  icu::UnicodeString text = joined();
  for (std::size_t i = 1; i < letters_.size(); ++i) {
    const Letter &last = letters_[i - 1], &next = letters_[i];
    if (last.line != next.line && last.place.end < next.place.start &&
        !u_islower(text.char32At(std::int32_t(next.place.start))) && endsEarly(last))
      text.setCharAt(std::int32_t(last.place.end), 0x2029);  // ends a paragraph
  }
  // As in an EPUB: page/text.js says why.
  const auto replace = [&](const char16_t* signs, const char16_t* by) {
    text = icu::RegexMatcher(signs, text, 0, error).replaceAll(by, error);
  };
  replace(
      uR"((?<=(?<!\p{L})(?:(?!I)\p{Lu}|\p{Lu}[b-df-hj-np-tv-xz]{1,2}|[IVXL]{2,5})|^ ?I)\.(?=\s)|)"
      uR"((?<=(?<!\p{L})\p{L})\.(?=\s\p{L}\.)|(?<=(?<![\p{N}.,])\p{Nd}{1,2})\.(?=\s)|)"
      uR"([!?。！？](?=[\s"'\p{Pi}\p{Pf}\p{Pe}\p{Pd}]+[\p{Ll}と])|)"
      uR"((?<=\p{Ll}[.!?]["'\p{Pf}]?\p{Nd}{0,2})\p{Nd}(?=\p{Nd}{0,2}\s))",  // of a note
      u"\u00AD");
  replace(uR"((?<=[。！？])[\p{Ps}\p{Pi}])", u"一");
  const std::unique_ptr<icu::BreakIterator> ends(icu::BreakIterator::createSentenceInstance("", error));
  if (U_FAILURE(error)) return {};
  ends->setText(text);
  std::vector<TextSpan> found;
  for (std::int32_t start = 0, end = ends->next(); end != icu::BreakIterator::DONE; start = end, end = ends->next()) {
    std::int32_t first = start, last = end;
    while (first < last && u_isUWhiteSpace(text.charAt(first))) ++first;
    while (first < last && u_isUWhiteSpace(text.charAt(last - 1))) --last;
    bool hasWords = false;
    for (std::int32_t at = first; at < last && !hasWords; at = text.moveIndex32(at, 1))
      hasWords = u_isalnum(text.char32At(at));
    if (hasWords) found.push_back({std::uint32_t(first), std::uint32_t(last)});
  }
  return found;
}

std::uint32_t PageText::firstBelow(double y) const {
  const auto letter = std::ranges::find_if(letters_, [=](const Letter& letter) { return letter.box.y >= y; });
  return letter == letters_.end() ? std::uint32_t(-1) : letter->place.start;
}

}  // namespace app
