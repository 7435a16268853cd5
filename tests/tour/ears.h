#pragma once
// What a screen reader is told of this program, by way of the desktop's accessibility bus.

#include <string>
#include <vector>

namespace tour {

void open_ears();                     // before the program starts, as readers that are there when somebody signs in
std::vector<std::string> heard();     // since the last call, in the words of listener.py
std::vector<std::string> read_all();  // what can be found in the windows now

}  // namespace tour
