// Two readers take turns at one computer, over the real core.
#include "app/ui/program/app_model.h"
#include "app/ui/timeline/model.h"
#include "local/sample/catalog.h"
#include "tests/fakes/surroundings.h"
#include "tests/local/community.h"

namespace {

struct SharedTimeline : support::Readers {
  using Titles = std::set<std::string>;

  support::MemoryStore keys;
  service::Core shared{{service.url(), service.issuer(), folder / "shared", false}, clock, keys};
  features::Features features{shared};
  fakes::FakeSurroundings computer{loop};
  std::optional<app::AppModel> root{std::in_place, features.clients(), computer.surroundings()};
  ~SharedTimeline() { root.reset(), shared.finish(); }

  app::TimelineModel& timeline() { return root->library.peek()->get<app::TimelineModel>(); }
  void review(Reader& reader, const char* title) {
    get(reader->postReview(local::sample::id_of("work", title), {.body = "Fine"}));
  }
  Titles shown() {
    Titles titles;
    for (const model::TimelineSlot& slot : *timeline().slots.peek())
      if (const auto* entry = std::get_if<model::TimelineEntry>(&slot)) titles.insert(entry->work_title);
    return titles;
  }
  // Until their posts are there, every turn of the loop shows none of another's.
  void sign_in(const Reader& reader, const Titles& theirs) {
    const std::string token = reader.handle + core::Id::random().text();
    service.accept_token(token, reader.handle + "@example.org");
    shared.session.adopt({token, {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
    root->signedIn();
    computer.wait(std::chrono::seconds(1));
    Titles ever;
    loop.until([&] {
      ever.merge(shown());
      return shown() == theirs || !std::ranges::includes(theirs, ever);
    });
    EXPECT_EQ(ever, theirs) << reader.handle;
  }
};

TEST_F(SharedTimeline, NoPostOfTheReaderBeforeShowsInAnyTurn) {
  review(ann, "Emma"), review(bob, "Erewhon");
  sign_in(ann, {"Emma"});

  timeline().load();  // its answer is still on its way
  root->signOut();
  loop.until([&] { return !root->library.peek() && !root->auth->busy.peek(); });
  sign_in(bob, {"Erewhon"});

  // Nobody signs out, so the stored page stays, and a post is announced as the reader changes.
  review(bob, "The Warden");
  timeline().load();
  sign_in(ann, {"Emma"});

  root.emplace(features.clients(), computer.surroundings());
  EXPECT_EQ(shown(), Titles{"Emma"});
}

}  // namespace
