/*
 * Takes web and other addresses apart, normalizes them and writes them out again. Parsing and
 * joining share one reader, which cuts the text from the back, fragment and then query, before it
 * reads the authority and the path; a relative reference takes what it lacks from its base. Errors
 * come back as text in the result. The parts are stored already escaped, so writing them out only
 * puts the separators back. The form functions at the end have an escaping of their own, in which
 * a space is "+".
 */
#include "core/net/url.h"

#include <arpa/inet.h>

#include <algorithm>
#include <charconv>
#include <vector>

#include "core/base/ascii.h"
#include "core/base/domain.h"

namespace net {
namespace {

using Error = std::unexpected<std::string>;

constexpr std::string_view letters = "abcdefghijklmnopqrstuvwxyzABCDEFGHIJKLMNOPQRSTUVWXYZ";
// These sets name what is escaped besides control characters and bytes beyond ASCII. "%" is in
// none but the one for hosts, so "%20" in a path stays as it is and is not escaped twice.
constexpr std::string_view not_in_path = " \"#<>?`{}";
constexpr std::string_view not_in_query = " \"#<>'";
constexpr std::string_view not_in_fragment = " \"<>`";
constexpr std::string_view not_in_user_info = " \"#<>?`{}/;=@[\\]^|";
constexpr std::string_view not_in_host = " #%/:<>?@[\\]^|";

void add_escaped(std::string& to, unsigned char byte) {
  constexpr char digits[] = "0123456789ABCDEF";
  to += {'%', digits[byte >> 4], digits[byte & 15]};
}

bool is_web(std::string_view scheme) { return scheme == "http" || scheme == "https"; }

// Takes everything before the first of `ends` off the front of `text`.
std::string_view take_until(std::string_view& text, std::string_view ends) {
  // Without any of `ends` the whole text is taken. The character that ended it stays in `text`:
  // read_path() counts on finding its slash there.
  std::string_view taken = text.substr(0, text.find_first_of(ends));
  text.remove_prefix(taken.size());
  return taken;
}

std::expected<std::string, std::string> read_host(std::string_view text, bool web) {
  if (text.starts_with('[')) {
    in6_addr address;
    char written[INET6_ADDRSTRLEN];
    if (!text.ends_with(']') ||
        inet_pton(AF_INET6, std::string(text.substr(1, text.size() - 2)).c_str(), &address) != 1)
      return Error("invalid IPv6 address");
    // Writing the address anew gives one spelling for all its forms: "[0:0:0:0:0:0:0:1]" becomes
    // "[::1]", the form that is_loopback() compares with.
    return "[" + std::string(inet_ntop(AF_INET6, &address, written, sizeof written)) + "]";
  }
  if (!web) return percent_encode(text, not_in_host);

  const auto ascii = core::ascii_domain(core::lower_ascii(text));
  if (!ascii) return Error("invalid domain character");
  std::string host = *ascii;
  if (host.empty()) return Error("empty host");

  // A name whose last label is a number is an IPv4 address in one of its many forms: 127.1, 0x7f000001.
  std::string_view last = host;
  if (last.ends_with('.')) last.remove_suffix(1);
  std::string dotless(last);
  last = last.substr(last.rfind('.') + 1);
  if (!last.empty() && (last.find_first_not_of("0123456789") == last.npos ||
                        (last.starts_with("0x") && last.find_first_not_of("0123456789abcdef", 2) == last.npos))) {
    in_addr address;
    if (!inet_aton(dotless.c_str(), &address)) return Error("invalid IPv4 address");
    char written[INET_ADDRSTRLEN];
    host = inet_ntop(AF_INET, &address, written, sizeof written);
  }
  return host;
}

std::expected<void, std::string> read_authority(std::string_view text, Url& url) {
  const bool web = is_web(url.scheme);
  // The last "@" ends the user info: in "a@b@host" the name is "a@b", stored as "a%40b".
  if (auto at = text.rfind('@'); at != text.npos) {
    std::string_view name = text.substr(0, at);
    std::string_view password;
    if (auto colon = name.find(':'); colon != name.npos) {
      password = name.substr(colon + 1);
      name = name.substr(0, colon);
    }
    url.user_info = percent_encode(name, not_in_user_info);
    if (!password.empty()) url.user_info += ":" + percent_encode(password, std::string(not_in_user_info) + ":");
    text.remove_prefix(at + 1);
  }
  // A colon with a "]" after it belongs to an IPv6 address: "[::1]" has no port, "[::1]:8080" has
  // one.
  if (auto colon = text.rfind(':'); colon != text.npos && text.find(']', colon) == text.npos) {
    std::string_view digits = text.substr(colon + 1);
    text = text.substr(0, colon);
    const auto port = core::read_number<std::uint16_t>(digits);
    if (!digits.empty() && !port) return Error("invalid port number");
    if (port && port != (url.scheme == "https" ? 443 : url.scheme == "http" ? 80 : -1)) url.port = port;
  }
  auto host = read_host(text, web);
  if (!host) return Error(host.error());
  url.host = std::move(*host);
  return {};
}

// Takes out "." and "..", also where they are written with %2e.
std::string read_path(std::string_view text, bool web) {
  const std::string_view slashes = web ? "/\\" : "/";
  std::vector<std::string> segments;
  while (!text.empty()) {
    // Each round starts at a slash, so `text` must be empty or begin with one; the callers see to
    // that.
    text.remove_prefix(1);
    std::string segment = percent_encode(take_until(text, slashes), not_in_path);
    std::string dots = core::lower_ascii(segment);
    // `dots` serves only for comparing; a segment such as "a%2eb" is kept as it was written.
    for (std::size_t at; (at = dots.find("%2e")) != dots.npos;) dots.replace(at, 3, ".");
    const bool is_last = text.empty();
    if (dots == "..") {
      if (!segments.empty()) segments.pop_back();
      // The empty segment keeps the slash at the end: "/a/b/.." becomes "/a/". At the root there
      // is nothing to take out, and "/../a" becomes "/a".
      if (is_last) segments.emplace_back();
    } else if (dots == ".") {
      if (is_last) segments.emplace_back();
    } else {
      segments.push_back(std::move(segment));
    }
  }
  std::string path;
  for (const std::string& segment : segments) path += "/" + segment;
  return path.empty() && web ? "/" : path;
}

std::expected<Url, std::string> read(std::string_view given, const Url* base) {
  std::string cleaned(given);
  std::erase_if(cleaned, [](char c) { return c == '\t' || c == '\n' || c == '\r'; });
  std::string_view rest = cleaned;
  while (!rest.empty() && static_cast<unsigned char>(rest.front()) <= ' ') rest.remove_prefix(1);
  while (!rest.empty() && static_cast<unsigned char>(rest.back()) <= ' ') rest.remove_suffix(1);

  Url url;
  const auto scheme_end = rest.find_first_not_of(std::string(letters) + "0123456789+-.");
  // An empty text has no `scheme_end` and counts as relative, so rest[0] is not touched then.
  const bool is_absolute = scheme_end != rest.npos && rest[scheme_end] == ':' && letters.contains(rest[0]);
  if (is_absolute) {
    url.scheme = core::lower_ascii(rest.substr(0, scheme_end));
    rest.remove_prefix(scheme_end + 1);
  } else {
    if (!base) return Error("relative URL without a base");
    url.scheme = base->scheme;
  }
  const bool web = is_web(url.scheme);
  const std::string_view slashes = web ? "/\\" : "/";

  // The fragment goes first, since a "?" behind the "#" belongs to it: "a#b?c" has no query.
  if (auto hash = rest.find('#'); hash != rest.npos) {
    url.fragment = percent_encode(rest.substr(hash + 1), not_in_fragment);
    rest = rest.substr(0, hash);
  }
  if (auto mark = rest.find('?'); mark != rest.npos) {
    url.query = percent_encode(rest.substr(mark + 1), not_in_query);
    rest = rest.substr(0, mark);
  }

  const bool has_authority = rest.size() >= 2 && slashes.contains(rest[0]) && slashes.contains(rest[1]);
  if (has_authority || (is_absolute && web)) {
    // Of web addresses any number of slashes is taken for the two that should stand there.
    if (web)
      rest.remove_prefix(std::min(rest.find_first_not_of(slashes), rest.size()));
    else
      rest.remove_prefix(2);
    // What is left of `rest` is empty or starts with a slash, as read_path() needs it.
    if (auto read = read_authority(take_until(rest, slashes), url); !read) return Error(read.error());
  } else if (!is_absolute) {
    url.user_info = base->user_info;
    url.host = base->host;
    url.port = base->port;
    // "?b" on "/p?a" gives "/p?b", while "#x" or nothing keeps "?a". The fragment of the base is
    // not taken over.
    if (rest.empty()) {
      url.path = base->path;
      if (!url.query) url.query = base->query;
      return url;
    }
    if (!slashes.contains(rest[0])) {
      // The reference replaces what follows the last slash: "c" on "/a/b" gives "/a/c". A base
      // path without a slash adds nothing, and the slash is put in front.
      const std::string merged = base->path.substr(0, base->path.rfind('/') + 1) + std::string(rest);
      url.path = read_path(merged.starts_with('/') ? merged : "/" + merged, web);
      return url;
    }
  } else if (!rest.starts_with('/')) {
    url.path = percent_encode(rest, "");  // mailto:reader@example.org
    return url;
  }
  url.path = read_path(rest, web);
  return url;
}

}  // namespace

std::expected<Url, std::string> Url::parse(std::string_view text) { return read(text, nullptr); }

std::expected<Url, std::string> Url::join(std::string_view reference) const { return read(reference, this); }

std::string Url::origin() const {
  // All addresses without a host share this text, so equal origins mean the same server only where
  // there is a host.
  if (!host) return "null";
  return scheme + "://" + *host + (port ? ":" + std::to_string(*port) : "");
}

std::string Url::text() const {
  std::string out = scheme + ":";
  if (host) {
    out += "//";
    if (!user_info.empty()) out += user_info + "@";
    out += *host;
    if (port) out += ":" + std::to_string(*port);
  }
  out += path;
  if (query) out += "?" + *query;
  if (fragment) out += "#" + *fragment;
  return out;
}

bool Url::is_loopback() const {
  if (!host) return false;
  in_addr address;
  // The host must parse as an address as well, since "127.example.org" also starts with "127." but
  // is a name.
  return *host == "localhost" || *host == "[::1]" ||
         (inet_pton(AF_INET, host->c_str(), &address) == 1 && host->starts_with("127."));
}

void Url::add_query(std::string_view name, std::string_view value) {
  // An empty query, as after a bare "?", gets no "&". A name that is already there is not replaced
  // but stands twice.
  if (query && !query->empty()) *query += "&";
  if (!query) query.emplace();
  *query += form_encode(name) + "=" + form_encode(value);
}

std::string form_encode(std::string_view text) {
  // "+" is missing here because it stands for a space; a real one goes out as "%2B".
  constexpr std::string_view kept = "0123456789*-._";
  std::string out;
  for (char c : text) {
    if (c == ' ')
      out += '+';
    else if (letters.contains(c) || kept.contains(c))
      out += c;
    else
      add_escaped(out, c);
  }
  return out;
}

std::string form_decode(std::string_view text) {
  std::string decoded;
  for (std::size_t at = 0; at < text.size(); ++at) {
    std::uint8_t byte = 0;
    const char* digits = text.data() + at + 1;
    // Both digits must be there and be read, else the "%" stays as text: "100%" and "%4g" come out
    // unchanged.
    if (text[at] == '%' && at + 2 < text.size() && std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) {
      decoded += static_cast<char>(byte);
      at += 2;
    } else {
      decoded += text[at] == '+' ? ' ' : text[at];
    }
  }
  return decoded;
}

std::string percent_encode(std::string_view text, std::string_view also) {
  std::string out;
  for (char c : text) {
    // Bytes are escaped one by one, so a letter of two bytes in UTF-8 becomes two escapes: "é"
    // gives "%C3%A9".
    if (auto byte = static_cast<unsigned char>(c); byte < 0x20 || byte >= 0x7F || also.contains(c))
      add_escaped(out, byte);
    else
      out += c;
  }
  return out;
}

}  // namespace net
