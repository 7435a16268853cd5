#pragma once
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <span>
#include <string>

#include "core/base/clock.h"
#include "core/base/sqlite.h"
#include "core/devices/stall.h"
#include "core/devices/volume/files.h"
#include "core/kobo/edits.h"
#include "core/kobo/schema.h"

namespace kobo {

devices::DeviceError db_error(const core::DatabaseError& error);

// The reader's database is never opened where it lies: a pulled cable would leave it half written. All reading and
// editing is done in a copy on this computer, which goes with this object. Throws DeviceError.
class WorkingCopy {
 public:
  struct Folders {
    std::filesystem::path scratch;
    std::filesystem::path backups;  // of this reader; the database as it was found is kept there
  };

  // A damaged database gets its backup too, and then ends in `device_db_corrupt`.
  WorkingCopy(devices::VolumeFiles& files, const Folders& folders, const core::Clock& clock, devices::Stall& stall,
              const core::Stop& stop);

  core::Database& database(const core::Stop& stop = {}) {  // what runs in it from now on ends with `stop`
    database_->stop_with(stop);
    return *database_;
  }
  const Schema& schema() const { return schema_; }
  std::uint32_t version() const { return version_; }
  bool is_unclean() const { return is_unclean_; }  // a recovery file with changes lay beside it

  // Applies all edits or none, checks the result and puts it in the place of the reader's database, unless that has
  // changed since it was copied. Whatever happens, the old database or the whole new one is there. Only a commit that
  // has succeeded may be followed by another. `then` runs in the very moment in which the new one is there.
  void commit(std::span<const Edit> edits, bool is_tolino, const std::string& now, const core::Stop& stop,
              const std::function<void()>& then = {});

 private:
  struct LocalFiles {
    std::filesystem::path path;
    ~LocalFiles();
  };
  void copy_from_reader(const core::Stop& stop);
  void check_unchanged();
  void write_back(const core::Stop& stop, const std::function<void()>& then);

  devices::VolumeFiles& files_;
  LocalFiles local_;
  devices::FileStat copied_;
  std::map<std::string, devices::FileStat> empty_recovery_;  // by their endings
  std::unique_ptr<core::Database> database_;
  Schema schema_;
  std::uint32_t version_ = 0;
  bool is_unclean_ = false;
};

}  // namespace kobo
