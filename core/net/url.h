#pragma once
#include <expected>
#include <optional>
#include <string>
#include <string_view>

namespace net {

// An absolute address in parts, normalised as browsers do it: scheme and host in lower case, no default port, no "."
// and ".." in the path, what may not stand in an address percent-encoded.
struct Url {
  std::string scheme;
  std::string user_info;              // "name:password", without the "@"
  std::optional<std::string> host;    // IPv6 in brackets
  std::optional<std::uint16_t> port;  // none for the scheme's own
  std::string path;
  std::optional<std::string> query, fragment;

  // The error is a description for people who configure addresses.
  static std::expected<Url, std::string> parse(std::string_view text);
  // Reads an absolute or relative reference that was found at this address.
  std::expected<Url, std::string> join(std::string_view reference) const;

  std::string text() const;
  std::string origin() const;  // scheme, host and port: who is asked
  bool is_loopback() const;    // localhost, 127.x.x.x or ::1
  bool operator==(const Url&) const = default;

  void add_query(std::string_view name, std::string_view value);
};

// As in forms and query strings: a blank becomes "+", all but letters, digits and *-._ becomes %XX.
std::string form_encode(std::string_view text);
std::string form_decode(std::string_view text);  // what is no %XX stays as it is

// Encodes control characters, everything beyond ASCII and the characters of `also`.
std::string percent_encode(std::string_view text, std::string_view also);

}  // namespace net
