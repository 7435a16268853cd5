#pragma once
#include <functional>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "core/features/devices/job.h"
#include "core/model/progress.h"

// The books on a reader, and which books of the library they are.
namespace features {

using DeviceReport = std::function<void(model::Progress)>;  // may be empty

// For a driver. `before` is added to what it has done, and a `total` above 0 stands in place of its own.
devices::Report reporting(DeviceReport report, model::Progress::Phase phase, std::uint64_t before = 0,
                          std::uint64_t total = 0);

// The old listing stays until the new one is there.
void list_books(DeviceService& service, const std::string& id, const DeviceReport& report, const core::Stop& stop);
void list_books(DeviceService& service, DeviceJob& job, const DeviceReport& report);

std::optional<model::DeviceBook> listed_book(OpenDevice& reader, const std::string& key);
devices::DeviceError not_listed();  // for a key that the last listing lacks

// A reader's last listing, or the given one, beside the library, as both were at one moment.
struct MatchedListing {
  MatchedListing(DeviceService& service, OpenDevice& reader, const service::Account& account, const core::Stop& stop,
                 std::shared_ptr<const OpenDevice::Books> books = {});

  // By its link, by what the reader itself notes of files that Quarrendel has put there, else by what it says about
  // itself.
  Match match(const model::DeviceBook& book) const;
  bool has_file_of(const core::Id& book) const;                 // for sure: then what is only like it is another book
  bool is_own(const model::DeviceBook& book) const;             // Quarrendel may write over it
  bool is_deleted(const model::DeviceBook& book) const;         // from this library; another's reader may have it still
  core::Id former_book(const model::DeviceBook& book) const;    // deleted; the library has another edition since
  const DeviceLink* link(const model::DeviceBook& book) const;  // null also when it was made for another file

  const std::shared_ptr<const OpenDevice::Books> books;  // empty before the first listing
  const DeviceLinks links;
  const std::shared_ptr<const MatchIndex> library, deleted;

 private:
  Match match_alone(const model::DeviceBook& book) const;  // whatever else is on the reader

  mutable std::optional<std::set<core::Id>> there_;  // for `has_file_of`
};

std::vector<model::DeviceBookDetail> books_on_device(DeviceService& service, const std::string& id,
                                                     const core::Stop& stop);

}  // namespace features
