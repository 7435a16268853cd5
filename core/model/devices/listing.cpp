/*
 * Derives what is shown and decided about a reader's books from raw facts: progress and presence
 * labels, titles, store origin, reasons against editing or sending, and the format to send. The
 * functions hold no state and work on their arguments alone. edit_access() and listed_protection()
 * share the same store checks, so they agree on which books come from a store.
 */
#include "core/model/devices/listing.h"

#include <algorithm>
#include <utility>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/model/library/texts.h"

namespace model {
namespace {

// Without a slash rfind() gives npos, which wraps to 0 on adding one, so the whole path is the
// name.
std::string_view file_name(std::string_view path) { return path.substr(path.rfind('/') + 1); }

bool is_older_store_format(const BookFormat& format) {
  return format.kind == BookFormat::azw || format.kind == BookFormat::azw4 || format.kind == BookFormat::topaz;
}

}  // namespace

DeviceReadingProgress progress_view(const ProgressFacts& facts, std::string_view family) {
  DeviceReadingProgress view{.approximate = facts.approximate,
                             .last_read = facts.last_read,
                             .opened = facts.opened,
                             .reached_end = facts.reached_end};
  // Capped before the cast, since a float beyond the range of uint8_t has no defined conversion.
  // The fraction is cut: 42.9 gives 42, 100.7 gives 100, and a negative value or NaN gives 0.
  if (facts.percent) view.percent = *facts.percent > 0 ? static_cast<std::uint8_t>(std::min(*facts.percent, 100.f)) : 0;
  const std::string name(family);
  // Finished outranks the reached end, and both outrank a percentage. Merely opened is told only
  // when no percentage is known, so an opened book at 0 reads "0%".
  if (facts.finished || facts.reached_end || (facts.opened && !view.percent)) {
    view.short_label = facts.finished ? "Finished" : facts.reached_end ? "Reached the end" : "Opened";
    view.label = view.short_label + " on " + name;
  } else if (view.percent) {
    view.short_label = (facts.approximate ? "about " : "") + std::to_string(*view.percent) + "%";
    view.label = "On " + name + ": " + view.short_label;
  } else {
    view.label = view.short_label = "Not opened";
  }
  return view;
}

bool offers_mark_read(const std::optional<DeviceReadingProgress>& progress, bool library_says_read) {
  return !library_says_read && progress && progress->reached_end;
}

std::string presence_label(const BookDevicePresence& presence) {
  switch (presence.state) {
    using enum DevicePresenceState;
    case on_device: return "On " + presence.device_name;
    case update_available: return "Update available on " + presence.device_name;
    case not_on_device: return "Not on " + presence.device_name;
    case unknown: return presence.device_name + ": books not checked yet";
  }
  // Needs a case for each state above, as arriving here is undefined behaviour.
  std::unreachable();
}

std::string display_title(const DeviceBook& book) {
  if (const auto title = core::trim(book.metadata.title); !title.empty()) return std::string(title);
  std::string_view name = file_name(book.path);
  name = name.substr(0, name.rfind('.'));
  // The last ending is already off, so the name is "title.kepub" here and loses six more
  // characters.
  if (core::lower(name).ends_with(".kepub")) name.remove_suffix(6);  // of "title.kepub.epub"
  return std::string(name);
}

std::string format_label(const BookFormat& format) { return core::upper_ascii(format.word()); }

bool is_kobo_store_book(const DeviceBook& book, DeviceKind kind) {
  // Told by folder and a missing ending: "kepub/abc" counts, "kepub/abc.epub" doesn't.
  return kind == DeviceKind::kobo && book.path.contains("kepub/") && !file_name(book.path).contains('.');
}

std::optional<std::string> edit_access(const DeviceBook& book, DeviceKind kind) {
  if (book.format.kind == BookFormat::kfx)
    return "Kindle store book (KFX). Quarrendel can't rewrite this format, so its details can't be changed here.";
  if (is_older_store_format(book.format))
    return "Kindle store book. It may be copy-protected (DRM), so Quarrendel doesn't change it.";
  if (is_kobo_store_book(book, kind))
    return "Kobo store book. It's copy-protected (DRM), so Quarrendel doesn't change it.";
  if (book.format.word().empty()) return "Quarrendel can't read this file's format.";
  return {};
}

std::optional<std::string> listed_protection(const DeviceBook& book, DeviceKind kind) {
  if (is_kobo_store_book(book, kind)) return std::string(kobo_store);
  if (book.format.kind == BookFormat::kfx || is_older_store_format(book.format)) return std::string(kindle_store);
  return {};
}

std::string protected_problem(std::string_view protection) {
  return std::string(protection_note(protection)) +
         " Quarrendel keeps copy-protected books exactly as they are, so it doesn't convert them or send them "
         "elsewhere.";
}

core::CoreError protected_refusal(std::string_view protection) {
  return {.category = core::ErrorCategory::forbidden, .message = protected_problem(protection)};
}

std::string too_big_text(std::uint64_t size, std::uint64_t limit) {
  return "this book's file is too big to add (" + std::to_string(size) + " bytes; at most " + std::to_string(limit) +
         ")";
}

std::optional<BookFormat> route(const std::vector<BookFormat>& accepted, const BookFormat& format,
                                bool (*converts)(const BookFormat& from, const BookFormat& to)) {
  // The book's own format wins wherever it stands in the list, which avoids a conversion.
  // Otherwise the order of `accepted` decides, and the first target that converts() allows is
  // taken.
  if (std::ranges::find(accepted, format) != accepted.end()) return format;
  for (const BookFormat& target : accepted)
    if (converts(format, target)) return target;
  return {};
}

}  // namespace model
