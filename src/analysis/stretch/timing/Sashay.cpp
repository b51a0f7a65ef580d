#include "analysis/stretch/timing/Sashay.h"
#include "platform/MusicalContext.h"
#include <cmath>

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

void CSwungVoice::MakeShifts(float* pShifts, long lBlocks)
{
    CProcData const& context = Context();
    const long lSize = long(context.m_lControlBlockSize);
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
      m_Audible(CGlide::Frames(10.0f, fFs), 1.0f), m_aAccents{ CGlide(CGlide::Frames(20.0f, fFs)),
                                                               CGlide(CGlide::Frames(20.0f, fFs)) }
{
    m_Audible.Set(1.0f);
}

void CSashay::SetGroove(TGroove const& groove)
{
    m_Groove = groove;
    m_Voice.SetGroove(groove);
    m_aAccents[groove.m_bAccentSecond].Set(groove.m_fAccent);
    m_aAccents[!groove.m_bAccentSecond].Set(0.0f);
}

void CSashay::SetBeat(bool bBeat) { m_bBeat = bBeat; }

void CSashay::Reset()
{
    m_Voice.Reset();
    m_Slicer.Reset();
    m_bPlaysBeat = m_bBeat;
    m_lSilent = 0;
    m_Audible.Set(1.0f);
    m_Audible.Jump();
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
    if (m_bPlaysBeat) {
        const int64_t llPlayed = m_Slicer.Played();
        m_Slicer.Process(pInfo->m_ppInputs, pInfo->m_ppOutputs, lFrames, [&](int64_t ll) {
            return std::lround(m_Groove.Delay(Fraction(dPlace + dStep * double(ll - llPlayed)), true) / dStep);
        });
    } else {
        m_Voice.SetPlace(dPlace, dStep);
        m_Voice.OnProcess(pInfo);
    }

    for (const bool bSecond : { false, true }) {
        const TRamp accent = m_aAccents[bSecond].Next(lFrames);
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
    FadeBetweenEngines(pInfo);
    return lFrames;
}

void CSashay::FadeBetweenEngines(TProcessInfo* pInfo)
{
    m_Audible.Set(m_bPlaysBeat == m_bBeat && m_lSilent <= 0 ? 1.0f : 0.0f);
    m_lSilent = std::max(m_lSilent - pInfo->m_lFrames, 0L);
    const TRamp audible = m_Audible.Next(pInfo->m_lFrames);
    if (audible.Is(1.0f))
        return;
    for (long c = 0; c < m_lNumOutputs; ++c)
        audible.Scale(pInfo->m_ppOutputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames);
    if (m_bPlaysBeat != m_bBeat && m_Audible.Value() == 0.0f) {
        m_bPlaysBeat = m_bBeat;
        m_lSilent = Latency(m_bBeat);
        m_Voice.Reset();
        m_Slicer.Reset();
    }
}
