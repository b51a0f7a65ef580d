#pragma once
#include "platform/Shared.h"
#include "quasar/audio/engine/EngineBlock.h"

namespace QuasarAudioLib2 {

// Values that the editor draws while notes play. The audio thread writes them with each block, any thread reads them:
// neither waits, and values may come from two blocks.
struct EngineDisplay
{
    static constexpr int kMaxPartials = 600, kMaxBins = 1024, kVoiceTaps = 6, kEngineTaps = 3;
    typedef TShared<float> Points[kQuasarBlockPoints];

    // The audio thread stops writing kWatchedBlocks after the last call
    void Watch() { m_iWatched = kWatchedBlocks; }
    static constexpr int kWatchedBlocks = 1000;
    TShared<int> m_iWatched{ kWatchedBlocks }; // blocks that are left

    // Of the newest voice
    TShared<bool> m_bVoice; // false: none plays, and the following stands still
    TShared<float> m_aModValues[kNumModValues];
    Points m_aVoiceTaps[kVoiceTaps];             // levels that its envelope followers can follow, 0 to 1
    TShared<float> m_aZoneTimes[kQuasarSources]; // -1: the zone that is shown doesn't play

    // Of all voices, and of the engine itself
    TShared<float> m_aSignalLevels[kVoiceTaps]; // main filters, then sources
    Points m_aEngineTaps[kEngineTaps];
    // Of the modulators that are being edited
    TShared<float> m_fAhdsrTime{ -1.0f }, m_fMsegTime{ -1.0f }, m_fSequencerPhase;
    TShared<float> m_aArpPhases[kQuasarArps];

    // Larger data is written only in the block after a request
    struct Partials
    {
        TShared<bool> m_bWanted;
        TShared<int> m_iCount;
        TShared<float> m_aFirst[kMaxPartials], m_aSecond[kMaxPartials];
    };
    struct Spectrum
    {
        TShared<bool> m_bWanted;
        TShared<int> m_iCount;
        TShared<float> m_aBins[2 * kMaxBins]; // real and imaginary parts in turn
        float m_aCopy[2 * kMaxBins];          // returned to the editor
    };
    Partials m_aPartials[kQuasarSources];
    Spectrum m_aSpectra[kQuasarSources];
};
}
