#pragma once
#include "dsp/spectral/Goertzel.h"
#include "framework/BasicFX.h"
#include "framework/ProcData.h"
#include <array>

// Lets the sound through and measures how strong each semitone of a voice is, time slice by time slice
class CVoiceToMidiFX final : public CBasicFX
{
public:
    static constexpr size_t kSemitones = 48; // from A, three octaves below the tuning, on
    struct TSettings
    {
        float m_fTimeSlice = 60.0f, m_fWindow = 20.0f; // milliseconds; the sound fades in over the latter
        float m_fThreshold = 10.0f; // weaker ones count as silent; full scale is half a slice's samples
        float m_fTuning = 440.0f;   // Hz
        bool m_bNoOctaves = false, m_bNoNeighbours = false; // of stronger semitones
    };

    CVoiceToMidiFX(float fFs, long lChannels, CBasicFXHost* pHost);
    void Set(TSettings const& settings);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    std::array<float, kSemitones> GetSemitones() const; // any thread: magnitudes

private:
    static constexpr long kPiece = 256; // measured at a time, whatever the host's blocks are
    void TakeResults();

    CProcData m_ProcData;
    CGoertzel m_Bank;
    TSettings m_Settings;
    long m_lFill = 0;
    float m_afIn[kPiece] = {};
    std::array<TShared<float>, kSemitones> m_aSemitones{};
};
