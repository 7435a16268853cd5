/*
 * Runs a table of addresses through webLink, bookLink and linkDestination, then checks the mail
 * draft built from a subject and a body. Each row holds one input and its three expected results,
 * so the strict rule for web pages, the wider one for books and the named destination are compared
 * on the same address.
 */
#include "app/ui/design/links.h"

#include <gtest/gtest.h>

namespace app {

TEST(Links, OnlyWebPagesAndFromBooksAlsoMailsMayBeOpened) {
  const struct {
    const char* address;
    // An empty optional means the address is refused. The destination is worked out separately:
    // the javascript row is refused by both rules and still names example.org.
    std::optional<std::string> web, book;
    std::string destination;
  } cases[] = {
      {" https://example.org/a b\n", "https://example.org/a%20b", "https://example.org/a%20b", "example.org"},
      {"HTTP://Example.org:80/x?y#z", "HTTP://Example.org:80/x?y#z", "HTTP://Example.org:80/x?y#z", "Example.org"},
      {"https://bank.example@evil.example/", "https://bank.example@evil.example/", "https://bank.example@evil.example/",
       "evil.example"},
      {"https://[::1]:8080/", "https://[::1]:8080/", "https://[::1]:8080/", "[::1]"},
      {"https://\u0430pple.com/", "https://\u0430pple.com/", "https://\u0430pple.com/", "xn--pple-43d.com"},
      {"https://a\u2024b\uFF0F.example/", {}, {}, ""},
      {"https:///path", {}, {}, ""},
      {"https:example.org", {}, {}, ""},
      {"javascript://example.org/%0Aalert(1)", {}, {}, "example.org"},
      {"file:///etc/passwd", {}, {}, ""},
      {"tel:123", {}, {}, ""},
      {"example.org", {}, {}, ""},
      {"", {}, {}, ""},
      {"mailto", {}, {}, ""},
      {"mailto:", {}, {}, ""},
      {"mailto:?subject=x", {}, {}, ""},
      {"MAILTO:ann%40example.org?cc=eve@example.org&Subject=Hi%20there&attach=/etc/passwd&body=a%26b",
       {},
       "MAILTO:ann%40example.org?Subject=Hi%20there&body=a%26b",
       "ann@example.org"},
      {"mailto:a@b.c?%61ttach=/etc/passwd", {}, "mailto:a@b.c", "a@b.c"},
      {"mailto:a%FF@b.c", {}, "mailto:a%FF@b.c", "a%FF@b.c"},
      {"mailto:a%", {}, "mailto:a%25", "a%"},
      {"https://example.org/50%off?a=%20%f", "https://example.org/50%25off?a=%20%25f",
       "https://example.org/50%25off?a=%20%25f", "example.org"},
  };
  // Of a mail's fields only Subject and body stay, whatever their case. A percent sign that starts
  // no valid escape becomes %25, so "50%off?a=%20%f" turns into "50%25off?a=%20%25f".
  for (const auto& one : cases) {
    EXPECT_EQ(webLink(one.address), one.web) << one.address;
    EXPECT_EQ(bookLink(one.address), one.book) << one.address;
    EXPECT_EQ(linkDestination(one.address), one.destination) << one.address;
  }
}

TEST(Links, ADraftKeepsItsTextWhole) {
  // An unescaped "&" in the subject would start another field of the address.
  EXPECT_EQ(mailDraft("50% & more", "a=b?\nc"), "mailto:?subject=50%25%20%26%20more&body=a%3Db%3F%0Ac");
}

}  // namespace app
