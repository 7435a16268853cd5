#pragma once
#include <cstdint>

namespace shell {

// What the Edit menu does with the text field that has the keyboard's focus, as its own keys do.
enum class TextCommand : std::uint8_t { undo, redo, cut, copy, paste, select_all };
bool can_run(TextCommand);
void run(TextCommand);

}  // namespace shell
