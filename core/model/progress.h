#pragma once
#include <cstdint>
#include <optional>

namespace model {

// How far a long operation has come, in whatever its step counts: bytes, books.
struct Progress {
  enum class Phase {
    pushing,
    pulling,
    hashing,
    uploading,
    finishing,
    scanning,
    transferring,
    converting,
    downloading,
    done
  };
  Phase phase{};
  std::uint64_t done = 0;
  std::optional<std::uint64_t> total;

  bool operator==(const Progress&) const = default;
};

}  // namespace model
