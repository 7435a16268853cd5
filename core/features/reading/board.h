#pragma once
#include <vector>

#include "core/features/reading/shelved_works.h"
#include "core/model/reading/board.h"
#include "core/service/account.h"

namespace features {

// Every book of the library, and every work on a shelf without a copy, in the column of its reading status.
std::vector<model::BoardColumn> reading_board(const service::Account& account, model::BoardSort sort);
std::vector<model::BoardColumn> reading_board(const service::Account& account, model::BoardSort sort,
                                              std::vector<ReadingEntry> works);  // only these

// The reading log of a book, the newest first.
std::vector<model::ReadingTimelineItem> reading_timeline(const service::Account& account, const core::Id& book);

}  // namespace features
