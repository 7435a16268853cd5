/*
 * Fills a Library with random books for tests that search, sort or group them. The constructor
 * gathers operations as from another device, applies them in one call and then hides some of the
 * books. Words, works and stamps come from small ranges, so that equal values, copies of one work
 * and competing edits are frequent. The engine and the works stay open to the test, which can go
 * on drawing from them.
 */
#pragma once
#include <random>

#include "tests/core/cache/library.h"

namespace support {

// Books that are alike in much and lack much; some deleted, some hidden.
struct RandomBooks {
  // The seed fixes the choices but not the ids, which core::Id::random() makes without this
  // engine.
  explicit RandomBooks(Library& library, unsigned seed, int count = 60) : random(seed) {
    using namespace core::sync;
    std::vector<model::SyncOp> ops;
    std::vector<core::Id> hidden;
    // Only twenty different stamps, 1'000 to 1'019 ms, so edits of one book can tie, and a
    // deletion can be older than the fields it meets.
    const auto add = [&](model::SyncOp op) { ops.push_back(remote(std::move(op), 1'000 + pick(20))); };
    while (count-- > 0) {
      const core::Id id = core::Id::random();
      const auto set = [&](const char* field, json::Value value) {
        // Leaves the field out in one of three cases.
        if (pick(3)) add(set_field("book", id.text(), field, std::move(value)));
      };
      json::Value::List authors;
      for (int i = pick(3); i-- > 0;)
        authors.push_back(pick(2) ? json::Value::Object{{"name", word()}}
                                  : json::Value::Object{{"name", word()}, {"sort", word()}});
      json::Value::Object metadata{{"title", (pick(2) ? "The " : "") + word()}, {"authors", authors}};
      for (const char* field : {"language", "publisher", "published", "description"})
        if (pick(2)) metadata[field] = word();
      if (pick(2)) metadata["series"] = json::Value::Object{{"name", word()}};
      // Replaces the series in a third of the cases, now with an index of 0, 0.5 or 1.
      if (pick(3) == 0) metadata["series"] = json::Value::Object{{"name", word()}, {"index", pick(3) / 2.0}};
      metadata["subjects"] = json::Value::List{pick(2) ? "Fantasy" : word()};
      set("metadata", metadata);
      set("size", pick(4) * 1024);
      set("media_type", pick(2) ? "application/epub+zip" : "text/plain");
      set("blake3", "b3");
      set("status", pick(2) ? "ready" : "failed");
      set("catalog_link", json::Value::Object{{"work_id", works[pick(3)]}});
      for (int i = pick(3); i-- > 0;) add(add_to_set("book", id.text(), pick(2) ? "tags" : "collections", word()));
      if (pick(2)) add(create("book", id.text(), {}));
      if (pick(8) == 0) add(delete_entity("book", id.text()));
      if (pick(8) == 0) hidden.push_back(id);
    }
    library.cache.apply_remote(ops, "c");
    library.cache.set_books_hidden(hidden, true);
  }

  // From 0 to below - 1; `below` must be positive, as it divides.
  int pick(int below) { return static_cast<int>(random() % below); }
  std::string word() {
    // Differ in case or umlaut only, are empty, or hold the quotes and wildcards that mean
    // something in a query.
    constexpr const char* words[] = {"sea", "Sea", "SEA wind", "wind",       "Ärger", "ärger",
                                     "b",   "",    "1999",     "say \"so\"", "50%_"};
    return words[pick(std::size(words))];
  }

  const std::vector<std::string> works{core::Id::random().text(), core::Id::random().text(), core::Id::random().text()};
  std::mt19937 random;
};

}  // namespace support
