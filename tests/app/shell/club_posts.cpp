// Two readers write to a club from one computer, over the real core, while everything goes wrong.
#include <atomic>
#include <random>

#include "app/ui/clubs/thread_model.h"
#include "app/ui/program/app_model.h"
#include "core/base/files.h"
#include "core/interface/clubs.h"
#include "local/sample/catalog.h"
#include "tests/fakes/surroundings.h"
#include "tests/local/community.h"
#include "tests/support/seed.h"

namespace {

using namespace std::chrono_literals;
using core::Id;

// Plays two readers who share one computer and one folder, and keeps its own record of what they
// typed. `typed` holds the last form of each text with its author, thread and parent. act() makes
// one random move: typing, sending, leaving, crashing, changing readers or spoiling an answer. In
// the end each text must be found in just one place, be it the queue, the drafts or the club.
struct ClubPosts : support::Readers {
  // One run of the program. Emplacing another destroys this one and starts again on the same
  // folder and keys, so what was kept there is all that passes from run to run.
  struct Program {
    explicit Program(ClubPosts& test)
        : core{{test.service.url(), test.service.issuer(), test.folder / "shared", false}, test.clock, test.keys},
          computer(test.loop) {}
    // The page and the models go before the core is finished, since they use it. Left to the
    // members' own order, they would still be there during finish().
    ~Program() { page.reset(), root.reset(), core.finish(); }

    service::Core core;
    features::Features features{core};
    fakes::FakeSurroundings computer;
    // Optional, so that a test can end the models and still question the core.
    std::optional<app::AppModel> root{std::in_place, features.clients(), computer.surroundings()};
    std::shared_ptr<app::ClubThreadModel> page;
  };
  struct Text {
    std::string author;
    Id thread;
    std::optional<Id> parent;
    bool operator==(const Text&) const = default;
  };

  std::mt19937 random{support::seed()};
  std::size_t below(std::size_t n) { return random() % n; }

  Reader host{*this, "host"};
  interface::ClubClient& hosts = *host.clients.clubs;
  Id club;
  std::vector<Id> threads;
  std::map<Id, Id> openings;          // by thread: a post to reply to
  std::map<std::string, Text> typed;  // by body
  // Read inside the service's answers while the test goes on, hence atomic.
  std::atomic<bool> is_calm = false;
  support::MemoryStore keys;
  std::optional<Program> program;
  std::string reader;

  ClubPosts() {
    make_profile(host, model::AccountVisibility::public_);
    club = get(hosts.createClub({"Night Owls", "", {}, model::ClubVisibility::public_, model::JoinPolicy::open})).id;
    for (Reader* member : {&ann, &bob}) get(member->clients.clubs->joinClub(club));
    get(hosts.createClubPick(club, {local::sample::id_of("work", "The Sign of the Four"),
                                    {},
                                    model::PickState::current,
                                    {"2023-11-01", "2023-11-30", {}, {{"Part 1", "2023-11-30"}}}}));
    for (const auto& thread : get(hosts.clubThreads(club))) {
      threads.push_back(thread.id);
      // The host's post gives replies a parent. Posts by the host are left out when the texts are
      // counted.
      openings[thread.id] = get(hosts.postToClubThread(club, thread.id, {"Welcome"}, {"host", ""})).id;
    }
  }

  app::LibraryModel& library() { return *program->root->library.peek(); }
  interface::ClubClient& client() { return *program->features.clients().clubs; }

  void sign_in(const std::string& handle) {
    reader = handle;
    const std::string token = handle + Id::random().text();
    // A new token for each sign-in. The service must know it before the session adopts it and the
    // models begin to ask.
    service.accept_token(token, handle + "@example.org");
    program->core.session.adopt({token, {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
    program->root->signedIn();
  }
  void leave_page() {
    // The page is taken out of the program first, and its unfinished text is then stored as a
    // draft.
    if (const auto page = std::exchange(program->page, {})) page->composer.store();
  }
  // Unlike leave_page(), this stores no draft itself: keeping the text is left to the program's
  // own way out.
  void sign_out() {
    program->root->signOut();
    loop.until([&] { return !program->root->library.peek() && !program->root->auth->busy.peek(); });
    program->page.reset();
  }
  void quit() {
    bool has_ended = false;
    program->root->quit([&](bool may) { has_ended = may; });
    // Waits for a yes. An answer of false leaves the loop waiting.
    loop.until([&] { return has_ended; });
  }
  void open(const Id& thread) {
    leave_page();
    const auto page = program->page = std::make_shared<app::ClubThreadModel>(library(), club, thread, "");
    page->watch();
    // Typing before the composer is ready could meet a draft that is still being read.
    loop.until([&] { return page->composer.isReady.peek() && !page->list.isRefreshing.peek(); });
  }
  // Adds a word to the text and files it under its new body. type(3) and then type(7) leave just
  // "w3w7" in `typed`, as "w3" was never finished. The number of the step makes each body unique,
  // and the parent is chosen with the first word only.
  void type(int number) {
    app::ClubComposerModel& composer = program->page->composer;
    if (composer.hasInput())
      typed.erase(*composer.body);
    else
      composer.replyingTo = below(2) ? std::optional(openings[composer.threadID]) : std::nullopt;
    composer.body = *composer.body + "w" + std::to_string(number);
    typed[*composer.body] = {reader, composer.threadID, *composer.replyingTo};
  }
  // Status 0: the service takes the post, and a gateway loses its answer.
  void spoil_next_post(const Id& thread, int status) {
    service.answer_next("POST", "/v1/social/club-threads/" + thread.text() + "/posts", [=, this](local::Visit& visit) {
      // Asked when the post arrives, not when it is spoiled. A trap left over from the random
      // steps thus lets the post through once all is calm.
      if (status && !is_calm) return visit.answer(status);
      net::Headers headers;
      // The key goes along, so the service can tell a later repeat of this post from a new one.
      // Without it, a lost answer could lead to a second post.
      for (const char* name : {"Authorization", "Idempotency-Key", "Content-Type"})
        headers.push_back({name, visit.header(name)});
      net::Response answer = http.send({"POST", service.url() + visit.path.substr(1), headers, visit.body()}, {});
      const std::string body = answer.all({});
      is_calm ? visit.answer(answer.status, body) : visit.answer(504);
    });
  }
  void lock(const Id& thread, bool locked) {
    using enum model::ClubModAction;
    std::ignore = loop.result(hosts.moderateClub(club, locked ? lock_thread : unlock_thread, thread.text(), ""));
  }

  // Sees to it first that somebody is signed in and a page is open, as an earlier move may have
  // ended either. Then one of 40 equal chances picks the move.
  void act(int step) {
    if (program->root->phase.peek() != app::AppModel::Phase::ready) leave_page(), sign_in(reader);
    if (!program->page) open(threads[below(threads.size())]);
    app::ClubThreadModel& page = *program->page;
    const Id thread = page.composer.threadID;
    const std::string other = reader == "ann" ? "bob" : "ann";
    switch (const std::size_t dice = below(40)) {
      case 0: return quit(), program.emplace(*this), sign_in(reader);
      case 1:  // a crash, some time after the last key
        if (page.composer.hasInput()) loop.until([&] { return !page.composer.sending.peek(); });
        // Reading the draft back makes the test wait for the core after store(). The program is
        // then replaced without quit().
        page.composer.store(), get(client().clubDraft(thread));
        return program.emplace(*this), sign_in(reader);
      case 2: return sign_out(), sign_in(other);
      case 3:  // the sign-in ends by itself, and the other reader comes
        if (page.composer.hasInput()) loop.until([&] { return !page.composer.sending.peek(); });
        service.expire_tokens();
        // Makes the program ask something, so that it learns that its token has expired.
        library().sync.syncNow();
        loop.until([&] { return program->root->phase.peek() != app::AppModel::Phase::ready; });
        // The host's token expired with the others, and the host is still needed to lock threads
        // and to read them at the end.
        service.accept_token(host.handle, host.handle + "@example.org");
        return leave_page(), sign_in(other);
      case 4:
      case 5: return leave_page();
      case 6: return lock(thread, true);
      case 7:
      case 8: return lock(thread, false);
      case 9: return spoil_next_post(thread, 401);
      case 10: return spoil_next_post(thread, 429);
      case 11: return spoil_next_post(thread, 500);
      case 12:
      case 13: return spoil_next_post(thread, 0);
      case 14: return program->computer.desktop.send(view::Desktop::Event::active);
      case 15:
      case 16:
        for (const auto& post : page.posts())
          if (post->refusal) page.outbox.retry(post->pending_id);
        return;
      case 17:
      case 18: return program->computer.wait(300ms);
      case 19:
      case 20:
      case 21: return loop.until([&] { return !page.composer.sending.peek(); });
      default:
        // From 22 to 26 the reader only types, from 27 to 34 types and sends, and from 35 to 39
        // only sends.
        if (dice < 35) type(step);
        if (dice > 26) page.send();
    }
  }
};

// Random moves come first, then calm. Each reader's queue is sent, what stays behind is collected,
// and the club is read in full to compare it all with `typed`.
TEST_F(ClubPosts, NoTextIsLostNoneIsSentTwiceNoneUnderAnotherName) {
  program.emplace(*this), sign_in("ann");
  for (int step = 0; step < 300; ++step) {
    act(step);
    // About half the moves leave their work unfinished, so that the next one cuts into it.
    if (below(2)) loop.run_steps();
  }
  is_calm = true;

  std::map<std::string, std::vector<Text>> found;
  for (const char* const handle : {"ann", "bob"}) {
    // quit() needs a program with its models, which is why the pass before ends with a new one.
    quit(), program.emplace(*this), sign_in(handle);
    get(client().flushClubQueue());
    loop.run_steps(), quit();
    // The models go before the queue and the drafts are read, so they can't change them meanwhile.
    // The core stays, with its reader signed in.
    program->root.reset();
    for (const auto& post : get(client().queuedClubPosts())) {
      // With the service calm and the queue flushed, a post may remain only because it was
      // refused.
      EXPECT_TRUE(post.refusal) << post.input.body;
      found[post.input.body].push_back({handle, post.thread_id, post.input.parent_id});
    }
    for (const Id& thread : threads)
      if (const auto draft = get(client().clubDraft(thread)))
        found[draft->body].push_back({handle, thread, draft->parent_id});
    program.emplace(*this);
  }
  std::size_t posted = 0;
  for (const Id& thread : threads) {
    model::Cursor next;
    do {
      const model::ClubThreadData page = get(hosts.clubThread(club, thread, next));
      for (const auto& post : page.posts)
        if (post.author.handle != "host")
          ++posted, found[post.body].push_back({post.author.handle, thread, post.parent_id});
      next = page.next_cursor;
    } while (next);
  }
  // Without this, a run in which nothing reached the club could pass.
  EXPECT_GT(posted, 0u);
  // Catches an older form of a text: "w3" in a draft after "w3w7" was typed.
  for (const auto& [body, places] : found) EXPECT_TRUE(typed.contains(body)) << "came back: " << body;
  // Comparing with a list of one checks number, author, thread and parent together. A lost text
  // stands 0 times, one sent twice stands 2 times.
  for (const auto& [body, text] : typed)
    EXPECT_TRUE(found[body] == std::vector{text}) << body << " stands " << found[body].size() << " times";
}

TEST_F(ClubPosts, TheReaderIsToldOfADamagedQueueAndOfDamagedDrafts) {
  program.emplace(*this), sign_in("ann");
  app::ToastCenter& toasts = library().toasts;
  for (const std::string name : {"club-queue.json", "club-drafts.json"}) {
    // A list that breaks off within a string can't be read as JSON. The queue is then met by
    // flushing it, the drafts by opening a thread.
    core::write_file(program->core.accounts.current()->folder / name, "[{\"cut");
    name == "club-queue.json" ? library().get<app::ClubOutbox>().flush() : open(threads[0]);
    loop.until([&] { return toasts.current.peek().has_value(); });
    EXPECT_TRUE(toasts.current.peek()->message.contains(name + ".damaged"));
    // Cleared, so that the second round waits for a message of its own.
    toasts.dismiss();
  }
  EXPECT_TRUE(get(client().damagedClubFiles()).empty());  // once
}

}  // namespace
