/*
 * Lets tests act as several people at one service: ann and bob stand ready with public profiles,
 * and a test can add more. Each Reader has its own store, core and features but shares the desk's
 * service and clock, and its handle is also its token and the name of its folder. Requests go
 * through a reader's typed clients or, unchecked, through send.
 */
#pragma once
#include <gtest/gtest.h>

#include "core/interface/social.h"
#include "tests/core/features/desk.h"

namespace support {

inline core::Id work(std::string_view title) { return local::sample::id_of("work", title); }

// Several readers at one service with the sample world, each through a core of their own.
struct Readers : testing::Test, Desk {
  struct Reader {
    Reader(Desk& desk, std::string name)
        : handle(std::move(name)),
          core{{desk.service.url(), desk.service.issuer(), desk.folder / handle, false}, desk.clock, store} {
      desk.service.accept_token(handle, handle + "@example.org");
      core.session.adopt({handle, {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
    }
    // Runs before the members are destroyed, so the core finishes while store and features still
    // exist.
    ~Reader() { core.finish(); }
    interface::SocialClient* operator->() const { return clients.social; }

    // The order counts: core is built from handle and store, features from core, and clients
    // refers into features.
    const std::string handle;
    MemoryStore store;
    service::Core core;
    features::Features features{core};
    const interface::Clients& clients = features.clients();
  };

  Readers() {
    service.add_sample_world();
    for (Reader* reader : {&ann, &bob}) make_profile(*reader, model::AccountVisibility::public_);
  }
  void make_profile(Reader& reader, model::AccountVisibility visibility) {
    get(reader->saveProfile({reader.handle, "Zoë " + reader.handle, "", visibility}));
  }

  // Past our client, which would never send some of it.
  struct Answer {
    int status;
    json::Value body;
  };
  Answer send(const Reader& reader, const char* method, const std::string& path, const std::string& body = "",
              net::Headers headers = {}) {
    headers.push_back({"Authorization", "Bearer " + reader.handle});
    net::Response response = http.send({method, service.url() + "v1/social" + path, headers, body}, {});
    const std::string text = response.all({});
    // An answer without a body becomes an empty value, since there is no text to parse.
    return {response.status, text.empty() ? json::Value() : local::body_of<json::Value>(text)};
  }

  Reader ann{*this, "ann"}, bob{*this, "bob"};
  net::Network network{clock};
  net::Client http{network};
};

}  // namespace support
