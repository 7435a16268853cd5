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
// Its host, or the address of a mail. A host in another script is told in ASCII: it may look like a known one.
std::string linkDestination(std::string_view address);

struct LinkQuestion {
  std::string message, button;
};
// A link out of what others wrote, whatever its words say.
LinkQuestion askBeforeOpening(std::string_view address, const std::string& from = "This book");

// A mail that the reader goes on with.
std::string mailDraft(std::string_view subject, std::string_view text);

}  // namespace app
