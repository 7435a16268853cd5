#pragma once
#include <atomic>
#include <cstdlib>
#include <filesystem>
#include <stop_token>

#include "core/base/clock.h"
#include "core/base/guarded.h"
#include "core/base/sqlite.h"
#include "local/sample/catalog.h"

namespace local {

// What all subjects of the service share. Whatever must outlive a restart lies in the database; each subject makes its
// own tables where they are missing, and rows name the reader whose they are. A table keeps its columns once it has
// been released, so that older files go on working: what is new gets a table of its own.
struct State {
  State(const std::filesystem::path& file, const core::Clock& clock) : clock(clock), database(file) {}

  const sample::Catalog& catalog() const {
    static const sample::Catalog empty;
    return has_sample_world ? sample::catalog() : empty;
  }

  const core::Clock& clock;
  std::atomic<bool> has_sample_world = false;
  std::atomic<bool> rephrases = std::getenv("QVL_REPHRASE") != nullptr;  // see rephrase.h
  core::Guarded<core::Database> database;  // locked for a moment, never while a request's body is read
  std::stop_source end;                    // asked to stop when the service goes: every wait must end then
};

}  // namespace local
