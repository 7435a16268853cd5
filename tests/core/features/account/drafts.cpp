/*
 * Checks that a kept draft is shown only while the account it was kept under is current, and that
 * clearing one uncovers an older text stored under another key.
 */
#include "core/interface/drafts.h"

#include "tests/core/features/desk.h"

TEST(Drafts, WaitForTheirReaderWhileAnotherIsSignedIn) {
  support::Desk desk;
  interface::DraftsClient& drafts = *desk.clients.drafts;
  const auto mine = desk.core.accounts.current();
  desk.get(drafts.keepDraft("review/1", "It begins"));
  desk.core.accounts.open(desk.folder / "another", core::Id::random());
  EXPECT_EQ(drafts.draft("review/1"), "");
  desk.core.accounts.install(mine);
  EXPECT_EQ(drafts.draft("review/1"), "It begins");
  mine->cache->set_meta("draft.review/1\n", "Once");  // of an earlier day
  desk.get(drafts.keepDraft("review/1", ""));
  EXPECT_EQ(drafts.draft("review/1"), "Once");
  // Each clearing takes away one text, so two are needed here.
  desk.get(drafts.keepDraft("review/1", ""));
  EXPECT_EQ(drafts.draft("review/1"), "");
}
