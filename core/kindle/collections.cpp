/*
 * Turns the collections file into lists of device keys. Each book is first entered under every
 * name that an item could use for it, with its index in `books` as the value. Then each item of a
 * collection is reduced to one such name and looked up, so an item that names no given book drops
 * out. The indexes lead back to the keys at the end.
 */
#include "core/kindle/collections.h"

#include <openssl/evp.h>

#include <algorithm>
#include <set>
#include <unordered_map>

#include "core/base/ascii.h"
#include "core/base/digest.h"
#include "core/json/value.h"

namespace kindle::collections {
namespace {

std::string hex_digest(const EVP_MD* kind, std::string_view bytes) {
  std::uint8_t digest[EVP_MAX_MD_SIZE];
  unsigned size = 0;
  EVP_Digest(bytes.data(), bytes.size(), digest, &size, kind, nullptr);
  return core::hex({digest, size});
}

// What an item calls its book: "#" and an ASIN, or the SHA-1 or (on old readers) the MD5 that it ends with.
std::string name_in(const std::string& item) {
  // The "#" stays, as the names in `by_name` have it too: "#B000000001^EBOK" gives "#B000000001".
  // Without a "^" the whole item is the name.
  if (item.starts_with('#')) return item.substr(0, item.find('^'));
  constexpr std::size_t sha1_digits = 40;
  // Where all of the item is hex digits, npos + 1 wraps to 0 and the whole length counts. An item
  // that ends in no such digit gives an empty name, which matches no book.
  const std::size_t digits = item.size() - (item.find_last_not_of("0123456789abcdefABCDEF") + 1);
  return core::lower_ascii(item.substr(item.size() - std::min(digits, sha1_digits)));
}

}  // namespace

std::string sha1_hex(std::string_view bytes) { return hex_digest(EVP_sha1(), bytes); }

std::vector<model::DeviceCollection> read(std::string_view file, const std::vector<BookKey>& books) {
  json::Value root;
  json::Error error;
  if (!json::decode(file, root, error) || !root.object()) return {};

  // A multimap, since two books may have one ASIN; an item then names both.
  std::unordered_multimap<std::string, std::size_t> by_name;
  for (std::size_t i = 0; i < books.size(); ++i) {
    const std::string& path = books[i].path;
    // The digest needs exactly one slash here, so "/documents/a.azw3" and "documents/a.azw3" count
    // as one path. std::min keeps substr from throwing where the path is empty or all slashes.
    const std::string own_path = "/mnt/us/" + path.substr(std::min(path.find_first_not_of('/'), path.size()));
    by_name.emplace(sha1_hex(own_path), i);
    by_name.emplace(hex_digest(EVP_md5(), own_path), i);
    if (books[i].asin) by_name.emplace("#" + *books[i].asin, i);
  }

  std::vector<model::DeviceCollection> collections;
  for (const auto& [key, value] : *root.object()) {
    // A set, so that a book named twice, say by ASIN and by digest, is there once, and the keys
    // come in the order of `books`.
    std::set<std::size_t> members;
    if (const auto* items = value["items"].list()) {
      for (const json::Value& item : *items) {
        if (!item.text()) continue;
        for (auto [book, end] = by_name.equal_range(name_in(*item.text())); book != end; ++book)
          members.insert(book->second);
      }
    }
    // Added even when no item matched, or when there is no list of items: the collection is then
    // empty.
    model::DeviceCollection& collection = collections.emplace_back(key.substr(0, key.find('@')));  // "Novels@en-US"
    for (const std::size_t i : members) collection.device_keys.push_back(books[i].device_key);
  }
  // Stable, so that collections left with the same name once the language is cut off keep their
  // order.
  std::ranges::stable_sort(collections, {}, &model::DeviceCollection::name);
  return collections;
}

}  // namespace kindle::collections
