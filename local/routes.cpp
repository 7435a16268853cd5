/*
 * Keeps handlers by method and path pattern, and finds the one for a visit. `insert` and `answer`
 * cut paths into steps alike and compare them with `fits`; the sorted key of the table settles
 * which of several fitting routes wins.
 */
#include "local/routes.h"

#include <algorithm>
#include <stdexcept>

#include "core/base/ascii.h"

namespace local {
namespace {

// Drops the leading character unseen, taking it for the slash. "/v1/books" gives "v1" and "books",
// "/a/" gives "a" and an empty step, and an empty path gives none.
std::vector<std::string> steps_of(std::string_view path) {
  std::vector<std::string> steps;
  while (!path.empty()) {
    path.remove_prefix(1);
    steps.emplace_back(path.substr(0, path.find('/')));
    path.remove_prefix(steps.back().size());
  }
  return steps;
}

bool is_variable(const std::string& step) { return step.starts_with('{'); }

bool fits(const std::string& step, const std::string& sent) { return is_variable(step) ? !sent.empty() : step == sent; }

}  // namespace

core::Id Request::id(const std::string& name) const {
  const core::Id id = core::Id::parse(variable(name));
  if (!id) throw not_found(visit.path + " is not here");
  return id;
}

// Empty text gives `otherwise`; text that is no number is refused with 400.
std::size_t number_of(const Request& request, std::string_view name, std::size_t otherwise) {
  const std::string& text = request.query[name];
  const auto number = text.empty() ? otherwise : core::read_number<std::size_t>(text);
  if (!number)
    throw refused(400, "invalid-query", core::ErrorCategory::invalid_input, std::string(name) + " is no number");
  return *number;
}

void Routes::insert(std::string_view route, bool needs_reader, Answer answer) {
  const std::size_t blank = route.find(' ');
  Route added{std::string(route.substr(0, blank)), steps_of(route.substr(blank + 1)), needs_reader, std::move(answer)};
  std::string kinds;
  // "/v1/catalog/authors/{id}/works" gives "00010". As '0' sorts before '1', a word is tried
  // before a variable in the same place.
  for (const std::string& step : added.steps) kinds += is_variable(step) ? '1' : '0';
  // Only routes of equal kinds can clash here; the names of variables do not count, so {id} and
  // {name} are the same.
  for (auto [other, end] = routes_.equal_range(kinds); other != end; ++other)
    if (other->second.method == added.method && std::ranges::equal(other->second.steps, added.steps, fits))
      throw std::logic_error(std::string(route) + " has two handlers");
  routes_.emplace(std::move(kinds), std::move(added));
}

void Routes::answer(Visit& visit, const Shared& shared, const Recognise& recognise) const {
  const std::vector<std::string> sent = steps_of(visit.path);
  for (const auto& [kinds, route] : routes_) {
    if (route.method != visit.method || !std::ranges::equal(route.steps, sent, fits)) continue;
    Request request{shared, visit, route.needs_reader ? recognise(visit) : core::Id(), Form(visit.query), {}};
    // Decoding comes after the split, so an encoded slash stays within its variable. "{id}" is
    // kept under "id".
    for (std::size_t i = 0; i < sent.size(); ++i)
      if (const std::string& step = route.steps[i]; is_variable(step))
        request.variables[step.substr(1, step.size() - 2)] = percent_decoded(sent[i]);
    route.answer(request);
    if (!visit.is_answered()) visit.answer(204);
    return;
  }
  if (visit.path.starts_with("/v1/")) recognise(visit);  // strangers do not learn what is there
  throw not_found(visit.path + " is not here");
}

}  // namespace local
