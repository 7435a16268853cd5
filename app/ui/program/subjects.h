#pragma once
// What the program's subjects bring into a reader's library.

#include <string>

#include "app/ui/library/model.h"

namespace app {

void addSubjects(LibraryModel&);                           // pages, and the places of the sidebar
void startSubjects(LibraryModel&);                         // at each sign-in of its reader
bool openLink(LibraryModel&, const std::string& address);  // false: not one for this program

}  // namespace app
