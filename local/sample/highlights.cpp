/*
 * Holds a table of highlights as CSV text and puts it into a folder as a file. The text is fixed
 * at compile time and goes out as it stands, with nothing generated or checked on the way, so its
 * quoting and its columns have to be right here. Five of its titles, with their authors, are
 * spelled as in `write_books`; Walden is not among the books written there.
 */
#include "local/sample/highlights.h"

#include "core/base/files.h"

namespace local::sample {

// Ten columns, 32 rows after the header, in order of time. A field with a comma, a straight quote
// or a line break stands in quotes, and a straight quote within it is doubled, as in ""soon"". One
// note runs over two lines, so a reader that splits at line breaks would count a row too many.
// Several tags are parted by a semicolon, and `favourite` is "yes" or empty. Some rows lack a
// part: two have a note but neither text nor colour, and the one at Page 62 has a colour but
// neither text nor note.
static constexpr char passages[] = R"(title,authors,chapter,place,colour,tags,favourite,time,text,note
Pride and Prejudice,Jane Austen,A Neighbour with an Income,Page 1,yellow,openings,yes,2025-03-02T20:10:00Z,"When a man with five thousand a year takes a house in the country, he may suppose that he has come for the shooting. His neighbours know better.",The whole book in two sentences.
Pride and Prejudice,Jane Austen,A Neighbour with an Income,Page 1,green,wit,,2025-03-02T20:16:00Z,"“You want to tell me,” he said, “and I have always been a good listener to whatever I could not prevent.”",
Pride and Prejudice,Jane Austen,A Neighbour with an Income,Page 2,pink,,,2025-03-03T21:02:00Z,"He had found out in the first of them that she never was; and it had made him, in the course of time, a great reader.",
Pride and Prejudice,Jane Austen,A Neighbour with an Income,Page 2,blue,,,2025-03-03T21:05:00Z,"When she was cross, she believed that she was ill.",So does my mother.
Pride and Prejudice,Jane Austen,A Neighbour with an Income,Page 3,yellow,reading; wit,yes,2025-03-06T19:40:00Z,People with large incomes don’t get enough practice.,Mine is not large. I practise.
Pride and Prejudice,Jane Austen,A Neighbour with an Income,Page 3,orange,,,2025-03-14T22:31:00Z,"She liked people, and laughed at them, and had never seen why one should have to choose",
Pride and Prejudice,Jane Austen,A Neighbour with an Income,Page 4,green,wit,,2025-03-21T18:12:00Z,"There was a silence in the breakfast room, such as there is in church when the plate goes round.",
Pride and Prejudice,Jane Austen,A Neighbour with an Income,Page 4,yellow,,,2025-03-21T18:44:00Z,I wonder whether anybody will ever tell him the truth.,
A Study in Scarlet,Arthur Conan Doyle,Rooms to Let,Page 1,yellow,openings,,2025-09-08T07:50:00Z,A man in such a position does sums in the evening. They never came out.,
A Study in Scarlet,Arthur Conan Doyle,Rooms to Let,Page 2,blue,method,yes,2025-09-08T08:20:00Z,I said that I was tired of people with whom one gets on.,
A Study in Scarlet,Arthur Conan Doyle,Rooms to Let,Page 2,blue,method,,2025-09-09T07:45:00Z,"You don’t spell, do you? But you could not tell me when you stopped.",
A Study in Scarlet,Arthur Conan Doyle,Rooms to Let,Page 3,pink,,,2025-09-10T07:55:00Z,"That afternoon we sat on two high stools, and told each other our faults, as people ought to who are going to live together, and never do.",
A Study in Scarlet,Arthur Conan Doyle,Rooms to Let,Page 4,yellow,,,2025-09-11T08:01:00Z,"If you carry up everything that you’re given, you will never find your hat.",And I keep everything.
A Study in Scarlet,Arthur Conan Doyle,Rooms to Let,Page 4,green,method,,2025-09-12T08:04:00Z,One can’t add up a man like that. One has to wait until he is rung for.,
The Sign of the Four,Arthur Conan Doyle,A Watch and a Wet Afternoon,Page 1,orange,,,2025-11-01T16:00:00Z,"A mill that has no corn goes on turning, and grinds its own stones.",
The Sign of the Four,Arthur Conan Doyle,A Watch and a Wet Afternoon,Page 5,blue,method,,2025-11-01T16:20:00Z,"I never guess; a guess is a debt, and sooner or later the facts come to collect it.",
The Sign of the Four,Arthur Conan Doyle,Six Pearls,Page 13,yellow,,,2025-11-02T15:10:00Z,"A rule with one exception is two rules, and I have trouble enough with the first.",
The Sign of the Four,Arthur Conan Doyle,A Locked Room,Page 36,blue,method,yes,2025-11-04T21:30:00Z,"Strike out everything that can’t have happened, and be polite to whatever is left, even if it looks silly.",Only if the list was complete.
The Sign of the Four,Arthur Conan Doyle,A Shilling a Day,Page 48,green,wit,,2025-11-06T21:12:00Z,"But be wrong, and they can’t bear it. It’s the best side of human nature, and I live on it.",
The Sign of the Four,Arthur Conan Doyle,Past Greenwich,Page 62,yellow,,,2025-11-08T20:02:00Z,,
The Time Machine,H. G. Wells,A Model on the Table,Page 1,blue,time,,2026-01-17T10:05:00Z,"We are pushed along it, at sixty minutes an hour, with our faces to the back.","The chairs are nice, though."
The Time Machine,H. G. Wells,A Model on the Table,Page 2,yellow,time,,2026-01-17T11:15:00Z,"You don’t stay there, of course; no more than you stay in the air when you jump.",
The Time Machine,H. G. Wells,A Model on the Table,Page 3,orange,,,2026-01-18T09:40:00Z,"It’s passing through tomorrow, I should think. We’ll have breakfast in the middle of it, and shan’t notice a thing.",
The Time Machine,H. G. Wells,A Model on the Table,Page 4,green,,yes,2026-01-20T20:25:00Z,I should like to see how it all turns out. Wouldn’t you?,
The Time Machine,H. G. Wells,A Model on the Table,Page 4,pink,,,2026-01-21T22:00:00Z,"there was somebody now, in Richmond, who could no longer say that it was too late",The toothbrush.
Notes from the Allotment,Ida Marsh,A Word Before,Page 1,yellow,reading,,2026-04-05T12:00:00Z,"A library is not the books that one has read. It is the ones that wait, and the order in which they wait.",
Notes from the Allotment,Ida Marsh,March,Page 2,green,reading,,2026-04-05T12:10:00Z,"Some sentences ask to be underlined, and some are only noticed on the second reading.",
Notes from the Allotment,Ida Marsh,August,Page 2,pink,,,2026-04-05T12:12:00Z,The margin is the one part of a book that its author leaves to somebody else.,"So here I am.
On a second line, too."
Notes from the Allotment,Ida Marsh,March,Page 2,,,,2026-04-05T12:14:00Z,,Sow the broad beans before the last chapter.
Notes from the Allotment,Ida Marsh,The Last Page,Page 3,orange,,,2026-04-05T12:20:00Z,Every book ends a little before the reader does.,
Notes from the Allotment,Ida Marsh,The Last Page,Page 3,,,,2026-04-05T12:25:00Z,,"Lend it to Bo, who says ""soon"" and means it."
Walden,Henry David Thoreau,Reading,Page 107,yellow,reading,,2026-05-30T06:30:00Z,How many a man has dated a new era in his life from the reading of a book!,
)";

// Gives the path of the file whether it was written now or found there. The path is built on
// `folder` as it was passed, so a relative folder gives a relative path, which holds only as long
// as the working directory stays the same.
std::filesystem::path write_highlights(const std::filesystem::path& folder) {
  // Makes missing parents too, and is content with a folder that exists. It has to come before the
  // write, which needs a place to put the file.
  std::filesystem::create_directories(folder);
  // The name is fixed, so a folder holds one such file, and a second call with the same folder
  // comes upon the first one's.
  const std::filesystem::path file = folder / "Highlights.csv";
  // A file that is there is left alone, with whatever was changed in it. After an edit to
  // `passages` the old file has to be deleted before the new rows show up. `exists` needs no
  // namespace here, since it is found through the type of its argument.
  if (!exists(file)) core::write_file(file, passages);
  return file;
}

}  // namespace local::sample
