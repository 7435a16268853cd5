/*
 * Serves pictures and texts of a PDF's pages from two helper processes, one that draws and one
 * that reads. `openPdf` first asks for the page sizes and hands the pages out only if there are
 * some. Then callers only leave wishes: `image` sets page and scale, `letters` and `texts` leave
 * callbacks. `draw_next` and `read_next` turn these into one question at a time for each process,
 * and come again after each answer until nothing is left.
 */
#include "app/shell/pdf_pages.h"

#include <fcntl.h>
#include <unistd.h>

#include <QGuiApplication>
#include <QTimer>
#include <algorithm>
#include <cmath>
#include <cstring>
#include <map>
#include <set>

#include "app/shell/pdf_process.h"
#include "view/qt/bitmap.h"

namespace shell {
namespace {

constexpr double most_pixels_ahead = 8e6;  // larger neighbours would hold up the scrolling of an enlarged page
constexpr double longest = 1e6;            // side of a page, in points

// Kept open as long as the book: its processes begin anew also after the file was deleted or replaced.
class OpenFile {
 public:
  explicit OpenFile(const std::filesystem::path& path)
      : number_(::open(path.c_str(), O_RDONLY | O_NONBLOCK | O_CLOEXEC)) {}
  ~OpenFile() {
    if (number_ >= 0) ::close(number_);
  }
  OpenFile(const OpenFile&) = delete;
  OpenFile& operator=(const OpenFile&) = delete;
  // Names this process by number, since another one opens the path: there `/proc/self` would mean
  // that other one.
  std::string path() const { return "/proc/" + std::to_string(::getpid()) + "/fd/" + std::to_string(number_); }

 private:
  const int number_;
};

// Two processes, so that no page waits for a text.
class Pages final : public app::PdfPages {
 public:
  explicit Pages(const std::filesystem::path& path)
      : file_(path), painter_(file_.path(), [this] { draw_next(); }), reader_(file_.path(), [this] { read_next(); }) {
    // Several wishes in one turn of the event loop thus lead to a single `read_next`, after their
    // callers have returned.
    reading_.setSingleShot(true);
    QObject::connect(&reading_, &QTimer::timeout, [this] { read_next(); });
  }

  void open(std::function<void(bool)> answer) {
    painter_.ask({.kind = pdf::Question::sizes},
                 [this, answer = std::move(answer)](const std::optional<std::string>& bytes) {
                   if (bytes) sizes_.resize(bytes->size() / sizeof(pdf::PageSize));
                   if (!sizes_.empty())
                     std::memcpy(sizes_.data(), bytes->data(), sizes_.size() * sizeof(pdf::PageSize));
                   answer(!sizes_.empty());
                 });
  }

  std::uint32_t count() const override { return std::uint32_t(sizes_.size()); }
  view::Size size(std::uint32_t page) const override {
    if (page >= count()) return {1, 1};
    // NaN fails the comparison and becomes 1, infinity becomes 1e6, so areas computed from these
    // sizes stay finite and above zero.
    const auto length = [](float told) { return told > 1 ? std::min(double(told), longest) : 1.0; };
    return {length(sizes_[page].width), length(sizes_[page].height)};
  }

  view::Picture image(std::uint32_t page, double scale) override {
    shown_ = page;
    scale_ = scale;
    // For page 5 this keeps 4 to 6. Adding on the left avoids `page - 1`, which would wrap around
    // at page 0.
    std::erase_if(drawn_, [&](const Drawn& old) { return old.page + 1 < page || old.page > page + 1; });
    draw_next();
    const auto here = std::ranges::find(drawn_, page, &Drawn::page);  // in its old size, until the new one is drawn
    return here == drawn_.end() ? view::Picture() : here->picture;
  }
  bool isTooCostly(std::uint32_t page) const override { return too_costly_.contains(page); }

  void letters(std::uint32_t page, std::function<void(app::PdfText)> answer) override {
    asked_ = {page, std::move(answer)};
    read_on_ = page + 1;
    std::erase_if(texts_near_, [&](const auto& known) { return known.first + 2 < page || known.first > page + 2; });
    reading_.start(0);
  }

  void texts(std::function<void(std::vector<std::string>)> answer) override {
    all_asked_ = std::move(answer);
    texts_.clear();
    reading_.start(0);
  }

 private:
  struct Drawn {
    std::uint32_t page;
    double scale;
    view::Picture picture;
  };
  struct Asked {
    std::uint32_t page;
    std::function<void(app::PdfText)> answer;
  };

  bool needs_drawing(std::uint32_t page) const {
    if (page >= count() || isTooCostly(page)) return false;
    const auto here = std::ranges::find(drawn_, page, &Drawn::page);
    return here == drawn_.end() || here->scale != scale_;
  }

  // The page that is shown, then its neighbours.
  void draw_next() {
    // Another page is broken off only once it is late, as giving up ends the process and a new one
    // must start. While the sizes are still asked for, `count()` is 0 and nothing needs drawing,
    // so that question is left alone.
    if (needs_drawing(shown_) && drawing_ != shown_ && painter_.is_late()) painter_.give_up();
    if (painter_.is_busy()) return;
    // On page 0 `shown_ - 1` wraps around to 4294967295, which `needs_drawing` turns away as
    // beyond the end.
    for (const std::uint32_t page : {shown_, shown_ + 1, shown_ - 1}) {
      const view::Size points = size(page);
      // 600 by 800 points make 1.92 million pixels at scale 2, which are drawn ahead, but 12
      // million at scale 5, which are not.
      const bool is_small = points.w * points.h * scale_ * scale_ <= most_pixels_ahead;
      if (needs_drawing(page) && (page == shown_ || is_small)) return draw(page);
    }
  }

  void draw(std::uint32_t page) {
    const auto pixels = [&](double length) {  // of whole points, as the window shows it: stretching would blur it
      const double shown = std::round(length * scale_) * qGuiApp->devicePixelRatio();
      return std::clamp(std::round(shown), 1.0, 1.0 * pdf::longest_side);
    };
    const double w = pixels(this->size(page).w), h = pixels(this->size(page).h);
    const double most = costly_when_large_.contains(page) ? most_pixels_ahead : pdf::most_pixels;
    // Both sides shrink alike: 4000 by 8000 pixels with 8 million allowed give a part of 0.5, so
    // 2000 by 4000.
    const double part = std::min(std::sqrt(most / (w * h)), 1.0);
    const QSize size(int(w * part), int(h * part));
    drawing_ = page;
    painter_.ask({pdf::Question::picture, page, std::uint32_t(size.width()), std::uint32_t(size.height())},
                 [=, this, scale = scale_](const std::optional<std::string>& done) {
                   // The next attempt has at most 8 million pixels, so it can't take this branch
                   // again: if it fails too, the page becomes too costly.
                   if (!done && 1.0 * size.width() * size.height() > most_pixels_ahead)
                     return void(costly_when_large_.insert(page)), draw_next();  // shown less sharply
                   std::erase_if(drawn_, [&](const Drawn& old) { return old.page == page; });
                   if (done) {
                     // This image only borrows the shared memory, which the next question may
                     // overwrite, so the copy must be made before `draw_next`.
                     const QImage shared(painter_.picture(), size.width(), size.height(), QImage::Format_RGB32);
                     drawn_.emplace_back(page, scale, view::pictureOf(shared.copy()));
                   } else {
                     too_costly_.insert(page);
                   }
                   draw_next();
                   if (page == shown_) drawn = drawn.peek() + 1;
                 });
  }

  // The letters that are asked for, then those of the page behind, then the texts of all pages.
  void read_next() {
    const auto known = asked_ ? texts_near_.find(asked_->page) : texts_near_.end();
    if (known != texts_near_.end()) {
      // The wish is taken out and the timer set before the answer, as no member may be touched
      // after it. The timer then goes on with the remaining reading.
      const Asked asked = *std::exchange(asked_, {});
      reading_.start(0);
      return asked.answer(known->second);  // which may be the end of this
    }
    if (reader_.is_late() && asked_ && asked_->page != being_read_) reader_.give_up();
    if (reader_.is_busy()) return;
    const std::uint32_t near = asked_ ? asked_->page : read_on_;
    if (near < count() && !texts_near_.contains(near))
      return read(near, [near, this](app::PdfText text) { texts_near_[near] = std::move(text); });
    if (!all_asked_) return;
    if (texts_.size() == count()) return std::exchange(all_asked_, {})(std::exchange(texts_, {}));
    const auto page = std::uint32_t(texts_.size());
    read(page, [page, this](app::PdfText text) {
      // If page 7 was being read when `texts` cleared the list, its answer finds size 0 and is
      // dropped.
      if (texts_.size() == page) texts_.push_back(std::move(text.text));  // else they were asked for anew
    });
  }

  void read(std::uint32_t page, std::function<void(app::PdfText)> use) {
    being_read_ = page;
    // Such pages count as empty, so the texts of all pages still line up with their numbers. The
    // timer goes on instead of a direct call, else a long run of them would nest ever deeper.
    if (isTooCostly(page) || unreadable_.contains(page)) return use({}), reading_.start(0);
    reader_.ask({pdf::Question::text, page}, [=, this](const std::optional<std::string>& bytes) {
      if (!bytes) unreadable_.insert(page);
      use(bytes ? text_of(*bytes) : app::PdfText());
      read_next();
    });
  }

  static app::PdfText text_of(const std::string& bytes) {
    std::uint32_t size = 0;
    if (bytes.size() < sizeof size) return {};
    std::memcpy(&size, bytes.data(), sizeof size);
    // A length beyond the end is cut: with 100 told and 30 bytes in all, `end` is 30 and no
    // letters follow.
    const std::size_t end = std::min(bytes.size(), sizeof size + size);
    const QString text = QString::fromUtf8(bytes.data() + sizeof size, qsizetype(end - sizeof size));
    app::PdfText found{text.toStdString(), {}};
    pdf::Letter letter;
    for (std::size_t at = end; at + sizeof letter <= bytes.size(); at += sizeof letter) {
      std::memcpy(&letter, bytes.data() + at, sizeof letter);
      // Damaged fonts claim any room, also one without an end.
      const bool is_on_page = std::hypot(letter.left, letter.top, std::hypot(letter.width, letter.height)) < longest;
      // NaN fails the comparison above, so its letter is dropped too. Letter ends are held against
      // the QString, thus in UTF-16 units, not bytes.
      if (is_on_page && letter.start < letter.end && letter.end <= text.size())
        found.letters.push_back({{letter.start, letter.end}, {letter.left, letter.top, letter.width, letter.height}});
    }
    return found;
  }

  std::vector<pdf::PageSize> sizes_;
  std::vector<Drawn> drawn_;
  std::set<std::uint32_t> too_costly_, costly_when_large_, unreadable_;
  std::uint32_t shown_ = 0, drawing_ = 0;
  double scale_ = 1;

  std::optional<Asked> asked_;
  std::map<std::uint32_t, app::PdfText> texts_near_;  // of pages around the one asked for last
  std::uint32_t read_on_ = -1, being_read_ = 0;
  std::vector<std::string> texts_;
  std::function<void(std::vector<std::string>)> all_asked_;
  QTimer reading_;
  const OpenFile file_;
  PdfProcess painter_, reader_;
};

}  // namespace

void openPdf(const std::filesystem::path& path, std::function<void(std::shared_ptr<app::PdfPages>)> answer) {
  const auto pages = std::make_shared<Pages>(path);
  // The callback holds the pages until the answer comes, since nobody else does yet. The process
  // lets go of it after the call, so they don't keep themselves alive.
  pages->open([pages, answer = std::move(answer)](bool is_open) { answer(is_open ? pages : nullptr); });
}

}  // namespace shell
