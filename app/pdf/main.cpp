// quarrendel-pdf FILE: draws and reads the pages of one PDF for the window of the book, which starts it and whose end
// ends it. What a page may take is bounded, and who asks starts it anew.
#include <sys/mman.h>
#include <sys/prctl.h>
#include <sys/resource.h>
#include <sys/socket.h>
#include <unistd.h>

#include <QCoreApplication>
#include <QFile>
#include <QPainter>
#include <QPdfDocument>
#include <algorithm>
#include <csignal>
#include <optional>
#include <vector>

#include "app/pdf/text.h"

namespace {

constexpr rlim_t most_memory = 1 << 30;
// Of processor time, for one answer. A diagram of many thousands of points takes long to draw.
constexpr rlim_t most_seconds = 10, most_for_picture = 30;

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

template <class T>
QByteArray bytes_of(const std::vector<T>& values) {
  return {reinterpret_cast<const char*>(values.data()), qsizetype(values.size() * sizeof(T))};
}

void draw(QPdfDocument& document, const pdf::Question& asked, uchar* shared) {
  const QSize size(int(asked.width), int(asked.height));
  QImage paper(shared, size.width(), size.height(), QImage::Format_RGB32);
  paper.fill(Qt::white);
  QPdfDocumentRenderOptions options;  // with the marks and stamps of other programs
  options.setRenderFlags(QPdfDocumentRenderOptions::RenderFlag::Annotations);
  QPainter(&paper).drawImage(0, 0, document.render(int(asked.page), size, options));
}

// Of one library that draws and another that tells where letters stand. Most processes are asked for one of both only.
class File {
 public:
  explicit File(const char* path) : path_(path) {}

  QByteArray answer_to(const pdf::Question& asked, uchar* shared) {
    const int page = int(asked.page);
    switch (asked.kind) {
      case pdf::Question::sizes: {
        std::vector<pdf::PageSize> sizes;
        for (int i = 0; i < drawn().pageCount(); ++i) {
          const QSizeF size = drawn().pagePointSize(i);
          sizes.push_back({float(size.width()), float(size.height())});
        }
        return bytes_of(sizes);
      }
      case pdf::Question::picture: draw(drawn(), asked, shared); return {};
      case pdf::Question::text: {
        if (!signs_) signs_.emplace(path_);
        const auto [text, letters] = pdf::text_of(signs_->of_page(page));
        return bytes_of(std::vector{std::uint32_t(text.size())}) + text + bytes_of(letters);
      }
    }
    return {};
  }

 private:
  QPdfDocument& drawn() {
    if (drawn_.status() == QPdfDocument::Status::Null) drawn_.load(QFile::decodeName(path_));
    return drawn_;
  }

  const char* const path_;
  QPdfDocument drawn_;
  std::optional<pdf::Signs> signs_;
};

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
  File file(count > 1 ? arguments[1] : "");
  for (pdf::Question question; ::recv(STDIN_FILENO, &question, sizeof question, MSG_WAITALL) == sizeof question;) {
    rusage used;
    ::getrusage(RUSAGE_SELF, &used);
    set_limit(RLIMIT_CPU, rlim_t(used.ru_utime.tv_sec + used.ru_stime.tv_sec) + 1 +
                              (question.kind == pdf::Question::picture ? most_for_picture : most_seconds));
    answer(file.answer_to(question, static_cast<uchar*>(shared)));
  }
}
