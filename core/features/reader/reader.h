#pragma once
#include <memory>
#include <string>

#include "core/features/reader/opening.h"
#include "core/interface/reader.h"

namespace features {

// The open book as its window uses it. `device_name` stands with the places that are saved.
std::shared_ptr<interface::ReaderBook> make_reader_book(const Context& context,
                                                        std::shared_ptr<service::Account> account, OpenedBook book,
                                                        std::string device_name);

}  // namespace features
