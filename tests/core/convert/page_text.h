/*
 * Joins the text of an XML page into one string for tests to compare, with HTML entities as
 * characters.
 */
#pragma once
#include <string>

#include "core/base/text.h"
#include "core/convert/markup.h"

// All text of a well-formed page, also what nobody sees.
inline std::string page_text(const std::string& page) {
  std::string text;
  formats::xml::Reader reader(page, "page");
  while (reader.next() != formats::xml::Token::finished) {
    // References unknown to html_entity go to append_text like other tokens.
    const auto character =
        reader.token() == formats::xml::Token::reference ? convert::html_entity(reader.content()) : std::nullopt;
    if (character)
      core::append(text, *character);
    else
      reader.append_text(text);
  }
  return text;
}
