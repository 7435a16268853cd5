/*
 * Fixture for tests that move books between a library and one plugged reader, built on ReaderDesk.
 * Connecting stores the reader's kind and id, and the later calls use them, so it comes first.
 * Files reach the reader by being written straight into the hub's folder for that kind and then
 * listed, while books enter the library through a real import and a sync. Sending, syncing and the
 * questions about presence call the device features with the stored id.
 */
#pragma once
#include <algorithm>
#include <stdexcept>
#include <string>
#include <vector>

#include "core/base/files.h"
#include "core/features/devices/presence.h"
#include "core/features/devices/pull.h"
#include "core/features/devices/send.h"
#include "core/interface/library.h"
#include "local/sample/books.h"
#include "tests/core/features/devices/reader_desk.h"
#include "tests/core/formats/kfx_maker.h"

namespace support {

inline std::string epub(const std::string& title) { return local::sample::epub(title, "Ada Ek", {{"One", {"Text."}}}); }

// Books that go between the library and one reader.
struct Books : ReaderDesk {
  void connect(const std::string& as) {
    id = plug(kind = as);
    list();
  }
  void reconnect() {
    // Waits for the old device to disappear, so the reader must already have been unplugged or
    // ejected when this is called.
    loop.until([&] { return !devices.device(id); });
    connect(kind);
  }
  void list() { features::list_books(devices, id, {}, {}); }
  void put(const std::string& path, std::string_view bytes) {
    core::write_file(hub.folder / kind / "main" / path, bytes);
    list();
  }
  void put_store_book() {  // "Emma", whose names lie beside it
    const std::filesystem::path assets = hub.folder / kind / "main/documents/Emma_B00ABCDEFG.sdr/assets";
    std::filesystem::create_directories(assets);
    core::write_file(assets / "metadata.kfx",
                     kfx_file({::list(fact("title", "Emma") + fact("author", "Austen, Jane"))}));
    // Comes after the metadata is written, because put lists the reader at once and the names have
    // to be there by then.
    put("documents/Emma_B00ABCDEFG.kfx", "protected");
  }
  core::Id import(const std::string& name, std::string_view bytes) {
    core::write_file(folder / name, bytes);
    const core::Id book = get(clients.core->importFile(folder / name, [](model::Progress) {})).book_id;
    get(clients.core->sync([](model::Progress) {}));
    return book;
  }
  void sign_in(const char* token) {
    core.session.sign_out({});
    // There are two accounts: "token" belongs to the first, and whatever other token is given
    // belongs to the second.
    service.accept_token(token, token == std::string("token") ? "reader@example.org" : "other@example.org");
    core.session.adopt({token, {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
  }
  void retitle(const core::Id& book, const std::string& title) {
    cache().record({core::sync::set_field("book", book.text(), "title", title)});
  }

  auto send(const std::vector<core::Id>& books, const features::DeviceReport& report = {},
            const core::Stop& stop = {}) {
    return features::send_books(devices, id, books, {}, report, stop);
  }
  auto sync(const features::DeviceReport& report = {}) { return features::sync_with_library(devices, id, report, {}); }
  auto details() { return features::books_on_device(devices, id, {}); }
  model::DeviceBookDetail detail(const std::string& title) {
    for (const auto& one : details())
      if (one.title == title) return one;
    throw std::runtime_error("not on the reader: " + title);
  }
  model::DevicePresenceState presence(const core::Id& book) {
    return features::presence(devices, {book}, {}).at(0).state;
  }
  auto links() { return devices.store.links(devices.reader(id)->info.stable_id); }
  bool has_scratch() {
    // Loose files do not count; one folder directly inside is enough.
    return std::ranges::any_of(std::filesystem::directory_iterator(devices.scratch_folder),
                               [](const auto& entry) { return entry.is_directory(); });
  }

  std::string kind, id;
};

}  // namespace support
