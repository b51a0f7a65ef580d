/*
 * Runs a wah for one or two channels, with slowly changing values computed once per control block.
 * Process turns the pedal, plus the measured level for the auto wah, into a position on curves,
 * which yield the levels, cutoffs and resonances of two filters in series. Auto gain, the lows
 * passed beside the filters, the effect level and the fade around a type change follow in that
 * order. The values meet in the rows of m_Controls, which one generator writes and a later one
 * reads, so the order of calls in Process matters.
 */
#include "effects/filters/Wah.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>

inline namespace vxdsp {

static constexpr float kParallelHz = 1000.0f;
// The most that the auto gain may add, 16 dB. Otherwise a cymbal that the filter suppresses would raise the gain so far
// that the next bass note bursts out.
static constexpr float kMostAutoGain = 6.3f;

// Keeps a filter's frequency under half the sample rate: at 8000 Hz the limit is 3600 Hz, so 1000
// Hz passes unchanged and 5000 Hz becomes 3600 Hz.
static float BelowHalf(const CProcData& procData, float fHz) { return std::min(0.45f * procData.m_fFs, fHz); }

CWah::TChannel::TChannel(CProcData& procData)
    : m_First(procData, 1), m_Second(procData, 1), m_HighPass(procData, 20.0f), m_Parallel(procData, 20.0f),
      m_Lows(size_t(procData.m_lMaxFrames))
{
    for (CBiquad* p : { &m_HighPass, &m_Parallel })
        p->m_Param.fs = procData.m_fFs;
    m_HighPass.m_Param.type = eBQHighPass1;
    m_Parallel.m_Param.type = eBQLowPass1;
    m_Parallel.m_Param.freq = BelowHalf(procData, kParallelHz);
    m_Parallel.CalcCoeffs();
    // The lows get a buffer of their own, since the output buffer holds the filtered sound until
    // AddLows mixes the two.
    m_Parallel.SetOutput(m_Lows.data());
    for (CStateVarTV* p : { &m_First, &m_Second }) {
        p->StabilityMode(1);
        p->StabilityMargin(0.7f);
        p->SetQ(0.0f);
        p->SetLevel(0.0f);
    }
    m_First.SetQMode(0);
    m_Second.SetQMode(2);
}

CWah::CWah(CProcData& procData, long lChannels)
    : CGen(procData), m_Controls(size_t(kNumControls) * size_t(procData.m_lNumControlBlocks)), m_Pedal(procData, 0),
      m_FxLevel(procData, 0), m_WahDepth(procData, 0), m_AutoGainDepth(procData, 0), m_WahLevel(procData),
      m_InputLevel(procData), m_OutputLevel(procData), m_Output(procData), m_Curves(procData, kParallel + 1, kPoints),
      m_Fade(CGlide::Frames(10.0f, procData.m_fFs))
{
    const struct
    {
        CSource& m_Source;
        EControl m_eOutput;
    } aSources[] = {
        { m_Pedal, kPedal }, { m_FxLevel, kFxLevel }, { m_WahDepth, kWahDepth }, { m_AutoGainDepth, kAutoGain }
    };
    for (const auto& s : aSources) {
        s.m_Source.SetMode(true);
        s.m_Source.SetTime(20.0f);
        // The row kAutoGain first receives the depth; AutoGain() later replaces it with the gain
        // itself.
        s.m_Source.SetOutput(0, Control(s.m_eOutput));
    }
    // Nine points from -0.5 in steps of 0.25 end at 1.5. A pedal value of 0.5 falls on point (0.5
    // + 0.5) / 0.25 = 4, the middle one.
    m_Curves.SetBreakpoints(-0.5f, 0.25f, false);
    m_Curves.SetInput(0, Control(kPedal));
    // Curve numbers and row numbers are the same, so the curves must stay first in EControl.
    for (int i = kLevel1; i <= kParallel; ++i)
        m_Curves.SetOutput(i, Control(EControl(i)));
    m_WahLevel.SetOutput(Control(kWahLevel));
    for (CEnvFollower* p : { &m_InputLevel, &m_OutputLevel }) {
        p->SetAttack(100.0f);
        p->SetRelease(200.0f);
    }
    m_InputLevel.SetOutput(Control(kInputLevel));
    m_OutputLevel.SetOutput(Control(kOutputLevel));
    m_Output.SetModulation(0, Control(kFxLevel));

    for (long c = 0; c < std::clamp(lChannels, 1L, 2L); ++c) {
        m_vChannels.push_back(std::make_unique<TChannel>(procData));
        TChannel& channel = *m_vChannels.back();
        channel.m_First.SetModulation(0, Control(kCutoff1));
        channel.m_First.SetModulation(1, Control(kQ1));
        channel.m_First.SetModulation(2, Control(kLevel1));
        channel.m_Second.SetModulation(0, Control(kCutoff2));
        channel.m_Second.SetModulation(1, Control(kQ2));
        channel.m_Second.SetModulation(2, Control(kLevel2));
        // Has to follow push_back, because SetInput and SetOutput ignore an index that is not
        // below the number of channels.
        SetInput(c, nullptr);
        SetOutput(c, nullptr);
    }
}

// A channel's input also feeds the level follower of the auto wah, and index 2 or 3 replaces just
// that connection. Setting the channel again connects the follower to the sound itself once more,
// so keys must be set anew after it.
void CWah::SetInput(long lIndex, float* pBuffer)
{
    pBuffer = In(pBuffer);
    if (lIndex >= 2 && lIndex < 2 + long(m_vChannels.size()))
        m_WahLevel.SetInput(lIndex - 2, pBuffer);
    if (lIndex < 0 || lIndex >= long(m_vChannels.size()))
        return;
    TChannel& channel = *m_vChannels[lIndex];
    channel.m_pIn = pBuffer;
    channel.m_First.SetInput(pBuffer);
    channel.m_Parallel.SetInput(pBuffer);
    m_WahLevel.SetInput(lIndex, pBuffer);
    m_InputLevel.SetInput(lIndex, pBuffer);
}

void CWah::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex < 0 || lIndex >= long(m_vChannels.size()))
        return;
    pBuffer = Out(pBuffer);
    TChannel& channel = *m_vChannels[lIndex];
    channel.m_pOut = pBuffer;
    // The first filter writes to the output buffer and everything behind it works there in place,
    // so Process must keep this sequence.
    channel.m_First.SetOutput(pBuffer);
    for (CGen* p : { static_cast<CGen*>(&channel.m_Second), static_cast<CGen*>(&channel.m_HighPass) }) {
        p->SetInput(pBuffer);
        p->SetOutput(pBuffer);
    }
    m_OutputLevel.SetInput(lIndex, pBuffer);
    m_Output.SetInput(lIndex, pBuffer);
    m_Output.SetOutput(lIndex, pBuffer);
}

void CWah::ResetFilters()
{
    for (auto& pChannel : m_vChannels) {
        pChannel->m_First.Reset();
        pChannel->m_Second.Reset();
        pChannel->m_HighPass.Reset();
        pChannel->m_Parallel.Reset();
    }
}

// Through m_bFresh, the next Process takes over a waiting type at once and starts without a fade.
void CWah::Reset()
{
    ResetFilters();
    for (ICGen* p : std::initializer_list<ICGen*>{ &m_Pedal, &m_FxLevel, &m_WahDepth, &m_AutoGainDepth, &m_Output,
                                                   &m_WahLevel, &m_InputLevel, &m_OutputLevel })
        p->Reset();
    m_fLows = 0.0f;
    m_fAutoGain = 1.0f;
    m_bFresh = true;
}

// While the wah is unused, the pedal jumps to its new value and the filters are emptied; in use,
// it moves there gradually and the filters keep their state.
void CWah::MovePedal()
{
    if (!GetUsed())
        ResetFilters();
    m_Pedal.SetValue(m_fOffset + m_fRange * m_fPosition, !GetUsed());
}

void CWah::SetWah(bool bJump)
{
    if (bJump)
        ResetFilters();
    m_Pedal.SetValue(m_fOffset + m_fRange * m_fPosition, bJump);
}

void CWah::SetFxLeveldB(float fDB) { m_FxLevel.SetValue(GainFromDb(fDB), !GetUsed()); }

void CWah::SetAutoGainDepth(float f) { m_AutoGainDepth.SetValue(f, !GetUsed()); }

void CWah::SetAutoWahDepth(float f) { m_WahDepth.SetValue(f, !GetUsed()); }

// Sets the wanted type too, so that Process sees no difference and starts no fade. For eOff the
// filters and curves stay as they are, because Process then passes them by.
void CWah::SetWahTypeInUse(eWahType eType)
{
    m_eWanted = m_eType = eType;
    if (eType != eOff) {
        const TType& type = kTypes[eType];
        for (auto& pChannel : m_vChannels) {
            TChannel& c = *pChannel;
            c.m_HighPass.SetUsed(type.m_fHighPassHz > 0.0f);
            // The floor of 20 Hz gives CalcCoeffs a usable frequency even for types whose 0 means
            // no high pass.
            c.m_HighPass.m_Param.freq = BelowHalf(m_pProcData, std::max(type.m_fHighPassHz, 20.0f));
            c.m_HighPass.CalcCoeffs();
            c.m_HighPass.Reset();
            c.m_Parallel.Reset();
            c.m_First.Reset();
            c.m_First.SetMode(type.m_lFirstMode);
            c.m_Second.SetUsed(type.m_lSecondMode != kUnused);
            c.m_Second.Reset();
            c.m_Second.SetMode(std::max(type.m_lSecondMode, 0L));
        }
        for (int i = kLevel1; i <= kQ2; ++i)
            m_Curves.SetValues(i, const_cast<float*>(type.m_aaCurves[i]), false);
        m_Curves.SetValues(kParallel, const_cast<float*>(type.m_aParallel), false);
        // The curves just loaded are unscaled; 0 differs from a positive scale and so makes
        // LoadResonance scale kQ1 again.
        m_fLoadedQScale = 0.0f;
        m_InputLevel.Reset(); // the auto gain made up for the filters before
        m_OutputLevel.Reset();
        m_fAutoGain = 1.0f;
    }
    // Read before SetUsed changes it: coming from off, the pedal jumps instead of sliding from an
    // old position.
    const bool bWasUsed = GetUsed();
    if (!bWasUsed)
        ResetFilters();
    m_Pedal.SetValue(m_fOffset + m_fRange * m_fPosition, !bWasUsed);
    SetUsed(eType != eOff);
}

// Bends the first filter's resonance curve by a power, which leaves 0 and 1 in place: with a scale
// of 2, 0.25 becomes 0.25^0.5 = 0.5, and with 0.5 it becomes 0.0625. It starts from kTypes each
// time, so scalings do not pile up. The second filter's curve is not touched.
void CWah::LoadResonance()
{
    if (m_fLoadedQScale == m_fQScale)
        return;
    m_fLoadedQScale = m_fQScale;
    if (m_fQScale <= 0.0f)
        return;
    float aQ[kPoints];
    for (long i = 0; i < kPoints; ++i)
        aQ[i] = std::pow(kTypes[m_eType].m_aaCurves[kQ1][i], 1.0f / m_fQScale);
    m_Curves.SetValues(kQ1, aQ, false);
}

// Calls take(ramp, first frame) for each control block, with a ramp to the block's gain. Answers the last gain.
template <class F> static float AlongGains(const CProcData& procData, const float* pGain, float fGain, F&& take)
{
    // With 40 frames and blocks of 16, the ramps cover 16, 16 and 8 frames. The short last one
    // still reaches its gain, because the step is divided by its own length.
    const long lFrames = procData.m_lFrames, lBlock = procData.m_lControlBlockSize;
    for (long k = 0, lFrom = 0; lFrom < lFrames; ++k, lFrom += lBlock) {
        const long lLength = std::min(lBlock, lFrames - lFrom);
        take(TRamp{ fGain, (pGain[k] - fGain) / float(lLength), pGain[k], lLength }, lFrom);
        fGain = pGain[k];
    }
    return fGain;
}

// Adds the input's lows, which pass beside the filters
void CWah::AddLows()
{
    // The last gain is kept so that the ramp of the next call starts there without a jump.
    m_fLows = AlongGains(m_pProcData, Control(kParallel), m_fLows, [&](const TRamp& ramp, long lFrom) {
        for (auto& pChannel : m_vChannels)
            ramp.Add(&pChannel->m_Lows[lFrom], pChannel->m_pOut + lFrom, ramp.m_lMoving);
    });
}

// Makes the filtered sound as loud as the input, or a part of the way, depending on the auto gain's depth
void CWah::AutoGain()
{
    m_OutputLevel.Process();
    for (long i = 0; i < m_pProcData.m_lNumSubBlocks; ++i) {
        const float fIn = Control(kInputLevel)[i], fDepth = Control(kAutoGain)[i];
        // Levels of 0.5 in and 0.25 out give a gain of 2. With 0.01 out, the floor of 0.5 / 6.3
        // takes over and the gain stops at 6.3. The tiny summand avoids a division by zero in
        // silence.
        const float fGain = fIn / (std::max(Control(kOutputLevel)[i], fIn / kMostAutoGain) + 1e-10f);
        // The depth is an exponent: a gain of 2 becomes 2^0.4 = 1.32 at depth 0.4 and 1 at depth
        // 0.
        Control(kAutoGain)[i] = fDepth == 1.0f ? fGain : std::pow(fGain, fDepth);
    }
    m_fAutoGain = AlongGains(m_pProcData, Control(kAutoGain), m_fAutoGain, [&](const TRamp& ramp, long lFrom) {
        for (auto& pChannel : m_vChannels)
            ramp.Scale(pChannel->m_pOut + lFrom, pChannel->m_pOut + lFrom, ramp.m_lMoving);
    });
}

void CWah::Process()
{
    const long lFrames = m_pProcData.m_lFrames;
    if (lFrames < 1)
        return;
    // A new type waits until the fade has reached 0; the next call loads it and the fade returns
    // to 1. m_eType starts as kNumTypes, which SetWahType does not accept, so the first call loads
    // a type unless SetWahTypeInUse already has.
    if (m_eWanted != m_eType && (m_bFresh || m_Fade.Value() == 0.0f))
        SetWahTypeInUse(m_eWanted);
    if (m_bFresh)
        m_Fade.JumpTo(1.0f);
    m_bFresh = false;
    const TRamp fade = m_Fade.To(m_eWanted == m_eType, lFrames);

    if (m_eType == eOff) {
        for (auto& pChannel : m_vChannels)
            fade.Scale(pChannel->m_pIn, pChannel->m_pOut, lFrames);
        return;
    }
    LoadResonance();
    m_Pedal.Process();
    m_AutoGainDepth.Process();
    const bool bAutoGain = !m_AutoGainDepth.Rests() || m_AutoGainDepth.GetValue(true) != 0.0f;
    if (bAutoGain) {
        // Measured before the filters run, since input and output may be the same buffer.
        m_InputLevel.Process();
    } else { // both start together
        m_InputLevel.Reset();
        m_OutputLevel.Reset();
    }
    m_WahDepth.Process();
    if (!m_WahDepth.Rests() || m_WahDepth.GetValue(true) != 0.0f) {
        m_WahLevel.Process();
        // Pedal 0.2, depth 0.5 and level 0.4 give 0.4. This must precede m_Curves, which reads the
        // row.
        for (long i = 0; i < m_pProcData.m_lNumSubBlocks; ++i)
            Control(kPedal)[i] += Control(kWahDepth)[i] * Control(kWahLevel)[i];
    } else {
        m_WahLevel.Reset(); // both start together
    }
    m_Curves.Process();
    // Only the curve's last point is checked, so a type with lows needs a level above 0 there.
    const bool bLows = kTypes[m_eType].m_aParallel[kPoints - 1] > 0.0f;
    for (auto& pChannel : m_vChannels) {
        // Reads the input, so it runs before m_First, which overwrites it when both buffers are
        // the same.
        if (bLows)
            pChannel->m_Parallel.Process();
        pChannel->m_First.Process();
        pChannel->m_Second.Process();
        pChannel->m_HighPass.Process();
    }
    if (bAutoGain)
        AutoGain();
    // After AutoGain, so that the lows are neither measured as output nor amplified, but before
    // m_Output, whose level applies to them too.
    if (bLows)
        AddLows();
    m_FxLevel.Process();
    m_Output.Process();
    if (!fade.Is(1.0f))
        for (auto& pChannel : m_vChannels)
            fade.Scale(pChannel->m_pOut, pChannel->m_pOut, lFrames);
}
}
