#pragma once
#include <string>
#include <vector>

#include "core/model/lore/records.h"
#include "local/state.h"

// Lore as it is written: whole, and each detail with the book and chapter that reveal it. Readers get it cut.
namespace local::lore {

enum class Sort {
  // Of an entity. Behind each, what its `key` is, in the service's words.
  summary,       // the latest that is known stands in lists
  alias,         // "nickname"
  fact,          // "secret"
  status,        // "dead"
  relationship,  // "ally"
  trait,
  info,     // "role"
  passage,  // "history"
  // Of the overview of the book that reveals it.
  premise,
  frame,
  story,
  standing,  // how things stand: holds until a later chapter has its own
  theme
};
JSON_DECLARE(Sort);

struct Detail {
  Sort sort{};
  model::Reveal revealed;
  std::string text, key = {};
  std::optional<core::Id> other = {};  // of a relationship, which is not known before that entity is
};
JSON_DECLARE(Detail);

struct Entity {
  core::Id id;
  model::EntityKind kind{};
  std::string name;
  model::Reveal first_seen;
  model::Prominence prominence{};
  std::vector<Detail> details;
};
JSON_DECLARE(Entity);

struct Story {  // of a work, or of a series; then it is also the lore of each of its books
  model::LoreScope scope;
  std::vector<model::LoreBook> books;  // in reading order, at least one
  std::vector<Entity> entities;
  std::vector<Detail> overview;
};
JSON_DECLARE(Story);

void publish(State& state, const Story& story);  // in place of what its scope had

Story sample_story();  // "The Sign of the Four"

}  // namespace local::lore
