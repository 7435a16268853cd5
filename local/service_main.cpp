// quarrendel-service --state FILE [--port N] [--sample FOLDER]: prints its addresses when it listens, and ends on
// SIGTERM. Without a port it takes the one that it had last, so that stored sessions stay valid; 0 is any free one.
// With --sample it has the sample world, and lays its books in that folder.
// quarrendel-service --calibre FOLDER only writes a sample calibre library there.
#include <csignal>
#include <cstdlib>
#include <fstream>
#include <iostream>
#include <string_view>

#include "local/sample/books.h"
#include "local/sample/calibre.h"
#include "local/sample/highlights.h"
#include "local/sample/histories.h"
#include "local/service.h"

namespace {

std::unique_ptr<local::LocalService> started(const std::filesystem::path& state, const core::Clock& clock) {
  const std::string note = state.string() + ".port";
  int port = 0;
  std::ifstream(note) >> port;
  std::unique_ptr<local::LocalService> service;
  try {
    service = std::make_unique<local::LocalService>(state, clock, port);
  } catch (const std::exception&) {
    if (!port) throw;
    service = std::make_unique<local::LocalService>(state, clock);  // somebody else has it now
  }
  std::ofstream(note) << service->port() << '\n';
  return service;
}

int write_calibre(const std::filesystem::path& folder) try {
  const auto library = local::sample::write_calibre(folder);
  std::cout << "CALIBRE_CONFIG_DIRECTORY=" << (library.parent_path() / "calibre-settings").string() << '\n';
  return 0;
} catch (const std::exception& error) {
  std::cerr << error.what() << '\n';
  return 1;
}

}  // namespace

int main(int count, char** arguments) {
  if (count == 3 && std::string_view(arguments[1]) == "--calibre") return write_calibre(arguments[2]);
  std::filesystem::path state, samples;
  int port = -1;
  for (int i = 1; i + 1 < count; i += 2) {
    if (std::string_view(arguments[i]) == "--state") state = arguments[i + 1];
    if (std::string_view(arguments[i]) == "--sample") samples = arguments[i + 1];
    if (std::string_view(arguments[i]) == "--port") port = std::atoi(arguments[i + 1]);
  }
  if (state.empty()) {
    std::cerr << "usage: quarrendel-service --state FILE [--port N] [--sample FOLDER] | --calibre FOLDER\n";
    return 2;
  }

  sigset_t end;
  sigemptyset(&end);
  sigaddset(&end, SIGTERM);
  sigaddset(&end, SIGINT);
  pthread_sigmask(SIG_BLOCK, &end, nullptr);  // before any thread, so that all have it blocked
  try {
    const core::SystemClock clock;
    const auto service = port < 0 ? started(state, clock) : std::make_unique<local::LocalService>(state, clock, port);
    if (!samples.empty()) {
      service->add_sample_world();
      local::sample::write_books(samples);
      local::sample::write_highlights(samples);
      local::sample::write_histories(samples);
    }
    std::cout << "service " << service->url() << " identity " << service->issuer() << std::endl;
    int signal;
    sigwait(&end, &signal);
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
