/*
 * Tests how highlights are read, recognised and checked. read_highlight builds one from stored
 * fields and replaces bad values with defaults, while check_highlight_field and
 * check_new_highlight refuse bad values before they are written. normalise_title and
 * normalise_author bring names to a common form, and kindle_key shows that form inside a source
 * key. shuffle_key gives the number by which a seed orders highlights.
 */
#include "core/sync/highlight.h"

#include <gtest/gtest.h>

#include "core/sync/validate.h"

using namespace core::sync;
using json::Value;

namespace {

// Serves as the highlight's id, the book's id and the tag in sets, as nothing here needs them to
// differ.
const model::Id highlight_id = model::Id::parse("0190a0b1-0000-7000-8000-000000000001");

model::EntityState state(const Value::Object& fields) {
  model::EntityState state;
  // All fields get the same stamp, since each is written once and no two writes compete.
  for (const auto& [name, value] : fields) state.fields[name] = {value, {1, 0, "r"}, highlight_id};
  return state;
}

// Well formed apart from the arguments, so a refusal can come from just these.
Value review(const std::string& due, double interval, double ease) {
  return Value::Object{{"due", due}, {"interval_days", interval}, {"ease", ease}, {"reps", 1}};
}

}  // namespace

TEST(Highlight, ValuesThatMakeNoSenseCountAsMissing) {
  // What a highlight looks like with nothing known about it. Its kind is "highlight" rather than
  // empty.
  const model::Highlight empty{.id = highlight_id, .kind = "highlight"};
  EXPECT_EQ(read_highlight(highlight_id, {}), empty);
  // Each field has a value of a wrong type or an incomplete one. The string "true" isn't taken for
  // a boolean, and a location without its scheme is dropped as a whole.
  EXPECT_EQ(read_highlight(highlight_id, state({{"kind", 1},
                                                {"text", nullptr},
                                                {"favourite", "true"},
                                                {"source_authors", "A"},
                                                {"book_id", "no id"},
                                                {"location", Value::Object{{"start", 1}}},
                                                {"review", Value::Object{{"due", "x"}}}})),
            empty);

  // A list is treated more mildly than a single value: 3 and null are left out of the authors, and
  // A and B stay.
  model::EntityState full = state({{"kind", "note"},
                                   {"source_authors", Value::List{"A", 3, nullptr, "B"}},
                                   {"book_id", highlight_id.text()},
                                   {"location", Value::Object{{"scheme", "page"}, {"start", 12}}},
                                   {"favourite", true}});
  full.sets["tags"] = {{"Sea", {.adds = {highlight_id}}}, {"Wind", {.removed = {highlight_id}}}};
  // A deleted highlight is still read in full and just marked as deleted.
  full.deleted.emplace();
  EXPECT_EQ(read_highlight(highlight_id, full), (model::Highlight{.id = highlight_id,
                                                                  .book_id = highlight_id,
                                                                  .source_authors = {"A", "B"},
                                                                  .kind = "note",
                                                                  .location = model::Location{"page", 12.0},
                                                                  .favourite = true,
                                                                  .tags = {"Sea"},
                                                                  .deleted = true}));
}

TEST(Highlight, TitlesAndAuthorsAreKnownInAnyForm) {
  // A leading article, a part in brackets and what follows a colon or a spaced dash are dropped.
  // The hyphen in Ein-Fall has no spaces around it and becomes a space instead. The title "the"
  // keeps its one word, but "(untitled)" has nothing left.
  const std::pair<std::string, std::string> titles[] = {
      {"The Sea (2nd Edition)", "sea"},
      {"The Sea: A Novel", "sea"},
      {"Sea - Part 2", "sea"},
      {"A", "a"},
      {"the", "the"},
      {"Ein-Fall", "ein fall"},
      {"ÉLAN  Vital!", "élan vital"},
      {"İstanbul 1", "istanbul 1"},
      {"(untitled)", ""},
  };
  for (const auto& [title, expected] : titles) EXPECT_EQ(normalise_title(title), expected) << title;
  // "Brontë, Ann" is turned round at the comma, so that it equals the name written in its usual
  // order.
  for (const std::string author : {"Brontë, Ann", "ANN BRONTË", "Ann  Brontë."})
    EXPECT_EQ(normalise_author(author), "ann brontë") << author;
  EXPECT_EQ(normalise_author("—"), "");
  // The title and author go in normalised, so a clipping keeps its key when their form varies. An
  // empty last part still leaves its colon.
  EXPECT_EQ(kindle_key("d1", "The Sea (x)", "Lee, Ann", "note", ""), "kc:d1:sea/ann lee:note:");
  // The second part is taken as it is, with its own colon.
  EXPECT_EQ(kobo_key("d1", "a:b"), "kobo:d1:a:b");
}

// All devices shuffle alike, so the keys must never change.
TEST(Highlight, ASeedShufflesTheSameWayEverywhere) {
  // Written as a number and not computed here, so that a change to how keys are made shows up.
  EXPECT_EQ(shuffle_key(7, "Ab"), 12496258585668026730u);
  EXPECT_EQ(shuffle_key(7, "aB"), shuffle_key(7, "Ab"));
  EXPECT_NE(shuffle_key(8, "Ab"), shuffle_key(7, "Ab"));
}

TEST(Highlight, EachFieldHasItsRule) {
  const std::string kib(1024, 'x');
  // Reaches both limits at once, 32 authors of 1024 bytes each. The next list breaks the first
  // limit with one short name.
  const Value::List most(32, kib);
  Value::List too_many = most;
  too_many.push_back("x");
  const auto place = [](const std::string& scheme, Value start) {
    return Value::Object{{"scheme", scheme}, {"start", std::move(start)}};
  };
  // Most limits are tested from both sides, as with 32,768 and 32,769 bytes of text. A book id may
  // have braces and capitals. A timestamp may have a space before its time, and February 31
  // passes, but a date alone does not. An interval of 0 is good, an ease of 0 is not. A field
  // without a rule is accepted.
  const struct {
    std::string field;
    Value value;
    std::string reason;  // empty: good
  } cases[] = {
      {"text", std::string(32'768, 'x'), ""},
      {"text", std::string(32'769, 'x'), "at most 32768 bytes"},
      {"text", nullptr, "must be a string"},
      {"note", nullptr, ""},
      {"note", 1, "must be a string or null"},
      {"note", std::string(32'769, 'x'), "at most 32768 bytes"},
      {"colour", kib, ""},
      {"source_title", kib + "x", "at most 1024 bytes"},
      {"kind", "a_1", ""},
      {"kind", "Note", "must match [a-z][a-z0-9_]{0,63}"},
      {"book_id", "{0190A0B1-0000-7000-8000-000000000001}", ""},
      {"book_id", "", "must be a book UUID or null"},
      {"source_authors", most, ""},
      {"source_authors", too_many, "must be an array of at most 32 strings"},
      {"source_authors", Value::List{kib + "x"}, "must be an array of at most 32 strings"},
      {"source_authors", nullptr, "must be an array of at most 32 strings"},
      {"highlighted_at", "2026-02-31 10:00:00+02:00", ""},
      {"highlighted_at", "2026-02-31", "must be an RFC 3339 timestamp"},
      {"highlighted_at", 5, "must be an RFC 3339 timestamp or null"},
      {"favourite", false, ""},
      {"favourite", nullptr, "must be a boolean"},
      {"location", nullptr, ""},
      {"location", place("page", kib), ""},
      {"location", place("page", kib + "x"), "scheme must be 1-64 bytes; positions and chapter at most 1024 bytes"},
      {"location", place("", 1), "scheme must be 1-64 bytes; positions and chapter at most 1024 bytes"},
      {"location", Value::Object{}, "missing field `scheme`"},
      {"review", review("2026-01-01T00:00:00Z", 0, 2.5), ""},
      {"review", review("soon", 0, 2.5), "must be an RFC 3339 timestamp"},
      {"review", review("2026-01-01T00:00:00Z", -1, 2.5), "interval_days must be >= 0 and ease > 0"},
      {"review", review("2026-01-01T00:00:00Z", 1, 0), "interval_days must be >= 0 and ease > 0"},
      {"anything", 1, ""},
  };
  for (const auto& [field, value, reason] : cases) {
    // Compares the whole refusal with the one bad_value makes. An empty reason stands for no
    // refusal at all.
    EXPECT_EQ(check_highlight_field(field, value), reason.empty() ? Refusal() : bad_value(field, reason))
        << field << " " << reason;
  }
  // The key is set when the highlight is created, so even a good value is refused later.
  EXPECT_EQ(check_highlight_field("source_key", "k"), fixed_at_create("source_key"));
}

TEST(Highlight, ANewOneNamesItsSource) {
  // The key has exactly the 512 bytes allowed. One case below adds a byte to go over the limit.
  const Value source("manual"), key(std::string(512, 'k'));
  // Source and source_key must both be there, and a key of one space counts as empty. Tags can't
  // come with the new highlight, not even as an empty list, because they are changed by set
  // operations. Other fields follow their usual rules, so a null text is refused here too.
  const std::pair<Value, Refusal> cases[] = {
      {Value::Object{{"source", source}, {"source_key", key}}, {}},
      {Value::List{}, bad_value("create", "value must be an object")},
      {Value::Object{{"source_key", key}}, bad_value("source", "required in create")},
      {Value::Object{{"source", source}}, bad_value("source_key", "required in create")},
      {Value::Object{{"source", source}, {"source_key", " "}},
       bad_value("source_key", "must be a non-empty string of at most 512 bytes")},
      {Value::Object{{"source", source}, {"source_key", *key.text() + "k"}},
       bad_value("source_key", "must be a non-empty string of at most 512 bytes")},
      {Value::Object{{"source", source}, {"source_key", key}, {"tags", Value::List{}}}, use_set_ops("tags")},
      {Value::Object{{"source", source}, {"source_key", key}, {"text", nullptr}},
       bad_value("text", "must be a string")},
  };
  for (const auto& [value, refusal] : cases) EXPECT_EQ(check_new_highlight(value), refusal) << json::encode(value);
}
