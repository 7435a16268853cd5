#pragma once
#include <cstddef>
#include <functional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace console {

using Arguments = std::vector<std::string>;

template <class... On>  // what it works on besides its arguments
struct Command {
  std::string_view name, arguments;
  std::size_t count;  // of its arguments
  void (*run)(On..., const Arguments&);
};

struct Computer;
using ComputerCommand = Command<Computer&>;

// One file a group.
std::span<const Command<>> file_commands();
std::span<const ComputerCommand> account_commands();
std::span<const ComputerCommand> library_commands();

void list_usb(const Arguments&);

struct Reader;
std::span<const Command<Reader&>> reader_commands();
// Plugs a simulated reader in, opens it, acts and ejects it.
void with_reader(const std::string& kind, const std::string& folder, const std::function<void(Reader&)>& act);

}  // namespace console
