#pragma once
#include "instruments/larkspur/LarkspurVoice.h"
#include "platform/AlignedBuffer.h"
#include "synth/SynthBackplane.h"
#include <array>

inline namespace vxdsp {

// Renders up to 96 voices, four side by side
class CLarkspurBackplane : public CSynthBackplane
{
public:
    explicit CLarkspurBackplane(CProcData& procData);

    // Large stacks sound fuller when their voices differ a little
    static bool Varies(long lUnison) { return lUnison >= 4; }

    void Set(TLarkspurSettings const& settings);
    void BeginSound() // notes from here on sound the same, whatever was played before
    {
        for (auto& p : m_avpVoices)
            p->m_bNewSound = true;
    }
    void SetLfoRates(float fLfo, float fVibrato); // Hz
    // lFrame: frames until a synced period begins; -1: none does; below: it began so many frames ago. bJumps: the LFO
    // wasn't on its way there
    void SetLfoSync(long lLfo, long lFrame, bool bJumps)
    {
        if (lFrame != -1) // else the last one still counts for notes that begin late
            m_alSync[lLfo] = lFrame;
        m_abJumps[lLfo] = bJumps;
    }
    void SetWavetable(CDigiOscWavetable* pTable);                  // any thread
    float GetLfoValue(long lLfo) const { return m_afShown[lLfo]; } // 0 LFO, 1 vibrato: of the last note

    void Setup() override {}
    void TickleMemory() override
    {
        m_Lines.TickleMemory();
        m_WaitingLines.TickleMemory();
    }
    void Reset() override;
    void ResetBrightness();
    void Start(long lVoice, float fTuning, float fPitch, float fVelocity, long lMode) override;
    float GetGlideStart(long lVoice) const override
    {
        return m_avpVoices[lVoice]->GetGlideStart(m_pSynth->m_fLastPitch);
    }
    void SetGlideStart(long lVoice, float fPitch) override { Voice(lVoice).SetGlideStart(fPitch); }
    void Stop(long lVoice, float) override { Voice(lVoice).Stop(); }
    long Shutdown(long lVoice, long lBlocks) override;
    bool SetNoteDetune(long lVoice, float fSemitones, bool bAtOnce) override;
    void SetVoicePitchbend(long lVoice, float f) override { SetVoice(lVoice, CLarkspurVoice::kBend, f); }
    void SetPolyPressure(long lVoice, float f) override { SetVoice(lVoice, CLarkspurVoice::kPressure, f); }
    void OnSetVoiceControlChange(long lVoice, long lController, float fValue) override;
    void SetPitchbend(float fSemitones) override { m_Common.m_To[kBend] = fSemitones; }
    void SetPressure(float f) override { m_Common.m_To[kPressure] = f; }
    void SetModWheel(float f) override { m_Common.m_To[kWheel] = f; }
    void SetExpression(float f) override;
    void OnSetControlChange(long lController, float fValue) override;
    void Process(float** ppIn, float** ppOut) override;

private:
    // Values that all voices share. They glide from control block to control block.
    enum ECommon {
        kBend,
        kPressure,
        kWheel,
        kControlX,
        kCutoff,
        kBrightness,
        kResonance,
        kMix,
        kSineLevel,
        kShapeByLfo,
        kShapeByEnv,
        kShape1,
        kShape2,
        kSpecial,
        kFMShape,
        kVibratoDepth,
        kCutoffByLfo,
        kCutoffByEnv,
        kKeyFollow,
        kFilterFM,
        kLfoVia,
        kVibratoVia,
        kNumCommon = 24
    };
    using TCommon = TCommonValues<kNumCommon>::TRow;
    struct TRow // values of four voices in a control block
    {
        TFloat4 m_Pitch, m_Glide, m_LfoVia, m_VibratoVia, m_ToShape, m_ToCutoff, m_ToVariation;
    };
    using TGroup = TVoiceGroup<CLarkspurVoice>;

    CLarkspurVoice& Voice(long l) // to change it
    {
        m_bTouched = true;
        return *m_avpVoices[l];
    }
    void SetVoice(long lVoice, CLarkspurVoice::EControl e, float f)
    {
        CLarkspurVoice& voice = Voice(lVoice);
        voice.Set(e, f, !voice.IsOn());
    }
    void Update(CLarkspurVoice& voice);
    void AimCommon();
    void Pan();
    void Deviate();
    void RunShownLfos();
    void Render(TGroup const& group, bool bLast);
    bool Begin(TGroup const& group); // true: its controls are as before
    bool CanWait(TGroup const& group) const;
    bool Rests(TGroup const& group) const;
    template <class F> void ForKeptLines(F&& f);
    void MakeRows(TGroup const& group);
    void RunControls(TGroup const& group);
    void AimOscillators(TGroup const& group, long j, TFloat4 shape, TFloat4 pitch);
    void RunOscillators(TGroup const& group);
    void RunFilter(TGroup const& group);
    void Add(TGroup const& group, CLarkspurLines& lines, bool bSteady);
    static void SetWeights(TLarkspurSettings const& s, float fRate, TFloat8& voice, TCommon& common);

    TLarkspurSettings m_Settings;
    uint32_t m_uVersion = 1;
    TShared<long> m_lOldTables{ 0 }; // voices below this number may still hold an old table
    float m_afRates[2] = { 1.0f, 1.0f };
    long m_alSync[2] = { -1, -1 };
    bool m_abJumps[2] = {};
    float m_fBrightness = 0.5f;             // of controller 74
    CLarkspurLines m_Lines, m_WaitingLines; // the latter for a group that waits to be filtered with the next one
    TGroup m_Waiting{};                     // without voices: no group waits
    bool m_bWaitingRests = false;
    std::array<std::unique_ptr<CLarkspurVoice>, kMaxVoices> m_avpVoices;
    std::array<float, kMaxVoices> m_afPan{}; // -1 to 1
    std::array<float, 16> m_afPlaces{};      // added to m_afPan
    size_t m_uPlace = 0;
    long m_lLastVoice = 0;
    TShared<float> m_afShown[2]{ 0.0f, 0.0f };
    CPolyLfo m_aShownLfos[2];                     // shown while no note sounds
    bool m_bRests = false, m_bFirstGroup = false; // the latter: in this call

    TCommonValues<kNumCommon> m_Common;
    TFloat8 m_VoiceWeights = {};
    std::vector<TRow> m_vRows;
    // A group's controls as the last call left them, for use while all of them rest
    static constexpr size_t kKeptLines = 16;
    struct TResting
    {
        bool m_bRests = false;
        uint32_t m_uVersion = 0; // of the settings
        TGroup m_Group{};
        TFloat4 m_aValues[kKeptLines];
    };
    TResting m_aResting[kMaxVoices / 4];
    size_t m_uGroup = 0;                   // number of the current group in the call
    bool m_bTouched = true;                // a voice may have been changed since the last call
    bool m_bOwnRest = false;               // whether the gliding values of the current group rest
    CAlignedBuffer<float> m_Left, m_Right; // sums, still four lanes
};
}
