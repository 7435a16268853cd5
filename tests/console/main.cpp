// Does what the program does, without a window.
#include <iostream>

#include "tests/console/commands.h"

int main(int count, char** words) {
  console::Arguments arguments(words + 1, words + count);
  for (const std::size_t place : {0, 1}) {
    for (const auto& command : place ? console::account_commands() : console::file_commands()) {
      if (arguments.size() != place + 1 + command.count || arguments[place] != command.name) continue;
      arguments.erase(arguments.begin() + static_cast<std::ptrdiff_t>(place));
      try {
        command.run(arguments);
        return 0;
      } catch (const std::exception& error) {
        std::cerr << error.what() << '\n';
        return 1;
      }
    }
  }
  for (const auto& command : console::file_commands())
    std::cerr << "quarrendel-console " << command.name << ' ' << command.arguments << '\n';
  for (const auto& command : console::account_commands())
    std::cerr << "quarrendel-console FOLDER " << command.name << ' ' << command.arguments << '\n';
  return 2;
}
