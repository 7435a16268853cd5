#pragma once
#include <string>

#include "core/json/record.h"
#include "local/state.h"

namespace local {

// The same answer in the words of a service that was written anew from the same agreement: by the other name where two
// are allowed, without what may be left out, and with fields, words and rows that came later.
std::string rephrased(const json::Type& type, const std::string& answer);

template <class Record>
std::string encoded(const State& state, const Record& record) {
  std::string answer = json::encode(record);
  return state.rephrases ? rephrased(json::TypeOf<Record>::get(), answer) : answer;
}

}  // namespace local
