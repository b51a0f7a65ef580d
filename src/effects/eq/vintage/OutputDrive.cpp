/*
 * Adds saturation in three bands behind an equaliser and fades between the driven and the clean
 * sound. SetMode loads the constants of a mode and calls Apply, which works out all that depends
 * on drive and volume. Process then moves the gains towards these targets block by block, so
 * switching does not jump. SetMode leaves the crossovers alone: DesignCrossovers has to be called
 * for the mode as well.
 */
#include "effects/eq/vintage/OutputDrive.h"
#include "dsp/Units.h"
#include "framework/Interpolator.h"

inline namespace vxdsp {

using P = CMBWaveShaperFX;

namespace {
// Lines between points over the position of the drive, 0 to 127
struct TDriveCurve
{
    // Two or three. With two points the last entry of both arrays is not used.
    int m_iPoints;
    float m_aPosition[3], m_aValue[3];
    float At(float x) const { return CInterpolator::GetInterpolatedValue(m_aPosition, m_aValue, m_iPoints, x); }
};
// Wet and dry have separate curves and need not add up to 100: the first band of the first mode
// has 40 wet and 63.2 dry at position 64.
struct TDriveBand
{
    CWaveShaper::eWSType m_eType;
    float m_fInputScale, m_fShape, m_fGain; // the gain in dB
    TDriveCurve m_Wet, m_Dry;               // percent
};
struct TDriveMode
{
    float m_fLowMidHz, m_fMidHighHz, m_fLowMidSlope, m_fMidHighSlope; // dB per octave
    float m_fReferenceLevel[P::kBands];
    TDriveBand m_aBands[P::kBands];
    TDriveCurve m_Makeup; // dB
};
} // namespace

static constexpr TDriveCurve kTubeDry = { 3, { 0, 64, 127 }, { 100, 63.2f, 0 } };
static constexpr TDriveCurve kGraphicWet = { 3, { 0, 64, 127 }, { 1, 42.9f, 100 } };
static constexpr TDriveCurve kGraphicDry = { 3, { 0, 74, 127 }, { 100, 57.2f, 4 } };
static constexpr TDriveCurve kConsoleWet = { 2, { 0, 127 }, { 0, 100 } };
static constexpr TDriveCurve kConsoleDry = { 2, { 0, 127 }, { 100, 0 } };

// ModeAt uses the mode as an index, so the rows must stand in the order of the mode constants,
// from kSilky to kSmooth.
static constexpr TDriveMode kDriveModes[] = {
    { 250, 810, 24, 12, { 0.07f, 0.07f, 0.07f }, {
        { CWaveShaper::kSine, -0.19f, -0.26f, 0,    { 3, { 0, 64, 127 }, { 8, 40, 91.3f } },        kTubeDry },
        { CWaveShaper::kSine, -0.26f, 0.02f,  1.9f, { 3, { 0, 64, 127 }, { 17, 49, 100 } },         kTubeDry },
        { CWaveShaper::kSine, -0.31f, 0.02f,  0,    { 3, { 0, 64, 127 }, { 11.5f, 43.5f, 94.5f } }, kTubeDry },
    }, { 3, { 0, 64, 127 }, { -0.7f, 0, 2.2f } } },
    { 370, 3600, 24, 12, { 0.05f, 0.05f, 0.05f }, {
        { CWaveShaper::kSquared, 0,     0,      0,    kGraphicWet, kGraphicDry },
        { CWaveShaper::kSquared, 0.09f, -0.52f, 0.3f, kGraphicWet, kGraphicDry },
        { CWaveShaper::kLinear,  0,     -0.58f, 0,    kGraphicWet, kGraphicDry },
    }, { 3, { 0, 64, 127 }, { -0.7f, 0, 1.7f } } },
    { 150, 370, 24, 24, { 0.05f, 0.05f, 0.05f }, {
        { CWaveShaper::kVariKnee, 0.16f, 0.1f,   0,    kConsoleWet, kConsoleDry },
        { CWaveShaper::kVariKnee, 0.38f, -1,     3.8f, kConsoleWet, kConsoleDry },
        { CWaveShaper::kVariKnee, 0.38f, -0.31f, 0,    { 2, { 0, 121 }, { 5.3f, 100 } }, { 3, { 0, 10, 127 }, { 100, 100, 11.6f } } },
    }, { 3, { 0, 64, 127 }, { -0.7f, 0, 1.7f } } },
};
// In dB, added before the saturator and taken off behind it
static constexpr TDriveCurve kPush = { 3, { 0, 64, 127 }, { 0, 0, 7 } };

// The buffers for the clean sound hold lMaxFrames, so Process must not get longer blocks.
COutputDrive::COutputDrive(float fFs, long lChannels, long lMaxFrames)
    : m_Saturator(fFs, lChannels, lMaxFrames), m_lChannels(lChannels),
      m_vClean(size_t(lChannels), CAlignedBuffer<float>(size_t(lMaxFrames)))
{
    for (CGlide* p : { &m_Input, &m_Driven, &m_Clean })
        p->SetLength(CGlide::Frames(20.0f, fFs));
    // Starts at kPerBand because the coefficients of band b begin at (b + 1) * kPerBand.
    for (long b = P::kPerBand; b <= P::kBands * P::kPerBand; b += P::kPerBand) {
        m_Saturator.Coefficients(b + P::kOversampling, 2.0f);
        m_Saturator.Coefficients(b + P::kLevelCompensation, 1.0f);
    }
}

static const TDriveMode& ModeAt(long lMode) // kOff: as kSmooth
{
    return kDriveModes[std::clamp(lMode, long(COutputDrive::kSilky), long(COutputDrive::kSmooth))];
}

void COutputDrive::DesignCrossovers(long lMode, bool bLinear)
{
    const TDriveMode& mode = ModeAt(lMode);
    m_Saturator.DesignCrossover(P::kLowMidHz, mode.m_fLowMidHz);
    m_Saturator.DesignCrossover(P::kMidHighHz, mode.m_fMidHighHz);
    m_Saturator.DesignCrossover(P::kLowMidSlope, mode.m_fLowMidSlope);
    m_Saturator.DesignCrossover(P::kMidHighSlope, mode.m_fMidHighSlope);
    m_Saturator.DesignCrossover(P::kMinPhase, bLinear ? 0.0f : 1.0f);
}

void COutputDrive::SetMode(long lMode)
{
    m_lMode = std::clamp(lMode, long(kSilky), long(kOff));
    const TDriveMode& mode = ModeAt(m_lMode);
    for (int b = 0; b < P::kBands; ++b) {
        const long lFirst = (b + 1) * P::kPerBand;
        const TDriveBand& band = mode.m_aBands[b];
        m_Saturator.Coefficients(lFirst + P::kType, float(band.m_eType));
        m_Saturator.Coefficients(lFirst + P::kInputScale, band.m_fInputScale);
        m_Saturator.Coefficients(lFirst + P::kReferenceLevel, mode.m_fReferenceLevel[b]);
        m_Saturator.Coefficients(lFirst + P::kShape, band.m_fShape);
        m_Saturator.Coefficients(lFirst + P::kCrossoverGain, band.m_fGain);
    }
    // Has to come last, since the wet and dry shares and the makeup gain also depend on the mode.
    Apply();
}

void COutputDrive::Apply()
{
    const TDriveMode& mode = ModeAt(m_lMode);
    for (int b = 0; b < P::kBands; ++b) {
        m_Saturator.Coefficients((b + 1) * P::kPerBand + P::kWet, mode.m_aBands[b].m_Wet.At(m_fDrive));
        m_Saturator.Coefficients((b + 1) * P::kPerBand + P::kDry, mode.m_aBands[b].m_Dry.At(m_fDrive));
    }
    const float fPush = kPush.At(m_fDrive);
    m_Input.Set(GainFromDb(fPush));
    // Example for the first mode at full drive and volume 0: the input gets 7 dB, and the driven
    // sound is set to 0 + 2.2 - 7 = -4.8 dB behind the saturator. With kOff it goes to 0 and the
    // clean sound takes over the volume.
    m_Driven.Set(m_lMode < kOff ? GainFromDb(m_fVolume + mode.m_Makeup.At(m_fDrive) - fPush) : 0.0f);
    m_Clean.Set(m_lMode < kOff ? 0.0f : GainFromDb(m_fVolume));
}

// Ends running fades at their targets and forgets how far the saturator was filled.
void COutputDrive::Reset()
{
    for (CGlide* p : { &m_Input, &m_Driven, &m_Clean })
        p->Jump();
    m_Saturator.Reset();
    m_lFilled = 0;
}

void COutputDrive::Process(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    // Switched on, the saturator is silent for its latency: so long the clean sound stays
    const bool bFills = m_lMode < kOff && m_Driven.Value() == 0.0f && m_lFilled < m_Saturator.GetProcessDelay();
    // While the saturator fills, the fades of driven and clean are not advanced, so they start
    // after the latency. With a latency of 100 frames and blocks of 64, two blocks fill and the
    // third begins the fade. If the drive comes back before its fade-out has ended, m_Driven is
    // not 0 yet and nothing has to fill.
    const TRamp input = m_Input.Next(lFrames), driven = bFills ? TRamp{} : m_Driven.Next(lFrames),
                clean = bFills ? TRamp{ .m_fTo = m_Clean.Value() } : m_Clean.Next(lFrames);
    const bool bRuns = bFills || !driven.Is(0.0f), bClean = !clean.Is(0.0f);
    // Once the driven sound has faded out, the saturator is emptied a single time, so that no old
    // sound comes out when it is next switched on. m_lFilled is 0 after that, which prevents
    // further resets.
    if (!bRuns && m_lFilled > 0)
        m_Saturator.Reset();
    m_lFilled = bRuns ? m_lFilled + lFrames : 0;
    // Without the saturator just the volume is applied, and the push at the input is left out.
    if (!bRuns) {
        for (long c = 0; c < m_lChannels; ++c)
            clean.Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], lFrames);
        return;
    }
    for (long c = 0; c < m_lChannels; ++c) {
        // The copy must be taken before the input gain, because the saturator works in place and
        // overwrites the outputs.
        if (bClean)
            std::copy_n(pInfo->m_ppOutputs[c], lFrames, m_vClean[c].data());
        input.Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], lFrames);
    }
    TProcessInfo inPlace(pInfo->m_lPosition, lFrames, pInfo->m_ppOutputs, pInfo->m_ppOutputs, nullptr);
    m_Saturator.Process(&inPlace);
    for (long c = 0; c < m_lChannels; ++c) {
        // This gain holds volume and makeup and takes the push off again. The clean part is added
        // afterwards, as it has a gain of its own.
        driven.Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], lFrames);
        if (bClean)
            clean.Add(m_vClean[c].data(), pInfo->m_ppOutputs[c], lFrames);
    }
}
}
