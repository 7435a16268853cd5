#include "core/net/url.h"

#include <gtest/gtest.h>

namespace {

using net::Url;

TEST(Url, IsNormalised) {
  const std::pair<const char*, const char*> cases[] = {
      {"HTTPS://API.Example.ORG", "https://api.example.org/"},
      {"https://example.org:443/a/./b/../c?x=1#top", "https://example.org/a/c?x=1#top"},
      {"http://example.org:443/", "http://example.org:443/"},
      {" https://example.org/\n%7Eann/caf\u00E9 au lait ", "https://example.org/%7Eann/caf%C3%A9%20au%20lait"},
      {"https://example.org/a/%2e%2E/../../b", "https://example.org/b"},
      {"https:\\\\example.org\\a/b/..", "https://example.org/a/"},
      {"https://b\u00FCcher.example/", "https://xn--bcher-kva.example/"},
      {"http://127.1/", "http://127.0.0.1/"},
      {"http://[0:0::1]:80/", "http://[::1]/"},
      {"https://me:p@ss@example.org/", "https://me:p%40ss@example.org/"},
      {"quarrendel://callback?code=1", "quarrendel://callback?code=1"},
      {"org.example.reader:/callback", "org.example.reader:/callback"},
      {"mailto:ann@example.org", "mailto:ann@example.org"},
  };
  for (auto [given, expected] : cases) {
    auto url = Url::parse(given);
    ASSERT_TRUE(url) << given << ": " << url.error();
    EXPECT_EQ(url->text(), expected);
    EXPECT_EQ(Url::parse(expected), url);
  }
}

TEST(Url, OfNothingSoundIsRefused) {
  const std::pair<const char*, const char*> cases[] = {
      {"", "relative URL without a base"},
      {"/v1/me", "relative URL without a base"},
      {"https://", "empty host"},
      {"https://a b/", "invalid domain character"},
      {"https://example.org:99999/", "invalid port number"},
      {"https://example.org:8x/", "invalid port number"},
      {"http://127.0.0.256/", "invalid IPv4 address"},
      {"http://[::1/", "invalid IPv6 address"},
      {"http://[", "invalid IPv6 address"},
      {"http://a%2fb/", "invalid domain character"},
  };
  for (auto [given, error] : cases) {
    auto url = Url::parse(given);
    EXPECT_EQ(url ? url->text() : url.error(), error) << given;
  }
}

TEST(Url, JoinsReferences) {
  const Url base = *Url::parse("https://example.org:8443/a/b?x=1#top");
  const std::pair<const char*, const char*> cases[] = {
      {"c", "https://example.org:8443/a/c"},
      {"../c?y=2", "https://example.org:8443/c?y=2"},
      {"/c", "https://example.org:8443/c"},
      {"?y=2", "https://example.org:8443/a/b?y=2"},
      {"", "https://example.org:8443/a/b?x=1"},
      {"//files.example.org/c", "https://files.example.org/c"},
      {"http://other.example/", "http://other.example/"},
  };
  for (auto [reference, expected] : cases) EXPECT_EQ(base.join(reference)->text(), expected) << reference;
}

TEST(Url, KnowsThisComputer) {
  for (auto own : {"http://LocalHost:80/", "http://127.0.0.1/", "http://127.200.3.4/", "http://[::1]/"})
    EXPECT_TRUE(Url::parse(own)->is_loopback()) << own;
  for (auto other : {"http://10.0.0.1/", "http://127.0.0.1.example.org/", "http://localhost.example/", "http://[::2]/",
                     "http://me:127.0.0.1@example.org/", "mailto:localhost"})
    EXPECT_FALSE(Url::parse(other)->is_loopback()) << other;
}

TEST(Url, SharesItsOriginWithAllThatTheSameServerAnswers) {
  EXPECT_EQ(Url::parse("https://a.example:443/x?y#z")->origin(), "https://a.example");
  EXPECT_EQ(Url::parse("http://a.example:81/")->origin(), "http://a.example:81");
  EXPECT_EQ(Url::parse("mailto:ann@example.org")->origin(), "null");
}

TEST(Url, EncodesTextsForForms) {
  EXPECT_EQ(net::form_encode("a b/c \u00E9 x*y-z._~"), "a+b%2Fc+%C3%A9+x*y-z._%7E");
  Url url = *Url::parse("https://example.org/a");
  url.add_query("q", "a&b");
  url.add_query("n", "1");
  EXPECT_EQ(url.text(), "https://example.org/a?q=a%26b&n=1");
}

}  // namespace
