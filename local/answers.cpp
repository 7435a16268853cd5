/*
 * Builds the answers that handlers send and takes apart the form text that they get. A refusal is
 * made as a value, can be thrown from anywhere, and becomes JSON with its own status. The JSON
 * answers meet in one function, which adds the content type and forbids caching. Form text is
 * split first and decoded afterwards, so an encoded "&" or "=" does not split a pair.
 */
#include "local/answers.h"

#include <algorithm>
#include <cctype>
#include <charconv>

#include "core/base/base64.h"
#include "core/base/digest.h"

namespace local {
namespace {

std::string decoded(std::string_view text) {
  std::string blanks(text);
  // Pluses go first, so that a "%2B" decoded afterwards stays a plus.
  std::ranges::replace(blanks, '+', ' ');
  return percent_decoded(blanks);
}

}  // namespace

std::string percent_decoded(std::string_view text) {
  std::string plain;
  for (std::size_t i = 0; i < text.size(); ++i) {
    unsigned char byte = text[i];
    const char* const digits = text.data() + i + 1;
    // "%20" becomes one byte: i moves by 2 here and by 1 in the loop. A percent sign with fewer
    // than two characters after it is kept.
    if (byte == '%' && i + 2 < text.size() && std::from_chars(digits, digits + 2, byte, 16).ptr == digits + 2) i += 2;
    plain += static_cast<char>(byte);
  }
  return plain;
}

Refused refused(std::uint16_t status, std::string_view type, core::ErrorCategory category, std::string detail) {
  return {{.type = "/problems/" + std::string(type),
           .title = "That didn't work",
           .status = status,
           .detail = std::move(detail),
           .category = category}};
}

Refused not_found(std::string what) {
  return refused(404, "not-found", core::ErrorCategory::not_found, std::move(what));
}

void answer_json(Visit& visit, const std::string& json, int status, net::Headers headers) {
  headers.push_back({"Content-Type", "application/json"});
  headers.push_back({"Cache-Control", "no-store"});
  visit.answer(status, json, headers);
}

void answer(Visit& visit, const Refused& refused) {
  json::Value body = json::to_value(refused.problem);
  // A member of more replaces one of the same name in the problem.
  for (const auto& [name, value] : refused.more) (*body.object())[name] = value;
  answer(visit, body, refused.problem.status, refused.headers);
}

Form::Form(std::string_view encoded) {
  while (!encoded.empty()) {
    const std::string_view pair = encoded.substr(0, encoded.find('&'));
    encoded.remove_prefix(std::min(pair.size() + 1, encoded.size()));
    // Without "=" the whole pair is the name, and the value is empty.
    const std::size_t mark = std::min(pair.find('='), pair.size());
    if (!pair.empty())
      insert_or_assign(decoded(pair.substr(0, mark)), decoded(pair.substr(std::min(mark + 1, pair.size()))));
  }
}

const std::string& Form::operator[](std::string_view name) const {
  // Outlives the call, so a missing name can give a reference too; unlike std::map's own operator,
  // this one inserts nothing.
  static const std::string nothing;
  const auto found = find(name);
  return found == end() ? nothing : found->second;
}

std::string form_encoded(std::string_view text) {
  std::string encoded;
  // Unsigned, because isalnum is undefined for negative values. A space becomes "%20", not "+".
  for (const unsigned char byte : text) {
    if (std::isalnum(byte))
      encoded += static_cast<char>(byte);
    else
      encoded += "%" + core::hex({&byte, 1});
  }
  return encoded;
}

// 32 bytes are 256 bits; at 6 bits a character that takes 43.
std::string new_secret() { return core::to_base64url(core::random_bytes(32)); }

}  // namespace local
