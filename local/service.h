#pragma once
#include <deque>
#include <filesystem>
#include <list>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/net/url.h"
#include "local/accounts.h"
#include "local/catalog.h"
#include "local/http_server.h"
#include "local/identity.h"
#include "local/live.h"
#include "local/routes.h"
#include "local/social/imports.h"
#include "local/uploads.h"

namespace local {
namespace lore {
struct Story;  // lore.h
}

// A small service with its own identity provider, to run and test against. Everything it knows lies in one SQLite file.
// Each subject has a file of its own, which adds its routes to the one table; service.cpp lists them.
class LocalService {
 public:
  LocalService(const std::filesystem::path& state, const core::Clock& clock, int port = 0);
  ~LocalService() { state_.end.request_stop(); }

  std::string url() const { return url_; }
  std::string issuer() const { return url_ + "identity"; }
  int port() const { return net::Url::parse(url())->port.value(); }

  // As one that is out of reach: nobody listens there, and all connections break. Its address stays the same.
  void go_away();
  void come_back();

  void add_sample_world();  // until then it is empty
  void publish_lore(const lore::Story& story);

  // What arrived, in order.
  struct Request {
    std::string method, path, query;
    net::Headers headers;
  };
  std::vector<Request> requests() const;

  // Answers the next such request in place of the service: with any status, with broken bytes or a part of them, with
  // silence (`visit.wait_until_closed()`) or by closing the connection (`visit.write("")`).
  void answer_next(std::string method, std::string path, HttpServer::Script reply);

  // Asked for the book of a file with this name, the service says that it is still reading it, or could not.
  void leave_book(const std::string& filename, model::BookStatus status) { uploads_.leave_book(filename, status); }

  // Sees each request first, and lets the service `serve` it or not. Set it while nobody asks.
  std::function<void(Visit&, const std::function<void()>& serve)> door;

  // From now on it answers as another service might that was written anew. QVL_REPHRASE=1 begins so everywhere: in
  // script/run, the tour and all tests.
  void rephrase() { state_.rephrases = true; }

  // To everybody who listens as this reader: the name and the JSON of an event.
  void emit(std::string_view email, std::string_view event, std::string_view data);

  void expire_tokens() { identity_.expire_tokens(); }         // those in use; they can be refreshed
  void demand_nonce(bool on) { identity_.demand_nonce(on); }  // in proofs; a new one each time
  void refuse_refresh(bool on) { identity_.refuse_refresh(on); }
  void set_token_life(std::uint64_t seconds) { identity_.set_token_life(seconds); }  // of the next ones

  // Takes this token for the reader's, for tests that sign nobody in. Makes the account when there is none.
  void accept_token(std::string_view token, std::string_view email = "reader@example.org");

 private:
  struct Reply {
    std::string method, path;
    HttpServer::Script answer;
  };

  void listen(int port);
  void serve(Visit& visit);
  void answer(Visit& visit);

  State state_;
  Routes routes_;
  Uploads uploads_{routes_, state_};
  Accounts accounts_{routes_, state_};
  Identity identity_{routes_, state_, accounts_};
  Live live_{routes_, state_};
  Catalog catalog_{routes_, state_, live_};
  social::Imports imports_{routes_, state_, live_};
  mutable core::Guarded<std::deque<Request>> requests_;
  core::Guarded<std::list<Reply>> replies_;
  std::string url_;
  std::optional<HttpServer> server_;  // goes first: the others serve it
};

}  // namespace local
