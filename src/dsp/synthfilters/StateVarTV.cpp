/*
 * Computes a state-variable filter whose cutoff, damping, level and mode can change while it
 * sounds. For each control block Prepare turns settings and modulation into a TStep of start
 * values and movements per sample, Update computes the samples, and Keep stores the integrators
 * for the next call. A mode is a row of weights for the high, band, low and input signals, so
 * modes can fade into each other. Process puts voices with common buffers into vector lanes and
 * runs the others singly through ProcessNonOpt; a change to the arithmetic has to be made in both
 * paths.
 */
#include "dsp/synthfilters/StateVarTV.h"
#include "dsp/Units.h"
#include "dsp/synthfilters/GroupBuffers.h"
#include "platform/Forever.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <map>
#include <mutex>
#include <utility>

inline namespace vxdsp {

static constexpr float kBias = 1e-10f; // keeps the integrators out of denormal numbers

// 2 sin(pi f / rate) from 20 Hz to 20 kHz, shared by all filters that update at this rate
std::shared_ptr<const CStateVarTV::TTable> CStateVarTV::TableFor(float fRate)
{
    // Filters may be built on several threads at once, and all of them look into the same map.
    static std::mutex s_Mutex;
    // The map holds weak pointers: a table goes away with the last filter that uses it, and the
    // next filter at this rate computes it anew.
    static TForever<std::map<float, std::weak_ptr<const TTable>>> s_Tables;

    const std::lock_guard<std::mutex> lock(s_Mutex);
    std::weak_ptr<const TTable>& pShared = (*s_Tables)[fRate];
    if (auto pTable = pShared.lock())
        return pTable;
    auto pTable = std::make_shared<TTable>();
    // Interpolation at the top position also reads the entry after it. The extra entry repeats the
    // value of 20 kHz.
    for (long i = 0; i < kTableSteps + 2; ++i) {
        // Equal steps in position are equal musical intervals over three decades; the middle of
        // the table is about 632 Hz. The limit of 0.45 times the rate keeps below Nyquist.
        const float fFreq = std::min(
            20.0f * std::pow(10.0f, 3.0f * float(std::min(i, kTableSteps)) / float(kTableSteps)), 0.45f * fRate);
        pTable->m_aCoeff[i] = fRate > 0.0f ? float(2.0 * std::sin(M_PI * double(fFreq) / double(fRate))) : 0.0f;
    }
    pShared = pTable;
    return pTable;
}

CStateVarTV::CStateVarTV(CProcData& procData, long lIterations)
    : CGen(procData), m_pTable(TableFor(procData.m_fFs * float(lIterations))), m_lIterations(lIterations),
      m_fFMLimit(2.0f * float(std::sin(0.46 * M_PI / double(lIterations))))
{}

void CStateVarTV::CalcMode()
{
    // What m_fDamping means depends on the mode. The first five store a real damping, with 1.41
    // close to the flattest response; the others store the resonance setting, from which Prepare
    // works out the damping unless HasFixedDamping says otherwise.
    switch (m_lMode) {
    case kBandPassNorm:
    case kLowPassNorm:
    case kHighPassNorm: m_fDamping = 1.0f / m_fQ; break;
    case kLowPassNoQ:
    case kHighPassNoQ: m_fDamping = 1.41f; break;
    default: m_fDamping = m_fQ; break;
    }
}

void CStateVarTV::SetMode(long lMode)
{
    // Before the first block nothing has been heard, so the mode can change at once without a
    // click.
    const bool bFades = lMode != m_lMode && !m_bFirst;
    // While a fade is running m_Heard already holds the mixture of this moment. Overwriting it
    // would make the sound jump, so a new fade starts from there.
    if (bFades && m_lSwitching == 0)
        m_Heard = m_Weights;
    // A fade lasts 5 ms, which is 240 samples at 48 kHz. A further change starts the count again.
    if (bFades)
        m_lSwitching = long(0.005f * m_pProcData.m_fFs);
    m_lMode = lMode;
    CalcMode();
    const float g = m_fGain;
    static constexpr float k0 = 0.0f, k1 = 1.0f;
    // The mode is the row number, so the order must match the mode constants. Prepare multiplies
    // the columns with a d by the damping: the band signal peaks at about 1 / d, so band times d
    // has the same height at any resonance, and the notch is input - d * band.
    const TWeights aModes[kNumModes] = {
        // high, high d, band, band d, low, low d, input
        { k0, k0, k0,  k0, k1, k0, k0 },                // low-pass
        { k1, k0, k0,  k0, k0, k0, k0 },                // high-pass
        { k1, k0, k0,  k0, -1, k0, k0 },                // peak
        { k0, k0, k0,  -1, k0, k0, k1 },                // notch
        { k0, k0, k1,  k0, k0, k0, k0 },                // band-pass
        { k0, k0, k1,  k0, k0, k0, k1 },                // input and band-pass
        { k0, k0, k0,   g, k0, k0, k1 },                // bell
        { k0, k0, k0,   g, k0, k0, k0 },                // band-pass of equal height
        { k0, k0, k0,  k0, k0,  g, k0 },                // low-pass of equal height
        { k0,  g, k0,  k0, k0, k0, k0 },                // high-pass of equal height
        { k0, k0, k0,  k0, k1, k0, k0 },                // low-pass with a fixed resonance
        { k1, k0, k0,  k0, k0, k0, k0 },                // high-pass with a fixed resonance
        { k0, k0, k1,  k0, k1, k0, k0 },                // band-pass and low-pass
        { k0, k0, k0,  k0, k0, k0, k1 },                // the input
        { k0, k0, k0,  k1, k0, k0, k0 },                // bell with a moving gain: the gain takes the place of the level
    };
    // A mode outside the table gets zero weights and is silent.
    m_Weights = lMode >= 0 && lMode < kNumModes ? aModes[lMode] : TWeights{};
}

void CStateVarTV::SetGaindB(float fDB) { SetGain(GainFromDb(fDB)); }
// With silent input the low integrator settles at kBias, 1e-10. The threshold is twice that, so
// the bias alone doesn't count as signal.
bool CStateVarTV::GetSignal() const { return m_lUsed && std::abs(m_fBand) + std::abs(m_fLow) > 2e-10f; }

// One control block: damping, coefficient and weights of the signals, and by how much they move per sample
template <class V> struct CStateVarTV::TStep
{
    V m_vDamping, m_vCoeff, m_vHigh, m_vBand, m_vLow, m_vInput, m_vDirect, m_vLevelStep;
    V m_vDampingStep, m_vCoeffStep, m_vHighStep, m_vBandStep, m_vLowStep, m_vInputStep;
    V m_vRise; // the damping's step if it rises and all that is heard is multiplied by it, else 0

    // Factor of the integrators while the damping rises. Without it a resonance that is turned down would burst out
    // with all that it had stored.
    V Kept() const { return 1.0f - m_vRise / m_vDamping; }
    void Move()
    {
        // Must run before Kept is read. Kept is then the old damping divided by the new one: from
        // 0.10 to 0.11 it is 0.909, so damping times band stays the same. The level is missing
        // here because Update moves it.
        m_vDamping += m_vDampingStep;
        m_vCoeff += m_vCoeffStep;
        m_vHigh += m_vHighStep;
        m_vBand += m_vBandStep;
        m_vLow += m_vLowStep;
        m_vInput += m_vInputStep;
    }
};

// The updates are stable below sqrt(d^2 + 4) - d. Above a damping of 2, LimitOfWide keeps just below that.
template <class V> static V LimitOfWide(V vDamping) { return 1.98f * vDamping / (vDamping * vDamping + 1.0f); }
// Stays just below the bound up to a damping of 2: 1.207 against 1.236 at 1. At 3 it would allow
// 0.863 where the bound is 0.606, which is why LimitOfWide takes over above 2.
template <class V> static V NarrowLimit(V vDamping) { return 2.0f - vDamping + 0.207f * vDamping * vDamping; }
// Limits a coefficient on its way: between two stable settings there are some that are not stable
template <class V> static V StableCoefficient(V vCoeff, V vDamping)
{
    const V vLimit = vDamping > 2.0f ? LimitOfWide(vDamping) : NarrowLimit(vDamping);
    return vCoeff < vLimit ? vCoeff : vLimit;
}

float CStateVarTV::Coefficient(float fPosition, float fLimit) const
{
    float p = float(kTableSteps) * fPosition;
    // The comparison also turns NaN into 0, so the index stays inside the table.
    p = p > 0.0f ? std::min(p, float(kTableSteps)) : 0.0f;
    const long i = long(p);
    const float* pCoeff = m_pTable->m_aCoeff + i;
    return std::min(pCoeff[0] + (p - float(i)) * (pCoeff[1] - pCoeff[0]), fLimit);
}

float CStateVarTV::StartLevel(long lOffset) const
{
    // Later blocks go on from the level reached. The first one starts at its target, so that a new
    // voice doesn't fade in.
    if (!m_bFirst)
        return m_fCurrentLevel;
    return m_lMode == kParEQMod ? m_fGain * std::pow(10.0f, m_apMod[2][lOffset]) : m_fLevel + m_apMod[2][lOffset];
}

CStateVarTV::TStep<float> CStateVarTV::Prepare(long k, long lFrames, float fLevel, bool bFM)
{
    const float q = m_fDamping + m_apMod[1][k];
    float d;
    // Law 0 is a square: resonance 0 gives damping 1.4, 0.5 gives 1.0525 and 1 gives 0.01. With FM
    // or an unknown law it is a straight line, where 0.5 gives 0.705. Law 1 scales m_fDamping by
    // the modulation, and law 2 takes the sum as a Q, with damping 10 if that isn't positive.
    if (HasFixedDamping())
        d = m_fDamping;
    else if (bFM || m_lQMode < 0 || m_lQMode > 2)
        d = std::min(1.4f - 1.39f * q, 1.4f);
    else if (m_lQMode == 0)
        d = 1.4f - 1.39f * q * q;
    else if (m_lQMode == 1)
        d = std::min(m_fDamping * (1.0f - m_apMod[1][k]), 1.4f);
    else
        d = q > 0.0f ? 1.0f / q : 10.0f;
    // Some damping has to remain, or the resonance would ring for ever. Kept also divides by the
    // damping.
    d = std::max(d, 0.01f);

    const bool bLevelMod = m_apMod[2] != m_pNullBuf;
    const float fInvBlock = 1.0f / float(m_pProcData.m_lControlBlockSize);
    TStep<float> step = {};
    if (m_lMode == kParEQMod) {
        const float fGain = bLevelMod ? m_fGain * std::pow(10.0f, m_apMod[2][k]) : m_fGain;
        // A gain of -0.5 doubles the damping. The limit of -0.999 keeps the divisor above 0.
        if (fGain < 0.0f)
            d /= 1.0f + std::max(fGain, -0.999f); // cuts are wider
        // In this mode the level is the gain of the band signal, so the input needs a path that
        // the level doesn't touch.
        step.m_vDirect = 1.0f;
        step.m_vLevelStep = (fGain - fLevel) * fInvBlock;
    } else if (bLevelMod) {
        step.m_vLevelStep = (m_fLevel + m_apMod[2][k] - fLevel) * fInvBlock;
    }
    float fLimit = m_fMargin * (2.0f - d + m_fStability * d * d);
    if (d > 2.0f)
        fLimit = std::min(fLimit, LimitOfWide(d));
    if (bFM) // near Nyquist little is heard, but the jumping coefficient would make the integrators swing up
        fLimit = std::min(fLimit, m_fFMLimit);
    // With FM the coefficient is looked up for each sample, and m_vCoeff carries the upper limit
    // for these lookups instead.
    const float fCoeff = bFM ? std::max(fLimit, 0.0f) : std::max(Coefficient(m_fCutoff + m_apMod[0][k], fLimit), 0.0f);
    step.m_vCoeff = fCoeff;
    // A reached coefficient of 0 means that there is nothing to glide from, as after a block with
    // FM; the block then starts at its target. Otherwise the steps are spread over the true number
    // of frames, so the last sample arrives at the target.
    if (m_fReachedCoeff != 0.0f && !bFM) { // glides, so that sweeps have no steps
        const float fInvFrames = 1.0f / float(lFrames);
        step.m_vCoeffStep = (fCoeff - m_fReachedCoeff) * fInvFrames;
        step.m_vDampingStep = (d - m_fReachedDamping) * fInvFrames;
        step.m_vHighStep = m_Weights.m_fHighD * step.m_vDampingStep;
        step.m_vBandStep = m_Weights.m_fBandD * step.m_vDampingStep;
        step.m_vLowStep = m_Weights.m_fLowD * step.m_vDampingStep;
        // During a fade the old mixture is still heard, so that is what decides whether the
        // integrators may be scaled down.
        step.m_vRise =
            (m_lSwitching > 0 ? m_Heard : m_Weights).AreDamped() ? std::max(step.m_vDampingStep, 0.0f) : 0.0f;
        // The block begins where the last one ended. After the swap d is the old damping, for the
        // start weights below, and m_fReachedDamping is the new one.
        step.m_vCoeff = m_fReachedCoeff;
        std::swap(d, m_fReachedDamping);
    } else {
        m_fReachedDamping = d;
    }
    // 0 tells the next block without FM not to glide, since the coefficient has moved with each
    // sample.
    m_fReachedCoeff = bFM ? 0.0f : fCoeff;
    step.m_vDamping = d;
    step.m_vHigh = m_Weights.m_fHigh + m_Weights.m_fHighD * d;
    step.m_vBand = m_Weights.m_fBand + m_Weights.m_fBandD * d;
    step.m_vLow = m_Weights.m_fLow + m_Weights.m_fLowD * d;
    step.m_vInput = m_Weights.m_fInput;
    // Has to come last: it reads the damping and its step, and replaces the weights and weight
    // steps set above.
    if (m_lSwitching > 0)
        FadeWeights(step, lFrames);
    return step;
}

// Fades the weights from those of the old mode to the new ones, over some control blocks
void CStateVarTV::FadeWeights(TStep<float>& step, long lFrames)
{
    const TWeights from = m_Heard, to = m_Weights;
    // The share is of the way that is left, which makes a straight line over all blocks. With 240
    // samples to go and blocks of 64 it is 64 / 240, then 64 / 176. In the last block it is 1, so
    // the new weights are met exactly.
    const float fShare = std::min(float(lFrames) / float(m_lSwitching), 1.0f), fInvFrames = 1.0f / float(lFrames);
    const auto fade = [=](float fFrom, float fTo) { return fFrom + fShare * (fTo - fFrom); };
    m_Heard = { fade(from.m_fHigh, to.m_fHigh),   fade(from.m_fHighD, to.m_fHighD), fade(from.m_fBand, to.m_fBand),
                fade(from.m_fBandD, to.m_fBandD), fade(from.m_fLow, to.m_fLow),     fade(from.m_fLowD, to.m_fLowD),
                fade(from.m_fInput, to.m_fInput) };
    m_lSwitching = std::max(m_lSwitching - lFrames, 0L);
    const float fDamping = step.m_vDamping, fDampingTo = fDamping + float(lFrames) * step.m_vDampingStep;
    // At each end of the block the plain weight and the damped one are joined into one number,
    // using the damping at that end. The signal's weight then moves linearly between the two, even
    // if damping and mode change together.
    const auto aim = [=](float& fNow, float& fStep, float fFrom, float fFromD, float fTo, float fToD) {
        fNow = fFrom + fFromD * fDamping;
        fStep = (fTo + fToD * fDampingTo - fNow) * fInvFrames;
    };
    aim(step.m_vHigh, step.m_vHighStep, from.m_fHigh, from.m_fHighD, m_Heard.m_fHigh, m_Heard.m_fHighD);
    aim(step.m_vBand, step.m_vBandStep, from.m_fBand, from.m_fBandD, m_Heard.m_fBand, m_Heard.m_fBandD);
    aim(step.m_vLow, step.m_vLowStep, from.m_fLow, from.m_fLowD, m_Heard.m_fLow, m_Heard.m_fLowD);
    // The input has no damped weight, hence the zeros.
    aim(step.m_vInput, step.m_vInputStep, from.m_fInput, 0.0f, m_Heard.m_fInput, 0.0f);
}

// One sample: lIterations updates with the same input, the output from the last of them
template <class V, class TStepV>
static inline V Update(V vIn, V vCoeff, const TStepV& step, V& vBand, V& vLow, V& vLevel, long lIterations)
{
    const V x = vIn + kBias;
    V vHigh = x * 0.0f;
    // band += coeff * high, then low += coeff * band; written out, so that neither waits for the other
    const V vDamped = 1.0f - vCoeff * step.m_vDamping, vBandToLow = vCoeff * vDamped, vSquared = vCoeff * vCoeff;
    // From rest, with x = 1, coefficient 0.5 and damping 1, the first round gives high = 1, band =
    // 0.5 and low = 0.25. Both new values are computed from the old band, which is why it is
    // copied first.
    for (long n = 0; n < lIterations; ++n) {
        const V vRest = x - vLow, vOldBand = vBand;
        vHigh = vRest - step.m_vDamping * vOldBand;
        vBand = vCoeff * vRest + vDamped * vOldBand;
        vLow = vSquared * vRest + (vBandToLow * vOldBand + vLow);
    }
    // Moves once per sample, however many iterations there are.
    vLevel += step.m_vLevelStep;
    return step.m_vDirect * x +
           vLevel * (step.m_vHigh * vHigh + step.m_vBand * vBand + step.m_vLow * vLow + step.m_vInput * x);
}

void CStateVarTV::Keep(float fBand, float fLow, float fLevel)
{
    const bool bSound = std::isfinite(fBand + fLow); // NaN or infinity in the input doesn't stay
    m_fBand = bSound ? fBand : 0.0f;
    m_fLow = bSound ? fLow : 0.0f;
    m_fCurrentLevel = fLevel;
    // From now on StartLevel continues from the stored level, and a change of mode fades.
    m_bFirst = false;
}

void CStateVarTV::Process(long lStride, long lCount, ICGen** ppNodes)
{
    // Without nodes lCount is not a count but the position of this voice in the interleaved
    // buffers.
    if (!ppNodes) {
        ProcessNonOpt(lStride, lCount);
    } else if (lStride == 4 && lCount > 4) {
        // Node 4 leads the second four, which may have other buffers than the first. Each four is
        // therefore checked by its own leader, and just the number of iterations must agree across
        // both.
        auto& second = static_cast<CStateVarTV&>(*ppNodes[4]);
        if (kWideLanes && second.m_lIterations == m_lIterations && CanShareLanes(ppNodes, 4) &&
            second.CanShareLanes(ppNodes + 4, lCount - 4)) {
            ProcessLanes<TFloat8>(ppNodes, lCount);
        } else {
            // If eight lanes aren't possible, each four looks for its own best path.
            Process(4, 4, ppNodes);
            second.Process(4, lCount - 4, ppNodes + 4);
        }
    } else if (lStride == 4 && lCount > 1 && CanShareLanes(ppNodes, lCount)) {
        ProcessLanes<TFloat4>(ppNodes, lCount);
    } else {
        // This filter is node 0. Each of the others runs with its own position in the group as
        // offset.
        ProcessNonOpt(lStride, 0);
        for (long i = 1; i < lCount; ++i)
            static_cast<CStateVarTV*>(ppNodes[i])->ProcessNonOpt(lStride, i);
    }
}

// The factor that keeps the integrators' energy from growing when the coefficient changes. While the coefficient stays,
// so does band^2 + low^2 - coeff * band * low, apart from damping. A new coefficient gives the same integrators another
// energy, and one that moves with each sample would pump them up without end.
static float KeptSwing(float fBand, float fLow, float fFrom, float fTo)
{
    const float fCross = fBand * fLow, fSquares = fBand * fBand + fLow * fLow;
    // Energy grows only if this product is positive; otherwise, and with NaN, nothing is scaled.
    if (!((fFrom - fTo) * fCross > 0.0f))
        return 1.0f;
    // With band = low = 1 and a coefficient going from 1 to 0.5, the energy would rise from 1 to
    // 1.5, so the factor is sqrt(1 / 1.5) = 0.816. The divisor is positive, because the squares
    // are at least twice the size of the product and the coefficients are below 2.
    return std::sqrt(std::max(fSquares - fFrom * fCross, 0.0f) / (fSquares - fTo * fCross));
}

void CStateVarTV::ProcessNonOpt(long lStride, long lOffset)
{
    if (IsSilentOutput())
        return;
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    // Input and modulation may be ordinary mono buffers, read from their start without gaps. The
    // output is written with the stride of the group in either case.
    const long lInStride = m_bPlainInput ? 1 : lStride, lModStride = m_bPlainMod ? 1 : lStride;
    const long lModOffset = m_bPlainMod ? 0 : lOffset;
    const float* pIn = m_pInput + (m_bPlainInput ? 0 : lOffset);
    const float* pFM = m_apMod[3] + lModOffset;
    float* pOut = m_pOutput + lOffset;
    if (m_lMode == kThrough) {
        // When input and output are the same samples there is nothing to copy.
        if (pIn != pOut || lInStride != lStride)
            Vec::Copy(pIn, lInStride, pOut, lStride, (unsigned long)lFrames);
        return;
    }

    const bool bFM = HasFM();
    if (bFM && m_fReachedCoeff != 0.0f) // frequency modulation begins now
        m_fFMCoeff = m_fReachedCoeff;
    float fBand = m_fBand, fLow = m_fLow, fLevel = StartLevel(lModOffset);
    // Without level modulation Prepare gives no level step, so a new setting has to be taken over
    // here.
    if (m_apMod[2] == m_pNullBuf && m_lMode != kParEQMod)
        fLevel = m_fLevel;
    for (long lStart = 0, k = lModOffset; lStart < lFrames; lStart += lBlock, k += lModStride) {
        const long lEnd = std::min(lStart + lBlock, lFrames);
        // Read before Prepare, which counts m_lSwitching down to 0 in the last block of a fade.
        // That block still moves.
        const bool bFades = m_lSwitching > 0;
        TStep<float> step = Prepare(k, lEnd - lStart, fLevel, bFM);
        const bool bMoves = bFades || step.m_vCoeffStep != 0.0f || step.m_vDampingStep != 0.0f;
        if (bFM) {
            const float fPosition = m_fCutoff + m_apMod[0][k], fDepth = m_fFMAmount + m_apMod[4][k] * m_fFMModAmount;
            for (long i = lStart; i < lEnd; ++i) {
                // m_vCoeff is the limit here, not the coefficient.
                const float fCoeff = Coefficient(fPosition + pFM[i * lModStride] * fDepth, step.m_vCoeff);
                // The exchange hands over the coefficient of the previous sample and stores the
                // new one for the next. It works across blocks and calls, as m_fFMCoeff is a
                // member.
                const float fKept = KeptSwing(fBand, fLow, std::exchange(m_fFMCoeff, fCoeff), fCoeff);
                fBand *= fKept;
                fLow *= fKept;
                pOut[i * lStride] = Update(pIn[i * lInStride], fCoeff, step, fBand, fLow, fLevel, m_lIterations);
            }
        } else {
            // One of the two loops runs, as bMoves doesn't change within the block. Moving before
            // the update lets the last sample use the target values.
            for (long i = lStart; bMoves && i < lEnd; ++i) {
                step.Move();
                if (step.m_vRise > 0.0f) {
                    fBand *= step.Kept();
                    fLow *= step.Kept();
                }
                const float fCoeff = StableCoefficient(step.m_vCoeff, step.m_vDamping);
                pOut[i * lStride] = Update(pIn[i * lInStride], fCoeff, step, fBand, fLow, fLevel, m_lIterations);
            }
            // Prepare has already limited a coefficient that stays. A level that moves doesn't
            // need the other loop, since Update steps it.
            for (long i = lStart; !bMoves && i < lEnd; ++i)
                pOut[i * lStride] = Update(pIn[i * lInStride], step.m_vCoeff, step, fBand, fLow, fLevel, m_lIterations);
        }
    }
    Keep(fBand, fLow, fLevel);
}

// Whether the nodes use the same interleaved buffers, and none needs a path of its own
bool CStateVarTV::CanShareLanes(ICGen** ppNodes, long lCount) const
{
    for (long j = 0; j < lCount; ++j) {
        const CStateVarTV& node = j ? static_cast<CStateVarTV&>(*ppNodes[j]) : *this;
        // The lanes are read from neighbouring places of one buffer, so each node must use that
        // buffer and none may have a plain one. FM is left out because the lanes don't look up a
        // coefficient per sample.
        if (node.IsSilentOutput() || node.m_lMode == kThrough || node.HasFM() || node.m_lIterations != m_lIterations ||
            node.m_pInput != m_pInput || node.m_pOutput != m_pOutput || node.m_bPlainInput || node.m_bPlainMod)
            return false;
    }
    return true;
}

// The nodes of a group, one a lane; lanes without one repeat the first of their four
template <class V> struct CStateVarTV::TNodes
{
    static constexpr long kLanes = long(sizeof(V) / sizeof(float));

    TNodes(ICGen** ppNodes, long lCount)
    {
        // With six nodes lanes 6 and 7 repeat node 4, so each pointer is valid and each half keeps
        // to its own buffers. Results of repeated lanes are not stored.
        for (long j = 0; j < kLanes; ++j)
            m_ap[j] = static_cast<CStateVarTV*>(ppNodes[j < lCount ? j : j & ~3L]);
    }
    template <class F> V Get(F&& f) const
    {
        V v;
        for (long j = 0; j < kLanes; ++j)
            v[j] = f(*m_ap[j]);
        return v;
    }
    V Get(float CStateVarTV::*pValue) const
    {
        return Get([=](CStateVarTV const& node) { return node.*pValue; });
    }
    V Get(float TWeights::*pWeight) const
    {
        return Get([=](CStateVarTV const& node) { return node.m_Weights.*pWeight; });
    }
    // Whether all can be prepared at once: no level that moves, no other law for the resonance, no change of mode
    bool ArePlain() const
    {
        for (long j = 0; j < kLanes; ++j) {
            // Modulation is loaded through one pointer for each four lanes, so the nodes are
            // compared with the first of their four.
            CStateVarTV const &node = *m_ap[j], &first = *m_ap[j & ~3L];
            if (node.m_lQMode != 0 || node.HasFixedDamping() || node.m_lSwitching > 0 || node.m_lMode == kParEQMod ||
                node.m_apMod[0] != first.m_apMod[0] || node.m_apMod[1] != first.m_apMod[1] ||
                node.m_apMod[2] != m_pNullBuf)
                return false;
        }
        return true;
    }

    bool AreLowPasses() const // whether only the low signal is heard, with weight 1
    {
        return std::all_of(m_ap, m_ap + kLanes,
                           [](CStateVarTV const* p) { return p->m_lMode == kLowPass && p->m_Weights.m_fLow == 1.0f; });
    }

    CStateVarTV* m_ap[kLanes];
};

// Does the work of Prepare for all plain nodes at once
template <class V> class CStateVarTV::TPlainSteps
{
public:
    struct TMove // the way through one control block
    {
        V m_vCoeff, m_vDamping, m_vCoeffStep, m_vDampingStep;
        // One moving lane is enough, since all lanes go through the same loop.
        bool IsOne() const { return AnyLane((m_vCoeffStep != 0.0f) | (m_vDampingStep != 0.0f)); }
    };

    explicit TPlainSteps(TNodes<V> const& nodes)
        : m_pTable(nodes.m_ap[0]->m_pTable->m_aCoeff), m_vCutoff(nodes.Get(&CStateVarTV::m_fCutoff)),
          m_vQ(nodes.Get(&CStateVarTV::m_fDamping)), m_vMargin(nodes.Get(&CStateVarTV::m_fMargin)),
          m_vStability(nodes.Get(&CStateVarTV::m_fStability)), m_vCoeff(nodes.Get(&CStateVarTV::m_fReachedCoeff)),
          m_vDamping(nodes.Get(&CStateVarTV::m_fReachedDamping))
    {}
    // Advances the reached values, so it is called in order, once per block; blocks in which
    // nothing changes may be left out. The formulas must agree with law 0 of Prepare, or a voice
    // would sound different alone and in a group.
    TMove Next(V vCutoffMod, V vResonanceMod, long lFrames)
    {
        const V vZero = {}, vQ = m_vQ + vResonanceMod, vDamping = MaxLanes(1.4f - 1.39f * vQ * vQ, vZero + 0.01f);
        // Plain nodes have a damping of 1.4 at most, so LimitOfWide isn't needed.
        const V vLimit = m_vMargin * (2.0f - vDamping + m_vStability * vDamping * vDamping);
        const V vCoeff = MaxLanes(MinLanes(Coefficient(m_vCutoff + vCutoffMod), vLimit), vZero);
        // As in Prepare, a lane with a reached coefficient of 0 starts at its target and gets
        // steps of 0.
        const auto bGlides = m_vCoeff != 0.0f;
        const float fInvFrames = 1.0f / float(lFrames);
        const V vFromCoeff = bGlides ? m_vCoeff : vCoeff, vFromDamping = bGlides ? m_vDamping : vDamping;
        m_vCoeff = vCoeff;
        m_vDamping = vDamping;
        return { vFromCoeff, vFromDamping, (vCoeff - vFromCoeff) * fInvFrames, (vDamping - vFromDamping) * fInvFrames };
    }
    void Keep(TNodes<V> const& nodes, long lCount) const
    {
        // Hands the reached values back to the nodes, so that a voice can go on in another group
        // or alone. Lanes that repeat a node are left out.
        for (long j = 0; j < lCount; ++j) {
            nodes.m_ap[j]->m_fReachedCoeff = m_vCoeff[j];
            nodes.m_ap[j]->m_fReachedDamping = m_vDamping[j];
        }
    }

private:
    V Coefficient(V vPosition) const
    {
        const V p = ClampLanes(float(kTableSteps) * vPosition, 0.0f, float(kTableSteps));
        V vFrom, vTo, vWhole;
        for (long j = 0; j < TNodes<V>::kLanes; ++j) {
            const int32_t i = int32_t(p[j]);
            vWhole[j] = float(i);
            vFrom[j] = m_pTable[i];
            // Exists even at the top position, thanks to the extra entry that TableFor adds.
            vTo[j] = m_pTable[i + 1];
        }
        return vFrom + (p - vWhole) * (vTo - vFrom);
    }

    float const* m_pTable;
    const V m_vCutoff, m_vQ, m_vMargin, m_vStability;
    V m_vCoeff, m_vDamping; // reached
};

// The weights of plain nodes
template <class V> struct CStateVarTV::TLaneWeights
{
    explicit TLaneWeights(TNodes<V> const& nodes)
        : m_vHigh(nodes.Get(&TWeights::m_fHigh)), m_vHighD(nodes.Get(&TWeights::m_fHighD)),
          m_vBand(nodes.Get(&TWeights::m_fBand)), m_vBandD(nodes.Get(&TWeights::m_fBandD)),
          m_vLow(nodes.Get(&TWeights::m_fLow)), m_vLowD(nodes.Get(&TWeights::m_fLowD)),
          m_vInput(nodes.Get(&TWeights::m_fInput)),
          m_vDamped(nodes.Get([](CStateVarTV const& node) { return node.m_Weights.AreDamped() ? 1.0f : 0.0f; }))
    {}
    // Direct signal, level step and input step are not set here: the caller passes a step that is
    // all zeros, which is right for plain nodes.
    void Begin(TStep<V>& step, typename TPlainSteps<V>::TMove const& move) const
    {
        step.m_vCoeff = move.m_vCoeff;
        step.m_vDamping = move.m_vDamping;
        step.m_vCoeffStep = move.m_vCoeffStep;
        step.m_vDampingStep = move.m_vDampingStep;
        step.m_vHigh = m_vHigh + m_vHighD * move.m_vDamping;
        step.m_vBand = m_vBand + m_vBandD * move.m_vDamping;
        step.m_vLow = m_vLow + m_vLowD * move.m_vDamping;
        step.m_vInput = m_vInput;
        step.m_vHighStep = m_vHighD * move.m_vDampingStep;
        step.m_vBandStep = m_vBandD * move.m_vDampingStep;
        step.m_vLowStep = m_vLowD * move.m_vDampingStep;
        // The factor of 1 or 0 allows a rise only in lanes where all that is heard is multiplied
        // by the damping.
        step.m_vRise = m_vDamped * MaxLanes(move.m_vDampingStep, V{});
    }

    V m_vHigh, m_vHighD, m_vBand, m_vBandD, m_vLow, m_vLowD, m_vInput, m_vDamped;
};

template <class V> void CStateVarTV::ProcessLanes(ICGen** ppNodes, long lCount)
{
    const TNodes<V> nodes(ppNodes, lCount);
    constexpr long kLanes = TNodes<V>::kLanes;
    CStateVarTV const& first = *nodes.m_ap[0];
    const long lFrames = first.m_pProcData.m_lFrames, lBlock = first.m_pProcData.m_lControlBlockSize,
               lIterations = first.m_lIterations;
    TGroupBuffers<const float, V> input, cutoff, resonance;
    TGroupBuffers<float, V> output;
    // One buffer of each kind serves four lanes: a single round for four voices, two for eight.
    for (long g = 0; 4 * g < kLanes; ++g) {
        CStateVarTV const& node = *nodes.m_ap[4 * g];
        input.m_ap[g] = node.m_pInput;
        output.m_ap[g] = node.m_pOutput;
        cutoff.m_ap[g] = node.m_apMod[0];
        resonance.m_ap[g] = node.m_apMod[1];
    }
    V vBand = nodes.Get(&CStateVarTV::m_fBand), vLow = nodes.Get(&CStateVarTV::m_fLow), vLevel = {};
    decltype(vBand < vLow) used = {};
    for (long j = 0; j < lCount; ++j) {
        CStateVarTV const& node = *nodes.m_ap[j];
        // The same choice as in ProcessNonOpt. Positions in a buffer count within a four, hence j
        // & 3.
        vLevel[j] = node.m_apMod[2] == m_pNullBuf && node.m_lMode != kParEQMod ? node.m_fLevel : node.StartLevel(j & 3);
        // -1 has all bits set, which a vector selection takes as true. Lanes beyond lCount stay 0.
        used[j] = -1;
    }
    const bool bAll = lCount == kLanes, bPlain = nodes.ArePlain();
    TPlainSteps<V> plain(nodes);
    if (bPlain && lIterations == 1 && nodes.AreLowPasses()) { // the usual case
        // moves is a type, so each call gets a loop of its own without a test per sample. The
        // integrators are not scaled as with Kept, because the low-pass isn't heard through the
        // damping.
        const auto run = [&](auto moves, long lFrom, long lTo, typename TPlainSteps<V>::TMove move) {
            V vB = vBand, vL = vLow;
            for (long i = 4 * lFrom; i < 4 * lTo; i += 4) {
                V c = move.m_vCoeff;
                if constexpr (moves) {
                    move.m_vCoeff += move.m_vCoeffStep;
                    move.m_vDamping += move.m_vDampingStep;
                    c = MinLanes(move.m_vCoeff, NarrowLimit(move.m_vDamping));
                }
                const V vDamped = 1.0f - c * move.m_vDamping, vRest = input.Load(i) + kBias - vL;
                // The low signal comes first since it needs the old band. This is one round of
                // Update without the high signal, which nothing here uses.
                vL = c * c * vRest + (c * vDamped * vB + vL);
                vB = c * vRest + vDamped * vB;
                const V vOut = vLevel * vL;
                // With lanes to spare the old output is written back to them, as those places may
                // belong to someone else.
                output.Store(i, bAll ? vOut : V(used ? vOut : output.Load(i)));
            }
            vBand = vB;
            vLow = vL;
        };
        for (long lStart = 0, lEnd, k = 0; lStart < lFrames; lStart = lEnd, k += 4) {
            lEnd = std::min(lStart + lBlock, lFrames);
            const auto move = plain.Next(cutoff.Load(k), resonance.Load(k), lEnd - lStart);
            if (move.IsOne()) {
                run(std::true_type{}, lStart, lEnd, move);
                continue;
            }
            // Joins the following blocks as long as their modulation is the same: four blocks of
            // 64 with steady modulation become one run of 256. lEnd is tested first, so no
            // modulation beyond the last block is read.
            for (; lEnd < lFrames &&
                   !AnyLane((cutoff.Load(k + 4) != cutoff.Load(k)) | (resonance.Load(k + 4) != resonance.Load(k)));
                 k += 4)
                lEnd = std::min(lEnd + lBlock, lFrames);
            run(std::false_type{}, lStart, lEnd, move);
        }
        plain.Keep(nodes, lCount);
        for (long j = 0; j < lCount; ++j)
            nodes.m_ap[j]->Keep(vBand[j], vLow[j], vLevel[j]);
        return;
    }
    const TLaneWeights<V> weights(nodes);
    for (long lStart = 0, k = 0; lStart < lFrames; lStart += lBlock, k += 4) {
        const long lEnd = std::min(lStart + lBlock, lFrames);
        TStep<V> step = {};
        bool bMoves = false;
        if (bPlain) {
            const auto move = plain.Next(cutoff.Load(k), resonance.Load(k), lEnd - lStart);
            weights.Begin(step, move);
            bMoves = move.IsOne();
        }
        // Other nodes are prepared one by one and sorted into lanes. Lanes beyond lCount keep
        // zeros; whatever they compute is dropped when storing.
        for (long j = 0; j < lCount && !bPlain; ++j) {
            // Asked before Prepare, which may end the fade in this very block.
            bMoves |= nodes.m_ap[j]->m_lSwitching > 0;
            // FM is false, since CanShareLanes turns such nodes away.
            const TStep<float> lane = nodes.m_ap[j]->Prepare(k + (j & 3), lEnd - lStart, vLevel[j], false);
            bMoves |= lane.m_vCoeffStep != 0.0f || lane.m_vDampingStep != 0.0f;
            step.m_vDamping[j] = lane.m_vDamping;
            step.m_vCoeff[j] = lane.m_vCoeff;
            step.m_vHigh[j] = lane.m_vHigh;
            step.m_vBand[j] = lane.m_vBand;
            step.m_vLow[j] = lane.m_vLow;
            step.m_vInput[j] = lane.m_vInput;
            step.m_vDirect[j] = lane.m_vDirect;
            step.m_vLevelStep[j] = lane.m_vLevelStep;
            step.m_vDampingStep[j] = lane.m_vDampingStep;
            step.m_vCoeffStep[j] = lane.m_vCoeffStep;
            step.m_vHighStep[j] = lane.m_vHighStep;
            step.m_vBandStep[j] = lane.m_vBandStep;
            step.m_vLowStep[j] = lane.m_vLowStep;
            step.m_vInputStep[j] = lane.m_vInputStep;
            step.m_vRise[j] = lane.m_vRise;
        }
        const auto run = [&](auto moves, auto narrow) {
            TStep<V> now = step; // in registers
            V vB = vBand, vL = vLow, vG = vLevel;
            // Saves the division in Kept for blocks where no damping rises.
            const bool bRises = moves && AnyLane(step.m_vRise != 0.0f);
            for (long i = 4 * lStart; i < 4 * lEnd; i += 4) {
                V vCoeff = now.m_vCoeff;
                if constexpr (moves) {
                    now.Move();
                    if (bRises) {
                        vB *= now.Kept();
                        vL *= now.Kept();
                    }
                    vCoeff = narrow ? MinLanes(now.m_vCoeff, NarrowLimit(now.m_vDamping))
                                    : StableCoefficient(now.m_vCoeff, now.m_vDamping);
                }
                const V vOut = Update(input.Load(i), vCoeff, now, vB, vL, vG, lIterations);
                output.Store(i, bAll ? vOut : V(used ? vOut : output.Load(i)));
            }
            vBand = vB;
            vLow = vL;
            vLevel = vG;
        };
        // Level steps alone don't count as movement, because Update applies them in either loop.
        if (!bMoves)
            run(std::false_type{}, std::false_type{});
        else if (bPlain) // the damping of plain nodes stays below 2
            run(std::true_type{}, std::true_type{});
        else
            run(std::true_type{}, std::false_type{});
    }
    // For the other nodes Prepare has already stored what was reached, and the values in plain
    // were never advanced.
    if (bPlain)
        plain.Keep(nodes, lCount);
    for (long j = 0; j < lCount; ++j)
        nodes.m_ap[j]->Keep(vBand[j], vLow[j], vLevel[j]);
}

// Weight of a one-pole smoother that covers about 63 % of the way in fSeconds. 10 ms at 48 kHz are
// 480 samples, which gives about 0.0021.
float SV1stOrderCoeff(float fSeconds, float fFs) { return 1.0f - std::exp(-1.0f / (fSeconds * fFs)); }
}
