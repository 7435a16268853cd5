#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/devices/device.h"
#include "core/formats/bytes.h"
#include "core/kindle/records.h"

// A Kindle shows a cover from a small picture in a folder of its own, and drops those of books that it did not buy. So
// we keep a copy of each, and put it back.
namespace kindle {

constexpr std::string_view shown_thumbnails = "system/thumbnails", kept_thumbnails = ".morvenhale/kindle-thumbnails";
constexpr std::string_view calibre_thumbnails = "amazon-cover-bug";  // where calibre keeps its copies

std::optional<std::string> thumbnail_of(formats::ByteView book);  // its name; of a MOBI or AZW3 the head is enough
bool is_thumbnail_name(std::string_view name);
std::string make_thumbnail(formats::ByteView cover);

bool shows_thumbnails(devices::ReaderFiles& storage, const core::Stop& stop = {});
// With its copy. Nothing for a book that has no keys to name it by.
std::optional<ThumbRecord> write_thumbnail(devices::ReaderFiles& storage, formats::ByteView book,
                                           formats::ByteView cover);
void remove_thumbnail(devices::ReaderFiles& storage, std::string_view name);  // with its copy; never fails

// Both give how many they have put back. On a disk: every copy whose thumbnail is missing or of another size, passing
// over what fails, until `is_late` says so. Over MTP: those of the ThumbIndex that have lost their digest.
std::uint64_t restore_covers(devices::ReaderFiles& storage, const core::Stop& stop,
                             const std::function<bool()>& is_late = {});
std::uint64_t restore_recorded_covers(devices::ReaderFiles& storage, const devices::Report& report,
                                      const core::Stop& stop);
std::vector<model::MaintenanceReport> report_of_restored(std::uint64_t count);

}  // namespace kindle
