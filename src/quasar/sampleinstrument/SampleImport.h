#pragma once
#include "quasar/preset/import/QuasarAudioFileImporter.h"
#include <functional>

namespace QuasarSharedLib2 {

// A recording on its way into the sources. The import thread only analyses it
struct SampleImport
{
    enum Kind {
        kNewRecording,
        kTransformed, // reversed or brought to one pitch: its markers come along
        kForMode      // only the analysis is new: its root key stays, too
    };
    struct Order // a job that was ended early can begin again with it
    {
        std::string path;
        Kind kind;
        long start = -1, end = -1; // frames that play; -1: all
    };
    explicit SampleImport(Order const& o, unsigned uSources = 15) : order(o), sources(uSources) {}
    bool isNew() const { return order.kind == kNewRecording; }
    bool isForMode() const { return order.kind == kForMode; }
    const Order order;
    const unsigned sources;     // a bit for each
    std::function<void()> done; // called in place of the usual last steps, also after a cancel; not if abandoned

    std::unique_ptr<QuasarProgressBar> bar;
    std::unique_ptr<QuasarImportManager> importer; // deleted first, because it uses the bar
    std::atomic<bool> ended{ false };
    QuasarImportError error = kImportCancelled;
    bool abandoned = false; // the preset has been replaced meanwhile
};

} // namespace QuasarSharedLib2
