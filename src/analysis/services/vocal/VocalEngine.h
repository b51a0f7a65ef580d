#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/glide/Glide.h"
#include "effects/dynamics/Compressor.h"
#include "effects/eq/match/MatchEQ.h"
#include "framework/BasicFX.h"
#include <algorithm>
#include <array>
#include <mutex>

inline namespace vxdsp {

class CFileRef;

// Prepares a voice for a mix by itself: it captures some of it, finds levels and a correcting equaliser offline, and
// then applies a low cut, match EQ, two compressors, a tilt and a gain. The results of the analysis are a list of
// numbers, the "tape", which is stored in settings.
class CZaziVedFX final : public CBasicFX
{
public:
    enum EMode : long { kOriginal, kCapture, kAnalyze, kApply }; // all but kApply let the voice through
    enum EStage : long { kLowCut, kMatch, kCompressor1, kCompressor2, kNormalizer, kNumStages };
    enum EReference : long { kStandard, kEDM, kVintage, kRock, kUserFile, kWhiteNoise, kPinkNoise };
    enum EMacro : int { kBrilliance, kBalance, kDensity }; // kBalance: -1 warm to 1 bright; the others have no effect
    enum EGraph : int { kOverview, kTiltCurve };           // peaks of the capture; the tilt in dB
    static constexpr long kTapeLength = 100, kMaxFrames = 1024;
    using TTape = std::array<float, kTapeLength>;

    // 1 or 2 channels. iPoints: length of the graphs. iMacros has no effect.
    CZaziVedFX(float fFs, long lChannels, long lMaxFrames, int iMacros, int iPoints);
    ~CZaziVedFX() override;

    // Any thread
    void SetMode(int iMode); // an EMode
    void Begin(int iMode); // for each choice of a mode, even if another follows at once; kCapture starts a new capture
    void SetStage(EStage eStage, bool bOn) { m_abStages[eStage] = bOn; } // takes effect with the next analysis
    void SetRange(long l10Seconds) { m_lRange = l10Seconds; }            // length to analyse, the loudest part; 0: all
    bool HasCapture() const { return Captured() >= m_lLeastCapture; }    // enough for an analysis
    bool HasAnalysis() const { return m_bAnalysed; }
    void ForgetAnalysis() { m_bAnalysed = false; }
    void Reset() override;

    // The main thread
    bool Analyze(); // takes seconds; false: too little was captured
    bool LoadCapture(CFileRef const& file);
    // The sound that the match EQ aims at from the next analysis on: an EReference, and the recording for kUserFile
    int SetMatchEQReferenceId(int iReference);
    void SetMatchEQReferenceFile(CFileRef& file);            // a missing file changes nothing
    static char const* MatchEQReferenceName(int iReference); // an EReference's up to kRock; null: there is none
    void SetMatchEQMode(int iMode);                          // 2 learns the voice, 3 corrects it, 0 and 1 neither
    void SetMatchEQFadeExtremes();                           // finds where the correction ends, from the learnt voice
    // The settings of the processors, by the numbers that hosts know: 164 to 190
    static constexpr int kReferenceId = 168;
    void SetInternalPD(int iNumber, float fValue);
    bool IsHeard(EStage eStage) const { return m_abHeardStages[eStage]; }
    TTape GetTape() const { return m_aTape; }
    void RestoreTape(TTape const& aTape); // in place of an analysis
    float* GetGraphData(int iGraph);      // an EGraph; valid until the next call
    long GetDelay() const { return m_bAnalysed && m_abHeardStages[kMatch] ? m_MatchEQ.GetDelay() : 0; } // when applied

    // The audio thread
    void SetPlaying(bool bPlaying) { m_bPlaying = bPlaying; } // the song: it only captures while that plays
    void SetMacro(int iMacro, float fValue);
    long OnProcess(TProcessInfo* pInfo) override;

private:
    friend class CZaziVed;                          // runs single stages
    static constexpr size_t kSpectrumPlace = 10;    // on the tape: behind the stages' values, up to the end
    static constexpr float kTiltRange = 18.0f;      // dB; boosts by half of it at most, cuts by a quarter
    using TSound = std::vector<std::vector<float>>; // by channel
    struct TBuffers
    {
        float* m_apChannels[2] = {};
        size_t m_uFrames = 0;
    };
    static TBuffers BuffersOf(TSound& sound);
    template <class F> static void ForPieces(TBuffers const& buffers, F&& f) // of at most kMaxFrames
    {
        for (size_t u = 0; u < buffers.m_uFrames; u += kMaxFrames) {
            float* apPiece[2] = {};
            for (int c = 0; c < 2; ++c)
                if (buffers.m_apChannels[c])
                    apPiece[c] = buffers.m_apChannels[c] + u;
            f(apPiece, long(std::min(buffers.m_uFrames - u, size_t(kMaxFrames))));
        }
    }

    long Captured() const { return m_bNewCapture ? 0L : m_lCaptured.Get(); }
    void ResetProcessors();
    void TakeMarks(bool bApplied);
    void Capture(TProcessInfo* pInfo);
    void Apply(float** ppSound, long lFrames); // in place
    void RunFilter(CBiquadChain& filter, float** ppSound, long lFrames);
    void SetTilt(float fBalance, float fRangeDb);

    // Whole sounds, in place
    void RunFilter(CBiquadChain& filter, TBuffers const& sound);
    void RunInPlace(CBasicFX& fx, TBuffers const& sound);
    float RunCompressor(int iCompressor, TBuffers const& sound); // answers the gain reduction in dB
    void LearnAndMatch(TBuffers const& sound);
    void AnalyzeStages(TBuffers const& sound);
    void Learn(CMatchEQFX::ELearn eLearn, TBuffers const& sound); // works on a copy
    void LearnReference();
    TSound CopyCapture(size_t uFrom, size_t uFrames) const;
    size_t FindLoudest(size_t& uFrames) const;                  // answers its start; 0 or too many frames become all
    TSound CopyForAnalysis(size_t uFrom, size_t uFrames) const; // fades in and out
    void DrawOverview();
    void DrawTiltCurve();
    float MeasureLoudness(TBuffers const& sound) const;
    static float GainTo(float fTarget, float fLoudness); // dB
    void TakeTape();
    void KeepSpectrum(); // writes the voice's spectrum on the tape, for the match EQ
    void RestoreSpectrum();

    CProcData m_ProcData;
    CBiquadChain m_LowCut, m_Tilt;
    CMatchEQFX m_MatchEQ;
    CCompressor m_Compressor1, m_Compressor2;
    std::unique_ptr<CCompressor> m_pCompressor3; // only used by hosts that run the stages themselves
    std::vector<double> m_vSineTable;
    std::vector<float> m_vGraph;
    CFileRef m_UserReference;
    long m_lReference = kStandard, m_lLearntReference = -1;
    TTape m_aTape{};

    TShared<long> m_lMode{ kOriginal }, m_lRange{ 0 }, m_lCaptured{ 0 };
    TShared<bool> m_abStages[kNumStages], m_bAnalysed{ false };
    // Requests that the audio thread carries out before its next block, unless an analysis runs
    TShared<bool> m_bNewCapture{ false }, m_bApplyAnew{ false }, m_bReset{ true };
    const long m_lLeastCapture;
    std::vector<CAlignedBuffer<float>> m_vCapture; // by channel

    std::mutex m_SettingMutex; // nothing is set during an analysis
    std::mutex m_Mutex; // held while processors or capture belong to the main thread; the audio thread only tries it
    // Set by TakeTape
    bool m_abHeardStages[kNumStages] = {};
    float m_afGains[2] = { 1.0f, 1.0f }, m_fLastGain = 1.0f;

    // Used by the audio thread
    bool m_bPlaying = false;
    float m_fBalance = 0.0f, m_fTiltRange = kTiltRange;
    CGlide m_Applied;
    long m_lToFill = 0; // frames until the sound has passed the processors' delay
    CAlignedBuffer<float> m_aWork[2];
};
}
