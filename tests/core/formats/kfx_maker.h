/*
 * Builds KFX containers for tests from nested binary values, where the innermost calls make the
 * texts and kfx_file adds the container and entity headers.
 */
#pragma once
#include <string>
#include <string_view>
#include <vector>

// Containers with the values that their metadata consists of; each below 128 bytes.
inline std::string sized(char type, std::string_view content) {
  // The high bit marks the last byte of the length, which leaves seven bits for the number.
  return std::string{type, static_cast<char>(content.size() | 128)}.append(content);
}
inline std::string text(std::string_view text) { return sized('\x8E', text); }
inline std::string list(std::string_view values) { return sized('\xBE', values); }
inline std::string structure(const std::vector<std::string>& values) {
  std::string fields;
  for (const auto& value : values) fields += '\x84' + value;
  return sized('\xDE', fields);
}
inline std::string fact(std::string_view name, std::string_view value) { return structure({text(name), text(value)}); }

inline std::string kfx_file(const std::vector<std::string>& payloads) {
  std::string file("CONT\2\0\x12\0\0\0 8 bytes", 18);
  for (const auto& payload : payloads) {
    file.append("ENTY\1\0\x0A\0\0\0", 10);
    // Plain values need the Ion version marker in front; a payload that begins with \xEA brings
    // its own start.
    if (!payload.starts_with('\xEA')) file.append("\xE0\1\0\xEA", 4);
    file += payload;
  }
  return file;
}
