/*
 * Applies the filter, the volume curve and the reversal to the paths of a response, in place.
 * ShapeResponse sorts the paths by length, and Filter and Fade rely on the first being the
 * longest: its length sets the time of their envelopes. Both go through the response in blocks and
 * ask each path by Meet which of its samples lie in the block. Reversal comes last, so the curves
 * are reversed together with the sound.
 */
#include "effects/reverb/convolution/ResponseShaping.h"
#include "dsp/FastMath.h"
#include "dsp/oscillators/envelopes/BezierEnv.h"
#include "dsp/synthfilters/StateVarTV.h"
#include "effects/reverb/convolution/ResponseSettings.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <memory>
#include <span>

inline namespace vxdsp {

// The most frames handled at a time. The buffers for lanes, frequencies and levels are sized by
// it.
static constexpr long kBlock = 2048;

using TEnvelope = TResponseSettings::TEnvelope;

// From 0.2 to 1, a share of 0.5 gives 0.6. Limited to the range of levels.
static float Between(float fFrom, float fTo, float fShare)
{
    return std::clamp(std::lerp(fFrom, fTo, fShare), 0.0f, 1.0f);
}

// Stage 0 is the attack and stage 1 the decay, which starts at the level where the attack ends, so
// there is no jump. The decay's inner levels are left to the callers, as each counts them
// differently.
static void SetLevels(CBezierEnv& env, TEnvelope const& e)
{
    env.m_afP0y[0] = e.m_fInit;
    env.m_afP3y[0] = env.m_afP0y[1] = e.m_fMax;
    env.m_afP3y[1] = e.m_fEnd;
    env.m_bHoldEnd = true;
    float* const apInner[] = { env.m_afP1y, env.m_afP2y };
    for (size_t i = 0; i < 2; ++i)
        apInner[i][0] = Between(e.m_fInit, e.m_fMax, e.m_Attack.m_afY[i]);
}

// The attack's share of the part that is played: the response ends with the decay, even before the attack does
static float AttackShare(TEnvelope const& e) { return e.m_fAttack / e.m_fDecay; }

// Inner points are shares of each curve's own time. The decay's inner levels count from the end level upwards.
static void SetVolume(CBezierEnv& env, TEnvelope const& e, float fLengthMs)
{
    SetLevels(env, e);
    // An attack of 0.2 and a decay of 0.5 over 1000 ms give 400 ms and 600 ms. If the attack is
    // longer than the decay, the second stage gets no time instead of a negative one.
    const float fAttack = AttackShare(e) * fLengthMs;
    env.SetEnvTime(0, fAttack);
    env.SetEnvTime(1, std::max(fLengthMs - fAttack, 0.0f));
    float* const apX[] = { env.m_afP1x, env.m_afP2x };
    float* const apY[] = { env.m_afP1y, env.m_afP2y };
    for (size_t i = 0; i < 2; ++i) {
        apX[i][0] = e.m_Attack.m_afX[i];
        apX[i][1] = e.m_Decay.m_afX[i];
        // Counts up to 1 and not to m_fMax: from an end level of 0.2, a share of 0.5 is 0.6
        // whatever the highest level is.
        apY[i][1] = Between(e.m_fEnd, 1.0f, e.m_Decay.m_afY[i]);
    }
}

// Inner points are shares of the time of both curves. The decay's inner levels count from the highest level to the end
// level.
static void SetFilter(CBezierEnv& env, TEnvelope const& e, float fLengthMs)
{
    SetLevels(env, e);
    env.SetEnvTime(0, fLengthMs * e.m_fAttack);
    // The shares are already those of the part that is played: 0.25 and 0.75 of 1000 ms give 250
    // ms and 500 ms. For the last 250 ms the end level is held.
    env.SetEnvTime(1, fLengthMs * std::max(e.m_fDecay - e.m_fAttack, 0.0f));
    float* const apY[] = { env.m_afP1y, env.m_afP2y };
    for (size_t i = 0; i < 2; ++i)
        apY[i][1] = Between(e.m_fMax, e.m_fEnd, e.m_Decay.m_afY[i]);
    if (e.m_fAttack > 0.0f)
        for (TEnvelope::TCurve const* pCurve : { &e.m_Attack, &e.m_Decay }) {
            env.SetEnvX1(4, pCurve->m_afX[0]);
            env.SetEnvX2(4, pCurve->m_afX[1]);
        }
}

namespace {
// Up to four paths, side by side in lanes, through the same filter
class CFilterGroup
{
public:
    static constexpr size_t kLanes = 4;
    static constexpr long kControlBlock = 16; // frames between which the frequency glides

    // Each path has a filter with a state of its own, but all share the lanes and the frequencies.
    // The filters keep pointers into this object and to pCutoff, so the group must stay where it
    // is, and the caller refills pCutoff for each block.
    CFilterGroup(CProcData& procData, TResponseSettings const& s, std::span<TResponsePath* const> paths, float* pCutoff)
        : m_vpPaths(paths.begin(), paths.end())
    {
        for (size_t i = 0; i < m_vpPaths.size(); ++i) {
            m_vpFilters.push_back(std::make_unique<CStateVarTV>(procData, 1));
            CStateVarTV& filter = *m_vpFilters.back();
            filter.SetMode(s.m_lFilter);
            filter.SetQ(s.m_fResonance);
            filter.SetModulation(0, pCutoff);
            filter.SetInput(0, m_aLanes);
            filter.SetOutput(0, m_aLanes);
            m_apNodes[i] = &filter;
        }
    }
    void Process(long lStart, long lFrames)
    {
        const size_t uPaths = m_vpPaths.size();
        TResponsePath::TMeeting aParts[kLanes];
        bool bAny = false;
        for (size_t i = 0; i < uPaths; ++i) {
            aParts[i] = m_vpPaths[i]->Meet(lStart, lFrames);
            bAny = bAny || aParts[i].m_lFirst < aParts[i].m_lLast;
        }
        // None of the paths has samples in this block, so the filters aren't run.
        if (!bAny)
            return;
        // Lanes without a path, and frames where a path has no samples, must be silent. Otherwise
        // the output of the block before would be filtered again.
        Vec::Clear(m_aLanes, Vec::TLen(long(kLanes) * lFrames));
        // Frame 10 of lane 2 is at 4 * 10 + 2 = 42.
        const auto lane = [&](size_t i) { return m_aLanes + long(kLanes) * aParts[i].m_lFirst + i; };
        const auto frames = [&](size_t i) { return Vec::TLen(aParts[i].m_lLast - aParts[i].m_lFirst); };
        for (size_t i = 0; i < uPaths; ++i)
            Vec::Copy(aParts[i].m_pSamples, 1, lane(i), kLanes, frames(i));
        m_vpFilters[0]->Process(kLanes, long(uPaths), m_apNodes);
        // Takes back only the frames that the path has, so its length stays the same.
        for (size_t i = 0; i < uPaths; ++i)
            Vec::Copy(lane(i), kLanes, aParts[i].m_pSamples, 1, frames(i));
    }

private:
    std::vector<TResponsePath*> m_vpPaths;
    std::vector<std::unique_ptr<CStateVarTV>> m_vpFilters;
    // Only as many are set as there are paths.
    ICGen* m_apNodes[kLanes];
    alignas(64) float m_aLanes[kLanes * kBlock];
};
}

using TPaths = std::vector<TResponsePath*>;

static void Filter(TPaths const& vpPaths, TResponseSettings const& s, float fFs)
{
    // 2048 / 16 = 128 frequencies for a full block.
    constexpr long kLanes = long(CFilterGroup::kLanes), kPoints = kBlock / CFilterGroup::kControlBlock;
    const long lLength = long(vpPaths[0]->m_vSamples.size());
    CProcData procData(kBlock, fFs, CFilterGroup::kControlBlock);
    CBezierEnv cutoff(procData, 0);
    SetFilter(cutoff, s.m_Filter, 1000.0f * float(lLength) / fFs);
    float aCutoff[kPoints] = {}, aLanes[kLanes * kPoints];
    cutoff.SetOutput(0, aCutoff);
    cutoff.Start();
    std::vector<std::unique_ptr<CFilterGroup>> vpGroups;
    // Six paths make a group of four and one of two.
    for (size_t i = 0; i < vpPaths.size(); i += CFilterGroup::kLanes)
        vpGroups.push_back(std::make_unique<CFilterGroup>(
            procData, s, std::span(vpPaths).subspan(i, std::min(vpPaths.size() - i, CFilterGroup::kLanes)), aLanes));
    for (long lStart = 0, n; lStart < lLength; lStart += n) {
        n = std::min(lLength - lStart, kBlock);
        procData.BeginBlock(n);
        cutoff.BezierProcess(false);
        // Repeats each frequency for all four lanes: aLanes[4] to aLanes[7] are aCutoff[1].
        for (long i = 0; i < kLanes * kPoints; ++i)
            aLanes[i] = aCutoff[i / kLanes];
        for (auto& pGroup : vpGroups)
            pGroup->Process(lStart, n);
    }
}

static void Fade(TPaths const& vpPaths, TResponseSettings const& s, float fFs)
{
    const long lLength = long(vpPaths[0]->m_vSamples.size()), lAttack = long(AttackShare(s.m_Volume) * float(lLength));
    // A control block of one frame, so that the envelope gives a level for every frame.
    CProcData procData(kBlock, fFs, 1L);
    CBezierEnv volume(procData, 0);
    SetVolume(volume, s.m_Volume, 1000.0f * float(lLength) / fFs);
    float aVolume[kBlock];
    volume.SetOutput(0, aVolume);
    volume.Start();
    for (long lStart = 0, n; lStart < lLength; lStart += n) {
        n = std::min(lLength - lStart, kBlock);
        procData.BeginBlock(n);
        volume.BezierProcess(false);
        // Only the decay is exponential. The start is counted within the block: with an attack of
        // 3000 frames it is 3000 in the first block, which skips it, and 952 in the second. A
        // level of 0.5 becomes about -25 dB.
        for (long i = std::max(lAttack - lStart, 0L); s.m_bExponential && i < n; ++i)
            aVolume[i] = ExactExp2(8.304820f * (aVolume[i] - 1.0f)); // down to -50 dB
        for (TResponsePath* pPath : vpPaths) {
            // A path that covers only some of the block takes the levels of just those frames.
            const auto [lFirst, lLast, p] = pPath->Meet(lStart, n);
            Vec::Mul(p, aVolume + lFirst, p, Vec::TLen(lLast - lFirst));
        }
    }
}

void ShapeResponse(TResponse& response, TResponseSettings const& s, float fFs)
{
    TPaths vpPaths; // the longest first
    for (TResponsePath& path : response.m_vPaths)
        vpPaths.push_back(&path);
    if (vpPaths.empty())
        return;
    // Shaped like the others, but it doesn't count as a path: a response with nothing else has
    // already returned above.
    if (!response.m_Unheard.m_vSamples.empty())
        vpPaths.push_back(&response.m_Unheard);
    // Puts the longest path first, as Filter and Fade need it. Paths of equal length keep their
    // order.
    std::stable_sort(vpPaths.begin(), vpPaths.end(), [](TResponsePath const* a, TResponsePath const* b) {
        return a->m_vSamples.size() > b->m_vSamples.size();
    });
    if (s.m_lFilter >= 0)
        Filter(vpPaths, s, fFs);
    if (s.m_bVolume)
        Fade(vpPaths, s, fFs);
    for (TResponsePath* p : vpPaths) {
        if (s.m_bReverse)
            std::reverse(p->m_vSamples.begin(), p->m_vSamples.end());
        p->m_lStart = 0; // what a reversed path lacks is its end now
    }
}
}
