#include "dsp/strings/FDString.h"
#include "dsp/FastMath.h"
#include "platform/Lanes.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <tuple>
#include <utility>

inline namespace vxdsp {

static constexpr float kDefaultKeys[] = { 20.0f, 60.0f, 100.0f };
static constexpr float kStill = 1e-7f;         // most by which an element at rest moves in a frame
static constexpr float kEndTime = 0.005f;      // seconds: time constant of the left end's way back
static constexpr float kWide = 10.0f;          // a string that is fed and has no losses is turned down beyond this
static constexpr float kSlowest = 1e-5f;       // cycles per frame: a string without any pull would drift away
static constexpr float kMaxRelTension = 0.95f; // above 1 nothing is stable
static float Fourth(float f) { return f * f * f * f; }

// ---- Values by key

CFDString::TKeyValue::TKeyValue(float const* pKeys, long lKeys)
    : m_Octaves(pKeys ? pKeys : kDefaultKeys, pKeys ? lKeys : long(std::size(kDefaultKeys)))
{
    for (long i = 0; i < m_Octaves.GetNumPoints(); ++i)
        m_Octaves.SetValue(i, 0.0f);
    m_Octaves.SetKeepSlope(true, -20.0f, 10.0f);
}

void CFDString::TKeyValue::SetPoint(long lPoint, float fScale)
{
    m_Octaves.SetValue(lPoint, FastLog2(std::max(fScale, 1e-6f)));
}

void CFDString::SetValue(TKeyValue& value, float f)
{
    value.m_fSet = f;
    if (m_bActive)
        value.Update(m_fKey);
}

void CFDString::SetPoint(TKeyValue& value, long lPoint, float fScale)
{
    value.SetPoint(lPoint, fScale);
    if (m_bActive)
        value.Update(m_fKey);
}

void CFDString::SetStopScale(TKeyValue& value, float fScale)
{
    value.m_fStopScale = fScale;
    if (m_bActive && !m_bHeld) {
        value.Update(m_fKey);
        value.m_fNow *= fScale;
    }
}

// ---- Set-up

CFDString::CFDString(CProcData& procData, float const* pKeys, long lKeys, long lMaxElements)
    : COscillator(procData), m_lMaxElements(std::max(lMaxElements, 5L)), m_Elements(pKeys, lKeys),
      m_Stiffness(pKeys, lKeys), m_InnerLoss(pKeys, lKeys), m_MediaLoss(pKeys, lKeys), m_TensionMod(pKeys, lKeys),
      m_lSetElements(m_lMaxElements - 4), m_lElementLimit(m_lMaxElements - 4), m_vEase(size_t(m_lMaxElements)),
      m_fRate(44100.0f * procData.m_fInvFs), m_fEndReturn(std::exp(-procData.m_fInvFs / kEndTime)),
      m_vLow(size_t(m_lMaxElements + 4)), m_vHigh(size_t(m_lMaxElements + 4))
{
    for (auto& state : m_aStates)
        state.Allocate(size_t(m_lMaxElements + 4));
    m_pNow = m_aStates[0].data();
    m_pBefore = m_aStates[1].data();
    m_pNext = m_aStates[2].data();
    std::fill(std::begin(m_apMod), std::end(m_apMod), m_pNullBuf);
    std::fill(m_vEase.begin(), m_vEase.end(), 1.0f);
    SetBase(1.0f);
}

void CFDString::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && lIndex < kMaxPickups)
        m_apOutputs[lIndex] = pBuffer;
}

void CFDString::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        COscillator::SetModulation(0, pBuffer);
    else if (lIndex > 0 && lIndex <= long(std::size(m_apMod)))
        m_apMod[lIndex - 1] = In(pBuffer);
}

void CFDString::SetPickups(long lCount, CFDPickup** ppPickups)
{
    m_lPickups = std::clamp(lCount, 0L, kMaxPickups);
    std::copy_n(ppPickups, m_lPickups, m_apPickups);
}

void CFDString::SetExciters(long lCount, CFDExcite** ppExciters)
{
    m_lExciters = std::clamp(lCount, 0L, kMaxExciters);
    std::copy_n(ppExciters, m_lExciters, m_apExciters);
}

void CFDString::SetNumElementsKeyScaleLimit(long lLimit)
{
    m_lElementLimit = lLimit > 0 ? std::min(lLimit, m_lMaxElements - 4) : m_lMaxElements - 4;
}

// ---- Notes

void CFDString::Reset()
{
    for (auto& state : m_aStates)
        state.Clear();
    m_fLowPull = m_fHighPull = 0.0f;
    m_bEmptyGraph = true;
    m_bActive = false;
}

void CFDString::Start()
{
    m_aKnown[0] = -1.0f;
    m_lQuiet = 0;
    m_bActive = m_bHeld = true;
}

void CFDString::Stop()
{
    if (!std::exchange(m_bHeld, false))
        return;
    m_InnerLoss.m_fNow *= m_InnerLoss.m_fStopScale;
    m_MediaLoss.m_fNow *= m_MediaLoss.m_fStopScale;
}

bool CFDString::GetSignal()
{
    m_bActive = m_bActive && m_lQuiet < long(m_pProcData.m_fFs);
    return m_bActive;
}

long CFDString::SetStart(float, float fKey, float fRetriggerScale, float fStiffnessOffset)
{
    m_fKey = fKey;
    m_Stiffness.m_fOffset = fStiffnessOffset;
    for (TKeyValue* p : { &m_Stiffness, &m_InnerLoss, &m_MediaLoss, &m_TensionMod })
        p->Update(fKey);
    LayOut(fKey);

    for (auto& state : m_aStates) {
        if (fRetriggerScale != 1.0f)
            for (long i = 0; i < m_lElements + 2; ++i)
                state[i] *= fRetriggerScale;
        std::fill(state.begin() + m_lElements + 2, state.end(), 0.0f); // left over from a longer string
    }
    return m_lElements;
}

// Takes as many elements as asked for, unless the highest partial would come too close to Nyquist
void CFDString::LayOut(float fKey)
{
    const float fElements = std::min(m_Elements.Factor(fKey) * float(m_lSetElements), float(m_lElementLimit));
    const long n = LongestStable(fElements, 100.0f * Fourth(m_Stiffness.m_fNow), GetFrequency(fKey));
    SetElements(n, float(n + 1));
}

// Half the smallest eigenvalue of the second difference
static float Lowest(long lElements)
{
    const double d = std::sin(M_PI_2 / double(lElements + 1));
    return float(2.0 * d * d);
}

long CFDString::LongestStable(float fElements, float fStiffness, float fFrequency) const
{
    const float fFs = m_pProcData.m_fFs;
    const double dSine = std::sin(M_PI * double(fFrequency) / double(fFs));
    const float fBend = float(2.0 * dSine * dSine), fTop = 1.0f - std::cos(float(M_PI) * m_fMaxRelFreq);
    const auto fits = [=](long n) {
        const float f = Lowest(n), fTension = fBend / (f + fStiffness * 2.0f * f * f);
        return fStiffness <= (fTop / fTension - 2.0f) * 0.125f;
    };
    long n = std::max(long(std::min(fElements, 0.5f * fFs * m_fMaxRelFreq / std::max(fFrequency, 1.0f))), 1L);
    if (n > 1 && !fits(n)) { // searches the longest that does
        long lTooLong = n;
        for (n = 1; lTooLong - n > 1;)
            (fits((n + lTooLong) / 2) ? n : lTooLong) = (n + lTooLong) / 2;
    }
    return n;
}

void CFDString::SetElements(long lElements, float fLossLength)
{
    m_lElements = lElements;
    m_fLossLength = fLossLength;
    const double dSin = std::sin(double(lElements) * M_PI_2 / double(lElements + 1));
    m_fLowest = Lowest(lElements);
    m_fLowest2 = 2.0f * m_fLowest * m_fLowest;
    m_fHighest = float(2.0 * dSin * dSin);
    m_fHighest2 = 2.0f * m_fHighest * m_fHighest;
}

void CFDString::KeepShape(long lElementsBefore)
{
    const long lFrom = lElementsBefore + 1, lTo = m_lElements + 1;
    const float fStep = float(lFrom) / float(lTo), fReach = std::max(fStep, 1.0f);
    for (float** ppState : { &m_pNow, &m_pBefore }) {
        float const* const p = *ppState + 1;
        const auto at = [=](long i) { return i < 0 ? -p[-i] : i > lFrom ? -p[2 * lFrom - i] : p[i]; };
        std::fill_n(m_pNext, m_lMaxElements + 4, 0.0f);
        m_pNext[1] = p[0];
        for (long i = 1; i < lTo; ++i) { // the mean of its neighbourhood, so that nothing aliases
            const float fPlace = float(i) * fStep;
            float fSum = 0.0f, fWeights = 0.0f;
            for (long k = long(std::ceil(fPlace - fReach)); float(k) < fPlace + fReach; ++k) {
                const float fWeight = 1.0f - std::abs(fPlace - float(k)) / fReach;
                fSum += fWeight * at(std::clamp(k, -lFrom, 2 * lFrom));
                fWeights += fWeight;
            }
            m_pNext[1 + i] = fSum / fWeights;
        }
        std::swap(*ppState, m_pNext);
    }
    const float fFiner = fStep * fStep;
    m_fTensionBefore /= fFiner; // the same pull between other elements
    m_fBendingBefore /= fFiner * fFiner;
    m_aKnown[0] = -1.0f;
}

// A note may glide far above the pitch for which its elements were chosen. With so many elements the string couldn't
// follow.
void CFDString::MakeRoomFor(float fFrequency, float fStiffness)
{
    const long lBefore = m_lElements;
    const float fSine = std::sin(float(M_PI) * fFrequency);
    if (lBefore == 1 || 2.0f * fSine * fSine <= kMaxRelTension * m_fLowest)
        return;
    const long n = LongestStable(float(lBefore - 1), 100.0f * Fourth(fStiffness), fFrequency * m_pProcData.m_fFs);
    SetElements(n, m_fLossLength * float(n + 1) / float(lBefore + 1));
    KeepShape(lBefore);
    for (long i = 0; i < m_lExciters; ++i)
        m_apExciters[i]->KeepPlace(n);
    for (long i = 0; i < m_lPickups; ++i)
        m_apPickups[i]->KeepPlace(n);
}

// ---- How it moves

// Chooses the coefficients so that the lowest partial has the frequency fFrequency, in cycles per frame. For a partial
// with the eigenvalue e of the second difference,
//     next = (2 - media - (tension + inner) e - bending e^2) now - (1 - media - inner e) before
void CFDString::CalculateCoefficients(float fFrequency, float fStiffness, float fInnerLoss, float fMediaLoss)
{
    const double dSine = std::sin(M_PI * double(fFrequency));
    const float fBend = float(2.0 * dSine * dSine);
    m_fMedia = Fourth(fMediaLoss) * 0.01f * m_fRate;
    float fInner = Fourth(fInnerLoss) * fFrequency * 0.005f * m_fLossLength * m_fLossLength;

    const float fLeft = std::max(1.0f - fInner * m_fHighest - m_fMedia, 0.0f), fRoom = fLeft + std::sqrt(fLeft);
    const float fTensionRoom = fRoom * m_fLowest - m_fHighest * fBend;
    const float fStiffRoom = m_fHighest2 * fBend - fRoom * m_fLowest2;
    float fStiff = fTensionRoom < 0.0f ? 0.0f : 100.0f * Fourth(fStiffness);
    if (fStiffRoom > 0.0f)
        fStiff = std::min(fStiff, 0.95f * std::max(fTensionRoom, 0.0f) / fStiffRoom);
    m_fTension = std::min(fBend / (m_fLowest + fStiff * m_fLowest2), kMaxRelTension);
    m_fBending = fStiff * m_fTension;

    // As much loss as lets the highest partial still swing
    const float fPull = 2.0f * (m_fTension * m_fHighest + m_fBending * m_fHighest2);
    const float fLeast = std::max(std::sqrt(fPull) - 1.0f, 0.1f);
    m_fInner = std::clamp(fInner, 0.0f, std::max((1.0f - m_fMedia - fLeast * fLeast) / (2.0f * m_fHighest), 0.0f));
    const float fKept = 1.0f + std::sqrt(std::max(1.0f - m_fMedia - 2.0f * m_fInner * m_fHighest, 0.0f));
    m_fMaxTension = (fKept * fKept - 2.0f * m_fBending * m_fHighest2) / (2.0f * m_fHighest);
}

// How strongly an element of the lowest and of the highest partial is pulled back
std::pair<float, float> CFDString::PullOf(float fTension) const
{
    return { fTension * m_fLowest + m_fBending * m_fLowest2, fTension * m_fHighest + m_fBending * m_fHighest2 };
}

// At another pitch the string swings as far as before, only faster or slower. Left alone it would swing further with
// each change to a lower one, without end. A new note on a string that still rings is such a change, too.
void CFDString::KeepWidth(float fTension)
{
    const auto [fLow, fHigh] = PullOf(fTension);
    const float fChange = std::min(fLow / m_fLowPull, fHigh / m_fHighPull);
    if (m_fLowPull > 0.0f && fChange != 1.0f) {
        // The highest partials gain less speed on their way up: near Nyquist there is no more to gain
        const float fSpeed = std::sqrt(fChange), fTop = (2.0f - fHigh) / (2.0f - m_fHighPull);
        const float fSoften = 0.5f * std::max(1.0f - std::sqrt(std::max(fTop, 0.0f)), 0.0f) / m_fHighest;
        MirrorEnds();
        float const* __restrict const p = m_pNow;
        float* __restrict const pBefore = m_pBefore;
        float* __restrict const pSpeed = m_pNext; // at this moment, not half a frame ago
        for (long i = 2; i < m_lElements + 2; ++i) {
            const float fCurve = p[i - 1] + p[i + 1] - 2.0f * p[i];
            const float fBend = p[i - 2] + p[i + 2] - 2.0f * p[i] - 4.0f * fCurve;
            const float fPull = fTension * fCurve - m_fBending * fBend;
            pSpeed[i] = p[i] - pBefore[i] + 0.5f * (m_fTensionBefore * fCurve - m_fBendingBefore * fBend);
            pBefore[i] = p[i] + 0.5f * fPull;
        }
        pSpeed[1] = pSpeed[m_lElements + 2] = 0.0f;
        for (long i = 2; i < m_lElements + 2; ++i)
            pBefore[i] -= fSpeed * (pSpeed[i] + fSoften * (pSpeed[i - 1] + pSpeed[i + 1] - 2.0f * pSpeed[i]));
    }
}

namespace {
// Sums of the products of two states' differences between neighbouring elements, ends included: m_fBefore of now and
// before, m_fNext of now and next. m_fByPull: what a tension of 1 adds to m_fNext.
struct TStretch
{
    float m_fBefore, m_fNext, m_fByPull;
};
} // namespace
static TStretch Measure(float const* pNow, float const* pBefore, float const* pNext, float const* pEase, long lElements)
{
    const auto curve = [=](long i) { return pNow[i - 1] + pNow[i + 1] - 2.0f * pNow[i]; };
    TFloat8 vBefore = {}, vNext = {}, vByPull = {};
    long i = 2;
    for (; i + 8 <= lElements + 2; i += 8) {
        const TFloat8 v = 2.0f * Load8(pNow + i) - Load8(pNow + i - 1) - Load8(pNow + i + 1);
        vBefore += v * Load8(pBefore + i);
        vNext += v * Load8(pNext + i);
        vByPull -= v * v * Load8(pEase + i - 2);
    }
    const auto sum = [](TFloat8 v) { return Vec::SumOf<float>(8, [=](size_t k) { return v[k]; }); };
    const float fEnd = pNow[1] - pNow[2];
    TStretch s = { sum(vBefore) + fEnd * pBefore[1], sum(vNext) + fEnd * pNext[1], sum(vByPull) };
    for (; i < lElements + 2; ++i) {
        s.m_fBefore -= curve(i) * pBefore[i];
        s.m_fNext -= curve(i) * pNext[i];
        s.m_fByPull -= curve(i) * curve(i) * pEase[i - 2];
    }
    return s;
}

static void Pull(float const* __restrict pNow, float const* __restrict pEase, float* __restrict pNext, long lElements,
                 float fTension)
{
    for (long i = 2; i < lElements + 2; ++i)
        pNext[i] += fTension * pEase[i - 2] * (pNow[i - 1] + pNow[i + 1] - 2.0f * pNow[i]);
}

// A string that swings far is longer, and so tighter: by the sum of its elements' squared differences. Softly limited
// to what is stable.
float CFDString::ModulatedTension() const
{
    const float fRoom = m_fMaxTension - m_fTension;
    if (!(m_fTensionMod > 0.0f && fRoom > 0.0f))
        return m_fTension;
    const float f = m_fTension * m_fTensionMod / float(m_lElements + 1) *
                    Measure(m_pNow, m_pNow, m_pNow, m_vEase.data(), m_lElements).m_fNext;
    return m_fTension + f / std::sqrt(1.0f + f * f / (fRoom * fRoom));
}

// The added tension is the mean over this step's way. Taken from one end of it, it would give the string a little more
// than it took, and a long note would grow. bAgain: after others have moved the string.
void CFDString::Tighten(bool bAgain)
{
    const float fRoom = m_fMaxTension - m_fTension, fPull = m_fTension * m_fTensionMod / float(m_lElements + 1);
    if (!(fPull > 0.0f && fRoom > 0.0f))
        return;
    const TStretch s = Measure(m_pNow, m_pBefore, m_pNext, m_vEase.data(), m_lElements);
    const float fFree = s.m_fNext - (bAgain ? m_fAdded * s.m_fByPull : 0.0f), fSteep = fPull * fPull / (fRoom * fRoom);
    const float fSoftBefore = std::sqrt(1.0f + fSteep * s.m_fBefore * s.m_fBefore);
    float fSoft = fSoftBefore, fTension = 0.0f;
    for (int i = 0; i < 2; ++i) { // the stretch after this step depends on the tension in it
        const float fMean = fPull / (fSoft + fSoftBefore);
        const float fAfter = (fFree + s.m_fByPull * fMean * s.m_fBefore) / (1.0f - s.m_fByPull * fMean);
        fTension = fMean * (s.m_fBefore + fAfter);
        fSoft = std::sqrt(1.0f + fSteep * fAfter * fAfter);
    }
    Pull(m_pNow, m_vEase.data(), m_pNext, m_lElements, fTension - (bAgain ? m_fAdded : 0.0f));
    m_fAdded = fTension;
}

static void Move(float const* __restrict pNow, float const* __restrict pBefore, float* __restrict pNext, long lElements,
                 float fTension, float fBending, float fInner, float fMedia)
{
    const float fSpeed = 1.0f - fMedia, fPull = fTension + fInner;
    for (long i = 2; i < lElements + 2; ++i) {
        const float fCurve = pNow[i - 1] + pNow[i + 1] - 2.0f * pNow[i];
        const float fCurveBefore = pBefore[i - 1] + pBefore[i + 1] - 2.0f * pBefore[i];
        const float fBend = pNow[i - 2] + pNow[i + 2] - 2.0f * pNow[i] - 4.0f * fCurve;
        pNext[i] =
            pNow[i] + (fSpeed * (pNow[i] - pBefore[i]) + fPull * fCurve - fInner * fCurveBefore - fBending * fBend);
    }
}

void CFDString::MirrorEnds()
{
    const long n = m_lElements;
    m_pNow[0] = -m_pNow[2];
    m_pNow[n + 3] = -m_pNow[n + 1];
    m_pNow[n + 2] = m_pBefore[n + 2] = 0.0f;
}

void CFDString::Step()
{
    const long n = m_lElements;
    MirrorEnds();
    Move(m_pNow, m_pBefore, m_pNext, n, m_fTension, m_fBending, m_fInner, m_fMedia);
    // The left end stays where it was driven to, and goes back when nobody holds it
    m_pNext[1] = m_bEndDriven ? m_pNow[1] : std::abs(m_pNow[1]) < 1e-9f ? 0.0f : m_pNow[1] * m_fEndReturn;
    m_pNext[n + 2] = 0.0f;
    for (long i = 0; i < m_lExciters && m_bLoaded; ++i)
        if (m_apExciters[i]->WeighsDown())
            m_apExciters[i]->Interact(m_pNow + 2, m_pBefore + 2, m_pNext + 2, m_vEase.data());
    Tighten(false);
}

// Finds the exciters that touch the string in this control block, and the masses that lie on it
void CFDString::TakeStock()
{
    if (m_bLoaded)
        std::fill(m_vEase.begin(), m_vEase.end(), 1.0f);
    m_bLoaded = m_bEndDriven = false;
    m_lActing = m_lYielding = 0;
    for (long i = 0; i < m_lExciters; ++i) {
        CFDExcite* const p = m_apExciters[i];
        if (p->WeighsDown()) {
            p->LoadOnto(m_vEase.data());
            m_bLoaded = true;
        } else if (p->Acts()) {
            m_apActing[m_lActing++] = p;
            m_lYielding += p->Yields();
            m_bEndDriven = m_bEndDriven || p->DrivesEnd();
        }
    }
}

// If several exciters touch the string at once, each has to know how far the others let it go. An exciter that doesn't
// know gives the string more than it takes.
void CFDString::Settle()
{
    bool bMore = std::any_of(m_apActing, m_apActing + m_lActing, [](CFDExcite const* p) { return p->Gives(); });
    for (int iRound = 0; iRound < 4 && bMore; ++iRound) {
        bMore = false;
        Tighten(true);
        for (long i = 0; i < m_lActing; ++i)
            if (m_apActing[i]->Yields())
                bMore = m_apActing[i]->Touch(m_pBefore + 2, m_pNext + 2, m_vEase.data()) || bMore;
    }
}

bool CFDString::IsMoving() const
{
    for (long i = 2; i < m_lElements + 2; ++i)
        if (!(std::abs(m_pNow[i] - m_pBefore[i]) <= kStill))
            return true;
    return false;
}

void CFDString::Process()
{
    if (!m_lUsed)
        return;
    if (m_bAnimation)
        UpdateGraph();
    if (std::find(m_apOutputs, m_apOutputs + m_lPickups, nullptr) != m_apOutputs + m_lPickups)
        return;

    const long lFrames = long(m_pProcData.m_lFrames), lBlock = long(m_pProcData.m_lControlBlockSize);
    const long lSteps = long(m_pProcData.m_lNumSubBlocks);
    for (long i = 0; i < m_lPickups; ++i)
        m_apPickups[i]->ProcessBlockStart(lSteps, m_lElements);
    for (long i = 0; i < m_lExciters; ++i)
        m_apExciters[i]->ProcessBlockStart(lSteps, m_lElements);
    COscillator::Process(1, 0);

    for (long j = 0, lStart = 0; j < lSteps; ++j, lStart += lBlock) {
        const long lCount = std::min(lBlock, lFrames - lStart);
        const auto value = [=, this](const TKeyValue& v, long lMod) {
            const float f = v.m_fNow + m_apMod[lMod][j];
            return f < 1e-4f ? 0.0f : f;
        };
        const float fTensionMod = value(m_TensionMod, 3);
        m_fTensionMod = 500.0f * fTensionMod * fTensionMod;
        const float aNew[] = { std::max(m_pStepBuf[j], kSlowest), value(m_Stiffness, 0),
                               std::min(value(m_InnerLoss, 1), 1.0f), std::min(value(m_MediaLoss, 2), 1.0f),
                               m_fTensionMod };
        if (!std::equal(aNew, std::end(aNew), m_aKnown)) {
            MakeRoomFor(aNew[0], aNew[1]);
            CalculateCoefficients(aNew[0], aNew[1], aNew[2], aNew[3]);
            std::copy_n(aNew, std::size(aNew), m_aKnown);
            KeepWidth(ModulatedTension());
        }
        for (long i = 0; i < m_lExciters; ++i)
            m_apExciters[i]->ProcessOneCRStep(lCount);
        TakeStock();
        for (long i = 0; i < m_lPickups; ++i)
            m_apPickups[i]->ProcessOneCRStep(lCount);

        const float fPeak = Vec::MaxMagnitude(m_pNow + 2, Vec::TLen(m_lElements));
        const float fKept = fPeak > kWide ? std::pow(kWide / fPeak, 1.0f / float(lCount)) : 1.0f;

        for (long k = lStart; k < lStart + lCount; ++k) {
            Step();
            for (long i = 0; i < m_lActing; ++i)
                m_apActing[i]->Interact(m_pNow + 2, m_pBefore + 2, m_pNext + 2, m_vEase.data());
            if (m_lYielding > 1 || (m_lYielding > 0 && m_fTensionMod > 0.0f))
                Settle();
            for (long i = 0; i < m_lPickups; ++i)
                if (m_apPickups[i]->GetUsed())
                    m_apOutputs[i][k] = m_apPickups[i]->Read(m_pNext + 2);
            float* const pOldest = m_pBefore;
            m_pBefore = m_pNow;
            m_pNow = m_pNext;
            m_pNext = pOldest;
            if (fKept != 1.0f)
                for (long i = 2; i < m_lElements + 2; ++i) {
                    m_pNow[i] *= fKept;
                    m_pBefore[i] *= fKept;
                }
        }
        m_fTensionBefore = ModulatedTension(); // as the string is now
        m_fBendingBefore = m_fBending;
        std::tie(m_fLowPull, m_fHighPull) = PullOf(m_fTensionBefore);
    }
    if (!m_bHeld && !IsMoving())
        m_lQuiet += lFrames;
}

// ---- The graph

void CFDString::SetAnimation(bool bOn)
{
    if (m_bAnimation.Exchange(bOn) != bOn)
        m_bEmptyGraph = true;
}

void CFDString::EmptyGraphIfAsked()
{
    if (!m_bEmptyGraph.Take())
        return;
    m_vLow.Clear();
    m_vHigh.Clear();
}

void CFDString::UpdateGraph()
{
    if (m_GraphBusy.test_and_set(std::memory_order_acquire))
        return;
    EmptyGraphIfAsked();
    const float fDecay = std::exp2(-m_fGraphFall * float(m_pProcData.m_lFrames) * m_pProcData.m_fInvFs);
    for (long i = 0; i < m_lElements + 4; ++i) {
        m_vLow[i] = std::min(m_vLow[i] * fDecay, m_pNow[i]);
        m_vHigh[i] = std::max(m_vHigh[i] * fDecay, m_pNow[i]);
    }
    m_GraphBusy.clear(std::memory_order_release);
}

long CFDString::GetGraphData(float* pLow, float* pHigh, long lCapacity)
{
    while (m_GraphBusy.test_and_set(std::memory_order_acquire)) { // for the few microseconds of an update
    }
    EmptyGraphIfAsked();
    const long lShown = m_lElements + 2, n = lShown <= lCapacity ? lShown : 0;
    std::copy_n(m_vLow.data() + 1, n, pLow);
    std::copy_n(m_vHigh.data() + 1, n, pHigh);
    m_GraphBusy.clear(std::memory_order_release);
    return n;
}
}
