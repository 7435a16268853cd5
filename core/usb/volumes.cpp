/*
 * Makes sense of the names that the kernel gives: file system types become kinds, and disk nodes
 * become keys that compare in disk order. One parser reads the nodes, and the disk number is taken
 * from its key. The errors of a failed eject get their category and wording here too.
 */
#include "core/usb/volumes.h"

#include "core/base/ascii.h"

namespace usb {
namespace {

std::string eject_text(EjectError::Kind kind, const std::string& detail) {
  if (kind == EjectError::Kind::no_such_disk) return "no such disk";
  if (kind == EjectError::Kind::failed) return "eject failed: " + detail;
  return detail.empty() ? "the volume is in use" : "the volume is in use: " + detail;
}

}  // namespace

FsKind fs_kind(std::string_view name) {
  constexpr std::pair<std::string_view, FsKind> kinds[] = {
      {"fat", FsKind::fat},     {"vfat", FsKind::fat},  {"msdos", FsKind::fat}, {"fat32", FsKind::fat},
      {"exfat", FsKind::exfat}, {"apfs", FsKind::apfs}, {"hfs", FsKind::hfs},   {"hfs+", FsKind::hfs},
      {"hfsplus", FsKind::hfs}, {"ext4", FsKind::ext4}};
  for (const auto& [word, kind] : kinds)
    if (core::is_same_ascii(name, word)) return kind;
  return FsKind::other;
}

NodeSortKey node_sort_key(std::string_view node) {
  const NodeSortKey other{.text = std::string(node)};
  if (!node.starts_with("sd")) return other;
  // When letters run to the end the search gives npos, and substr cuts the huge length to what is
  // left.
  const std::string_view letters = node.substr(2, node.find_first_not_of("abcdefghijklmnopqrstuvwxyz") - 2);
  // Six letters count to at most 321,272,406, which fits 32 bits; seven would not.
  if (letters.empty() || letters.size() > 6) return other;
  std::uint32_t count = 0;  // a to z, then aa
  // Counts in base 26 without a zero: "sdaa1" gives 1, then 1 * 26 + 1 = 27, so disk 26, partition
  // 1. Thus "sdz" (25) sorts before "sdaa", which plain text would reverse.
  for (const char letter : letters) count = count * 26 + (letter - 'a' + 1);

  const std::string_view digits = node.substr(2 + letters.size());
  if (digits.empty()) return {NodeSortKey::Group::disk, count - 1};
  const auto partition = core::read_number<std::uint32_t>(digits);
  return partition ? NodeSortKey{NodeSortKey::Group::partition, count - 1, *partition} : other;
}

std::optional<std::uint32_t> disk_number(std::string_view node) {
  const NodeSortKey key = node_sort_key(node);
  return key.group == NodeSortKey::Group::other ? std::nullopt : std::optional(key.disk);
}

EjectError::EjectError(Kind kind, std::string_view detail)
    : Failure(kind == Kind::in_use ? core::ErrorCategory::conflict : core::ErrorCategory::unavailable,
              eject_text(kind, std::string(detail))),
      kind(kind) {}

}  // namespace usb
