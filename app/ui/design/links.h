#pragma once
#include <optional>
#include <string>
#include <string_view>

// Which addresses may leave the program.
namespace app {

// As it may be opened: http or https with a host. Nothing for anything else.
std::optional<std::string> webLink(std::string_view address);
// Of a book's link: also mail, with nothing but address, subject and text.
std::optional<std::string> bookLink(std::string_view address);
std::string linkDestination(std::string_view address);  // its host, or the address of a mail

struct LinkQuestion {
  std::string message, button;
};
LinkQuestion askBeforeOpening(std::string_view address);  // a link out of a book

// A mail that the reader goes on with.
std::string mailDraft(std::string_view subject, std::string_view text);

}  // namespace app
