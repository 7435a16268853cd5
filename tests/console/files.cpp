// Works on book files.
#include <iostream>

#include "core/base/files.h"
#include "core/base/words.h"
#include "core/calibre/read_columns.h"
#include "core/convert/error.h"
#include "core/convert/pipeline.h"
#include "core/formats/book_file.h"
#include "core/formats/error.h"
#include "core/formats/sniff.h"
#include "core/json/record.h"
#include "tests/console/commands.h"

namespace console {
namespace {

std::string read(const std::string& path) { return core::read_file(path, formats::input_file.most); }

void info(const Arguments& arguments) {
  const auto book = formats::read_metadata(read(arguments[0]));
  std::cout << book.format.word() << ' ' << json::encode_pretty(book.metadata) << '\n';
}

void cover(const Arguments& arguments) {
  const auto cover = formats::extract_cover(read(arguments[0]));
  // Thrown before write_file, so a book without a cover leaves OUT untouched.
  if (!cover) throw std::runtime_error("the book has no cover");
  core::write_file(arguments[1], cover->bytes);
  std::cout << formats::media_type(cover->type) << ", " << cover->bytes.size() << " bytes\n";
}

// The name of the new file says its format.
void convert_book(const Arguments& arguments) {
  const std::string book = read(arguments[0]);
  // The source format is judged by the content, whatever the file is called. The target has no
  // content yet, so its name decides.
  const auto from = formats::sniff_format(book);
  const auto to = model::BookFormat::from_filename(arguments[1]);
  if (!from || !to) throw formats::FormatError::unsupported();
  // A pair of formats may have no converter; find then gives an empty one, and the error names
  // both formats.
  const auto convert = convert::find(*from, *to);
  if (!convert) throw convert::ConvertError::unsupported(*from, *to);
  const auto converted = convert(book, {}, {});
  core::write_file(arguments[1], converted.bytes);
  // What was left out doesn't fail the conversion: the new file is already written, and the parts
  // missing from it are named with their reasons.
  for (const auto& [path, reason] : converted.left_out) std::cout << "left out " << path << ": " << reason << '\n';
}

// A line for each book: its number, title and authors, its formats, the reader's stars, and when it was read.
void list_calibre(const Arguments& arguments) {
  const calibre::Library library = calibre::open(arguments[0], std::filesystem::temp_directory_path(), {});
  const auto columns = calibre::guess_read_columns(library.columns);
  for (const calibre::Book& book : library.books) {
    std::cout << book.id << ' ' << book.metadata.title;
    for (const model::Author& author : book.metadata.authors) std::cout << " / " << author.name;
    for (const calibre::BookFile& file : book.files) std::cout << ' ' << file.format.word();
    // The rating counts half stars, so 7 is shown as 3.5; dividing by 2.0 rather than 2 keeps the
    // half.
    if (book.rating) std::cout << ' ' << core::number_text(*book.rating / 2.0) << " stars";
    // A book known as read but without a day still gets the word, with nothing after it.
    if (const auto read = calibre::read(book, columns)) std::cout << " read " << read->day.value_or("");
    std::cout << '\n';
  }
}

// list_usb stands here although it is defined beside the readers, because it takes neither a
// simulated reader nor a data folder.
constexpr Command<> commands[] = {{"info", "FILE", 1, info},
                                  {"cover", "FILE OUT", 2, cover},
                                  {"convert", "FILE OUT", 2, convert_book},
                                  {"calibre", "FOLDER", 1, list_calibre},
                                  {"usb", "", 0, list_usb}};

}  // namespace

std::span<const Command<>> file_commands() { return commands; }

}  // namespace console
