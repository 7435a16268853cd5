// Whatever breaks off a deed with two halves, and wherever: once the reader has gone on, all is as if nothing had
// happened, in the library, on a new computer, at the service and on the e-reader.
//
// Each run tries some breaks of each deed. QVL_PLAYS=100 tries as many, QVL_SEED the same again.
#include <algorithm>
#include <cstdlib>
#include <random>

#include "core/interface/social.h"
#include "tests/core/features/owed/deeds.h"
#include "tests/support/folder.h"
#include "tests/support/seed.h"

namespace player {
namespace {

class Play {
 public:
  explicit Play(const Deed& deed) : deed_(deed) {
    fs::create_directory(world_);
    {
      World world(world_, 0);
      Computer here(world, "here");
      here.sync();
      here.get(here->social->saveProfile({"ann", "Ann"}));
      deed.before(world, here);
    }
    copy_disk(world_, folder_ / "kept");
    if (deed.is_whole) {
      World world(world_, 1);
      Computer here(world, "here");
      here.sync_later();
      untouched_ = library_and_service(here);
    }
    wanted_ = end(Break::none, 0);
  }

  const std::vector<std::string>& steps() const { return steps_; }

  // What is different in the end when the deed breaks off at this step.
  std::string fault(Break kind, std::size_t at) {
    try {
      Facts found = end(kind, at);
      return half_ + difference(wanted_, found);
    } catch (const std::exception& error) { return std::string("    ") + error.what() + "\n"; }
  }

  std::string told;  // to the reader, as the last deed ended

 private:
  Facts end(Break kind, std::size_t at) {
    fs::remove_all(world_);
    copy_disk(folder_ / "kept", world_);
    World world(world_, 1);
    auto here = std::make_unique<Computer>(world, "here");
    if (deed_.reader) here->plug(deed_.reader);
    const Ended ended = break_off(world, here, kind, at, [&] { do_it(world, *here); });
    told = ended.told;
    if (kind == Break::none) steps_ = ended.steps;
    // The next sync goes on with what is left, and may be broken off as well.
    if (kind != Break::none) break_off(world, here, Break::program_ends, at % 16, [&] { here->sync_later(); });
    go_on(world, *here);

    Facts facts = facts_of(*here), others;
    for (const char* name : {"elsewhere", "new"}) {
      if (name != std::string("new") && !fs::exists(world_ / name)) continue;
      Computer other(world, name);
      other.sync_later();
      if (const Facts there = facts_of(other); there != facts)
        others.insert(name + std::string(" it is otherwise\n") + difference(facts, there));
    }
    facts.merge(others);
    add_service(*here, facts);
    add_files(world_ / "readers", facts);
    if (deed_.look) deed_.look(*here, facts);
    return facts;
  }

  void do_it(World& world, Computer& here) const {
    deed_.deed(world, here);
    if (deed_.reader) here.eject();
  }

  // As readers do, after a new start: an e-reader is plugged in again, and what was said to have failed is done again.
  void go_on(World& world, Computer& here) {
    here.sync_later();
    half_.clear();
    if (deed_.is_whole && told != "") {
      const Facts now = library_and_service(here);
      if (now != untouched_ && now != wanted_) half_ = "    half of it is done:\n" + difference(untouched_, now);
    }
    if (deed_.reader) here.plug(deed_.reader);
    if (deed_.reader || told != "") do_it(world, here);
    here.sync_later();
  }

  static Facts library_and_service(Computer& here) {
    Facts facts = facts_of(here);
    add_service(here, facts);
    return facts;
  }

  const Deed& deed_;
  const support::Folder folder_;
  const fs::path world_ = folder_ / "world";
  Facts untouched_, wanted_;
  std::vector<std::string> steps_;
  std::string half_;
};

struct Owed : testing::TestWithParam<Deed> {};

TEST_P(Owed, IsDoneWhateverBreaksOff) {
  Play play(GetParam());
  ASSERT_EQ(play.told, "");
  constexpr std::pair<Break, const char*> kinds[] = {{Break::once, "fails"},
                                                     {Break::for_long, "fails, with all after it"},
                                                     {Break::cancelled, "is cancelled"},
                                                     {Break::sign_out, "meets a sign-out"},
                                                     {Break::program_ends, "never comes, as the program ends"}};
  std::vector<std::pair<std::size_t, std::size_t>> breaks;  // a step and a kind
  for (std::size_t step = 1; step <= play.steps().size(); ++step)
    for (std::size_t kind = 0; kind < std::size(kinds); ++kind) breaks.emplace_back(step, kind);
  std::ranges::shuffle(breaks, std::mt19937(support::seed()));
  const char* const plays = std::getenv("QVL_PLAYS");
  breaks.resize(std::min<std::size_t>(breaks.size(), plays ? std::atoi(plays) : 3));
  for (const auto& [step, chosen] : breaks) {
    const auto& [kind, end] = kinds[chosen];
    const std::string fault = play.fault(kind, step);
    EXPECT_TRUE(fault.empty()) << "Step " << step << " of " << play.steps().size() << ", " << play.steps()[step - 1]
                               << ", " << end << ". The reader is told: " << play.told << "\n"
                               << fault;
  }
}

INSTANTIATE_TEST_SUITE_P(, Owed, testing::ValuesIn(deeds().begin(), deeds().end()),
                         [](const auto& deed) { return deed.param.name; });

}  // namespace
}  // namespace player
