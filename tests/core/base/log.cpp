/*
 * Checks the log from the single line to its start in a whole process. A line passes a filter by
 * target and level, then goes to a file with a time stamp and escapes, and to a sink as plain
 * text. The file is rotated by size, and lines from several threads must stay whole. The fixture
 * gathers the sink's lines in one string and reads the files back from a folder of its own.
 */
#include "core/base/log.h"

#include <gtest/gtest.h>

#include <thread>

#include "core/base/files.h"
#include "core/base/version.h"
#include "tests/support/folder.h"

using namespace core;
namespace fs = std::filesystem;

namespace {

struct Logs : testing::Test {
  support::Folder folder;
  std::string sunk;
  // Writes the level as its number, so the expected texts also pin down the order: error is 0,
  // warn 1, info 2.
  LogSink sink = [this](Level level, std::string_view target, std::string_view text) {
    ((sunk += std::to_string(static_cast<int>(level)) + ' ') += target) += ": ";
    (sunk += text) += '\n';
  };

  std::string file(const char* name = "quarrendel.log") {
    // A missing file reads as "none", so a test can tell it from an empty one.
    return read_file_if_there(folder / name, 1 << 20).value_or("none");
  }
  // Without the time stamps in front of the lines.
  std::string lines() {
    std::string all = file();
    // Cuts the 28 characters of the stamp at the start of each line and then looks for the next
    // line. The file must end with a line's end: without one, find() gives npos, npos + 1 is 0,
    // and the first line would be cut again.
    for (std::size_t at = 0; at < all.size(); at = all.find('\n', at) + 1) all.erase(at, 28);
    return all;
  }
};

}  // namespace

TEST_F(Logs, TheFileAndTheSinkHaveTheirOwnForms) {
  Log log({folder.path}, sink);
  log.write(Level::info, "qvl_sync", "sync done", {{"pushed", 3}, {"cursor", "c1"}, {"whole", true}, {"hours", 1.5}});
  log.write(Level::warn, "qvl_cache", "", {{"error", std::runtime_error("no \"room\"")}, {"text", "a\"b\\c\nd"}});
  log.write(Level::error, "app", "two\nlines\x1B");
  // In the file strings are quoted and control characters escaped, so that one entry stays one
  // line. The text of an exception stands without quotes, and an empty message leaves no gap
  // before the fields.
  EXPECT_EQ(lines(),
            " INFO qvl_sync: sync done pushed=3 cursor=\"c1\" whole=true hours=1.5\n"
            " WARN qvl_cache: error=no \"room\" text=\"a\\\"b\\\\c\\nd\"\n"
            "ERROR app: two\\nlines\\u{1b}\n");
  // The sink gets the same entries raw, line breaks included.
  EXPECT_EQ(sunk,
            "2 qvl_sync: sync done pushed=3 cursor=c1 whole=true hours=1.5\n"
            "1 qvl_cache: error=no \"room\" text=a\"b\\c\nd\n"
            "0 app: two\nlines\x1B\n");
  // Date, T and time take 19 characters, then come the point, six digits, the Z and a blank: 28 in
  // all.
  const std::string stamp = file().substr(0, 28);
  EXPECT_TRUE(stamp.starts_with("20") && stamp[10] == 'T' && stamp[19] == '.' && stamp.ends_with("Z ")) << stamp;
}

TEST_F(Logs, TheFilterGoesByTarget) {
  const struct {
    const char* target;
    Level normal;
  } cases[] = {{"qvl_core::live", Level::debug}, {"qvl_kobo", Level::debug}, {"app", Level::debug},
               {"qvl_sync", Level::info},        {"qvl_auth", Level::info},  {"panic", Level::error},
               {"somebody", Level::warn}};
  for (const bool verbose : {false, true}) {
    Log log({folder.path, verbose}, sink);
    for (const auto& [target, normal] : cases) {
      for (const Level level : {Level::error, Level::warn, Level::info, Level::debug, Level::trace}) {
        sunk.clear();
        log.write(level, target, "x");
        // A smaller level is more serious. Verbose raises each target to debug, even "panic", but
        // trace is still left out.
        EXPECT_EQ(!sunk.empty(), level <= (verbose ? Level::debug : normal)) << target << static_cast<int>(level);
      }
    }
  }
}

TEST_F(Logs, RotateWhenALineWouldPassTheLimit) {
  constexpr std::size_t frame = 28 + 6 + 5 + 1;  // time, level, "app: ", the line's end
  // What an earlier run left in the file counts towards the limit.
  write_file(folder / "quarrendel.log", std::string(100, '0'));
  // Makes the text so long that the whole line has `size` bytes: for 100 it is 60 letters and the
  // frame of 40.
  const auto line = [](char letter, std::size_t size) { return std::string(size - frame, letter); };
  Log log({folder.path, false, 200, 3}, {});
  // 100 bytes were there and 100 are added: exactly the limit of 200, so nothing is rotated yet.
  log.write(Level::info, "app", line('a', 100));  // full to the byte
  EXPECT_EQ(file().size(), 200u);
  log.write(Level::info, "app", line('b', 300));  // alone, though too long
  EXPECT_EQ(file().size(), 300u);
  EXPECT_EQ(file("quarrendel.1.log").size(), 200u);
  // Each of these finds a file that it would push past 200 bytes, so each rotates once: 300 + 150,
  // then 150 + 150 twice.
  for (const char letter : {'c', 'd', 'e'}) log.write(Level::info, "app", line(letter, 150));
  // The last character is the line's end, so the letter stands before it.
  const auto letter = [](const std::string& text) { return text.at(text.size() - 2); };
  EXPECT_EQ(letter(file()), 'e');
  EXPECT_EQ(letter(file("quarrendel.1.log")), 'd');
  EXPECT_EQ(letter(file("quarrendel.2.log")), 'c');
  EXPECT_EQ(letter(file("quarrendel.3.log")), 'b');
  // Three old files are kept, so the oldest one, with the zeros and the a's, is gone.
  EXPECT_EQ(file("quarrendel.4.log"), "none");
}

TEST_F(Logs, LinesOfManyThreadsStayWhole) {
  {
    // A line has 54 bytes, so 92 fit into a file and 1000 lines need about eleven. With 1000 old
    // files allowed, none is lost. The threads are declared after the log and so are joined before
    // it closes.
    Log log({folder.path, false, 5'000, 1000}, {});
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread) {
      threads.emplace_back([&] {
        for (int i = 0; i < 250; ++i) log.write(Level::info, "app", "the same words");
      });
    }
  }
  int count = 0;
  for (const auto& entry : fs::directory_iterator(folder.path)) {
    // Reading with the same limit also checks that no file outgrew it.
    std::istringstream all(read_file(entry.path(), 5'000));
    for (std::string line; std::getline(all, line); ++count) ASSERT_EQ(line.substr(28), " INFO app: the same words");
  }
  EXPECT_EQ(count, 1000);
}

TEST_F(Logs, ArePrivateAndSayWhyTheyCannotStart) {
  { Log log({folder / "Quarrendel/Logs"}, {}); }
  EXPECT_EQ(static_cast<int>(fs::status(folder / "Quarrendel/Logs").permissions()), 0700);
  EXPECT_EQ(static_cast<int>(fs::status(folder / "Quarrendel/Logs/quarrendel.log").permissions()), 0600);
  write_file(folder / "file", "");
  try {
    // A file stands where the folder should be. The failure must name the logs as well as the
    // reason.
    Log log({folder / "file"}, {});
    FAIL();
  } catch (const Failure& failure) { EXPECT_EQ(failure.error().message, "logs: Not a directory"); }
}

// In a process of its own: a started log stays to the end.
TEST_F(Logs, StartOnceAndTellOfAnUnhandledException) {
  // The second start changes nothing and returns the first folder. The exception leaves a thread
  // with no handler, which ends the program after the log has noted it.
  EXPECT_DEATH(
      {
        log(Level::error, "app", "before the start");
        start_log({folder / "one"});
        EXPECT_EQ(start_log({folder / "two", true}), folder / "one");
        log(Level::debug, "qvl_sync", "not verbose");
        std::thread([] { throw std::runtime_error("no way out"); }).join();
      },
      "no way out");  // the report that stood before us
  EXPECT_FALSE(fs::exists(folder / "two"));
  // Lets file() and lines() read the folder that the child process wrote; the path is put back at
  // the end. The entry made before the start and the debug one must be missing.
  folder.path /= "one";
  EXPECT_EQ(lines(), " INFO qvl_core::logging: logging started version=\"" + std::string(program_version) +
                         "\"\nERROR panic: unhandled exception: no way out\n");
  folder.path = folder.path.parent_path();
}
