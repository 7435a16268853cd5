#pragma once
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "app/paged.h"
#include "app/ui/library/drafts.h"
#include "app/ui/social/model.h"
#include "core/model/social/community_forms.h"

namespace interface {
class CommunityClient;
}

namespace app {

class Lists;

// Keys of `library.wishes`. The first two: whether it is there.
inline WishKey<bool> listKey(const core::Id& list) { return {"list/" + list.text()}; }
inline WishKey<bool> listItemKey(const core::Id& list, const core::Id& work) {
  return {"list-item/" + list.text() + '/' + work.text()};
}
inline WishKey<std::string> listNoteKey(const core::Id& list, const core::Id& work) {
  return {"list-note/" + list.text() + '/' + work.text()};
}

// The lists of one reader.
class ListsModel {
 public:
  ListsModel(Lists&, std::string handle);

  Lists& all;
  const std::string handle;
  Paged<model::BookList> pages;

  bool isMine() const;
  std::vector<model::BookList> lists() const;  // without those that were deleted
};

// One list with its books. All views of it share it: Lists::detail.
class ListDetailModel : public std::enable_shared_from_this<ListDetailModel> {
 public:
  ListDetailModel(Lists&, core::Id list);

  Lists& all;
  const core::Id listID;
  Prop<std::optional<model::BookList>> list{};

  bool isMine() const;
  bool isMoving() const { return !moves_.peek().empty(); }
  std::vector<model::ListItem> items() const;  // with the reader's wishes laid over them

  void load();
  void move(std::size_t from, std::size_t to);  // places in `items`; `to` is that afterwards
  void remove(const model::ListItem&);          // can be undone

 private:
  // By its neighbours, since books may come and go before it has its turn.
  struct Move {
    core::Id work;
    std::vector<core::Id> above;
    // Its place in `items` before and after; nothing when it has gone.
    std::optional<std::pair<std::size_t, std::size_t>> within(const std::vector<model::ListItem>& items) const;
  };
  std::vector<model::ListItem> standing() const;  // what was read, without what was removed
  void ask(Job&, const model::Cursor&, Paged<model::ListItem>::Take);
  void goOn();
  void moved(const core::Result<std::vector<model::ListItem>>&);
  void dropMoves(const core::CoreError&);

  Prop<std::deque<Move>> moves_{};  // one at a time, and nothing is read meanwhile
  bool is_sending_ = false, wants_load_ = false;
  Wishes::Moment asking_ = 0;
  Prop<Wishes::Moment> asked_{0};  // the first page

 public:
  Paged<model::ListItem> pages;
};

// Title, description and audience of a list, while they are typed.
class ListEditorModel : public std::enable_shared_from_this<ListEditorModel> {
 public:
  using Saved = std::function<void(const model::BookList&)>;  // also when the sheet has closed
  ListEditorModel(Lists&, std::optional<model::BookList> editing, Saved = {});

  const std::optional<model::BookList> editing;  // none: it is a new one
  Prop<std::string> title{}, description{};
  Prop<model::Audience> audience{model::Audience::private_};
  Prop<std::vector<core::FieldIssue>> issues{};  // none before anything was typed
  Prop<bool> isSaving{false};

  bool hasChanges() const { return !isSaving && input() != *seen_; }  // that closing would lose
  bool canSave() const { return model::validate_list(input()).empty() && !isSaving; }
  void follow(const model::BookList& now);  // in what the reader has not changed
  void save();

 private:
  model::ListInput input() const { return {title, description, *audience}; }
  void send();
  void sent(const core::Result<model::BookList>&);

  Lists& all_;
  const Saved saved_;
  Prop<model::ListInput> seen_{{"", "", model::Audience::private_}};
  bool may_be_there_ = false;  // a new list whose answer was lost
  DraftKeeper keeper_;
};

// The note of a book in a list. Its sheet closes when the service has it.
class ListNoteModel : public std::enable_shared_from_this<ListNoteModel> {
 public:
  ListNoteModel(Lists&, core::Id list, model::ListItem);

  const model::ListItem item;
  Prop<std::string> text;
  Prop<bool> isSaving{false};
  Prop<std::optional<core::CoreError>> error{};  // of the last save

  bool hasChanges() const { return !isSaving && *text != item.note; }
  void save();

 private:
  Lists& all_;
  const core::Id list_;
  DraftKeeper keeper_;
};

// Puts one work on lists of the reader's.
class AddToListModel {
 public:
  AddToListModel(Lists&, model::WorkRef, std::string handle);

  const model::WorkRef work;
  ListsModel mine;

  bool isAdded(const core::Id& list) const;  // since this was made
  void add(const core::Id& list);
  void newList();

 private:
  const Wishes::Moment opened_;
};

// Changes of the reader's lists, which arrive though their pages close, and the sheets that ask for them. Only where
// there is a community client: library.get<Lists>().
class Lists final : public AccountModel {
 public:
  explicit Lists(LibraryModel&);

  SocialModel& social;
  interface::CommunityClient& client;
  Wishes& wishes;
  Prop<int> changes{0};  // rises when the service has taken one

  FormPlace<ListEditorModel> editor{social.library, "Your list isn't saved yet."};
  FormPlace<ListNoteModel> note{social.library, "Your note isn't saved yet."};
  Prop<std::shared_ptr<AddToListModel>> addToList{};
  void edit(std::optional<model::BookList> list, ListEditorModel::Saved = {});  // none: a new one
  void openAddToList(model::WorkRef);

  std::shared_ptr<ListDetailModel> detail(const core::Id& list);
  bool stands(const model::BookList& list) const { return wishes.stands(listKey(list.id)); }
  void add(const core::Id& list, const core::Id& work);
  void remove(const model::BookList&);  // can be undone
  void changed(const core::Id& list);

 private:
  void forgetClosed();

  std::map<core::Id, std::shared_ptr<ListDetailModel>> details_;  // that are shown, or have moves to send
};

}  // namespace app
