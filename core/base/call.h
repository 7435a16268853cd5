#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <type_traits>
#include <utility>

#include "core/base/error.h"
#include "core/base/loop.h"
#include "core/base/stop.h"
#include "core/base/workers.h"

namespace core {

// Who waits for answers. They arrive on its loop.
struct Caller {
  Loop& loop;
  std::stop_source stop;
  bool gone = false;  // no answer arrives any more; read and written on the loop's thread only
};

// The part of a call that is the same for every type: runs `work` on a worker (without workers there is nothing to do),
// then `answer`, once, in a later step of the caller's loop. An error stands in place of the work's result: the caller
// cancelled, and then `answer` does not wait for the work, or there was no thread to be had.
void start_call(Workers*, std::shared_ptr<Caller>, std::function<void(Stop)> work,
                std::function<void(std::optional<CoreError>)> answer);

// What an asynchronous client method returns. Nothing happens before it is started.
//   Call<Me> Library::me() { return {workers_, [=, this](Stop stop) { return read_me(stop); }}; }
// The body outlives the method that makes it, so it captures copies, never references.
template <class T>
class [[nodiscard]] Call {
 public:
  Call(Workers& workers, std::function<T(Stop)> body) : workers_(&workers), body_(std::move(body)) {}
  Call(Result<T> ready) : result_(std::move(ready)) {}

  // `end` is called once, in a later step of the caller's loop. All exceptions of the body become the result's error.
  // Cancelling wins over a result that has not been delivered.
  void start(std::shared_ptr<Caller> caller, std::function<void(Result<T>)> end) && {
    auto result = std::make_shared<Result<T>>(std::move(result_));
    std::function<void(Stop)> work;
    if (workers_) {
      work = [result, body = std::move(body_)](const Stop& stop) {
        try {
          if constexpr (std::is_void_v<T>)
            body(stop), result->emplace();
          else
            *result = body(stop);
        } catch (...) { *result = std::unexpected(to_error(std::current_exception())); }
      };
    }
    start_call(workers_, std::move(caller), std::move(work),
               [result, end = std::move(end)](std::optional<CoreError> error) {
                 // Not by way of *result, which a cancelled body may still be writing.
                 end(error ? Result<T>(std::unexpected(*std::move(error))) : std::move(*result));
               });
  }

 private:
  Workers* workers_ = nullptr;
  std::function<T(Stop)> body_;
  Result<T> result_ = std::unexpected(CoreError::cancelled());
};

}  // namespace core
