#pragma once
// Others, who do something while the reader of the tour looks on. Each is called by the handle.

#include "tests/tour/tour.h"

namespace tour {

void add_reader(Tour&, const std::string& handle, const std::string& name);  // with a public profile

// As their program would: the body of the answer.
std::string send(const Tour&, const std::string& handle, const char* method, const std::string& path,
                 const std::string& body = "");
std::string open_thread(const Tour&);  // the path of the club posts that were last asked for or sent

}  // namespace tour
