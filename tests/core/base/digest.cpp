/*
 * Checks SHA-256 and the three modes of BLAKE3 (plain, keyed, with a derived key) against known
 * results, and that adding the input in pieces gives the same digest as hashing it whole.
 */
#include "core/base/digest.h"

#include <gtest/gtest.h>

using namespace core;

// Inputs of the published BLAKE3 vectors: 0, 1, ... 250, 0, 1, ...
static std::string vector_input(std::size_t size) {
  std::string bytes(size, '\0');
  for (std::size_t at = 0; at < size; ++at) bytes[at] = static_cast<char>(at % 251);
  return bytes;
}

TEST(Digest, MeetsThePublishedVectors) {
  EXPECT_EQ(hex(sha256("abc")), "ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad");
  EXPECT_EQ(hex(blake3("")), "af1349b9f5f9a1a6a0404dea36dcc9499bcb25c9adc112b7cc9a93cae41f3262");
  EXPECT_EQ(hex(blake3(vector_input(1))), "2d3adedff11b61f14c886e35afa036736dcd87a74d27b5c1510225d0f592e213");
  EXPECT_EQ(hex(blake3(vector_input(1024))), "42214739f095a406f3fc83deb889744ac00df831c10daa55189b5d121c855af7");

  Digest key;
  // The key is exactly the 32 characters of this text; its closing NUL is left out.
  std::copy_n("whats the Elvish word for friend", 32, key.begin());
  EXPECT_EQ(hex(Blake3::keyed(key).digest()), "92b2b75604ed3c761f9d6f62392c8a9227ad0ea3f09573e783f1498a4ed60d26");
  EXPECT_EQ(hex(Blake3::derive_key("BLAKE3 2019-12-27 16:29:52 test vectors context").digest()),
            "2cc39783c223154fea8dfb7c1b1660f2ac2dcbd1c1de8277b0b0dd39b7e50d7d");
}

TEST(Digest, IsTheSameForAnyPieces) {
  const std::string bytes = vector_input(300'000);
  Blake3 hash;
  // Pieces of 1, 4, 13, 40, ... bytes end at ever different places within the blocks of the hash.
  // The twelfth would have 265,720 bytes, but substr ends it after the 167,146 that remain.
  for (std::size_t at = 0, size = 1; at < bytes.size(); at += size, size = size * 3 + 1) {
    hash.add(std::string_view(bytes).substr(at, size));
  }
  EXPECT_EQ(hash.digest(), blake3(bytes));
}

TEST(Digest, RandomBytesDiffer) { EXPECT_NE(random_bytes(32), random_bytes(32)); }
