#pragma once
#include "quasar/Types.h"
#include "quasar/preset/assets/AudioAsset.h"

namespace QuasarSharedLib2 {

// Waves, windows and tables that parameters name, as they were loaded. They change with the preset's mutex held.
struct ShapeData
{
    static constexpr int kWindow = 500, kFormant = 1024, kPartials = 600, kUnison = 16;

    struct Source
    {
        AudioAssetRef m_AdditiveShape, m_VAShape, m_Noise;
        QuasarAudioLib2::Envelope* m_pAdditiveCurve = nullptr; // curves of modulation maps; null: none
        QuasarAudioLib2::Envelope* m_pSpectralCurve = nullptr;
        float m_aaWindows[2][kWindow] = {}; // the last one stays, since notes may still sound with it
        int m_iWindow = 0;                  // in use
        float m_aFormants[4][kFormant] = {};
        // Of the analog element's voices, close together and wide
        float m_aPans[2][kUnison] = {};
        float m_aRatios[2][2][kUnison] = {}; // without detuning, and fully detuned
    };
    // Tables of the effects on partials, which mix the two rows of a table
    using Table = float[2][kPartials];

    Source m_aSources[kQuasarSources];
    AudioAssetRef m_aLfoShapes[kQuasarModulators];
    Table m_aAmpTables[6] = {}, m_aPanTables[3] = {}, m_aPitchTables[4] = {};
};

} // namespace QuasarSharedLib2
