#pragma once
#include "analysis/pitch/AKFAnalyzer.h"
#include "dsp/blocks/delay/DelayLine.h"
#include "dsp/filters/Biquad.h"
#include "effects/pitch/PitchNote.h"
#include "framework/BasicFX.h"
#include "framework/PlugInShell.h"
#include "platform/HandOver.h"
#include <array>
#include <vector>

inline namespace vxdsp {

// Pulls a single voice to the notes that are allowed. A tracker measures how far off the voice is; two taps that move
// along a delay line and take turns, whole periods apart, shift it there. Belongs to the audio thread, but for the
// notes shown and the tuning.
class CDezodArirection : public CBasicFX, public CMIDINoteDetuneTarget
{
public:
    enum EParam : long {
        kStrength = 3,         // %
        kReference,            // cents above 440 Hz
        kUse,                  // of C; the other pitch classes follow
        kMaxFrequency = 23, kMinFrequency,
        kDetune = 27,          // cents, on top of the correction
        kResponse = 31,        // ms until a note is corrected
        kMedianLength = 36,    // hops over which the pitch is averaged; kResponse sets them, too
        kBypassAll,
        kTolerance,            // width of the uncorrected zone between two notes, in cents per semitone between them
        kBypass = 45,          // of C: the note is heard as it is sung
        kLowRange = 57, kNeural = 61
    };

    CDezodArirection(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames); // one or two channels

    long Coefficients(long lIndex, float fValue);
    void SetOffline(bool bOffline) { m_Neural.SetOfflineProcessing(bOffline); }
    long GetProcessDelay() override { return LatencyOf(m_bNeural, m_fFs); }
    static long LatencyOf(bool bNeural, float fFs);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    // Any thread
    long NotifyTuningChanged(long lTime) override;
    TPitchNote GetLastInputNote() const { return m_InputNote; }
    TPitchNote GetLastOutputNote() const { return m_OutputNote; }
    bool TakeHeardPitch() { return m_bHeardPitch.Exchange(false); } // whether there was one since the last call

private:
    static constexpr long kPiece = 512;
    using TTuning = std::array<float, 128>; // cents by MIDI note

    struct TChannel
    {
        TChannel(CProcData& procData, long lLineLength);
        CBiquad m_HighPass;
        CInterpolatedDelayLine m_Line;
        CAlignedBuffer<float> m_Sound{ kPiece };
    };

    CAKF_Analyzer& Tracker() { return m_bNeural ? m_Neural : m_Autocorrelation; }
    template <class F> void ForTrackers(F&& set)
    {
        set(m_Autocorrelation);
        set(m_Neural);
    }
    void MakeNotes();
    void ProcessPiece(TProcessInfo const& info, long lFrom, long lFrames);
    void Shift(double dRate, double dPeriod, TProcessInfo const& info, long lFrom, long lFrames);
    void TakeTurns(double dRate, double dPeriod);
    void Read(CInterpolatedDelayLine& line, double dAhead, double dRate, long lFrom, float* pOut, long lFrames) const;

    CProcData m_ProcData;
    CAKF_Analyzer m_Autocorrelation, m_Neural;
    CAlignedBuffer<float> m_Heard{ kPiece };                   // the sound for the trackers
    std::array<float, 2> m_afRate{}, m_afPitch{}, m_afState{}; // the tracker's answers for the current piece
    std::vector<std::unique_ptr<TChannel>> m_vChannels;

    double m_adAhead[2] = {}; // frames by which the delay of each tap is shorter than the latency
    int m_iActive = 0;
    double m_dFade = 0.0; // 0: the first tap is heard, 1: the second
    long m_lWrite = 0;

    float m_fReference = 440.0f, m_fDetuneRate = 0.0f;
    bool m_bNeural = false;
    THandOver<TTuning> m_Tuning;
    TShared<TPitchNote> m_InputNote, m_OutputNote;
    TShared<bool> m_bHeardPitch{ false };
};
}
