/*
 * Runs the service's HTTP server and decides who answers a request. Each visit is first noted,
 * then goes to a prepared reply if one fits, else through the door if one is set, and at last to
 * the routes. The server can be taken down and started again on the same port, while the state and
 * the routes live on.
 */
#include "local/service.h"

#include <algorithm>

#include "local/answers.h"
#include "local/lore.h"
#include "local/social/social.h"

namespace local {
namespace {

constexpr std::size_t remembered_requests = 10'000;

}  // namespace

LocalService::LocalService(const std::filesystem::path& state, const core::Clock& clock, int port)
    : state_(state, clock) {
  // A subject is one function in a file of its own, which makes its tables and adds its routes.
#define SUBJECT(add)         \
  void add(Routes&, State&); \
  add(routes_, state_)
  // The macro declares the function inside the constructor, which still means one of namespace
  // local, so no header is needed for it.
  SUBJECT(add_sync);
  SUBJECT(add_matches);
  SUBJECT(add_social);
  SUBJECT(add_clubs);
  SUBJECT(add_lore);
  SUBJECT(add_highlights);
  SUBJECT(add_updates);
#undef SUBJECT
  // Last, because requests can arrive from here on and the routes must be complete.
  listen(port);
}

void LocalService::listen(int port) {
  server_.emplace([this](Visit& visit) { serve(visit); }, nullptr, port);
  url_ = server_->url();
}

void LocalService::go_away() {
  // Before the server goes, so that visits that wait for this stop can end. A stop cannot be taken
  // back, hence the new source afterwards.
  state_.end.request_stop();
  server_.reset();
  state_.end = {};  // once no visit waits for it any more
}

// The port is read from the kept address, which outlives the server.
void LocalService::come_back() { listen(port()); }

void LocalService::add_sample_world() {
  state_.has_sample_world = true;
  social::add_sample_readers(state_);
  publish_lore(lore::sample_story());
}

void LocalService::publish_lore(const lore::Story& story) { lore::publish(state_, story); }

void LocalService::serve(Visit& visit) {
  {
    auto requests = requests_.lock();
    requests->push_back({visit.method, visit.path, visit.query, visit.headers});
    if (requests->size() > remembered_requests) requests->pop_front();
  }
  std::list<Reply> reply;
  {
    auto replies = replies_.lock();
    const auto found = std::ranges::find_if(
        *replies, [&](const Reply& next) { return next.method == visit.method && next.path == visit.path; });
    // Moves the reply out of the list under the lock, so that it serves once and can then take its
    // time without holding up others. The first match wins, so replies for the same path are used
    // in the order they were added.
    if (found != replies->end()) reply.splice(reply.end(), *replies, found);
  }
  if (!reply.empty()) return reply.front().answer(visit);
  if (!door) return answer(visit);
  door(visit, [&] { answer(visit); });
}

void LocalService::answer(Visit& visit) {
  try {
    routes_.answer(visit, {state_, accounts_, uploads_, live_},
                   [this](const Visit& asking) { return identity_.reader(asking); });
  } catch (const Refused& refused) { local::answer(visit, refused); } catch (const core::Cancelled&) {
    // The service ends, and this connection with it.
  } catch (const std::exception& failure) {
    core::log_failure(std::current_exception());
    // An answer that has begun cannot be changed to a 500, so then the failure is only logged.
    if (!visit.is_answered())
      local::answer(visit, refused(500, "internal", core::ErrorCategory::internal, failure.what()));
  }
}

std::vector<LocalService::Request> LocalService::requests() const {
  auto requests = requests_.lock();
  return {requests->begin(), requests->end()};
}

void LocalService::answer_next(std::string method, std::string path, HttpServer::Script reply) {
  replies_.lock()->push_back({std::move(method), std::move(path), std::move(reply)});
}

void LocalService::emit(std::string_view email, std::string_view event, std::string_view data) {
  live_.emit(accounts_.find(email), event, data);
}

void LocalService::accept_token(std::string_view token, std::string_view email) {
  core::Id reader = accounts_.find(email);
  if (!reader) reader = accounts_.add("Reader", email, new_secret());
  identity_.accept_token(token, reader);
}

}  // namespace local
