/*
 * Gives access to the files of one mounted volume while keeping every path inside it. An operation
 * reports its step to `begin`, where a hook can make it fail, and then reaches the file through
 * `try_open`, which opens the root anew and resolves the path below it without following links.
 * System errors become DeviceErrors, but a missing file is kept apart, as many callers accept it.
 * New content goes through StreamWriter, whose order is write, `finish`, `take_name`,
 * `check_placed`: the data stands under a temporary name until it is whole. What an interrupted
 * run leaves is known by its name and removed by `cleanup_temps`.
 */
#include "core/devices/volume/files.h"

#include <dirent.h>
#include <fcntl.h>
#include <linux/openat2.h>
#include <sys/stat.h>
#include <sys/statvfs.h>
#include <sys/syscall.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "core/base/ascii.h"
#include "core/base/ids.h"
#include "core/base/text.h"

namespace devices {
namespace {

constexpr std::string_view log_target = "qvl_devices::msc::safe";
constexpr std::string_view temp_mark = ".kvzpart-", probe_prefix = ".qvl-write-probe-";
constexpr std::size_t tag_size = 8;
// 8 MiB may be written before `Output::write` forces a sync.
constexpr std::uint64_t sync_interval = 8 << 20;

std::string random_tag() { return core::Id::random().text().substr(0, tag_size); }

std::string temp_path_for(std::string_view path) {
  // The dot, the mark of 9 bytes and the tag of 8 leave name_limit - 18 bytes for the stem, so a
  // long title still makes a valid name. "a/Dune.epub" becomes something like
  // "a/.Dune.kvzpart-1a2b3c4d": in the same folder, so that taking the final name is a plain
  // rename.
  const std::string_view stem = core::cut_bytes(stem_of(name_of(path)), name_limit - 1 - temp_mark.size() - tag_size);
  return join_path(folder_of(path), "." + std::string(stem) + std::string(temp_mark) + random_tag());
}

void check_path(std::string_view path) {
  if (is_safe_path(path)) return;
  core::log(core::Level::warn, log_target, "refusing a device path that escapes the volume", {{"rel", path}});
  throw DeviceError::io("unsafe device path");
}

[[noreturn]] void refuse_link(const std::filesystem::path& path) {
  constexpr std::string_view refusal = "refusing a symbolic link on the device";
  core::log(core::Level::warn, log_target, refusal, {{"path", path.native()}});
  throw DeviceError::io(refusal);
}

// Stops at the largest number instead of wrapping round, which would show a huge volume as a tiny
// one.
std::uint64_t product(std::uint64_t a, std::uint64_t b) {
  std::uint64_t result;
  return __builtin_mul_overflow(a, b, &result) ? UINT64_MAX : result;
}

// Goes down at most 16 levels below the root. The stop is checked outside of `attempt`, so it ends
// the whole sweep, whereas a folder that cannot be listed or a file that cannot be removed is
// passed over. Links are not listed as folders and so not entered.
void sweep(VolumeFiles& files, const std::string& folder, int depth, const core::Stop& stop) {
  constexpr int deepest = 16;
  constexpr std::string_view foreign[] = {".trashes", ".fseventsd", ".spotlight-v100", "system volume information"};
  core::check(stop);
  std::vector<FolderEntry> entries;
  attempt([&] { entries = files.list(folder); });
  for (const FolderEntry& entry : entries) {
    if (!entry.is_folder) {
      // Write probes are made in the root only, so a file of such a name further down is left
      // alone.
      if (is_temp_name(entry.name) || (depth == 0 && entry.name.starts_with(probe_prefix)))
        attempt([&] { files.remove_file(join_path(folder, entry.name)); });
    } else if (depth < deepest && !std::ranges::count(foreign, core::lower_ascii(entry.name))) {
      sweep(files, join_path(folder, entry.name), depth + 1, stop);
    }
  }
}

}  // namespace

bool is_safe_path(std::string_view path) {
  if (path.contains('\0') || path.contains('\\')) return false;
  // The added slashes let one search find a part at the start, middle or end: "../a" becomes
  // "/../a/" and is refused, while "..a/b" passes. A leading or doubled slash shows as "//". So
  // does the empty path, which callers that mean the root must let through themselves.
  const std::string framed = "/" + std::string(path) + "/";
  return !framed.contains("//") && !framed.contains("/./") && !framed.contains("/../");
}

std::string join_path(std::string_view folder, std::string_view name) {
  // In the root, whose path is empty, no slash is put before the name, as `is_safe_path` would
  // refuse it.
  return std::string(folder).append(folder.empty() ? "" : "/").append(name);
}

// Empty parts are left out: "/a//b/" gives "a" and "b". The views point into `path`, which must
// outlive them.
std::vector<std::string_view> split_path(std::string_view path) {
  std::vector<std::string_view> names;
  for (std::size_t at = 0, end; at < path.size(); at = end + 1) {
    end = std::min(path.find('/', at), path.size());
    if (end > at) names.push_back(path.substr(at, end - at));
  }
  return names;
}

// "Books/Dune.epub" gives "Books", and "Dune.epub" gives the empty path of the root.
std::string_view folder_of(std::string_view path) { return path.substr(0, path.contains('/') ? path.rfind('/') : 0); }
// Without a slash `rfind` gives npos, and npos + 1 is 0, so the whole path is the name.
std::string_view name_of(std::string_view path) { return path.substr(path.rfind('/') + 1); }
// Just the last ending goes: "Dune.pdf.sdr" gives "Dune.pdf". A name without a dot stays whole,
// and ".sdr" gives an empty stem.
std::string_view stem_of(std::string_view name) { return name.substr(0, name.rfind('.')); }

bool is_temp_name(std::string_view name) {
  // The last mark counts, since the stem before it may contain one too.
  const std::size_t mark = name.rfind(temp_mark);
  if (!name.starts_with('.') || mark == name.npos) return false;
  const std::string_view tag = name.substr(mark + temp_mark.size());
  // Being strict here protects the user's files, as matches are deleted: ".a.kvzpart-notes" is
  // kept because its tag is not eight hexadecimal digits. Eight of them just fit 32 bits.
  return tag.size() == tag_size && core::read_number<std::uint32_t>(tag, 16);
}

std::optional<std::string> ReaderFiles::read_small(std::string_view path, const core::Stop& stop) {
  std::optional<std::string> bytes;
  attempt([&] {
    const auto facts = stat(path, stop);
    // The size is checked before anything is read, so an unexpectedly large file takes no memory.
    // Missing, too large and unreadable all give nothing.
    if (facts && !facts->is_folder && facts->size <= small_limit) bytes = read(path, 0, facts->size, stop);
  });
  return bytes;
}

// An open file, or why it could not be opened.
class VolumeFiles::Descriptor {
 public:
  // Takes the result of the system call directly, because errno must be read before another call
  // changes it.
  explicit Descriptor(long result) : error(result < 0 ? errno : 0), file_(static_cast<int>(result)) {}
  Descriptor(Descriptor&& other) noexcept : error(other.error), file_(other.release()) {}
  ~Descriptor() {
    if (file_ >= 0) ::close(file_);
  }

  int get() const { return file_; }
  // Leaves -1 behind, so that a descriptor passed on is not closed a second time here.
  int release() { return std::exchange(file_, -1); }
  // ENOTDIR counts too: "a.txt/b" is missing when "a.txt" is a file.
  bool is_missing() const { return error == ENOENT || error == ENOTDIR; }

  const int error;

 private:
  int file_;
};

VolumeFiles::VolumeFiles(std::filesystem::path root, std::optional<std::uint64_t> max_file_size, StepHook hook)
    : root_(std::move(root)), max_file_size_(max_file_size), hook_(std::move(hook)) {
  struct stat facts{};
  // Remembers which file system is mounted now; `try_open` compares it on each call.
  if (::stat(root_.c_str(), &facts) == 0) file_system_ = facts.st_dev;
}

void VolumeFiles::begin(FileStep step, std::string_view path) const {
  // The empty path means the root and would not pass the check.
  if (!path.empty()) check_path(path);
  // A code other than 0 from the hook is treated as the errno of the step, which is then not
  // carried out.
  if (const int code = hook_ ? hook_(step, path) : 0) fail(code);
}

void VolumeFiles::fail(int code) const { throw DeviceError::from_io(code, max_file_size_); }

// Throws unless it is open or missing.
VolumeFiles::Descriptor VolumeFiles::try_open(std::string_view path, int flags) const {
  const Descriptor root(::open(root_.c_str(), O_PATH | O_NOFOLLOW | O_CLOEXEC));
  // A root that is gone means that the volume has left, so it is told as ENODEV and not as a
  // missing file.
  if (root.error) fail(root.is_missing() ? ENODEV : root.error);
  struct stat facts{};
  if (::fstat(root.get(), &facts) != 0) fail(errno);
  // O_PATH with O_NOFOLLOW opens a link itself instead of failing, so it has to be recognised
  // here.
  if (S_ISLNK(facts.st_mode)) refuse_link(root_);
  // After an unmount the mount folder can remain as a plain folder of the computer's disk. Its
  // device number differs, and without this test books would be written there.
  if (!S_ISDIR(facts.st_mode) || facts.st_dev != file_system_) fail(ENODEV);

  const std::string name(path.empty() ? "." : path);
  // The kernel itself keeps the lookup below the root and refuses links in any part of the path,
  // so nothing can be swapped between a check and the opening. openat2 rejects a mode without
  // O_CREAT, hence the 0.
  open_how how{.flags = static_cast<std::uint64_t>(flags | O_CLOEXEC),
               .mode = flags & O_CREAT ? 0666u : 0,
               .resolve = RESOLVE_BENEATH | RESOLVE_NO_SYMLINKS};
  Descriptor file(TEMP_FAILURE_RETRY(::syscall(SYS_openat2, root.get(), name.c_str(), &how, sizeof how)));
  if (file.error == ELOOP) refuse_link(root_ / name);
  // ENOENT and ENOTDIR go back to the caller in the descriptor, and each caller decides whether
  // missing is an error.
  if (file.error && !file.is_missing()) fail(file.error);
  return file;
}

// For callers that need the file: here a missing one throws as well.
VolumeFiles::Descriptor VolumeFiles::open_beneath(std::string_view path, int flags) const {
  Descriptor file = try_open(path, flags);
  if (file.error) fail(file.error);
  return file;
}

// For calls that take a folder and a name. A link under that name is refused too.
VolumeFiles::Descriptor VolumeFiles::parent_of(std::string_view path) const {
  check_path(path);
  // Opened just for the refusal of links; the result is dropped, and a missing name is fine, as it
  // may be about to be made.
  try_open(path, O_PATH);
  return open_beneath(folder_of(path), O_PATH | O_DIRECTORY);
}

std::vector<FolderEntry> VolumeFiles::list(std::string_view folder, const core::Stop&) {
  begin(FileStep::list, folder);
  Descriptor opened = try_open(folder, O_RDONLY | O_DIRECTORY);
  // A missing folder lists as empty, so callers need not ask first.
  if (opened.is_missing()) return {};
  const std::unique_ptr<DIR, decltype([](DIR* open) { ::closedir(open); })> stream(::fdopendir(opened.get()));
  if (!stream) fail(errno);
  // From here the stream owns the descriptor and closes it. Released any earlier, it would leak
  // when `fdopendir` fails.
  const int file = opened.release();

  std::vector<FolderEntry> entries;
  // A null entry means the end or a failure, and errno alone tells which, so it is cleared before
  // each call.
  for (const dirent* entry; errno = 0, (entry = ::readdir(stream.get()));) {
    const std::string_view name = entry->d_name;
    if (name == "." || name == "..") continue;
    struct stat facts{};
    // Some file systems do not tell the type, so it is asked for. Otherwise `facts` stays zero and
    // `d_type` decides.
    if (entry->d_type == DT_UNKNOWN && ::fstatat(file, entry->d_name, &facts, AT_SYMLINK_NOFOLLOW) != 0) fail(errno);
    entries.push_back({std::string(name), entry->d_type == DT_DIR || S_ISDIR(facts.st_mode)});
  }
  if (errno) fail(errno);
  // readdir promises no order; sorting makes results repeatable.
  std::ranges::sort(entries, {}, &FolderEntry::name);
  return entries;
}

std::optional<FileStat> VolumeFiles::stat(std::string_view path, const core::Stop&) {
  begin(FileStep::stat, path);
  const Descriptor file = try_open(path, O_PATH);
  if (file.is_missing()) return {};
  struct stat facts{};
  if (::fstat(file.get(), &facts) != 0) fail(errno);
  constexpr time_t farthest = 9'000'000'000;  // more seconds do not fit as nanoseconds
  // The clamp keeps a broken timestamp from overflowing: 9'000'000'000 seconds are 9.0e18
  // nanoseconds, and a signed 64-bit number ends near 9.22e18.
  const std::chrono::seconds seconds(std::clamp(facts.st_mtim.tv_sec, -farthest, farthest));
  return FileStat{static_cast<std::uint64_t>(facts.st_size), seconds + std::chrono::nanoseconds(facts.st_mtim.tv_nsec),
                  S_ISDIR(facts.st_mode)};
}

// Does not tell a missing file from one that could not be examined; both give nothing.
std::optional<FileStat> VolumeFiles::try_stat(std::string_view path) {
  std::optional<FileStat> facts;
  attempt([&] { facts = stat(path); });
  return facts;
}

std::pair<VolumeFiles::Descriptor, std::uint64_t> VolumeFiles::open_with_size(std::string_view path) const {
  begin(FileStep::open, path);
  Descriptor file = open_beneath(path, O_RDONLY | O_NONBLOCK);  // a named pipe would never open
  struct stat facts{};
  // Asked of the open file and not of the path, so size and content belong to the same file even
  // if the name changes hands.
  if (::fstat(file.get(), &facts) != 0) fail(errno);
  // A folder can be opened for reading, and so can a pipe, so both are turned away here.
  if (!S_ISREG(facts.st_mode)) fail(S_ISDIR(facts.st_mode) ? EISDIR : EINVAL);
  return {std::move(file), facts.st_size};
}

std::size_t VolumeFiles::read_at(int file, std::string_view path, std::uint64_t offset, std::span<char> buffer) const {
  begin(FileStep::read, path);
  // At most one chunk a call, so that the hook hears of progress during a long read. Fewer bytes
  // may come, and 0 means the end of the file.
  const std::size_t wanted = std::min(buffer.size(), BookSource::chunk_size);
  const ssize_t count = TEMP_FAILURE_RETRY(::pread(file, buffer.data(), wanted, static_cast<off_t>(offset)));
  if (count < 0) fail(errno);
  return count;
}

std::string VolumeFiles::read(std::string_view path, std::uint64_t offset, std::size_t at_most, const core::Stop&) {
  const auto [file, size] = open_with_size(path);
  // Never more than the file has: of 100 bytes, offset 90 and at most 50 give 10, and offset 120
  // gives none.
  std::string bytes(std::min<std::uint64_t>(at_most, size - std::min(size, offset)), '\0');
  for (std::size_t have = 0; have < bytes.size();) {
    const std::size_t count = read_at(file.get(), path, offset + have, std::span(bytes).subspan(have));
    // The file became shorter after its size was taken. Cutting the buffer to what was read also
    // ends the loop.
    if (count == 0) bytes.resize(have);
    have += count;
  }
  return bytes;
}

std::unique_ptr<BookSource> VolumeFiles::open(std::string_view path) {
  auto [opened, size] = open_with_size(path);
  return reader_source(
      size, [files = *this, path = std::string(path), file = std::make_shared<Descriptor>(std::move(opened))](
                std::uint64_t offset, std::span<char> buffer, const core::Stop&) {
        return files.read_at(file->get(), path, offset, buffer);
      });
}

// Replaces a file of that name in one step by the rename. If anything before it throws, the old
// file stays and the writer removes its temporary.
void VolumeFiles::put(std::string_view path, std::string_view bytes, const core::Stop&) {
  check_path(path);
  make_folders(folder_of(path));
  StreamWriter writer(*this, std::string(path));
  writer.write(bytes);
  writer.finish(bytes.size());
  writer.take_name();
  writer.check_placed();
}

void VolumeFiles::remove(std::string_view path, const core::Stop&) {
  check_path(path);
  const auto facts = stat(path);
  if (!facts) return;
  if (!facts->is_folder) return remove_file(path);
  // The contents go first, as the system removes only empty folders. A link among them throws,
  // which leaves the rest in place.
  for (const FolderEntry& entry : list(path)) remove(join_path(path, entry.name));
  remove_empty_folder(path);
}

void VolumeFiles::remove_file(std::string_view path) {
  begin(FileStep::remove, path);
  // A file that is already gone is a success.
  if (try_open(path, O_PATH).is_missing()) return;
  if (::unlinkat(parent_of(path).get(), std::string(name_of(path)).c_str(), 0) != 0) fail(errno);
}

void VolumeFiles::remove_empty_folder(std::string_view folder) {
  begin(FileStep::remove, folder);
  if (::unlinkat(parent_of(folder).get(), std::string(name_of(folder)).c_str(), AT_REMOVEDIR) != 0) fail(errno);
}

void VolumeFiles::rename(std::string_view from, std::string_view to) {
  begin(FileStep::rename, to);
  // The hook hears of the target only; `parent_of` checks both paths. An existing file at the
  // target is replaced.
  const Descriptor source = parent_of(from), target = parent_of(to);
  const std::string old_name(name_of(from)), new_name(name_of(to));
  if (::renameat(source.get(), old_name.c_str(), target.get(), new_name.c_str()) != 0) fail(errno);
}

void VolumeFiles::make_folders(std::string_view folder) {
  if (folder.empty()) return;
  check_path(folder);
  // A file in the folder's place also looks missing here, since O_DIRECTORY gives ENOTDIR;
  // `mkdirat` then fails because the name is taken.
  if (!try_open(folder, O_PATH | O_DIRECTORY).is_missing()) return;
  // Parents come first: "a/b/c" makes "a", then "a/b", then itself, skipping those that exist.
  make_folders(folder_of(folder));
  begin(FileStep::make_folder, folder);
  if (::mkdirat(parent_of(folder).get(), std::string(name_of(folder)).c_str(), 0777) != 0) fail(errno);
}

void VolumeFiles::sync_folder(std::string_view folder) {
  begin(FileStep::sync_folder, folder);
  // Opened for reading, as a descriptor made with O_PATH cannot be synced.
  const Descriptor file = open_beneath(folder, O_RDONLY | O_DIRECTORY);
  // Some file systems cannot.
  if (TEMP_FAILURE_RETRY(::fsync(file.get())) != 0 && errno != EINVAL && errno != ENOTSUP && errno != ENOSYS)
    fail(errno);
}

std::optional<VolumeSpace> VolumeFiles::space() {
  struct statvfs facts{};
  const bool is_known = attempt([&] {
    begin(FileStep::space, "");
    if (::fstatvfs(open_beneath("", O_PATH).get(), &facts) != 0) fail(errno);
  });
  if (!is_known) return {};
  // Blocks kept back for the system are left out of the total. With 1000 blocks, 300 free and 250
  // of these available, 700 are used, the total is 950 and the free space 250. The minimum avoids
  // a wrap when a file system reports more free blocks than it has.
  const std::uint64_t used = facts.f_blocks - std::min(facts.f_blocks, facts.f_bfree);
  return VolumeSpace{product(facts.f_bavail, facts.f_frsize), product(used + facts.f_bavail, facts.f_frsize),
                     std::max(facts.f_bsize, facts.f_frsize)};
}

VolumeFiles::Output::Output(VolumeFiles& files, std::string path) : files_(files), path_(std::move(path)) {
  files_.begin(FileStep::create, path_);
  // O_EXCL makes the creation fail if the name exists, so no existing file is ever overwritten by
  // this.
  file_ = files_.open_beneath(path_, O_WRONLY | O_CREAT | O_EXCL).release();
}

VolumeFiles::Output::~Output() {
  if (file_ >= 0) ::close(file_);
}

void VolumeFiles::Output::write(std::string_view bytes) {
  // One call may take only part of the bytes, so the loop goes on with the rest.
  while (!bytes.empty()) {
    files_.begin(FileStep::write, path_);
    const ssize_t count =
        TEMP_FAILURE_RETRY(::write(file_, bytes.data(), std::min(bytes.size(), BookSource::chunk_size)));
    if (count < 0) files_.fail(errno);
    if (count == 0) throw DeviceError::io("failed to write whole buffer");
    bytes.remove_prefix(count);
    written_ += count;
    // Regular syncs keep unwritten data from piling up in memory, which would leave one very long
    // sync for the end, without any progress to report.
    if (written_ - synced_ >= sync_interval) sync();
  }
}

void VolumeFiles::Output::sync() {
  files_.begin(FileStep::sync, path_);
  if (TEMP_FAILURE_RETRY(::fsync(file_)) != 0) files_.fail(errno);
  synced_ = written_;
}

void VolumeFiles::Output::finish() {
  sync();
  // The member is cleared before the result is known, so the destructor cannot close the number
  // again. On Linux the descriptor is gone even after EINTR, so that is no failure.
  if (::close(std::exchange(file_, -1)) != 0 && errno != EINTR) files_.fail(errno);
}

StreamWriter::StreamWriter(VolumeFiles& files, std::string path)
    : files_(files), path_(std::move(path)), temporary_(temp_path_for(path_)) {
  // Must precede the creation of the temporary file, which lies in the same folder.
  check_path(path_);
  output_.emplace(files_, temporary_);
}

StreamWriter::~StreamWriter() {
  if (has_name_) return;
  // The file is closed before its removal. `attempt` is needed because a destructor must not
  // throw.
  output_.reset();
  attempt([&] { files_.remove_file(temporary_); });
}

void StreamWriter::finish(std::uint64_t expected_size) {
  // Syncs first, so write errors that the system reports late show up before the file can get its
  // name. When the sizes differ, the throw leaves the file unnamed, and the destructor removes it.
  output_->finish();
  if (output_->written() != expected_size)
    throw DeviceError::io("short write: " + std::to_string(output_->written()) + " of " +
                          std::to_string(expected_size) + " bytes");
}

void StreamWriter::take_name() {
  if (has_name_) return;
  files_.rename(temporary_, path_);
  // Set only after the rename has succeeded; until then the destructor still removes the
  // temporary.
  has_name_ = true;
}

void StreamWriter::check_placed() {
  // The rename is recorded in the folder, so the folder must be synced for the name to last. Call
  // this after `finish` and `take_name`. A file that has vanished counts as 0 bytes and fails the
  // comparison unless nothing was written.
  files_.sync_folder(folder_of(path_));
  const std::uint64_t size = files_.stat(path_).value_or(FileStat()).size;
  if (size != output_->written())
    throw DeviceError::io("size after rename " + std::to_string(size) + " != " + std::to_string(output_->written()));
}

bool probe_writable(VolumeFiles& files) {
  const std::string name = std::string(probe_prefix) + random_tag();
  try {
    // Really creating a file tells more than the mount flags do. The probe is closed at the end of
    // this block, before it is removed.
    const VolumeFiles::Output probe(files, name);
  } catch (const DeviceError& error) {
    return error.kind == DeviceError::Kind::no_space;  // books can still be removed from a full one
  }
  // If this fails, the answer is still yes, and `cleanup_temps` finds the probe by its prefix in
  // the root.
  attempt([&] { files.remove_file(name); });
  return true;
}

void cleanup_temps(VolumeFiles& files, const core::Stop& stop) { sweep(files, "", 0, stop); }

}  // namespace devices
