#pragma once
#include "core/features/context.h"
#include "core/model/library/format.h"
#include "core/model/reader/open_book.h"

namespace features {

// Whether the reader can open the book, as far as it is known here.
model::ReaderSupport reader_support(service::Account& account, const core::Id& book);

// The same after asking the service for the book's reading copy, which it makes when there is none. `retry`: also when
// it failed before.
model::ReaderSupport fetch_reading_copy(const Context& context, service::Account& account, const core::Id& book,
                                        bool retry, const core::Stop& stop);

bool is_read_from_copy(const std::optional<model::BookFormat>& format);

struct StillPreparing : core::Failure {
  StillPreparing();
};
[[noreturn]] void refuse(const model::ReaderSupport& support);  // to open a book of which this is the verdict

core::Failure friendly(const core::Failure& failure);  // as the reader words what the service refuses

}  // namespace features
