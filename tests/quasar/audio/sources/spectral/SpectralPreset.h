/*
 * Answers the engine's questions about zones from arrays that a test fills, the same for all zones
 * of a source. The constructor turns the sources from waves to spectra, and Play then switches one
 * on and gives it data and markers. The engine gets pointers into this object, so it has to
 * outlive their use.
 */
#pragma once
#include "../../engine/EngineRig.h"
#include "Recording.h"

// The first source plays spectra instead of a saw. The limiter rests, so that levels can be told
struct SpectralPreset : StandInPreset
{
    SpectralPreset()
    {
        Set(kOutputLimiterOn, 0);
        Set(kAhd1Attck, 0.0f);
        Set(kF1On, 0);
        for (int s = 0; s < kQuasarSources; ++s) {
            Set(kAVAOn + s, 0);
            Set(kASpOn + s, 1);
        }
        Set(kQuality, 4); // all sources at once
        Set(kMorAll, 1);  // between A and B
        Set(kMorLinMd, 0);
        Set(kMorAllX, 0.0f);
    }
    void Play(int iSource, std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> pData, double dSeconds)
    {
        Set(kAOn + iSource, 1);
        m_apData[iSource] = std::move(pData);
        // Without this, a second Play on the same source would leave the old end among the
        // markers.
        m_aMarkers[iSource].clear();
        m_aMarkers[iSource].insertEvenIfExists(0.0);
        m_aMarkers[iSource].insertEvenIfExists(dSeconds);
    }

    bool isSpectralOn(int iSource) override { return getBoolParamValue(kASpOn + iSource); }
    int getSpectralMode(int iSource) override { return getIntParamValue(kASpMode + iSource); }
    std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> getZoneSpectralData(int iSource, int) override
    {
        return m_apData[iSource];
    }
    QuasarAudioLib2::WarpPoints* getZoneWarpMarkers(int iSource, int) override { return &m_aMarkers[iSource]; }
    // The index of the second marker, which Play puts at the end of the recording.
    int getZoneLoopEndMarker(int, int) override { return 1; }
    QuasarAudioLib2::Envelope* getZonePitchOffset(int, int) const override { return &m_Pitch; }
    QuasarAudioLib2::Envelope* getZoneOriginalPitchOffset(int, int) const override { return &m_FoundPitch; }
    // A source that was given no data takes no part in a morph.
    bool isSourceBeingMorphed(int iSource, bool) const override { return m_bMorphed && m_apData[iSource]; }

    std::shared_ptr<QuasarAudioLib2::ZoneSpectralData> m_apData[kQuasarSources];
    QuasarAudioLib2::WarpPoints m_aMarkers[kQuasarSources];
    // Mutable because const getters hand out pointers through which they can be changed.
    mutable QuasarAudioLib2::Envelope m_Pitch, m_FoundPitch; // of all recordings
    bool m_bMorphed = false;
};
