#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/devices/volume/files.h"
#include "core/model/devices/book.h"

// The text file to which a Kindle appends every highlight, note and bookmark, in the language of its menus. It is no
// book: with it all highlights would be removed.
namespace kindle::clippings {

constexpr std::string_view path = "documents/My Clippings.txt";
bool is_clippings_file(std::string_view path);  // by that name, in any folder
// Its name is in that language too. So any other text among the documents is known by how it begins, and there are two
// once the language has changed.
std::vector<std::string> files(devices::ReaderFiles& storage, const core::Stop& stop);
std::string read(devices::ReaderFiles& storage, const core::Stop& stop);  // all of them

// Of one book, which is known by its title, or of all. Entries that cannot be read are left out, and so are the earlier
// versions of a highlight or note that was changed. Where none can be read, each is there as `unreadable`.
constexpr std::string_view unreadable = "unreadable";  // the `other_kind`
std::vector<model::DeviceAnnotation> to_annotations(std::string_view file,
                                                    const std::optional<model::DeviceBook>& book = {});

// Whether one holds the other, or begins within it: a highlight whose ends were moved. Both have text.
bool is_one_passage(std::string_view one, std::string_view other);
// Whether one is the other, edited: several notes may lie at one place.
bool is_same_note(std::string_view one, std::string_view other);
bool is_page(std::string_view text);                     // "5", "A-3", "iv", "5-6"
std::string_view first_page(std::string_view pages);     // "5" of "5-6"
std::string_view without_notice(std::string_view text);  // that the rest of it, or all, was withheld

std::optional<std::string> parse_date(std::string_view field);  // "2022-03-12T14:05:06", in no time zone

}  // namespace kindle::clippings
