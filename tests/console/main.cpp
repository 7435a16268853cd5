// Does what the program does, without a window.
#include <algorithm>
#include <iomanip>
#include <iostream>
#include <sstream>

#include "tests/console/commands.h"
#include "tests/console/computer.h"

namespace {

using console::Arguments;
using console::Command;
using console::ComputerCommand;

// The words include the command's name, hence count + 1. Comparing the size first also keeps
// words[0] from being read when there are no words, as main calls this before its own check for
// that.
template <class... On>
const Command<On...>* find(std::span<const Command<On...>> commands, const Arguments& words) {
  const auto found = std::ranges::find_if(commands, [&](const Command<On...>& command) {
    return words.size() == command.count + 1 && words[0] == command.name;
  });
  return found == commands.end() ? nullptr : &*found;
}
const ComputerCommand* find_for_computer(const Arguments& words) {
  const ComputerCommand* command = find(console::account_commands(), words);
  return command ? command : find(console::library_commands(), words);
}

// Takes the words by value to drop the name, as the commands index their arguments from 0. A
// standard exception is printed and becomes false, so converse can go on with the next line.
template <class... On>
bool run(const Command<On...>& command, Arguments words, On... on) {
  try {
    words.erase(words.begin());
    command.run(on..., words);
    return true;
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return false;
  }
}

// Commands line by line, for what goes with the program's end, as the chance to undo.
bool converse(console::Computer& computer) {
  bool is_fine = true;
  for (std::string line, word; std::getline(std::cin, line);) {
    Arguments words;
    // std::quoted keeps text in quotes together: edit ID title "New name" gives four words.
    std::istringstream text(line);
    while (text >> std::quoted(word)) words.push_back(word);
    if (words.empty()) continue;
    const ComputerCommand* command = find_for_computer(words);
    if (!command) std::cerr << "There is no such command: " << line << '\n';
    // is_fine comes last so that an earlier failure doesn't keep this command from running. The
    // template argument is written out because computer by itself would be deduced as Computer,
    // not as the reference in the command's type.
    is_fine = command && run<console::Computer&>(*command, words, computer) && is_fine;
  }
  return is_fine;
}

// reader KIND FOLDER COMMAND ...
bool run_on_reader(const Command<console::Reader&>& command, const Arguments& words) {
  try {
    // words[0] is reader and words[3] the command, so the command's own arguments begin at index
    // 4.
    console::with_reader(words[1], words[2],
                         [&](console::Reader& reader) { command.run(reader, {words.begin() + 4, words.end()}); });
    return true;
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return false;
  }
}

int usage() {
  for (const auto& command : console::file_commands())
    std::cerr << "quarrendel-console " << command.name << ' ' << command.arguments << '\n';
  for (const auto& command : console::reader_commands())
    std::cerr << "quarrendel-console reader KIND FOLDER " << command.name << ' ' << command.arguments << '\n';
  for (const auto& group : {console::account_commands(), console::library_commands()})
    for (const ComputerCommand& command : group)
      std::cerr << "quarrendel-console FOLDER " << command.name << ' ' << command.arguments << '\n';
  std::cerr << "quarrendel-console FOLDER    takes such commands line by line\n";
  return 2;
}

}  // namespace

int main(int count, char** arguments) {
  Arguments words(arguments + 1, arguments + count);
  if (const auto* command = find(console::file_commands(), words)) return run(*command, words) ? 0 : 1;
  if (words.empty()) return usage();
  if (words[0] == "reader") {
    const auto* command =
        words.size() > 3 ? find(console::reader_commands(), {words.begin() + 3, words.end()}) : nullptr;
    // The exit status is 0 when the command succeeded, 1 when it failed and 2 from usage;
    // run_on_reader gives true for success, hence the negation.
    return command ? !run_on_reader(*command, words) : usage();
  }
  const std::string folder = words[0];
  words.erase(words.begin());
  const ComputerCommand* command = find_for_computer(words);
  // A folder alone leaves words empty and leads to converse. An unknown command ends here, before
  // a Computer is made for the folder.
  if (!command && !words.empty()) return usage();
  try {
    console::Computer computer(folder);
    return (command ? run<console::Computer&>(*command, words, computer) : converse(computer)) ? 0 : 1;
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}
