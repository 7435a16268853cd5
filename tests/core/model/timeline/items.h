#pragma once
#include <string>
#include <vector>

#include "core/base/time.h"
#include "core/base/words.h"
#include "core/model/timeline/rows.h"

namespace support {

inline core::Id numbered(int number) { return core::Id::parse("01900000-0000-7000-8000-" + core::padded(number, 12)); }
inline int number_of(const core::Id& id) { return std::stoi(id.text().substr(24)); }

// About the book that is called by this letter; about none for a blank.
inline model::FeedItem item(model::FeedItemKind kind, char book = 'A', model::FeedItemDetail detail = {},
                            model::ProfileSummary actor = {"ann", "Ann Lee"}) {
  model::FeedItem made{
      {}, std::move(actor), {}, "2025-03-07T12:00:00Z", std::move(kind), model::Engagement(), std::move(detail)};
  if (book != ' ') made.work = {numbered(book), {book}};
  return made;
}

// Their ids are numbered from 1.
inline std::vector<model::TimelineRow> rows_of(const std::vector<model::FeedItem>& items) {
  model::FeedPage page{{items}};
  for (int number = 0; model::FeedItem & one : page.items) one.id = numbered(++number);
  return model::timeline_rows(page).items;
}

}  // namespace support
