#pragma once
#include <string>
#include <utility>
#include <vector>

#include "view/view.h"

namespace view {

using Lines = std::vector<std::string>;

// Makes actions that note their name: Button("Save", log("saved"))
struct Log {
  Lines lines;
  Action operator()(std::string what) {
    return [this, what] { lines.push_back(what); };
  }
  Lines take() { return std::exchange(lines, {}); }
};

}  // namespace view
