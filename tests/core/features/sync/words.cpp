// A reader writes a note on two or three computers, which sync now and then over a line that breaks. In the end all
// have every word that wasn't struck out, once.
//
// QVL_GAMES=100 plays as many games, QVL_SEED the same again.
#include <atomic>
#include <cstdlib>
#include <random>
#include <set>
#include <span>
#include <sstream>

#include "core/sync/state.h"
#include "tests/core/features/sync/pass.h"
#include "tests/support/seed.h"

using support::Computer;

namespace {

class Game {
 public:
  explicit Game(unsigned seed) : random_(seed), line_(seed + 1) {
    service_.page_size = 1 + pick(4);
    service_.follow([this](support::Visit& visit, const auto&) {
      const auto dice = line_() % 10;
      if (!is_breaking_ || dice > 3) return false;
      if (dice % 2) return visit.loses_answers = true, false;
      visit.answer(503);
      return true;
    });
  }

  // What has happened to a word that shouldn't have; nothing when all is well.
  std::string play() {
    for (int step = 0; step < 30; ++step) {
      is_breaking_ = pick(2);
      const int who = pick(many_);
      pick(2) ? write(who) : sync(who);
    }
    is_breaking_ = false;
    for (int who = 0; who < 8 * many_; ++who) sync(who % many_);  // each join goes out with the next pass
    for (Computer& computer : std::span(computers_).first(many_))
      for (const std::string& word : words_) {
        const std::string text = on(computer);
        const std::size_t at = text.find(word);
        if (at == text.npos) return word + " is lost:\n" + told_;
        if (text.find(word, at + 1) != text.npos) return word + " stands there twice:\n" + told_;
      }
    return {};
  }

 private:
  int pick(int below) { return static_cast<int>(random_() % unsigned(below)); }

  std::string on(Computer& computer) {
    return core::sync::text_of(computer.cache().entity_state(work_), "private_note").value_or("");
  }

  // A word in a line of its own: a new one, or in place of another.
  void write(int who) {
    for (Computer& computer : computers_) computer.clock.advance(std::chrono::seconds(1 + pick(60)));
    const std::string shown = on(computers_[who]), word = "w" + std::to_string(++last_word_);
    std::vector<std::string> lines;
    std::istringstream in(shown);
    for (std::string line; std::getline(in, line);) lines.push_back(line);
    if (lines.empty() || pick(4)) lines.emplace_back();
    std::string& line = pick(4) ? lines.back() : lines[pick(static_cast<int>(lines.size()))];
    words_.erase(std::exchange(line, word));
    words_.insert(word);
    std::string text;
    for (const std::string& each : lines) text += (text.empty() ? "" : "\n") + each;
    computers_[who].cache().record({core::sync::set_field("shelved_work", work_, "private_note", text)});
    tell(who, "writes");
  }

  void sync(int who) {
    const std::string failure = computers_[who].failure();
    tell(who, failure.empty() ? "syncs" : "syncs, " + failure);
  }

  void tell(int who, const std::string& what) {
    std::string text = on(computers_[who]);
    std::ranges::replace(text, '\n', ' ');
    told_ += "  " + std::to_string(who) + " " + what + ": " + text + "\n";
  }

  std::mt19937 random_, line_;
  std::atomic<bool> is_breaking_ = false;
  support::SyncService service_;
  const int many_ = 2 + pick(2);
  Computer computers_[3]{Computer(service_), Computer(service_), Computer(service_)};
  const std::string work_ = core::Id::random().text();
  std::set<std::string> words_;
  std::string told_;
  int last_word_ = 100;  // as long as all others
};

}  // namespace

TEST(Words, OfANoteStayThoughTheLineBreaks) {
  const char* const games = std::getenv("QVL_GAMES");
  for (int game = 0; game < (games ? std::atoi(games) : 10); ++game) {
    const unsigned seed = support::seed() + unsigned(game);
    EXPECT_EQ(Game(seed).play(), "") << "QVL_SEED=" << seed;
  }
}
