#pragma once
#include <sys/types.h>

#include <QSocketNotifier>
#include <QTimer>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>

#include "app/pdf/exchange.h"

namespace shell {

// The program beside this one that draws and reads the pages of a file: started with the first question, and anew after
// its end.
class PdfProcess {
 public:
  using Answer = std::function<void(std::optional<std::string>)>;  // nothing: it took more than a page may

  PdfProcess(std::filesystem::path file, std::function<void()> late);  // which is called when an answer takes long
  ~PdfProcess() { end(); }
  PdfProcess(const PdfProcess&) = delete;
  PdfProcess& operator=(const PdfProcess&) = delete;

  void ask(const pdf::Question& question, Answer answer);  // one at a time
  bool is_busy() const { return answer_ != nullptr; }
  bool is_late() const { return is_busy() && !patience_.isActive(); }
  void give_up();                                                  // the question, which gets no answer
  const unsigned char* picture() const { return shared_.memory; }  // the last one

 private:
  struct Later {
    void operator()(QObject* object) const { object->deleteLater(); }  // it may be telling of an event
  };

  // Kept, as new memory costs as much time as drawing a page.
  struct Shared {
    Shared();
    ~Shared();
    int file = -1;
    unsigned char* memory = nullptr;
  };

  void send();
  void start();
  void end();
  void receive();

  const std::filesystem::path file_;
  pid_t process_ = 0;
  int socket_ = -1;
  const Shared shared_;
  std::unique_ptr<QSocketNotifier, Later> arrival_;
  pdf::Question question_{};
  Answer answer_;
  bool is_second_try_ = false;
  std::string received_;
  QTimer patience_;
};

}  // namespace shell
