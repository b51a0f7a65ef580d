#pragma once
#include "quasar/preset/import/QuasarAudioFileImporter.h"
#include <functional>

namespace QuasarSharedLib2 {

// A recording on its way into the sources. The import thread analyses it; everything else is done on the main thread
struct SampleImport
{
    std::string path;
    unsigned sources = 0;      // a bit for each
    bool fresh = false;        // else markers stay
    bool keepsRootKey = false; // and the root key, when only the analysis is new
    long start = -1, end = -1; // frames that play; -1: all
    std::function<void(bool bCancelled)> done;

    std::unique_ptr<QuasarProgressBar> bar;
    std::unique_ptr<QuasarImportManager> importer; // goes first
    std::atomic<bool> ended{ false };
    QuasarImportError error = kImportCancelled;
    bool abandoned = false; // the preset has become another one
};

} // namespace QuasarSharedLib2
