/*
 * Renders a formant FM voice: wave A runs at the note's frequency, wave B is the sum of three
 * carriers on neighbouring harmonics. For each control block PrepareVoice compares the inputs with
 * the last ones and, if they differ, has the derived class's PrepareBlock set new targets through
 * SetFormant, SetAmount and SetShape. Run then moves the values there frame by frame. Four voices
 * can be transposed into lanes and rendered together, and light ones at rest take the faster
 * RunSteadily. The state lives in m_Voice between blocks, whichever path renders.
 */
#include "dsp/oscillators/FormantFM.h"
#include "dsp/oscillators/LaneGroup.h"
#include "dsp/oscillators/SineShape.h"
#include "platform/Convert.h"
#include <algorithm>
#include <utility>

inline namespace vxdsp {

// Wraps any phase into -1 to 1. Adding and subtracting kRound rounds to whole cycles; NaN becomes 1.
template <class F> static inline F WrapPhase(F f)
{
    // A phase of 2.5 is 1.25 cycles, which rounds to 1 and leaves 0.5. Far beyond 2^22 cycles the
    // rounding gets too coarse, and the two comparisons below still hold the result in range.
    constexpr float kRound = 12582912.0f; // 1.5 * 2^23
    const F fOne = F{} + 1.0f;
    f -= 2.0f * ((f * 0.5f + kRound) - kRound);
    f = f < 1.0f ? f : fOne;
    return f > -1.0f ? f : -fOne;
}

// The values of ramps after fFrames frames
template <int kCount, class F> static inline void Ramp(const F* pFrom, const F* pMove, float fFrames, F* pNow)
{
    // Computed from the start each time rather than added up, so that rounding errors don't gather
    // over a long block.
    for (int k = 0; k < kCount; ++k)
        pNow[k] = pFrom[k] + fFrames * pMove[k];
}

template <bool bLight, class F> static inline F Wave(F fPhase, const F* pShape)
{
    if constexpr (bLight) {
        const F fLine = SineShapeLine(fPhase, pShape), fTop = F{} + 0.5f;
        return SineOfHalfTurns(fLine < 0.5f ? fLine : fTop); // while the shape ramps, the line may go beyond
    } else {
        return ShapedSine(fPhase, pShape);
    }
}

template <bool bLight, class F, class I, class FPut> static void Run(TFormantFM<F, I>& voice, long lFrames, FPut&& put)
{
    using S = TFormantFM<F, I>;
    // The light wave uses only the values before kSaturation, and SetShape moves only those for
    // it.
    constexpr int kShapeValues = bLight ? TSineShape::kSaturation : TSineShape::kNumValues;
    const S v = voice; // a copy: only the values that feed back change from frame to frame
    F fLastA = v.m_fLastA, fLastB = v.m_fLastB, fGain0 = v.m_aGain[0], fGain1 = v.m_aGain[1], fGain2 = v.m_aGain[2];
    I uPhase0 = v.m_aPhase[0], uPhase1 = v.m_aPhase[1], uPhase2 = v.m_aPhase[2], uPhase3 = v.m_aPhase[3];
    // Counts from 1, so that the first frame has already moved and the last one lands on the
    // target.
    for (int32_t i = 1; i <= int32_t(lFrames); ++i) {
        F aAmount[S::kNumAmounts], aShapeA[kShapeValues], aShapeB[kShapeValues];
        Ramp<S::kNumAmounts>(v.m_aAmount, v.m_aAmountMove, float(i), aAmount);
        Ramp<kShapeValues>(v.m_aShapeA, v.m_aShapeAMove, float(i), aShapeA);
        Ramp<kShapeValues>(v.m_aShapeB, v.m_aShapeBMove, float(i), aShapeB);

        const F fBtoA = aAmount[S::kBtoA];
        // A hears B as it was one frame ago, because B is computed after it. The light voice
        // squares the amount and has no feedback from A to itself.
        const F fFromB = bLight ? fBtoA * fBtoA * fLastB : aAmount[S::kAtoA] * fLastA + fBtoA * fLastB;
        fLastA = Wave<bLight>(WrapPhase(PhaseToFloat(uPhase0 += v.m_aStep[0]) + fFromB), aShapeA);

        // Here fLastA is already this frame's value, while fLastB is still the previous one.
        // Unmoved light carriers need no wrapping, since PhaseToFloat stays within a cycle.
        const F fMoved = bLight ? F{} : aAmount[S::kAtoB] * fLastA + aAmount[S::kBtoB] * fLastB;
        const auto carrier = [&](I uPhase) {
            return Wave<bLight>(bLight ? PhaseToFloat(uPhase) : WrapPhase(PhaseToFloat(uPhase) + fMoved), aShapeB);
        };
        fLastB = fGain0 * carrier(uPhase1 += v.m_aStep[1]) + fGain1 * carrier(uPhase2 += v.m_aStep[2]) +
                 fGain2 * carrier(uPhase3 += v.m_aStep[3]);
        // The gains don't follow the block's ramps: each frame covers a tenth of what is left, so
        // about a tenth of a change remains after 22 frames. They may still be moving when
        // everything else rests.
        fGain0 += 0.1f * (v.m_aGainTarget[0] - fGain0);
        fGain1 += 0.1f * (v.m_aGainTarget[1] - fGain1);
        fGain2 += 0.1f * (v.m_aGainTarget[2] - fGain2);
        put(i - 1, fLastA + aAmount[S::kMix] * (fLastB - fLastA));
    }

    voice.m_fLastA = fLastA;
    voice.m_fLastB = fLastB;
    voice.m_aGain[0] = fGain0;
    voice.m_aGain[1] = fGain1;
    voice.m_aGain[2] = fGain2;
    voice.m_aPhase[0] = uPhase0;
    voice.m_aPhase[1] = uPhase1;
    voice.m_aPhase[2] = uPhase2;
    voice.m_aPhase[3] = uPhase3;
    // The ramps' ends become the starting values from which SetAmount and SetShape measure the
    // next moves.
    Ramp<S::kNumAmounts>(v.m_aAmount, v.m_aAmountMove, float(lFrames), voice.m_aAmount);
    Ramp<TSineShape::kNumValues>(v.m_aShapeA, v.m_aShapeAMove, float(lFrames), voice.m_aShapeA);
    Ramp<TSineShape::kNumValues>(v.m_aShapeB, v.m_aShapeBMove, float(lFrames), voice.m_aShapeB);
}

// Renders four light voices at rest, two frames at a time, if their carriers' levels have settled. Answers how many
// frames.
template <class FPut> static long RunSteadily(TFormantFM<TFloat4, TUInt4>& voice, long lFrames, FPut&& put)
{
    using S = TFormantFM<TFloat4, TUInt4>;
    const auto twice = [](TFloat4 v) { return Join8(v, v); };
    TFloat8 aGain[3], aShapeA[TSineShape::kSaturation], aShapeB[TSineShape::kSaturation];
    for (int k = 0; k < 3; ++k) {
        const TFloat4 vGain = voice.m_aGain[k], vNext = vGain + 0.1f * (voice.m_aGainTarget[k] - vGain);
        // Settled means that another step would change nothing in float precision, even if the
        // gain stops just short of its target. The answer 0 leaves all frames to Run.
        if (AnyLane(vNext != vGain))
            return 0;
        aGain[k] = twice(vGain);
    }
    for (int k = 0; k < TSineShape::kSaturation; ++k) {
        aShapeA[k] = twice(voice.m_aShapeA[k]);
        aShapeB[k] = twice(voice.m_aShapeB[k]);
    }
    const TFloat8 vBtoA = twice(voice.m_aAmount[S::kBtoA] * voice.m_aAmount[S::kBtoA]),
                  vMix = twice(voice.m_aAmount[S::kMix]);
    TUInt8 avuPhase[4], avuStep[4];
    for (int k = 0; k < 4; ++k) {
        // The lower half holds the first frame of a pair, the upper half the second. As phase()
        // adds two steps before use, starting one step back gives phase + 1 and phase + 2 steps,
        // the same as in Run.
        avuPhase[k] = Join8(voice.m_aPhase[k] - voice.m_aStep[k], voice.m_aPhase[k]);
        avuStep[k] = Join8(voice.m_aStep[k], voice.m_aStep[k]) * 2u;
    }
    const auto phase = [&](int k) {
        avuPhase[k] += avuStep[k];
        return __builtin_convertvector(TInt8(avuPhase[k]), TFloat8) * 0x1p-31f;
    };
    TFloat8 a = twice(voice.m_fLastA), b = twice(voice.m_fLastB);
    const long lPairs = lFrames / 2;
    for (long i = 0; i < lPairs; ++i) {
        const TFloat8 vBefore = b;
        // B can go first for both frames because light carriers depend neither on A nor on earlier
        // output. With the full oscillator's feedback the second frame would have to wait for the
        // first.
        b = aGain[0] * Wave<true>(phase(1), aShapeB) + aGain[1] * Wave<true>(phase(2), aShapeB) +
            aGain[2] * Wave<true>(phase(3), aShapeB);
        // B's output one frame earlier
        const TFloat8 vFromB = __builtin_shufflevector(vBefore, b, 4, 5, 6, 7, 8, 9, 10, 11);
        // The first frame of the pair takes B from the end of the previous pair, the second takes
        // it from the first.
        a = Wave<true>(WrapPhase(phase(0) + vBtoA * vFromB), aShapeA);
        put(2 * i, a + vMix * (b - a));
    }
    // The upper half is the later frame. If lFrames is 1 no pair runs, and the old values come
    // back unchanged.
    voice.m_fLastA = __builtin_shufflevector(a, a, 4, 5, 6, 7);
    voice.m_fLastB = __builtin_shufflevector(b, b, 4, 5, 6, 7);
    for (int k = 0; k < 4; ++k)
        voice.m_aPhase[k] += voice.m_aStep[k] * uint32_t(2 * lPairs);
    // An odd last frame is left to the caller: 33 frames answer 32.
    return 2 * lPairs;
}

CFormantFMOsc::CFormantFMOsc(CProcData& procData, int iTargets, const float* pScales, bool bLight)
    : COscillator(procData), m_iTargets(iTargets), m_bLight(bLight)
{
    for (int t = 0; t < kMaxTargets; ++t) {
        m_apMods[t] = m_pNullBuf;
        m_aScale[t] = t < iTargets ? pScales[t] : 1.0f;
    }
    // The first SetShape measures its moves from these values, so they must be set before any
    // block is prepared.
    const TSineShape plain(0.0f, 0.0f, 0.0f, 0.0f);
    std::copy(std::begin(plain.m_a), std::end(plain.m_a), m_Voice.m_aShapeA);
    std::copy(std::begin(plain.m_a), std::end(plain.m_a), m_Voice.m_aShapeB);
}

void CFormantFMOsc::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        COscillator::SetModulation(0, pBuffer);
    else if (lIndex > 0 && lIndex < m_iTargets)
        m_apMods[lIndex] = In(pBuffer);
}

void CFormantFMOsc::Start()
{
    m_bBegins = true;
    float fPhase;
    // If PhaseAtStart declines, wave A keeps its phase and the next SetFormant lines the carriers
    // up with it, unless PrepareBlock clears the flag first, as CFFMOsc does.
    m_bAlign = !PhaseAtStart(0.25f, fPhase);
    if (m_bAlign)
        return;
    // The voice counts 2 for a cycle, hence the half. All four phases start together, and the
    // cleared outputs keep the last note out of the feedback.
    for (uint32_t& uPhase : m_Voice.m_aPhase)
        uPhase = PhaseToInt(AdvancePhase(0.5 * fPhase));
    m_Voice.m_fLastA = m_Voice.m_fLastB = 0.0f;
}

// Takes the whole way of each ramp at once, so that a note begins at its targets. lFrames has to
// be the number that the moves were divided by: from 0.2 to 1 in 32 frames is 0.025 per frame, and
// 0.2 + 32 * 0.025 is 1 again.
void CFormantFMOsc::Arrive(long lFrames)
{
    TFormantFMVoice& v = m_Voice;
    const auto arrive = [=](auto& afValues, auto& afMoves) {
        for (size_t i = 0; i < std::size(afValues); ++i)
            afValues[i] += float(lFrames) * std::exchange(afMoves[i], 0.0f);
    };
    arrive(v.m_aAmount, v.m_aAmountMove);
    arrive(v.m_aShapeA, v.m_aShapeAMove);
    arrive(v.m_aShapeB, v.m_aShapeBMove);
    std::copy(std::begin(v.m_aGainTarget), std::end(v.m_aGainTarget), v.m_aGain);
}

void CFormantFMOsc::OnSetPhase(float fPhase)
{
    // The inverse of GetPhase: 0.5 becomes 0.375 of a cycle, which reads back as 0.75 - 0.25. Only
    // wave A is moved.
    m_Voice.m_aPhase[0] = PhaseToInt(AdvancePhase(0.5 * (double(fPhase) + 0.25)));
}

float CFormantFMOsc::GetPhase() { return PhaseToFloat(m_Voice.m_aPhase[0]) - 0.25f; }

void CFormantFMOsc::SetAmount(int iAmount, float fTarget, long lFrames)
{
    // Sets the speed only; the value itself changes in Run or Arrive. lFrames must not be 0, which
    // holds because the callers' loops end before an empty block.
    m_Voice.m_aAmountMove[iAmount] = (fTarget - m_Voice.m_aAmount[iAmount]) / float(lFrames);
}

void CFormantFMOsc::SetShape(const TSineShape& target, float* pShape, float* pMove, long lFrames) const
{
    const float fPerFrame = 1.0f / float(lFrames);
    for (int k = 0; k < (m_bLight ? TSineShape::kSaturation : TSineShape::kNumValues); ++k)
        pMove[k] = (target.m_a[k] - pShape[k]) * fPerFrame;
}

// Each carrier takes the harmonics with its own remainder modulo 3, so that a carrier only jumps while it is silent
void CFormantFMOsc::SetFormant(float fPosition, float fInharmonicity, float fStep, bool bClamp)
{
    const float fHarmonic = std::floor(fPosition + 0.5f), fBeside = fPosition - fHarmonic;
    // The second remainder makes negative harmonics count right: -1 gives 2. Position 5.3 has
    // harmonic 5, so carrier 2 plays 5, carrier 0 plays 6 and carrier 1 plays 4. When the position
    // passes 5.5, only carrier 1 changes, from 4 to 7.
    const long lFirst = (ToInt32(fHarmonic) % 3 + 3) % 3;
    const float aGains[] = { RaisedCosine(fBeside * (2.0f / 3.0f)), 0.0f,
                             RaisedCosine((fBeside + 1.0f) * (2.0f / 3.0f)) };
    for (long k = 0; k < 3; ++k) { // the harmonic itself, the one above, the one below
        float fCarrier = (fHarmonic + fInharmonicity + (k == 2 ? -1.0f : float(k))) * fStep;
        // A step of 1 is half a cycle per frame, the Nyquist frequency. Tested before the clamp,
        // which would hide it, and negated so that NaN counts as too high.
        const bool bTooHigh = !(std::abs(fCarrier) < 1.0f);
        if (bClamp)
            fCarrier = std::clamp(fCarrier, 0.0f, 1.0f);
        // The highest of the three; PrepareBlock reads it after this call for the shape of wave B.
        if (k == 1)
            m_fTopStep = std::abs(fCarrier);
        const long c = (lFirst + k) % 3;
        m_Voice.m_aStep[c + 1] = PhaseToInt(AdvancePhase(0.5 * fCarrier));
        // The three levels add up to 1.5 wherever the formant stands, unless a carrier is too high
        // and fades out.
        m_Voice.m_aGainTarget[c] = bTooHigh ? 0.0f : k == 1 ? 1.5f - aGains[0] - aGains[2] : aGains[k];
        // Puts each carrier where it would be had it started together with wave A: with A at 0.2,
        // one at three times the step gets 0.6. A step of 0 would divide by zero, so the phases
        // then stay.
        if (m_bAlign && fStep > 0.0f)
            m_Voice.m_aPhase[c + 1] =
                PhaseToInt(AdvancePhase(0.5 * PhaseToFloat(m_Voice.m_aPhase[0]) / fStep * fCarrier));
    }
    m_Voice.m_aStep[0] = PhaseToInt(AdvancePhase(0.5 * fStep));
    m_bAlign = false;
}

// Answers whether the voice rests, that is, whether its amounts and shapes stand still. The first
// block with new inputs ramps, and the next one with the same inputs rests. This relies on each
// prepared block being rendered in full before the next call.
bool CFormantFMOsc::PrepareVoice(long lIndex, long lFrames)
{
    float aMods[kMaxTargets], aInputs[3 * kMaxTargets];
    aInputs[0] = m_pStepBuf[lIndex];
    for (int t = 1; t < m_iTargets; ++t) {
        // Element 0 of aMods stays unset, because pitch reaches PrepareBlock as the step.
        aInputs[t] = aMods[t] = m_apMods[t][lIndex];
        aInputs[m_iTargets + t - 1] = m_aBase[t];
        aInputs[2 * m_iTargets + t - 2] = m_aScale[t];
    }
    // The step and three values for each other target, packed without gaps: 19 for the light
    // oscillator's 7 targets.
    const int iInputs = 3 * m_iTargets - 2;
    if (m_bAlign || m_bBegins || !std::equal(aInputs, aInputs + iInputs, m_aPrepared)) {
        std::copy_n(aInputs, iInputs, m_aPrepared);
        PrepareBlock(aInputs[0], aMods, lFrames);
        // Must follow PrepareBlock, which has just set the moves for the same lFrames.
        if (std::exchange(m_bBegins, false))
            Arrive(lFrames);
        return m_bRests = false;
    }
    if (!std::exchange(m_bRests, true)) { // the last control block has ended the ramps
        std::fill_n(m_Voice.m_aAmountMove, int(TFormantFMVoice::kNumAmounts), 0.0f);
        std::fill_n(m_Voice.m_aShapeAMove, int(TSineShape::kNumValues), 0.0f);
        std::fill_n(m_Voice.m_aShapeBMove, int(TSineShape::kNumValues), 0.0f);
    }
    return true;
}

bool CFormantFMOsc::AreSteady(long j, ICGen** ppOscs, long lCount) const
{
    // Compares a control block with the one after it, so the caller has to make sure that there is
    // one. A change in a spare lane also counts, which merely ends the stretch sooner.
    const auto stays = [j](float const* p) { return !AnyLane(Load4(p + j) != Load4(p + j + 4)); };
    bool bSteady = stays(m_pStepBuf);
    for (int t = 1; t < m_iTargets && bSteady; ++t) {
        bSteady = stays(m_apMods[t]);
        for (long k = 1; k < lCount; ++k)
            bSteady = bSteady && static_cast<CFormantFMOsc*>(ppOscs[k])->m_apMods[t] == m_apMods[t];
    }
    return bSteady;
}

void CFormantFMOsc::Process(long lStride, long lCount, ICGen** ppOscs)
{
    if (IsLaneGroup(lStride, lCount, ppOscs) && GetUsed() && HasOutput())
        return RenderLanes(lCount, ppOscs);
    // Voices that don't form a lane group render one by one; each inner call gets a null array and
    // its offset in place of the count.
    for (long k = 0; ppOscs && k < lCount; ++k)
        static_cast<CFormantFMOsc*>(ppOscs[k])->Process(lStride, k, nullptr);
    if (ppOscs || !GetUsed() || !HasOutput())
        return;

    const long lOffset = lCount, lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    if (m_bAllowStepCalc)
        COscillator::Process(lStride, lOffset);
    long j = lOffset;
    for (long lStart = 0; lStart < lFrames; lStart += lBlock, j += lStride) {
        const long lPart = std::min(lBlock, lFrames - lStart);
        // The answer doesn't matter here, since Run handles resting voices too, with moves of 0.
        PrepareVoice(j, lPart);
        float* const pOut = m_pOutput + lOffset + lStart * lStride;
        const auto put = [=](long i, float f) { pOut[i * lStride] = f; };
        if (m_bLight)
            Run<true>(m_Voice, lPart, put);
        else
            Run<false>(m_Voice, lPart, put);
    }
}

// Four voices at once. TFormantFMVoice consists of 4-byte values, and TLanes of the same values four times each.
void CFormantFMOsc::RenderLanes(long lCount, ICGen** ppOscs)
{
    using TLanes = TFormantFM<TFloat4, TUInt4>;
    constexpr size_t kValues = sizeof(TFormantFMVoice) / 4;
    static_assert(sizeof(TLanes) == kValues * sizeof(TFloat4));

    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    TLanes lanes{};
    float *apVoices[4], *const pLanes = reinterpret_cast<float*>(&lanes);
    for (long k = 0; k < 4; ++k) {
        CFormantFMOsc& osc = *static_cast<CFormantFMOsc*>(ppOscs[k < lCount ? k : 0]);
        apVoices[k] = reinterpret_cast<float*>(&osc.m_Voice);
        // The qualified name avoids the virtual call, which would lead back to this class's
        // Process. Spare lanes are skipped, or voice 0 would be processed more than once.
        if (k < lCount && osc.m_bAllowStepCalc)
            osc.COscillator::Process(4, k);
    }
    // Transposes four values at a time; the last four overlap the ones before
    const auto exchange = [](auto&& four) {
        // With 30 values the last start would be 28 and becomes 26. Handling two values twice does
        // no harm, as both passes copy the same data.
        for (size_t i = 0; i < kValues; i += 4)
            four(std::min(i, kValues - 4));
    };
    for (long lStart = 0, lPart, j = 0; lStart < lFrames; lStart += lPart, j += 4) {
        lPart = std::min(lBlock, lFrames - lStart);
        bool bRests = true;
        // Uses &= because && would skip PrepareVoice for the voices after the first that moves.
        for (long k = 0; k < lCount; ++k)
            bRests &= static_cast<CFormantFMOsc*>(ppOscs[k])->PrepareVoice(j + k, lPart);
        // Longer than the length that PrepareVoice was given, which is only possible because
        // resting voices have no moves. Four unchanged blocks of 32 frames become one stretch of
        // 128, and j ends on the last block merged.
        for (; bRests && lStart + lPart < lFrames && AreSteady(j, ppOscs, lCount); j += 4)
            lPart = std::min(lPart + lBlock, lFrames - lStart); // usually nothing changes: one stretch
        // Loaded for every stretch, because PrepareVoice writes its targets and moves to the
        // voices and not to the lanes.
        exchange([&](size_t i) {
            TFloat4 av[4] = { Load4(apVoices[0] + i), Load4(apVoices[1] + i), Load4(apVoices[2] + i),
                              Load4(apVoices[3] + i) };
            Transpose4(av);
            for (size_t n = 0; n < 4; ++n)
                Store4(pLanes + 4 * (i + n), av[n]);
        });
        float* const pOut = m_pOutput + 4 * lStart;
        WriteLanes(lCount, [&](auto write) {
            const auto put = [=](long i, TFloat4 v) { write(pOut + 4 * i, v); };
            if (!m_bLight)
                return Run<false>(lanes, lPart, put);
            // RunSteadily may do all frames, all but an odd last one, or none while gains still
            // move; Run continues from the state it leaves.
            const long lDone =
                bRests ? RunSteadily(lanes, lPart, [=](long i, TFloat8 v) { write(pOut + 4 * i, v); }) : 0;
            if (lDone < lPart)
                Run<true>(lanes, lPart - lDone, [=](long i, TFloat4 v) { put(lDone + i, v); });
        });
        exchange([&](size_t i) {
            TFloat4 av[4] = { Load4(pLanes + 4 * i), Load4(pLanes + 4 * i + 4), Load4(pLanes + 4 * i + 8),
                              Load4(pLanes + 4 * i + 12) };
            Transpose4(av);
            // Spare lanes are dropped. The voices need their state back before the next
            // PrepareVoice, which measures the new ramps from it.
            for (long k = 0; k < lCount; ++k)
                Store4(apVoices[k] + i, av[k]);
        });
    }
}
}
