// The program over a local service, whose addresses script/with-service hands over. Its sign-in lies in a file beside
// the library.
//   quarrendel-local [--data FOLDER] [--reader KIND]... [ADDRESS | FILE]...
#include <unistd.h>

#include <cstdlib>
#include <iostream>
#include <string_view>

#include "app/shell/configuration.h"
#include "app/shell/start.h"
#include "local/file_store.h"
#include "local/readers/remote.h"

int main(int count, char** arguments) {
  // A browser that this program starts must not hold the lock by which script/with-service knows who needs the service.
  ::close_range(3, ~0U, CLOSE_RANGE_CLOEXEC);
  const char* const service = std::getenv("QVL_API_BASE");
  const char* const issuer = std::getenv("QVL_OIDC_ISSUER");
  const std::filesystem::path home = shell::data_folder().parent_path() / "quarrendel-local";
  std::filesystem::path folder = home / "library";
  std::vector<std::string> readers;
  while (count > 2) {
    const std::string_view option = arguments[1];
    if (option == "--data")
      folder = std::filesystem::absolute(arguments[2]);
    else if (option == "--reader")
      readers.push_back(arguments[2]);
    else
      break;
    arguments[2] = arguments[0];
    arguments += 2, count -= 2;
  }
  try {
    local::FileStore tokens(folder);
    local::Hub hub(home / "readers", usb::linux_backend());
    const local::Remote remote(hub, folder, readers);
    return shell::run(count, arguments, {service ? service : "", issuer ? issuer : "", folder, false}, tokens,
                      hub.backend(), service ? service + std::string("updates.json") : "");
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
