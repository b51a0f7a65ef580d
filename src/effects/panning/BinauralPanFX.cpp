/*
 * Places each input around the listener by filtering it with one response for each ear, and moves
 * it in steps of 256 frames. OnProcess cuts the sound at the step borders, and NextStep takes over
 * the settings there. Move then advances the ramps for angle, radius and stereo base, and
 * PlaceSource turns the new position into filter responses and a travel delay. With Doppler on,
 * DelaySource runs each input through its delay line before the filter; otherwise the filter reads
 * the input directly. Reset must make the next step a first one, so that the sources start in
 * place instead of travelling there.
 */
#include "effects/panning/BinauralPanFX.h"
#include <algorithm>
#include <cmath>
#include <stdexcept>

inline namespace vxdsp {

static constexpr float kSound = 340.0f;     // metres a second
// At 48 kHz these are 0.67 ms or about 23 cm of way, the most by which an ear can be earlier.
static constexpr float kBaseDelay = 32.0f;  // samples by which every response is late, so that an ear can be earlier
static constexpr float kLongestWay = 20.0f; // metres
static constexpr double kSoftTime = 0.003;  // seconds
static constexpr float kJitterTime = 0.25f; // seconds from one end to the middle, at the fastest

// m_Filter's length comes from KeptLength, which reads m_Data, so m_Data must stay declared before
// m_Filter. With responses of 512 frames and a detail of 0.25 it is 128.
CBinauralPanFX::CBinauralPanFX(float fFs, long lInputs, float fMostDetail, float const* pfAzimuths,
                               float const* pfElevations)
    : CBasicFX(fFs, lInputs, 2, nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 1L), m_Data(fFs),
      m_Filter(m_ProcData, CFIRFilter::kMatrix, lInputs, 2, KeptLength(fMostDetail)),
      m_vResponse(size_t(m_Data.Measured().m_lLength)), m_Start(CGlide::Frames(10.0f, fFs), 1.0f)
{
    m_Filter.SetAutoScaleMode(CFIRFilter::kNone);
    // A new response can come with every step, so its fade takes just one step.
    m_Filter.SetFadeLength(kStep);
    m_Filter.SetUpdateInterval(0);
    for (long i = 0; i < lInputs; ++i) {
        m_vpSources.push_back(std::make_unique<TSource>(m_ProcData, long(kLongestWay / kSound * fFs)));
        TSource& source = *m_vpSources.back();
        // LFE channels stay at the common position. The angles are copied, so the arrays are
        // needed only during construction.
        if (pfAzimuths && !IsLFEChannel(pfAzimuths[i])) {
            source.m_fAzimuth = pfAzimuths[i];
            source.m_fElevation = pfElevations[i];
        }
        // The line keeps using these buffers; each source has its own heap block, so they don't
        // move when the vector grows.
        source.m_Line.SetInput(0, source.m_aIn);
        source.m_Line.SetOutput(0, source.m_aDelayed);
        source.m_Line.SetPosModulation(1.0f);
        source.m_Line.SetAmpModAngle(90.0f); // the first modulation alone
    }
}

void CBinauralPanFX::Reset()
{
    m_Filter.Reset();
    for (auto& pSource : m_vpSources)
        pSource->m_Line.Reset();
    m_Random = {};
    m_fJitter = 0.0f;
    // No frames left makes the next OnProcess call NextStep at once, and m_bFirst makes that step
    // jump.
    m_lLeft = 0;
    m_bFirst = true;
}

long CBinauralPanFX::OnProcess(TProcessInfo* pInfo)
{
    for (long lDone = 0, n; lDone < pInfo->m_lFrames; lDone += n) {
        if (m_lLeft == 0 || m_Pan.m_bDoppler != m_Heard.m_bDoppler) // m_bDoppler changes while the output is muted
            NextStep();
        // A call with 300 frames at the start of a step runs 256 and then 44, and leaves 212 for
        // the next call. No piece is longer than the buffers in TSource.
        n = std::min(pInfo->m_lFrames - lDone, m_lLeft);
        m_lLeft -= n;
        m_ProcData.BeginBlock(n);
        const TRamp start = m_Start.To(1.0f, n);
        for (long i = 0; i < m_lNumInputs; ++i) {
            TSource& source = *m_vpSources[i];
            start.Scale(pInfo->m_ppInputs[i] + lDone, source.m_aIn, n);
            if (m_Heard.m_bDoppler)
                DelaySource(source, n);
            m_Filter.SetInput(i, m_Heard.m_bDoppler ? source.m_aDelayed : source.m_aIn);
        }
        for (long c = 0; c < 2; ++c)
            m_Filter.SetOutput(c, pInfo->m_ppOutputs[c] + lDone);
        m_Filter.Process(1, 0, nullptr);
    }
    return pInfo->m_lFrames;
}

void CBinauralPanFX::DelaySource(TSource& source, long lFrames)
{
    float aDelays[kStep];
    source.m_Delay.Next(lFrames).Write(aDelays, lFrames);
    const double dShare = 1.0 / (kSoftTime * double(m_fFs));
    for (long i = 0; i < lFrames; ++i) {
        // A one-pole low-pass rounds the glide's corners. At 48 kHz dShare is 1/144, so each frame
        // closes that part of the gap.
        source.m_dSoftDelay += dShare * (double(aDelays[i]) - source.m_dSoftDelay);
        aDelays[i] = float(source.m_dSoftDelay);
    }
    std::fill_n(source.m_aDelayed, lFrames, 0.0f);
    // aDelays is local, so the line must be processed before this method returns.
    source.m_Line.SetModulation(0, aDelays);
    source.m_Line.Process();
}

void CBinauralPanFX::NextStep()
{
    m_lLeft = kStep;
    const bool bFirst = std::exchange(m_bFirst, false);
    if (m_Pan.m_bDoppler != m_Heard.m_bDoppler) { // what is on its way came at other times
        for (auto& pSource : m_vpSources)
            pSource->m_Line.Reset();
        m_Filter.Reset();
        // Fades in from silence after the lines were emptied, but the very first step starts at
        // full level.
        m_Start.JumpTo(bFirst ? 1.0f : 0.0f);
    }
    const bool bOtherKind = m_Pan.m_Plane.m_bSphere != m_Heard.m_Plane.m_bSphere;
    // Angle and radius mean another place on the other kind of plane. While Doppler is off, the
    // delays stand still, so they must jump to the present distance when it comes on.
    const bool bJump = bFirst || bOtherKind || (m_Pan.m_bDoppler && !m_Heard.m_bDoppler);
    // Must be compared before m_Heard is overwritten below.
    const bool bOtherPlane = !(m_Pan.m_Plane == m_Heard.m_Plane) || m_Pan.m_fDetail != m_Heard.m_fDetail;
    m_Heard = m_Pan;

    if (m_Pan.m_fJitter != 0.0f) { // wanders by chance, and turns back at both ends
        // At 48 kHz a step adds the random number times 0.021. A value of 1.01 is turned back to
        // 0.99, and -1.01 to -0.99.
        m_fJitter += m_Random() * float(kStep) / (kJitterTime * m_fFs);
        if (std::abs(m_fJitter) > 1.0f)
            m_fJitter = std::copysign(2.0f, m_fJitter) - m_fJitter;
    }
    // Move stands first in the condition because it must advance the ramps in every step, even if
    // the plane has changed as well.
    if (!Move(m_Pan.m_fAngle + m_fJitter * m_Pan.m_fJitter, m_Pan.m_fRadius, bJump) && !bOtherPlane && !bJump)
        return;
    ++m_Filter.m_lUpdateLock;
    for (long i = 0; i < m_lNumInputs; ++i)
        PlaceSource(i, bJump);
    --m_Filter.m_lUpdateLock;
}

// Sets the course to a new position and moves on by one step. False: nothing moves.
bool CBinauralPanFX::Move(float fAngle, float fRadius, bool bJump)
{
    // bJump is captured by reference because the test for mirrored sources below can still set it.
    const auto set = [&bJump](TLinearRamp& ramp, float fTarget, float fFrames) {
        ramp.SetTarget(fTarget, bJump ? 0 : std::max(long(fFrames), 1L));
    };
    const float fStereoBase = m_lNumInputs == 2 ? m_Pan.m_fStereoBase : 0.0f;
    const float fTurn = std::abs(fAngle - m_fAngle);
    // Half a turn together with swapped stereo sides only mirrors the sources: they jump there instead of turning round
    bJump |= fTurn > 175.0f && fTurn < 185.0f && fStereoBase * m_StereoBase.m_fTarget < 0.0f &&
             std::abs(fStereoBase + m_StereoBase.m_fTarget) <= 50.0f;
    const auto isMoving = [](TLinearRamp const& ramp) { return ramp.m_fCurrent != ramp.m_fTarget; };
    bool bMoves = bJump;

    if (fAngle != m_fAngle || fRadius != m_Radius.m_fTarget || bJump) {
        const float fFromAngle = m_Angle.m_fCurrent * float(M_PI / 180.0), fToAngle = fAngle * float(M_PI / 180.0);
        const float fWay = std::hypot(fRadius * std::sin(fToAngle) - m_Radius.m_fCurrent * std::sin(fFromAngle),
                                      fRadius * std::cos(fToAngle) - m_Radius.m_fCurrent * std::cos(fFromAngle));
        const float fSize = m_Pan.m_Plane.m_fSize;
        // The time grows with the square of the size and is capped at 0.125 s. On a planar plane
        // of size 1, one degree at radius 1 takes 0.0044 s, about 209 frames at 48 kHz.
        const float fSeconds = m_Pan.m_Plane.m_bSphere
                                   ? 0.25f * fSize * fSize * fWay * float(2.0 * M_PI) * 110.0f / 360.0f
                                   : 0.25f * fSize * fSize * fWay * 0.5f * (fRadius + m_Radius.m_fCurrent);
        const float fFrames = m_fFs * std::min(fSeconds, 0.125f);
        // From 170 to -170 the target becomes 190, which is 20 degrees on instead of 340 back.
        if (fAngle != m_fAngle || bJump) // the shorter way round
            set(m_Angle, m_Angle.m_fCurrent + std::remainder(fAngle - m_Angle.m_fCurrent, 360.0f), fFrames);
        if (fRadius != m_Radius.m_fTarget || bJump)
            set(m_Radius, fRadius, fFrames);
        m_fAngle = fAngle;
    }
    if (fStereoBase != m_StereoBase.m_fTarget || bJump) // two turns a second
        set(m_StereoBase, fStereoBase, m_fFs * std::abs(fStereoBase - m_StereoBase.m_fCurrent) / 720.0f);

    // Tested before advancing, so the step that reaches the target still counts as a move and its
    // position gets its responses.
    for (TLinearRamp* pRamp : { &m_Angle, &m_Radius, &m_StereoBase })
        if (isMoving(*pRamp)) {
            pRamp->AdvanceExactly(kStep);
            bMoves = true;
        }
    return bMoves;
}

void CBinauralPanFX::PlaceSource(long lSource, bool bJump)
{
    TSource& source = *m_vpSources[lSource];
    // A base of 60 puts the first input at -30 and the second at +30 degrees.
    const float fSide = m_lNumInputs != 2 ? 0.0f : lSource ? 0.5f : -0.5f;
    SpatialPosition::Polar place =
        m_Pan.m_Plane.At(m_Angle.m_fCurrent + source.m_fAzimuth + fSide * m_StereoBase.m_fCurrent, m_Radius.m_fCurrent);
    place.m_fElevation += source.m_fElevation;

    const float fPerMetre = m_fFs / kSound, fMeasured = m_Data.Measured().m_fDistance;
    const bool bAsMeasured = std::abs(place.m_fDistance / fMeasured - 1.0f) < 0.001f;
    for (EEar eEar : { kLeftEar, kRightEar }) {
        TEarView view{ place };
        if (!bAsMeasured)
            view = ViewFromEar(place, eEar == kRightEar, fMeasured);
        // At 48 kHz a metre is 141 samples, so a way 5 cm longer makes this ear 7 samples later.
        const float fLater = bAsMeasured ? 0.0f : fPerMetre * (fMeasured + view.m_fPath - place.m_fDistance);
        m_Data.CalcInterpolatedIR(view.m_Direction, kBaseDelay + fLater, eEar, m_vResponse.data());
        // With less detail the response is cut at both ends
        const long lFirst = long((1.0f - m_Pan.m_fDetail) * kBaseDelay);
        m_Filter.SetIR(lSource, eEar, KeptLength(m_Pan.m_fDetail), long(kBaseDelay) - lFirst, &m_vResponse[lFirst],
                       view.m_fGain);
    }
    // The delay line adds one sample of its own. No source moves faster than half the speed of sound.
    const float fDelay = std::max(fPerMetre * place.m_fDistance - kBaseDelay - 1.0f, 0.0f);
    source.m_Delay.SetLength(std::max(kStep, long(2.0f * std::abs(fDelay - source.m_Delay.Value()))));
    source.m_Delay.Set(fDelay);
    if (bJump) {
        source.m_Delay.Jump();
        source.m_dSoftDelay = double(fDelay);
    }
}
}
