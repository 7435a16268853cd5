/*
 * Checks how typed or opened links are turned into targets: pages to share, club invitations and
 * widget links. Each table pairs a link with the target it must give, or with none when it must be
 * refused. Page links are also checked backwards, since a target's path has to parse to the same
 * target.
 */
#include "core/model/social/share.h"

#include <gtest/gtest.h>

using namespace model;

namespace {

// The code has exactly 16 characters; one fewer is refused below.
const std::string id = "01900000-0000-7000-8000-00000000000a", code = "Ab_-567890123456";

TEST(Share, LinksLeadToPages) {
  using Target = std::optional<ShareTarget>;
  const struct {
    std::string link;
    Target target;
  } cases[] = {
      {"https://quarrendel.example/works/" + id, ShareTarget{ShareTarget::work, id}},
      {"works/01900000-0000-7000-8000-00000000000A/?from=mail#top", ShareTarget{ShareTarget::work, id}},
      {" quarrendel://lists/" + id + " ", ShareTarget{ShareTarget::list, id}},
      {"https://quarrendel.example/@Ann_Lee", ShareTarget{ShareTarget::profile, "ann_lee"}},
      {"https://quarrendel.example/clubs/join/" + code + "/", ShareTarget{ShareTarget::club_invite, code}},
      {"/clubs/" + id, ShareTarget{ShareTarget::club, id}},
      {"/clubs/join/" + code + "/more", {}},
      {code, {}},
      {"https://quarrendel.example", {}},
      {"https://quarrendel.example/works/" + id + "/more", {}},
      {"works/01900000000070008000000000000000", {}},
      {"authors/" + id, {}},
      {"/@no", {}},
      {"", {}},
  };
  for (const auto& [link, target] : cases) {
    EXPECT_EQ(parse_share_link(link), target) << link;
    const std::string path = target ? target->path() : "";
    // A refused link gives an empty path here, which must be refused as well.
    EXPECT_EQ(parse_share_link(path), target) << path;
  }
}

TEST(Share, AnInvitationMayBeABareCode) {
  // A bare code is enough here, whereas parse_share_link refuses it because nothing says what it
  // leads to.
  EXPECT_EQ(parse_club_link(' ' + code), code);
  EXPECT_EQ(parse_club_link("x/clubs/join/" + code + "?a"), code);
  EXPECT_FALSE(parse_club_link("x/clubs/join/" + code.substr(1)));
}

TEST(Share, WidgetsLinkToBooksAndGoals) {
  // Only the app's own scheme counts: the same goal path under https gives none, and so does an
  // empty host before it.
  const struct {
    std::string link;
    std::optional<WidgetLink> target;
  } cases[] = {
      {"quarrendel://books/" + id, WidgetLink{WidgetLink::book, id}},
      {"quarrendel://works/" + id + "/?x", WidgetLink{WidgetLink::work, id}},
      {"quarrendel://goal/", WidgetLink{WidgetLink::reading_goal}},
      {"quarrendel://review", WidgetLink{WidgetLink::daily_review}},
      {"quarrendel://review/extra", {}},
      {"quarrendel:///goal", {}},
      {"https://quarrendel.example/goal", {}},
  };
  for (const auto& [link, target] : cases) EXPECT_EQ(parse_widget_link(link), target) << link;
}

}  // namespace
