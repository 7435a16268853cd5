#pragma once
#include <cstddef>
#include <span>
#include <string>
#include <string_view>
#include <vector>

namespace console {

using Arguments = std::vector<std::string>;

struct Command {
  std::string_view name, arguments;
  std::size_t count;  // of its arguments
  void (*run)(const Arguments&);
};

// One file a group.
std::span<const Command> file_commands();
std::span<const Command> account_commands();  // after the data folder of a computer, which is their first argument

}  // namespace console
