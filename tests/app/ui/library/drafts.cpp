#include "app/ui/library/drafts.h"

#include "app/ui/social/comments_model.h"
#include "app/ui/social/composer.h"
#include "tests/app/ui/screen.h"

namespace app {
namespace {

struct HalfWritten : Screen {
  struct Forms {
    std::shared_ptr<ReviewComposerModel> review;
    std::shared_ptr<CommentsModel> comments;
    std::shared_ptr<MetadataEditor> details;
  };
  Forms open(LibraryModel& at) {
    at.navigation.goTo({}), loop.run_steps();
    at.get<Reviews>().page(fakes::id(900))->compose();
    at.get<Conversations>().open({.id = fakes::id(500), .author = {"ann", "Ann"}, .comments_enabled = true}, 0);
    at.browse.selectedBooks = Ids{book(1)};
    loop.run_steps();
    return {at.get<Reviews>().composer, at.get<Conversations>().sheet, at.editing.editor};
  }
  void pause() { computer.wait(Drafts::pause), loop.run_steps(); }
};

TEST_F(HalfWritten, TextsAreThereAgainAfterACrashUntilTheyAreGivenUp) {
  const Forms before = open(library);
  before.review->body = "It begins", before.review->halfStars = 9;
  before.comments->replyingTo = model::Comment{.id = fakes::id(501), .review_id = fakes::id(500), .body = "Why?"};
  before.comments->draft = "Because";
  before.details->draft.edit([](auto& draft) { draft.title = "The Salt Roads"; });
  before.details->newTag = "travel";
  pause();

  fakes.library.books[0].metadata.publisher = "Sea Press";  // on another computer
  AppModel next(fakes.clients(), computer.surroundings());
  loop.run_steps();
  const Forms after = open(*next.library.peek());
  EXPECT_EQ(*after.review->body + std::to_string(after.review->halfStars.peek().value_or(0)), "It begins9");
  EXPECT_EQ(*after.comments->draft + " / " + after.comments->replyingTo->body, "Because / Why?");
  EXPECT_EQ(after.details->draft->title + ", " + after.details->draft->publisher.value_or(""),
            "The Salt Roads, Sea Press");
  EXPECT_EQ(*after.details->tags, (std::vector<std::string>{"sea", "travel"}));

  next.library.peek()->get<Reviews>().composer = nullptr;
  after.comments->discardDraft(), after.details->revert();
  pause();
  EXPECT_EQ(fakes.drafts.kept, (std::map<std::string, std::string>()));
}

TEST_F(HalfWritten, WhatIsGivenUpWhileItIsBeingStoredDoesNotComeBack) {
  const Forms forms = open(library);
  forms.details->draft.edit([](auto& draft) { draft.title = "The Salt Roads"; });
  pause();
  const auto stored = std::exchange(fakes.drafts.kept, {});  // once other edits have been written
  forms.details->revert();
  fakes.drafts.kept = stored;
  pause();
  EXPECT_EQ(fakes.drafts.kept, (std::map<std::string, std::string>()));
}

TEST_F(HalfWritten, ACommentWhoseAnswerWasLostIsSentUnderItsOldKey) {
  fakes.library.hold("postComment");
  const Forms before = open(library);
  before.comments->draft = "Because", before.comments->post();
  const core::Id key = before.comments->rows().at(0).comment.id;
  pause();

  AppModel next(fakes.clients(), computer.surroundings());
  loop.run_steps();
  const auto rows = open(*next.library.peek()).comments->rows();
  ASSERT_EQ(rows.size(), 1u);
  EXPECT_EQ(rows[0].comment.id, key);
  EXPECT_EQ(rows[0].delivery, Delivery::failed);
  fakes.library.release("postComment");
}

}  // namespace
}  // namespace app
