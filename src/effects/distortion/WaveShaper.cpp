/*
 * Bends one or two channels by a curve chosen by type, with a dry share and a level compensation.
 * Process splits a block into control blocks; for each one it reads the gliding and modulated
 * parameters, Target turns them into a state with the curve's offset and compensation, and Render
 * fades from m_State to it. RunLate stands in between when the sound is doubled in rate or has to
 * be delayed. m_State, the measured key and the past samples carry over from block to block.
 */
#include "effects/distortion/WaveShaper.h"
#include "effects/distortion/WaveShaperCurves.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

// Hands f a curve object of the type's own class, so f is compiled for each curve and the choice
// is made once per call, not per sample. f has to return the same type for each of them.
template <class F> auto CWaveShaper::WithCurve(eWSType eType, F&& f)
{
    switch (eType) {
    case kSine: return f(CWSCoreSine());
    case kLinCube: return f(CWSCoreLinCube());
    case kTube: return f(CWSCoreTube());
    case kSine2: return f(CWSCoreSine2());
    case kSquared: return f(CWSCoreSquared());
    case kDiode: return f(CWSCoreDiode());
    case k5thSoftClip: return f(CWSCore5thSuperSoft());
    case k9thSoftClip: return f(CWSCore9thSuperSoft());
    case k13thSoftClip: return f(CWSCore13thSuperSoft());
    case kZestTube: return f(CWSCoreZestTube());
    case kZestMech: return f(CWSCoreZestMech());
    case kZestBit: return f(CWSCoreZestBit());
    case kZestBit2: return f(CWSCoreZestBit2());
    case kOff:
    case kLinear: return f(CWSCoreLinear());
    case kOverdrive: return f(CWSCoreOverdrive());
    case kVariKnee: return f(CWSLogExpKnee());
    case kQuantec: return f(CWSQuantec());
    default: return f(CWaveShaperCore());
    }
}

static float GainOfScale(float fScale)
{
    // A scale of 0 gives gain 1, a scale of 1 gives 8. The floor of 0.1 ends the way down at
    // 0.001, so the gain stays above 0.
    const float f = std::max(fScale + 1.0f, 0.1f);
    return f * f * f;
}

float CWaveShaper::Evaluate(eWSType eType, float x, float fGain, float fShape)
{
    return WithCurve(eType, [=](auto curve) {
        curve.Set(curve.MapGain(GainOfScale(fGain)), curve.MapShape(ClipToOne(fShape)));
        return curve(x) - curve(0.0f);
    });
}

CWaveShaper::CWaveShaper(CProcData& procData) : CGen(procData), m_apOut{ m_pDummyBuf, m_pDummyBuf }
{
    for (auto& row : m_aRow)
        row.Allocate(size_t(kLatency + procData.m_lMaxFrames));
    for (CGlide* p : { &m_InputScale, &m_Shape, &m_Dry, &m_Wet })
        p->SetLength(CGlide::Frames(20.0f, procData.m_fFs));
    m_Wet.Set(1.0f);
}

void CWaveShaper::SetInput(long lChannel, float* pBuffer)
{
    if (lChannel == 0 || lChannel == 1)
        m_apIn[lChannel] = In(pBuffer);
}
void CWaveShaper::SetOutput(long lChannel, float* pBuffer)
{
    if (lChannel != 0 && lChannel != 1)
        return;
    m_apOut[lChannel] = Out(pBuffer);
    // The second output decides between mono and stereo; null there goes back to one channel.
    if (lChannel == 1)
        m_lChannels = pBuffer ? 2 : 1;
}
void CWaveShaper::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 0 || lIndex == 1)
        m_apMod[lIndex] = pBuffer;
}

// Finds the offset that takes away the curve's output for silence, and the compensation with which sound at the
// reference level keeps its size
template <class C> CWaveShaper::TState CWaveShaper::Target(const C&, float fGain, float fShape, float fDry, float fWet)
{
    // Offset and compensation start as the last ones and are kept when gain, shape, level and
    // amount are those measured before. Measuring takes up to 13 runs of the curve.
    TState state{ C::MapGain(fGain), C::MapShape(fShape), m_State.m_fOffset, m_State.m_fComp, fDry, fWet };
    const float fLevel = C::kUsesReferenceLevel ? std::abs(float(m_fReferenceLevel)) : 0.05f, fAmount = m_fCompAmount;
    const TKey key{ state.m_fGain, state.m_fShape, fLevel, fAmount };
    if (key == m_Measured)
        return state;
    m_Measured = key;
    C curve;
    curve.Set(state.m_fGain, state.m_fShape);
    state.m_fOffset = curve(0.0f);
    const auto swing = [&](float f) { return std::abs(curve(f) - curve(-f)); };
    float fSwing = swing(fLevel);
    if (C::kTurnsBack) // where such a curve meets 0 again, the compensation would have no end
        for (float fShare : { 0.5f, 0.25f, 0.125f, 0.0625f, 0.03125f })
            fSwing = std::max(fSwing, 0.25f * swing(fShare * fLevel));
    // With level 0.05 and a swing of 0.4 the ratio is 0.1 / 0.4 = 0.25: an amount of 1 applies it
    // in full, 0.5 gives 0.5, and 0 gives 1, no compensation.
    state.m_fComp = fSwing > 0.0f && fLevel > 0.0f ? std::pow(2.0f * fLevel / fSwing, fAmount) : 1.0f;
    return state;
}

template <class C>
void CWaveShaper::Render(C curve, const float* pIn, float* pOut, long lFrames, long lStride, const TState& from,
                         const TState& to) const
{
    const auto Run = [&](auto shape) {
        for (int i = 0; i < int(lFrames); ++i) // lanes can convert an int to float, but not a long
            pOut[i * lStride] = shape(pIn[i * lStride], float(i + 1));
    };
    if (from.m_fGain == to.m_fGain && from.m_fShape == to.m_fShape && from.m_fDry == to.m_fDry &&
        from.m_fWet == to.m_fWet && from.m_fComp == to.m_fComp) {
        curve.Set(to.m_fGain, to.m_fShape);
        const float fWet = to.m_fWet * to.m_fComp, fOffset = to.m_fOffset, fDry = to.m_fDry;
        return Run([=](float x, float) { return fDry * x + fWet * (curve(x) - fOffset); });
    }
    // Cross-fades from one curve to the other, each with its own compensation: a curve with gain and compensation
    // between theirs would be far louder than both
    const float fStep = 1.0f / float(lFrames), fWetFrom = from.m_fWet * from.m_fComp, fWetTo = to.m_fWet * to.m_fComp;
    C curveTo = curve;
    curve.Set(from.m_fGain, from.m_fShape);
    curveTo.Set(to.m_fGain, to.m_fShape);
    Run([=](float x, float i) {
        // The share ends at 1: four frames get 0.25, 0.5, 0.75 and 1, so the last one meets the
        // state that the next block starts from.
        const float fShare = fStep * i, fFrom = fWetFrom * (curve(x) - from.m_fOffset),
                    fTo = fWetTo * (curveTo(x) - to.m_fOffset);
        return (from.m_fDry + (to.m_fDry - from.m_fDry) * fShare) * x + fFrom + (fTo - fFrom) * fShare;
    });
}

// Twice the rate lies between two half-band filters of eleven taps, four of which are 0. The two halves of the doubled
// stream stay apart.
template <class C>
void CWaveShaper::RunLate(C curve, long lFrom, long lFrames, long lStride, const TState& from, const TState& to)
{
    const auto filter = [](const float* p) { // the half that meets the even taps, newest sample at p
        return 0.0070445668f * (p[0] + p[-5]) - 0.0520454012f * (p[-1] + p[-4]) + 0.29501909f * (p[-2] + p[-3]);
    };
    // The six taps above add up to about 0.500037, so with this middle tap the filter has a gain
    // of 1.
    constexpr float kMiddle = 0.499963492f;
    TState wetFrom = from, wetTo = to;
    // Dry sound stays out of the doubled stream. It is added below from the input kLatency frames
    // ago, to be in step with the wet sound, which takes 2 + 3 frames through the middle taps.
    wetFrom.m_fDry = wetTo.m_fDry = 0.0f;
    const float fDry = from.m_fDry, fDryStep = (to.m_fDry - fDry) / float(lFrames);
    float* const pIn = m_aRow[0].data() + kLatency;
    float* const pFirst = m_aRow[1].data() + kLatency;
    float* const pSecond = m_aRow[2].data() + kLatency;
    for (long c = 0; c < m_lChannels; ++c) {
        auto& past = m_aaafPast[c];
        for (long r = 0; r < 3; ++r)
            std::copy_n(past[r], kLatency, m_aRow[r].data());
        // The input is copied before this call writes the channel's output. Each row has kLatency
        // older samples in front, which the filters reach back to.
        for (long i = 0; i < lFrames; ++i)
            pIn[i] = m_apIn[c][lFrom + i * lStride];
        float* const pOut = m_apOut[c] + lFrom;
        // At the plain rate the curve reads the input kLatency frames late, so the latency is the
        // same as with doubling.
        if (m_lRunningRate == 1) {
            Render(curve, pIn - kLatency, pFirst, lFrames, 1, from, to);
            for (long i = 0; i < lFrames; ++i)
                pOut[i * lStride] = pFirst[i];
        } else {
            for (long i = 0; i < lFrames; ++i) { // half the samples are zeros: doubling keeps the level
                pFirst[i] = 2.0f * filter(pIn + i);
                pSecond[i] = 2.0f * kMiddle * pIn[i - 2];
            }
            Render(curve, pFirst, pFirst, lFrames, 1, wetFrom, wetTo);
            Render(curve, pSecond, pSecond, lFrames, 1, wetFrom, wetTo);
            for (int i = 0; i < int(lFrames); ++i)
                pOut[i * lStride] = filter(pFirst + i) + kMiddle * pSecond[i - 3] +
                                    (fDry + fDryStep * float(i + 1)) * pIn[i - kLatency];
        }
        // Works for blocks shorter than kLatency too: the old samples in front move up and the new
        // ones follow.
        for (long r = 0; r < 3; ++r)
            std::copy_n(m_aRow[r].data() + lFrames, kLatency, past[r]);
    }
}

void CWaveShaper::Process(long lStride, long lOffset, ICGen** ppNodes)
{
    if (!GetUsed())
        return;
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize, lChannels = m_lChannels;
    lOffset = RunGroup(lStride, lOffset, ppNodes, lStride == 1 ? lFrames : 1);
    if (lFrames < 1)
        return;
    const eWSType eType = m_eType;
    bool bJump = std::exchange(m_bReset, false);
    // 2 doubles the rate, 1 renders at the plain rate with the delay, 0 goes straight from input
    // to output. kOff is not doubled, but is delayed if GetLatency is above 0.
    const long lRate = m_bOversampling && eType != kOff ? 2 : GetLatency() > 0 ? 1 : 0;
    if (bJump || lRate != m_lRunningRate)
        std::fill_n(m_aaafPast[0][0], sizeof m_aaafPast / sizeof(float), 0.0f);
    m_lRunningRate = lRate;
    if (eType != m_eRunning) { // gain and compensation of two curves don't belong together
        m_eRunning = eType;
        // Clearing the key makes Target measure the new curve; otherwise an equal gain and shape
        // could bring back the old curve's offset.
        m_Measured = {};
        bJump = true;
    }
    if (bJump)
        for (CGlide* p : { &m_InputScale, &m_Shape, &m_Dry, &m_Wet })
            p->Jump();
    if (eType == kOff) {
        const TState wire;
        if (lRate > 0)
            RunLate(CWSCoreLinear(), lOffset, lFrames, lStride, wire, wire);
        for (long c = 0; lRate == 0 && c < lChannels; ++c)
            for (long i = 0; m_apIn[c] != m_apOut[c] && i < lFrames; ++i)
                m_apOut[c][lOffset + i * lStride] = m_apIn[c][lOffset + i * lStride];
        return;
    }

    // In a group whose nodes lie one behind the other, each node has its own stretch of modulation
    const long lModOffset = lStride == 1 ? lOffset / lFrames * (lFrames / lBlock + 1) : lOffset;
    for (long lStart = 0, k = 0; lStart < lFrames; lStart += lBlock, ++k) {
        // With 256 frames and control blocks of 64, each node has 256 / 64 + 1 = 5 values at
        // stride 1, so the node at offset 512 starts at 10. The last block may be shorter: 100
        // frames make 64 and 36.
        const long n = std::min(lBlock, lFrames - lStart), lMod = lModOffset + k * lStride;
        const auto reached = [n](CGlide& glide) { return glide.Next(n).At(n - 1); };
        const float fScale = reached(m_InputScale) + (m_apMod[0] ? m_apMod[0][lMod] : 0.0f),
                    fShape = reached(m_Shape) + (m_apMod[1] ? m_apMod[1][lMod] : 0.0f), fDry = reached(m_Dry),
                    fWet = reached(m_Wet);
        WithCurve(eType, [&](auto curve) {
            const TState to = Target(curve, GainOfScale(fScale), ClipToOne(fShape), fDry, fWet);
            // After a jump both ends of the fade are the same, so Render takes its steady path;
            // later control blocks fade as usual.
            if (bJump)
                m_State = to;
            bJump = false;
            const long lFrom = lOffset + lStart * lStride;
            if (lRate > 0)
                RunLate(curve, lFrom, n, lStride, m_State, to);
            else
                for (long c = 0; c < lChannels; ++c)
                    Render(curve, m_apIn[c] + lFrom, m_apOut[c] + lFrom, n, lStride, m_State, to);
            // Set after the channels are done, so both fade from the same state.
            m_State = to;
        });
    }
}
}
