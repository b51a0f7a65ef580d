/*
 * Turns the parameters of one drum into settings of its sound generators, starts and stops its
 * notes and lets a cut one fade out. SetParam sorts a number by place: members of a modulated
 * family go through SetRouteParam to UpdateRoute, which works out how far modulation leads away
 * from a base, while the rest goes to envelopes, LFOs or straight to a generator. Start tunes and
 * clears the voice before it starts the chosen generators, Stop releases the envelopes, and
 * GetSignal tells whether sound is left. Pitch depends on both parameters and the last key, so the
 * two paths meet in UpdatePitches.
 */
#include "instruments/drumlin/DS1Voice.h"
#include "instruments/drumlin/DS1Places.h"
#include "dsp/Units.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// The index is the source number of a route, as SetRouteParam takes it, so a new source can't be
// put in between without changing the lines there.
char const* const CDS1Voice::ModSrcStr[kNumModSources] = {
    "Off", "Lfo1", "Lfo2", "Env1", "Env2", "Env3", "Env4", "Max"
};
char const* const CDS1Voice::FXFilterModeStr[kNumFilterModes] = { "LP", "BP", "HP", "BR" };
char const* const CDS1Voice::EQFilterModeStr[kNumEQModes] = { "Parametric", "Shelving" };

static constexpr float kSilent = -60.0f, kLoudest = 6.0f; // dB
static constexpr float kHighPassLimit = 0.9f, kLimitBelowFs = 50000.0f;
static constexpr long kHighPass = 2;
static constexpr float kGlideMs = 10.0f, kDipMs = 5.0f;

// Modulated parameters come in families of five: the value, the source, the value at full modulation, the via source,
// the value there. Envelope 4 always drives the amplitude, whose value and source have no effect. The pan's value comes
// from AssignPan.
namespace {
enum ERoutePlace : int { kBase, kSource, kAtMod, kVia, kAtVia, kNumRoutePlaces };
}
// Tells for each parameter place which route it belongs to and as which of the five members: the
// place two behind kPitch1 gives kOsc1Pitch and kAtMod. Places outside the families keep the
// default role, whose route SetParam has to find negative.
struct CDS1Voice::TRoles
{
    constexpr TRoles()
    {
        const struct { ERoute m_eRoute; int m_iFirst; } aFamilies[] = {
            { kPan, Place::kLevelVia },        { kAmp, Place::kAmp },        { kOsc1Level, Place::kLevel1 },  { kOsc1Pitch, Place::kPitch1 },      { kOsc1Shape, Place::kAsym1 },
            { kOsc2Level, Place::kLevel2 },   { kOsc2Pitch, Place::kPitch2 },   { kOsc2Saturation, Place::kSat2 }, { kNoiseLevel, Place::kLevel3 }, { kDirt, Place::kDirt },
            { kNoiseCutoff, Place::kNoiseCut }, { kRingLevel, Place::kLevelR },  { kCutoff, Place::kCutoff },    { kResonance, Place::kReso }
        };
        for (const auto& family : aFamilies)
            for (int i = 0; i < kNumRoutePlaces; ++i)
                m_a[family.m_iFirst + i] = { int8_t(family.m_eRoute), int8_t(i) };
    }
    TRole m_a[kNumParams];
};
constexpr CDS1Voice::TRoles CDS1Voice::kRoles;

// The generators get fixed pointers into pAudio and pControl here, so both buffers have to stay
// where they are for as long as the voice lives.
CDS1Voice::CDS1Voice(CProcData& procData, float* pAudio, float* pControl, double* pSineTable, long lVoice,
                     bool bPitchOffset)
    : m_ProcData(procData), m_pAudio(pAudio), m_pControl(pControl), m_bHasPitchOffset(bPitchOffset),
      m_Shaper1(procData), m_Shaper2(procData), m_FM(procData), m_Sampler(procData, CSampleOsc::kMaxLayers),
      m_String(procData, nullptr, 0, 40), m_Exciter(procData, nullptr), m_Pickup(procData),
      m_Noise(procData), m_aLfo{ TLfo(procData), TLfo(procData) }, m_aEnv{ { procData, 0 },
                                                                           { procData, 1 },
                                                                           { procData, 2 },
                                                                           { procData, 3 } },
      m_aRoute{ TRoute(procData), TRoute(procData), TRoute(procData), TRoute(procData), TRoute(procData),
                TRoute(procData), TRoute(procData), TRoute(procData), TRoute(procData), TRoute(procData),
                TRoute(procData), TRoute(procData), TRoute(procData), TRoute(procData) },
      m_aaFilter{ { { procData, 1 }, { procData, 1 } }, { { procData, 1 }, { procData, 1 } } },
      m_aCrusher{ { procData.m_fFs, 1, procData.m_lMaxFrames, false },
                  { procData.m_fFs, 1, procData.m_lMaxFrames, false } },
      m_Shaper(procData), m_Tone(2, 1, procData, true, false), m_DistortOut(2, 2, procData, true, false),
      m_EQ(2, 2, procData, true, false), m_Spread(procData.m_fFs, 2, 2, 12)
{
    for (auto& left : m_aLeft)
        left.Allocate(size_t(procData.m_lControlBlockSize));
    // Both kinds of the first oscillator write to the same line, as m_lOsc1Type lets one of them
    // start at a time. The second oscillator's shaper, string and mono samples share a line in the
    // same way.
    m_Shaper1.SetOutput(0, Audio(kOsc1Line));
    m_FM.SetOutput(0, Audio(kOsc1Line));
    m_FM.m_fIndexScale = 20.0f;
    m_Shaper2.SetOutput(0, Audio(kOsc2Line));
    for (COscillator* p : std::initializer_list<COscillator*>{ &m_Shaper1, &m_FM, &m_Shaper2 })
        p->SetStartPhase(0.0f); // so that every hit is the same
    for (CPDOsc* p : { &m_Shaper1, &m_Shaper2 })
        p->SetAntiAliasMode(0); // high drums stay as bright as low ones
    m_String.SetOutput(0, Audio(kOsc2Line));
    CFDExcite* pExciter = &m_Exciter;
    CFDPickup* pPickup = &m_Pickup;
    m_String.SetExciters(1, &pExciter);
    m_String.SetPickups(1, &pPickup);
    m_String.SetNumElements(m_lResolution);
    m_String.SetMediaLoss(0.001f);
    m_Exciter.SetVeloSens(0.0f);
    m_Exciter.SetStrength(1.0f);
    m_Exciter.SetTimbre(0.5f);
    m_Exciter.SetRelPosition(0.4f);
    m_Pickup.SetRelPosition(0.71f);
    m_Noise.SetOutput(0, Audio(kNoiseLine));

    const long lGlide = CGlide::Frames(kGlideMs, procData.m_fFs);
    for (auto& aSend : m_aaSend)
        for (TSend& send : aSend)
            send.m_Share.SetLength(lGlide);
    for (CGlide& level : m_aLevel)
        level.SetLength(lGlide);
    for (CGlide* p : { &m_Wet, &m_Master, &m_PanGlide })
        p->SetLength(lGlide);
    m_Dip.SetLength(CGlide::Frames(kDipMs, procData.m_fFs));
    for (TShape& shape : m_aShapes)
        shape.m_Way.SetLength(lGlide);
    for (TRoute& route : m_aRoute) {
        route.m_Place.SetLength(lGlide);
        route.m_Change.SetLength(lGlide);
    }

    for (long i = 0; i < 2; ++i) {
        m_aLfo[i].m_Lfo.SetOutput(0, Line(kLfoLine + i));
        m_aLfo[i].m_Lfo.SetWave(CPolyLfo::kSine);
        m_aLfo[i].m_Lfo.SetRate(m_aLfo[i].m_fRate);
    }
    for (long i = 0; i < 4; ++i)
        m_aEnv[i].SetOutput(0, Line(kEnvLine + i));
    for (long e = 0; e < kNumRoutes; ++e)
        m_aRoute[e].m_Router.SetOutput(0, RouteLine(e));
    m_aRoute[kAmp].m_Router.SetInput(0, Line(kEnvLine + 3));
    SetRouteParam(kAmp, kVia, 1.0f); // velocity
    // With base and both targets at 60 the distances are 0. A target of 0 would be clamped to 12
    // and lead the pitch down by 48 semitones.
    for (const ERoute e : { kOsc1Pitch, kOsc2Pitch })
        for (const long lPlace : { kBase, kAtMod, kAtVia })
            SetRouteParam(e, lPlace, 60.0f);

    SetFilterPath({});
    m_Shaper.SetType(CWaveShaper::kSquared);
    m_Shaper.SetShape(1.0f);
    m_Shaper.SetReferenceLevel(0.25f);
    for (long c = 0; c < 2; ++c) {
        // Shaper and filters work in place on the same two mix lines, so their order in the sound
        // is the order in which they are called.
        float* const p = Audio(kMixLine + c);
        m_Shaper.SetInput(c, p);
        m_Shaper.SetOutput(c, p);
        for (CBiquadChain* pChain : { &m_Tone, &m_DistortOut, &m_EQ }) {
            pChain->SetInput(c, p);
            pChain->SetOutput(c, p);
        }
    }
    m_Tone.SetType(-1, 0, eBQHighPass, false);
    m_Tone.SetFrequency(-1, 0, 100.0f, true);
    m_DistortOut.SetType(-1, 0, eBQLowPass1, false);
    m_DistortOut.SetFrequency(-1, 0, 20000.0f, true);
    m_DistortOut.SetType(-1, 1, eBQHighShelf1, false);
    m_DistortOut.SetFrequency(-1, 1, 600.0f, false);
    m_DistortOut.SetGaindB(-1, 1, 6.0f, true);
    for (int b = 0; b < 2; ++b) {
        m_EQ.SetActive(-1, b, false, false);
        m_EQ.SetType(-1, b, eBQPeak, true);
    }
    m_EQ.SetSineTable(pSineTable);
    Reset();
}

// Parameters

static bool On(float f) { return long(f) != 0; }

// Hands one parameter on to what it changes. Families go first, then envelopes and LFOs, which lie
// in ranges; what remains is handled one by one. Numbers outside the voice's range, and its first
// two, are ignored and don't raise m_bFresh.
void CDS1Voice::SetParam(long lParam, float fValue)
{
    const long k = lParam - kFirstParam, l = long(fValue);
    const auto shape = [=, this](EShape e) { m_aShapes[e].m_fValue = fValue; };
    if (k < 2 || k >= kNumParams)
        return;
    m_bFresh = true;
    if (const TRole role = kRoles.m_a[k]; role.m_iRoute >= 0)
        return SetRouteParam(ERoute(role.m_iRoute), role.m_iPlace, fValue);
    // Envelopes count from 1 in the places and from 0 in m_aEnv: the decay of envelope 3 gives
    // index 2 and place kDecay.
    if (k >= Place::Env(1, Place::kAttack) && k <= Place::Env(4, Place::kTouch))
        return SetEnvelopeParam((k - Place::Env(1, Place::kAttack)) / Place::kEnvStep,
                                (k - Place::Env(1, 0)) % Place::kEnvStep, fValue);
    if (k >= Place::kLfo1On && k <= Place::kRamp1)
        return SetLfoParam(m_aLfo[0], k - Place::kLfo1On, fValue);
    if (k >= Place::kLfo2On && k <= Place::kRamp2)
        return SetLfoParam(m_aLfo[1], k - Place::kLfo2On, fValue);
    switch (k) {
    case Place::kFilterTracking: m_fKeyTracking = fValue; break;
    case Place::kPlayMode: m_bGated = l == 2; break;
    case Place::kGroup: m_lGroup = l; break;
    case Place::kPitchOffset: m_fPitchOffset = fValue; break;
    case Place::kGate: m_bGated = l != 0; break;

    case Place::kOsc1:
    case Place::kOsc2:
    case Place::kNoise:
    case Place::kRing: {
        const long s = k == Place::kOsc1 ? kOsc1 : k == Place::kOsc2 ? kOsc2 : k == Place::kNoise ? kNoise : kRing;
        // Asked before m_aOn takes the new value. An oscillator that wasn't running would come in
        // somewhere in the middle of the note; Start sets the mark again.
        if (s <= kOsc2 && !IsRendered(s))
            m_abStarted[s] = false; // the oscillator waits for the next note
        m_aOn[s] = On(fValue);
        break;
    }
    case Place::kFilter1: m_aFiltered[kOsc1] = On(fValue); break;
    case Place::kFilter2: m_aFiltered[kOsc2] = On(fValue); break;
    case Place::kFilter3: m_aFiltered[kNoise] = On(fValue); break;
    case Place::kFilterR: m_aFiltered[kRing] = On(fValue); break;
    case Place::kType1: SetOscType(0, l); break;
    case Place::kType2: SetOscType(1, l); break;
    case Place::kDetune1:
        m_afDetune[0] = fValue;
        UpdatePitches();
        break;
    case Place::kDetune2:
        m_afDetune[1] = fValue;
        UpdatePitches();
        break;
    case Place::kSat1:
        m_Shaper1.SetTukey(fValue);
        shape(kSaturation1);
        break;
    case Place::kSlope1:
        m_Shaper1.SetSlope(fValue);
        shape(kSlope1);
        break;
    case Place::kFM1:
        m_FM.m_fIndexAmount = m_fFMAmount = fValue;
        UpdateRoute(kOsc1Shape);
        break;
    case Place::kAsym2:
        m_Shaper2.SetAsymmetry(fValue);
        shape(kAsymmetry2);
        break;
    case Place::kSlope2:
        m_Shaper2.SetSlope(fValue);
        shape(kSlope2);
        break;
    case Place::kStiff: m_String.SetStiffness(fValue); break;
    case Place::kLoss: m_String.SetInnerLoss(fValue); break;
    case Place::kElements:
        m_lResolution = std::clamp(l, 3L, 30L);
        m_String.SetNumElements(m_lResolution);
        break;
    case Place::kExciter:
        m_lExciterType = l;
        m_Exciter.SetType(l == 0 ? CFDExcite::kImpulse : CFDExcite::kGravStrike);
        break;
    case Place::kStartFull: m_Sampler.SetStartPosVelMax(fValue); break;
    case Place::kStartSoft: m_Sampler.SetStartPosVelMin(fValue); break;
    case Place::kReverse: m_Sampler.SetReverse(On(fValue)); break;
    case Place::kLayerMin:
    case Place::kLayerMax:
        m_afLayerVel[k - Place::kLayerMin] = fValue;
        m_Sampler.SetLayerVelocities(m_afLayerVel[0], m_afLayerVel[1]);
        break;
    case Place::kNoiseMode: m_Noise.SetFilterMode(l); break;
    case Place::kNoiseReso: m_Noise.SetResonance(fValue); break;
    case Place::kNoiseSeed: m_Noise.SetSeed(uint32_t(std::max(l, 0L))); break;

    // Effect and filter choices are only noted in m_NextPath. SetFilterPath clears the filters'
    // memory, which would be heard as a jump if it ran in the middle of a sound.
    case Place::kEffectFirst: m_NextPath.m_bEffectFirst = l != 0; break;
    case Place::kEffect: m_NextPath.m_lEffect = l; break;
    case Place::kCrush: m_fCrushDrive = fValue; break;
    case Place::kDown: m_fDownsampling = fValue; break;
    case Place::kCrushClip: m_fCrushClip = fValue; break;
    case Place::kDrive: m_Shaper.SetInputScale(fValue); break;
    case Place::kTone: m_Tone.SetFrequency(-1, 0, fValue, true); break;
    case Place::kWet: m_Wet.Set(fValue); break;
    case Place::kFilterOn: m_NextPath.m_bFilter = On(fValue); break;
    // An unknown mode keeps the one before, because SetFilterPath uses the number as an index
    // without checking it.
    case Place::kMode: m_NextPath.m_lMode = l >= 0 && l < kNumFilterModes ? l : m_NextPath.m_lMode; break;
    case Place::kSlope: m_NextPath.m_bSteep = On(fValue); break;

    case Place::kEQ1:
    case Place::kEQ2: {
        const int b = k == Place::kEQ2;
        m_abEQ[b] = On(fValue);
        m_EQ.SetActive(-1, b, m_abEQ[b], true);
        break;
    }
    case Place::kShelf1: m_EQ.SetType(-1, 0, l == 0 ? eBQPeak : eBQLowShelf2, true); break;
    case Place::kShelf2: m_EQ.SetType(-1, 1, l == 0 ? eBQPeak : eBQHighShelf2, true); break;
    case Place::kGain1: m_EQ.SetGaindB(-1, 0, fValue, true); break;
    case Place::kGain2: m_EQ.SetGaindB(-1, 1, fValue, true); break;
    case Place::kFreq1: m_EQ.SetFrequency(-1, 0, fValue, true); break;
    case Place::kFreq2: m_EQ.SetFrequency(-1, 1, fValue, true); break;
    case Place::kQ1: m_EQ.SetQ(-1, 0, fValue, -3.0f, true); break;
    case Place::kQ2: m_EQ.SetQ(-1, 1, fValue, -3.0f, true); break;

    case Place::kPanMode: m_lPanMode = l; break;
    case Place::kSpreadLow:
    case Place::kSpreadHigh:
        m_afSpread[k - Place::kSpreadLow] = fValue;
        m_Spread.Coefficients(20.0f, 20000.0f, 12.0f, m_afSpread[0], m_afSpread[1]);
        break;
    default: break; // the owner's, or none
    }
    // Drive, downsampling and clip go into one set of coefficients, so a change of one passes all
    // three on, to both channels. The test counts on kDown lying between kCrush and kCrushClip.
    if (k >= Place::kCrush && k <= Place::kCrushClip)
        for (CBitcrusher& crusher : m_aCrusher)
            crusher.Coefficients(m_fCrushDrive, m_fCrushClip, CBitcrusher::kClip, 24.0f, m_fDownsampling, 1.0f);
}

// Sets one of a route's five members. Some bases also go to the generator itself, as the route
// holds only distances from there. UpdateRoute then works these out again, since they depend on
// base and targets alike.
void CDS1Voice::SetRouteParam(ERoute e, long lPlace, float fValue)
{
    TRoute& route = m_aRoute[e];
    const long l = long(fValue);
    switch (lPlace) {
    case kBase:
        route.m_fBase = fValue;
        if (e == kOsc1Shape)
            m_Shaper1.SetAsymmetry(m_fAsymmetry = fValue);
        else if (e == kOsc2Saturation)
            m_Shaper2.SetTukey(fValue);
        else if (e == kDirt)
            m_Noise.SetDirt(fValue);
        else if (e == kNoiseCutoff)
            m_Noise.SetCutoff(fValue);
        else if (e == kResonance)
            for (auto& aStage : m_aaFilter)
                for (CStateVarTV& filter : aStage)
                    filter.SetQ(fValue);
        else if (e == kOsc1Pitch || e == kOsc2Pitch)
            UpdatePitches();
        break;
    case kSource:
        if (l < 0 || l >= kNumModSources || e == kAmp)
            return;
        route.m_lSource = l;
        // Source 1 is the first LFO's line and 3 the first envelope's, so the envelopes' lines
        // have to lie right behind the two of the LFOs. 0 and 7 get no line.
        route.m_Router.SetInput(0, l >= 1 && l <= 6 ? Line(kLfoLine + l - 1) : nullptr);
        break;
    case kAtMod: route.m_fAtMod = fValue; break;
    case kVia:
        route.m_lVia = l >= 1 && l <= 5 ? l : 0;
        route.m_Router.SetModulation(0, l == 1             ? Line(kVelocityLine)
                                        : route.m_lVia > 0 ? Line(kControllerLine + l - 2)
                                                           : nullptr);
        break;
    case kAtVia: route.m_fAtVia = fValue; break;
    }
    UpdateRoute(e);
}

// The value that modulation starts from, where it isn't just the route's own. Levels are the
// exception: UpdateRoute turns them into gains itself.
float CDS1Voice::Base(ERoute e) const
{
    switch (e) {
    case kOsc1Shape: return m_lOsc1Type == kFM ? m_fFMAmount : m_fAsymmetry;
    case kPan: return m_fPan;
    case kCutoff: return CutoffLimited(m_aRoute[e].m_fBase);
    default: return m_aRoute[e].m_fBase;
    }
}

// Turns the targets, which are absolute values, into distances from the base, the form that the
// router takes. Levels are compared as gains: from -6 dB, about 0.5, to 0 dB the distance is about
// 0.5, not 6. Has to run after a change of base, target, source or via, and of whatever Base
// reads.
void CDS1Voice::UpdateRoute(ERoute e)
{
    TRoute& route = m_aRoute[e];
    float fBase = route.m_fBase;
    const auto target = [&](float f) {
        switch (e) {
        case kOsc1Level:
        case kOsc2Level:
        case kNoiseLevel:
        // A target equal to the base has to give a distance of exactly 0. At -60 dB the base
        // counts as 0 but the converted target as 0.001, and a base above kLoudest would be capped
        // on one side only.
        case kRingLevel: return f == route.m_fBase ? fBase : GainFromDb(std::min(f, kLoudest));
        case kAmp: return GainFromDb(std::min(f, kLoudest));
        case kOsc1Pitch:
        case kOsc2Pitch: return std::clamp(f, 12.0f, 120.0f);
        case kCutoff: return CutoffLimited(f);
        case kResonance: return f;
        case kPan: return std::clamp(f, -1.0f, 1.0f);
        default: return std::clamp(f, 0.0f, 1.0f);
        }
    };
    // The source levels have to come first in ERoute: the comparison picks them out, and e is the
    // index of m_afSourceGain.
    if (e <= kRingLevel)
        m_afSourceGain[e] = fBase = fBase <= kSilent ? 0.0f : GainFromDb(fBase);
    else if (e == kAmp)
        fBase = 0.0f;
    else
        fBase = Base(e);
    // The amplitude has base 0, so its distances are whole gains: a target of 0 dB gives 1.
    const float fMin = target(route.m_fAtMod) - fBase, fMax = target(route.m_fAtVia) - fBase;
    const float afNew[2] = { fMin, fMax }, fReached = route.m_Change.Value();
    // An amount changed in mid-glide goes on from where it is: on the way from 0 to 1 with 0.25
    // reached, m_afBefore becomes 0.25, and the new way starts there. Equal amounts are skipped,
    // or setting the same value again would start the glide over.
    if (!std::equal(afNew, afNew + 2, route.m_afAmount)) {
        for (int i = 0; i < 2; ++i)
            route.m_afBefore[i] += fReached * (route.m_afAmount[i] - route.m_afBefore[i]);
        std::copy_n(afNew, 2, route.m_afAmount);
        route.m_Change.JumpTo(0.0f);
    }
    route.m_Router.SetMin(fMin);
    route.m_Router.SetMax(fMax);
    // Tells whether the route has anything to add. The distance at via counts only with a via
    // source, and without a source nothing moves; the amplitude moves in any case, through its
    // envelope.
    route.m_bMoves = e == kAmp || (route.m_lSource != 0 && (fMin != 0.0f || (route.m_lVia != 0 && fMax != 0.0f)));
    if (e == kCutoff)
        for (auto& aStage : m_aaFilter)
            for (CStateVarTV& filter : aStage)
                filter.SetCutoff(fBase);
}

void CDS1Voice::SetEnvelopeParam(long lEnv, long lPlace, float fValue)
{
    CBezierEnv& env = m_aEnv[lEnv];
    const float fTime = 10000.0f * fValue;    // milliseconds
    // 0 for the attack's curve, 1 for the decay's. This needs the attack's four curve places to
    // lie before kX1.
    const long lCurve = lPlace >= Place::kX1; // attack, decay
    switch (lPlace) {
    case Place::kAttack: env.SetEnvTime(0, m_afAttack[lEnv] = fTime); break;
    case Place::kDecay:
        env.SetEnvTime(1, fTime);
        env.SetEnvTime(2, m_afSustain[lEnv]); // a shorter decay has cut it
        break;
    case Place::kSustain: env.SetEnvTime(2, m_afSustain[lEnv] = fTime); break;
    case Place::kAttackX1:
    case Place::kX1: env.SetEnvX1(lCurve, fValue); break;
    case Place::kAttackY1:
    case Place::kY1: env.m_afP1y[lCurve] = std::clamp(fValue, 0.0f, 1.0f); break;
    case Place::kAttackX2:
    case Place::kX2: env.SetEnvX2(lCurve, fValue); break;
    case Place::kAttackY2:
    case Place::kY2: env.m_afP2y[lCurve] = std::clamp(fValue, 0.0f, 1.0f); break;
    case Place::kSustains: env.m_lFreeRunning = long(fValue) == 0; break;
    case Place::kTouches: env.m_lVelocityMode = long(fValue); break;
    case Place::kTouch: env.m_fVelocityAmount = fValue; break;
    default: break;
    }
}

void CDS1Voice::SetLfoParam(TLfo& lfo, long lPlace, float fValue)
{
    // In the order of the parameter places from kLfo1On and kLfo2On, as SetParam passes the
    // distance from there. Only kSynced and kRate go on to the code that sets the rate.
    enum { kOn, kSynced, kRate, kCycles, kWave, kDelay };
    switch (lPlace) {
    case kOn: lfo.m_bOn = On(fValue); return;
    case kSynced: lfo.m_bSynced = On(fValue); break;
    case kRate: lfo.m_fRate = fValue; break;
    case kCycles: lfo.m_Lfo.m_lCycles = long(fValue); return;
    case kWave: SetLfoWaveform(lfo.m_Lfo, fValue); return;
    case kDelay: lfo.m_Lfo.SetDelay(fValue); return;
    }
    // Rates from 1 on go into the first argument, smaller ones into the second: 2 gives 2 and 0,
    // while 0.25 gives 0 and 0.25.
    const bool bBars = lfo.m_fRate >= 1.0f;
    if (lfo.m_bSynced) // the rate comes with the tempo
        lfo.m_Sync.SetSyncPeriod(bBars ? lfo.m_fRate : 0.0f, bBars ? 0.0f : lfo.m_fRate);
    else
        lfo.m_Lfo.SetRate(lfo.m_fRate);
}

// w: from a triangle over a ramp, sine and a bent sine to square and random
void CDS1Voice::SetLfoWaveform(CPolyLfo& lfo, float w)
{
    const auto set = [&](CPolyLfo::EWave eWave, float fAsymmetry, float fCurve) {
        lfo.SetWave(eWave);
        lfo.SetAsymmetry(fAsymmetry);
        lfo.SetCurve(fCurve);
    };
    // Within a wave, the rest of w bends it: -1.5 is a triangle with asymmetry 0.5, -0.25 a sine
    // with asymmetry 0.25, 0.5 a sine with curve 0.5, 1.5 a square with asymmetry 0.5 and 2.5
    // random with curve 0.5. Exactly 2 is random already; above 3 the wave stays as it was.
    if (w <= -1.0f)
        set(CPolyLfo::kTriangle, w + 2.0f, 0.0f);
    else if (w <= 0.0f)
        set(CPolyLfo::kSine, -w, 0.0f);
    else if (w <= 1.0f)
        set(CPolyLfo::kSine, 0.0f, w);
    else if (w < 2.0f)
        set(CPolyLfo::kBipolarSquare, w - 1.0f, -1.0f);
    else if (w <= 3.0f)
        set(CPolyLfo::kSmoothRandom, 0.0f, w - 2.0f);
}

void CDS1Voice::SetOscType(long lOsc, long lType)
{
    long& lNow = lOsc == 0 ? m_lOsc1Type : m_lOsc2Type;
    if (lType < 0 || lType > 2 || lType == lNow)
        return;
    lNow = lType;
    // The new generator has had no Start for this note, so it waits for the next one.
    m_abStarted[lOsc] = false;
    if (lOsc == 0) {
        m_Shaper1.Reset();
        m_FM.Reset();
        UpdateRoute(kOsc1Shape);
    } else {
        m_Shaper2.Reset();
        m_Sampler.Reset();
        m_String.Reset();
    }
}

// Tunes all generators, also those that aren't chosen, so that a change of type needs no tuning.
// Each note is the parameter moved by the key's distance from 60: 48 with key 62 gives 50.
void CDS1Voice::UpdatePitches()
{
    const float fOffset = m_fKey - 60.0f;
    const float afNote[2] = { m_aRoute[kOsc1Pitch].m_fBase + fOffset, m_aRoute[kOsc2Pitch].m_fBase + fOffset };
    const auto tune = [](COscillator& osc, float fNote, float fCents) {
        osc.SetSemitone(fNote);
        osc.SetCents(fCents);
    };
    tune(m_Shaper1, afNote[0], m_afDetune[0]);
    tune(m_FM, afNote[0], m_afDetune[0]);
    tune(m_Shaper2, afNote[1], m_afDetune[1]);
    TuneString();
    // The sampler counts semitones from 60, so a note of 62 is passed as 2.
    m_Sampler.SetPitch(afNote[1] - 60.0f);
    m_Sampler.SetCents(m_afDetune[1]);
}

// Apart from the others, since the string takes PitchShift into its tuning and has to be tuned
// anew when that changes.
void CDS1Voice::TuneString()
{
    m_String.SetSemitone(m_aRoute[kOsc2Pitch].m_fBase + m_fKey - 60.0f + PitchShift());
    m_String.SetCents(m_afDetune[1]);
}

// Keeps a high pass below the top of its range at low sample rates: 0.95 becomes 0.9 at 44100 Hz
// and stays 0.95 at 96000 Hz.
float CDS1Voice::CutoffLimited(float f) const
{
    return m_Path.m_lMode == kHighPass && m_ProcData.m_fFs < kLimitBelowFs ? std::min(f, kHighPassLimit) : f;
}

void CDS1Voice::SetFilterPath(TFilterPath const& path)
{
    // Has to come first: UpdateRoute at the end gets the cutoff through CutoffLimited, which reads
    // the mode from m_Path.
    m_Path = path;
    static constexpr long kModes[kNumFilterModes] = { CStateVarTV::kLowPass, CStateVarTV::kBandPass,
                                                      CStateVarTV::kHighPass, CStateVarTV::kNotch };
    for (auto& aStage : m_aaFilter)
        for (CStateVarTV& filter : aStage) {
            filter.SetMode(kModes[path.m_lMode]);
            filter.Reset();
        }
    UpdateRoute(kCutoff);
}

void CDS1Voice::AssignPan(float fPan)
{
    m_fPan = std::clamp(fPan, -1.0f, 1.0f);
    m_bFresh = true;
    UpdateRoute(kPan);
}

// Replaces all layers; with null the sampler is left empty. The voice keeps the pointer and makes
// no copy of the list, which has to live until another is registered.
void CDS1Voice::RegisterSI(TSampleList const* pSamples)
{
    m_pSamples = pSamples;
    m_bFresh = true;
    m_bStereoSamples = false;
    m_Sampler.ClearAllLayerInfo();
    m_Sampler.Reset();
    if (!pSamples)
        return UpdatePitches();
    const long lLayers = std::min(long(pSamples->size()), CSampleOsc::kMaxLayers);
    for (long i = 0; i < lLayers; ++i) {
        TSampleShareData const& sample = (*pSamples)[i];
        m_Sampler.SetLayerSampleBuffer(sample.m_iChannels == 2 ? CSampleOsc::kStereo : CSampleOsc::kMono, i,
                                       sample.m_pSamples, sample.m_lFrames);
        m_Sampler.SetLayerSampleRate(i, sample.m_fSampleRate);
        m_Sampler.SetLayerPitch(i, sample.m_fTune);
        m_Sampler.SetLayerVelRange(i, sample.m_fVelLow, sample.m_fVelHigh);
        std::fill_n(m_Sampler.m_vLayers[i].m_aGain, 2, GainFromDb(float(sample.m_iGain)));
        // One stereo layer is enough to move the sampler to its own pair of lines; otherwise it
        // writes to the second oscillator's.
        m_bStereoSamples = m_bStereoSamples || sample.m_iChannels > 1;
    }
    m_Sampler.SetLayerMax(lLayers, true);
    m_Sampler.SetOutput(0, Audio(m_bStereoSamples ? kSampleLine : kOsc2Line));
    m_Sampler.SetOutput(1, m_bStereoSamples ? Audio(kSampleLine + 1) : nullptr);
    UpdatePitches(); // with the layers, the pitch was cleared, too
}

void CDS1Voice::SamplePlayOnly(bool bPreview, bool bRepeat, bool bFullVoice)
{
    m_bFresh = true;
    m_bPreview = bPreview;
    m_bRepeat = bRepeat;
    m_bFullVoice = bFullVoice;
    // The sampler loops by itself only when a bare sample is previewed. A repeated full voice is
    // started again by GetSignal, once its amplitude has ended.
    m_Sampler.SetRepeat(bPreview && bRepeat && !bFullVoice);
}

// Notes

void CDS1Voice::Start(float fKey, float fVelocity, float fAccentdB)
{
    m_fAccent = fAccentdB;
    m_fVelocity = fVelocity;
    m_bJump = true;
    // Drops frames of the note before that weren't given out yet. If they are to fade, FadeInto
    // has to run first.
    m_lLeft = 0;
    if (m_bPreview && !m_bFullVoice)
        return m_Sampler.StartWithVelAndDelay(fVelocity, 0.0f);
    // 0 or less means no key and plays at 60, where the notes are as the parameters say. Has to be
    // set before UpdatePitches.
    m_fKey = fKey > 0.0f ? fKey : 60.0f;
    UpdatePitches();
    m_abStarted[0] = m_abStarted[1] = true;

    m_lPlayed = 0;
    std::fill_n(m_afAhead, 4, 0.0f);
    std::fill(std::begin(m_alRunUntil), std::end(m_alRunUntil), 0L);
    for (TLfo& lfo : m_aLfo)
        lfo.m_Lfo.Start();
    for (CBezierEnv& env : m_aEnv) {
        env.SetStart(fVelocity);
        env.Start();
    }
    // Levels are taken at the end of each control block. The amplitude's first value, 0, is where the note comes from:
    // it is skipped here.
    m_ProcData.BeginBlock(m_ProcData.m_lControlBlockSize, m_ProcData.m_lPosition);
    m_aEnv[3].BezierProcess(false);
    for (auto& aStage : m_aaFilter)
        for (CStateVarTV& filter : aStage)
            filter.Reset();
    m_Tone.Reset();
    m_DistortOut.Reset();
    m_EQ.Reset();
    for (CBitcrusher& crusher : m_aCrusher)
        crusher.Reset();
    m_Shaper.Reset();
    m_Spread.Reset();

    switch (m_lOsc1Type) {
    case kShaper1: m_Shaper1.Start(); break;
    case kFM: m_FM.Start(); break;
    default: break;
    }
    switch (m_lOsc2Type) {
    case kShaper2: m_Shaper2.Start(); break;
    case kSampler: m_Sampler.StartWithVelAndDelay(fVelocity, 0.0f); break;
    default: {
        m_String.Reset(); // so that every hit is the same: the one before may have ended while it swung
        // The string tells how many elements it uses for this hit, and exciter and pickup need the
        // number, so the string comes first.
        const long lElements = m_String.SetStart(fVelocity, 0.0f, 1.0f, 0.0f);
        m_String.Start();
        m_Exciter.SetStart(fVelocity, 0.0f, lElements);
        m_Exciter.Start();
        m_Pickup.SetStart(60.0f, lElements);
        m_Pickup.Start();
        break;
    }
    }
    m_Noise.Start();
}

void CDS1Voice::Stop()
{
    // Skip catches up on the time that these three envelopes have rested, so that the release
    // starts from the right moment; it has to come before Stop.
    for (long i = 0; i < 3; ++i) // until now the envelopes were held
        m_aEnv[i].Skip(Rested(i, m_lPlayed));
    for (CBezierEnv& env : m_aEnv)
        env.Stop();
}

// Renders the rest of the sound ahead and adds it to the ring, so that the voice is free at once
// for another note. Each channel of ppWork needs room for kFrames frames.
void CDS1Voice::FadeInto(CTailRing& ring, float* const* ppWork, bool bStereo, long lValid, float fGain)
{
    const long lFade = CTailRing::kFrames - m_ProcData.m_lControlBlockSize; // behind the m_lLeft frames that are left
    float* const apBefore[2] = { m_apOutput[0], m_apOutput[1] };
    std::copy_n(ppWork, 2, m_apOutput);
    CDS1Voice* p = this;
    Render(&p, 1, FramesFor(CTailRing::kFrames) > 0 ? lFade : 0, m_lNextPosition - m_lLeft, lValid, nullptr);
    // For example, with a ring of 512 frames and a control block of 32, up to 480 frames are
    // rendered; with 10 left over that makes 490, and the last 22 are set to 0.
    const long lFrames = m_lLeft + m_lRendered;
    if (m_lRendered > 0)
        RenderOutput(bStereo, true);
    std::copy_n(apBefore, 2, m_apOutput);
    for (long c = 0; c <= long(bStereo); ++c) {
        std::copy_n(m_aLeft[c].data(), m_lLeft, ppWork[c]);
        std::fill(ppWork[c] + lFrames, ppWork[c] + CTailRing::kFrames, 0.0f);
        ring.Add(c, ppWork[c], fGain);
    }
    // Comes last, since it sets m_lLeft and m_lRendered to 0. The LFOs are left out, so their
    // phase doesn't jump with the fade.
    ResetWithoutLFOs();
}

// Also the place where a previewed full voice repeats: when envelope 4 has ended and no frames are
// left, it starts again with key 0, which means 60, and velocity 0.75. In a preview the answer is
// true in any case.
bool CDS1Voice::GetSignal()
{
    if (!m_bPreview)
        return m_lLeft > 0 || m_aEnv[3].GetSignal();
    if (m_bRepeat && m_bFullVoice && m_lLeft == 0 && !m_aEnv[3].GetSignal())
        Start(0.0f, 0.75f, 0.0f);
    return true;
}

void CDS1Voice::Reset()
{
    ResetWithoutLFOs();
    for (TLfo& lfo : m_aLfo)
        lfo.m_Lfo.Reset();
}

void CDS1Voice::ResetWithoutLFOs()
{
    for (ICGen* p : std::initializer_list<ICGen*>{ &m_Shaper1, &m_Shaper2, &m_FM, &m_Sampler, &m_String, &m_Exciter,
                                                   &m_Noise, &m_Tone, &m_DistortOut, &m_EQ, &m_Shaper })
        p->Reset();
    for (CBezierEnv& env : m_aEnv)
        env.Reset();
    for (auto& aStage : m_aaFilter)
        for (CStateVarTV& filter : aStage)
            filter.Reset();
    for (CBitcrusher& crusher : m_aCrusher)
        crusher.Reset();
    m_Spread.Reset();
    m_lLeft = m_lRendered = 0;
    m_bEQRan = false;
    m_bJump = true;
}

// Graphs

bool CDS1Voice::GetGraphData(long lGraph, long lPart, float* pBuffer, long lPoints)
{
    if (!pBuffer || lPoints < 1)
        return false;
    switch (lGraph) {
    case kGraphOsc1: m_Shaper1.GetGraphData(pBuffer, lPoints); break;
    case kGraphFM:
        m_FM.GetGraphData(pBuffer, lPoints,
                          m_aRoute[kOsc2Pitch].m_fBase / std::max(m_aRoute[kOsc1Pitch].m_fBase, 1.0f));
        break;
    case kGraphOsc2: m_Shaper2.GetGraphData(pBuffer, lPoints); break;
    case kGraphSample: return m_Sampler.GetGraphData(pBuffer, lPoints, lPart);
    case kGraphLfo1:
    case kGraphLfo2: m_aLfo[lGraph - kGraphLfo1].m_Lfo.GetGraphData(pBuffer, lPoints, 1.0f, 8.0f, 0.0f); break;
    case kGraphEQ: return m_EQ.GetGraphData(pBuffer, lPoints, 0, lPart, 18) != 0;
    default: return false;
    }
    // Waves between -1 and 1 come out between -0.5 and 0.5. Sample and EQ return above and aren't
    // halved.
    Vec::Scale(pBuffer, 0.5f, pBuffer, Vec::TLen(lPoints));
    return true;
}
}
