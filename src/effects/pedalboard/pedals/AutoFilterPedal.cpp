// Auto-Strut: a filter that the level of the sound moves, with a limiter for its resonance
#include "effects/dynamics/LimiterFX.h"
#include "effects/filters/AutoFilter.h"
#include "effects/pedalboard/PedalStages.h"

inline namespace vxdsp {

namespace {
// Parameter 1 is the pedal's switch, so a pedal's own parameters begin at 2.
enum EAutoFilterPedalParam : int { kCutoff = 2, kSensitivity, kLowPass, kDirection, kHigh };
} // namespace

// Sensitivity runs from -16 down to -36 dB: turning it up lowers the threshold, so quieter playing
// moves the filter. Up and Down carry the values 1 and -1, which ControllerChange uses as the sign
// of the envelope's depth.
static constexpr TParamRow kParams[] = {
    // index        kind                name           short          unit  min  max  positions preset format
    { kCutoff,      EParamKind::Linear, "Cutoff",      "Cutoff",      "%",  0,   100, 100,      50 },
    { kSensitivity, EParamKind::Linear, "Sensitivity", "Sensitivity", "dB", -16, -36, 100,      -26, "%.1f", { .plus = true } },
    { kLowPass,     EParamKind::Menu,   "BP/LP",       "BP/LP",       "",   0,   0,   0,        1,   "%f",   { .softMute = true, .menu = { { "BP" }, { "LP" } } } },
    { kDirection,   EParamKind::Menu,   "Up/Down",     "Up/Down",     "",   0,   0,   0,        1,   "%f",   { .menu = { { "Up", 1 }, { "Down", -1 } } } },
    { kHigh,        EParamKind::Menu,   "Hi/Lo",       "Hi/Lo",       "",   0,   0,   0,        0,   "%f",   { .menu = { { "Hi", 1 }, { "Lo", 0 } } } },
};

namespace {
class CStompBoxAutofilter final : public CStagesPedal
{
public:
    explicit CStompBoxAutofilter(bool bStandAlone) : CStagesPedal(eSBBaseTypeAutofilter, bStandAlone, kParams) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kSensitivity, kCutoff }; }

    // Only the filter is remembered, because the knobs change it later. The limiter gets its
    // settings once, here, and no parameter touches them.
    void AddStages(long lChannels) override
    {
        m_pFilter = Add<CAutoFilter>(GetSampleRate(), lChannels, 0L, lChannels, this, GetMaxFrames());
        CLimiterFX* const pLimiter = Add<CLimiterFX>(GetSampleRate(), lChannels, GetMaxFrames(), false, false);
        pLimiter->Coefficients(CLimiter::eCoeffInputGain, 0.0f);
        pLimiter->Coefficients(CLimiter::eCoeffLookahead, 0.0f);
        pLimiter->Coefficients(CLimiter::eCoeffSoftKnee, 1.0f);
        pLimiter->Coefficients(CLimiter::eCoeffRelease, 36.0f);
        pLimiter->Coefficients(CLimiter::eCoeffOutputCeiling, -0.1f);
        // Half a second in frames, for example 24000 at 48 kHz.
        SetRegionGate(long(0.5f * GetSampleRate())); // the filter rings on
    }
    // Whichever parameter has changed, the filter gets a complete new set built from the current
    // values of all five. A setting without a knob must therefore stand in this list too.
    void ControllerChange(CCTRLController*) override
    {
        const bool bLowPass = CtrlValue(kLowPass) != 0.0f;
        // Hi and Lo choose between two resonances, 57 and 33. LP also lowers the output by 3
        // against BP. With Up the envelope's depth is 50 * 1 = 50, with Down it is -50, which
        // moves the cutoff the other way.
        m_pFilter->Coefficients({ .m_fPreDistortion = 32,
                                  .m_fPostDistortion = 32,
                                  .m_fCutoff = CtrlValue(kCutoff),
                                  .m_fResonance = CtrlValue(kHigh) != 0.0f ? 57.0f : 33.0f,
                                  .m_fFatness = 100,
                                  .m_iMode = bLowPass ? CAutoFilter::kLP18 : CAutoFilter::kBP,
                                  .m_fOutput = bLowPass ? -3.0f : 0.0f,
                                  .m_fLfoScale = 0,
                                  .m_fThreshold = CtrlValue(kSensitivity),
                                  .m_fAttackMs = 128,
                                  .m_fDecayMs = 232,
                                  .m_fSustain = 50,
                                  .m_fReleaseMs = 200,
                                  .m_fEnvelopeDepth = 50.0f * CtrlValue(kDirection),
                                  .m_fEnvelopeDynamic = 0,
                                  .m_bRegionGate = false,
                                  .m_fSyncPhase = 0 });
    }

private:
    // Null until AddStages has run, so ControllerChange must not come before it.
    CAutoFilter* m_pFilter = nullptr;
};
} // namespace
}

// The macro pastes the 7 into a function name, NewInstanceCPedalBoardShell_7, so it has to be the
// plain number; an enumerator's name would be pasted as it stands.
VXDSP_PEDAL(CStompBoxAutofilter, 7)
