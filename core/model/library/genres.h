#pragma once
#include <string>
#include <string_view>
#include <vector>

// The subjects that books come with are free texts ("Fiction / Fantasy / Epic"). Here they find their genre.
namespace model::genres {

// Genres lie in the order in which they are listed, so their addresses sort them.
struct Genre {
  std::string_view name;
  std::string_view parent;    // its name, or nothing; a parent has none itself
  std::string_view synonyms;  // folded, with "|" between them
};

std::string fold(std::string_view text);         // lower-case letters and digits in words, with one blank between
std::string subject_key(std::string_view text);  // equal for subjects that differ in case and blanks only
std::vector<std::string> keys(std::string_view subject);  // what to look up, best first; may hold an empty text
const Genre* lookup(std::string_view key);
const Genre* genre_of(std::string_view subject);  // of its first key that has one

}  // namespace model::genres
