/*
 * Turns settings, ramps and modulation into one gain per input, output and control block, and adds
 * the inputs to the outputs with those gains. Setters store a value and raise m_bChanged or
 * m_bPannerChanged; BeginCall takes it over at the start of a call. AimGains then fills m_aaGain
 * for up to kRun control blocks, Render mixes with them, ArriveAtGains carries the last gains over
 * to slot 0, and EndCall updates the fade states. Group calls of up to four voices wired alike go
 * through ProcessLanes instead, which mixes them as lanes of one vector. Once FindStill sees that
 * nothing but level modulation moves, ProcessGroup works from the small m_Still records until a
 * change sends it back.
 */
#include "dsp/blocks/mixing/Mixer.h"
#include "dsp/Units.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <utility>
#include <stdexcept>

inline namespace vxdsp {

CMixer::CMixer(CProcData& procData, long lInputs, long lOutputs, float const* pfAzimuths) : CGen(procData)
{
    if (lInputs < 1 || lOutputs < 1 || lOutputs > kMaxOutputs)
        throw std::invalid_argument("CMixer: input / output issue");
    // The inputs are sized once and stay put, because m_vMixed holds pointers to them. The two
    // reserved lists get at most one entry per input, so filling them while processing doesn't
    // allocate. Outputs start at the dummy buffer, so that Render has somewhere to write before
    // they are wired.
    m_vInputs.resize(size_t(lInputs));
    m_vMixed.reserve(size_t(lInputs));
    m_vHeard.reserve(size_t(lInputs));
    m_vOutputs.assign(size_t(lOutputs), m_pDummyBuf);
    if (lOutputs > 2 && pfAzimuths)
        m_pPanner = std::make_unique<CSurroundGain>(pfAzimuths, nullptr, lOutputs, false, false);
    SetSmoothing(10.0f);
}

// Gives the mixer a wiring number that no other one has, since the counter is shared by all
// mixers. ProcessGroup compares these numbers instead of the buffers, so a rewired voice fails the
// test until ProcessLanes has numbered the group alike again. Counting starts at 1 because 0 means
// "not still".
void CMixer::Rewired()
{
    static TShared<long> s_lWirings{ 0 };
    m_lWiring = ++s_lWirings;
    m_bRewired = true;
    Changed();
}

void CMixer::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && size_t(lIndex) < m_vInputs.size())
        m_vInputs[lIndex].m_pBuffer = In(pBuffer);
    Rewired();
}

void CMixer::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex >= 0 && size_t(lIndex) < m_vOutputs.size())
        m_vOutputs[lIndex] = Out(pBuffer);
    Rewired();
}

void CMixer::SetModulation(long lInput, long lKind, float* pBuffer)
{
    if (lInput < 0 || size_t(lInput) >= m_vInputs.size())
        return;
    TInput& in = m_vInputs[lInput];
    pBuffer = In(pBuffer);
    Rewired();
    // Another kind stores nothing, though the mixer has been given a new wiring number by then.
    if (lKind == 0)
        in.m_pLevelMod = pBuffer;
    else if (lKind == 1)
        in.m_pPanMod = pBuffer;
    else if (lKind == 2)
        in.m_pDiversityMod = pBuffer;
}

// Decibels can't express a sign, so inversion is a negative level: 0 dB inverted is -1. Switching
// it while playing glides through zero.
void CMixer::SetLeveldB(long lInput, float fDB, bool bInvert)
{
    const float fLevel = GainFromDb(fDB);
    SetLevel(lInput, bInvert ? -fLevel : fLevel);
}

// The limit depends on the pan angle at the time of this call, so a full circle needs SetPanAngle
// first; a later change of the angle doesn't limit the stored pan anew. lInput isn't checked and
// must be a valid index.
void CMixer::SetPan(long lInput, float fPan)
{
    const bool bFullCircle = m_pPanner && m_fPanAngle >= 179.9f;
    m_vInputs[lInput].m_fPan = bFullCircle ? fPan : std::clamp(fPan, -1.0f, 1.0f);
    Changed();
}

// Raises no change flag: SetStart alone reads this value, so it counts from the next start on. The
// same holds for the pan offset below.
void CMixer::SetKeyPan(long lInput, float fPan)
{
    fPan = std::clamp(fPan, -1.0f, 1.0f);
    for (size_t i = 0; i < m_vInputs.size(); ++i)
        if (lInput < 0 || size_t(lInput) == i)
            m_vInputs[i].m_fKeyPan = fPan;
}

void CMixer::SetPanOffset(float fPan) { m_fPanOffset = std::clamp(fPan, -1.0f, 1.0f); }
// The change flag matters here although no gain depends on the value: the group paths add to the
// outputs' full old content, so a voice must leave them when this is no longer 1.
void CMixer::SetImposeLevel(float fLevel)
{
    m_fImpose = std::clamp(fLevel, -1.0f, 1.0f);
    Changed();
}
void CMixer::SetMasterLeveldB(float fDB) { SetMasterLevel(GainFromDb(fDB)); }

void CMixer::SetDiversity(long lInput, float fDiversity)
{
    m_vInputs[lInput].m_fDiversity = std::clamp(fDiversity, 0.0f, 1.0f);
    Changed();
}

// In stereo a centred input has p = 0.5 and a gain of 1 - 0.25 = 0.75 on both sides; 4/3 brings
// that to 1, and a hard-panned input to 4/3. With three or more outputs the factor stays 1 and the
// panner scales instead, through SetUnityScale.
void CMixer::SetCompensated(bool bOn)
{
    m_fCompensation = bOn && m_vOutputs.size() == 2 ? 4.0f / 3.0f : 1.0f;
    SetForPanner(m_bCompensated, bOn);
    Changed();
}

void CMixer::SetEnableCenter(bool bOn)
{
    if (!m_pPanner)
        return;
    if (const long lCenter = m_pPanner->GetCenterChannel(); lCenter >= 0) {
        // One bit per output channel: a centre at channel 2 has bit 4, and the initial mask of -1
        // has all of them set.
        const long lBit = 1L << lCenter;
        SetOutputActivityMask(bOn ? m_lOutputMask | lBit : m_lOutputMask & ~lBit);
    }
}

// Whole frames, rounded down: 10 ms at a rate of 48000 are 480.
void CMixer::SetSmoothing(float fMilliseconds) { m_lSmoothing = long(fMilliseconds * 0.001f * m_pProcData.m_fFs); }

void CMixer::SetStart(float fKey, bool bFadeIn)
{
    // Key 72 with a key pan of 0.5 and no offset gives 12 * 0.5 / 60 = 0.1. The sum isn't limited
    // here; in stereo AimStereo limits the complete pan. It has no ramp, so a new value applies
    // from the next gains on.
    for (TInput& in : m_vInputs)
        in.m_fKeyPanStart = m_fPanOffset + (fKey - 60.0f) * in.m_fKeyPan / 60.0f;
    m_bFadeIn = bFadeIn;
    Changed();
}

// Takes back an earlier Shutdown. The master jumps here, while the inputs' ramps wait for m_bJump,
// which makes the next BeginCall use a glide of 0.
void CMixer::Start()
{
    m_Master.JumpTo(m_fMasterLevel * m_fCompensation);
    m_bJump = true;
    m_bShuttingDown = false;
    m_lShutdownLeft = 0;
    Changed();
}

// Four control blocks of 16 frames fade over 64 frames. While m_bShuttingDown is set, BeginCall
// leaves the master's target alone, so a new master level can't bring the mix back; Start does.
void CMixer::Shutdown(long lControlBlocks)
{
    m_lShutdownLeft = std::max(lControlBlocks, 0L) * m_pProcData.m_lControlBlockSize;
    m_Master.SetTarget(0.0f, m_lShutdownLeft);
    m_bShuttingDown = true;
    Changed();
}

// Both tests are needed: m_bSounding still holds for inputs that were switched off but are fading,
// and the activity shows an input that was switched on since the last EndCall.
bool CMixer::Rests() const
{
    return !m_bSounding &&
           std::none_of(m_vInputs.begin(), m_vInputs.end(), [](const TInput& in) { return in.m_bActive.Get(); });
}

bool CMixer::GetSignal()
{
    if (Rests())
        return false;
    // -1 alone doesn't mean the end, because m_lShutdownLeft also has that value before the first
    // Start.
    return m_lShutdownLeft >= 0 || !m_bShuttingDown;
}

void CMixer::TickleMemory() { TickleMemoryRange(m_vInputs.data(), m_vInputs.size() * sizeof(TInput)); }

bool CMixer::UpdatePanner()
{
    // The plain read spares the exchange in calls without a change. The flag is cleared before the
    // settings are read, so one that changes meanwhile raises it again for the next call.
    if (!m_pPanner || !m_bPannerChanged || !m_bPannerChanged.Exchange(false))
        return false;
    m_pPanner->SetLfeLevel(m_fLfeLevel);
    m_pPanner->SetCenterLevel(m_fCenterLevel);
    m_pPanner->SetLevelMode(CSurroundGain::TLevelMode(m_eLevelMode.Get()));
    m_pPanner->SetUnityScale(m_bCompensated);
    m_pPanner->SetSeparation(m_bSeparation, m_fSeparationFront, m_fSeparationRear, m_fSeparationDepth);
    m_pPanner->SetChannelActivity(m_lOutputMask);
    ++m_uPannerVersion; // all inputs' gains are out of date
    return true;
}

// Surround: brings a pan into the half circles to the left and right of the front
float CMixer::WrapPan(float fPan) const
{
    // Half a circle in units of pan. At an angle of 90 it is 2, so a pan of 3, or 270 degrees,
    // becomes 3 - 4 * round(0.75) = -1, or -90 degrees. An angle of 0 gives infinity, and the pan
    // stays as it is.
    const float fHalf = 180.0f / std::abs(m_fPanAngle);
    return std::abs(fPan) > fHalf ? fPan - 2.0f * fHalf * std::round(fPan / (2.0f * fHalf)) : fPan;
}

bool CMixer::TakeChanges(TInput& in, long lGlide)
{
    const bool bActive = in.m_bActive;
    bool bChanged = false;
    // Compares with the target and not with the present value, so setting the same value again
    // doesn't restart a running glide.
    const auto arm = [&](TLinearRamp& ramp, float fTarget) {
        if (ramp.m_fTarget == fTarget)
            return false;
        ramp.SetTarget(fTarget, lGlide);
        return bChanged = true;
    };
    // An inactive input is a level of 0 to glide to, so switching it on or off doesn't click.
    arm(in.m_Level, bActive ? in.m_fLevel.Get() : 0.0f);
    if (m_vOutputs.size() == 2) {
        arm(in.m_Pan, in.m_fPan);
    } else if (m_vOutputs.size() > 2) {
        arm(in.m_Diversity, in.m_fDiversity);
        // With a half circle of 1, going from 0.9 to -0.9 is a difference of -1.8, which wraps to
        // 0.2: the pan moves on across the back. The increment has to be replaced after SetTarget,
        // and AimSurround wraps the pan when it passes the limit.
        if (arm(in.m_Pan, WrapPan(in.m_fPan)) && lGlide > 0) // the shorter way round
            in.m_Pan.m_fIncrement = WrapPan(in.m_Pan.m_fTarget - in.m_Pan.m_fCurrent) / float(lGlide);
    }
    // On a jump the ramps end at once. Slot 0 becomes 0 for a fade-in, so that the first control
    // block rises from silence; otherwise AimGains overwrites it with the first computed gain.
    if (m_bJump) {
        in.m_Level.Finish();
        in.m_Pan.Finish();
        in.m_Diversity.Finish();
        in.m_lFadeLeft = 0;
        in.m_eState = bActive ? kOn : kSilent;
        if (m_bFadeIn || !bActive)
            for (auto& aGain : in.m_aaGain)
                aGain[0] = 0.0f;
    } else if (bChanged && std::max(lGlide, 1L) > in.m_lFadeLeft) {
        in.m_lFadeLeft = std::max(lGlide, 1L); // even a jump to silence glides over one control block
        in.m_eState = kFading;
    }
    // Wired modulation counts as movement even if its values are constant, because the gains must
    // then be computed for each control block.
    const auto moves = [](const TLinearRamp& ramp) { return ramp.m_fCurrent != ramp.m_fTarget; };
    return bChanged || moves(in.m_Level) || moves(in.m_Pan) || moves(in.m_Diversity) || in.m_pLevelMod != m_pNullBuf ||
           in.m_pPanMod != m_pNullBuf || in.m_pDiversityMod != m_pNullBuf;
}

void CMixer::CalcSurround(TInput& in, float fPan, float fDiversityMod)
{
    const float fAzimuth = m_fPanAngle * fPan;
    const float fDiversity = std::clamp(in.m_Diversity.m_fCurrent + fDiversityMod, 0.0f, 1.0f);
    // Skips the panner while nothing has changed. The initial m_fLastDiversity of -1 can't match a
    // value limited to 0 to 1, so the first call computes.
    if (in.m_uPannerVersion == m_uPannerVersion && in.m_fLastAzimuth == fAzimuth && in.m_fLastDiversity == fDiversity)
        return;
    in.m_uPannerVersion = m_uPannerVersion;
    in.m_fLastAzimuth = fAzimuth;
    in.m_fLastDiversity = fDiversity;
    // Such an input ignores pan and diversity. Without an LFE channel it is panned like the
    // others.
    if (in.m_bLfeOnly && m_pPanner->GetLfeChannel() >= 0) {
        std::fill_n(in.m_aAimedGains, kMaxOutputs, 0.0f);
        in.m_aAimedGains[m_pPanner->GetLfeChannel()] = 1.0f;
        return;
    }
    m_pPanner->SetAzimuth(fAzimuth);
    m_pPanner->SetDiversity(fDiversity);
    m_pPanner->CalcSurroundGain(1.0f, in.m_aAimedGains);
}

// One or two outputs: eight control blocks at once
void CMixer::AimStereo(TInput& in, long lFrames, long lBlock, long lStride, long lModIndex)
{
    const auto at = [](const TLinearRamp& r, TFloat8 vFrames) { // the ramp's value after some more frames
        // Reads the ramp without advancing it, since all inputs need the same stretch of the
        // master. From its end on the ramp gives the target exactly.
        if (r.m_lCounter >= r.m_lLength)
            return Splat8(r.m_fTarget);
        const TFloat8 vCounter = vFrames + float(r.m_lCounter);
        return vCounter < float(r.m_lLength) ? r.m_fStart + r.m_fIncrement * vCounter : Splat8(r.m_fTarget);
    };
    const auto clamp01 = [](TFloat8 v) {
        v = v > 0.0f ? v : TFloat8{};
        return v < 1.0f ? v : Splat8(1.0f);
    };
    for (long lFrom = 0, k = 0; lFrom < lFrames; lFrom += 8 * lBlock, k += 8, lModIndex += 8 * lStride) {
        // Limits how many modulation values are read: 40 frames in blocks of 16 have three. The
        // stores below do write eight each time, which fits because kRun is a multiple of 8 and
        // slot 0 is left out.
        const long lCount = std::min((lFrames - lFrom + lBlock - 1) / lBlock, 8L);
        TFloat8 vEnd = float(lFrom) + float(lBlock) * kCountTo8;
        vEnd = vEnd < float(lFrames) ? vEnd : Splat8(float(lFrames));
        const TFloat8 vMod =
            in.m_fModOffset.Get() + in.m_fModScale.Get() * LoadSome(in.m_pLevelMod + lModIndex, lStride, lCount);
        const TFloat8 vGain = vMod * at(m_Master, vEnd) * at(in.m_Level, vEnd);
        if (m_vOutputs.size() == 1) {
            Store8(in.m_aaGain[0] + 1 + k, vGain);
            continue;
        }
        const TFloat8 vPan =
            at(in.m_Pan, vEnd) + in.m_fKeyPanStart + LoadSome(in.m_pPanMod + lModIndex, lStride, lCount);
        // Maps a pan of -1 to 1 onto 0 to 1. A pan of 0.5 gives p = 0.75, so left gets 1 - 0.5625
        // = 0.4375 and right 1 - 0.0625 = 0.9375. FindStill uses the same law; they must agree, or
        // the gains step when the path changes.
        const TFloat8 p = clamp01(vPan * 0.5f + 0.5f);
        Store8(in.m_aaGain[0] + 1 + k, vGain * (1.0f - p * p));
        Store8(in.m_aaGain[1] + 1 + k, vGain * (1.0f - (1.0f - p) * (1.0f - p)));
    }
    // Only now, because the loop computes its positions from the counters at the start of the run.
    in.m_Level.AdvanceExactly(lFrames);
    in.m_Pan.AdvanceExactly(lFrames);
}

void CMixer::AimSurround(TInput& in, long lFrames, long lBlock, long lStride, long lModIndex)
{
    // A copy, so that each input sees the master from the same position; AimGains advances the
    // real one afterwards.
    TLinearRamp master = m_Master;
    for (long lFrom = 0, k = 1; lFrom < lFrames; lFrom += lBlock, ++k, lModIndex += lStride) {
        const long n = std::min(lBlock, lFrames - lFrom);
        // Dividing by the frames that remain makes the glide linear: with 48 left and blocks of 16
        // the shares are 1/3, 1/2 and 1. With no glide left the share is 1, and the aimed gains
        // apply at once.
        const float fShare = float(n) / float(std::max(m_lPannerGlide - lFrom, n)); // of the way to m_aAimedGains
        const float fGain = (in.m_fModOffset + in.m_fModScale * in.m_pLevelMod[lModIndex]) * master.AdvanceExactly(n) *
                            in.m_Level.AdvanceExactly(n);
        in.m_Pan.m_fCurrent = WrapPan(in.m_Pan.AdvanceExactly(n));
        in.m_Diversity.AdvanceExactly(n);
        // Without a panner the aimed gains stay 0, hence the silence.
        if (m_pPanner)
            CalcSurround(in, in.m_Pan.m_fCurrent + in.m_fKeyPanStart + in.m_pPanMod[lModIndex],
                         in.m_pDiversityMod[lModIndex]);
        for (size_t j = 0; j < m_vOutputs.size(); ++j) {
            float& f = in.m_aGlidingGains[j];
            f = fShare < 1.0f ? f + fShare * (in.m_aAimedGains[j] - f) : in.m_aAimedGains[j];
            in.m_aaGain[j][k] = fGain * f;
        }
    }
}

// Renders frames of some control blocks, whose gains are known
void CMixer::Render(long lFrom, long lFrames, long lBlock, long lStride, long lOffset)
{
    // Two outputs at a time; all at once with a stride, or if an output may be an input of the next ones
    const size_t uOutputs = m_vOutputs.size(), uAtOnce = lStride == 1 && !m_bInPlace ? 2 : kMaxOutputs;
    const long lBlocks = (lFrames + lBlock - 1) / lBlock;
    for (size_t j = 0; j < uOutputs; j += uAtOnce) {
        const size_t uCount = std::min(uAtOnce, uOutputs - j);
        m_vHeard.clear();
        // A call or run of one block whose gains are the same at both ends needs no interpolation.
        // An input without a buffer doesn't count.
        bool bStill = lBlocks == 1;
        for (const TInput* pInput : m_vMixed) {
            bool bHeard = false;
            for (size_t o = j; o < j + uCount && pInput->m_pBuffer != m_pNullBuf; ++o) {
                const float* pGain = pInput->m_aaGain[o];
                bStill = bStill && pGain[0] == pGain[1];
                // Looks at the start gain as well, so an input that fades to 0 in this run is
                // still mixed.
                for (long k = 0; k <= lBlocks && !bHeard; ++k)
                    bHeard = pGain[k] != 0.0f;
            }
            if (bHeard)
                m_vHeard.push_back({ pInput->m_pBuffer, pInput->m_aaGain[j] });
        }
        // Runs even if no input is heard, because the outputs' old content has to be scaled by
        // m_fImpose. 1 + kRun is the distance between the gains of two successive outputs.
        MixFrames(m_vHeard, 1 + kRun, { m_vOutputs.data() + j, uCount },
                  { lOffset + lFrom * lStride, lStride, lFrames, lBlock }, m_fImpose, bStill);
    }
}

// Takes over what was set since the last call. True: the gains may move in this one.
bool CMixer::BeginCall()
{
    // ProcessGroup keeps the present gains in m_Still only. They have to return to slot 0 before
    // anything else reads it, or the gains would jump back to older ones.
    if (std::exchange(m_Still.m_lWiring, 0))
        for (size_t j = 0; j < m_vOutputs.size(); ++j)
            m_vInputs[0].m_aaGain[j][0] = m_Still.m_aaGain[j][0];
    if (m_bRewired) {
        m_bRewired = false;
        m_bInPlace = std::any_of(m_vInputs.begin(), m_vInputs.end(), [this](const TInput& in) {
            return std::find(m_vOutputs.begin(), m_vOutputs.end(), in.m_pBuffer) != m_vOutputs.end();
        });
    }
    const long lGlide = m_bJump ? 0 : m_lSmoothing.Get();
    // UpdatePanner comes first so that a jump can't keep it from running.
    const bool bPanner = UpdatePanner() || m_bJump;
    if (bPanner)
        m_lPannerGlide = lGlide;
    bool bMoves = bPanner || m_lPannerGlide > 0 || m_bShuttingDown; // false: the whole call is one step
    if (m_Still.m_bChanged.Take() || m_bInputsMove) { // settings that change while they are read count in the next call
        m_bInputsMove = false;
        m_vMixed.clear();
        for (TInput& in : m_vInputs) {
            // TakeChanges stands before the || because it must run for every input, even once one
            // is known to move.
            m_bInputsMove = TakeChanges(in, lGlide) || m_bInputsMove;
            if (in.m_eState != kSilent)
                m_vMixed.push_back(&in);
        }
        bMoves = bMoves || m_bInputsMove;
    }
    if (const float fMaster = m_fMasterLevel * m_fCompensation; !m_bShuttingDown && m_Master.m_fTarget != fMaster)
        m_Master.SetTarget(fMaster, lGlide);
    m_bGainsJump = m_bJump && !m_bFadeIn; // the first control block starts at its gains
    m_bJump = false;
    // The extra control block covers a master change without a glide: with counter and length at 0
    // and blocks of 16, 0 < 16 still holds, so the change takes one control block and not the
    // whole call.
    return bMoves || m_Master.m_lCounter < m_Master.m_lLength + m_pProcData.m_lControlBlockSize;
}

// The gains at the ends of the next control blocks, kRun at most
void CMixer::AimGains(long lFrames, long lBlock, long lStride, long lModIndex)
{
    // Cleared at once, so that only the first run of a call starts at its end gains.
    const bool bJump = std::exchange(m_bGainsJump, false);
    for (TInput* pInput : m_vMixed) {
        if (m_vOutputs.size() <= 2)
            AimStereo(*pInput, lFrames, lBlock, lStride, lModIndex);
        else
            AimSurround(*pInput, lFrames, lBlock, lStride, lModIndex);
        if (bJump)
            for (auto& aGain : pInput->m_aaGain)
                aGain[0] = aGain[1];
    }
    // After the loop, since every input has read the master from its old position.
    m_Master.AdvanceExactly(lFrames);
    m_lPannerGlide = std::max(m_lPannerGlide - lFrames, 0L);
    if (m_bShuttingDown && (m_lShutdownLeft -= lFrames) < 1)
        m_lShutdownLeft = -1;
}

// Must follow the mixing of these blocks, which still needs the old slot 0 as its starting gain.
void CMixer::ArriveAtGains(long lBlocks)
{
    for (TInput* pInput : m_vMixed)
        for (size_t j = 0; j < m_vOutputs.size(); ++j)
            pInput->m_aaGain[j][0] = pInput->m_aaGain[j][lBlocks];
}

void CMixer::EndCall()
{
    m_bSounding = false;
    for (TInput* pInput : m_vMixed) {
        if (pInput->m_eState == kFading) {
            // Makes the next BeginCall go through the inputs once more, so that one that has
            // become silent leaves m_vMixed.
            m_bInputsMove = true;
            // Counts whole calls: a fade of 480 frames in calls of 128 leaves 352, 224, 96 and
            // -32, and so ends with the fourth.
            if ((pInput->m_lFadeLeft -= m_pProcData.m_lFrames) <= 0)
                pInput->m_eState = pInput->m_bActive ? kOn : kSilent;
        }
        m_bSounding = m_bSounding || pInput->m_eState != kSilent;
    }
}

// Whether the voices lie side by side in the same buffers and add to what the outputs hold: then one vector serves all
bool CMixer::IsLaneGroup(long lCount, ICGen** ppNodes) const
{
    // The level modulation must be shared because ProcessGroup reads it through one pointer. The
    // pan modulation may differ: ProcessLanes has each mixer read its own, and a voice that has
    // one doesn't become still.
    const bool bInPlace = std::find(m_vOutputs.begin(), m_vOutputs.end(), m_vInputs[0].m_pBuffer) != m_vOutputs.end();
    return !bInPlace && std::all_of(ppNodes, ppNodes + lCount, [this](ICGen* p) {
        const CMixer& mixer = *static_cast<CMixer*>(p);
        return mixer.m_lUsed && mixer.m_vInputs.size() == 1 && mixer.m_vOutputs.size() <= 2 &&
               mixer.m_fImpose == 1.0f && mixer.m_vInputs[0].m_pBuffer == m_vInputs[0].m_pBuffer &&
               mixer.m_vOutputs.size() == m_vOutputs.size() &&
               mixer.m_vInputs[0].m_pLevelMod == m_vInputs[0].m_pLevelMod &&
               mixer.m_vOutputs.front() == m_vOutputs.front() && mixer.m_vOutputs.back() == m_vOutputs.back();
    });
}

// Mixes four voices into one or two outputs, whose gains are the halves of the vectors
static inline void MixLanes(const float* pIn, float* pLeft, float* pRight, long lFrom, long lFrames, TFloat8 vGain,
                            TFloat8 vStep)
{
    const auto left = [](TFloat8 v) { return __builtin_shufflevector(v, v, 0, 1, 2, 3, 0, 1, 2, 3); };
    const auto right = [](TFloat8 v) { return __builtin_shufflevector(v, v, 4, 5, 6, 7, 4, 5, 6, 7); };
    const auto mix2 = [&](float* pOut, long i, TFloat8& vTwo, TFloat8 vTwoSteps) {
        Store8(pOut + i, Load8(pOut + i) + vTwo * Load8(pIn + i));
        vTwo += vTwoSteps;
    };
    const auto mix = [&](float* pOut, long i, TFloat8& vTwo, TFloat8 vOneStep) {
        Store4(pOut + i, Load4(pOut + i) + __builtin_shufflevector(vTwo, vTwo, 0, 1, 2, 3) * Load4(pIn + i));
        vTwo += vOneStep;
    };

    // A vector holds two frames of four voices, one and two steps after the start. The last frame
    // therefore lands on the target gain.
    const TFloat8 vFrame = { 1.0f, 1.0f, 1.0f, 1.0f, 2.0f, 2.0f, 2.0f, 2.0f };
    const TFloat8 vStepL = left(vStep), vStepR = right(vStep), vStepL2 = vStepL + vStepL, vStepR2 = vStepR + vStepR;
    TFloat8 vL = left(vGain) + vFrame * vStepL, vR = right(vGain) + vFrame * vStepR;
    // Positions count floats, four per frame. 18 frames from 0 end at 72; the fast loop stops at
    // 64, and two single frames follow.
    const long lEnd = 4 * (lFrom + lFrames), lFours = lEnd - 4 * (lFrames & 3);
    for (long i = 4 * lFrom; i < lFours; i += 16) { // four frames
        mix2(pLeft, i, vL, vStepL2);
        mix2(pLeft, i + 8, vL, vStepL2);
        if (pRight) {
            mix2(pRight, i, vR, vStepR2);
            mix2(pRight, i + 8, vR, vStepR2);
        }
    }
    for (long i = lFours; i < lEnd; i += 4) {
        mix(pLeft, i, vL, vStepL);
        if (pRight)
            mix(pRight, i, vR, vStepR);
    }
}

// A group call of one to four voices, which is short while only the envelopes move
template <bool kFull> inline void CMixer::ProcessGroup(long lCount, ICGen** ppNodes)
{
    const auto still = [=](long i) -> TStill& { return static_cast<CMixer*>(ppNodes[i])->m_Still; };
    const long lLanes = kFull ? 4 : lCount, lWiring = m_Still.m_lWiring;
    TFloat8 av[4] = {}; // present gains, gains without modulation, and gains to add per modulation
#pragma GCC unroll 4    // keeps them in registers
    for (long i = 0; i < lLanes; ++i) {
        // Nothing has been modified up to here, so the longer path can start afresh. The flag is
        // read but not taken, since that path needs it. SetUsed raises it too, which is why
        // m_lUsed isn't tested here.
        if (still(i).m_bChanged || still(i).m_lWiring != lWiring || !lWiring)
            return ProcessMoving(4, lCount, ppNodes);
        // Loads the rows of both outputs at once. After the transposition each vector holds one
        // kind of value for all voices, left in the lower half and right in the upper. Lanes
        // without a voice stay 0 and add nothing.
        av[i] = Load8(still(i).m_aaGain[0]);
    }
    Transpose4(av);
    const TStill::TBuffers buffers = m_Still.m_Buffers;
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    for (long lFrom = 0, k = 0; lFrom < lFrames; lFrom += lBlock, ++k) {
        const long n = std::min(lBlock, lFrames - lFrom);
        const TFloat4 vMod = Load4(buffers.m_pLevelMod + 4 * k);
        const TFloat8 vTarget = av[1] + av[2] * Join8(vMod, vMod);
        MixLanes(buffers.m_pIn, buffers.m_pLeft, buffers.m_pRight, lFrom, n, av[0],
                 (vTarget - av[0]) * (1.0f / float(n)));
        av[0] = vTarget;
    }
#pragma GCC unroll 4
    for (long i = 0; i < lLanes; ++i)
        for (long j = 0; j < 2; ++j)
            still(i).m_aaGain[j][0] = av[0][4 * j + i];
}

// After a call of ProcessLanes: finds out whether the next calls can be short, and prepares them
void CMixer::FindStill()
{
    const TInput& in = m_vInputs[0];
    const auto rests = [](const TLinearRamp& ramp) {
        return ramp.m_fCurrent == ramp.m_fTarget && ramp.m_lCounter >= ramp.m_lLength;
    };
    // A resting mixer counts as still too, so silent voices don't keep the group on the longer
    // path.
    const bool bStill =
        m_fImpose == 1.0f && (Rests() || (!m_bShuttingDown && in.m_eState == kOn && in.m_pPanMod == m_pNullBuf &&
                                          rests(m_Master) && rests(in.m_Level) && rests(in.m_Pan)));
    const bool bStereo = m_vOutputs.size() == 2;
    const float fGain = m_Master.m_fCurrent * in.m_Level.m_fCurrent;
    const float p = std::clamp((in.m_Pan.m_fCurrent + in.m_fKeyPanStart) * 0.5f + 0.5f, 0.0f, 1.0f);
    const float aGain[2] = { bStereo ? fGain * (1.0f - p * p) : fGain, fGain * (1.0f - (1.0f - p) * (1.0f - p)) };
    m_Still.m_lWiring = bStill ? m_lWiring : 0;
    for (long j = 0; j < 2; ++j) {
        m_Still.m_aaGain[j][0] = in.m_aaGain[j][0];
        // Splits the gain so that one multiplication and one addition remain per control block: a
        // gain of 0.5 with offset 0.2 and scale 0.8 gives 0.1 and 0.4, and a modulation of 0.5
        // then yields 0.3.
        m_Still.m_aaGain[j][1] = aGain[j] * in.m_fModOffset;
        m_Still.m_aaGain[j][2] = aGain[j] * in.m_fModScale;
    }
    m_Still.m_Buffers = { in.m_pBuffer, in.m_pLevelMod, m_vOutputs[0], bStereo ? m_vOutputs[1] : nullptr };
}

void CMixer::ProcessLanes(long lCount, ICGen** ppNodes)
{
    const long lFrames = m_pProcData.m_lFrames, lBlock = m_pProcData.m_lControlBlockSize;
    bool abRests[4];
    for (long i = 0; i < lCount; ++i) {
        CMixer& mixer = *static_cast<CMixer*>(ppNodes[i]);
        // The taken flag is remembered in m_bInputsMove, because a resting mixer skips BeginCall
        // and would otherwise lose the change.
        if (mixer.m_Still.m_bChanged.Take()) // before the settings are read: later changes count in the next call
            mixer.m_bInputsMove = true;
        abRests[i] = mixer.Rests(); // settings that change meanwhile wait until the mixer sounds again
        if (!abRests[i])
            mixer.BeginCall();
    }
    for (long lFrom = 0, k = 0; lFrom < lFrames; lFrom += lBlock, ++k) {
        // The mask works as a remainder because kRun is a power of two. g is the block's place in
        // the present run.
        const long n = std::min(lBlock, lFrames - lFrom), g = k & (kRun - 1);
        TFloat8 vGain = {}, vTarget = {};
        for (long i = 0; i < lCount; ++i) {
            CMixer& mixer = *static_cast<CMixer*>(ppNodes[i]);
            if (abRests[i])
                continue;
            if (g == 0)
                mixer.AimGains(std::min(kRun * lBlock, lFrames - lFrom), lBlock, 4, i + 4 * k);
            for (long j = 0; j < long(m_vOutputs.size()) && !mixer.m_vMixed.empty(); ++j) {
                vGain[4 * j + i] = mixer.m_vInputs[0].m_aaGain[j][g];
                vTarget[4 * j + i] = mixer.m_vInputs[0].m_aaGain[j][g + 1];
            }
            // At the end of a run or of the call, after this block's gains have been copied to the
            // vectors.
            if (g == kRun - 1 || lFrom + n == lFrames)
                mixer.ArriveAtGains(g + 1);
        }
        MixLanes(m_vInputs[0].m_pBuffer, m_vOutputs[0], m_vOutputs.size() == 2 ? m_vOutputs[1] : nullptr, lFrom, n,
                 vGain, (vTarget - vGain) * (1.0f / float(n)));
    }
    for (long i = 0; i < lCount; ++i) {
        CMixer& mixer = *static_cast<CMixer*>(ppNodes[i]);
        mixer.m_lWiring = m_lWiring; // IsLaneGroup found them wired alike
        mixer.EndCall();
        mixer.FindStill();
    }
}

void CMixer::Process(long lStride, long lCount, ICGen** ppNodes)
{
    // The short path needs one to four voices interleaved with a stride of 4. A full group has its
    // own instance, whose loops have a fixed count.
    if (!ppNodes || lStride != 4 || lCount < 1 || lCount > 4)
        ProcessMoving(lStride, lCount, ppNodes);
    else if (lCount == 4)
        ProcessGroup<true>(lCount, ppNodes);
    else
        ProcessGroup<false>(lCount, ppNodes);
}

void CMixer::ProcessMoving(long lStride, long lCount, ICGen** ppNodes)
{
    const long lFrames = m_pProcData.m_lFrames;
    if (!m_lUsed || lFrames < 1)
        return;
    if (ppNodes && lStride == 4 && lCount >= 1 && lCount <= 4 && IsLaneGroup(lCount, ppNodes))
        return ProcessLanes(lCount, ppNodes);
    const long lOffset = RunGroup(lStride, lCount, ppNodes);
    if (Rests()) {
        m_vMixed.clear(); // no inputs: only what the outputs hold
        Render(0, lFrames, lFrames, lStride, lOffset);
        return;
    }
    // If nothing moves, the whole call is one control block, and the loop below runs once.
    const long lBlock = BeginCall() ? m_pProcData.m_lControlBlockSize : lFrames;
    for (long lFrom = 0, k = 0; lFrom < lFrames; lFrom += kRun * lBlock, k += kRun) {
        const long n = std::min(kRun * lBlock, lFrames - lFrom);
        AimGains(n, lBlock, lStride, lOffset + k * lStride);
        Render(lFrom, n, lBlock, lStride, lOffset);
        // Rounded up, as the last block may be shorter: 40 frames in blocks of 16 end at slot 3.
        ArriveAtGains((n + lBlock - 1) / lBlock);
    }
    EndCall();
}
}
