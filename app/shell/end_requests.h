#pragma once
#include <QObject>
#include <functional>

namespace shell {

// Who else may end the program: a signal such as Ctrl+C in the terminal, and the desktop, when its session ends.
class EndRequests final : private QObject {
 public:
  EndRequests();  // while a QApplication stands, one at a time
  ~EndRequests() override;

  std::function<void()> quit;
  std::function<void(std::function<void(bool saved)> then)> save;  // the session may end, and does not when this fails

 private:
  bool eventFilter(QObject*, QEvent*) override;
};

}  // namespace shell
