/*
 * Holds three reading histories as CSV text and writes each to a file of its own. The texts differ
 * in their columns, date forms and shelf words, and in how they put ratings and ISBNs, so that
 * between them they cover many cases of an import. One small lambda makes the file name, looks
 * whether the file is there and writes it if not, so calling it again for the same folder changes
 * nothing in it.
 */
#include "local/sample/histories.h"

#include "core/base/files.h"

namespace local::sample {

// The delimiter `csv` is needed, because the text has `)"` in it, as after "Sherlock Holmes, #1",
// which would end a plain raw string. ISBNs are wrapped as a formula with doubled quotes:
// "=""9790000000018""" reads as ="9790000000018", and "=""""" as ="", which is none. The rows
// still to be read or being read have a rating of 0.
static constexpr char goodreads[] =
    R"csv(Book Id,Title,Author,Additional Authors,ISBN,ISBN13,My Rating,Publisher,Number of Pages,Year Published,Original Publication Year,Date Read,Date Added,Bookshelves,Bookshelves with positions,Exclusive Shelf,My Review,Spoiler,Private Notes,Read Count
101,Persuasion,Jane Austen,,"=""""","=""9790000000018""",5,Harbour Press,249,2004,1817,2024/03/05,2024/01/12,favourites,favourites (#1),read,"Eight years of silence, and then that letter.<br/><br/>I read it standing up.",,,2
102,"A Study in Scarlet (Sherlock Holmes, #1)",Arthur Conan Doyle,,"=""""","=""9790000000025""",3,Harbour Press,123,2005,1887,2024/05/19,2024/05/02,,,read,,,,1
103,Middlemarch,George Eliot,,"=""""","=""""",0,,904,2003,1872,,2025/09/01,currently-reading,currently-reading (#1),currently-reading,,,Lent by Bo.,1
104,The Lost World,Professor Challenger,,"=""""","=""""",4,,,,,2024/08/11,2024/07/30,,,read,,,,1
105,,Anonymous,,"=""""","=""""",2,,,,,,2024/09/14,,,read,,,,1
106,The Gilded Age,Mark Twain,Charles Dudley Warner,"=""""","=""""",0,,,,1873,,2025/02/20,to-read,to-read (#1),to-read,,,,0
107,Frankenstein,Mary Shelley,,"=""""","=""9790000000032""",4,,260,2003,1818,2024/10/31,2024/10/20,"gothic, favourites","gothic (#1), favourites (#2)",read,He is sorry for everybody but the one he made.,true,,1
108,Der Schimmelreiter,Theodor Storm,,"=""""","=""""",5,,160,,1888,2025/01/06,2024/12/24,,,read,,,,1
109,Hudibras,Samuel Butler,,"=""""","=""""",1,,,,1663,,2025/03/03,,,did-not-finish,,,,0
110,The Warden,Anthony Trollope,,"=""""","=""""",0,,,,1855,,2025/06/15,to-read,to-read (#2),to-read,,,,0
)csv";

// Dates Read holds a whole list in one quoted field: The Time Machine has two spans, a Read Count
// of 2, and the end of the second span as its Last Date Read. Ratings have fractions, down to
// 3.25.
static constexpr char storygraph[] =
    R"csv(Title,Authors,ISBN/UID,Format,Read Status,Date Added,Last Date Read,Dates Read,Read Count,Star Rating,Review,Tags
The Time Machine,H. G. Wells,9790000000049,paperback,read,2023/11/02,2025/01/21,"2023/11/05-2023/11/09, 2025/01/17-2025/01/21",2,4.5,"Short, and it has not aged a day.",time travel
Erewhon,Samuel Butler,,digital,currently-reading,2025/10/04,,,0,,,
The Last Man,"M. Blanchot",,paperback,read,2024/02/01,2024/02/18,2024/02/10-2024/02/18,1,3.25,,
,Jules Verne,,audio,to-read,2024/04/01,,,0,,,
吾輩は猫である,夏目漱石,,paperback,to-read,2025/05/05,,,0,,,"japan, cats"
Adam Bede,George Eliot,,digital,did-not-finish,2024/06/12,,,0,2.0,,
)csv";

// Each dated row has another form of date. The one with a comma must be quoted, and in 13/05/2024
// only the 13 can be the day.
static constexpr char generic[] = R"csv(title,author,isbn,rating,shelf,date_read,review,tags
Pride and Prejudice,Jane Austen,979-0-000-00005-6,5,read,"March 21, 2025",,book club
Silas Marner,George Eliot,,4,read,13/05/2024,The gold goes and the child comes.,
The Invisible Man,,,3.5,read,2024-07-02,,
,Mark Twain,,4,read,,,
Around the World in Eighty Days,Jules Verne,,,want to read,,,holiday
Notes from the Allotment,Ida Marsh,,,reading,,,
)csv";

std::filesystem::path write_histories(const std::filesystem::path& folder) {
  std::filesystem::create_directories(folder);
  const auto write = [&](const std::string& layout, std::string_view text) {
    const std::filesystem::path file = folder / ("History (" + layout + ").csv");
    // A file that is there stays as it is, even if the text above has changed since: delete it to
    // get the new one.
    if (!exists(file)) core::write_file(file, text);
    return file;
  };
  write("generic", generic);
  write("StoryGraph", storygraph);
  return write("Goodreads", goodreads);
}

}  // namespace local::sample
