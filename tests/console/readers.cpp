// Shows what is plugged in, and works on simulated e-readers.
#include <iostream>

#include "core/base/files.h"
#include "core/base/words.h"
#include "core/base/workers.h"
#include "core/features/devices/open_mounted.h"
#include "core/features/devices/open_mtp.h"
#include "core/formats/book_file.h"
#include "core/formats/error.h"
#include "local/readers/readers.h"
#include "tests/console/commands.h"

namespace console {

// Refers to the device that with_reader holds, so a Reader must not be kept after act returns.
struct Reader {
  devices::Device& device;

  // Asks the device anew at each call, so book looks a key up in a new listing, also after a send
  // or a removal.
  std::vector<model::DeviceBook> books() { return device.list_books({}, {}, {}); }
  model::DeviceBook book(const std::string& key) {
    for (const model::DeviceBook& book : books())
      if (book.device_key == key) return book;
    throw std::runtime_error("the reader has no book with this key");
  }
};

namespace {

// A detection holds one sure profile, a list of candidates or neither. Candidates p1 and p2 give
// "perhaps p1 or p2"; an empty list gives "no profile", which is kept apart from "no reader".
std::string verdict(const devices::Detection& detection) {
  if (const auto* profile = std::get_if<const devices::DeviceProfile*>(&detection)) return "profile " + (*profile)->id;
  const auto* candidates = std::get_if<devices::Candidates>(&detection);
  if (!candidates) return "no reader";
  std::vector<std::string> ids;
  for (const devices::DeviceProfile* profile : *candidates) ids.push_back(profile->id);
  return ids.empty() ? "no profile" : "perhaps " + core::joined(ids, " or ");
}

// A line for each book: its key, storage, title and authors, and how far it is read.
void books(Reader& reader, const Arguments&) {
  // Indexed by the number behind the status, so the order must follow the enum: 1 prints
  // "reading".
  constexpr std::string_view states[] = {"unread", "reading", "read"};
  for (const model::DeviceBook& book : reader.books()) {
    std::cout << book.device_key << '\t' << model::storage_name(book.storage) << '\t' << book.metadata.title;
    for (const model::Author& author : book.metadata.authors) std::cout << " / " << author.name;
    if (book.reading) {
      std::cout << '\t' << states[std::to_underlying(book.reading->status)];
      if (book.reading->percent) std::cout << ' ' << *book.reading->percent << " %";
    }
    std::cout << '\n';
  }
}

devices::SendRequest request_for(const std::string& file) {
  std::string bytes = core::read_file(file, formats::input_file.most);
  const formats::BookInfo info = formats::read_metadata(bytes);
  devices::SendRequest request{.format = info.format, .metadata = info.metadata, .blake3 = core::blake3(bytes)};
  // A missing cover is no error here, unlike in the cover command: the book is sent with the field
  // left as it was.
  if (auto cover = formats::extract_cover(bytes)) request.cover = std::move(cover->bytes);
  // Must come last, because the metadata, hash and cover are read from the bytes, which are moved
  // away here.
  request.source = devices::bytes_source(std::move(bytes));
  return request;
}

void send(Reader& reader, const Arguments& arguments) {
  const model::SentBook sent = reader.device.send_book(request_for(arguments[0]), {}, {});
  std::cout << (sent.already_present ? "already present\t" : "sent\t") << sent.device_key << '\n';
}

void replace(Reader& reader, const Arguments& arguments) {
  // The lookup of the book and the reading of the file both come before replace_book is called, so
  // an unknown key or an unreadable file stops the command before the replacement begins.
  const model::SentBook sent = reader.device.replace_book(reader.book(arguments[0]), request_for(arguments[1]), {}, {});
  std::cout << "replaced\t" << sent.device_key << '\n';
}

// Goes through Reader::book, so an unknown key throws instead of passing in silence.
void remove(Reader& reader, const Arguments& arguments) { reader.device.delete_book(reader.book(arguments[0]), {}); }

// A line for each: book, chapter, text and note.
void highlights(Reader& reader, const Arguments&) {
  // A mark without a title is shown under its book's key, and one without a chapter under its
  // location, so the columns keep their places. The last tab is written only when there is a note.
  for (const model::DeviceAnnotation& mark : reader.device.annotations({}, {}))
    std::cout << mark.title.value_or(mark.device_key.value_or("")) << '\t' << mark.chapter.value_or(mark.location)
              << '\t' << mark.text.value_or("") << (mark.note ? '\t' + *mark.note : "") << '\n';
}

// A line for each book that was opened: its title, the last position and its time, and the reader's own estimate.
void progress(Reader& reader, const Arguments&) {
  for (const model::DeviceBook& book : reader.books()) {
    const auto read = reader.device.reading_progress(book, {});
    // Books without progress, or not opened yet, get no line. Of the others, each value is printed
    // only if the reader has it.
    if (!read || !read->opened) continue;
    std::cout << book.metadata.title;
    if (read->last) std::cout << "\tat " << read->last->text;
    if (read->length) std::cout << " of " << *read->length;
    if (read->last && read->last->time) std::cout << '\t' << *read->last->time;
    // The fraction is scaled here, so 0.25 becomes 25 %, whereas the percent in books is printed
    // as it comes.
    if (read->fraction) std::cout << '\t' << *read->fraction * 100 << " %";
    std::cout << '\n';
  }
}

void maintain(Reader& reader, const Arguments&) {
  for (const model::MaintenanceReport& report : reader.device.maintain({}, {})) std::cout << report.message << '\n';
}

void mark_read(Reader& reader, const Arguments& arguments) {
  reader.device.set_reading_state(reader.book(arguments[0]), {model::ReadStatus::finished}, {});
}

// As the functions index their arguments unchecked, the count has to match what they read: replace
// takes the key and the file, hence 2.
constexpr Command<Reader&> commands[] = {
    {"books", "", 0, books},       {"send", "FILE", 1, send},         {"replace", "KEY FILE", 2, replace},
    {"remove", "KEY", 1, remove},  {"highlights", "", 0, highlights}, {"progress", "", 0, progress},
    {"maintain", "", 0, maintain}, {"mark-read", "KEY", 1, mark_read}};

}  // namespace

void list_usb(const Arguments&) {
  const auto backend = usb::linux_backend();
  const auto plugged = backend->devices();
  const auto all_volumes = backend->volumes();
  if (plugged.empty()) std::cout << "There are no USB devices.\n";
  for (const usb::UsbDeviceInfo& device : plugged) {
    // Copied anew for each device, because the volumes of other devices are erased from the copy
    // and the next device needs the full list.
    auto volumes = all_volumes;
    std::erase_if(volumes, [&](const usb::VolumeInfo& volume) { return volume.usb_key != device.key; });
    std::cout << device.key << ' ' << usb::ids_text(device);
    for (const auto& text : {device.manufacturer, device.product, device.serial})
      if (text) std::cout << ' ' << *text;
    // The verdict rests on the device and its own volumes, so a disk plugged in beside it has no
    // part in it.
    std::cout << ": " << verdict(devices::ProfileTable::builtin().detect(device, volumes)) << '\n';
    for (const usb::VolumeInfo& volume : volumes)
      std::cout << "  " << volume.node << " \"" << volume.name << "\" " << volume.vendor.value_or("") << ' '
                << volume.model.value_or("") << ", unit " << volume.unit.value_or(0)
                << (volume.writable ? ", " : ", read-only, ") << volume.mount_path.value_or("not mounted").string()
                << '\n';
  }
}

std::span<const Command<Reader&>> reader_commands() { return commands; }

// What the program would keep in its data folder lies in the reader's folder too, beside its volumes.
void with_reader(const std::string& kind, const std::string& folder, const std::function<void(Reader&)>& act) {
  // Declared before the device, as are the clock and the workers: locals are destroyed in reverse
  // order, so the device goes before what it was opened with.
  local::Readers readers;
  const std::string key = readers.plug(local::reader_kind(kind), folder);
  const std::filesystem::path data = std::filesystem::absolute(folder) / "data";
  // Made before the opening, since the context names this folder to the device.
  core::make_private_folder(data / "scratch");
  const core::SystemClock clock;
  core::Workers workers;
  const devices::OpenContext context{workers, clock, {}, data / "scratch", data / "devices"};
  // A reader with a responder is opened over MTP, one without through its mounted volumes; from
  // here on both are used through the same Device interface.
  const auto device = readers.responder(key) ? features::open_mtp(readers, readers.mtp_opening(key, context), {})
                                             : features::open_mounted(readers.opening(key, context), {});
  Reader reader{*device};
  act(reader);
  // The volumes are ejected by a callback handed to the device, which leaves the moment for it to
  // the device's own eject.
  device->eject([&] { readers.eject(readers.volumes_of(key), {}); }, {});
}

}  // namespace console
