#include "local/service.h"

#include <algorithm>

#include "local/answers.h"

namespace local {
namespace {

constexpr std::size_t remembered_requests = 10'000;

}  // namespace

LocalService::LocalService(const std::filesystem::path& state, const core::Clock& clock, int port)
    : state_(state, clock), server_([this](Visit& visit) { serve(visit); }, nullptr, port) {}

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
    if (found != replies->end()) reply.splice(reply.end(), *replies, found);
  }
  if (!reply.empty()) return reply.front().answer(visit);
  try {
    answer(visit);
  } catch (const Refused& refused) { local::answer(visit, refused); } catch (const core::Cancelled&) {
    // The service ends, and this connection with it.
  }
}

void LocalService::answer(Visit& visit) {
  if (identity_.answer(visit) || uploads_.answer_storage(visit) || accounts_.answer_anybody(visit)) return;
  const core::Id reader = identity_.reader(visit);
  if (accounts_.answer(visit, reader) || sync_.answer(visit, reader) || uploads_.answer(visit, reader) ||
      live_.answer(visit, reader)) {
    return;
  }
  throw refused(404, "not-found", core::ErrorCategory::not_found, visit.path + " is not here");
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
