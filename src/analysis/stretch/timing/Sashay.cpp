/*
 * Delays and accents straight playing on a grid of note pairs that follows the song, with one of
 * two engines: a voice shifter that bends time, or a slicer that moves whole hits. OnProcess turns
 * the song's position into a place within the pair and hands it to Play, which runs one engine and
 * then applies the accents. When SetBeat chooses the other engine, both run until that one has
 * filled and faded in.
 */
#include "analysis/stretch/timing/Sashay.h"
#include "platform/MusicalContext.h"
#include <cmath>

inline namespace vxdsp {

static constexpr double kTicksPerQuarter = 15360.0;

static float Fraction(double d) { return float(d - std::floor(d)); }

CSwungVoice::CSwungVoice(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames)
    : CVoiceShifter(fFs, lInputs, 0, lOutputs, pHost, lMaxFrames, CAKF_Analyzer::kAutocorrelation)
{
    Coefficients(kPitchMode, float(kTranspose));
}

void CSwungVoice::SetGroove(TGroove const& groove)
{
    m_Groove = groove;
    SetShifts(groove.m_fSwing > 0.0f);
}

// Delay answers a share of the pair; divided by the pairs per frame it becomes frames, and the
// minus makes the sound later. With a pair of 24000 frames and a swing of 0.5, the longest delay
// is 0.25, a shift of -6000.
void CSwungVoice::MakeShifts(float* pShifts, long lBlocks)
{
    CProcData const& context = Context();
    const long lSize = long(context.m_lControlBlockSize);
    // A block needn't begin on the border of a control block: at frame 100 with a size of 16, 4
    // frames of it are gone, so the first shift belongs 4 frames before the block.
    const long lBegun = long((context.m_lTotalFrames - uint64_t(context.m_lFrames)) % uint64_t(lSize));
    for (long j = 0; j < lBlocks; ++j) {
        const float fPlace = Fraction(m_dPlace + m_dStep * double(j * lSize - lBegun + ShiftLead()));
        pShifts[j] = m_dStep > 0.0 ? -m_Groove.Delay(fPlace, false) / float(m_dStep) : 0.0f;
    }
    m_dPlace += m_dStep * double(context.m_lFrames);
}

CSashay::CSashay(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames)
    : CBasicFX(fFs, lInputs, lOutputs, pHost, std::min(lMaxFrames, kMaxFrames)), CTempoClock(fFs),
      m_Voice(fFs, lInputs, lOutputs, pHost, m_lMaxFrames), m_Slicer(fFs, lOutputs),
      m_Other(CGlide::Frames(15.0f, fFs)), m_aAccents{ CGlide(CGlide::Frames(20.0f, fFs)),
                                                       CGlide(CGlide::Frames(20.0f, fFs)) }
{
    for (auto& v : m_vOther)
        v.resize(size_t(kMaxFrames));
}

void CSashay::SetGroove(TGroove const& groove)
{
    m_Groove = groove;
    m_Voice.SetGroove(groove);
    // Both glides are set, so that an accent that moves to the other note fades out on one while
    // it fades in on the other.
    m_aAccents[groove.m_bAccentSecond].Set(groove.m_fAccent);
    m_aAccents[!groove.m_bAccentSecond].Set(0.0f);
}

void CSashay::SetBeat(bool bBeat) { m_bBeat = bBeat; }

void CSashay::Reset()
{
    m_Voice.Reset();
    m_Slicer.Reset();
    m_bPlaysBeat = m_bBeat;
    m_Other.Stop();
    for (CGlide& accent : m_aAccents)
        accent.Jump();
}

long CSashay::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames, lPosition = pInfo->m_lPosition - Latency(m_bPlaysBeat); // of what is heard
    const CMusicalContext song(lPosition, lFrames, CBasicFX::m_fFs);
    TakeTempo(song);
    const double dScale = 1.0 / (kTicksPerQuarter * m_Groove.m_dQuarters);
    const double dPlace = Advance(song, lPosition, lFrames, false) * dScale, dStep = m_dTicksPerSample * dScale;
    const TRamp aAccents[2] = { m_aAccents[0].Next(lFrames), m_aAccents[1].Next(lFrames) };
    float* apOther[2] = { m_vOther[0].data(), m_vOther[1].data() };
    const bool bOther = OtherIsNeeded(dStep);
    if (bOther) { // comes first, because the output may be the input
        TProcessInfo other(pInfo->m_lPosition, lFrames, pInfo->m_ppInputs, apOther, nullptr);
        // An engine with more latency plays an earlier part of the song at the same moment, so its
        // place is moved back by the difference.
        const double dBehind = double(Latency(!m_bPlaysBeat) - Latency(m_bPlaysBeat));
        Play(!m_bPlaysBeat, &other, dPlace - dStep * dBehind, dStep, aAccents);
    }
    Play(m_bPlaysBeat, pInfo, dPlace, dStep, aAccents);
    if (bOther)
        FadeToOther(pInfo, apOther);
    return lFrames;
}

void CSashay::Play(bool bBeat, TProcessInfo* pInfo, double dPlace, double dStep, TRamp const* pAccents)
{
    const long lFrames = pInfo->m_lFrames;
    if (bBeat) {
        const int64_t llPlayed = m_Slicer.Played();
        m_Slicer.Process(pInfo->m_ppInputs, pInfo->m_ppOutputs, lFrames, [&](int64_t ll) {
            return std::lround(m_Groove.Delay(Fraction(dPlace + dStep * double(ll - llPlayed)), true) / dStep);
        });
    } else {
        m_Voice.SetPlace(dPlace, dStep);
        m_Voice.OnProcess(pInfo);
    }

    // While an accent moves, both notes have a gain. Gain shifts the place so that the peak
    // follows the swung note: with a swing of 0.5, the second note at 0.75 gets 0.25 more and
    // wraps to 0, where the peak is.
    for (const bool bSecond : { false, true }) {
        const TRamp accent = pAccents[bSecond];
        if (accent.Is(0.0f))
            continue;
        TGroove groove = m_Groove;
        groove.m_bAccentSecond = bSecond;
        for (long i = 0; i < lFrames; ++i) {
            groove.m_fAccent = accent.At(i);
            const float fGain = groove.Gain(Fraction(dPlace + dStep * double(i)));
            for (long c = 0; c < m_lNumOutputs; ++c)
                pInfo->m_ppOutputs[c][i] *= fGain;
        }
    }
}

// A fade that has begun is finished, whatever is chosen meanwhile
bool CSashay::OtherIsNeeded(double dStep)
{
    const bool bChosen = m_bBeat != m_bPlaysBeat;
    // Choosing back while the other engine still fills cancels the change, as nothing of it has
    // been heard yet.
    if (!bChosen && m_Other.Fills())
        m_Other.Stop();
    if (bChosen && !m_Other.Runs()) {
        m_bBeat ? m_Slicer.Reset() : m_Voice.Reset();
        long lToFill = Latency(m_bBeat);
        if (dStep > 0.0) // the engine must also have heard the sound that the groove delays
            lToFill += std::lround(std::min(double(m_Groove.LongestDelay()) / dStep, double(CBasicFX::m_fFs)));
        m_Other.Begin(lToFill);
    }
    return m_Other.Runs();
}

void CSashay::FadeToOther(TProcessInfo* pInfo, float* const* ppOther)
{
    const TRamp other = m_Other.Next(pInfo->m_lFrames);
    for (long c = 0; c < m_lNumOutputs; ++c)
        other.Mix(pInfo->m_ppOutputs[c], ppOther[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames);
    if (m_Other.Runs())
        return;
    // While the song stands, the groove goes on from what is heard now
    m_dFreeTick -= double(Latency(!m_bPlaysBeat) - Latency(m_bPlaysBeat)) * m_dTicksPerSample;
    // Flipped last, because both latencies above are looked up by it. If the choice has changed
    // during the fade, the next block begins another.
    m_bPlaysBeat = !m_bPlaysBeat;
}
}
