#pragma once
#include "dsp/filters/BiquadChain.h"
#include "dsp/glide/Glide.h"
#include "effects/reverb/network/CombBank.h"
#include "effects/reverb/network/EarlyReflections.h"
#include "effects/reverb/network/StereoResampler.h"
#include "effects/reverb/network/SwingDelay.h"

inline namespace vxdsp {

enum BitDepth_t : int { kSinglePrecision = 0, kDoublePrecision = 1 };

// Early reflections for a display
struct TReflectionList
{
    struct TEntry
    {
        float m_fTime, m_fLevel; // ms
    };
    TEntry m_aEntries[40];
    int64_t m_llCount;
};

// The highest values that an owner will ever set: memory is allocated for these
struct TReverbLimits
{
    int m_iQuality = 2;
    float m_fPreDelay = 4000.0f; // ms
};

// A stereo reverb that other effects and instruments embed: early reflections, an echo, parallel combs with three bands
// of decay, and allpasses. It runs at a rate of its own. All of it belongs to the audio thread; new values are heard
// over the next 30 ms, and none of them clicks.
class CReverbBase
{
public:
    // Replaces *ppEngine, which may be null. For an unknown precision it answers false, and *ppEngine is null.
    static bool CreateAndInit(CReverbBase** ppEngine, float fHostFs, long lMaxFrames, int iQuality, BitDepth_t eDepth);
    static bool ChangeBitDepth(CReverbBase** ppEngine, BitDepth_t eDepth); // resets all settings but the quality

    virtual ~CReverbBase() = default;
    // Any number of frames; the outputs may be the inputs. A missing right input or output is the left one. The sound
    // is added to the outputs; iClearOutput clears them first.
    virtual void Process(float** ppIn, float** ppOut, long lFrames, int iClearOutput) = 0;
    virtual void Reset() = 0;
    virtual BitDepth_t GetBitDepth() const = 0;
    virtual void SetSampleRate(float fHostFs) = 0; // at set-up; resets

    void SetQuality(int iQuality) { m_iQuality = iQuality; } // 0, 1, 2: 22050, 44100, 96000 Hz; starts from silence
    int GetQuality() const { return m_iQuality; }
    float GetSampleRate() const { return m_fHostFs; }

    void SetDry(float fGain) { m_fDry = fGain; }
    void SetWet(float fGain) { m_fWet = fGain; }
    void SetDryEnabled(bool bOn) { m_bDry = bOn; }
    void SetWetEnabled(bool bOn) { m_bWet = bOn; }

    // Values are held within their ranges, mostly 0 to 1
    void SetDecayTime(float fSeconds) { Set(m_Settings.m_dDecayTime, fSeconds, 0.01f, 1e6f); }
    void SetRoomType(int iType); // 0 to 22
    void SetCrossoverAndDamping(float fLowMidHz, float fMidHighHz, float fHigh, float fMid, float fLow);
    void SetRoomSize(float f) { Set(m_Settings.m_dSize, f, 0.0f, 0.99f); }
    void SetRoomWidth(float f) { Set(m_Settings.m_dWidth, f); }
    void SetAttack(float f) { Set(m_Settings.m_dAttack, f); }
    void SetSpread(float f) { Set(m_Settings.m_dSpread, f); }
    void SetDiffusion(float f) { Set(m_Settings.m_dDiffusion, f); }
    void SetDensity(float f) { Set(m_Settings.m_dDensity, f); }
    void SetEcho(float fIntensity, float fSizeMs); // 50 to 750 ms
    void SetPreDelay(float fMs) { Set(m_Settings.m_dPreDelay, fMs, 0.0f, 1e5f); }
    void SetAutoModulation(float fDepth);
    void SetModulation(float fAmount, float fHz, float fSpread);
    void SetRandomSeed(float f) { Set(m_Settings.m_dSeed, f, 0.0f, 1000.0f); }

    void SetEarlyLevel(float fGain) { m_fEarlyLevel = fGain; }
    void SetLateLevel(float fGain) { m_fLateLevel = fGain; }
    void SetEarlyLateMix(float f) { m_fEarlyLateMix = f; } // 0 early only, 0.5 both at their level, 1 late only
    void SetEarlyFilterFreqs(float fLowCut, float fHighCut) { m_aCuts[kEarly].SetFreqs(fLowCut, fHighCut); }
    void SetEarlyFilterEnable(bool bLowCut, bool bHighCut) { m_aCuts[kEarly].Enable(bLowCut, bHighCut); }
    void SetLateFilterFreqs(float fLowCut, float fHighCut) { m_aCuts[kLate].SetFreqs(fLowCut, fHighCut); }
    void SetLateFilterEnable(bool bLowCut, bool bHighCut) { m_aCuts[kLate].Enable(bLowCut, bHighCut); }
    void SetOutputEQFreqs(float fLowCut, float fHighCut) { m_aCuts[kOutput].SetFreqs(fLowCut, fHighCut); }
    void SetOutputEQEnable(bool bLowCut, bool bHighCut) { m_aCuts[kOutput].Enable(bLowCut, bHighCut); }

    void GetReflections(TReflectionList* pList) const; // adds to it

protected:
    enum ECuts { kEarly, kLate, kOutput, kNumCuts };
    struct TCuts
    {
        float m_aHz[2] = { 20.0f, 20000.0f };
        bool m_aOn[2] = {};
        bool m_bChanged = true;
        void SetFreqs(float fLowCut, float fHighCut);
        void Enable(bool bLowCut, bool bHighCut);
    };
    void Set(double& dSetting, float f, float fMin = 0.0f, float fMax = 1.0f);

    TReverbSettings m_Settings;
    bool m_bChanged = true; // the settings
    TCuts m_aCuts[kNumCuts];
    int m_iQuality = 1;
    float m_fHostFs = 44100.0f;
    float EarlyGain() const { return std::clamp(2.0f - 2.0f * m_fEarlyLateMix, 0.0f, 1.0f) * m_fEarlyLevel; }
    float LateGain() const { return std::clamp(2.0f * m_fEarlyLateMix, 0.0f, 1.0f) * m_fLateLevel; }
    float m_fWet = 1.0f, m_fDry = 0.0f, m_fEarlyLevel = 1.0f, m_fLateLevel = 1.0f, m_fEarlyLateMix = 0.5f;
    bool m_bDry = true, m_bWet = true;
};

// T: the precision inside the network
template <class T> class CReverb final : public CReverbBase
{
public:
    explicit CReverb(const TReverbLimits& limits = {});

    void Process(float** ppIn, float** ppOut, long lFrames, int iClearOutput) override;
    void Reset() override;
    BitDepth_t GetBitDepth() const override
    {
        return sizeof(T) == sizeof(double) ? kDoublePrecision : kSinglePrecision;
    }
    void SetSampleRate(float fHostFs) override;

private:
    static constexpr long kChunk = CReverbLine<T>::kMaxFrames; // frames that the network computes at once
    static constexpr long kPiece = 4 * kChunk;                 // frames at the network's rate, processed at once
    static constexpr long kHostPiece = CStereoResampler::kMaxIn;

    static double RateOf(int iQuality) { return iQuality == 0 ? 22050.0 : iQuality == 2 ? 96000.0 : 44100.0; }
    double WantedRate() const { return std::min(RateOf(m_iQuality), m_dMaxRate); }
    void BeginAtRate(double dRate);
    void Silence();
    void TakeCuts();
    void TakeSettings();
    void Arrive();
    void RunPiece(float* const (&apSides)[2], long lFrames);
    void RunNetwork(const TPlanShare<T>& share, T* const (&apIn)[2], T* const (&apEarly)[2], T* const (&apLate)[2],
                    long lFrames); // the late sound is added

    const double m_dMaxRate;
    double m_dRate = 44100.0;
    CStereoResampler m_In, m_Out;
    float m_aaWaiting[2][kHostPiece + 64];  // finished host frames, not played yet
    long m_lWaiting = 0, m_lPiece = kPiece; // host frames

    // From one plan to the next
    TReverbPlan m_Old, m_Now;
    CPlanFade m_PlanFade;
    bool m_bFresh = true; // nothing sounds yet

    size_t m_uNow = 0;
    CReverbLine<T> m_aPreDelays[2], m_aHistories[2], m_aAllpasses[TReverbPlan::kMaxAllpasses];
    CEarlyReflections<T> m_Early;
    CSwingDelay<T> m_Chorus, m_Echo;
    CCombBank<T> m_Combs;
    T m_aEmphasis[2] = {};

    CProcData m_CutData;
    CBiquadChain m_EarlyCuts, m_LateCuts, m_OutputCuts;
    CGlide m_WetGlide, m_DryGlide, m_EarlyGlide, m_LateGlide;
    CGlide m_Fade, m_Input; // of wet sound and input, for a change of the rate
};
}
