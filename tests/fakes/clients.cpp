#include "tests/fakes/clients.h"

namespace fakes {

// Here and not in the header, or every test would compile them.
FakeClients::FakeClients() = default;
FakeClients::~FakeClients() = default;

}  // namespace fakes
