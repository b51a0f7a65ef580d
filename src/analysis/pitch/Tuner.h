#pragma once
#include "analysis/pitch/AKFAnalyzer.h"
#include "analysis/pitch/SpectralPeakAnalyzers.h"
#include "dsp/glide/Glide.h"
#include "framework/BasicFX.h"
#include <array>

inline namespace vxdsp {

// Shows a note once several readings in a row agree on it, and keeps it for a while when they no longer do. Notes are
// counted in semitones from the C of octave 0; time is that of the sound, in seconds.
class CTunerIntegrityCheck
{
public:
    explicit CTunerIntegrityCheck(double dHoldSeconds) : m_dHold(dHoldSeconds) {}
    void SetNewNoteAndCent(int iNote, int iCents, double dNow);
    bool NoteAndCent(int& iNote, int& iCents, double dNow); // false, and both 0: there is nothing to show
    void Reset()
    {
        m_aReadings = {};
        m_eState = kInvalid;
    }

private:
    enum EState { kStable, kHolding, kInvalid };
    struct TReading
    {
        int m_iNote = 0, m_iCents = 0;
    };
    const double m_dHold;
    std::array<TReading, 4> m_aReadings; // oldest first
    TReading m_Held;
    EState m_eState = kInvalid;
    double m_dHoldStart = 0.0, m_dLast = -1e9;
};

// Names the note that sounds. The sound passes through. The note can be read on any thread.
class CTuner final : public CBasicFX
{
public:
    CTuner(float fFs, long lChannels, long lMaxFrames);

    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    long Coefficients(float fReferenceHz); // of A, 400 to 500; answers -1 for others
    void SetMute(bool bMute) { m_Output.Set(bMute ? 0.0f : 1.0f); }

    bool IsValid() const { return m_Shown.Get().m_i16Valid; }
    float Note() const { return float((m_Shown.Get().m_i16Note + 120) % 12); } // 0 is C
    float Octave() const { return float((m_Shown.Get().m_i16Note + 120) / 12 - 10); }
    float Cent() const { return float(m_Shown.Get().m_i16Cents); }
    float Frequency() const { return m_fFrequency; } // as measured last, Hz

private:
    struct TShown
    {
        int16_t m_i16Valid = 0, m_i16Note = 0, m_i16Cents = 0, m_i16Unused = 0;
    };
    static constexpr long kReadingFrames = 2048; // between readings

    void Forget();
    void Analyze(float* pMono, long lFrames);
    void TakeReading();

    CProcData m_ProcData;
    CAKF_Analyzer m_Period;   // finds the period
    GaussFFT_Analyzer m_Fine; // finds the exact frequency near it
    CTunerIntegrityCheck m_Check{ 1.0 };
    CAlignedBuffer<float> m_Mono;
    CGlide m_Output;
    long m_lToReading = kReadingFrames;
    int64_t m_llDone = 0;
    double m_dLastBlock = 0.0; // by the clock, seconds
    bool m_bPitch = false;
    TShared<float> m_fFrequency{ 0.0f };
    TShared<TShown> m_Shown;
};
}
