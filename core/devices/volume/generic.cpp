/*
 * Drives a reader about which nothing is known beyond its profile. open_generic hands
 * GenericReader to open_volumes; its constructor turns the profile into EngineParams, from which
 * capabilities and send_book later work. send_book accepts exactly the formats that capabilities
 * offers. Listing and deleting are left to the Engine base, as is place, which takes over once the
 * path is built.
 */
#include "core/devices/volume/generic.h"

#include <algorithm>

namespace devices {
namespace {

using model::BookFormat;

EngineParams params_of(const DeviceProfile& profile) {
  EngineParams params{.naming = {.path_budget = profile.path_budget},
                      .sidecars = profile.sidecars,
                      .hidden_calibre_files = profile.id == "hanlin"};
  for (const std::string& ending : profile.formats) params.formats.push_back(model::format_of_extension(ending));
  // Stands after the loop, so that a profile without formats still lists and sends these three.
  if (params.formats.empty()) params.formats = {BookFormat::epub, BookFormat::mobi, BookFormat::pdf};
  return params;
}

// The others are listed, but never sent.
bool can_be_sent(const BookFormat& format) {
  using enum BookFormat::Kind;
  constexpr BookFormat::Kind kinds[] = {epub, kepub, mobi, azw3, kfx, pdf, cbz, txt};
  return std::ranges::count(kinds, format.kind);
}

class GenericReader final : public Engine {
 public:
  GenericReader(const VolumeOpening& opening, Stall& stall, const core::Stop& stop)
      : Engine(opening, params_of(opening.profile), stall, stop) {}

  model::Capabilities capabilities() const override {
    const bool is_writable = !all_read_only();
    model::Capabilities can{.mode = {is_writable ? model::DeviceMode::full : model::DeviceMode::read_only},
                            .list_books = true,
                            .send_books = is_writable,
                            .delete_books = is_writable};
    std::ranges::copy_if(params_.formats, std::back_inserter(can.formats), can_be_sent);
    return can;
  }

  model::SentBook send_book(SendRequest request, const Report& report, const core::Stop& stop) override {
    // Asks capabilities rather than params_.formats, so that a format which is only listed is
    // turned away before a storage is chosen.
    if (!std::ranges::count(capabilities().formats, request.format)) throw DeviceError::format_rejected(request.format);
    Storage& storage = writable(request.storage);
    // A copy, since use_subdirs depends on the storage of this request while params_ serves the
    // whole device.
    NamingOptions naming = params_.naming;
    naming.use_subdirs = storage.layout.subdirs == Subdirs::yes;
    const std::string path =
        build_path(request.metadata, file_extension(request.format), upload_folder(storage), naming);
    return place(request, path, report, stop);
  }
};

}  // namespace

std::unique_ptr<Device> open_generic(const VolumeOpening& opening, const core::Stop& stop) {
  return open_volumes<GenericReader>(opening, stop);
}

}  // namespace devices
