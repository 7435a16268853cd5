/*
 * Runs the vote on a club's next book, from the requests to the sheets. The last answer is kept as
 * it came, and poll() lays the reader's own votes over it, so a tick shows while its request is
 * still on the way. Votes go out through the library's wishes; opening, nominating, withdrawing
 * and closing go through change(), which takes the answer as the new state and tells the club's
 * listeners. Next to each answer stands the moment it was asked for, so that the wishes can weigh
 * newer votes against it.
 */
#include "app/ui/clubs/poll.h"

#include <algorithm>

#include "app/ui/clubs/views.h"
#include "app/ui/design/emblem.h"
#include "app/ui/design/looks.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/window_toasts.h"
#include "app/ui/library/work_picker.h"
#include "app/ui/social/form_sheet.h"
#include "core/interface/clubs.h"
#include "core/model/social/optimistic.h"

namespace app {

using core::Id;
using model::ClubPollData;
using model::PollState;
using Poll = std::shared_ptr<ClubPollModel>;

// Nothing is loaded here; the sheet does that when it appears. The subscription loads the poll
// again after a change to this club, this model's own votes included. It is set up before
// refresh_, in the order of the class, so it must not be called back during construction.
ClubPollModel::ClubPollModel(ClubsModel& clubs, Id club)
    : clubID(std::move(club)),
      clubs_(clubs),
      changes_(clubs.onChange(clubID, [this] { load(); })),
      refresh_(
          [this] {
            // Taken before the request leaves. If the moment is 5 here and the reader ticks a box
            // at 6, the answer is still filed under 5 and counts as older than the tick.
            asking_ = clubs_.library.wishes.now();
            return clubs_.client.clubPoll(clubID, clubs_.social.myHandle());
          },
          [this](core::Result<std::optional<ClubPollData>> answer) { take(std::move(answer)); }) {
  // The old keeper goes before the fields are emptied, as it is bound to the note and could take
  // the blank for the reader's edit. A new one starts when a search is set, with a draft key for
  // each club.
  nominating.react([this] {
    note_keeper_.reset();
    nominationNote = "", nominationIssue = "";
    if (nominating.peek())
      note_keeper_.emplace().keep(library(), "nomination/" + clubID.text(), {nominationNote.bind()});
  });
}

// An answer without a poll is a success too: it sets `loaded` and empties said_, which the sheet
// shows as no open poll. A failure leaves said_, asked_ and `loaded` alone, so a poll already on
// show stays there and the error is reported beside it.
void ClubPollModel::take(core::Result<std::optional<ClubPollData>> answer) {
  failed = answer ? std::nullopt : std::optional(answer.error());
  if (!answer)
    return loaded.peek() ? clubs_.failed("load the poll", answer.error()) : void();  // else the sheet says so
  loaded = true;
  said_ = std::move(*answer), asked_ = asking_;
}

// The poll as the reader should see it, made afresh from the last answer and the wishes at each
// call. If the votes agree with the answer, it is returned untouched. The comparison counts order
// as well, so {a, b} against {b, a} goes through the preview.
std::optional<ClubPollData> ClubPollModel::poll() const {
  if (!*said_) return {};
  // If the answer has {a} and the reader wants {a, c}, but c has been withdrawn, the erase below
  // leaves {a} and the answer stands as it is.
  std::vector<Id> votes = clubs_.library.wishes.shown(clubVotesKey(said_->id), said_->my_votes, asked_);
  std::erase_if(votes, [this](const Id& vote) {  // for what has been withdrawn since
    return std::ranges::find(said_->nominations, vote, &model::ClubNomination::id) == said_->nominations.end();
  });
  return votes == said_->my_votes ? *said_ : model::votes_preview(**said_, votes);
}

// The note and the search text count only while a book is being nominated. Both the presenter and
// the nomination sheet ask this before they let go of input.
bool ClubPollModel::hasInput() const {
  return (*nominating && (!nominationNote->empty() || !nominating->text->empty())) ||
         (*schedule && schedule->hasInput());
}

// Starts from poll() and not from said_, so that quick ticks add up: with a in the answer and b
// just ticked, ticking c asks for {a, b, c}. The wish carries the full list, not the single
// change.
void ClubPollModel::toggle(const Id& nomination) {
  const auto shown = poll();
  if (!shown || !shown->can_vote) return;
  std::vector<Id> votes = shown->my_votes;
  if (!std::erase(votes, nomination)) votes.push_back(nomination);
  clubs_.library.wishes.want(clubVotesKey(shown->id), votes,
                             {std::string(phrase(model::OptimisticAction::vote)),
                              [&clubs = clubs_, club = clubID, id = shown->id, votes] {
                                // Works on the clubs model and copies of the ids, not on `this`,
                                // because the vote may go out after the sheet and its model have
                                // gone.
                                return clubs.client.setClubVotes(club, id, votes, clubs.social.myHandle());
                              },
                              [&clubs = clubs_, club = clubID](const core::Result<ClubPollData>& answer) {
                                // A refusal makes the listeners load again too, since the poll may
                                // no longer be what the reader voted on. If the service is
                                // unavailable, no load is started.
                                if (answer || answer.error().category != core::ErrorCategory::unavailable)
                                  clubs.changed(club);
                              }});
}

// Callers check isWorking first, as nothing here does. With two writes at once, the first answer
// would clear the flag while the second was still out.
void ClubPollModel::change(core::Call<ClubPollData> call) {
  isWorking = true;
  // Holds the model weakly: the write goes on when the sheet is closed, and the club's listeners
  // still hear of it. The moment is taken as the write starts, so votes made while it is out count
  // as newer than its answer.
  clubs_.write(std::move(call), [&clubs = clubs_, club = clubID, self = weak_from_this(),
                                 asked = clubs_.library.wishes.now()](const core::Result<ClubPollData>& answer) {
    const auto model = self.lock();
    if (model) model->isWorking = false;
    if (!answer) {
      const core::CoreError& error = answer.error();
      // A conflict during a nomination is shown in its sheet, which stays open for another choice.
      // Other errors, and a conflict that asks for a profile, go to the common handler.
      const bool isRefused = error.category == core::ErrorCategory::conflict && !error.is_profile_required();
      if (!isRefused || !model || !model->nominating.peek()) return clubs.social.handle(error);
      model->nominationIssue = readable(error);
      return model->load();  // another member may have been first
    }
    // This reaches the model's own subscription as well and can start a load, so the cancel has to
    // come after it. Otherwise that load could replace the answer of the write.
    clubs.changed(club);
    if (!model) return;
    model->refresh_.cancel();  // its answer is older
    model->said_ = *answer, model->asked_ = asked;
    // Closes the nomination sheet and sets off the reaction in the constructor, which drops the
    // note and its keeper. After a failure this line isn't reached, so the note is kept.
    model->nominating = nullptr;
  });
}

void ClubPollModel::open() {
  if (!isWorking) change(clubs_.client.openClubPoll(clubID, {}, clubs_.social.myHandle()));
}

// Setting the property is what opens the sheet. Each nomination gets a new search, so no text is
// left from the last one.
void ClubPollModel::startNominating() {
  nominating = std::make_shared<WorkSearch>(clubs_.library.clients.catalog_search);
}

// Looks through the last answer first, so a book known to be in the poll gets its message without
// a request. For a new book the empty string clears an earlier message. Another member can still
// be quicker than this check, which is why change() deals with a conflict too.
void ClubPollModel::nominate(const Id& work) {
  if (!*said_ || isWorking) return;
  const auto& all = said_->nominations;
  const auto known = std::ranges::find(all, work, [](const auto& one) { return one.work.id; });
  nominationIssue = known == all.end() ? "" : "“" + known->work.title + "” is already in the poll.";
  if (known == all.end())
    change(clubs_.client.nominateForClubPoll(clubID, said_->id, work, nominationNote, clubs_.social.myHandle()));
}

// The button was drawn from an earlier state, so the permission is asked again when it is pressed.
// The same goes for close() and makePick().
void ClubPollModel::withdraw(const Id& nomination) {
  if (*said_ && !isWorking && said_->can_withdraw(nomination))
    change(clubs_.client.withdrawClubNomination(clubID, said_->id, nomination, clubs_.social.myHandle()));
}

void ClubPollModel::close() {
  if (*said_ && !isWorking && said_->can_organise)
    change(clubs_.client.closeClubPoll(clubID, said_->id, {}, clubs_.social.myHandle()));
}

// Sends nothing to the poll itself. It sets up a schedule with the book already chosen and the
// poll and nomination it came from, and setting the property opens that sheet.
void ClubPollModel::makePick(const model::ClubNomination& nomination) {
  if (!*said_ || !said_->can_organise) return;
  schedule = std::make_shared<ClubScheduleModel>(clubs_, clubID, ClubScheduleModel::FromPoll{said_->id, nomination.id});
  schedule->choose(nomination.work.id, nomination.work.title, nomination.authors);
}

// --- The sheets

static View ClubNominationRowView(const Poll& model, const ClubPollData& poll, const model::ClubNomination& one) {
  const bool isOpen = poll.state == PollState::open, isApproved = poll.approves(one.id);
  // Copies the id, because `one` belongs to a poll value that ends with this drawing. The box and
  // the row's own action share it; toggle() checks can_vote itself, so the action needs no
  // disabled state.
  const Action toggle = [model, id = one.id] { model->toggle(id); };
  const View box = Button(Icon(isApproved ? "checkmark.square.fill" : "square")
                              .font(Title2)
                              .color(isApproved ? QvlColor::accent : QvlColor::inkTertiary),
                          toggle)
                       .label(isApproved ? "Approved" : "Not approved")
                       .disabled(!poll.can_vote || !isOpen);
  // The list may be empty, and front() on an empty one is undefined.
  const auto author = one.authors.empty() ? std::nullopt : std::optional(one.authors.front());
  const BookCover cover{
      .work = one.work.id, .title = one.work.title, .author = author, .width = 40, .showsTitle = false};
  const View buttons = HStack(
      {.gap = 16},
      {If(poll.can_withdraw(one.id),
          [&] { return Button("Withdraw", [model, id = one.id] { model->withdraw(id); }).weight(Weight::medium); }),
       If(poll.can_organise && isOpen, [&] {
         return Button("Make It the Next Pick", [model, one] { model->makePick(one); }).weight(Weight::semibold);
       })});
  // While the poll is open, a tie hides the crown, as nobody leads. Once it is closed, the winner
  // has it even if the votes were tied.
  const View lines =
      VStack({.gap = 3, .align = Leading},
             {HStack({Text(one.work.title).font(Subheadline, Weight::semibold).color(QvlColor::ink),
                      If(poll.winner_nomination_id == one.id && !(isOpen && poll.tied),
                         [&] { return ClubChip(isOpen ? "Leading" : "Winner", "crown").fixed(); })}),
              If(author, [](const std::string& name) { return Text(name); }),
              If(one.note && !one.note->empty(), [&] { return Text(*one.note).italic().fixed(false, true); }),
              Text(counted(one.approvals, "vote"))
                  .weight(Weight::semibold)
                  .equalDigits()
                  .color(isApproved ? QvlColor::accent : QvlColor::inkSecondary),
              Text("Nominated by " + one.nominated_by.display_name).font(Caption2),
              buttons.font(Caption2).color(QvlColor::accent)});
  return HStack({.gap = 12, .align = Top},
                {box, View(cover).frame(40, 60).silent(), lines.font(Caption).color(QvlColor::inkSecondary), Spacer()})
      .buttonLook(PlainButton)
      .padding(Vertical, 8)
      .role(Role::group)
      .label(one.work.title)
      .action(isApproved ? "Remove approval" : "Approve", toggle)
      .with(qvlRule())
      .id(one.id.text());
}

static View ClubPollContent(const Poll& model) {
  const auto poll = model->poll();
  // Used twice: in the empty state, where there is no poll to ask about permissions, and below a
  // closed poll, where only an organiser gets it.
  const View next = If(!poll || poll->can_organise, [&] {
    return Button(Label("Open a Poll", "checklist"), [model] { model->open(); }).with(qvlPill({.prominent = true}));
  });
  // `loaded` tells "there is no poll" from "not known yet". In the second case the sheet stays
  // blank until the first answer, or shows the error if that load failed.
  if (!poll && model->loaded)
    return EmptyState("checklist", "No poll open", "Open one and members nominate and vote for the next book.", next);
  if (!poll)
    return If(*model->failed, [&](const core::CoreError& error) {
      return EmptyState("exclamationmark.icloud", "Couldn't load the poll", readable(error),
                        Button("Try Again", [model] { model->load(); }));
    });
  const bool isOpen = poll->state == PollState::open;
  // A closed poll without a tie keeps no room for the chip, since its votes no longer change.
  const View chip = ClubChip("Tied at the top", "equal.circle");
  // Keeps its room: a vote moves nothing that is clicked next.
  const View tie = poll->tied ? chip : If(isOpen, [&] { return chip.silent().opacity(0); });
  const View header = VStack(
      {.gap = 4, .align = Leading},
      {Text(isOpen ? "Vote for every book you'd happily read" : "The poll is closed").serif(Title).color(QvlColor::ink),
       Text(poll->voters == 1 ? "1 member has voted" : std::to_string(poll->voters) + " members have voted")
           .font(Subheadline)
           .color(QvlColor::inkSecondary),
       tie});
  const auto nominate = [&] {
    return Button(Label("Nominate a Book", "plus"), [model] { model->startNominating(); })
        .with(qvlPill({.prominent = true}));
  };
  const auto close = [&] { return Button("Close Without a Pick", [model] { model->close(); }).with(qvlPill()); };
  return VStack(
             {.gap = 16, .align = Leading},
             {header,
              VStack({.gap = 0}, {ForEach(poll->nominations,
                                          [&](const auto& one) { return ClubNominationRowView(model, *poll, one); })}),
              If(isOpen,
                 [&] { return HStack({If(poll->can_nominate, nominate), Spacer(), If(poll->can_organise, close)}); }),
              If(!isOpen, [&] { return next; })})
      .fillWidth(Leading);
}

namespace {

struct NominationSheet {
  Poll model;
  std::shared_ptr<WorkSearch> search;

  View body() const {
    static constexpr char hint[] = "A note for the club";
    const auto choose = [model = model](const model::CatalogHit& hit) { model->nominate(hit.work_id); };
    const View note = Field(model->nominationNote.bind(), {.hint = hint, .from = 2, .to = 8, .plain = true})
                          .disabled(model->isWorking);  // it has gone out, and what came now would be lost
    const auto issues = model::issues_of(model::clean_nomination_note(*model->nominationNote));
    // Cancel is the only button, because choosing a book already sends the nomination. The sheet
    // closes by itself when that succeeds.
    return FormSheet("Nominate a Book",
                     {Section("Book",
                              {WorkPicker{*search, choose}, If(!model->nominationIssue->empty(),
                                                               [&] { return IssueLabel(model->nominationIssue); })},
                              "The book you choose is nominated at once, with the note below."),
                      Section("Why this one? (optional)", {FormField({}, note.label(hint)), IssueOf(issues, "note")})},
                     {Button("Cancel", dismiss, ButtonRole::cancel)})
        .frame(Ideal, 520)
        .guardInput(model->hasInput());
  }
};

}  // namespace

View ClubPollSheet::body() const {
  // The two inner sheets are open as long as `schedule` or `nominating` holds something, so the
  // model opens and closes them by assignment.
  return FormSheet("Next Book", {ClubPollContent(model)}, {Button("Done", dismiss, ButtonRole::cancel)})
      .frame(Ideal, 560)
      .pinned(Bottom, SheetToasts{model->library()})
      .task([this] { model->load(); })
      .sheet(model->schedule.bind(), [](const auto& schedule) { return ClubScheduleSheet{schedule}; })
      .sheet(model->nominating.bind(), [model = model](const auto& search) { return NominationSheet{model, search}; },
             {.width = 460});
}

void openClubPoll(ClubsModel& clubs, const Id& club) {
  const auto poll = std::make_shared<ClubPollModel>(clubs, club);
  clubs.present({.content = [poll] { return ClubPollSheet{poll}; }, .hasInput = [poll] { return poll->hasInput(); }});
}

}  // namespace app
