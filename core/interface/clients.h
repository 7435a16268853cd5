#pragma once

namespace interface {

class CoreClient;

// What the application programs against. A null pointer leaves the feature out of the window.
struct Clients {
  CoreClient* core = nullptr;
};

}  // namespace interface
