#pragma once
#include <cstdint>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/base/clock.h"
#include "core/base/guarded.h"
#include "core/base/sqlite.h"
#include "core/devices/device.h"
#include "core/features/library/match.h"

namespace features {

// Which library book a book on a reader is a copy of, in whatever account.
struct DeviceLink {
  core::Id book_id;
  std::optional<model::BookMetadata> sent;  // as it was written to the reader, or came from it; none after a guess
  // As it was listed first after that. Another file that later has its name is another book.
  std::optional<std::uint64_t> size;
  std::string title;
  Match::Sign sign = Match::file;  // why it is that book
  bool is_as_listed = false;       // `sent` is what the reader tells of it, which may be less than it has

  // A Kobo looks into what it was sent only when it is unplugged, and may then call it otherwise.
  bool is_of(const model::DeviceBook& book) const {
    return !size || (*size == book.size && (title == book.metadata.title || book.library_book_id == book_id.text()));
  }
};
using DeviceLinks = std::map<std::string, DeviceLink>;  // by the book's key on the reader

// What this computer remembers of e-readers, whoever is signed in. `device` is a reader's stable id. For any thread;
// throws DeviceError, "device state: ...".
class DeviceStore final : public devices::PendingDeviceOps, public devices::ListingCache {
 public:
  DeviceStore(const std::filesystem::path& path, const core::Clock& clock);  // a damaged file is set aside

  std::optional<std::string> get_meta(std::string_view key);
  void set_meta(std::string_view key, std::string_view value);

  core::Digest id_key();  // this installation's secret behind stable ids; made at the first call
  std::vector<std::string> deny_list();
  void set_deny_list(const std::vector<std::string>& keys);

  // These five only log a failure: the book is on the reader, or gone from it, all the same.
  DeviceLinks links(const std::string& device);
  // After each listing. `notes_ours`: the reader itself tells which of its files Quarrendel has put there.
  void complete_links(const std::string& device, const std::vector<model::DeviceBook>& listed, bool notes_ours);
  void save_links(const std::string& device, const DeviceLinks& links);
  void save_link(const std::string& device, const std::string& device_key, const DeviceLink& link) {
    save_links(device, {{device_key, link}});
  }
  void remove_link(const std::string& device, const std::string& device_key);

  core::Id enqueue(const std::string& device, const std::string& device_key, const model::PendingOp& op) override;
  std::vector<devices::PendingEntry> take_for(const std::string& device) override;
  void ack(const std::string& device, std::span<const core::Id> op_ids) override;

  std::optional<std::string> get(const std::string& device, const std::string& path) override;
  void put(const std::string& device, const std::string& path, const std::string& meta) override;
  void remove(const std::string& device, const std::string& path) override;

 private:
  template <class Use>
  auto with_database(const Use& use);

  const core::Clock& clock_;
  core::Guarded<std::unique_ptr<core::Database>> database_;
};

}  // namespace features
