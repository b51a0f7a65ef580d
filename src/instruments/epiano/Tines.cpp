#include "instruments/epiano/Tines.h"
#include "dsp/oscillators/LaneGroup.h"
#include "framework/Smoothing.h"
#include "platform/LaneLimits.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using T = TTineTone;

static constexpr float kPi = 3.14159265f;
static constexpr float kSilence = 1e-6f;   // below it a key counts as silent
static constexpr float kInaudible = 1e-7f; // a single partial below it is left out
static constexpr float kHardStrike = 0.33f;

CTines::CTines(CProcData& procData)
    : m_fFs(procData.m_fFs), m_fStep(44100.0f / procData.m_fFs), m_Frames(size_t(kPiece * kLanes))
{
    m_afBend.fill(1.0f);
    Reset();
}

void CTines::Reset()
{
    m_aBanks.fill({});
    m_aiLane.fill(-1);
    m_lSounding = 0;
}

// 1 - cos of the resonator's angle per sample, computed so that it is exact for low keys, too. 0: silent.
float CTines::Turn(float fHz) const
{
    const double dHalf = std::sin(M_PI * double(fHz) / double(m_fFs));
    return fHz > 0.0f && fHz < 0.45f * m_fFs ? float(2.0 * dHalf * dHalf) : 0.0f;
}

void CTines::SetFilter(TFilter& filter, int iLane, float fHz, float fQ, float fGain)
{
    const float fDamping = 1.0f / std::clamp(fQ, 0.5f, 1000.0f);
    const float fHighest = std::min(20000.0f, 0.5f * m_fFs); // above it the sine falls again
    filter.m_vFreq[iLane] = std::min(2.0f * std::sin(kPi * std::clamp(fHz, 0.0f, fHighest) / m_fFs),
                                     2.0f - fDamping + 0.207f * fDamping * fDamping);
    filter.m_vDamping[iLane] = fDamping;
    filter.m_vGain[iLane] = fGain;
}

// The speed of a swing of constant width, as it changes with the frequency: with it the bar keeps its amplitude
static float Share(float fTurn) { return std::sqrt(fTurn / (2.0f - fTurn)); }

void CTines::SetBend(int iKey, float fFactor)
{
    m_afBend[iKey] = fFactor;
    const int iLane = m_aiLane[iKey];
    if (iLane < 0)
        return;
    TResonator& bar = m_aBanks[iLane / kLanes].m_aResonators[T::kBar];
    const int l = iLane % kLanes;
    const float fTurn = Turn(std::clamp(m_afHz[iKey] * fFactor, 1.0f, 10000.0f));
    if (bar.m_vTurn[l] > 0.0f && fTurn > 0.0f)
        bar.m_v1[l] *= Share(fTurn) / Share(bar.m_vTurn[l]);
    bar.m_vTurn[l] = fTurn;
}

int CTines::TakeLane()
{
    for (int b = 0; b < kBanks; ++b)
        if (m_aBanks[b].m_iUsed != 0xFF)
            return b * kLanes + std::countr_one(unsigned(m_aBanks[b].m_iUsed));
    for (int i = 0; i < kKeys; ++i) // an old sound, which is ending, gives way to a key
        if (TBank& bank = m_aBanks[i / kLanes]; m_aiLane[bank.m_aiKeys[i % kLanes]] != i) {
            Free(bank, i % kLanes);
            return i;
        }
    return -1; // each key has its lane
}

void CTines::Silence(TBank& bank, int iLane)
{
    for (TResonator& r : bank.m_aResonators)
        r.m_v1[iLane] = r.m_v2[iLane] = 0.0f;
    bank.m_Retired.m_v1[iLane] = bank.m_Retired.m_v2[iLane] = bank.m_vFade[iLane] = 0.0f;
    for (TFilter* p : { &bank.m_Thump, &bank.m_Coil })
        p->m_vBand[iLane] = p->m_vLow[iLane] = 0.0f;
    bank.m_vPush[iLane] = bank.m_vLast[iLane] = bank.m_vLeft[iLane] = bank.m_vRight[iLane] = 0.0f;
}

void CTines::Free(TBank& bank, int iLane)
{
    bank.m_iUsed &= ~(1 << iLane);
    if (int& iOfKey = m_aiLane[bank.m_aiKeys[iLane]]; iOfKey == int(&bank - m_aBanks.data()) * kLanes + iLane)
        iOfKey = -1;
    --m_lSounding;
    Silence(bank, iLane);
    bank.m_aHammers[iLane].m_bActive = false;
}

void CTines::StartHammer(THammer& hammer, T const& tone, float v) const
{
    hammer = { .m_bFirm = tone.m_bFirmHammer, .m_bActive = true, .m_iExponent = tone.m_iExponent };
    hammer.m_lDelay = tone.Delay(v, m_fFs);
    if (hammer.m_bFirm) {
        hammer.m_fTime = -1.0f;
        hammer.m_fEnd = 1.0f;
        hammer.m_fStep = tone.m_fContact > 0.0f ? 2000.0f / (m_fFs * tone.m_fContact) : 1.0f;
        hammer.m_fForce = tone.m_fForce * v * v;
        hammer.m_fFall = SmoothingWeight(tone.m_fSmoothing, m_fFs);
        return;
    }
    static constexpr float kLevels[] = { 1.0f, 2.0f, 1.37f, 1.14f, 1.0f, 1.0f, 1.0f };
    const float n = float(tone.m_iExponent), fSoft = std::clamp(tone.m_fSoft, 0.01f, 0.99f);
    const float fFall = std::clamp(tone.m_fHard * v * v + fSoft * (1.0f - v * v), 0.01f, 0.99f),
                fPeak = -n / std::log(fSoft), fSense = tone.m_fVelocity * v + 1.0f - tone.m_fVelocity;
    const float fGain = std::pow(28.0f, 1.0f - fSoft) * tone.m_fForce * kLevels[std::clamp(tone.m_iExponent, 0, 6)];
    hammer.m_fTime = hammer.m_fStep = m_fStep;
    hammer.m_fEnd = 5.0f * fPeak;
    // The force is scaled by the pulse's value where the soft pulse has its peak. Without a limit, a pulse much faster
    // than the soft one would become endlessly strong.
    const auto pulse = [=](float fTime) { return std::pow(fFall, fTime) * std::pow(fTime, n); };
    const float fMeasure = std::max(pulse(fPeak), 0.001f * pulse(-n / std::log(fFall)));
    hammer.m_fForce = std::pow(fFall, 1.0f - m_fStep) * fSense * fSense * fGain / fMeasure;
    hammer.m_fFall = hammer.m_fLevel = std::pow(fFall, m_fStep);
}

void CTines::Start(int iKey, T const& tone, float fVelocity)
{
    if (Sounds(iKey) && m_aiModel[iKey] != tone.m_iModel)
        if (TakeLane() >= 0) { // the old sound ends in its own lane while the key takes another
            Shutdown(iKey);
            m_aiLane[iKey] = -1;
        }
    m_aiModel[iKey] = tone.m_iModel;
    const bool bSounds = Sounds(iKey);
    if (!bSounds) {
        m_aiLane[iKey] = TakeLane();
        ++m_lSounding;
    }
    const int iLane = m_aiLane[iKey], l = iLane % kLanes;
    TBank& bank = m_aBanks[iLane / kLanes];
    bank.m_iUsed |= 1 << l;
    bank.m_aiKeys[l] = iKey;
    if (!bSounds)
        Silence(bank, l); // unused lanes are computed along with their neighbours

    TResonator& bar = bank.m_aResonators[T::kBar];
    bool bRetires = bank.m_vFade[l] >= 1.0f;               // an earlier hammer is still on its way: the bar has retired
    if (bSounds && fVelocity > kHardStrike && !bRetires) { // the old swing fades out while the new one begins
        TResonator& old = bank.m_Retired;
        old.m_v1[l] = bar.m_v1[l];
        old.m_v2[l] = bar.m_v2[l];
        old.m_vTurn[l] = bar.m_vTurn[l];
        old.m_vDecay[l] = bar.m_vDecay[l];
        old.m_vGain[l] = bar.m_vGain[l];
        bar.m_v1[l] = bar.m_v2[l] = 0.0f;
        bRetires = true;
    }
    bank.m_vFadeStep[l] = tone.m_afHz[T::kBar] / m_fFs;
    if (bRetires) // the fade begins when the hammer arrives
        bank.m_vFade[l] = 1.0f + float(tone.Delay(fVelocity, m_fFs)) * bank.m_vFadeStep[l];
    for (int r = 0; r < T::kNumResonators; ++r) {
        TResonator& resonator = bank.m_aResonators[r];
        const float fOldTurn = resonator.m_vTurn[l], fOldGain = resonator.m_vGain[l];
        const float fTurn = r == T::kBar ? fOldTurn : Turn(tone.m_afHz[r]);
        const float fGain = fTurn > 0.0f || r == T::kBar ? m_fStep * m_fStep * tone.m_afGain[r] : 0.0f;
        resonator.m_vTurn[l] = fTurn;
        resonator.m_vDecay[l] = tone.m_afDecay[r];
        resonator.m_vGain[l] = fGain;
        // What still swings keeps its loudness when the gains change
        const bool bGoesOn = fOldTurn > 0.0f && fTurn > 0.0f && fGain != 0.0f;
        const float fShare = bGoesOn ? fOldGain / fGain : 0.0f;
        resonator.m_v2[l] *= fShare;
        resonator.m_v1[l] *= bGoesOn ? fShare * Share(fTurn) / Share(fOldTurn) : 0.0f;
    }
    m_afHz[iKey] = tone.m_afHz[T::kBar];
    if (!bSounds)
        bar.m_vTurn[l] = Turn(std::clamp(tone.m_afHz[T::kBar] * m_afBend[iKey], 1.0f, 10000.0f));
    else
        SetBend(iKey, m_afBend[iKey]);
    std::copy_n(tone.m_afRelease, T::kNumResonators, m_aafRelease[iKey].begin());

    bank.m_vStiffening[l] = m_fStep * m_fStep * tone.m_fStiffening * tone.m_fStiffening *
                            std::max(tone.m_afDecay[T::kBar] - tone.m_fStiffDecay, 0.0f);
    bank.m_vInteraction[l] = m_fStep * tone.m_fInteraction;
    bank.m_vDamped[l] = 0.0f;
    bank.m_vClamp[l] = -tone.m_fDamper;
    bank.m_vPushWeight[l] = SmoothingWeight(100.0f / tone.m_afHz[T::kBar], m_fFs); // a tenth of a period
    SetFilter(bank.m_Thump, l, tone.m_fThumpHz, tone.m_fThumpQ, tone.m_fThump);
    SetFilter(bank.m_Coil, l, tone.m_fCoilHz, tone.m_fCoilQ,
              tone.m_fCoilGain * (tone.m_bDifference ? 1.0f / m_fStep : 1.0f));
    const float a = tone.m_fPickupOffset;
    bank.m_vOffset[l] = a;
    bank.m_vRest[l] = 1.0f / (1.0f + a * a);
    bank.m_vAdds[l] = tone.m_bFieldAdds ? 1.0f : 0.0f;
    bank.m_vDifference[l] = tone.m_bDifference ? 1.0f : 0.0f;
    bank.m_vLeft[l] = tone.m_fLeft;
    bank.m_vRight[l] = tone.m_fRight;
    StartHammer(bank.m_aHammers[l], tone, fVelocity);
}

void CTines::Stop(int iKey)
{
    const int iLane = m_aiLane[iKey], l = iLane % kLanes;
    if (iLane < 0)
        return;
    TBank& bank = m_aBanks[iLane / kLanes];
    const bool bDamps = bank.m_vClamp[l] != 0.0f;
    bank.m_vDamped[l] = bDamps ? 1.0f : 0.0f;
    for (int r = 0; r < (bDamps ? T::kNumResonators : T::kPartials); ++r) // without a damper the partials ring on
        bank.m_aResonators[r].m_vDecay[l] = m_aafRelease[iKey][r];
}

void CTines::Shutdown(int iKey)
{
    const int iLane = m_aiLane[iKey], l = iLane % kLanes;
    if (iLane < 0)
        return;
    TBank& bank = m_aBanks[iLane / kLanes];
    for (TResonator& r : bank.m_aResonators)
        r.m_vDecay[l] = std::exp(-2300.0f / m_fFs);
    bank.m_aHammers[l].m_bActive = false;
    bank.m_vFade[l] = std::min(bank.m_vFade[l], 1.0f); // the old swing would wait for the hammer: it fades from now on
    m_aiModel[iKey] = kNoModel;                        // the next strike takes a lane of its own
}

// Renders the hammers' force on all keys of a bank into m_Frames. False: no hammer strikes.
bool CTines::Strike(TBank& bank, long lFrames)
{
    bool bAny = false;
    for (THammer const& hammer : bank.m_aHammers)
        bAny = bAny || hammer.m_bActive;
    if (!bAny)
        return false;
    std::fill_n(m_Frames.data(), lFrames * kLanes, 0.0f);
    for (int l = 0; l < kLanes; ++l) {
        THammer& h = bank.m_aHammers[l];
        if (!h.m_bActive)
            continue;
        const long lFirst = std::min(h.m_lDelay, lFrames);
        h.m_lDelay -= lFirst;
        for (long i = lFirst; i < lFrames && h.m_bActive; ++i) {
            float& f = m_Frames[i * kLanes + l];
            if (h.m_bFirm) {
                h.m_fTime += h.m_fStep;
                h.m_fLevel += h.m_fFall * (std::max(h.m_fForce * (1.0f - h.m_fTime * h.m_fTime), 0.0f) - h.m_fLevel);
                f = h.m_fLevel;
                h.m_bActive = h.m_fTime < h.m_fEnd || f > 1e-9f;
            } else {
                h.m_fLevel *= h.m_fFall;
                f = h.m_fLevel * h.m_fForce;
                for (int n = 0; n < h.m_iExponent; ++n)
                    f *= h.m_fTime;
                h.m_fTime += h.m_fStep;
                h.m_bActive = h.m_fTime < h.m_fEnd;
            }
        }
    }
    return true;
}

// A resonator's next position. vSpeed: its speed after the last frame, plus the force on it. The order of operations
// keeps the chain of dependent steps short.
template <class R> static inline TFloat8 Ring(R& r, TFloat8 vSpeed, TFloat8 vDecay)
{
    const TFloat8 vHalfWay = r.m_v2 + vDecay * vSpeed, vFar = r.m_v2 + (vDecay + vDecay) * vSpeed;
    r.m_v1 = vDecay * vSpeed - r.m_vTurn * vHalfWay;
    r.m_v2 = vFar - r.m_vTurn * vHalfWay;
    return r.m_vGain * r.m_v2;
}

static TFloat8 Size(TFloat8 v) { return Max8(v, -v); }

// Renders the keys of a bank into m_Frames and answers each key's peak. Most of the time keys ring on by themselves,
// and need less: no hammer and no older swing that fades out (bStruck), no damper (bDamped). Soon only the bars are
// left (eParts).
template <CTines::EParts eParts, bool bStruck, bool bDamped> TFloat8 CTines::Ring8(TBank& stored, long lFrames)
{
    TBank& b = stored;
    constexpr bool bRich = eParts == kAllParts;
    constexpr int kPartials = eParts == kOnlyBar ? 0 : eParts == kWithBell ? 2 : 4;
    TResonator bar = b.m_aResonators[T::kBar], second = b.m_aResonators[T::kSecond], old = b.m_Retired;
    TResonator aPartials[4];
    std::copy_n(b.m_aResonators + T::kPartials, kPartials, aPartials);
    TFilter thump = b.m_Thump, coil = b.m_Coil;
    TFloat8 vFade = b.m_vFade, vPush = b.m_vPush, vLast = b.m_vLast, vHighest = {}, vLowest = {};
    const TFloat8 vZero = {}, vCoilBand = coil.m_vFreq + coil.m_vDamping;
    float* pFrame = m_Frames.data();
    for (long i = 0; i < lFrames; ++i, pFrame += kLanes) {
        TFloat8 vForce = vZero, vBarForce = vZero, vOthers = vZero, vSwing = bar.m_v1, vDecay = bar.m_vDecay;
        if constexpr (bStruck) {
            vForce = vBarForce = Load8(pFrame);
            thump.m_vLow += thump.m_vFreq * thump.m_vBand;
            thump.m_vBand += thump.m_vFreq * (vForce - thump.m_vLow - thump.m_vDamping * thump.m_vBand);
            const TFloat8 vOld = Min8(vFade, Splat8(1.0f));
            vOthers = vOld * Ring(old, old.m_v1, old.m_vDecay) + thump.m_vGain * thump.m_vLow;
            vFade = Max8(vFade - b.m_vFadeStep, vZero);
            if constexpr (bRich) {
                // The force at most doubles, or it would feed the bar
                vBarForce *= 1.0f - Clamp8(bar.m_v1 * b.m_vInteraction, -1.0f, 1.0f);
            }
            vSwing += vBarForce;
        }
        if constexpr (bRich) { // the farther the bar swings, the faster it decays
            vOthers += Ring(second, second.m_v1 + vForce, second.m_vDecay);
            vDecay = Max8(vDecay - b.m_vStiffening * vSwing * vSwing, vZero);
        }
        const TFloat8 vBar = Ring(bar, vSwing, vDecay);
        if constexpr (bDamped) { // the bar hits the damper, which makes the partials ring
            const TFloat8 vHit = Max8(vBar, b.m_vClamp);
            const TFloat8 vOn =
                LaneByLane([](auto v, auto damped) { return v < 0.0f ? damped : 0.0f; }, vBar, b.m_vDamped);
            vPush += vOn * b.m_vPushWeight * (vHit - vPush);
            vForce += vOn * vPush;
        }
        TFloat8 vBell = vZero;
        for (int k = 0; k < kPartials; ++k) {
            TResonator& r = aPartials[k];
            vBell += Ring(r, bStruck || bDamped ? r.m_v1 + vForce : r.m_v1, r.m_vDecay);
        }
        // The pickup hears less of what is farther away
        TFloat8 vPlace = vBar + b.m_vOffset;
        if constexpr (bStruck || bRich)
            vPlace += vOthers;
        if constexpr (bRich)
            vPlace += b.m_vAdds * vBell;
        const TFloat8 vField = 1.0f / (1.0f + vPlace * vPlace);
        TFloat8 vHeard = vField - b.m_vRest;
        if constexpr (bRich)
            vHeard += (1.0f - b.m_vAdds) * vField * vBell;
        else if constexpr (kPartials > 0)
            vHeard += vField * vBell;
        // The coil
        const TFloat8 vHigh = (vHeard - coil.m_vLow) - vCoilBand * coil.m_vBand;
        coil.m_vLow += coil.m_vFreq * coil.m_vBand;
        coil.m_vBand += coil.m_vFreq * vHigh;
        TFloat8 vOut = vHigh;
        if constexpr (bRich)
            vOut += b.m_vDifference * (vHeard - vLast - vHigh);
        vOut *= coil.m_vGain;
        vLast = vHeard;
        vHighest = Max8(vOut, vHighest);
        vLowest = Min8(vOut, vLowest);
        Store8(pFrame, vOut);
    }
    b.m_aResonators[T::kBar] = bar;
    std::copy_n(aPartials, kPartials, b.m_aResonators + T::kPartials);
    if constexpr (bRich)
        b.m_aResonators[T::kSecond] = second;
    if constexpr (bStruck) {
        b.m_Retired = old;
        b.m_Thump = thump;
        b.m_vFade = vFade;
    }
    b.m_Coil = coil;
    b.m_vPush = vPush;
    b.m_vLast = vLast;
    return Max8(vHighest, -vLowest);
}

// The parts of a bank's keys that can be heard in the next frames. bPushed: a hammer or damper may start any of them.
CTines::EParts CTines::PartsOf(TBank const& b, bool bPushed)
{
    const auto rings = [&](int i) {
        TResonator const& r = b.m_aResonators[i];
        // Speed and place together tell how far it swings
        const TFloat8 vTurn = 2.0f * r.m_vTurn,
                      vFar = (r.m_v1 * r.m_v1 + vTurn * r.m_v2 * r.m_v2) * r.m_vGain * r.m_vGain;
        return AnyLane(bPushed ? r.m_vGain > 0.0f : vFar > kInaudible * kInaudible * vTurn);
    };
    const auto vRich =
        (b.m_vStiffening != 0.0f) | (b.m_vInteraction != 0.0f) | (b.m_vAdds != 0.0f) | (b.m_vDifference != 0.0f);
    if (AnyLane(vRich) || rings(T::kSecond) || rings(T::kPartials + 2) || rings(T::kPartials + 3))
        return kAllParts;
    return rings(T::kPartials) || rings(T::kPartials + 1) ? kWithBell : kOnlyBar;
}

TFloat8 CTines::Run(TBank& b, long lFrames)
{
    const bool bHammers = Strike(b, lFrames), bDamped = AnyLane(b.m_vDamped > 0.0f);
    const bool bStruck = bHammers || AnyLane(b.m_vFade > 0.0f) || AnyLane(Size(b.m_Thump.m_vLow) > 1e-12f) ||
                         AnyLane(Size(b.m_Thump.m_vBand) > 1e-12f);
    if (bStruck && !bHammers)
        std::fill_n(m_Frames.data(), lFrames * kLanes, 0.0f);
    const auto run = [&]<EParts eParts>() {
        if (bDamped)
            return bStruck ? Ring8<eParts, true, true>(b, lFrames) : Ring8<eParts, false, true>(b, lFrames);
        return bStruck ? Ring8<eParts, true, false>(b, lFrames) : Ring8<eParts, false, false>(b, lFrames);
    };
    switch (PartsOf(b, bHammers || bDamped)) {
    case kOnlyBar: return run.template operator()<kOnlyBar>();
    case kWithBell: return run.template operator()<kWithBell>();
    default: return run.template operator()<kAllParts>();
    }
}

// Adds the keys of a bank, which lie side by side, to both channels
void CTines::AddKeys(TBank const& bank, float* pLeft, float* pRight, long lFrames) const
{
    const auto gains = [](TFloat8 v, TFloat8(&av)[4]) { // av[k]: four times the gain of key k, then that of key k + 4
        av[0] = __builtin_shufflevector(v, v, 0, 0, 0, 0, 4, 4, 4, 4);
        av[1] = __builtin_shufflevector(v, v, 1, 1, 1, 1, 5, 5, 5, 5);
        av[2] = __builtin_shufflevector(v, v, 2, 2, 2, 2, 6, 6, 6, 6);
        av[3] = __builtin_shufflevector(v, v, 3, 3, 3, 3, 7, 7, 7, 7);
    };
    TFloat8 avLeft[4], avRight[4];
    gains(bank.m_vLeft, avLeft);
    gains(bank.m_vRight, avRight);
    const float* const p = m_Frames.data();
    long i = 0;
    for (; i + 4 <= lFrames; i += 4) {
        TFloat8 av[4]; // first four frames of all keys, then four frames of two keys
        for (long k = 0; k < 4; ++k)
            av[k] = Load8(p + (i + k) * kLanes);
        Transpose4(av);
        const auto add = [&](TFloat8 const* pGains, float* pOut) {
            const TFloat8 v = (pGains[0] * av[0] + pGains[1] * av[1]) + (pGains[2] * av[2] + pGains[3] * av[3]);
            Store4(pOut + i, Load4(pOut + i) + (Halves(v).m_Low + Halves(v).m_High));
        };
        add(avLeft, pLeft);
        add(avRight, pRight);
    }
    for (; i < lFrames; ++i) {
        const TFloat8 v = Load8(p + i * kLanes), vLeft = bank.m_vLeft * v, vRight = bank.m_vRight * v;
        pLeft[i] += Sum8(vLeft);
        pRight[i] += Sum8(vRight);
    }
}

void CTines::Process(float* pLeft, float* pRight, long lFrames)
{
    for (TBank& bank : m_aBanks)
        for (long i = 0; i < lFrames && bank.m_iUsed; i += kPiece) {
            const long n = std::min(kPiece, lFrames - i);
            const TFloat8 vPeak = Run(bank, n);
            AddKeys(bank, pLeft + i, pRight + i, n);
            for (int l = 0; l < kLanes; ++l)
                if (bank.m_iUsed >> l & 1 && !bank.m_aHammers[l].m_bActive && !(vPeak[l] > kSilence) &&
                    !(std::abs(bank.m_aResonators[T::kBar].m_v2[l]) > kSilence))
                    Free(bank, l);
        }
}
}
