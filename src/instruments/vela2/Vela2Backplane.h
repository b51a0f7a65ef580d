#pragma once
#include "dsp/RandomSequence.h"
#include "dsp/blocks/dynamics/EnvFollower.h"
#include "instruments/vela2/Vela2Mixer.h"
#include "synth/SynthBackplane.h"

inline namespace vxdsp {

// The points of the vector envelope, and the fixed values that sound while it doesn't play
struct TVela2Points
{
    static constexpr size_t kPoints = 16, kDims = 5; // levels of the oscillators, then the pad's X and Y
    using TLevels = std::array<float, kDims>;
    std::array<TLevels, kPoints> m_aLevels{};
    std::array<float, kPoints> m_afTimes{}; // ms, of the segment before the point
    TLevels m_aFixed{};
    struct TEdit
    {
        int32_t m_iPoint = 0;
        float m_fFraction = 0.0f; // place of a new point in the segment behind m_iPoint; below 0: m_iPoint was deleted
        bool operator==(TEdit const&) const = default;
    };
    static constexpr uint32_t kEdits = 8;
    std::array<TEdit, kEdits> m_aEdits{}; // a ring of the last ones
    uint32_t m_uEdits = 0;                // how many there have been
    bool operator==(TVela2Points const&) const = default;
};

// Renders up to 32 voices, four side by side. All on the audio thread but for the two switches of controller 74.
class CVela2Backplane : public CSynthBackplane
{
public:
    static constexpr long kVoices = 32;
    using C = TVela2Common;

    // Throws std::invalid_argument when the longest block has less than three control blocks
    CVela2Backplane(CProcData& procData, long lOutputs, long lInputs, float const* pfAngles);

    void Setup() override {}
    void TickleMemory() override
    {
        m_Lines.TickleMemory();
        m_MoreLines.TickleMemory();
    }
    void Reset() override;
    void ResetBrightness() { m_fBrightness = 0.5f; }
    void ResetPhases() // so that oscillators that ran freely don't stay apart
    {
        ForVoices([](CVela2Voice& v) { v.ResetPhases(); });
    }
    void Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode) override;
    float GetGlideStart(long lVoice) const override { return m_avpVoices[lVoice]->GetGlideStart(); }
    void SetGlideStart(long lVoice, float fPitch) override { Voice(lVoice).SetGlideStart(fPitch); }
    void Stop(long lVoice, float) override { Voice(lVoice).Stop(); }
    long Shutdown(long lVoice, long lBlocks) override { return Voice(lVoice).Shutdown(lBlocks); }
    bool SetNoteDetune(long lVoice, float fSemitones, bool bAtOnce) override;
    void FirstVoiceOn(float, long) override;
    void AnyVoiceOn() override;
    void LastVoiceOff() override;
    void Process(float** ppIn, float** ppOut) override;
    void SetPitchbend(float f) override { Set(C::kBend, f); }
    void SetPitchbendMod(float f) override { Set(C::kBender, f); }
    void SetVoicePitchbend(long lVoice, float f) override { SetVoice(lVoice, CVela2Voice::kBend, f); }
    void SetModWheel(float f) override { Set(C::kWheel, f); }
    void SetPressure(float f) override { Set(C::kTouch, f); }
    void SetPolyPressure(long lVoice, float f) override { SetVoice(lVoice, CVela2Voice::kPressure, f); }
    void OnSetControlChange(long lController, float fValue) override;
    void OnSetVoiceControlChange(long lVoice, long lController, float fValue) override;
    void OnMultiMonoChange(bool bOn) override
    {
        m_bOwnControllers = bOn;
        m_bTouched = true;
    }

    // Settings. Those that would click when they change glide, or fade out and in again.
    void Set(C::EValue e, float f) { m_Common.m_To[e] = f; }
    void SetOscOn(int iOsc, bool bOn); // iOsc 0 to 2
    void SetOscWave(int iOsc, float fValue);
    void SetOscTable(int iOsc, long lWave);
    void SetCutoff(int iFilter, float f) { m_afCutoffs[iFilter] = f; }
    void EnableFilter1CC74Modulation(bool b) { m_abBrightness[0] = b; } // any thread
    void EnableFilter2CC74Modulation(bool b) { m_abBrightness[1] = b; }
    void SetCtrlAssign(int iSlot, long lController); // 0 to 5
    void SetEnv1Trigger(long lMode)
    {
        m_lEnv1Trigger = lMode;
        m_bTouched = true;
    }
    void EditPoints(TVela2Points const& points); // inserts and deletes as people did, before new parameters
    void SetPoints(TVela2Points const& points);
    void SetPan(long lVoices, float fWidth); // spreads the first lVoices from side to side
    void SetPanLeftRight(float fWidth);      // half of the voices on either side
    CVela2Router& Routes() { return m_Router; }
    CPolyLfo& Lfo2() { return m_Lfo2; }
    template <class F> void ForVoices(F&& f)
    {
        m_bTouched = true;
        for (auto& p : m_avpVoices)
            f(*p);
    }
    template <class F> void ForEnvelopes(long lEnv, F&& f) // 1 to 3
    {
        if (lEnv == 1)
            f(m_Env1);
        ForVoices([&](CVela2Voice& v) { f(lEnv == 1 ? v.m_Env1 : lEnv == 2 ? v.m_Env2 : v.m_Amp); });
    }

private:
    using L = TVela2Lines;
    using TGroup = CVela2Mixer::TGroup;

    CVela2Voice& Voice(long l) // to change it
    {
        m_bTouched = true;
        return *m_avpVoices[l];
    }
    void SetVoice(long lVoice, CVela2Voice::EControl e, float f) { Voice(lVoice).Set(e, f, !Voice(lVoice).IsOn()); }
    bool IsAssigned(long lController) const;
    void StartEnv1();
    void TakeChanges(bool bSilent);
    void TakeWaves(bool bSilent);
    void TakePoints(bool bSilent);
    void Rewire();
    bool IsHeard(L::EControl eLine, C::EValue e) const { return m_Router.IsWritten(eLine) || !m_Common.Stays(e, 0.0f); }
    float ValueAtStart(CVela2Voice const& voice, L::EControl e, float fPitch, float fVelocity, float fRandom1,
                       float fRandom2);
    void RunShared(float** ppIn);
    void ListFills();
    void Fill();
    void FillUnplayed(L::EControl eLine, C::EValue e, C::EValue ePlayed);
    void RunControls(TGroup const& group);
    bool RunsVector() const;
    bool Rests(TGroup const& group);
    void RunOscillators(TGroup const& group, bool bSine, bool bRests);
    void Begin(TGroup const& group, CVela2Mixer& mixer);
    template <class F> void RunFilters(long lGroups, bool (CVela2Mixer::*pUses)() const, F&& filter);
    void Render(long lGroups);
    void Add(TGroup const& group, CVela2Mixer& mixer);

    CVela2Lines m_Lines, m_MoreLines; // the latter for the filters of a second group
    // Settings that lines are filled with, before routes and the voices' own controllers add to them
    struct TFill
    {
        L::EControl m_eLine;
        C::EValue m_eValue;
        bool m_bAgain; // fill it for each group, because something adds to it
    };
    std::vector<TFill> m_vFills;
    std::vector<L::EControl> m_vCleared; // lines that begin with 0
    long m_lFilled = 0;                  // control blocks of lines without m_bAgain that are still filled
    // A group's controls as the last call left them, for use while all of them rest
    struct TResting
    {
        bool m_bRests = false;
        TGroup m_Group{};
        std::array<TFloat4, size_t(L::kNumControls)> m_aValues; // of the lines in m_vOfGroup
    };
    TResting m_aResting[kVoices / 4];
    std::vector<L::EControl> m_vOfGroup; // lines that differ from group to group
    long m_lGroup = 0;                   // number of the current group in the call
    bool m_bTouched = true;              // a voice, or what moves it, may have been changed since the last call
    bool m_bOwnRest = false;             // whether the gliding values of the current group rest
    CVela2Common m_Common;
    CVela2Router m_Router;
    CVela2Mixer m_aMixers[2];
    TGroup m_aGroups[2];        // groups that are rendered together
    bool m_bFirstGroup = false; // the next group is the first one of the call
    std::array<std::unique_ptr<CVela2Voice>, size_t(kVoices)> m_avpVoices;
    // Sums for the outputs, still four lanes; with one output the second isn't heard
    std::vector<CAlignedBuffer<float>> m_vSums;
    CPolyLfo m_Lfo2;
    CADSRrc m_Env1; // instead of the voices' own, when the first or every note triggers it
    CEnvFollower m_SideChain;
    TRandomSequence m_Random;
    float m_fOwnWeight; // of the voices' own controllers
    // For the current call: the voices' nodes that are heard, as bits of ENode, and the number of control blocks. Then
    // the control blocks that m_Env1 has rested.
    unsigned m_uHeard = 0;
    float m_fBlocks = 0.0f, m_fEnv1Behind = 0.0f;

    struct TOsc
    {
        float m_fValue = 0.0f;
        bool m_bOn = true;
        TVela2Wave m_Heard;
    } m_aOscs[3];
    long m_lReached = 0;                                           // the control block that was rendered last
    bool m_bNewWaves = true, m_bNewPoints = true, m_bRests = true; // the latter: nothing sounded in the last call
    bool m_bOwnControllers = false;
    TVela2Points m_Points, m_PointsTo; // as the voices have them, and as set
    float m_afCutoffs[2] = {};
    TShared<bool> m_abBrightness[2]{ false, false }; // controller 74 moves the cutoff
    float m_fBrightness = 0.5f;
    long m_alCtrlAssign[6] = { 11, 2, 16, 17, 18, 19 };
    long m_lEnv1Trigger = 0; // 0: each voice has its own; one for all: 1 the first note starts it, 2 every note does
};
}
