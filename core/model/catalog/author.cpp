/*
 * Builds an author's page from the catalog's author, the works and the reader's own copies. Each
 * work is first joined with its copy into a row; the rows are then grouped into series and a
 * remainder of single books. Progress in a series is counted from those finished groups, so the
 * bibliography has to be built before the summaries. The date and live update helpers at the end
 * stand on their own.
 */
#include "core/model/catalog/author.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <tuple>

#include "core/base/words.h"
#include "core/json/codec.h"
#include "core/model/catalog/series.h"
#include "core/model/library/texts.h"

namespace model {

JSON_DOCUMENT(AuthorProfile, F(id), F(name), F(life_line), F(bio), F(alternate_names), F(has_photo), F(works_count),
              F(readers_count), F(average_rating), F(attribution), F(bibliography), F(series, dflt), F(pending))

namespace {

using Groups = std::vector<BibliographyGroup>;

// Keeps the series name and id beside the entry, because the entry has no room for them and
// grouping needs both.
struct Row {
  BibliographyEntry entry;
  std::optional<std::string> series;  // its name
  std::optional<Id> series_id;
};

// A null copy means that the reader does not own the work. The status of an owned copy goes before
// the shelf recorded with the work.
Row row_of(const AuthorWork& work, const OwnedCopy* copy) {
  Row row{{.work_id = work.id,
           .title = work.title,
           .year = year_of(work.first_published.value_or("")),
           .library_book_id = copy ? std::optional(copy->book_id) : std::nullopt,
           .status = copy && copy->status ? copy->status : work.viewer_shelf,
           .coauthors = work.coauthors,
           .summary = work.summary,
           .pending = is_pending(work.enrichment)}};
  std::optional<double>& index = row.entry.series_index;
  // The sources are tried in order: the catalog's reference, the series named in the work, then
  // the one in the reader's copy. Only the first brings an id.
  if (const auto& ref = work.series_ref) {
    row.series = ref->name, row.series_id = ref->id, index = ref->position;
    row.entry.position_label = ref->label;
  } else if (const auto& series = work.series || !copy ? work.series : copy->series) {
    row.series = series->name, index = series->index;
  }
  // An empty optional compares as less than 0, so the index is read only when there is one. A
  // label from the catalog is kept.
  if (!row.entry.position_label && index >= 0 && std::isfinite(*index))
    row.entry.position_label = "#" + core::number_text(*index);
  return row;
}

std::vector<Row> rows_of(std::span<const AuthorWork> works, std::span<const OwnedCopy> copies) {
  std::vector<Row> rows;
  for (const AuthorWork& work : works) {
    // If several copies belong to one work, the first in the span is used.
    const auto copy = std::ranges::find(copies, work.id, &OwnedCopy::work_id);
    rows.push_back(row_of(work, copy == copies.end() ? nullptr : &*copy));
  }
  return rows;
}

// Years are compared as text, and "9999" puts entries without a year last.
std::string sort_year(const BibliographyEntry& entry) { return entry.year.value_or("9999"); }

// A series that is known by its name alone joins the catalog's series of that name.
Groups series_groups(const std::vector<Row>& rows) {
  Groups groups;
  for (const Row& row : rows) {
    if (!row.series) continue;
    const auto has_name = [&](const std::string& name) {
      return name == row.series || is_same_title(name, *row.series);
    };
    // Finds the id for this row's series: by the id if the row has one, otherwise from any row
    // with an id and the same name. Looking through all rows makes the result independent of which
    // comes first.
    const auto known = std::ranges::find_if(rows, [&](const Row& other) {
      return other.series_id && (row.series_id ? other.series_id == row.series_id : has_name(*other.series));
    });
    const std::optional<Id> id = known == rows.end() ? std::nullopt : known->series_id;
    // With an id only the id decides, so two catalog series of the same name stay apart. Names are
    // compared only between groups without one.
    auto group = std::ranges::find_if(
        groups, [&](const BibliographyGroup& other) { return other.series_id == id && (id || has_name(other.title)); });
    // Inserting at the end returns an iterator to the new group, which stays valid for the line
    // below. The first row gives the group its title.
    if (group == groups.end()) group = groups.insert(group, {*row.series, true, id});
    group->entries.push_back(row.entry);
  }
  for (BibliographyGroup& group : groups) {
    // Entries without a position come after the numbered ones, then year and title decide.
    std::ranges::stable_sort(group.entries, {}, [](const BibliographyEntry& entry) {
      return std::tuple(entry.series_index.value_or(std::numeric_limits<double>::max()), sort_year(entry), entry.title);
    });
  }
  return groups;
}

Groups group_bibliography(const AuthorDetail& author, const std::vector<Row>& rows) {
  Groups groups;
  std::vector<BibliographyEntry> loose;
  for (BibliographyGroup& group : series_groups(rows)) {
    // A lone book still stands under its series if the catalog lists at least 2 works there.
    // Otherwise it joins the single books.
    const bool has_more = std::ranges::any_of(author.series, [&](const AuthorSeries& series) {
      return series.id == group.series_id && series.works_count >= 2;
    });
    if (group.entries.size() >= 2 || has_more)
      groups.push_back(std::move(group));
    else
      loose.push_back(std::move(group.entries[0]));
  }
  std::ranges::stable_sort(groups, {}, [](const BibliographyGroup& group) {
    // Series are ordered by their earliest book. The minimum exists because a group is created
    // together with its first entry.
    return std::pair(sort_year(std::ranges::min(group.entries, {}, sort_year)), group.title);
  });

  for (const Row& row : rows)
    if (!row.series) loose.push_back(row.entry);
  std::ranges::stable_sort(loose, {},
                           [](const BibliographyEntry& entry) { return std::pair(sort_year(entry), entry.title); });
  // The heading depends on whether a series group stands before it.
  if (!loose.empty()) groups.push_back({groups.empty() ? "Books" : "Other books", false, {}, std::move(loose)});
  return groups;
}

AuthorSeriesSummary summary_of(const AuthorSeries& series, const Groups& groups) {
  // At least 1, which keeps the division below defined when the catalog gives 0.
  const std::uint32_t total = std::max(series.total.value_or(series.works_count), 1u);
  std::uint32_t read = 0, owned = 0;
  for (const BibliographyGroup& group : groups) {
    if (group.series_id != series.id) continue;
    for (const BibliographyEntry& entry : group.entries) {
      // Each condition adds 0 or 1. Only main positions count as read, while any entry with a
      // library book counts as owned.
      read += entry.status == Shelf::read && is_main_position(entry.series_index);
      owned += entry.library_book_id.has_value();
    }
  }
  AuthorSeriesSummary summary{series.id, series.name, core::counted(total, "book"), series.work_ids};
  // With a total of 7, 3 read gives "3 of 7 read" and 7 give "All 7 read". Owned books are
  // mentioned only if none is read.
  if (read > 0)
    summary.progress_line = (read >= total ? "All " : std::to_string(read) + " of ") + std::to_string(total) + " read";
  else if (owned > 0)
    summary.progress_line = std::to_string(owned) + " in your library";
  summary.progress = std::min(static_cast<float>(read) / static_cast<float>(total), 1.0f);
  return summary;
}

std::optional<std::string> life_line(const AuthorDetail& author) {
  const auto born = year_of(author.birth_date.value_or("")), died = year_of(author.death_date.value_or(""));
  // Two years give a range, one gives "Born" or "Died", and none gives no line.
  if (born) return died ? *born + "–" + *died : "Born " + *born;
  return died ? std::optional("Died " + *died) : std::nullopt;
}

}  // namespace

AuthorProfile author_profile(const AuthorDetail& author, std::span<const AuthorWork> works,
                             std::span<const OwnedCopy> copies) {
  // The rows hold copies of the values, and the grouping below takes its entries from them.
  const std::vector<Row> rows = rows_of(works, copies);
  AuthorProfile profile{
      .id = author.id,
      .name = author.name,
      .life_line = life_line(author),
      .bio = paragraphs(author.bio.value_or("")),
      .alternate_names = author.alternate_names,
      .has_photo = author.photo_url.has_value(),
      .works_count = author.works_count,
      .readers_count = author.readers_count,
      .average_rating = author.average_rating.transform(stars_of),
      .bibliography = group_bibliography(author, rows),
      .pending = is_pending(author.enrichment) || std::ranges::any_of(works, is_pending, &AuthorWork::enrichment)};
  if (!author.attributions.empty()) profile.attribution = "Details from " + author.attributions[0].text;
  // The same limit of 2 keeps a series with a single entry in group_bibliography, so its group is
  // there to be counted.
  for (const AuthorSeries& series : author.series)
    if (series.works_count >= 2) profile.series.push_back(summary_of(series, profile.bibliography));
  return profile;
}

std::optional<std::string> year_of(std::string_view date) {
  constexpr std::string_view digits = "0123456789";
  // Looks at whole runs of digits and takes the first of exactly four: "12 May 1850" gives "1850",
  // while "18501" is passed over. The end is capped at the size for a run that closes the text.
  for (std::size_t at = 0, end = 0; (at = date.find_first_of(digits, end)) != date.npos;) {
    end = std::min(date.find_first_not_of(digits, at), date.size());
    if (end - at == 4) return std::string(date.substr(at, 4));
  }
  return {};
}

bool catalog_update_affects(std::string_view kind, const Id& id, const std::optional<Id>& author,
                            std::span<const Id> works) {
  // Kinds other than "work" and "author" never match, nor does an author event when no author id
  // is known.
  return kind == "work" ? std::ranges::count(works, id) > 0 : kind == "author" && id == author;
}

}  // namespace model
