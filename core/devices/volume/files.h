#pragma once
#include <chrono>
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/devices/error.h"
#include "core/devices/source.h"

// Paths on a reader lead from the root of their storage, with "/" between names; the root itself is "". All here throws
// DeviceError.
namespace devices {

constexpr std::size_t name_limit = 255;  // bytes

bool is_safe_path(std::string_view path);  // it cannot leave its storage
std::string join_path(std::string_view folder, std::string_view name);
std::vector<std::string_view> split_path(std::string_view path);  // without empty names
std::string_view folder_of(std::string_view path);
std::string_view name_of(std::string_view path);
std::string_view stem_of(std::string_view name);  // up to its last dot
bool is_temp_name(std::string_view name);         // ".Dune.kvzpart-0a1b2c3d"

struct FolderEntry {
  std::string name;
  bool is_folder = false;
};

struct FileStat {
  std::uint64_t size = 0;
  std::optional<std::chrono::nanoseconds> modified;  // since 1970
  bool is_folder = false;
  bool operator==(const FileStat&) const = default;
};

// The files of one storage, as far as a disk and MTP are alike.
class ReaderFiles {
 public:
  static constexpr std::uint64_t small_limit = 64 << 20;

  virtual ~ReaderFiles() = default;
  virtual std::vector<FolderEntry> list(std::string_view folder,
                                        const core::Stop&) = 0;                        // by name; empty when not there
  virtual std::optional<FileStat> stat(std::string_view path, const core::Stop&) = 0;  // nothing when not there
  virtual std::string read(std::string_view path, std::uint64_t offset, std::size_t at_most, const core::Stop&) = 0;
  // Makes missing folders. Whatever happens, the old file or the whole new one is there.
  virtual void put(std::string_view path, std::string_view bytes, const core::Stop&) = 0;
  virtual void remove(std::string_view path,
                      const core::Stop&) = 0;  // a file, or a folder with all in it, if it is there

  // Nothing for what is missing, unreadable, a folder or larger than `small_limit`.
  std::optional<std::string> read_small(std::string_view path, const core::Stop& stop = {});
};

enum class FileStep { list, stat, space, open, read, create, write, sync, rename, remove, make_folder, sync_folder };

// Called before each step on a volume. It answers 0, or the errno with which the step fails instead. Tests and
// simulated readers count the calls to fail the n-th, or wait in it to stall.
using StepHook = std::function<int(FileStep, std::string_view path)>;

struct VolumeSpace {
  std::uint64_t available = 0, total = 0, block_size = 0;
};

// A mounted volume. No link on it is followed, and no path leads off it. Nothing stays open between two calls, so that
// it can be unmounted; after that every step is "disconnected", also where the folder stays.
class VolumeFiles final : public ReaderFiles {
 public:
  static constexpr std::uint64_t fat_limit = 0xFFFF'FFFF;

  // A new file under its own name. The VolumeFiles must outlive it.
  class Output {
   public:
    Output(VolumeFiles& files, std::string path);  // fails when the name is taken
    Output(const Output&) = delete;
    ~Output();  // closes; the file stays

    void write(std::string_view bytes);  // syncs every 8 MiB, so that no sync has to carry a whole book
    void finish();                       // syncs and closes
    std::uint64_t written() const { return written_; }

   private:
    void sync();

    VolumeFiles& files_;
    const std::string path_;
    int file_;
    std::uint64_t written_ = 0, synced_ = 0;
  };

  explicit VolumeFiles(std::filesystem::path root, std::optional<std::uint64_t> max_file_size = {}, StepHook hook = {});

  // These never wait for anything that a Stop could end.
  std::vector<FolderEntry> list(std::string_view folder, const core::Stop& = {}) override;
  std::optional<FileStat> stat(std::string_view path, const core::Stop& = {}) override;
  std::string read(std::string_view path, std::uint64_t offset, std::size_t at_most, const core::Stop& = {}) override;
  void put(std::string_view path, std::string_view bytes, const core::Stop& = {}) override;
  void remove(std::string_view path, const core::Stop& = {}) override;

  std::optional<FileStat> try_stat(std::string_view path);  // nothing after any failure
  std::unique_ptr<BookSource> open(std::string_view path);  // it may outlive this object
  void rename(std::string_view from, std::string_view to);  // replaces a file
  void remove_file(std::string_view path);                  // if it is there
  void remove_empty_folder(std::string_view folder);
  void make_folders(std::string_view folder);
  void sync_folder(std::string_view folder);
  std::optional<VolumeSpace> space();  // nothing when the volume does not tell

  std::optional<std::uint64_t> max_file_size() const { return max_file_size_; }

 private:
  class Descriptor;
  void begin(FileStep step, std::string_view path) const;
  [[noreturn]] void fail(int code) const;
  Descriptor try_open(std::string_view path, int flags) const;
  std::pair<Descriptor, std::uint64_t> open_with_size(std::string_view path) const;
  Descriptor open_beneath(std::string_view path, int flags) const;
  Descriptor parent_of(std::string_view path) const;
  std::size_t read_at(int file, std::string_view path, std::uint64_t offset, std::span<char> buffer) const;

  std::filesystem::path root_;
  std::optional<std::uint64_t> max_file_size_;
  StepHook hook_;
  std::uint64_t file_system_ = 0;  // its device number
};

// A file that appears whole under its name or not at all: it is written under a temporary one beside it.
class StreamWriter {
 public:
  StreamWriter(VolumeFiles& files, std::string path);  // its folder must be there
  StreamWriter(const StreamWriter&) = delete;
  ~StreamWriter();  // without its name nothing is left

  void write(std::string_view bytes) { output_->write(bytes); }
  void finish(std::uint64_t expected_size);  // behind it only the name is missing
  void take_name();                          // once
  void check_placed();                       // that it is there to stay

 private:
  VolumeFiles& files_;
  const std::string path_, temporary_;
  std::optional<VolumeFiles::Output> output_;
  bool has_name_ = false;
};

bool probe_writable(VolumeFiles& files);
void cleanup_temps(VolumeFiles& files, const core::Stop& stop);  // those that interrupted writes have left anywhere

}  // namespace devices
