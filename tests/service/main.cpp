// quarrendel-service --state FILE [--port N]: prints its address when it listens, and ends on SIGTERM.
#include <csignal>
#include <cstdlib>
#include <iostream>
#include <string_view>

#include "tests/service/local_service.h"

int main(int count, char** arguments) {
  std::filesystem::path state;
  int port = 0;
  for (int i = 1; i + 1 < count; i += 2) {
    if (std::string_view(arguments[i]) == "--state") state = arguments[i + 1];
    if (std::string_view(arguments[i]) == "--port") port = std::atoi(arguments[i + 1]);
  }
  if (state.empty()) {
    std::cerr << "usage: quarrendel-service --state FILE [--port N]\n";
    return 2;
  }

  sigset_t end;
  sigemptyset(&end);
  sigaddset(&end, SIGTERM);
  sigaddset(&end, SIGINT);
  pthread_sigmask(SIG_BLOCK, &end, nullptr);  // before any thread, so that all have it blocked
  try {
    local::LocalService service(state, port);
    std::cout << "service " << service.url() << std::endl;
    int signal;
    sigwait(&end, &signal);
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
