// quarrendel-pdf FILE: draws and reads the pages of one PDF for the window of the book, which starts it and whose end
// ends it. What a page may take is bounded, and who asks starts it anew.
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QBuffer>
#include <QCoreApplication>
#include <QFile>
#include <QLineF>
#include <QPainter>
#include <QPdfDocument>
#include <QPdfLink>
#include <QPdfSearchModel>
#include <algorithm>
#include <csignal>
#include <map>
#include <utility>
#include <vector>

#include "app/pdf/exchange.h"

namespace {

constexpr rlim_t most_memory = 1 << 30;
// Of processor time, for one answer. A diagram of many thousands of points takes long to draw.
constexpr rlim_t most_seconds = 10, most_for_picture = 30;
constexpr double most_for_letters = 3;  // of it, where asking for each kind of letter takes longer

void send(const void* bytes, std::size_t size) {
  for (auto* at = static_cast<const char*>(bytes); size > 0;) {
    const ssize_t sent = ::send(STDIN_FILENO, at, size, MSG_NOSIGNAL);
    if (sent <= 0) std::_Exit(0);  // nobody listens any more
    at += sent, size -= std::size_t(sent);
  }
}

void answer(const QByteArray& bytes) {
  const auto size = std::uint32_t(bytes.size());
  send(&size, sizeof size);
  send(bytes.data(), size);
}

void give_up(int) {
  send(&pdf::too_costly, sizeof pdf::too_costly);
  std::_Exit(1);
}

double seconds_used() {  // of the processor
  rusage used;
  ::getrusage(RUSAGE_SELF, &used);
  return double(used.ru_utime.tv_sec + used.ru_stime.tv_sec) +
         double(used.ru_utime.tv_usec + used.ru_stime.tv_usec) / 1e6;
}

template <class T>
QByteArray bytes_of(const std::vector<T>& values) {
  return {reinterpret_cast<const char*>(values.data()), qsizetype(values.size() * sizeof(T))};
}

// Browsers write the letter of a page, as "生", as the radical that looks the same.
bool is_radical(QChar letter) {
  return letter >= QChar(0x2E80) && letter < QChar(0x2FE0) && letter.decompositionTag() == QChar::Compat;
}

void draw(QPdfDocument& document, const pdf::Question& asked, uchar* shared) {
  const QSize size(int(asked.width), int(asked.height));
  QImage paper(shared, size.width(), size.height(), QImage::Format_RGB32);
  paper.fill(Qt::white);
  QPdfDocumentRenderOptions options;  // with the marks and stamps of other programs
  options.setRenderFlags(QPdfDocumentRenderOptions::RenderFlag::Annotations);
  QPainter(&paper).drawImage(0, 0, document.render(int(asked.page), size, options));
}

bool is_right_to_left(QChar letter) { return letter.direction() == QChar::DirR || letter.direction() == QChar::DirAL; }

// Chinese, Japanese and Korean letters and their signs are all as wide.
bool is_wide(QChar letter) {
  const char16_t code = letter.unicode();
  return !letter.isSpace() && ((code >= 0x2E80 && code < 0xFB00) || (code > 0xFF00 && code <= 0xFF60));
}

// The accent that takes the place of one that stands by itself. Null: it is none.
QChar combining(QChar letter) {
  constexpr std::u16string_view alone = u"`´ˆ˜¯˘˙¨˚˝ˇ¸˛",
                                above = u"\x300\x301\x302\x303\x304\x306\x307\x308\x30A\x30B\x30C\x327\x328";
  const std::size_t at = alone.find(letter.unicode());
  return at == alone.npos ? QChar() : QChar(above[at]);
}

// Older libraries tell where letters stand on the uncropped sheet, as if the page was not turned; newer ones, where the
// page shows them. A letter on a cropped page tells which one this is.
bool tells_shown_places() {
  QByteArray file = R"(%PDF-1.4
    1 0 obj <</Pages 2 0 R>> endobj
    2 0 obj <</Count 1 /Kids [3 0 R]>> endobj
    3 0 obj <</MediaBox [0 0 200 100] /CropBox [100 0 200 100] /Contents 4 0 R /Resources <</Font <</F 5 0 R>>>>>> endobj
    4 0 obj <</Length 32>> stream
BT /F 10 Tf 120 10 Td (A) Tj ET
endstream endobj
    5 0 obj <</Subtype /Type3 /Encoding <</Differences [65 /A]>> /CharProcs <</A 6 0 R>>>> endobj
    6 0 obj <</Length 20>> stream
1 0 d0 0 0 1 1 re f
endstream endobj
    trailer <</Root 1 0 R>>)";
  QBuffer bytes(&file);
  bytes.open(QIODevice::ReadOnly);
  QPdfDocument page;
  page.load(&bytes);
  return page.getAllText(0).boundingRectangle().x() < 100;
}

// A box as the library tells it. Newer ones count in whole points, so a hyphen may have no height, and on turned pages
// give negative sizes.
QRectF box_from(QRectF told) {
  told = told.normalized();
  return told.isNull() ? told : QRectF(told.topLeft(), told.size().expandedTo({0.5, 0.5}));
}

// The text of a page as the library has it, and where its letters are.
class Text {
 public:
  Text(QPdfDocument& document, int page, bool has_letters) : document_(document), page_(page) {
    const QPdfSelection all = document.getAllText(page);
    text_ = all.text();
    boxes_.resize(std::size_t(text_.size()));
    for (const QPolygonF& piece : all.bounds()) pieces_.push_back(box_from(piece.boundingRect()));
    const bool is_turned = is_backwards();
    if (is_turned || has_letters) find_letters();
    if (is_turned) turn_words();
    turn_names();
  }

  // Asking for single letters would read the whole page for each of them: a search finds all that are alike at once.
  void find_letters() {
    are_found_ = true;
    find_skipped();
    std::map<QString, std::vector<qsizetype>> alike;
    for (qsizetype at = 0; at < text_.size(); at += length(at)) {
      const qsizetype last = at + length(at) - 1;
      if (!text_[at].isSpace())
        alike[text_.mid(at, length(at)).toLower()].push_back(at);
      else if (!skipped_.empty())  // blanks have the places of the letters behind them
        alike[text_.mid(last, 1)].push_back(last);
    }
    std::vector<std::pair<std::size_t, QString>> often;
    for (const auto& [letter, places] : alike) often.emplace_back(places.size(), letter);
    std::ranges::sort(often, std::greater());
    if (often.size() > most_kinds) {
      std::size_t wide = 0;
      std::erase_if(often, [&](const auto& kind) { return is_wide(kind.second[0]) && ++wide > few_kinds; });
      often.resize(std::min(often.size(), most_kinds));
    }
    const double before = seconds_used();
    document_.getSelectionAtIndex(page_, 0, 1);  // the first answer may have looked for the system's fonts
    if (double(often.size()) * (seconds_used() - before) > most_for_letters) return share_lines();
    QPdfSearchModel search;
    search.setDocument(&document_);
    for (const auto& [count, letter] : often) {
      search.setSearchString(letter);
      const QList<QPdfLink> found = search.resultsOnPage(page_);
      const auto more = std::size_t(found.size()) - count;  // which the end of the text lacks, one for each sign
      if (more > skipped_.size()) continue;
      for (std::size_t i = 0; i < count; ++i)
        for (const QRectF& box : found[qsizetype(i)].rectangles())
          boxes_[std::size_t(alike[letter][i])] |= box_from(box);
    }
    for (const qsizetype at : skipped_) boxes_.insert(boxes_.begin() + at, QRectF());
    boxes_.resize(std::size_t(text_.size()));
    for (qsizetype at = 0, asked = 0; at < text_.size() && !skipped_.empty(); ++at) {
      QRectF& box = boxes_[std::size_t(at)];
      if (text_[at].isSpace() || std::ranges::binary_search(skipped_, at))
        box = {};
      else if (box.isEmpty() && at > skipped_.front() && ++asked < 50)  // behind a sign that no search finds
        box = box_of(at);
    }
    for (qsizetype start = 0, end = 0; start < text_.size(); start = end + 1) {
      end = text_.indexOf('\n', start);
      if (end < 0) end = text_.size();
      fill_gaps(start, end);
    }
  }

  // A font that is not in the file is read anew for each search, so that the first answer has to do. It has the pieces
  // that each line was written in, and their letters share the room.
  void share_lines() {
    auto next = pieces_.begin();
    for (qsizetype start = 0, end = 0; start < text_.size(); start = end) {
      double letters = 0;
      while (end < text_.size() && text_[end] != '\n' && text_[end] != hyphen) letters += width(end++);
      if (end < text_.size()) letters += width(end++);
      if (letters == 0 || next == pieces_.end()) continue;
      const auto first = next;
      double room = next->width();
      for (QRectF line = *next++; next != pieces_.end() && continues(line, *next); line |= *next++)
        room += next->width();
      auto piece = first;
      double place = piece->left();
      for (qsizetype at = start; at < end; ++at) {
        const double own = width(at) / letters * room;
        while (place + own / 2 > piece->right() && piece + 1 != next)
          place += (piece + 1)->left() - piece->right(), ++piece;
        if (!text_[at].isSpace()) boxes_[std::size_t(at)] = QRectF(place, piece->top(), own, piece->height());
        place += own;
      }
    }
  }

  // Many of TeX's fonts have no letters with accents. It prints these above them, as signs that may come anywhere in
  // the text.
  void set_accents() {
    if (std::ranges::none_of(text_, [](QChar c) { return c != '`' && !combining(c).isNull(); })) return;
    for (qsizetype at = text_.size(); at-- > 0;) {
      const QRectF accent = boxes_[std::size_t(at)];
      if (combining(text_[at]).isNull() || accent.isEmpty()) continue;
      const auto gap = [&](qsizetype letter) {
        const QRectF& box = boxes_[std::size_t(letter)];
        return std::max(box.top(), accent.top()) - std::min(box.bottom(), accent.bottom());
      };
      const double slant = 0.3, middle = accent.center().x();
      qsizetype under = -1;
      for (qsizetype i = 0; i < text_.size(); ++i) {
        const QRectF& box = boxes_[std::size_t(i)];
        if (!text_[i].isLetter() || !combining(text_[i]).isNull() || gap(i) > 0.4 * box.height()) continue;
        const bool is_there = box.left() - slant <= middle && middle <= box.right() + slant;
        if (is_there && (under < 0 || gap(i) < gap(under))) under = i;
      }
      if (under < 0) continue;
      const QChar letter = text_[under] == QChar(0x131) ? QChar('i') : text_[under];
      const QString whole = (QString(letter) + combining(text_[at])).normalized(QString::NormalizationForm_C);
      if (whole.size() != 1) continue;
      text_[under] = whole[0];
      boxes_[std::size_t(under)] |= accent;
      const bool is_alone = at > 0 && text_[at - 1] == ' ' && at + 1 < text_.size() && text_[at + 1] == ' ';
      text_.remove(at, is_alone ? 2 : 1);
      boxes_.erase(boxes_.begin() + at, boxes_.begin() + at + (is_alone ? 2 : 1));
    }
  }

  // As it is shown to the reader: the library ends a line with two characters, also after the blank that many programs
  // leave there, and has one of its own for the hyphen that divides a word. Other signs without a letter, as the large
  // brackets of formulas, are left out: nobody could share a passage with them.
  QByteArray plain(std::vector<pdf::Letter>* letters = nullptr) const {
    QString plain;
    for (qsizetype at = 0; at < text_.size(); at += length(at)) {
      const QChar letter = text_[at];
      const auto start = std::uint32_t(plain.size());
      if (letter == '\r')
        plain += parts_words(at) ? " " : "";
      else if (letter == hyphen || (letter.category() == QChar::Other_Control && !letter.isSpace()))
        plain += divides_word(at) ? "-" : "";
      else if (is_radical(letter))
        plain += letter.decomposition();
      else if (is_swapped(at))
        plain += QChar(letter.unicode() >> 8);
      else
        plain += QStringView(text_).mid(at, length(at));
      const QRectF& box = boxes_[std::size_t(at)];
      if (letters && !box.isEmpty() && plain.size() > start)
        letters->push_back({start, std::uint32_t(plain.size()), float(box.x()), float(box.y()), float(box.width()),
                            float(box.height())});
    }
    return plain.toUtf8();
  }

 private:
  // A page with more kinds of letters is Chinese or Japanese: of the wide ones some are enough, see fill_gaps.
  static constexpr std::size_t most_kinds = 100, few_kinds = 20;
  static constexpr std::size_t few_names = 30;  // asking for their letters costs no more than finding all
  static constexpr QChar hyphen{0xFFFE};        // at the end of a line

  static bool continues(const QRectF& line, const QRectF& piece) {
    const double shared = std::min(line.bottom(), piece.bottom()) - std::max(line.top(), piece.top());
    return shared > std::min(line.height(), piece.height()) / 3 && piece.left() > line.right() - line.height();
  }

  // In widths of a wide letter.
  double width(qsizetype at) const {
    return text_[at] == '\r' || text_[at] == '\n' ? 0 : text_[at].isSpace() ? 0.3 : is_wide(text_[at]) ? 1 : 0.5;
  }

  qsizetype length(qsizetype at) const {
    const bool is_pair = at + 1 < text_.size() && ((text_[at] == '\r' && text_[at + 1] == '\n') ||
                                                   (text_[at].isHighSurrogate() && text_[at + 1].isLowSurrogate()));
    return is_pair ? 2 : 1;
  }

  bool divides_word(qsizetype at) const {
    return (text_[at] == hyphen || text_[at] == QChar(2)) && at > 0 && text_[at - 1].isLetterOrNumber();
  }

  // Whether a blank stands for this end of a line: not behind another one or a browser's hyphen, nor within a Chinese
  // or Japanese sentence.
  bool parts_words(qsizetype at) const {
    const auto is_unspaced = [](QChar c) { return is_wide(c) && c.script() != QChar::Script_Hangul; };
    const QChar before = at > 0 ? text_[at - 1] : ' ', behind = at + 2 < text_.size() ? text_[at + 2] : ' ';
    return !before.isSpace() && before != QChar(0x2010) && !(is_unspaced(before) && is_unspaced(behind));
  }

  // Ghostscript has written "fi" and its like, where they are one sign, with swapped bytes: "昀椀".
  bool is_swapped(qsizetype at) const {
    const auto is_one = [&](qsizetype place) { return QStringView(u"昀椀氀琀").contains(text_[place]); };
    return is_one(at) && ((at > 0 && is_one(at - 1)) || (at + 1 < text_.size() && is_one(at + 1)));
  }

  // A large bracket may be a sign without a number, written like a hyphen, which the library leaves out when it counts
  // letters. What it then tells of one belongs to the next, and the text that it tells with a place to the one before.
  void find_skipped() {
    constexpr qsizetype few = 8;
    const auto is_moved = [&](qsizetype at) {
      const QString told = document_.getSelectionAtIndex(page_, int(at), int(few)).text();
      return told != text_.mid(at - qsizetype(skipped_.size()), few);
    };
    qsizetype at = text_.indexOf(hyphen);
    if (at < 0 || !is_moved(std::max<qsizetype>(text_.size() - few, 0))) return;
    // It may as well count letters that are not in the text, and then finds all others where they are.
    QPdfSearchModel blanks;
    blanks.setDocument(&document_);
    blanks.setSearchString(" ");
    const auto is_letter = [](const QPdfLink& blank) {
      return std::ranges::any_of(blank.rectangles(), [](const QRectF& box) { return box.height() > 1; });
    };
    if (std::ranges::none_of(blanks.resultsOnPage(page_), is_letter)) return;
    for (; at >= 0; at = text_.indexOf(hyphen, at + 1))
      if (is_moved(at + 1)) skipped_.push_back(at);
  }

  QRectF box_of(qsizetype at) const {
    const QPdfSelection found = document_.getSelectionAtIndex(page_, int(at), int(length(at)));
    const auto before = std::ranges::lower_bound(skipped_, at) - skipped_.begin();
    return found.text() == text_.mid(at - before, length(at)) ? box_from(found.boundingRectangle()) : QRectF();
  }

  // Letters of a line that were not searched for: the outer ones are asked for, those between share the room.
  void fill_gaps(qsizetype start, qsizetype end) {
    const auto box = [&](qsizetype at) -> QRectF& { return boxes_[std::size_t(at)]; };
    std::vector<qsizetype> letters;
    std::map<qsizetype, double> places;  // the middle of each letter on its line, in widths of a wide one
    double place = 0;
    for (qsizetype at = start; at < end; at += length(at)) {
      if (text_[at].isLetter() || is_wide(text_[at]) || !box(at).isEmpty()) letters.push_back(at);
      places[at] = place + width(at) / 2;
      place += width(at);
    }
    if (letters.empty()) return;
    for (const qsizetype outer : {letters.front(), letters.back()})
      if (box(outer).isEmpty()) box(outer) = box_of(outer);
    const QRectF first = box(letters.front()), last = box(letters.back());
    const double room = QLineF(first.center(), last.center()).length(), size = std::max(first.height(), last.height());
    const bool is_parted = room > 2 * place * size;  // by a wide gap, as the title and the number on top of a page
    for (const qsizetype at : letters) {
      const bool is_inner = at > letters.front() && at < letters.back() && box(at).isEmpty();
      if (is_parted && is_inner && (text_[at - 1].isSpace() || text_[at + 1].isSpace()) && ++parted_ < 50)
        box(at) = box_of(at);
    }
    qsizetype before = letters.front();
    for (const qsizetype behind : letters) {
      if (box(behind).isEmpty()) continue;
      for (const qsizetype at : letters) {
        if (at <= before || at >= behind || box(before).isEmpty()) continue;
        const double part = (places[at] - places[before]) / (places[behind] - places[before]);
        box(at).setSize(box(before).size() * (1 - part) + box(behind).size() * part);
        box(at).moveCenter(box(before).center() * (1 - part) + box(behind).center() * part);
      }
      before = behind;
    }
  }

  // Some programs write the letters of right-to-left words so that the library reads them from the left. The first
  // letters of some long words tell.
  bool is_backwards() const {
    std::vector<std::pair<qsizetype, qsizetype>> words;  // their length and place
    for (qsizetype at = 0; at < text_.size(); ++at) {
      const qsizetype start = at;
      while (at < text_.size() && is_right_to_left(text_[at])) ++at;
      if (at - start > 1) words.emplace_back(at - start, start);
    }
    std::ranges::sort(words, std::greater());
    int to_the_right = 0;
    for (std::size_t i = 0; i < std::min<std::size_t>(words.size(), 3); ++i) {
      const double way = box_of(words[i].second + 1).x() - box_of(words[i].second).x();
      to_the_right += (way > 0) - (way < 0);
    }
    return to_the_right > 0;
  }

  // What was written as one piece stands to the right of the piece before. Vowels go with their letters.
  void turn_words() {
    const auto is_vowel = [&](qsizetype at) { return text_[at].direction() == QChar::DirNSM; };
    const auto left = [&](qsizetype at) { return boxes_[std::size_t(at)].x(); };
    for (qsizetype start = 0, end = 0; start < text_.size(); start = std::max(end, start + 1)) {
      qsizetype last = start;
      for (end = start; end < text_.size() && (is_right_to_left(text_[end]) || is_vowel(end)); ++end) {
        if (is_vowel(end)) continue;
        if (!is_vowel(last) && left(end) < left(last)) break;
        last = end;
      }
      std::reverse(text_.begin() + start, text_.begin() + end);
      std::reverse(boxes_.begin() + start, boxes_.begin() + end);
    }
  }

  // Within a line from right to left the library tells also the words of other scripts from the right: "Way Long The".
  void turn_names() {
    const auto is_of_name = [&](qsizetype at) {
      return text_[at] != '\r' && text_[at] != '\n' && text_[at] != hyphen && !is_right_to_left(text_[at]);
    };
    const auto left = [&](qsizetype at) { return (are_found_ ? boxes_[std::size_t(at)] : box_of(at)).x(); };
    const auto turn = [&](qsizetype from, qsizetype to) {
      std::reverse(text_.begin() + from, text_.begin() + to);
      std::reverse(boxes_.begin() + from, boxes_.begin() + to);
    };
    // What keeps its order within: words, and the signs between them. Newer libraries keep numbers with their signs.
    const auto kind = [&](qsizetype at) {
      static const bool is_newer = tells_shown_places();
      const QChar::Direction direction = text_[at].direction();
      if (!is_newer) return text_[at].isLetterOrNumber() ? QChar::DirL : QChar::DirON;
      if (direction >= QChar::DirEN && direction <= QChar::DirCS) return QChar::DirEN;
      return direction == QChar::DirL ? QChar::DirL : QChar::DirON;
    };
    struct Name {
      qsizetype from, last, to;  // its last word
    };
    std::vector<Name> names;
    for (qsizetype start = 0, end = 0; start < text_.size(); start = end + 1) {
      for (end = start; end < text_.size() && is_of_name(end);) ++end;
      const bool is_within =
          (start > 0 && is_right_to_left(text_[start - 1])) || (end < text_.size() && is_right_to_left(text_[end]));
      qsizetype from = start, to = end;
      while (from < to && !text_[from].isLetter()) ++from;
      while (to > from && !text_[to - 1].isLetter()) --to;
      qsizetype last = to;
      while (last > from && text_[last - 1].isLetter()) --last;
      if (is_within && last > from) names.push_back({from, last, to});
    }
    if (names.size() > few_names && !are_found_) find_letters();
    for (const auto& [from, last, to] : names) {
      if (left(last) >= left(from)) continue;
      turn(from, to);
      for (qsizetype word = from, behind = from; word < to; word = behind) {
        while (behind < to && kind(behind) == kind(word)) ++behind;
        turn(word, behind);
      }
    }
  }

  QPdfDocument& document_;
  const int page_;
  QString text_;
  std::vector<QRectF> boxes_;   // of the letter that begins at each place
  std::vector<QRectF> pieces_;  // that the page was written in, in the order of the text
  bool are_found_ = false;
  int parted_ = 0;                  // letters that were asked for beside gaps
  std::vector<qsizetype> skipped_;  // see find_skipped
};

QByteArray answer_to(const pdf::Question& asked, QPdfDocument& document, uchar* shared) {
  const int page = int(asked.page);
  switch (asked.kind) {
    case pdf::Question::sizes: {
      std::vector<pdf::PageSize> sizes;
      for (int i = 0; i < document.pageCount(); ++i) {
        const QSizeF size = document.pagePointSize(i);
        sizes.push_back({float(size.width()), float(size.height())});
      }
      return bytes_of(sizes);
    }
    case pdf::Question::picture: draw(document, asked, shared); return {};
    case pdf::Question::text: return Text(document, page, false).plain();
    case pdf::Question::letters: {
      Text found(document, page, true);
      found.set_accents();
      std::vector<pdf::Letter> letters;
      const QByteArray text = found.plain(&letters);
      static const bool is_shown = tells_shown_places();
      return bytes_of(std::vector{pdf::TextHead{std::uint32_t(text.size()), is_shown}}) + text + bytes_of(letters);
    }
  }
  return {};
}

void set_limit(__rlimit_resource kind, rlim_t most) {
  rlimit limit;
  ::getrlimit(kind, &limit);
  limit.rlim_cur = std::min(most, limit.rlim_max);
  ::setrlimit(kind, &limit);
}

}  // namespace

int main(int count, char** arguments) {
  ::prctl(PR_SET_PDEATHSIG, SIGKILL);
  ::prctl(PR_SET_DUMPABLE, 0);  // a page that ends this leaves no file of its memory
  for (const int signal : {SIGXCPU, SIGABRT, SIGSEGV, SIGBUS, SIGILL, SIGTRAP, SIGFPE}) std::signal(signal, give_up);
  set_limit(RLIMIT_DATA, most_memory);
  qInstallMessageHandler([](QtMsgType, const QMessageLogContext&, const QString&) {});
  const QCoreApplication application(count, arguments);
  void* const shared = ::mmap(nullptr, pdf::shared_bytes, PROT_READ | PROT_WRITE, MAP_SHARED, STDERR_FILENO + 1, 0);
  if (shared == MAP_FAILED) return 1;
  QPdfDocument document;
  for (pdf::Question question; ::recv(STDIN_FILENO, &question, sizeof question, MSG_WAITALL) == sizeof question;) {
    rusage used;
    ::getrusage(RUSAGE_SELF, &used);
    set_limit(RLIMIT_CPU, rlim_t(used.ru_utime.tv_sec + used.ru_stime.tv_sec) + 1 +
                              (question.kind == pdf::Question::picture ? most_for_picture : most_seconds));
    if (document.status() == QPdfDocument::Status::Null && count > 1) document.load(QFile::decodeName(arguments[1]));
    answer(answer_to(question, document, static_cast<uchar*>(shared)));
  }
}
