#include "view/qt/text.h"

#include <unicode/uchar.h>
#include <unicode/uscript.h>
#include <QFontDatabase>
#include <QFontInfo>
#include <QFontMetricsF>
#include <QGlyphRun>
#include <QPainter>
#include <QRawFont>
#include <QTextBoundaryFinder>
#include <QTextDocument>
#include <QTextLayout>
#include <climits>
#include <cmath>
#include <list>
#include <unordered_map>

#include "view/qt/painter.h"

namespace view {

// More than any window shows of one text; what follows is cut.
static constexpr size_t longest_text = 100'000;
// Breaking a word where a line ends costs as much as the word is long. Longer ones may also break at this distance, and
// what nobody reads as a word is cut, but for scripts that are written without blanks.
static constexpr size_t long_word = 500, longest_word = 5000;
// A word of up to so many letters stays whole while letters of this size let it.
static constexpr int whole_word = 24;
static constexpr double least_letters = 11, least_title = 22;
static constexpr size_t remembered = 3000;
static constexpr qsizetype longest_shown = 2000;

QString shownText(const std::string& text) {
  const QString all = QString::fromStdString(text);
  if (all.size() <= longest_shown) return all;
  return all.first(longest_shown - all[longest_shown - 1].isHighSurrogate()) + QChar(0x2026);
}

QString plainText(const std::string& text) {
  const QString plain = shownText(text);
  if (!Qt::mightBeRichText(plain)) return plain;  // the other form wraps early
  return Qt::convertFromPlainText(plain, Qt::WhiteSpaceNormal);
}

// The desktop's own where ours are missing: it is only found by its name, and the emoji have digits and blanks too.
static QStringList familiesOf(const QStringList& ours, const QString& kind) {
  QStringList found;
  for (const QString& family : ours)
    if (QFontDatabase::hasFamily(family)) found << family;
  if (found.isEmpty()) found << QFontInfo(QFont(kind)).family();
  // Else Qt takes the letters of one Urdu word from several fonts, where they don't join, and draws many emoji with
  // fonts for symbols.
  return found << "Noto Sans Arabic" << "Noto Color Emoji";
}

QFont fontOf(const Font& font) {
  static const QStringList families[] = {familiesOf({"Inter", "Noto Sans"}, "sans-serif"),
                                         familiesOf({"Noto Serif", "DejaVu Serif"}, "serif"),
                                         familiesOf({"Noto Sans Mono"}, "monospace")};
  static constexpr QFont::Weight weights[] = {QFont::Normal, QFont::Normal, QFont::Medium, QFont::DemiBold,
                                              QFont::Bold};
  QFont made;
  made.setFamilies(families[int(font.family)]);
  made.setPixelSize(std::max(1, int(std::lround(font.size))));  // Qt knows whole sizes only
  made.setWeight(weights[int(font.weight)]);
  made.setItalic(font.italic);
  made.setHintingPreference(QFont::PreferNoHinting);  // a text breaks alike on every screen
  made.setStyleStrategy(QFont::StyleStrategy(QFont::PreferAntialias | QFont::NoSubpixelAntialias));
  if (font.tracking != 0) made.setLetterSpacing(QFont::AbsoluteSpacing, font.tracking);
  return made;
}

// A font as texts need it, looked up once.
struct Face {
  Font key;
  QFont font;
  double ascent, height;       // of a line, whole points
  std::array<double, 10> gap;  // what each digit lacks to the widest one
};
static const Face& faceOf(const Font& font) {
  static std::list<Face> known;
  for (auto face = known.begin(); face != known.end(); ++face)
    if (face->key == font) {
      known.splice(known.begin(), known, face);
      return known.front();
    }
  if (known.size() > 300) known.pop_back();
  Face face{font, fontOf(font), 0, 0, {}};
  const QFontMetricsF metrics(face.font);
  face.height = std::ceil(metrics.ascent() + metrics.descent());
  face.ascent = std::round(metrics.ascent() + (face.height - metrics.ascent() - metrics.descent()) / 2);
  double widest = 0;
  for (int i = 0; i < 10; ++i) {
    face.gap[size_t(i)] = metrics.horizontalAdvance(QChar('0' + i));
    widest = std::max(widest, face.gap[size_t(i)]);
  }
  for (double& gap : face.gap) gap = widest - gap;
  known.push_front(std::move(face));
  return known.front();
}

// --- Bytes and letters

// The length of a well-formed UTF-8 sequence, else 0.
static size_t sequence(const std::string& s, size_t i, char32_t& c) {
  const auto byte = [&](size_t k) { return k < s.size() ? uint8_t(s[k]) : 0; };
  const uint8_t lead = byte(i);
  if (lead < 0x80) return c = lead, 1;
  const size_t n = lead >= 0xF0 ? 4 : lead >= 0xE0 ? 3 : 2;
  if (lead < 0xC2 || lead > 0xF4) return 0;
  c = lead & (0xFF >> (n + 1));
  for (size_t k = 1; k < n; ++k) {
    if ((byte(i + k) & 0xC0) != 0x80) return 0;
    c = c << 6 | (byte(i + k) & 0x3F);
  }
  static constexpr char32_t least[] = {0, 0, 0x80, 0x800, 0x10000};
  return c < least[n] || c > 0x10FFFF || (c >= 0xD800 && c < 0xE000) ? 0 : n;
}

// Where a line may end beside a letter.
enum class Breaks : uint8_t { never, by_word, anywhere };  // by_word: as in Thai, whose words only a dictionary knows
static Breaks breaksAt(char32_t c) {
  if (c == ' ' || c == QChar::LineSeparator) return Breaks::anywhere;
  if (c < 0xE00) return Breaks::never;
  const int kind = u_getIntPropertyValue(UChar32(c), UCHAR_LINE_BREAK);
  if (kind == U_LB_COMPLEX_CONTEXT) return Breaks::by_word;
  return kind == U_LB_IDEOGRAPHIC ? Breaks::anywhere : Breaks::never;
}

// Other scripts have no italics: their letters would only be slanted.
static bool hasItalics(char32_t c) {
  if (c < 0x530 || !u_isalpha(UChar32(c))) return true;
  UErrorCode error = U_ZERO_ERROR;
  const UScriptCode script = uscript_getScript(UChar32(c), &error);
  return script == USCRIPT_LATIN || script == USCRIPT_GREEK || script == USCRIPT_CYRILLIC;
}

// A text as Qt shapes it; lines are laid out again and again without shaping.
struct Shaped {
  std::vector<StyledRun> runs;
  QString text;
  std::vector<uint32_t> bytes;  // where each unit of `text` begins; one more for the end
  std::vector<int> ends;        // of each run, in units
  std::vector<Face> faces;      // of each run
  bool shortened = false;
  QTextLayout layout;
  const void* laid_for = nullptr;  // the block whose lines stand in `layout`

  explicit Shaped(std::vector<StyledRun> r) : runs(std::move(r)) {
    uint32_t base = 0, end = 0;
    size_t word = 0, unbroken = 0;
    for (const StyledRun& run : runs) {
      Font font = run.font;
      for (size_t i = 0; i < run.text.size() && !shortened;) {
        char32_t c = 0;
        size_t n = sequence(run.text, i, c);
        if (n == 0) c = QChar::ReplacementCharacter, n = 1;
        if (c == '\n') c = QChar::LineSeparator;
        if (c < ' ') c = ' ';
        font.italic = font.italic && hasItalics(c);
        const Breaks breaks = breaksAt(c);
        word = breaks == Breaks::never ? word + 1 : 0;
        unbroken = breaks == Breaks::never || breaks == Breaks::by_word ? unbroken + 1 : 0;
        if (unbroken >= long_word && !QChar::isMark(c)) append(0x200B, base + uint32_t(i)), unbroken = 0;
        append(c, base + uint32_t(i));
        i += n;
        end = base + uint32_t(i);
        shortened = bytes.size() >= longest_text || word == longest_word;
      }
      base += uint32_t(run.text.size());
      ends.push_back(int(text.size()));
      faces.push_back(faceOf(font));
    }
    bytes.push_back(shortened ? end : base);
    layout.setText(text);
    QTextOption option(Qt::AlignLeft | Qt::AlignAbsolute);
    option.setTextDirection(Qt::LayoutDirectionAuto);  // that of its first letter
    option.setWrapMode(QTextOption::WrapAtWordBoundaryOrAnywhere);
    layout.setTextOption(option);
    layout.setCacheEnabled(true);
    if (!faces.empty()) layout.setFont(faces[0].font);
    setFormats();
  }

  void append(char32_t c, uint32_t byte) {
    for (const char16_t unit : QChar::fromUcs4(c)) text.append(unit), bytes.push_back(byte);
  }

  void setFormats() {
    QList<QTextLayout::FormatRange> formats;
    const auto add = [&](int from, int to, const QFont& font) {
      QTextCharFormat format;
      format.setFont(font);
      formats.push_back({from, to - from, format});
    };
    for (size_t r = 0; r < runs.size(); ++r) {
      const int from = r ? ends[r - 1] : 0;
      if (r > 0 && from < ends[r]) add(from, ends[r], faces[r].font);
      if (!runs[r].font.equalDigits) continue;
      for (int i = from; i < ends[r]; ++i) {  // each digit in a cell of the widest one
        if (gap(r, i) == 0) continue;
        QFont font = faces[r].font;
        font.setLetterSpacing(QFont::AbsoluteSpacing, runs[r].font.tracking + gap(r, i));
        add(i, i + 1, font);
      }
    }
    if (!formats.empty()) layout.setFormats(formats);
  }

  double gap(size_t r, int i) const {  // what a digit lacks to the widest one
    const int digit = text[i].unicode() - '0';
    return digit < 0 || digit > 9 || faces[r].gap[size_t(digit)] < 0.01 ? 0 : faces[r].gap[size_t(digit)];
  }
  int unit(size_t byte) const {
    return int(std::lower_bound(bytes.begin(), bytes.end() - 1, uint32_t(byte)) - bytes.begin());
  }
};

struct TextLine {
  int from, length;
  double y, height, width;
};

class QtBlock final : public TextBlock {
 public:
  std::shared_ptr<Shaped> shaped;
  double wrap = 0;  // the width it was broken in
  Align align = Leading;
  std::vector<TextLine> laid;
  struct Piece {
    QGlyphRun glyphs;
    Color color;
    double baseline;
  };
  mutable std::optional<std::vector<Piece>> pieces;  // made when first painted
  mutable std::optional<std::vector<TextShape>> shapes;

  // Breaks into lines until `most` or `height` is reached. False: there is more.
  bool lay(int most, double room) {
    QTextLayout& layout = shaped->layout;
    layout.beginLayout();
    double y = 0, width = 0;
    bool whole = !shaped->shortened;
    for (;;) {
      QTextLine line = layout.createLine();
      if (!line.isValid()) break;
      line.setLineWidth(wrap);
      double ascent = 0, descent = 0, spacing = 0;
      const int from = line.textStart(), to = from + line.textLength();
      for (size_t r = 0; r < shaped->runs.size(); ++r) {
        const int begin = r ? shaped->ends[r - 1] : 0;
        if (begin >= std::max(to, from + 1) || (shaped->ends[r] <= from && r + 1 < shaped->runs.size())) continue;
        const Face& face = shaped->faces[r];
        ascent = std::max(ascent, face.ascent), descent = std::max(descent, face.height - face.ascent);
        spacing = std::max(spacing, face.key.lineSpacing);
      }
      if (!laid.empty()) y += spacing;
      if (!laid.empty() && (int(laid.size()) == most || y + ascent + descent > room + 0.01)) {
        whole = false;
        break;
      }
      if (laid.empty()) baseline = ascent;
      line.setPosition({0, y + ascent - line.ascent()});
      // Before a letter of another font Qt adds an overhang that it did not count when it broke the line.
      const double length = std::min(line.naturalTextWidth(), std::max(line.horizontalAdvance(), wrap));
      laid.push_back({from, to - from, y, ascent + descent, length});
      width = std::max(width, laid.back().width);
      y += ascent + descent;
    }
    layout.endLayout();
    size = {std::ceil(width - 0.001), laid.empty() ? 0 : y};
    if (laid.empty()) baseline = 0;
    lines.clear();
    for (const TextLine& line : laid) lines.push_back(shaped->bytes[size_t(line.from)]);
    if (lines.empty()) lines.push_back(0);
    shaped->laid_for = nullptr;
    return whole;
  }

  // A last letter that leans over its end may need more room than its line is long.
  void roundWidth() {
    for (int more = 0; laid.size() > 1 && more < 4 && size.w < wrap; ++more, ++size.w) {
      QtBlock again;
      again.shaped = shaped, again.wrap = size.w;
      again.lay(int(laid.size()), Unbounded);
      if (again.lines == lines) return;
    }
  }

  // Other blocks of the same text may have broken it in another way since. Qt need not find as many lines again: by
  // now a letter may come from another font.
  QTextLine line(size_t i) const {
    if (shaped->laid_for != this) layAgain();
    return shaped->layout.lineAt(std::min(int(i), shaped->layout.lineCount() - 1));
  }
  void layAgain() const {
    QtBlock again;
    again.shaped = shaped, again.wrap = wrap;
    again.lay(int(laid.size()), Unbounded);
    const bool leftwards = align != Center && shaped->text.isRightToLeft();
    shaped->laid_for = this;
    for (size_t i = 0; i < again.laid.size(); ++i) {
      const double rest = size.w - again.laid[i].width;
      const double x = align == Center ? rest / 2 : (align == Trailing) != leftwards ? rest : 0;
      line(i).setPosition({x, line(i).position().y()});
    }
  }

  size_t at(Point p) const override {
    if (laid.empty()) return 0;
    size_t i = 0;
    while (i + 1 < laid.size() && p.y >= laid[i + 1].y) ++i;
    const int unit = line(i).xToCursor(p.x);
    return shaped->bytes[size_t(unit)];
  }

  std::vector<Rect> areas(size_t from, size_t to) const override {
    std::vector<Rect> out;
    const int a = shaped->unit(from), b = shaped->unit(to);
    for (size_t i = 0; i < laid.size(); ++i) {
      const TextLine& l = laid[i];
      const int begin = std::max(a, l.from), end = std::min(b, l.from + l.length);
      if (begin >= end) continue;
      const QTextLine line = this->line(i);
      const bool whole = end - begin == l.length;  // where directions mix, its ends are not those of its letters
      const double x = whole ? line.x() : line.cursorToX(begin), right = whole ? x + l.width : line.cursorToX(end);
      out.push_back({std::min(x, right), l.y, std::abs(right - x), l.height});
    }
    return out;
  }

  const std::vector<Piece>& painted() const {
    if (pieces) return *pieces;
    pieces.emplace();
    for (size_t i = 0; i < laid.size(); ++i)
      for (size_t r = 0; r < shaped->runs.size(); ++r) {
        const int from = std::max(laid[i].from, r ? shaped->ends[r - 1] : 0);
        const int to = std::min(laid[i].from + laid[i].length, shaped->ends[r]);
        if (from >= to || shaped->runs[r].masked) continue;
        const bool cells = shaped->runs[r].font.equalDigits;
        for (int at = from, end = to; at < to; at = end) {
          const double gap = cells ? shaped->gap(r, at) : 0;
          if (cells)
            for (end = at + 1; end < to && shaped->gap(r, end) == gap;) ++end;
          for (QGlyphRun& run : line(i).glyphRuns(at, end - at)) {
            QList<QPointF> places = run.positions();
            if (places.isEmpty()) continue;
            for (QPointF& place : places) place.rx() += gap / 2;  // in the middle of its cell
            if (gap > 0) run.setPositions(places);
            pieces->push_back({run, shaped->runs[r].color, places[0].y()});
          }
        }
      }
    return *pieces;
  }
};

// --- Measuring

static std::shared_ptr<QtBlock> broken(const std::shared_ptr<Shaped>& shaped, const TextFit& fit) {
  auto block = std::make_shared<QtBlock>();
  block->shaped = shaped;
  // Whole points: the width reported, rounded up, then never has room for another word.
  block->wrap = fit.width == Unbounded ? 1e6 : std::max(1.0, std::floor(fit.width + 0.001));
  block->align = fit.align;
  int most = fit.lines;
  // Nobody reads a column of single letters: it only tells how narrow the text can get.
  if (!shaped->runs.empty() && block->wrap < shaped->runs[0].font.size) most = most ? std::min(most, 20) : 20;
  block->cut = !block->lay(most, fit.height);
  block->roundWidth();
  return block;
}

static std::shared_ptr<Shaped> withDots(const Shaped& whole, int end) {
  std::vector<StyledRun> kept;
  size_t left = whole.bytes[size_t(end)];
  for (const StyledRun& r : whole.runs) {
    kept.push_back(r);
    kept.back().text.resize(std::min(left, r.text.size()));
    left -= kept.back().text.size();
    if (left == 0) break;
  }
  kept.back().text += "\u2026";
  return std::make_shared<Shaped>(std::move(kept));
}

// Ends with an ellipsis what has no room for its whole text.
static std::shared_ptr<QtBlock> shortened(const QtBlock& full, const TextFit& fit) {
  const Shaped& whole = *full.shaped;
  const int last = full.laid.back().from;  // of the line that has to end
  size_t run = 0;
  while (run + 1 < whole.runs.size() && whole.ends[run] <= last) ++run;
  const double dots = QFontMetricsF(whole.faces[run].font).horizontalAdvance(QChar(0x2026));

  QString rest = whole.text.mid(last, 2000);
  if (const qsizetype end = rest.indexOf(QChar::LineSeparator); end >= 0) rest.truncate(end);
  QTextLayout line(rest, whole.faces[run].font);
  QList<QTextLayout::FormatRange> formats;
  for (QTextLayout::FormatRange format : whole.layout.formats()) {
    const int from = std::max(0, format.start - last);
    const int to = std::min(int(rest.size()), format.start + format.length - last);
    if (from < to) formats.push_back({from, to - from, format.format});
  }
  line.setFormats(formats);
  QTextOption option;
  option.setWrapMode(QTextOption::WrapAnywhere);
  line.setTextOption(option);
  line.beginLayout();
  int end = last;
  if (QTextLine one = line.createLine(); one.isValid()) {
    one.setLineWidth(std::max(1.0, full.wrap - dots - 0.5));
    if (one.naturalTextWidth() <= full.wrap - dots) end += one.textLength();
  }
  line.endLayout();

  // A joined letter may be wider as the last one, and the dots come from its font: then one more has to go.
  for (;; end = whole.layout.previousCursorPosition(end)) {
    while (end > 0 && whole.text[end - 1].isSpace()) --end;
    auto block = broken(withDots(whole, end), {.width = fit.width, .align = fit.align});
    block->cut = true;
    if (block->laid.size() <= full.laid.size() || end <= last) return block;
  }
}

class QtTypesetter final : public Typesetter {
 public:
  std::shared_ptr<const TextBlock> set(const std::vector<StyledRun>& runs, const TextFit& fit) override {
    Entry& entry = find(runs);
    if (!entry.whole) entry.whole = broken(entry.shaped, {.align = fit.align});
    const size_t lines = entry.whole->laid.size();
    if (!entry.whole->cut && (lines <= 1 || fit.align == entry.whole->align) && fit.width >= entry.whole->size.w &&
        fit.height >= entry.whole->size.h && (fit.lines == 0 || fit.lines >= int(lines)))
      return entry.whole;
    for (const auto& [known, block] : entry.recent) {
      TextFit alike = fit;
      alike.width = known.width, alike.height = known.height;
      // Between its own width and the one it was broken in, a text breaks alike.
      const bool fits =
          fit.least_scale == 1 && fit.width >= block->size.w && fit.width <= known.width && fit.height >= block->size.h;
      if (known == fit || (known == alike && fits && !block->cut)) return block;
    }
    std::shared_ptr<QtBlock> block = broken(entry.shaped, fit);
    if (fit.least_scale < 1 && (block->cut || splits(*block))) {
      if (auto smaller = shrunk(runs, fit, largest(runs) * fit.least_scale - 0.5, true)) block = smaller;
    } else if (splits(*block, whole_word)) {
      if (auto smaller = shrunk(runs, fit, least_letters, false); smaller && !splits(*smaller)) block = smaller;
    }
    if (block->cut && !block->laid.empty() && block->wrap >= runs[0].font.size) block = shortened(*block, fit);
    // What is centred, and titles: in them a single word in the last line catches the eye.
    const size_t lines_at_most = fit.align == Center ? 4 : largest(runs) >= least_title ? 2 : 1;
    if (!block->cut && block->laid.size() <= lines_at_most) block = balanced(std::move(block), fit);
    if (entry.recent.size() >= 4) entry.recent.erase(entry.recent.begin());
    entry.recent.emplace_back(fit, block);
    return block;
  }

 private:
  struct Entry {
    size_t hash = 0;
    std::shared_ptr<Shaped> shaped;
    std::shared_ptr<QtBlock> whole;  // as wide as it likes
    std::vector<std::pair<TextFit, std::shared_ptr<const TextBlock>>> recent;
  };

  Entry& find(const std::vector<StyledRun>& runs) {
    size_t hash = runs.size();
    for (const StyledRun& run : runs)
      hash = hash * 31 + std::hash<std::string>()(run.text) + size_t(run.font.size * 8) + size_t(run.font.weight);
    for (auto [at, end] = by_hash_.equal_range(hash); at != end; ++at)
      if (at->second->shaped->runs == runs) {
        entries_.splice(entries_.begin(), entries_, at->second);
        return entries_.front();
      }
    if (entries_.size() >= remembered) {
      for (auto [at, end] = by_hash_.equal_range(entries_.back().hash); at != end; ++at)
        if (&*at->second == &entries_.back()) {
          by_hash_.erase(at);
          break;
        }
      entries_.pop_back();
    }
    entries_.push_front({hash, std::make_shared<Shaped>(runs), {}, {}});
    by_hash_.emplace(hash, entries_.begin());
    return entries_.front();
  }

  // A word, of so many letters at most, that is longer than its line. Some scripts part anywhere, or without a space.
  static bool splits(const QtBlock& block, int longest = INT_MAX) {
    const QString& text = block.shaped->text;
    std::optional<QTextBoundaryFinder> breaks;
    for (const TextLine& line : block.laid) {
      const int end = line.from + line.length;
      int from = end, to = end;
      if (end == 0 || end >= text.size()) continue;
      if (text[from - 1].isSpace() || text[from].isSpace()) continue;
      while (from > 0 && to - from <= longest && !text[from - 1].isSpace()) --from;
      while (to < text.size() && to - from <= longest && !text[to].isSpace()) ++to;
      if (to - from > longest) continue;
      if (!breaks) breaks.emplace(QTextBoundaryFinder::Line, text);
      breaks->setPosition(end);
      if (!breaks->isAtBoundary()) return true;
    }
    return false;
  }

  // In the least width in which it has no more lines: then they are about as long as one another.
  static std::shared_ptr<QtBlock> balanced(std::shared_ptr<QtBlock> block, const TextFit& fit) {
    const size_t lines = block->laid.size();
    if (lines < 2 || splits(*block)) return block;
    for (double least = 0, most = block->size.w; most - least > 1;) {
      const double width = std::floor((least + most) / 2);
      auto next = broken(block->shaped, {.width = width, .lines = int(lines), .align = fit.align});
      const bool fits = !next->cut && next->size.w <= width && !splits(*next);
      (fits ? most : least) = width;
      if (fits) block = std::move(next);
    }
    return block;
  }

  static double largest(const std::vector<StyledRun>& runs) {
    double size = 0;
    for (const StyledRun& run : runs) size = std::max(size, run.font.size);
    return size;
  }

  // The largest size, in whole points, in which no word is broken, and nothing cut if it must be `whole`; else the
  // least.
  static std::shared_ptr<QtBlock> shrunk(const std::vector<StyledRun>& runs, const TextFit& fit, double least,
                                         bool whole) {
    const double size = largest(runs);
    std::shared_ptr<QtBlock> block;
    for (double next = size - 1; next >= std::max(least, 1.0); --next) {
      std::vector<StyledRun> smaller = runs;
      for (StyledRun& run : smaller) run.font.size *= next / size, run.font.lineSpacing *= next / size;
      block = broken(std::make_shared<Shaped>(std::move(smaller)), fit);
      if (!(whole && block->cut) && !splits(*block)) break;
    }
    return block;
  }

  std::list<Entry> entries_;  // the last used first
  std::unordered_multimap<size_t, std::list<Entry>::iterator> by_hash_;
};

Typesetter& letters() {
  static QtTypesetter one;
  return one;
}

// --- Painting

// Markers, covers of what is masked, and underlines.
struct Mark {
  Rect place;
  Color color;
  double radius;
  bool above;
};
static std::vector<Mark> marksOf(const QtBlock& block) {
  std::vector<Mark> marks;
  size_t byte = 0;
  for (const StyledRun& run : block.shaped->runs) {
    const size_t from = std::exchange(byte, byte + run.text.size());
    if (run.background.alpha <= 0 && !run.masked && !run.underline) continue;
    for (const Rect& r : block.areas(from, byte)) {
      if (run.masked || run.background.alpha > 0)
        marks.push_back(
            {{r.x, r.y + 1, r.w, r.h - 2}, run.masked ? run.color.opacity(0.85) : run.background, 3, false});
      if (run.underline && !run.masked) {
        const double gap = std::max(1.0, std::round(run.font.size / 10)), width = std::max(1.0, run.font.size / 18);
        marks.push_back({{r.x, r.y + block.baseline + gap, r.w, width}, run.color, 0, true});
      }
    }
  }
  return marks;
}

void drawText(QPainter& painter, const TextBlock& text, QPointF at, double scale) {
  const auto& block = static_cast<const QtBlock&>(text);
  const std::vector<Mark> marks = marksOf(block);
  const auto draw = [&](bool above) {
    for (const Mark& m : marks) {
      if (m.above != above) continue;
      const Rect r{at.x() + m.place.x * scale, at.y() + m.place.y * scale, m.place.w * scale, m.place.h * scale};
      painter.setPen(Qt::NoPen);
      painter.setBrush(colorOf(m.color));
      painter.drawRoundedRect(snapped(r, 1), m.radius * scale, m.radius * scale);
    }
  };
  draw(false);
  const QTransform before = painter.transform();
  for (const QtBlock::Piece& piece : block.painted()) {
    painter.setPen(colorOf(piece.color));
    painter.setTransform(
        QTransform(before).translate(at.x(), at.y() + std::round(piece.baseline * scale)).scale(scale, scale));
    painter.drawGlyphRun({0, -piece.baseline}, piece.glyphs);
  }
  painter.setTransform(before);
  draw(true);
}

const std::vector<TextShape>& shapesOf(const TextBlock& text) {
  const auto& block = static_cast<const QtBlock&>(text);
  if (block.shapes) return *block.shapes;
  std::vector<TextShape> shapes;
  const std::vector<Mark> marks = marksOf(block);
  const auto add = [&](bool above) {
    for (const Mark& m : marks) {
      if (m.above != above) continue;
      QPainterPath path;
      path.addRoundedRect(QRectF(m.place.x, m.place.y, m.place.w, m.place.h), m.radius, m.radius);
      shapes.push_back({path, m.color});
    }
  };
  add(false);
  for (const QtBlock::Piece& piece : block.painted()) {
    QPainterPath path;
    path.setFillRule(Qt::WindingFill);
    const QRawFont font = piece.glyphs.rawFont();
    const auto glyphs = piece.glyphs.glyphIndexes();
    const auto places = piece.glyphs.positions();
    for (qsizetype i = 0; i < glyphs.size(); ++i) path.addPath(font.pathForGlyph(glyphs[i]).translated(places[i]));
    shapes.push_back({path, piece.color});
  }
  add(true);
  return block.shapes.emplace(std::move(shapes));
}

}  // namespace view
