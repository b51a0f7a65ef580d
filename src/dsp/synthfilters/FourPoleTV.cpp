/*
 * Filters with four equal stages in a row, whose last output is fed back, limited, to the first.
 * Process sends a single node to ProcessSimple, for one or two stages without feedback, or to
 * ProcessFull, which also does FM and the vintage saturation; a group goes through CoreDispatch,
 * where similar voices run as lanes in ProcessGroup and RunLanes. The paths keep their memory in
 * m_afStates and m_Reached, so a node can change paths between calls. Cutoff positions from 0 to 1
 * become stage coefficients through a table that nodes of one sample rate share.
 */
#include "dsp/synthfilters/FourPoleTV.h"
#include "platform/Forever.h"
#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <stdexcept>
#include <type_traits>

inline namespace vxdsp {

static constexpr float kZero = 0.3f;          // weight of a stage's old state in its output
static constexpr float kPoleDamping = 8.826f; // times frequency over sample rate
static constexpr float kGainDamping = 0.147f;

// A stage is y = gain * x - pole * state, output y + kZero * state
static void StageGain(float& fPole, float& fGain, float fFreq, float fInvFs)
{
    // A pole above 0 belongs to a frequency beyond a quarter of the sample rate; it is drawn back
    // towards 0 there.
    if (fPole > 0.0f)
        fPole /= kPoleDamping * fInvFs * fFreq + 1.0f;
    // Gives a stage a gain of about 1 at 0 Hz. There the output is (1 + kZero) * gain / (1 +
    // pole), and 1.3 * 0.77 = 1.001; the divisor lowers it as the frequency rises.
    fGain = (fPole + 1.0f) * 0.77f / (kGainDamping * fInvFs * fFreq + 1.0f);
}

// Nodes of one sample rate share their tables, which are freed with the last of these nodes
std::shared_ptr<const C4poleTV::TTables> C4poleTV::TablesFor(float fFs)
{
    static std::mutex s_Mutex;
    static TForever<std::map<float, std::weak_ptr<const TTables>>> s_Tables;

    // Written as a negation so that NaN is refused too.
    if (!(fFs > 0.0f))
        throw std::invalid_argument("C4poleTV: fFs must be greater zero");
    const std::lock_guard<std::mutex> lock(s_Mutex);
    // The map only holds weak pointers, so an entry whose nodes are gone is found expired and
    // filled again. The lock covers the filling as well: a second thread waits and then shares the
    // finished tables.
    std::weak_ptr<const TTables>& pShared = (*s_Tables)[fFs];
    if (auto pTables = pShared.lock())
        return pTables;
    auto pTables = std::make_shared<TTables>();
    // One pair beyond the end, equal to the last, because Lookup also reads the pair after its
    // position.
    for (long i = 0; i < kTableSteps + 2; ++i) {
        const float fFreq =
            std::min(20.0f * std::pow(10.0f, 3.0f * float(std::min(i, kTableSteps)) / float(kTableSteps)), 0.45f * fFs);
        // The pole is (tan - 1) / (tan + 1): close to -1 for low frequencies, 0 at a quarter of
        // the sample rate. The limit of 0.45 above keeps the tangent away from its pole at one
        // half.
        const double dCot = 1.0 / std::tan(M_PI * double(fFreq) / double(fFs));
        float fPole = float((1.0 - dCot) / (1.0 + dCot)), fGain;
        StageGain(fPole, fGain, fFreq, 1.0f / fFs);
        pTables->m_aPairs[2 * i] = fPole;
        pTables->m_aPairs[2 * i + 1] = fGain;
    }
    pShared = pTables;
    return pTables;
}

C4poleTV::C4poleTV(CProcData& procData) : CGen(procData), m_pTables(TablesFor(procData.m_fFs)) {}

// Sets the gains of the four stage outputs, 1 for the chosen stage and 0 for the others; a mode
// outside 0 to 3 leaves them all at 0. If the node has sounded, ProcessFull fades to them over 5
// ms, 220 samples at 44.1 kHz.
void C4poleTV::SetMode(long lMode)
{
    if (lMode != m_lMode && m_bSounds) {
        // Must come before the new gains are written. During a running fade m_afHeard already
        // holds the gains reached, and the new fade goes on from there.
        if (m_lSwitching == 0)
            std::copy_n(m_afGains, 4, m_afHeard);
        m_lSwitching = long(0.005f * m_pProcData.m_fFs);
    }
    m_lMode = lMode;
    for (long i = 0; i < 4; ++i)
        m_afGains[i] = i == lMode ? 1.0f : 0.0f;
}

// The most feedback that a cutoff position takes: 8 up to position 0.8, then less
template <class V> static V FeedbackLimit(V vPosition)
{
    // Built from the argument so that it works for a float and for lanes. The pieces meet: 8 - 61
    // * 0.08 = 3.12 at 0.88, and 3.12 - 6 * 0.04 = 2.88 at 0.92.
    V vLimit = vPosition * 0.0f + 8.0f;
    vLimit = vPosition > 0.8f ? 8.0f - 61.0f * (vPosition - 0.8f) : vLimit;
    vLimit = vPosition > 0.88f ? 3.12f - 6.0f * (vPosition - 0.88f) : vLimit;
    vLimit = vPosition > 0.92f ? 2.88f + 2.0f * (vPosition - 0.92f) : vLimit;
    return vLimit;
}

float C4poleTV::ResonanceScaling(float fTablePosition, float fResonance) const
{
    // A cap, not a factor, with the position given in table steps: at 0.84 of the table the limit
    // is 8 - 61 * 0.04 = 5.56, so 6 becomes 5.56 and 5 stays.
    return std::min(fResonance, FeedbackLimit(fTablePosition * (1.0f / float(kTableSteps))));
}

static void Lookup(const float* pTable, float fPosition, float& fPole, float& fGain)
{
    // The table holds pole and gain in turn, so position 10.25 mixes three quarters of the pair at
    // index 20 with a quarter of the pair at 22. The position must not be negative, and is kept
    // below kTableSteps by the callers.
    const long i = long(fPosition);
    const float t = fPosition - float(i);
    const float* p = pTable + 2 * i;
    fPole = p[0] + t * (p[2] - p[0]);
    fGain = p[1] + t * (p[3] - p[1]);
}

// The fatness of the next control block: follows a switch within some 20 control blocks
template <class V> static V NextFatness(V vReached, V vSet)
{
    const V vWay = vSet - vReached;
    // A tenth of the way per block. Closer than 0.001 it lands on the set value, so that the glide
    // really ends.
    return vWay * vWay < 1e-6f ? vSet : vReached + 0.1f * vWay;
}

// One sample through the four stages; answers the sum of their outputs, weighted by pOutputGains
template <class V> static V Cascade(V vIn, V vPole, V vGain, V* pStates, const V* pOutputGains)
{
    V vOut = vIn * 0.0f;
    for (int j = 0; j < 4; ++j) {
        // The state is the stage's value before kZero is added. The old one is needed for both
        // this line and the next, so it is replaced only after them.
        const V vNew = vGain * vIn - vPole * pStates[j];
        vIn = vNew + kZero * pStates[j];
        pStates[j] = vNew;
        vOut += pOutputGains[j] * vIn;
    }
    // The last output, whichever stage is heard: the feedback of the next sample comes from here.
    pStates[4] = vIn;
    return vOut;
}

template <class V> static V SoftFeedback(V vFeedback)
{
    vFeedback = vFeedback > 1.0f ? vFeedback * 0.0f + 1.0f : vFeedback;
    vFeedback = vFeedback < -1.0f ? vFeedback * 0.0f - 1.0f : vFeedback;
    // The curve reaches 1 with slope 0 at an input of 1, so it joins the clipped part without a
    // corner; 0.5 becomes 0.69.
    return vFeedback * (1.5f - 0.5f * vFeedback * vFeedback);
}

// Close to level * tanh(x / level)
static float Saturate(float fIn, float fLevel)
{
    // tanh(x / level) is (exp(v) - 1) / (exp(v) + 1) for v = 2 * x / level, and p is the start of
    // the series of exp. With x = level it gives 0.758, where tanh(1) is 0.762. The series takes
    // the absolute value, and copysign returns the sign.
    const float v = fIn * (2.0f / fLevel), a = std::abs(v);
    const float p = 1.0f + a * (1.0f + a * (0.5f + a * (0.1666667f + a * (0.04166667f + a * 0.0083f))));
    // Far out the series is infinite and its quotient 1
    const float fOut = p < 1e30f ? (p - 1.0f) / (p + 1.0f) : 1.0f;
    return std::copysign(fLevel * fOut, v);
}

void C4poleTV::KeepStates(const float* pStates)
{
    // NaN or infinity in the input doesn't stay
    const bool bSound = std::isfinite(pStates[0] + pStates[1] + pStates[2] + pStates[3] + pStates[4]);
    for (int s = 0; s < 5; ++s)
        m_afStates[s] = bSound ? pStates[s] : 0.0f;
    m_bSounds = true;
}

void C4poleTV::Process(long lStride, long lLane, ICGen** ppNodes)
{
    if (!m_pOutput || m_pOutput == m_pDummyBuf)
        return;
    // With ppNodes the second argument is the number of nodes in the group, not a lane.
    if (ppNodes) {
        CoreDispatch(lStride, lLane, ppNodes);
        return;
    }
    if (!m_lUsed)
        return;
    const bool bFM = HasFM();
    // Must precede the run: in m_Reached the first value is a cutoff position if there is FM and a
    // pole if there is not.
    SetFMReached(bFM);
    if (m_bVintage)
        bFM ? ProcessFull<true, true>(lStride, lLane) : ProcessFull<false, true>(lStride, lLane);
    else if (bFM)
        ProcessFull<true, false>(lStride, lLane);
    else if (IsSimple())
        ProcessSimple(lStride, lLane);
    else
        ProcessFull<false, false>(lStride, lLane);
}

// Whether up to four similar nodes of a group can run as lanes: none of them needs a path of its own
bool C4poleTV::CanShareLanes(ICGen** ppNodes, long lCount)
{
    const C4poleTV& first = static_cast<C4poleTV&>(*ppNodes[0]);
    // The path is judged by the first node alone, so the nodes of a group have to agree in it. A
    // fade after a mode change is looked for in each one, because the lanes use a fixed output
    // gain for the whole run.
    return !first.IsSimple() && !first.HasFM() && !first.m_bVintage &&
           std::none_of(ppNodes, ppNodes + lCount,
                        [](ICGen* p) { return static_cast<C4poleTV*>(p)->m_lSwitching > 0; });
}

bool C4poleTV::CoreDispatch(long lStride, long lCount, ICGen** ppNodes)
{
    if (lStride == 4 && lCount > 4) {
        const C4poleTV& second = static_cast<C4poleTV&>(*ppNodes[4]);
        // One kernel call has a single output stage, hence the same mode in both fours. A group of
        // 7 then runs as eight lanes, one of them filled up.
        if (kWideLanes && second.m_lMode == m_lMode && m_lUsed && second.m_lUsed && CanShareLanes(ppNodes, 4) &&
            CanShareLanes(ppNodes + 4, lCount - 4)) {
            ProcessGroup<TFloat8>(ppNodes, lCount);
        } else {
            CoreDispatch(4, 4, ppNodes);
            // The second four have buffers of their own and are dispatched as a new group by their
            // first node.
            ppNodes[4]->Process(4, lCount - 4, ppNodes + 4);
        }
    } else if (lStride == 4 && CanShareLanes(ppNodes, lCount)) {
        ProcessGroup<TFloat4>(ppNodes, lCount);
    } else {
        // Alone, a node finds its samples in the interleaved buffers by its index as the lane.
        for (long i = 0; i < lCount; ++i)
            ppNodes[i]->Process(lStride, i, nullptr);
    }
    return true;
}

template <bool bFM, bool bVintage> void C4poleTV::ProcessFull(long lStride, long lLane)
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    const float* pTable = m_pTables->m_aPairs;
    const float* pIn = m_pInput + lLane;
    const float* pFM = m_apMod[2] + lLane;
    float* pOut = m_pOutput + lLane;
    const float fSatLevel = m_fSatLevel, fInvFs = m_pProcData.m_fInvFs;
    const bool bTable = m_bFMTable;
    float afGains[4], afStates[5];
    // A fade starts from the gains heard last; without one the set gains apply at once.
    std::copy_n(m_lSwitching > 0 ? m_afHeard : m_afGains, 4, afGains);
    std::copy_n(m_afStates, 5, afStates);
    TStage reached = m_Reached;

    for (long lStart = 0, k = lLane; lStart < lFrames; lStart += lBlock, k += lStride) {
        const long lEnd = std::min(lStart + lBlock, lFrames);
        // The first value is still a position here. The gain of 1 stays with FM, where it only
        // shows that m_Reached is valid.
        TStage to = { m_fCutoff + m_apMod[0][k], 1.0f, std::max(4.0f * (m_fResonance + m_apMod[1][k]), 0.0f),
                      m_fFatness, 0.0f };
        if constexpr (bFM) {
            to.m_fDepth = m_fFMAmount + (bVintage ? -m_fFMModAmount : m_fFMModAmount) * m_apMod[3][k];
        } else {
            // The position is needed for the feedback limit too, so x is taken before Lookup
            // overwrites it with the pole. The upper bound keeps the table index below
            // kTableSteps.
            const float x = float(kTableSteps) * (to.m_fPole < 1.0f ? std::max(to.m_fPole, 0.0f) : 0.9999f);
            Lookup(pTable, x, to.m_fPole, to.m_fGain);
            to.m_fFeedback = ResonanceScaling(x, to.m_fFeedback);
        }
        if constexpr (bVintage)
            to.m_fFeedback *= 1.5f;
        TStage at = to;
        // A gain of 0 means that nothing has run yet; then the block starts at its target, with
        // steps of 0.
        if (reached.m_fGain != 0.0f) { // glides, so that sweeps have no steps
            at = reached;
            to.m_fFatness = NextFatness(reached.m_fFatness, m_fFatness);
        }
        const float fInvFrames = 1.0f / float(lEnd - lStart);
        const TStage step = { (to.m_fPole - at.m_fPole) * fInvFrames, (to.m_fGain - at.m_fGain) * fInvFrames,
                              (to.m_fFeedback - at.m_fFeedback) * fInvFrames,
                              (to.m_fFatness - at.m_fFatness) * fInvFrames, (to.m_fDepth - at.m_fDepth) * fInvFrames };
        reached = to;

        for (long i = lStart; i < lEnd; ++i) {
            if (m_lSwitching > 0) {
                // Divides by the samples that remain, which makes a straight line: with 3 left the
                // gain moves by a third of the way, then half of the rest, then all of it, and so
                // ends exactly on the target.
                for (int j = 0; j < 4; ++j)
                    afGains[j] += (m_afGains[j] - afGains[j]) / float(m_lSwitching);
                --m_lSwitching;
            }
            at.m_fPole += step.m_fPole;
            at.m_fGain += step.m_fGain;
            at.m_fFeedback += step.m_fFeedback;
            at.m_fFatness += step.m_fFatness;
            const float fIn = pIn[i * lStride];
            float fPole = at.m_fPole, fGain = at.m_fGain;
            if constexpr (bFM) {
                at.m_fDepth += step.m_fDepth;
                float x = float(kTableSteps) * (at.m_fPole + pFM[i * lStride] * at.m_fDepth);
                // The comparison also turns NaN from the FM input into 0, ahead of the conversion
                // to an index.
                x = x > 0.0f ? std::min(x, 126.99f) : 0.0f;
                if (bTable) {
                    Lookup(pTable, x, fPole, fGain);
                } else {
                    // tan by a polynomial sine, so that every sample may have its own frequency
                    const float fFreq = 20.0f * std::exp2(x * (9.965784f / float(kTableSteps)));
                    // Sine(a) is the sine of pi * frequency / sample rate, and Sine(b), a quarter
                    // cycle less a, its cosine. Their quotient is the same (tan - 1) / (tan + 1)
                    // as in the table, with the same limit: 0.225 means 0.45 of the sample rate.
                    const float a = std::min(0.5f * fInvFs * fFreq, 0.225f), b = 0.25f - a;
                    const auto Sine = [](float z) {
                        return z * ((72.49548f * z * z - 41.061935f) * z * z + 6.2831855f);
                    };
                    fPole = (Sine(a) - Sine(b)) / (Sine(a) + Sine(b));
                    StageGain(fPole, fGain, fFreq, fInvFs);
                }
            }
            // Fatness takes the input out of the feedback. At 1, low tones that pass the stages
            // unchanged cancel here and keep their level; at 0 the resonance weakens them.
            const float fBack = -at.m_fFeedback * (afStates[4] - at.m_fFatness * fIn);
            const float fDriven = bVintage ? Saturate(fIn + fBack, fSatLevel) : fIn + SoftFeedback(fBack);
            pOut[i * lStride] = Cascade(fDriven, fPole, fGain, afStates, afGains);
        }
    }
    // SetMode starts its next fade from these if this one is still running.
    std::copy_n(afGains, 4, m_afHeard);
    KeepStates(afStates);
    m_Reached = reached;
}

// One or two stages without feedback
void C4poleTV::ProcessSimple(long lStride, long lLane)
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    const bool bTwo = m_lMode == 1;
    float s0 = m_afStates[0], s1 = m_afStates[1], fOut = m_afStates[4];
    TStage reached = m_Reached;
    for (long lStart = 0, k = lLane; lStart < lFrames; lStart += lBlock, k += lStride) {
        const long lEnd = std::min(lStart + lBlock, lFrames);
        float fPosition = m_fCutoff + m_apMod[0][k], fPole, fGain;
        fPosition = fPosition < 1.0f ? std::max(fPosition, 0.0f) : 0.9999f;
        Lookup(m_pTables->m_aPairs, float(kTableSteps) * fPosition, fPole, fGain);
        // Zero on the first run, so that the steps vanish and the coefficients stay at the target.
        const float fInvFrames = reached.m_fGain != 0.0f ? 1.0f / float(lEnd - lStart) : 0.0f;
        const float fPoleStep = (fPole - reached.m_fPole) * fInvFrames,
                    fGainStep = (fGain - reached.m_fGain) * fInvFrames;
        // Stored before the coefficients are set back to the start of the glide. The feedback of 0
        // lets ProcessFull glide up from none when resonance comes in.
        const TStage target = { fPole, fGain, 0.0f, m_fFatness, 0.0f };
        if (reached.m_fGain != 0.0f) {
            fPole = reached.m_fPole;
            fGain = reached.m_fGain;
        }
        reached = target;
        for (long i = lLane + lStart * lStride; i < lLane + lEnd * lStride; i += lStride) {
            fPole += fPoleStep;
            fGain += fGainStep;
            float fNew = fGain * m_pInput[i] - fPole * s0;
            fOut = fNew + kZero * s0;
            s0 = fNew;
            if (bTwo) {
                fNew = fGain * fOut - fPole * s1;
                fOut = fNew + kZero * s1;
                s1 = fNew;
            }
            m_pOutput[i] = fOut;
        }
    }
    // The stages that don't run are left at 0, and the output stands in for the last one, where
    // the feedback would take it.
    const float afStates[5] = { s0, bTwo ? s1 : 0.0f, 0.0f, 0.0f, fOut };
    KeepStates(afStates);
    m_Reached = reached;
}

static void Lookup(const float* pTable, TFloat4 vPosition, TFloat4& vPole, TFloat4& vGain)
{
    // Truncates, which is the floor here because positions are not negative.
    const TInt4 vi = __builtin_convertvector(vPosition, TInt4);
    const TFloat4 t = vPosition - __builtin_convertvector(vi, TFloat4);
    TFloat4 av[4]; // two pairs each
    for (int j = 0; j < 4; ++j)
        av[j] = Load4(pTable + 2 * vi[j]);
    // Each vector held pole, gain, next pole and next gain of one voice; now each holds one of
    // these for the four voices.
    Transpose4(av);
    vPole = av[0] + t * (av[2] - av[0]);
    vGain = av[1] + t * (av[3] - av[1]);
}
static void Lookup(const float* pTable, TFloat8 vPosition, TFloat8& vPole, TFloat8& vGain)
{
    TFloat4 avPole[2], avGain[2];
    Lookup(pTable, __builtin_shufflevector(vPosition, vPosition, 0, 1, 2, 3), avPole[0], avGain[0]);
    Lookup(pTable, __builtin_shufflevector(vPosition, vPosition, 4, 5, 6, 7), avPole[1], avGain[1]);
    vPole = Join8(avPole[0], avPole[1]);
    vGain = Join8(avGain[0], avGain[1]);
}

// The clipper path for four or eight voices. With resonance every sample waits for the last output, so as little as
// possible stands between the two: the stages are run without the clipped feedback, and its way through them is added.
// Without resonance nothing waits, and the plain stages are faster.
template <int iStage, class V> static void RunLanes(T4poleLanesOf<V>* pLanes)
{
    const V vZero = {}, vOne = vZero + 1.0f;
    V s0 = pLanes->m_avStates[0], s1 = pLanes->m_avStates[1], s2 = pLanes->m_avStates[2], s3 = pLanes->m_avStates[3],
      s4 = pLanes->m_avStates[4];
    V vReached[4], vFatness = pLanes->m_vFatness;
    std::copy_n(pLanes->m_avReached, 4, vReached);
    const V vOutputGain = pLanes->m_vOutputGain;
    const auto input = pLanes->m_Input;
    const auto output = pLanes->m_Output;
    long i = 0, k = 0;
    for (uint32_t uLeft = pLanes->m_uFrames; uLeft > 0; k += 4) {
        // Control values are interleaved like the samples, so k moves by 4 per block even for
        // eight lanes, whose fours lie in separate buffers.
        const V vPosition = ClampLanes(pLanes->m_vCutoff + pLanes->m_CutoffMod.Load(k), 0.0f, 0.9999f);
        V vFeedback = MinLanes(MaxLanes(4.0f * (pLanes->m_vResonance + pLanes->m_ResonanceMod.Load(k)), vZero),
                               FeedbackLimit(vPosition));
        V vPole, d;
        Lookup(pLanes->m_pTable, 127.0f * vPosition, vPole, d);
        const uint32_t uFrames = std::min(uLeft, pLanes->m_uControlBlock);
        uLeft -= uFrames;
        V w, d2, d3, d4;
        const auto expand = [&] {
            // A stage's output is d * x + w * state, since kZero * state and -pole * state fall
            // together. The powers of d are the way of a value at the input straight through two,
            // three and four stages.
            w = kZero - vPole;
            d2 = d * d;
            d3 = d2 * d;
            d4 = d2 * d2;
        };
        const auto stage = [&](V vState) { // sends s4 through a stage
            const V vOld = vPole * vState, vNew = d * s4 - vOld;
            s4 = vNew + kZero * vState;
            return vNew;
        };
        const auto frame = [&](V x, auto feedsBack) {
            V y0, y1, y2, y3;
            if constexpr (feedsBack) {
                const V vBack = vFeedback * s4; // first, so that the compiler fuses it with the difference
                const V e = vFeedback * vFatness * x - vBack;
                // Softly clipped: c = e * (1.5 - 0.5 * e * e), where beyond 1 the second factor would go below 1
                const V vSlope = MaxLanes(1.5f - 0.5f * (e * e), vOne);
                const V vLimited = ClampLanes(e, -1.0f, 1.0f), c = vLimited * vSlope;
                // The stages without the feedback
                const V p0 = d * x + w * s0, p1 = d * p0 + w * s1, p2 = d * p1 + w * s2, p3 = d * p2 + w * s3;
                // The stages are linear, so the clipped feedback c can be added afterwards: it
                // arrives at their outputs as d * c, d2 * c, d3 * c and d4 * c. Taking off kZero
                // times the old state leaves the new state.
                y0 = (p0 - kZero * s0) + d * c;
                y1 = (p1 - kZero * s1) + d2 * c;
                y2 = (p2 - kZero * s2) + d3 * c;
                s4 = p3 + (d4 * vLimited) * vSlope;
                y3 = s4 - kZero * s3;
            } else {
                // s4 carries the signal from stage to stage, so the four calls must keep their
                // order.
                s4 = x;
                y0 = stage(s0);
                y1 = stage(s1);
                y2 = stage(s2);
                y3 = stage(s3);
            }
            // Needs the old states, which are replaced just below. The stage is a template
            // argument, so no choice is left in the loop.
            const V vOut = iStage == 0   ? y0 + kZero * s0
                           : iStage == 1 ? y1 + kZero * s1
                           : iStage == 2 ? y2 + kZero * s2
                                         : s4;
            output.Store(i, vOut * vOutputGain);
            s0 = y0;
            s1 = y1;
            s2 = y2;
            s3 = y3;
        };
        // Glides, so that sweeps have no steps
        const auto bGlides = vReached[1] != vZero;
        V aTarget[4] = { vPole, d, vFeedback,
                         bGlides ? NextFatness(vReached[3], pLanes->m_vFatness) : pLanes->m_vFatness };
        V aStep[4];
        bool bMoves = false;
        for (int k = 0; k < 4; ++k) {
            // Decided per lane: a voice that starts in this block has steps of 0 and stands at its
            // target while its neighbours glide.
            aStep[k] = bGlides ? (aTarget[k] - vReached[k]) * (1.0f / float(uFrames)) : vZero;
            bMoves |= AnyLane(aStep[k] != 0.0f);
        }
        if (bMoves) {
            // Goes back to the start of the glide. The loop adds a step before each frame, so the
            // last frame is at the target.
            vPole = aTarget[0] - aStep[0] * float(uFrames);
            d = aTarget[1] - aStep[1] * float(uFrames);
            vFeedback = aTarget[2] - aStep[2] * float(uFrames);
            vFatness = aTarget[3] - aStep[3] * float(uFrames);
        }
        // Feedback is never negative here, so the sum is 0 only if a lane has none at both ends of
        // the block. It has to be asked before vReached takes the targets.
        const bool bFeedsBack = AnyLane(vReached[2] + aTarget[2] > 0.0f);
        std::copy_n(aTarget, 4, vReached);
        expand();
        const auto run = [&](auto feedsBack) {
            for (const long lEnd = i + 4 * long(uFrames); i < lEnd; i += 4) {
                if (bMoves) {
                    vPole += aStep[0];
                    d += aStep[1];
                    vFeedback += aStep[2];
                    vFatness += aStep[3];
                    expand();
                }
                frame(input.Load(i), feedsBack);
            }
        };
        if (bFeedsBack)
            run(std::true_type{});
        else
            run(std::false_type{});
    }
    std::copy_n(vReached, 4, pLanes->m_avReached);
    pLanes->m_avStates[0] = s0;
    pLanes->m_avStates[1] = s1;
    pLanes->m_avStates[2] = s2;
    pLanes->m_avStates[3] = s3;
    pLanes->m_avStates[4] = s4;
}

void ZUDOrarivo_C4poleTV_6dB(T4poleLanes* pLanes) { RunLanes<0, TFloat4>(pLanes); }
void ZUDOrarivo_C4poleTV_12dB(T4poleLanes* pLanes) { RunLanes<1, TFloat4>(pLanes); }
void ZUDOrarivo_C4poleTV_18dB(T4poleLanes* pLanes) { RunLanes<2, TFloat4>(pLanes); }
void ZUDOrarivo_C4poleTV_24dB(T4poleLanes* pLanes) { RunLanes<3, TFloat4>(pLanes); }

// Interleaved voices in one pass; lanes without a voice hold the first node of their four again
template <class V> void C4poleTV::ProcessGroup(ICGen** ppNodes, long lCount)
{
    using TLanes = std::conditional_t<sizeof(V) == sizeof(TFloat4), T4poleLanes, T4poleLanesOf<V>>;
    constexpr long kLanes = long(sizeof(V) / sizeof(float));
    const C4poleTV& first = static_cast<C4poleTV&>(*ppNodes[0]);
    if (!first.m_lUsed)
        return;
    C4poleTV* apNodes[kLanes];
    for (long j = 0; j < kLanes; ++j) {
        // With 6 nodes in eight lanes, lanes 6 and 7 get node 4, as 6 & ~3 = 4. They need valid
        // values but are not written back.
        apNodes[j] = static_cast<C4poleTV*>(ppNodes[j < lCount ? j : j & ~3L]);
        apNodes[j]->SetFMReached(false);
    }
    const auto each = [&](auto&& value) {
        if constexpr (kLanes == 4)
            return V{ value(*apNodes[0]), value(*apNodes[1]), value(*apNodes[2]), value(*apNodes[3]) };
        else
            return V{ value(*apNodes[0]), value(*apNodes[1]), value(*apNodes[2]), value(*apNodes[3]),
                      value(*apNodes[4]), value(*apNodes[5]), value(*apNodes[6]), value(*apNodes[7]) };
    };
    // Four values of each node become four vectors, and back
    const auto load = [&](V* pv, auto&& values) {
        // Reads one node per row and transposes, so that pv[m] holds value m of all voices. With
        // eight lanes each half is a four of its own.
        for (long j = 0; j < 4; ++j)
            if constexpr (kLanes == 4)
                pv[j] = Load4(values(*apNodes[j]));
            else
                pv[j] = Join8(Load4(values(*apNodes[j])), Load4(values(*apNodes[j + 4])));
        Transpose4(pv);
    };
    const auto store = [&](V const* pv, auto&& values) {
        V av[4];
        std::copy_n(pv, 4, av);
        Transpose4(av);
        for (long j = 0; j < lCount; ++j) {
            const V v = av[j & 3];
            if constexpr (kLanes == 4)
                Store4(values(*apNodes[j]), v);
            else
                Store4(values(*apNodes[j]),
                       j < 4 ? __builtin_shufflevector(v, v, 0, 1, 2, 3) : __builtin_shufflevector(v, v, 4, 5, 6, 7));
        }
    };
    const auto states = [](C4poleTV& node) { return node.m_afStates; };
    // Four floats are read and written from here on, so pole, gain, feedback and fatness must stay
    // the first members of TStage, in the order of vReached in RunLanes.
    const auto reached = [](C4poleTV& node) { return &node.m_Reached.m_fPole; };

    TLanes lanes;
    const long lStage = first.m_lMode >= 0 && first.m_lMode < 4 ? first.m_lMode : 3;
    load(lanes.m_avStates, states);
    load(lanes.m_avReached, reached);
    lanes.m_avStates[4] = each([](C4poleTV& node) { return node.m_afStates[4]; });
    lanes.m_vCutoff = each([](C4poleTV& node) { return node.m_fCutoff; });
    lanes.m_vResonance = each([](C4poleTV& node) { return node.m_fResonance; });
    lanes.m_vFatness = each([](C4poleTV& node) { return node.m_fFatness; });
    // A mode outside 0 to 3 runs the last kernel, but SetMode has left its gains at 0, so it is
    // silent. For the same reason the nodes must share the mode of the first.
    lanes.m_vOutputGain = each([=](C4poleTV& node) { return node.m_afGains[lStage]; });
    for (long g = 0; 4 * g < kLanes; ++g) {
        const C4poleTV& node = *apNodes[4 * g];
        lanes.m_Input.m_ap[g] = node.m_pInput;
        lanes.m_Output.m_ap[g] = node.m_pOutput;
        lanes.m_CutoffMod.m_ap[g] = node.m_apMod[0];
        lanes.m_ResonanceMod.m_ap[g] = node.m_apMod[1];
    }
    // One table, frame count and block size serve all lanes, so the nodes must run at the same
    // sample rate.
    lanes.m_pTable = first.m_pTables->m_aPairs;
    lanes.m_uFrames = uint32_t(first.m_pProcData.m_lFrames);
    lanes.m_uControlBlock = uint32_t(first.m_pProcData.m_lControlBlockSize);
    if constexpr (kLanes == 4) {
        static constexpr decltype(&ZUDOrarivo_C4poleTV_6dB) kKernels[] = {
            ZUDOrarivo_C4poleTV_6dB, ZUDOrarivo_C4poleTV_12dB, ZUDOrarivo_C4poleTV_18dB, ZUDOrarivo_C4poleTV_24dB
        };
        kKernels[lStage](&lanes);
    } else {
        static constexpr void (*kKernels[])(TLanes*) = { RunLanes<0, V>, RunLanes<1, V>, RunLanes<2, V>,
                                                         RunLanes<3, V> };
        kKernels[lStage](&lanes);
    }

    V* const pv = lanes.m_avStates;
    const V vSum = pv[0] + pv[1] + pv[2] + pv[3] + pv[4];
    // Infinity less infinity is NaN, which equals nothing. The test is made per lane, so one
    // damaged voice is cleared and the others keep their states.
    const auto bSound = vSum - vSum == 0.0f; // NaN or infinity in the input doesn't stay
    for (int s = 0; s < 5; ++s)
        pv[s] = bSound ? pv[s] : V{};
    store(pv, states);
    store(lanes.m_avReached, reached);
    for (long j = 0; j < lCount; ++j) {
        // The fifth state lies outside the four that store transposes. Only real nodes are
        // visited.
        apNodes[j]->m_afStates[4] = pv[4][j];
        apNodes[j]->m_Reached.m_fDepth = 0.0f;
        apNodes[j]->m_bSounds = true;
    }
}
}
