/*
 * Reads and writes the club queue, drafts and marks as JSON. All reading goes through `read`,
 * which decodes a file in one go and turns to the `salvage` overload for its shape, list or map,
 * when that fails. Nothing here locks: callers hold the guard around ClubFiles from reading to
 * writing.
 */
#include "core/service/club_store.h"

#include "core/base/files.h"
#include "core/base/log.h"
#include "core/json/codec.h"
#include "core/json/reader.h"
#include "core/json/value.h"
#include "core/service/account.h"

namespace service {
namespace {

constexpr char queue_name[] = "club-queue.json", drafts_name[] = "club-drafts.json", marks_name[] = "club-marks.json";
// 256 MiB, or 268,435,456 bytes.
constexpr std::uint64_t largest_file = 256 << 20;

// These go on behind a record that lacks something, and end where the text stops being JSON.
void salvage(json::Reader damaged, model::ClubQueue& sound) {
  if (!damaged.open('[', "a list")) return;
  json::Error error;
  // If the second of three posts lacks a field, it is still read as JSON but not converted, so the
  // first and third are kept.
  for (json::Value each; damaged.more('[') && json::read(damaged, each); each = {})
    if (model::QueuedPost post; json::from_value(each, post, error)) sound.push_back(post);
}

template <class T>
void salvage(json::Reader damaged, std::map<core::Id, T>& sound) {
  if (!damaged.open('{', "a map")) return;
  json::Error error;
  for (std::string_view name; damaged.more('{') && damaged.key(name);) {
    const core::Id id = core::Id::parse(name);
    json::Value each;
    // The value is read even when its key is no id, to get past it to the next key.
    if (!json::read(damaged, each)) return;
    // Of two records with the same id, the later one stays.
    if (T record{}; id && json::from_value(each, record, error)) sound[id] = record;
  }
}

template <class Records>
Records read(const std::filesystem::path& file, std::vector<std::string>* damaged = nullptr) {
  Records records;
  json::Error error;
  const auto text = core::read_file_if_there(file, largest_file);
  if (!text || json::decode(*text, records, error)) return records;

  core::log(core::Level::warn, "qvl_core::clubs", "set a damaged file aside", {{"file", file.filename().string()}});
  salvage(json::Reader(*text), records);
  core::NewFile sound(file);  // written first: a full disk must leave the file where it is
  sound.write(json::encode(records));
  const std::filesystem::path kept = core::set_aside(file);
  if (damaged) damaged->push_back(kept.filename().string());
  // Reached only once the damaged file has been set aside, so the sound records never replace the
  // sole copy of the rest.
  sound.commit();
  return records;
}

}  // namespace

model::ClubQueue ClubFiles::queue() { return read<model::ClubQueue>(folder_ / queue_name, &damaged); }
model::ClubDrafts ClubFiles::drafts() { return read<model::ClubDrafts>(folder_ / drafts_name, &damaged); }
// Passes no list, so damaged marks are logged and set aside but not noted in `damaged`.
model::ClubMarks ClubFiles::marks() const { return read<model::ClubMarks>(folder_ / marks_name); }

void ClubFiles::write(const model::ClubQueue& queue) { core::write_file(folder_ / queue_name, json::encode(queue)); }
void ClubFiles::write(const model::ClubDrafts& drafts) {
  core::write_file(folder_ / drafts_name, json::encode(drafts));
}
void ClubFiles::write(const model::ClubMarks& marks) { core::write_file(folder_ / marks_name, json::encode(marks)); }

std::shared_ptr<ClubStore> make_club_store(const std::filesystem::path& folder) {
  return std::make_shared<ClubStore>(folder);
}

}  // namespace service
