#pragma once
#include "dsp/blocks/delay/SimplestDelay.h"
#include "effects/eq/vintage/SaturationFX.h"
#include "effects/mastering/MasteringChainFX.h"
#include "effects/mastering/SongAnalysis.h"
#include "platform/HandOver.h"
#include <memory>
#include <mutex>
#include <thread>

inline namespace vxdsp {

// Automatic mastering of a stereo sound: records a song, analyses it on a thread of its own, and plays it through
// stages that are set by the findings. The sound always has the same delay, also the original that users compare with.
class CDaroVazudo
{
public:
    enum AMMode : int { kCollect, kRecord, kAnalyze, kAnalyzed, kMaster, kUndefined };
    enum ECharacter : int { kClean, kValve, kPunch, kTransparent }; // kClean is digital, the others are analog models
    enum EUserEQ : int { kLowShelf, kBell, kHighShelf, kNumBands };
    static constexpr long kGraphPoints = 800; // from 20 Hz to 20 kHz, evenly spaced in octaves

    CDaroVazudo(float fFs, long lMaxFrames);
    ~CDaroVazudo();

    // For the main thread; in a bounce also for the thread that renders
    AMMode GetMode() const { return m_eMode; }
    void Collect(); // from now on the original is heard, clipped at full scale
    void Record();  // while the song plays, up to ten minutes; throws std::bad_alloc
    bool IsRecordingFull() const { return m_lRecorded >= m_lCapacity; }
    bool Analyze(); // false when too little was recorded
    float GetProgress() const { return m_fProgress; }
    bool IsAnalysing() const { return m_eMode == kAnalyze && !m_bAnalysed && !m_bFailed; }
    bool FinishAnalysis();                         // true once, when it has ended
    bool FailAnalysis();                           // true once, when memory was short: then it collects again
    bool Master();                                 // false before there are findings
    void LoadModel(int iCharacter, bool bExcited); // makes a model ready to be chosen; call it with each idle call
    std::shared_ptr<CSongAnalysis::TResult const> GetResult() const;
    void SetResult(CSongAnalysis::TResult result); // as from an analysis
    void SetMatchAmount(float fPercent);           // 0 to 200
    void GetMatchCurve(float* pOut);               // graphs: 1 is 12 dB
    struct TUserEQ
    {
        bool m_bOn;
        float m_afHz[kNumBands], m_afDb[kNumBands];
    };
    void GetUserCurve(TUserEQ const& eq, long lBand, float* pOut); // kNumBands: all
    float const* GetGraphFrequencies() const { return m_vGraphHz.data(); }

    long GetProcessDelay() const { return m_lDelay; } // any thread

    // For the audio thread
    void SetUserEQ(bool bOn, bool bFirst); // bFirst: before the compressors
    void SetUserFrequency(EUserEQ eBand, float fHz);
    void SetUserGain(EUserEQ eBand, float fDB);
    void SetComparing(bool bOn);
    void SetLevelMatched(bool bOn) { m_bMatchesLevel = bOn; } // as loud as the original
    void SetModel(int iCharacter, bool bExcited);             // an analog model plays once it is loaded
    void SetWidth(float f) { m_Stages.SetWidth(f); }
    void SetLoudness(float f)
    {
        m_fLoudness = f;
        m_Stages.SetLoudness(f);
    }
    void Reset();
    void Process(TProcessInfo* pInfo, float* const* ppHeard); // ppHeard: the sound that meters show

private:
    struct TFree
    {
        void operator()(float* p) const { std::free(p); }
    };
    using TRecording = std::unique_ptr<float[], TFree>;

    // Models are numbered: twice the character, plus 1 if excited
    enum EModel : int { kExcitedClean = 2 * kClean + 1, kFirstAnalog = 2 * kValve };

    void SetFadeTime(float fMs);
    void StopRecording();
    void RecordBlock(TProcessInfo const* pInfo);
    void Begin();
    bool HasNewModel() const { return m_iWanted != m_iModel && (m_iWanted < kFirstAnalog || m_iWanted == m_iLoaded); }
    void ChangeModel();
    void ResetStages();
    void PlayStages(long lFrames, long lPosition);
    float MatchedGain() const;

    const float m_fFs;
    const long m_lCapacity; // of a recording, frames
    CProcData m_ProcData;
    CMasteringStages m_Stages;
    CSaturationFX m_Saturation;
    CAnalogModelingMasteringChainFX m_Analog;
    CBiquadChain m_aUserEQ[2];               // behind the compressors, and in front of them
    CBiquadChain m_ShownEQ;                  // to draw curves; only for the main thread
    long m_lModelDelay, m_lDelay, m_lMemory; // m_lMemory: frames until a sound has gone through
    CSimplestDelay m_Input;

    TShared<AMMode> m_eMode{ kUndefined };
    TRecording m_apRecording[2];
    std::atomic<bool> m_bRecords{ false }, m_bInBlock{ false };
    TShared<long> m_lRecorded{ 0 };
    std::jthread m_Analysis;
    std::atomic<bool> m_bAnalysed{ false }, m_bFailed{ false };
    TShared<float> m_fProgress{ 0.0f };
    // Guards the findings: a bounce takes them on its own thread, while the main thread may save or replace them
    mutable std::recursive_mutex m_Taking;
    CSongAnalysis::TResult m_NewResult; // for the analysis while it runs
    std::shared_ptr<CSongAnalysis::TResult const> m_pResult = std::make_shared<CSongAnalysis::TResult>();
    bool m_bHasResult = false;
    THandOver<TMasteringFindings> m_Findings;
    std::vector<float> m_vGraphHz;
    std::vector<double> m_vGraphSines;

    // See EModel. Idle calls load analog models, while the present one goes on playing.
    TShared<int> m_iLoaded{ -1 };
    int m_iWanted = 0, m_iModel = 0;

    TMasteringFindings m_Heard;
    float m_fLoudness = 0.0f;
    bool m_bCompares = false, m_bMatchesLevel = false, m_bPlays = false;
    bool m_bBegins = true;                  // nothing was played since the last reset
    long m_lSilent = 0;                     // frames that went in since the last sound
    long m_lWarmUp = 0;                     // frames before the stages can take over from the original
    CGlide m_Original, m_Mastered, m_Fresh; // gains; m_Fresh: of the input to the stages
    CAlignedBuffer<float> m_aWork[2];
    float* m_apWork[2];
};
}
