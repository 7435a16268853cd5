#pragma once
#include <filesystem>
#include <functional>
#include <memory>
#include <string>

#include "core/features/context.h"
#include "core/features/reader/epub_file.h"
#include "core/model/progress.h"
#include "core/model/reader/open_book.h"

namespace features {

// A book that the reader can show.
struct OpenedBook {
  core::Id id;
  std::string title;
  std::filesystem::path path;
  model::ReaderFormat format{};
  std::shared_ptr<const EpubFile> epub;  // nothing: a PDF
};

// Downloads the book or converts it when this computer has no file that the reader can show. Throws what to tell the
// reader of a book that can't be opened.
OpenedBook open_book(const Context& context, service::Account& account, const core::Id& book,
                     const std::function<void(model::Progress)>& report, const core::Stop& stop);

}  // namespace features
