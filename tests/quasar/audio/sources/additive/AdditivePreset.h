/*
 * A preset in which every source plays partials, with the data for them held in the preset itself.
 * The constructor sets up harmonics of a sine; Play gives one source a recording instead, and the
 * overrides then hand that data to the engine. Waveform, markers and tables are returned as
 * pointers into members, so they are good only as long as the preset lives.
 */
#pragma once
#include "../../engine/EngineRig.h"
#include "quasar/audio/samples/WarpPoints.h"
#include "quasar/audio/samples/ZoneData.h"

// The first source plays partials instead of a saw: harmonics, or those of recordings. The limiter rests, so that
// levels can be told
struct AdditivePreset : StandInPreset
{
    AdditivePreset()
    {
        Set(kOutputLimiterOn, 0);
        Set(kAhd1Attck, 0.0f);
        Set(kF1On, 0);
        // Ids of the same setting for neighbouring sources are consecutive, so adding s picks the
        // source.
        for (int s = 0; s < kQuasarSources; ++s) {
            Set(kAVAOn + s, 0);
            Set(kAAdOn + s, 1);
        }
        // One cycle, so that playing from the table should match the plain sine that m_bSine
        // selects.
        float aCycle[QuasarAudioLib2::SynthWaveform::kFrameSize];
        for (size_t i = 0; i < std::size(aCycle); ++i)
            aCycle[i] = float(std::sin(2.0 * M_PI * double(i) / double(std::size(aCycle))));
        m_Wave.generate(aCycle);
        for (auto& rows : m_aaRows)
            for (auto& row : rows)
                std::fill_n(row, 600, 0.5f);
    }
    // Partials with levels of their own, in the first second of a recording
    void Play(int iSource, std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData> pData, double dSeconds = 10.0)
    {
        Set(kAOn + iSource, 1);
        Set(kAAdMode + iSource, 1);
        m_apData[iSource] = std::move(pData);
        // Two markers, start and end; clearing lets a second call replace the first. The end has
        // index 1, which is what getZoneLoopEndMarker returns.
        m_aMarkers[iSource].clear();
        m_aMarkers[iSource].insertEvenIfExists(0.0);
        m_aMarkers[iSource].insertEvenIfExists(dSeconds);
    }

    bool isAdditiveOn(int iSource) override { return getBoolParamValue(kAAdOn + iSource); }
    int getAdditiveMode(int iSource) override { return getIntParamValue(kAAdMode + iSource); }
    int isAdditiveShapeSine(int) override { return m_bSine; }
    QuasarAudioLib2::SynthWaveform* getAdditiveShapeWaveform(int) override { return &m_Wave; }
    std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData> getZoneAdditiveData(int iSource, int) override
    {
        return m_apData[iSource];
    }
    QuasarAudioLib2::WarpPoints* getZoneWarpMarkers(int iSource, int) override { return &m_aMarkers[iSource]; }
    int getZoneLoopEndMarker(int, int) override { return 1; }
    // A source that Play gave no data is never morphed.
    bool isSourceBeingMorphed(int iSource, bool) const override { return m_bMorphed && m_apData[iSource]; }
    void getAdditiveEffectAmpA(float** ppRows) override { Rows(0, 6, ppRows); }
    void getAdditiveEffectAmpB(float** ppRows) override { Rows(1, 6, ppRows); }
    void getAdditiveEffectPanA(float** ppRows) override { Rows(0, 3, ppRows); }
    void getAdditiveEffectPanB(float** ppRows) override { Rows(1, 3, ppRows); }
    void getAdditiveEffectPitchA(float** ppRows) override { Rows(0, 4, ppRows); }
    void getAdditiveEffectPitchB(float** ppRows) override { Rows(1, 4, ppRows); }

    QuasarAudioLib2::SynthWaveform m_Wave;
    bool m_bSine = true, m_bMorphed = false;
    float m_aaRows[2][6][600]; // tables of effects: A and B
    std::shared_ptr<QuasarAudioLib2::ZoneAdditiveData> m_apData[kQuasarSources];
    QuasarAudioLib2::WarpPoints m_aMarkers[kQuasarSources];

private:
    // Amplitude, pan and pitch take 6, 3 and 4 rows from the same table, so they share the first
    // ones. iCount may not exceed 6.
    void Rows(int i, int iCount, float** ppRows)
    {
        for (int n = 0; n < iCount; ++n)
            ppRows[n] = m_aaRows[i][n];
    }
};
