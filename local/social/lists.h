#pragma once
#include "core/model/social/reviews.h"
#include "local/routes.h"
#include "local/social/community.h"

// Books in an order of a reader's own, each with a note. The viewer is who acts.
namespace local::social {

struct KeptList {
  std::int64_t number = 0;
  Id reader;
  model::BookList list;
};
// Of one reader, or of all: those that the viewer sees, newest first.
std::vector<KeptList> seen_lists(const Community& community, const Id& reader = {});
std::vector<model::ListItem> list_items(const Community& community, const Id& list);  // in their order

model::BookList create_list(const Community& community, const model::CreateList& wish);
model::ListItem put_list_item(const Community& community, const Id& list, const Id& work,
                              const model::PutListItem& wish);

void add_lists(Routes& routes);

}  // namespace local::social
