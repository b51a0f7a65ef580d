// Phase Jogger, and Duo Sweep with two phasers side by side
#include "dsp/RingFrames.h"
#include "effects/modulation/PhaserFX.h"
#include "effects/modulation/SongRate.h"
#include "effects/pedalboard/PedalStages.h"
#include "platform/VectorDSP.h"

// Turns knob values into phaser settings for two pedals, one built from a single stage and one
// that runs its own signal path. Both keep a settings struct per phaser, change one field for each
// knob and send the whole struct again. A rate that follows the song is marked by -1 in the
// settings, and the real rate and phase are then handed over at the start of each block. Both also
// report how long they ring after the input ends, worked out from the current knobs by
// PhaserRings.
inline namespace vxdsp {

// Frames for which a phaser rings. Its stages delay the sound most where the sweep is lowest.
static long PhaserRings(float fStages, float fLowestHz, float fFeedback, float fFs)
{
    // A first-order all-pass stage delays low frequencies by 1 / (pi * f) seconds, so the stages
    // together give 1000 * stages / (pi * f) milliseconds. Eight stages at 20 Hz come to about 127
    // ms. The floor of 20 Hz keeps the division away from zero, and the feedback changes from
    // percent to a fraction.
    return RingFrames(1000.0f * fStages / (float(M_PI) * std::max(fLowestHz, 20.0f)), 0.01f * fFeedback, fFs);
}

// Phase Jogger

namespace {
enum EPhaserPedalParam : int { kSync = 2, kRate, kFeedback, kDepth };
} // namespace

static constexpr TParamRow kJoggerParams[] = {
    // index     kind                   name        short     unit  min    max  positions preset format
    { kRate,     EParamKind::PolySync,  "Rate",     "Rate",   "Hz", 0.02f, 6,   200,      0.3f,  "#4.3f", { .digits = 2, .exponent = 5, .linearShare = 0.025f, .notes = 25, .noteTable = CStompBoxBaseShell::m_pPolySyncEntryData16up + 3, .notesBackwards = true } },
    { kFeedback, EParamKind::Linear,    "Feedback", "Fdback", "%",  0,     100, 100,      51 },
    { kDepth,    EParamKind::TwoLinear, "Depth",    "Depth",  "%",  0,     100, 133,      67,    "%f",    { .breakValue = 67, .breakPosition = 67 } },
};

namespace {
class CStompBoxPhaser final : public CStagesPedal
{
public:
    explicit CStompBoxPhaser(bool bStandAlone) : CStagesPedal(eSBBaseTypePhaser, bStandAlone, kJoggerParams) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kRate, kDepth }; }
    bool SupportsMonoToStereo() const override { return true; }

    long SubclassSetup() override
    {
        CStagesPedal::SubclassSetup();
        // AddSync refers to the rate by its index, so it comes after the base class has done its
        // setup.
        AddSync(kSync, kRate);
        return 0;
    }
    void AddStages(long lChannels) override
    {
        m_pPhaser = Add<CPhaserFX>(GetSampleRate(), NumInputChannels(), lChannels, 512L, kBusNone);
    }
    void PedalChange(long lIndex, float fValue) override
    {
        // Only the field of the changed knob is updated; the others keep their last values in
        // m_Settings, and the full set is sent below. When FollowSync returns no positive rate, -1
        // is stored and SubclassExecute supplies the rate.
        if (lIndex == kRate) {
            const float fRate = FollowSync(kRate, fValue);
            m_Settings.m_fRate1 = fRate > 0.0f ? fRate : -1.0f;
        } else if (lIndex == kFeedback)
            m_Settings.m_fFeedback = fValue;
        else if (lIndex == kDepth)
            m_Settings.m_fSweepStart = LowestHz(fValue);
        m_pPhaser->Coefficients(m_Settings);
    }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        // The song's rate and phase must reach the phaser before the stages run, or this block
        // would still sweep with the old ones.
        if (IsSynced())
            m_pPhaser->FollowSong(1, GetSyncRate(), GetSyncPhase());
        CStagesPedal::SubclassExecute(pInfo);
    }

    long SubclassGetRegionGate() override
    {
        // With the preset depth of 67 %, LowestHz gives 20 * 10^(0.33 * 2.4313638), about 127 Hz,
        // where the eight stages delay by about 20 ms. More depth lowers that frequency and
        // lengthens the ringing.
        return PhaserRings(kStages, LowestHz(CtrlValue(kDepth)), CtrlValue(kFeedback), GetSampleRate());
    }

private:
    // Shared by the settings and the ringing time, so that a change here keeps the two in step.
    static constexpr float kStages = 8.0f;
    // From 5400 Hz without depth down to 20 Hz
    static float LowestHz(float fDepth) { return 20.0f * std::pow(10.0f, (1.0f - 0.01f * fDepth) * 2.4313638f); }

    CPhaserFX* m_pPhaser = nullptr;
    // The top of the sweep is fixed, and Depth moves the bottom. At depth 0 both are 5400 Hz and
    // nothing sweeps.
    CPhaserFX::TSettings m_Settings{
        .m_fSweepStop = 5400.0f, .m_fStages = kStages, .m_fPhaseSpread = -180.0f, .m_fMix = 50.0f
    };
};
} // namespace

// Duo Sweep: the left side goes through the first phaser, the right one through the second, and each is also mixed into
// the other side

namespace {
// The first six names are offsets within one phaser, and kFirst and kSecond are where each block
// of six begins. Index 13 is thus kSecond + kCeiling. kSync comes from the enum of the other pedal
// and holds index 2, just before kFirst. A further knob per phaser would have to move kSecond and
// kOutputMix as well.
enum EDuoSweepParam : int {
    kDuoRate, kOrder, kDuoFeedback, kFloor, kCeiling, kTone, kNumKnobs, // of each phaser, from its first one on:
    kFirst = 3, kSecond = 9, kOutputMix = 15
};
} // namespace

// clang-format off
#define VXDSP_DUO_PHASER(iFirst, pPrefix, pShortPrefix, fRate, fFloor, fCeiling, fTone) \
    { iFirst + kDuoRate,     EParamKind::PolySync, "Rate",          "Rate",    "Hz", 0.02f, 6,     200, fRate,    "#4.3f", { .digits = 2, .prefix = pPrefix, .shortPrefix = pShortPrefix, .exponent = 5, .linearShare = 0.025f, .notes = 25, .noteTable = CStompBoxBaseShell::m_pPolySyncEntryData16up + 3, .notesBackwards = true } }, \
    { iFirst + kOrder,       EParamKind::Linear,   "Order",         "Order",   "",   4,     12,    8,   8,        "%f",    { .prefix = pPrefix, .shortPrefix = pShortPrefix } }, \
    { iFirst + kDuoFeedback, EParamKind::Linear,   "Feedback",      "Fdback",  "%",  0,     100,   100, 50,       "%f",    { .prefix = pPrefix, .shortPrefix = pShortPrefix } }, \
    { iFirst + kFloor,       EParamKind::Log,      "Sweep Floor",   "Floor",   "Hz", 20,    20000, 127, fFloor,   "%f",    { .digits = -2, .prefix = pPrefix, .shortPrefix = pShortPrefix } }, \
    { iFirst + kCeiling,     EParamKind::Log,      "Sweep Ceiling", "Ceiling", "Hz", 20,    20000, 127, fCeiling, "%f",    { .digits = -2, .prefix = pPrefix, .shortPrefix = pShortPrefix } }, \
    { iFirst + kTone,        EParamKind::Linear,   "Tone",          "Tone",    "",   -100,  100,   200, fTone,    "%f",    { .prefix = pPrefix, .shortPrefix = pShortPrefix } }
// clang-format on

static constexpr TParamRow kDuoParams[] = {
    VXDSP_DUO_PHASER(kFirst, "Phaser 1", "1", 0.04f, 1000, 5000, -50),
    VXDSP_DUO_PHASER(kSecond, "Phaser 2", "2", 0.5f, 100, 1000, 50),
    { kOutputMix, EParamKind::Linear, "Output Mix", "Output Mix", "%", 0, 100, 100, 50 },
};
#undef VXDSP_DUO_PHASER

// Bands 0 and 1 form the high-pass and bands 2 and 3 the low-pass. SetTone relies on this order.
// The starting frequencies leave the whole audible range open.
static constexpr TVoicingBand kToneBands[] = {
    { eBQHighPass, 20.0f, 0.0f },   { eBQHighPass, 20.0f, 0.0f },
    { eBQLowPass, 20000.0f, 0.0f }, { eBQLowPass, 20000.0f, 0.0f },
};

namespace {
class CStompBoxDuoSweep final : public CStompBoxBaseShell
{
public:
    explicit CStompBoxDuoSweep(bool bStandAlone) : CStompBoxBaseShell(eSBBaseTypeDuoSweep, bStandAlone) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kOutputMix }; }
    bool SupportsMonoToStereo() const override { return true; }

    long SubclassSetup() override
    {
        // Two channels even in a mono slot, because each phaser has its own tone setting. The
        // filters, phasers and song rates are made before the controllers, since PedalChange uses
        // them without a null check.
        m_pTone = NewVoicing(GetSampleRate(), 2, kToneBands, true);
        for (int b : { 1, 3 })
            m_pTone->GetChain()->SetQ_VariButtN(-1, b, 0.71f, 3, 1, true);
        for (TSide& side : m_aSides) {
            // One channel in and one out: the stereo image comes from the mix in SubclassExecute.
            side.m_pPhaser = std::make_unique<CPhaserFX>(GetSampleRate(), 1, 1, 512, kBusNone);
            side.m_pSong = std::make_unique<CSongRate>(GetSampleRate());
            side.m_vSound.Allocate(size_t(GetMaxFrames()));
        }
        AddPedalState();
        AddControllers(kDuoParams);
        AddSync(kSync, kFirst + kDuoRate, kSecond + kDuoRate);
        return 0;
    }
    void PedalChange(long lIndex, float fValue) override
    {
        // The output mix must be tested first. Its index 15 is also above kSecond, and (15 - 3) %
        // 6 would make it the second phaser's rate. Wet and dry gains add up to 1.
        if (lIndex == kOutputMix) {
            SetWetScale(0.01f * fValue);
            SetDryScale(1.0f - 0.01f * fValue);
        } else if (lIndex >= kFirst)
            SideChange(lIndex >= kSecond, (lIndex - kFirst) % kNumKnobs, fValue);
    }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        const Vec::TLen uFrames = Vec::TLen(pInfo->m_lFrames);
        // With a single input both pointers name the same channel, so each phaser gets the same
        // sound through its own filter. The inputs are read here only, before an output is
        // written.
        float *apIn[2] = { pInfo->m_ppInputs[0], pInfo->m_ppInputs[NumInputChannels() == 2] },
              *apSide[2] = { m_aSides[0].m_vSound.data(), m_aSides[1].m_vSound.data() };
        TProcessInfo tone(pInfo->m_lPosition, pInfo->m_lFrames, apIn, apSide);
        m_pTone->Process(&tone);
        for (int s = 0; s < 2; ++s) {
            TSide& side = m_aSides[s];
            if (side.m_pSong->IsOn()) {
                // BeginBlock comes before the rate and phase are read, so that they belong to this
                // block.
                side.m_pSong->BeginBlock(*pInfo);
                side.m_pPhaser->FollowSong(1, side.m_pSong->GetHertz(), side.m_pSong->GetPhase());
            }
            TProcessInfo info(pInfo->m_lPosition, pInfo->m_lFrames, apSide + s, apSide + s);
            side.m_pPhaser->Process(&info);
        }
        const bool bStereo = NumOutputChannels() == 2;
        for (int c = 0; c <= int(bStereo); ++c) {
            // One output gets both phasers equally at 0.707. With two, each side favours its own
            // phaser, the other being about 3.6 dB lower.
            const float fOwn = bStereo ? 0.8775f : 0.707f, fOther = bStereo ? 0.5775f : 0.707f;
            float const *const pOwn = apSide[c], *const pOther = apSide[1 - c];
            for (Vec::TLen i = 0; i < uFrames; ++i)
                pInfo->m_ppOutputs[c][i] = fOwn * pOwn[i] + fOther * pOther[i];
        }
    }
    void OnReset() override
    {
        for (TSide& side : m_aSides)
            side.m_pPhaser->Reset();
        m_pTone->Reset();
    }

    long SubclassGetRegionGate() override
    {
        // The longer of the two phasers decides. Floor may be set above Ceiling, so the lower of
        // the two knobs is taken as the bottom of the sweep.
        long lFrames = 0;
        for (int i : { kFirst, kSecond })
            lFrames = std::max(lFrames, PhaserRings(CtrlValue(i + kOrder),
                                                    std::min(CtrlValue(i + kFloor), CtrlValue(i + kCeiling)),
                                                    CtrlValue(i + kDuoFeedback), GetSampleRate()));
        return lFrames;
    }

    // In a mono slot both phasers hear the one channel, and are heard in it
    void MakeInBuffersDualMono(TProcessInfo* pInfo) override
    {
        Vec::Copy(pInfo->m_ppInputs[0], pInfo->m_ppInputs[1], Vec::TLen(pInfo->m_lFrames));
    }
    void MakeOutBuffersDualMono(TProcessInfo* pInfo, bool) override
    {
        float *const pL = pInfo->m_ppOutputs[0], *const pR = pInfo->m_ppOutputs[1];
        // The sum of both sides holds each phaser at 0.8775 + 0.5775 = 1.455, and the factor
        // brings that to about 0.72, near the 0.707 of a single output.
        for (long i = 0; i < pInfo->m_lFrames; ++i)
            pL[i] = pR[i] = 0.49657604f * (pL[i] + pR[i]);
    }

private:
    // State of one phaser. m_vSound receives the filtered input, then the phaser works on it in
    // place. The phaser's own mix is fully wet, as the dry sound is blended in by the output mix.
    struct TSide
    {
        std::unique_ptr<CPhaserFX> m_pPhaser;
        std::unique_ptr<CSongRate> m_pSong;
        CPhaserFX::TSettings m_Settings{ .m_fPhaseSpread = -180.0f, .m_fMix = 100.0f };
        CAlignedBuffer<float> m_vSound;
    };

    void SideChange(int iSide, long lKnob, float fValue)
    {
        TSide& side = m_aSides[iSide];
        CPhaserFX::TSettings& settings = side.m_Settings;
        switch (lKnob) {
        case kDuoRate:
            // The cast holds because the rate rows are of kind PolySync. CSongRate takes in the
            // controller and its value first, and only then can IsOn tell whether the phaser's own
            // rate applies.
            side.m_pSong->Set(*static_cast<CCTRLPolySync*>(GetController((iSide ? kSecond : kFirst) + kDuoRate)),
                              fValue);
            settings.m_fRate1 = side.m_pSong->IsOn() ? -1.0f : fValue;
            break;
        case kOrder: settings.m_fStages = std::floor(fValue); break;
        case kDuoFeedback: settings.m_fFeedback = fValue; break;
        case kFloor: settings.m_fSweepStart = fValue; break;
        case kCeiling: settings.m_fSweepStop = fValue; break;
        // Tone belongs to the filter, so it returns before the phaser's coefficients are sent.
        case kTone: SetTone(iSide, 0.01f * fValue); return;
        }
        side.m_pPhaser->Coefficients(settings);
    }
    // Above 0 less bass, below 0 less treble
    void SetTone(int iSide, float f)
    {
        // For f from 0 to 1 the high-pass rises from 20 to about 667 Hz; from 0 to -1 the low-pass
        // falls from about 20000 to 667 Hz. The presets of -50 and 50 give a low-pass near 3650 Hz
        // and a high-pass near 115 Hz. The filter not in use stays fully open.
        const float fHighPass = 20.0f * std::pow(10.0f, 1.5231f * std::max(f, 0.0f)),
                    fLowPass = f < 0.0f ? 667.0f * std::pow(10.0f, 1.4769f * (f + 1.0f)) : 20000.0f;
        for (int b = 0; b < 4; ++b)
            m_pTone->GetChain()->SetFrequency(iSide, b, b < 2 ? fHighPass : fLowPass, true);
    }

    std::unique_ptr<CBiquadChainFX> m_pTone;
    TSide m_aSides[2];
};
} // namespace
}

VXDSP_PEDAL(CStompBoxDuoSweep, 23)
VXDSP_PEDAL(CStompBoxPhaser, 30)
