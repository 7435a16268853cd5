#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/ids.h"

// What the catalog of the sample world knows. Rows name each other by their keys, of which their ids are made.
namespace local::sample {

core::Id id_of(std::string_view kind, std::string_view key);

enum Trait : unsigned { plain = 0, pending = 1, no_picture = 2 };  // pending: complete only soon after it is asked for

struct Author {
  std::string key, name, born, died, bio;
  unsigned traits = plain;
  core::Id id() const { return id_of("author", key); }
};

struct Series {
  std::string name;
  std::uint32_t total = 0;
  std::string description;
  unsigned traits = plain;
  core::Id id() const { return id_of("series", name); }
};

// Each has one edition, whose id is also its identifier in a book's file.
struct Work {
  std::string title;
  std::vector<std::string> authors;
  std::string year, subject, description;
  unsigned traits = plain;
  std::string series = {};
  std::optional<double> position = {};
  core::Id id() const { return id_of("work", title); }
  core::Id edition() const { return id_of("edition", title); }
  core::Id cover() const { return id_of("cover", title); }
};

struct Catalog {
  std::vector<Author> authors;
  std::vector<Series> series;
  std::vector<Work> works;
  std::map<std::string, std::string> isbns = {};  // made up, and the titles of their works
};
const Catalog& catalog();
std::optional<std::uint32_t> page_count(const Work& work);  // known of some

}  // namespace local::sample
