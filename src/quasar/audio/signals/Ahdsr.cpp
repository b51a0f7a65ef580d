/*
 * Renders an envelope block by block. trigger restarts the clock, release notes when the fall
 * begins, and each advance works out the level for a time slightly ahead, then draws a straight
 * line to it from the level at which the last block ended. The clock moves on by four points a
 * block, because a block's last point is where the next one begins.
 */
#include "quasar/audio/signals/Ahdsr.h"
#include <algorithm>
#include <bit>

namespace QuasarAudioLib2 {

void Ahdsr::trigger(bool bResetLevel)
{
    const float fLevel = bResetLevel ? 0.0f : m_fLevel;
    *this = {};
    m_fLevel = fLevel;
}

void Ahdsr::release(float fSeconds)
{
    m_fReleaseLevel = m_fLevel;
    m_dReleaseTime = m_dTime + double(fSeconds);
}

// Halving a float's exponent gives a root: approximated, linear between powers of two
static float FastRoot(float fX, int iHalvings)
{
    // With one halving, 1 stays 1 and 0.25 gives exactly 0.5, but 0.5 gives 0.75 instead of 0.707.
    // 0 gives a tiny positive number.
    constexpr int32_t kOne = 0x3f800000;
    return std::bit_cast<float>(kOne + ((std::bit_cast<int32_t>(fX) - kOne) >> iHalvings));
}

float Ahdsr::getYFromXAndShape(float fX, AhdsrShape eShape)
{
    switch (eShape) {
    case kShapeFourthRoot: return FastRoot(fX, 2);
    case kShapeSquareRoot: return FastRoot(fX, 1);
    case kShapeSquare: return fX * fX;
    case kShapeCube: return fX * fX * fX;
    default: return fX;
    }
}

void Ahdsr::advance(float fSampleRate, float fTempo, bool bSynced, const Settings& settings, float* pPoints)
{
    const float fPointSeconds = 16 / fSampleRate;
    const double dAhead = m_dTime + double(kQuasarBlockPoints * fPointSeconds);
    const auto t = float(dAhead);
    const float fHoldEnd = settings.m_fAttack + settings.m_fHold, fDecayEnd = fHoldEnd + settings.m_fDecay;
    float fLevel;
    float fShownTime = t;

    if (!isReleased() || m_dReleaseTime >= dAhead) {
        // The comparisons pass over a stage of length 0, so nothing is divided by 0.
        if (t < settings.m_fAttack) {
            fLevel = getYFromXAndShape(t / settings.m_fAttack, settings.m_eAttackShape);
        } else if (t < fHoldEnd) {
            fLevel = 1;
        } else if (t < fDecayEnd) {
            // The shape bends what is left of the way. Halfway through a squared decay to 0.4 a
            // quarter is left: 1 - 0.6 * 0.75 = 0.55.
            const float fLeft = getYFromXAndShape(1 - (t - fHoldEnd) / settings.m_fDecay, settings.m_eDecayShape);
            fLevel = 1 - (1 - settings.m_fSustain) * (1 - fLeft);
        } else {
            fLevel = settings.m_fSustain;
            fShownTime = fDecayEnd;
        }
        // While the release still lies ahead, its starting level follows the envelope.
        if (isReleased())
            m_fReleaseLevel = m_fLevel;
    } else {
        const auto fSince = float(dAhead - m_dReleaseTime);
        fLevel = settings.m_fRelease == 0 || fSince > settings.m_fRelease
                     ? 0.0f
                     : m_fReleaseLevel * getYFromXAndShape(1 - fSince / settings.m_fRelease, settings.m_eReleaseShape);
        fShownTime = fDecayEnd + fSince;
    }

    // The first block covers four fifths of the way to its level. Without an attack it begins at that level
    const bool bFirst = m_dTime == 0.0;
    const float fFrom = bFirst && settings.m_fAttack == 0 ? fLevel : m_fLevel;
    const float fStep = (fLevel - fFrom) * (bFirst ? 0.2f : 0.25f);
    for (int k = 0; k < kQuasarBlockPoints; ++k)
        pPoints[k] = fFrom + float(k) * fStep;
    m_fLevel = pPoints[4];
    m_dTime += double(4 * fPointSeconds);
    // A tempo of 60 shows 2 seconds as 1.
    m_fDisplayTime = bSynced ? fShownTime * fTempo / 120 : fShownTime;
}
}
