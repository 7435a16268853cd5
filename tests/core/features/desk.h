#pragma once
#include <gtest/gtest.h>

#include <string>

#include "core/features/features.h"
#include "core/sync/op.h"
#include "local/service.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"
#include "tests/support/loop.h"
#include "tests/support/token_store.h"

namespace support {

// A signed-in reader at their computer, for tests that go through the client interfaces:
//   support::Desk desk;
//   const core::Id id = desk.add_book({{"title", "Emma"}});
//   EXPECT_EQ(desk.get(desk.clients.core->book(id)).metadata.title, "Emma");
struct Desk {
  Desk() {
    service.accept_token("token");
    core.session.adopt({"token", {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
  }
  ~Desk() { core.finish(); }

  cache::Cache& cache() { return *core.accounts.current()->cache; }

  // The answer, or a test's failure with what it says.
  template <class T>
  T get(core::Result<T> result) {
    if (!result) throw core::Failure(result.error());
    if constexpr (!std::is_void_v<T>) return *std::move(result);
  }
  template <class T>
  T get(core::Call<T> call) {
    return get(loop.result(std::move(call)));
  }
  // What the reader is told.
  template <class T>
  std::string failure(core::Result<T> result) {
    if (result) return "";
    const core::CoreError& error = result.error();
    return error.issues.empty() ? error.message : error.issues[0].field + ": " + error.issues[0].message;
  }
  template <class T>
  std::string failure(core::Call<T> call) {
    return failure(loop.result(std::move(call)));
  }

  // A book as it comes from the service.
  core::Id add_book(json::Value::Object fields) {
    const core::Id id = core::Id::random();
    model::SyncOp op = core::sync::create("book", id.text(), std::move(fields));
    op.op_id = core::Id::random();
    op.hlc = model::Hlc{clock.unix_ms(), ++books_, "service"}.text();
    cache().apply_remote({&op, 1}, cache().cursor().value_or(""));
    return id;
  }

  TestLoop loop;
  ManualClock clock;
  Folder folder;
  local::LocalService service{folder / "service", clock};
  MemoryStore store;
  service::Core core{{service.url(), service.issuer(), folder / "data", false}, clock, store};
  features::Features features{core};
  const interface::Clients& clients = features.clients();

 private:
  std::uint32_t books_ = 0;
};

}  // namespace support
