/*
 * Checks that settings are read leniently and written strictly. A stored value of the wrong type
 * or outside the allowed choices reads as the default, whereas the setters return either an edit
 * or a refusal with its reason. The goal of a year has its own getter and setter, because its
 * field name contains the year.
 */
#include "core/sync/settings.h"

#include <gtest/gtest.h>

#include "core/sync/op.h"
#include "core/sync/validate.h"

using namespace core::sync;

namespace {

model::EntityState holding(const std::string& field, json::Value value) {
  model::EntityState settings;
  settings.fields[field].value = std::move(value);
  return settings;
}

}  // namespace

TEST(Settings, WhatMakesNoSenseReadsAsTheDefault) {
  EXPECT_EQ(get_choice({}, "theme"), "system");
  EXPECT_EQ(get_choice(holding("theme", "dark"), "theme"), "dark");
  EXPECT_EQ(get_choice(holding("theme", "Dark"), "theme"), "system");  // another program's
  // This is no setting with choices, so there is not even a default to give; the same holds for
  // theme read as a boolean.
  EXPECT_EQ(get_choice({}, "auto_mark_read_on_finish"), std::nullopt);
  EXPECT_EQ(get_bool({}, "theme"), std::nullopt);
  EXPECT_EQ(get_bool(holding("auto_mark_read_on_finish", true), "auto_mark_read_on_finish"), true);
  // The text "true" is not a boolean, so the default false is read.
  EXPECT_EQ(get_bool(holding("auto_mark_read_on_finish", "true"), "auto_mark_read_on_finish"), false);
  EXPECT_EQ(reading_goal(holding("reading_goal_2025", 12), 2025), 12u);
  EXPECT_EQ(reading_goal(holding("reading_goal_2025", 12), 2026), std::nullopt);
  EXPECT_EQ(reading_goal(holding("reading_goal_2025", 1'000), 2025), std::nullopt);
}

TEST(Settings, OnlyGoodValuesMayBeWritten) {
  // An accepted edit gives an empty text, a refused one its message.
  const auto said = [](const auto& edit) { return edit ? std::string() : edit.error().message; };
  const std::string goal =
      "bad value for reading_goal_2025: must be a whole number of books from 1 to 999 (null = no goal)";
  EXPECT_EQ(set_setting("theme", "dark"), set_field("settings", settings_id, "theme", "dark"));
  EXPECT_EQ(said(set_setting("theme", {})), "");
  EXPECT_EQ(said(set_setting("theme", "Dark")),
            "bad value for theme: must be one of system, light, dark, ink, oled, library (null = default)");
  EXPECT_EQ(said(set_setting("lore_always_show_spoilers", 1)),
            "bad value for lore_always_show_spoilers: must be a boolean (null = default)");
  // Goals are not taken by name here, even with a good value; they go through set_reading_goal.
  EXPECT_EQ(said(set_setting("reading_goal_2025", 3)), "bad value for reading_goal_2025: is not a known setting");
  EXPECT_EQ(set_reading_goal(2025, {}), set_field("settings", settings_id, "reading_goal_2025", {}));
  EXPECT_EQ(said(set_reading_goal(2025, 999)), "");
  EXPECT_EQ(said(set_reading_goal(2025, 0)), goal);
  EXPECT_EQ(said(set_reading_goal(25, 1)), "bad value for reading_goal_25: must be reading_goal_<YYYY>");
  EXPECT_EQ(check_setting("reading_goal_2025", 12.5)->message, goal);
  // An unknown name passes this check, though set_setting refuses it, so settings of newer
  // programs are let through.
  EXPECT_FALSE(check_setting("of_a_newer_program", 1));
}
