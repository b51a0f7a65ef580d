/*
 * Lowers each channel's level during the soft part of a repeating cycle. Coefficients gives the
 * channels their phases and loud parts, and SetEdges turns the smoothing into weights. In
 * OnProcess the Independent_Channel_Processing calls merely note the buffers through Core; the
 * sound is then handled four channels at a time. A gate moves towards the depth or 0, a low pass
 * rounds it into the reduction, and the signal is scaled by 1 minus that.
 */
#include "effects/modulation/Tremolo.h"
#include "dsp/RangeCheck.h"
#include "framework/Smoothing.h"
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

static constexpr float kSettled = 1e-5f; // a smaller reduction counts as none

// Called while the base class is being initialised, so a bad layout throws before any member is
// built.
static long CheckedOutputs(long lInputs, long lOutputs, float const* pfAzimuths)
{
    if (lOutputs > 16 || (lOutputs > 2 && !pfAzimuths) || (lInputs != lOutputs && lInputs != 1 && lInputs != 2))
        throw std::invalid_argument("configuration issue");
    return lOutputs;
}

CTremolo::CTremolo(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long, float const* pfAzimuths,
                   float const* pfElevations)
    : CBasicFXPlus(fFs, lInputs, CheckedOutputs(lInputs, lOutputs, pfAzimuths), pHost, kPiece, pfAzimuths),
      m_Channels(lOutputs, kPiece), m_SurroundPhase(lOutputs, pfAzimuths, pfElevations), m_Sync(fFs),
      m_vGroups(size_t(m_Channels.GetNumGroups())), m_DepthGlide(CGlide::Frames(10.0f, fFs))
{
    // At 48 kHz f is 0.01636, which gives a weight of 0.0161 a sample.
    const float f = std::tan(3.1415927f * 250.0f / fFs);
    m_fSoftening = f / (1.0f + f);
}

CTremolo::TPart CTremolo::PartOfChannel(const TSettings& s, CSurroundPhase& phase, long lChannel, long lChannels)
{
    phase.SetRandomSeed(s.m_lRandomSeed);
    phase.SetPhaseSpreadDegree(s.m_fStereoPhase);
    if (s.m_lPhaseMode >= 0 && s.m_lPhaseMode < CSurroundPhase::ePhaseNone)
        phase.SetPhaseMode(CSurroundPhase::TPhaseMode(s.m_lPhaseMode));
    // The offset comes in half cycles, hence the 0.5.
    const float fOffset = 0.5f * phase.GetChannelPhaseOffset(lChannel), fLoud = 0.01f * s.m_fSymmetry;
    if (lChannels == 2 && lChannel == 1 && std::abs(s.m_fStereoPhase) == 180.0f)
        return { 1.0f - fLoud, 1.0f - fLoud }; // loud while the other one isn't
    return { lChannels > 2 ? fOffset + 0.5f : fOffset, fLoud };
}

long CTremolo::Coefficients(const TSettings& settings)
{
    CRangeCheck clamp;
    TSettings s = settings;
    s.m_fSymmetry = clamp(s.m_fSymmetry, 0.0f, 100.0f);
    s.m_fStereoPhase = clamp(s.m_fStereoPhase, -180.0f, 360.0f);
    for (long c = 0; c < m_lNumOutputs; ++c) {
        const TPart part = PartOfChannel(s, m_SurroundPhase, c, m_lNumOutputs);
        // Four channels share a group: channel 5 is lane 1 of group 1.
        m_vGroups[c / 4].m_vOffset[c % 4] = part.m_fOffset;
        m_vGroups[c / 4].m_vLoudPart[c % 4] = part.m_fLoud;
    }
    m_fRate = clamp(s.m_fRate, -35.0f, 20.0f);
    m_fSmoothing = 0.01f * clamp(s.m_fSmoothing, 0.0f, 100.0f);
    // At a rate of 0 the cycle would stand still and could hold a channel down, so the depth
    // becomes 0 too.
    m_fDepth = m_fRate == 0.0f ? 0.0f : 0.01f * clamp(s.m_fDepth, 0.0f, 100.0f);
    m_fStart = clamp(s.m_fOffset, -180.0f, 360.0f) / 360.0f;
    SetRate();
    return clamp.Status();
}

void CTremolo::SetRate()
{
    // The edges of a synced rate depend on the tempo, so OnProcess sets them in each block.
    m_bSynced = m_fRate < 0.0f;
    if (m_bSynced)
        m_Sync.SetLfoRate(int(-m_fRate), 0.5f);
    else
        SetEdges(m_fRate);
}

// Each edge takes a share of the part of the cycle that follows it
void CTremolo::SetEdges(float fRate)
{
    const float fMs = fRate > 0.0f ? 1000.0f * m_fSmoothing / fRate : 0.0f;
    for (TGroup& group : m_vGroups)
        for (int c = 0; c < 4; ++c) {
            // At 2 Hz with half smoothing fMs is 250; a loud part of 0.3 then gives 75 ms for the
            // fall and 175 ms for the rise.
            group.m_vFall[c] = SmoothingWeight(fMs * group.m_vLoudPart[c], m_fFs);
            group.m_vRise[c] = SmoothingWeight(fMs * (1.0f - group.m_vLoudPart[c]), m_fFs);
        }
}

void CTremolo::Reset()
{
    m_dPhase = 0.0;
    m_Sync = CLfoSync(m_fFs); // without a song the cycle begins anew
    // The new m_Sync doesn't know the rate yet.
    SetRate();
    for (TGroup& group : m_vGroups)
        group.m_vGate = group.m_vReduction = TFloat4{};
    m_bStarts = true;
    // This is why StartWithSong has to follow the reset.
    m_bSettles = false;
}

// Sets the levels of a long run. There the edges repeat, as each begins at the level where the one before has ended.
void CTremolo::Settle(double dStep)
{
    const double dDepth = double(m_fDepth);
    // The share of an edge's way that is still left after a part of the cycle
    const auto left = [=](float fWeight, double dPart) { return std::pow(1.0 - double(fWeight), dPart / dStep); };
    for (TGroup& group : m_vGroups) {
        for (int c = 0; c < 4; ++c) {
            const float fFall = group.m_vFall[c], fRise = group.m_vRise[c];
            const double dLoud = double(group.m_vLoudPart[c]), dPhase = m_dPhase + double(group.m_vOffset[c]),
                         dAt = dPhase - std::floor(dPhase);
            // A cycle must end at the level where it began, dStart = dDepth - (dDepth - dStart *
            // dFallen) * dRisen, solved here for dStart. With a depth of 1 and both shares 0.5 it
            // is 0.5 / 0.75 = 0.667: it falls to 0.333 and rises back to 0.667. The lower bound
            // avoids a division by 0 when neither edge moves.
            const double dFallen = left(fFall, dLoud), dRisen = left(fRise, 1.0 - dLoud),
                         dStart = dDepth * (1.0 - dRisen) / std::max(1.0 - dRisen * dFallen, 1e-9);
            group.m_vGate[c] = float(dAt <= dLoud ? dStart * left(fFall, dAt)
                                                  : dDepth - (dDepth - dStart * dFallen) * left(fRise, dAt - dLoud));
        }
        group.m_vReduction = group.m_vGate;
    }
}

long CTremolo::OnProcess(TProcessInfo* pInfo)
{
    const long lFrames = pInfo->m_lFrames;
    if (m_lNumInputs == m_lNumOutputs)
        Independent_Channel_Processing(pInfo);
    else if (m_lNumInputs == 2) {
        m_Channels.ClearConnections(); // the LFE is silent
        Independent_Channel_Processing_StereoIn(pInfo);
    } else
        Independent_Channel_Processing_MonoIn(pInfo);

    double dStep = double(m_fRate) / double(m_fFs);
    if (m_bSynced) {
        m_Sync.GetSyncPosition(m_lPosition, lFrames);
        dStep = double(m_Sync.m_fPhaseIncrement);
        // Derived anew from the song in each block, so the phase can't drift and follows jumps.
        m_dPhase = double(m_fStart) - dStep * m_Sync.GetSyncDistance(); // the phase at the song's position
        SetEdges(float(dStep * double(m_fFs)));
    }
    if (m_bStarts)
        m_DepthGlide.JumpTo(m_fDepth);
    // Settle uses the phase and the edge weights, so it has to come after the synced branch.
    if (m_bStarts && m_bSettles && m_bSynced && dStep > 0.0)
        Settle(dStep);
    m_bStarts = false;
    const TRamp depth = m_DepthGlide.To(m_fDepth, lFrames);
    // Keeps the phase small, so that it loses little precision as a float.
    m_dPhase -= std::floor(m_dPhase);

    bool bReduces = !depth.Is(0.0f);
    for (const TGroup& group : m_vGroups)
        for (int c = 0; c < 4; ++c)
            bReduces = bReduces || group.m_vReduction[c] > kSettled;
    // With no depth and no reduction left the sound passes straight through. The phase isn't
    // advanced here, so a free cycle waits where it is.
    if (!bReduces) {
        for (TGroup& group : m_vGroups)
            group.m_vGate = TFloat4{};
        m_Channels.CopyThrough(lFrames);
        return lFrames;
    }
    m_Channels.ReadInputs(lFrames);
    const float fWeight = m_fSoftening, fPhase = float(m_dPhase), fStep = float(dStep);
    const bool bFades = depth.m_fTo == 0.0f;
    TInt4 viMoves = {}; // frames until each channel has settled
    for (long g = 0; g < m_Channels.GetNumGroups(); ++g) {
        TGroup& group = m_vGroups[g];
        TFloat4* const p = m_Channels.Group(g, lFrames);
        const TFloat4 vStart = group.m_vOffset + fPhase, vRise = group.m_vRise, vFall = group.m_vFall;
        // At a phase of exactly 0 a loud part of 0 would still count as loud for one frame; -1
        // rules that out.
        const TFloat4 vLoudPart = group.m_vLoudPart > 0.0f ? group.m_vLoudPart : Splat4(-1.0f); // 0: never loud
        TFloat4 vGate = group.m_vGate, vReduction = group.m_vReduction;
        for (long i = 0; i < lFrames; ++i) {
            const TFloat4 v = vStart + fStep * float(int(i) + 1);
            // Takes the fraction, also below 0: the conversion truncates, so 4 is added first.
            // -0.25 becomes 3.75, then 3 - 4 = -1, which leaves 0.75.
            const TFloat4 vPhase = v - __builtin_convertvector(__builtin_convertvector(v + 4.0f, TInt4) - 4, TFloat4);
            const TInt4 viSoft = vPhase > vLoudPart;
            const TFloat4 vDepth = Splat4(depth.At(i));
            vGate += (viSoft ? vRise : vFall) * ((viSoft ? vDepth : TFloat4{}) - vGate);
            vReduction += fWeight * (vGate - vReduction);
            if (bFades)
                viMoves -= Max4(vReduction, vDepth) > kSettled;
            p[i] *= 1.0f - vReduction;
        }
        group.m_vGate = vGate;
        group.m_vReduction = vReduction;
        if (g == 0) // without a depth the cycle stands still as soon as its first channel has settled
            m_dPhase += dStep * double(bFades ? viMoves[0] : int(lFrames));
    }
    m_Channels.WriteOutputs(lFrames);
    return lFrames;
}
}
