// The program over a local service, whose addresses script/with-service hands over. Its sign-in lies in a file beside
// the library.
//   quarrendel-local [--data FOLDER] [ADDRESS | FILE]...
#include <cstdlib>
#include <iostream>
#include <string_view>

#include "app/shell/configuration.h"
#include "app/shell/start.h"
#include "local/file_store.h"

int main(int count, char** arguments) {
  const char* const service = std::getenv("QVL_API_BASE");
  const char* const issuer = std::getenv("QVL_OIDC_ISSUER");
  std::filesystem::path folder = shell::data_folder().parent_path() / "quarrendel-local/library";
  if (count > 2 && std::string_view(arguments[1]) == "--data") {
    folder = std::filesystem::absolute(arguments[2]);
    arguments[2] = arguments[0];
    arguments += 2, count -= 2;
  }
  try {
    local::FileStore tokens(folder);
    return shell::run(count, arguments, {service ? service : "", issuer ? issuer : "", folder, false}, tokens);
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
