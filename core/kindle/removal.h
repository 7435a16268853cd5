#pragma once
#include "core/devices/volume/files.h"
#include "core/kindle/records.h"

namespace kindle {

// To be called before a book's file is removed, with the thumbnail that goes with it. The reader keeps it as a note
// until the removal is finished, at the next opening if the cable was pulled.
void begin_removal(devices::ReaderFiles& storage, const Removal& removal);

// Once the file has gone: removes what belonged to it unless another book uses it too, which is its sidecar folder,
// page file and thumbnail, and the entries in our indexes. None of these ever fails.
void finish_removal(devices::ReaderFiles& storage, const Removal& removal);
void finish_interrupted_removal(devices::ReaderFiles& storage);
void remove_calibre_cover(devices::ReaderFiles& storage, const std::string& book);

}  // namespace kindle
