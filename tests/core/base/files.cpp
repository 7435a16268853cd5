/*
 * Checks the file helpers on a real folder: writing replaces a file whole or not at all, reading
 * obeys a limit, and new files and private folders are open to their owner alone. The hardest case
 * kills a writing process at one system call after another and looks at what is left. Others cover
 * a full disk, pipes, copies that are hashed on the way, and setting damaged files aside.
 */
#include "core/base/files.h"

#include <fcntl.h>
#include <gtest/gtest.h>
#include <sys/ptrace.h>
#include <sys/stat.h>
#include <sys/wait.h>
#include <unistd.h>

#include <csignal>
#include <functional>

#include "tests/support/folder.h"
#include "tests/support/full_disk.h"

using namespace core;
namespace fs = std::filesystem;

namespace {

constexpr std::uint64_t no_limit = 1 << 30;

int rights(const fs::path& path) { return static_cast<int>(fs::status(path).permissions()); }

std::size_t entries(const fs::path& folder) {
  return static_cast<std::size_t>(std::distance(fs::directory_iterator(folder), fs::directory_iterator()));
}

// Runs `work` in a process of its own and kills that at its n-th step into or out of the kernel.
// False when the work ended before.
bool is_killed_at(int step, const std::function<void()>& work) {
  // The child asks to be traced and stops itself, so that the parent is in control before the work
  // begins.
  const pid_t child = ::fork();
  if (child == 0) {
    ::ptrace(PTRACE_TRACEME, 0, nullptr, nullptr);
    ::raise(SIGSTOP);
    work();
    ::_exit(0);
  }
  // Waits for the child's own SIGSTOP; the steps are counted from there.
  int status = 0;
  ::waitpid(child, &status, 0);
  // PTRACE_SYSCALL lets the child go on to the next entry into or return from a system call. Step
  // 1 thus ends before the first call is carried out, step 2 right after it.
  for (; step > 0; --step) {
    ::ptrace(PTRACE_SYSCALL, child, nullptr, nullptr);
    ::waitpid(child, &status, 0);
    if (WIFEXITED(status)) return false;
  }
  ::kill(child, SIGKILL);
  ::waitpid(child, &status, 0);
  return true;
}

}  // namespace

TEST(Files, AreTheOldOrTheNewOneWhenTheProgramIsKilledAtAnyMoment) {
  const support::Folder folder;
  const fs::path path = folder / "state.json";
  // The texts differ in letter and length, so a mixture or a part of one equals neither.
  const std::string old_text(70'000, 'a'), new_text(90'000, 'b');
  int old_ones = 0, new_ones = 0;
  // Each round puts the old text back and kills the writer one step later than the round before,
  // until the writer finishes before its step comes.
  for (int step = 1;; ++step) {
    write_file(path, old_text);
    if (!is_killed_at(step, [&] { write_file(path, new_text); })) break;
    const std::string found = read_file(path, no_limit);
    ASSERT_TRUE(found == old_text || found == new_text) << "step " << step << " left " << found.size() << " bytes";
    ++(found == old_text ? old_ones : new_ones);
  }
  // The last writer was not killed, so its text must be there.
  EXPECT_EQ(read_file(path, no_limit), new_text);
  // Both outcomes have to occur several times, or the kills did not reach both sides of the moment
  // at which the new file takes the old one's place.
  EXPECT_GT(old_ones, 5);
  EXPECT_GT(new_ones, 2);
}

TEST(Files, KeepTheOldOneWhenTheDiskIsFull) {
  const support::Folder folder;
  const fs::path path = folder / "state.json";
  write_file(path, "old");
  // Set up only after the old file is written, so that the limit strikes the second write.
  const support::FullDisk disk(1000);
  EXPECT_THROW(write_file(path, std::string(5000, 'x')), FileError);
  EXPECT_EQ(read_file(path, no_limit), "old");
  // The failed write must not leave a half-written file beside the old one.
  EXPECT_EQ(entries(folder.path), 1u);
}

TEST(Files, AreReadableByTheirOwnerOnly) {
  const support::Folder folder;
  // With no mask the rights come from the helpers alone; a usual mask would hide it if they asked
  // for too much.
  const mode_t mask = ::umask(0);
  make_private_folder(folder / "a/b");
  write_file(folder / "a/b/file", "");
  // Made with rights for everybody, so make_private_folder must also narrow a folder that is
  // already there.
  fs::create_directory(folder / "open");
  make_private_folder(folder / "open");
  ::umask(mask);
  for (const char* name : {"a", "a/b", "open"}) EXPECT_EQ(rights(folder / name), 0700) << name;
  EXPECT_EQ(rights(folder / "a/b/file"), 0600);
}

TEST(Files, AreReadUpToTheirLimit) {
  const support::Folder folder;
  write_file(folder / "file", std::string(100'000, 'x'));
  EXPECT_EQ(read_file(folder / "file", 100'000).size(), 100'000u);
  // The limit is inclusive: 100,000 bytes pass a limit of 100,000, but one byte less throws
  // instead of returning a shortened text.
  EXPECT_THROW(read_file(folder / "file", 99'999), FileError);
  EXPECT_FALSE(read_file("/proc/self/status", no_limit).empty());  // says that it has no bytes
  EXPECT_THROW(read_file("/proc/self/status", 10), FileError);

  EXPECT_EQ(read_file_if_there(folder / "none", no_limit), std::nullopt);
  // Only a missing file counts as "not there"; a folder in its place is an error.
  EXPECT_THROW(read_file_if_there(folder.path, no_limit), FileError);
  ASSERT_EQ(::mkfifo((folder / "pipe").c_str(), 0600), 0);
  EXPECT_THROW(read_file(folder / "pipe", no_limit), FileError);  // and does not wait for a writer
  try {
    read_file(folder / "none", no_limit);
    FAIL();
  } catch (const FileError& error) {
    // The message for readers is the bare reason, while what() names the path as well.
    EXPECT_EQ(error.error().message, "No such file or directory");
    EXPECT_NE(std::string_view(error.what()).find("none"), std::string_view::npos);
  }
}

TEST(Files, APipeIsWrittenIntoAndNotReplaced) {
  const support::Folder folder;
  ASSERT_EQ(::mkfifo((folder / "pipe").c_str(), 0600), 0);
  fs::create_symlink("pipe", folder / "link");
  // The reading end is opened first and without blocking: that succeeds with no writer yet, and
  // then the writer finds a reader and does not hang.
  const int reader = ::open((folder / "pipe").c_str(), O_RDONLY | O_NONBLOCK);
  for (const char* name : {"pipe", "link"}) {
    write_file(folder / name, name);
    char text[4];
    EXPECT_EQ(std::string_view(text, static_cast<std::size_t>(::read(reader, text, sizeof text))), name);
  }
  ::close(reader);
  EXPECT_TRUE(fs::is_fifo(folder / "pipe") && fs::is_symlink(folder / "link"));
  // Still the pipe and the link alone: no regular file took the place of either, and none was left
  // beside them.
  EXPECT_EQ(entries(folder.path), 2u);
}

TEST(Files, AreCopiedAndHashedInOnePass) {
  const support::Folder folder;
  const std::string book = random_bytes(200'000);
  write_file(folder / "book", book);
  // The final name is the hash of the content, which is known only after the copying. Until
  // commit_as() nothing appears under the name given here.
  NewFile copy(folder / "copy");
  const FileDigest digest = copy_file(folder / "book", copy, {});
  EXPECT_FALSE(fs::exists(folder / "copy"));
  copy.commit_as(folder / digest.hash.text());
  EXPECT_EQ(digest.size, book.size());
  EXPECT_EQ(digest.hash, BlobHash(blake3(book)));
  EXPECT_EQ(hash_file(folder / digest.hash.text(), {}).hash, digest.hash);

  // The token is already stopped when the hashing starts, so it must be looked at even for a file
  // that is there and readable.
  std::stop_source stop;
  stop.request_stop();
  EXPECT_THROW(hash_file(folder / "book", stop.get_token()), Cancelled);
}

TEST(Files, ADamagedOneIsSetAsideUnderAFreeName) {
  const support::Folder folder;
  for (const char* text : {"first", "second", "third"}) {
    write_file(folder / "people.json", text);
    const fs::path kept = set_aside(folder / "people.json");
    // Each round sets aside the same name, so the second and third must find another free one and
    // not overwrite what was kept earlier.
    EXPECT_EQ(read_file(kept, no_limit), text);
    EXPECT_FALSE(fs::exists(folder / "people.json"));
  }
  EXPECT_EQ(entries(folder.path), 3u);
  // The last round moved the file away, so there is nothing left to set aside.
  EXPECT_THROW(set_aside(folder / "people.json"), FileError);
}
