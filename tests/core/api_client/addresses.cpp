#include "core/api_client/addresses.h"

#include <gtest/gtest.h>

#include "core/api_client/client.h"

namespace {

using namespace api_client;
using core::ErrorCategory;

const core::Id work = core::Id::parse("0190B2A4-0000-7000-8000-00000000000A");
const std::string id_text = "0190b2a4-0000-7000-8000-00000000000a";

TEST(Addresses, CarryTheirQueries) {
  const std::pair<std::string, std::string> cases[] = {
      {page_address("/v1/n", {}, {}), "/v1/n"},
      {page_address("/v1/n", "a b", {}), "/v1/n?cursor=a+b"},
      {page_address("/v1/n", "abc", 20), "/v1/n?limit=20&cursor=abc"},
      {page_address("/v1/n", {}, 0), "/v1/n?limit=0"},
      {with_query(page_address("/v1/n", {}, 5), {{"after", "x&y"}, {"outcome", {}}}), "/v1/n?limit=5&after=x%26y"},
      {club_address(work), "/v1/social/clubs/" + id_text},
      {club_address(work, "/members"), "/v1/social/clubs/" + id_text + "/members"},
      {lore_address("/l", {}, {}), "/l"},
      {lore_address("/l", {}, {}, "elf"), "/l?q=elf"},
      {lore_address("/l", {{.work = work, .chapter = 3}}, {}, "elf"), "/l?work_id=" + id_text + "&chapter=3&q=elf"},
      {lore_address("/l", {{.work = work, .progress = 0.33333}}, "place"),
       "/l?work_id=" + id_text + "&progress=0.3333&kind=place"},
      {lore_address("/l", {{.work = work, .progress = 1.7}}, {}), "/l?work_id=" + id_text + "&progress=1.0000"},
      {lore_address("/l", {{.work = work, .progress = -0.2}}, {}), "/l?work_id=" + id_text + "&progress=0.0000"},
  };
  for (const auto& [address, expected] : cases) EXPECT_EQ(address, expected);
}

TEST(Addresses, NoTextFromOutsideLeadsElsewhere) {
  EXPECT_EQ(segment("a b/c?"), "a+b%2Fc%3F");
  EXPECT_EQ(segment("..."), "...");
  EXPECT_EQ(segment("%2e%2e"), "%252e%252e");
  for (const char* text : {"", ".", ".."}) {
    try {
      segment(text);
      ADD_FAILURE() << text;
    } catch (const ApiError& error) {
      EXPECT_EQ(error.error(),
                (core::CoreError{ErrorCategory::not_found, "unexpected HTTP 404", {}, core::Cause::not_accepted}));
    }
  }
}

}  // namespace
