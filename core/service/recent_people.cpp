/*
 * Keeps a short list of people as JSON in one file. The public methods lock the path for as long
 * as they work, and `add` and `remove` share `change`, which reads the list, edits it and writes
 * it whole. A damaged file reads as an empty list and is set aside at the next change.
 */
#include "core/service/recent_people.h"

#include <string>
#include <utility>

#include "core/base/files.h"
#include "core/json/codec.h"

namespace service {
namespace {

using People = RecentPeople::People;

constexpr std::size_t most = 10;
constexpr std::uint64_t largest_list = 1 << 20;

// Nothing when the file is damaged.
std::optional<People> read_people(const std::filesystem::path& file) {
  People people;
  json::Error error;
  try {
    const auto text = core::read_file_if_there(file, largest_list);
    // No file is an empty list, not damage.
    if (!text || json::decode(*text, people, error)) return people;
  } catch (const core::FileError&) {}
  return {};
}

People change(const std::filesystem::path& file, std::string_view without, std::optional<model::ProfileSummary> first) {
  std::optional<People> people = read_people(file);
  if (!people) {
    core::set_aside(file);
    people.emplace();
  }
  // `add` passes the person's own handle, so someone opened again moves to the front instead of
  // standing there twice.
  std::erase_if(*people, [&](const auto& person) { return person.handle == without; });
  if (first) people->insert(people->begin(), *std::move(first));
  if (people->size() > most) people->resize(most);
  core::write_file(file, json::encode(*people));
  return *std::move(people);
}

}  // namespace

People RecentPeople::list() {
  const auto file = file_.lock();
  return read_people(*file).value_or(People());
}

People RecentPeople::add(model::ProfileSummary person) {
  const auto file = file_.lock();
  // A copy, since `person` is moved away in the same call.
  const std::string handle = person.handle;
  return change(*file, handle, std::move(person));
}

People RecentPeople::remove(std::string_view handle) {
  const auto file = file_.lock();
  return change(*file, handle, {});
}

void RecentPeople::clear() {
  const auto file = file_.lock();
  std::error_code error;
  std::filesystem::remove(*file, error);
  if (error) throw core::FileError(error.value(), *file);
}

}  // namespace service
