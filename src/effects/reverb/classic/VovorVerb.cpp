/*
 * Runs a feedback loop per channel inside a ring of samples: sound is written at the position,
 * moves backwards relative to it past fixed taps, and is changed in place where the allpasses
 * touch it. Coefficients merely stores targets; OnProcess glides towards them and cuts the block
 * into chunks short enough that no new input reaches the loop's end within one. RunChunk mixes dry
 * and wet for a channel, and RunLoop advances its loop. When delays change, the sounding loop
 * moves to m_Old and rings out while a cleared one takes over the input. Diffuse uses the same
 * taps and allpasses without feedback, filters or modulation.
 */
#include "effects/reverb/classic/VovorVerb.h"
#include "dsp/FiniteSound.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <limits>
#include <stdexcept>

inline namespace vxdsp {

// Where the allpasses begin and end in the loop at room size 100, in ms. Songs rely on the gaps between them.
static constexpr float kNearMs[4] = { 230.3551f, 170.0f, 101.565f, 0.0f };
static constexpr float kFarMs[4] = { 250.0f, 230.0f, 169.0f, 100.0f };

static constexpr float kGainWeight = 0.001f; // of the change of dry and wet, per sample

// Calls f(samples, index of the first, count) for each stretch of a ring that lies in a row
template <class F> static void ForRuns(float* pRing, size_t uMask, size_t uFrom, long lCount, F&& f)
{
    for (long lDone = 0; lDone < lCount;) {
        // Positions are never reduced to the ring's size, only masked here. That works because the
        // size is a power of two, and it holds for unsigned differences below zero, too.
        const size_t u = (uFrom + size_t(lDone)) & uMask;
        const long n = std::min(lCount - lDone, long(uMask + 1 - u));
        f(pRing + u, lDone, n);
        lDone += n;
    }
}
static void ReadRing(float* pRing, size_t uMask, size_t uFrom, float* pOut, long lCount)
{
    ForRuns(pRing, uMask, uFrom, lCount, [=](float* p, long lAt, long n) { std::copy_n(p, n, pOut + lAt); });
}
static void WriteRing(float* pRing, size_t uMask, size_t uFrom, const float* pIn, long lCount)
{
    ForRuns(pRing, uMask, uFrom, lCount, [=](float* p, long lAt, long n) { std::copy_n(pIn + lAt, n, p); });
}

// An allpass whose memory is the ring between uNear and uFar, which are at least lCount frames apart
static void Allpass(float* pRing, size_t uMask, size_t uNear, size_t uFar, const float* pGains, long lCount)
{
    while (lCount > 0) {
        const size_t u = uNear & uMask, v = uFar & uMask;
        // Stops where the first of the two taps reaches the end of the ring, so the inner loop
        // needs no mask.
        const long n = std::min(lCount, long(uMask + 1 - std::max(u, v)));
        float* __restrict pNear = pRing + u;
        float* __restrict pFar = pRing + v;
        for (long i = 0; i < n; ++i) {
            // With input x, output y and gain g, this is y = w[far] - g x and w[near] = x + g y.
            // The far sample becomes the output in place, so it travels on to the next allpass
            // without a copy.
            const float f = pFar[i] - pGains[i] * pNear[i];
            pFar[i] = f;
            pNear[i] += pGains[i] * f;
        }
        uNear += size_t(n);
        uFar += size_t(n);
        pGains += n;
        lCount -= n;
    }
}

static float Wrapped(float fPhase) // -1 to 1
{
    // For example, 1.3 becomes -0.7, and 1 becomes -1.
    return fPhase - 2.0f * std::floor(0.5f * fPhase + 0.5f);
}

namespace {
// A gain that approaches its target: At answers its value at each frame
struct TApproach
{
    TApproach(float& fNow, float fTarget, const float* pShares, long lFrames)
        : m_fTarget(fTarget), m_fMissing(fNow - fTarget), m_pShares(pShares)
    {
        // Stores the gain that holds after lFrames for the next chunk, while At still starts from
        // the old one. Tiny remainders snap to the target, so a fade to 0 really ends there.
        fNow = std::abs(m_fMissing) < 1e-6f ? fTarget : fTarget + m_fMissing * pShares[lFrames];
    }
    float At(long i) const { return m_fTarget + m_fMissing * m_pShares[i]; }

    float m_fTarget, m_fMissing;
    const float* m_pShares;
};
} // namespace

CVovorVerb::CVovorVerb(float fFs, long lInputs, long lOutputs, bool bOnlyDiffuses)
    : CBasicFX(fFs, lInputs, lOutputs, nullptr, 0),
      m_lSwing(200 * long(std::bit_ceil(unsigned(std::ceil(fFs / 48000.0f))))) // about the same time at every rate
{
    if (lInputs > lOutputs)
        throw std::invalid_argument("configuration issue");
    // A power of two, as the masks need it: 48 kHz asks for 72000 samples and gets 131072.
    const size_t uSize = std::bit_ceil(size_t(std::max(1.5f * fFs, 1024.0f)));
    m_uMask = uSize - 1;
    m_vChannels.resize(size_t(lOutputs));
    for (TChannel& c : m_vChannels) {
        c.m_Loop.m_Line.Allocate(uSize);
        c.m_Old.m_Line.Allocate(bOnlyDiffuses ? 0 : uSize);
    }
    float f = 1.0f;
    // Holds 0.999 to the power of the index. TApproach also looks up the entry after the last
    // frame, hence one element more than a chunk has.
    for (float& fShare : m_aApproach) {
        fShare = f;
        f *= 1.0f - kGainWeight;
    }
    for (CGlide* p : { &m_AllpassGlide, &m_FeedbackGlide, &m_DampingGlide, &m_LowCutGlide, &m_DepthGlide,
                       &m_OffsetGlide, &m_InputGlide })
        *p = CGlide(CGlide::Frames(20.0f, fFs));
    CalcDelays();
}

long CVovorVerb::Coefficients(long lID, float fValue)
{
    // One-pole filters, as y += c (x - y)
    const auto pole = [&](float fHz) {
        // This is t / (1 + t) with t = tan(pi f / fs), so a quarter of the sample rate gives 0.5.
        // The limits keep the tangent positive and finite.
        return float(1.0 / (1.0 + 1.0 / std::tan(M_PI * std::clamp(fHz / m_fFs, 1e-6f, 0.49f))));
    };
    switch (lID) {
    // The phase runs from -1 to 1, so a cycle is 2 long.
    case kRate: m_fPhaseStep = 2.0f * std::clamp(fValue / m_fFs, 0.0f, 0.5f); break;
    case kIntensity: m_fDepth = std::clamp(fValue, 0.0f, 1.0f) * float(m_lSwing); break;
    case kPhase: m_fPhaseOffset = fValue / 180.0f; break;
    case kMix:
        m_fDry = 1.0f - fValue * 0.01f;
        m_fWet = fValue * 0.01f;
        break;
    case kPreDelay:
        // Marks the change but leaves the taps alone, as the sounding loop still needs them. An
        // unchanged value must not restart the loop.
        m_bNewDelays = m_bNewDelays || fValue != m_fPreDelay;
        m_fPreDelay = fValue;
        break;
    case kRoomSize:
        m_bNewDelays = m_bNewDelays || fValue != m_fRoomSize;
        m_fRoomSize = fValue;
        break;
    // 100 % gives an allpass gain of 0.7.
    case kDensity: m_fAllpass = fValue * 0.007f; break;
    case kLowCut: m_fLowCut = pole(fValue); break;
    case kDamping: m_fDamping = pole(fValue); break;
    case kReflectivity: m_fFeedback = fValue * 0.01f; break;
    case kWet: m_fWet = fValue * 0.01f; break;
    case kDry: m_fDry = fValue * 0.01f; break;
    default: break;
    }
    return 0;
}

long CVovorVerb::RegionGate(float fReflectivity, float fFs)
{
    // Above 90 % the answer is the largest long, so adding to it would overflow.
    return fReflectivity > 90.0f ? std::numeric_limits<long>::max() : long(20.0f * fFs);
}

void CVovorVerb::SetDualMono(bool bDualMono)
{
    m_fSpread = bDualMono ? 0.0f : 0.01f;
    // Moves the taps at once, without a change to the old loop, and also takes over a size or
    // pre-delay that was waiting.
    CalcDelays();
}

void CVovorVerb::CalcDelays()
{
    m_bNewDelays = false;
    // Each tap lies at least a sample behind the one before, and all are within the line
    const long lLast = long(m_uMask) - kMaxChunk - 2 * kStages;
    // From the write position to the first allpass
    const long lBase = std::clamp(long(double(m_fFs * m_fPreDelay) * 0.001) + 1 + m_lSwing, m_lSwing + 1, lLast);
    for (size_t i = 0; i < m_vChannels.size(); ++i) {
        TLoop& c = m_vChannels[i].m_Loop;
        c.m_lChunk = kMaxChunk;
        // Frames per ms of the tables: 48 at 48 kHz and size 100, and 48.48 for the second channel
        // if spread.
        const double dPerMs = (1.0 + double(m_fSpread) * double(i)) * 1e-5 * double(m_fFs) * double(m_fRoomSize);
        // One less than the base, so that the first tap may lie exactly on it.
        long lAt = lBase - 1;
        const auto place = [&](float fMs) {
            return lAt = std::max(std::min(long(double(fMs) * dPerMs) + lBase, lLast), lAt + 1);
        };
        // Goes from the start of the loop to its end, since place builds on the tap before. Even
        // at size 0 the taps differ by a frame, so no allpass has length 0.
        for (long k = kStages; k-- > 0;) {
            c.m_aNear[k] = place(kNearMs[k]);
            c.m_aFar[k] = place(kFarMs[k]);
            c.m_lChunk = std::min(c.m_lChunk, c.m_aFar[k] - c.m_aNear[k]);
        }
        // Counts just the gaps between allpasses, because part of the sound passes an allpass
        // without delay. At 48 kHz and size 100 the gaps are about 17, 48 and 75 frames, which
        // makes m_aToEnd 0, 17, 65 and 140.
        for (long k = 1; k < kStages; ++k)
            c.m_aToEnd[k] = c.m_aToEnd[k - 1] + c.m_aNear[k - 1] - c.m_aFar[k];
        // The last term is the pre-delay plus all gaps. Without pre-delay, size 50 at 48 kHz
        // leaves about 70 frames. It cannot fall below 3, so a chunk has at least one frame.
        c.m_lChunk = std::min(c.m_lChunk, c.m_aToEnd[kStages - 1] + lBase - m_lSwing - 1);
        if (lAt + kMaxChunk > c.m_lValid)
            Forget(c, lAt + kMaxChunk);
    }
}

// Makes lFrames before the position valid: what is older than the last clearing becomes silence
void CVovorVerb::Forget(TLoop& c, long lFrames)
{
    // Clears just the part that the taps can reach and that is not valid yet, instead of the whole
    // ring.
    ForRuns(c.m_Line.data(), m_uMask, c.m_uPosition - size_t(lFrames), lFrames - c.m_lValid,
            [](float* p, long, long n) { std::fill_n(p, n, 0.0f); });
    c.m_lValid = lFrames;
}

void CVovorVerb::ClearLoops()
{
    for (TChannel& channel : m_vChannels) {
        TLoop& c = channel.m_Loop;
        // Must precede CalcDelays, which then sees that nothing is valid and has Forget silence
        // the reach of the new taps.
        c.m_lValid = 0;
        c.m_fFeedback = c.m_fDamping = c.m_fLowCut = 0.0f;
    }
    CalcDelays();
    m_InputGlide.JumpTo(0.0f); // a sudden start of the input would go round as a click
    m_bSilent = true;
}

void CVovorVerb::JumpToTargets()
{
    m_AllpassGlide.JumpTo(m_fAllpass);
    m_FeedbackGlide.JumpTo(m_fFeedback);
    m_DampingGlide.JumpTo(m_fDamping);
    m_LowCutGlide.JumpTo(m_fLowCut);
    m_DepthGlide.JumpTo(m_fDepth);
    m_OffsetGlide.JumpTo(m_fPhaseOffset);
    for (TChannel& c : m_vChannels)
        c.m_fWet = Wet();
}

void CVovorVerb::Reset()
{
    ClearLoops();
    JumpToTargets();
    // Overrides the 0 from ClearLoops: after a reset the input starts at full gain.
    m_InputGlide.JumpTo(1.0f);
    m_OldGlide.JumpTo(0.0f);
    m_fPhase = 0.0f;
    for (TChannel& c : m_vChannels)
        c.m_fDry = m_fDry;
    m_bFresh = true;
}

long CVovorVerb::OnProcess(TProcessInfo* pInfo)
{
    if (m_bFresh)
        Reset(); // settings made since the last reset apply from the first frame on
    // Reset sets this flag itself, so it is cleared afterwards.
    m_bFresh = false;
    const long lFrames = pInfo->m_lFrames;
    // The first channel speaks for all, as they approach the same wet gain in step. From 1 it
    // takes about 11500 frames to fall below the limit.
    const bool bSilent = !m_bUsed && m_vChannels[0].m_fWet < 1e-5f;
    if (bSilent && !m_bSilent) {
        ClearLoops();
        m_OldGlide.JumpTo(0.0f);
    } else if (m_bNewDelays && m_OldGlide.Value() == 0.0f) {
        // The exchange waits until the old loop has faded, since there is room for one only. A
        // silent loop has nothing to ring out and just gets its new delays.
        if (!m_bSilent) {
            for (TChannel& c : m_vChannels)
                std::swap(c.m_Loop, c.m_Old);
            m_OldGlide.JumpTo(1.0f);
        }
        ClearLoops();
    }
    m_bSilent = bSilent;

    // The old loops ring on for four seconds, or make room soon if another size waits
    const float fFall = float(lFrames) / (m_fFs * (m_bNewDelays ? 0.3f : 4.0f));
    TChunk chunk;
    const TRamp allpass = m_AllpassGlide.To(m_fAllpass, lFrames), feedback = m_FeedbackGlide.To(m_fFeedback, lFrames),
                damping = m_DampingGlide.To(m_fDamping, lFrames), lowCut = m_LowCutGlide.To(m_fLowCut, lFrames),
                depth = m_DepthGlide.To(m_fDepth, lFrames), offset = m_OffsetGlide.To(m_fPhaseOffset, lFrames),
                input = m_InputGlide.To(bSilent ? 0.0f : 1.0f, lFrames),
                old = m_OldGlide.To(std::max(m_OldGlide.Value() - fFall, 0.0f), lFrames);
    // Also true while the depth still glides to 0, or the delay would jump.
    chunk.m_bSwings = m_fDepth != 0.0f || depth.At(0) != 0.0f;
    chunk.m_bOld = !old.Is(0.0f);
    long lChunk = kMaxChunk;
    // One chunk length serves all loops, so the shortest decides, including an old loop that still
    // sounds.
    for (const TChannel& c : m_vChannels)
        lChunk = std::min({ lChunk, c.m_Loop.m_lChunk, chunk.m_bOld ? c.m_Old.m_lChunk : kMaxChunk });
    float aInput[kMaxChunk];
    for (long lDone = 0; lDone < lFrames; lDone += chunk.m_lFrames) {
        const long n = chunk.m_lFrames = std::min(lFrames - lDone, bSilent ? kMaxChunk : lChunk);
        for (long i = 0; i < n; ++i) {
            const long j = lDone + i;
            chunk.m_aAllpass[i] = allpass.At(j);
            chunk.m_aFeedback[i] = feedback.At(j);
            chunk.m_aDamping[i] = damping.At(j);
            chunk.m_aLowCut[i] = lowCut.At(j);
            chunk.m_aInput[i] = input.At(j);
            chunk.m_aOld[i] = old.At(j);
        }
        if (chunk.m_bSwings)
            for (long i = 0; i < n; ++i) {
                const float fPhase = Wrapped(m_fPhase + m_fPhaseStep * float(i + 1));
                // The absolute value turns the phase into a triangle between 0 and the depth.
                chunk.m_aDelay[0][i] = depth.At(lDone + i) * std::abs(fPhase);
                chunk.m_aDelay[1][i] = depth.At(lDone + i) * std::abs(Wrapped(fPhase + offset.At(lDone + i)));
            }
        m_fPhase = Wrapped(m_fPhase + m_fPhaseStep * float(n));

        for (size_t c = 0; c < m_vChannels.size(); ++c) {
            if (c == 0 || m_lNumInputs > 1) // read a mono input only once: its buffer may be an output, too
                CopyFinite(pInfo->m_ppInputs[c] + lDone, aInput, n);
            RunChunk(m_vChannels[c], chunk, chunk.m_aDelay[c & 1], aInput, pInfo->m_ppOutputs[c] + lDone);
        }
    }
    return lFrames;
}

void CVovorVerb::RunChunk(TChannel& c, const TChunk& chunk, const float* pDelays, const float* pIn, float* pOut)
{
    const long n = chunk.m_lFrames;
    // Built even in silence, because the constructor moves the channel's gains on.
    const TApproach dry(c.m_fDry, m_fDry, m_aApproach, n), wet(c.m_fWet, Wet(), m_aApproach, n);
    if (m_bSilent) {
        for (long i = 0; i < n; ++i)
            pOut[i] = dry.At(i) * pIn[i];
        return;
    }
    float aIn[kMaxChunk] = {}, aWet[kMaxChunk];
    for (long i = 0; i < n; ++i)
        aIn[i] = chunk.m_aInput[i] * pIn[i];
    RunLoop(c.m_Loop, chunk, pDelays, aIn, aWet);
    if (chunk.m_bOld) {
        float aOld[kMaxChunk];
        // The old loop gets the share of the input that the new one does not take yet, so the two
        // add up to the whole input during the glide.
        for (long i = 0; i < n; ++i)
            aIn[i] = pIn[i] - aIn[i];
        RunLoop(c.m_Old, chunk, pDelays, aIn, aOld);
        for (long i = 0; i < n; ++i)
            aWet[i] += chunk.m_aOld[i] * aOld[i];
    }
    for (long i = 0; i < n; ++i)
        pOut[i] = dry.At(i) * pIn[i] + wet.At(i) * aWet[i];
}

void CVovorVerb::RunLoop(TLoop& c, const TChunk& chunk, const float* pDelays, const float* pIn, float* pOut)
{
    const long n = chunk.m_lFrames;
    float* const pLine = c.m_Line.data();
    const auto runStages = [&](auto&& from, auto&& to) {
        for (long k = kStages; k-- > 0;)
            if (const long lFrom = from(k), lTo = to(k); lFrom < lTo)
                Allpass(pLine, m_uMask, c.m_uPosition + size_t(lFrom - c.m_aNear[k]),
                        c.m_uPosition + size_t(lFrom - c.m_aFar[k]), chunk.m_aAllpass + lFrom, lTo - lFrom);
    };
    // The sound that enters the loop in this chunk contains the feedback from its end. So each allpass first processes
    // only those frames that reach the end within the chunk; the others follow when the new sound is written.
    const auto ahead = [&](long k) { return std::max(n - c.m_aToEnd[k], 0L); };
    // With 128 frames and the distances 0, 17, 65 and 140, the allpasses 0 to 3 process 128, 111,
    // 63 and 0 frames here, and 0, 17, 65 and 128 at the end.
    runStages([](long) { return 0L; }, ahead);

    float aNew[kMaxChunk];
    ReadRing(pLine, m_uMask, c.m_uPosition - size_t(c.m_aFar[0]), pOut, n);
    float fDamping = c.m_fDamping, fLowCut = c.m_fLowCut;
    for (long i = 0; i < n; ++i) {
        const float fD = chunk.m_aDamping[i], fL = chunk.m_aLowCut[i];
        // The band-pass is a low-pass minus a slower low-pass of its result. Its output is both
        // the wet sound and the source of the feedback.
        fDamping = (1.0f - fD) * fDamping + fD * pOut[i];
        pOut[i] = fDamping - fLowCut;
        fLowCut = (1.0f - fL) * fLowCut + fL * fDamping;
    }
    c.m_fDamping = fDamping;
    c.m_fLowCut = fLowCut;

    // The feedback comes a sample late, so the last one of a chunk is kept for the next.
    aNew[0] = c.m_fFeedback;
    for (long i = 1; i < n; ++i)
        aNew[i] = chunk.m_aFeedback[i - 1] * pOut[i - 1];
    c.m_fFeedback = chunk.m_aFeedback[n - 1] * pOut[n - 1];
    for (long i = 0; i < n; ++i)
        aNew[i] += pIn[i] + 1e-10f; // never denormal
    WriteRing(pLine, m_uMask, c.m_uPosition, aNew, n);
    if (chunk.m_bSwings) {
        // Reads between two neighbours of the raw sound. The largest delay reaches m_lSwing + 1
        // frames back, just behind what earlier chunks have replaced by swung sound. Hence the
        // result is collected first and written after the loop.
        const size_t uMask = m_uMask, uPosition = c.m_uPosition;
        float aSwung[kMaxChunk];
        for (long i = 0; i < n; ++i) {
            const long lBack = long(pDelays[i]);
            const size_t u = uPosition + size_t(i - lBack);
            const float f = pDelays[i] - float(lBack), fNear = pLine[u & uMask];
            aSwung[i] = fNear + f * (pLine[(u - 1) & uMask] - fNear);
        }
        WriteRing(pLine, m_uMask, c.m_uPosition - size_t(m_lSwing + 1), aSwung, n);
    } else {
        // The unmodulated sound goes to the same place, so the taps, which include m_lSwing + 1,
        // see no extra delay. The raw copy at the position is needed once the modulation starts.
        WriteRing(pLine, m_uMask, c.m_uPosition - size_t(m_lSwing + 1), aNew, n);
    }
    runStages(ahead, [&](long) { return n; });
    c.m_uPosition += size_t(n);
    c.m_lValid = std::min(c.m_lValid + n, long(m_uMask + 1));
}

void CVovorVerb::Diffuse(float* pInOut, long lFrames, long lChannel)
{
    if (m_bNewDelays)
        CalcDelays();
    m_bSilent = false;
    TLoop& c = m_vChannels[lChannel].m_Loop;
    float* const pLine = c.m_Line.data();
    float aAllpass[kMaxChunk];
    // This glide moves in OnProcess and Reset only, so here it keeps its value.
    std::fill_n(aAllpass, kMaxChunk, m_AllpassGlide.Value());
    for (long n; lFrames > 0; pInOut += n, lFrames -= n) {
        // No longer than the shortest allpass, as Allpass demands.
        n = std::min(lFrames, c.m_lChunk);
        WriteRing(pLine, m_uMask, c.m_uPosition, pInOut, n);
        // Adding m_lSwing cancels the part of the taps that is reserved for the modulation.
        const size_t uFrom = c.m_uPosition + m_lSwing; // past the modulated delay
        for (long k = kStages; k-- > 0;)
            Allpass(pLine, m_uMask, uFrom - size_t(c.m_aNear[k]), uFrom - size_t(c.m_aFar[k]), aAllpass, n);
        ReadRing(pLine, m_uMask, uFrom - size_t(c.m_aFar[0]), pInOut, n);
        c.m_uPosition += size_t(n);
        c.m_lValid = std::min(c.m_lValid + n, long(m_uMask + 1));
    }
}

void CVovorVerb::TickleMemory()
{
    TickleMemoryRange(m_vChannels.data(), m_vChannels.size() * sizeof(TChannel));
    // With bOnlyDiffuses the old lines were allocated with size 0.
    for (const TChannel& c : m_vChannels)
        for (const TLoop* p : { &c.m_Loop, &c.m_Old })
            TickleMemoryRange(p->m_Line.data(), p->m_Line.size() * sizeof(float));
}
}
