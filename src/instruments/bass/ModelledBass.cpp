/*
 * Plays a bass with one voice per string. CModelledBass turns parameters into settings of the
 * strings and chooses how many notes may sound; the backplane holds the voices, glides the bender
 * and the pickup positions, and runs the voices in use for one control block per Render. Render
 * also leaves a bit mask of these strings, from which GetStringGraphData picks the shapes to draw.
 */
#include "instruments/bass/ModelledBass.h"
#include "dsp/Units.h"
#include <algorithm>

inline namespace vxdsp {

using V = CModelledBassVoice;

// Indexed by voice, not sorted by pitch: the last string lies 5 below the first. The pan tables in
// SetSpread go by the same index.
static constexpr float kOpenNotes[] = { 28.0f, 33.0f, 38.0f, 43.0f, 23.0f };
static constexpr float kPositionMs = 30.0f;
static constexpr long kFadeBlocks = 8;

// The strings

CModelledBassBackplane::CModelledBassBackplane(CProcData& procData)
    : TGridBackplane(procData, 2), m_Bend(m_ControlBlock, 0)
{
    m_Bend.SetTime(50.0f);
    m_Bend.SetOutput(0, &m_fBend);
    for (size_t i = 0; i < kVoices; ++i)
        m_apVoices[i] = std::make_unique<V>(m_ControlBlock, kOpenNotes[i], Out(0), Out(1));
    for (CGlide& position : m_aPickupPositions)
        position.SetLength(CGlide::Frames(kPositionMs, procData.m_fFs));
}

void CModelledBassBackplane::Reset()
{
    for (long i = 0; i < V::kPickups; ++i) {
        m_aPickupPositions[i].Jump();
        ForAll([=, this](V& string) { string.m_aPickups[i].SetRelPosition(m_aPickupPositions[i].Value()); });
    }
    ForAll([](V& string) { string.Reset(); });
    m_Bend.Reset(); // the player still holds the bender
    ResetGrid();
    m_uSounding = 0;
}

void CModelledBassBackplane::Render()
{
    const long lFrames = m_ControlBlock.m_lControlBlockSize;
    m_Bend.Process();
    for (long i = 0; i < V::kPickups; ++i)
        if (m_aPickupPositions[i].Next(lFrames).Moves())
            ForAll([=, this](V& string) { string.m_aPickups[i].SetRelPosition(m_aPickupPositions[i].Value()); });
    // One fill clears all outputs, which needs them one behind the other in memory.
    std::fill_n(Out(0), m_lNumOutputs * lFrames, 0.0f);
    // Collected in a local and stored once, so that the display doesn't get a half-built mask.
    // Strings 0 and 2 give 5.
    unsigned uSounding = 0;
    for (size_t v = 0; v < kVoices; ++v)
        if (m_abVoiceInUse[v]) {
            m_apVoices[v]->Process(m_fBend);
            uSounding |= 1u << v;
        }
    m_uSounding = uSounding;
}

void CModelledBassBackplane::SetSpread(float f, bool bMono)
{
    // With f = 1, mono puts voices 0 and 1 on opposite sides, while otherwise the strings spread
    // from -1 to 1 by index.
    constexpr float kPoly[] = { -1.0f, -1.0f, 0.0f, 1.0f, 1.0f }, kMono[] = { -1.0f, 1.0f, 0.0f, 0.0f, 0.0f };
    for (size_t i = 0; i < kVoices; ++i)
        m_apVoices[i]->SetPan(f * (bMono ? kMono : kPoly)[i]);
}

long CModelledBassBackplane::GetStringGraphData(long lSelector, float* pOut, long lCapacity)
{
    constexpr long kMost = 544;
    float af[kMost];
    // Leaves out the first and the last point; fewer than 3 points give 0. Each call overwrites
    // af, so a shape has to be used before the next one is fetched.
    const auto shape = [&](long v) { return std::max(m_apVoices[v]->m_String.GetGraphData(af, kMost) - 2, 0L); };
    const auto show = [&](long v) {
        const long n = shape(v);
        if (n > lCapacity)
            return 0L;
        std::copy_n(af + 1, n, pOut);
        return n;
    };
    // Read once: if it became 0 between the test and countr_zero, the index would lie beyond the
    // voices.
    const unsigned uSounding = m_uSounding;
    if (lSelector >= 1 && lSelector < kVoices)
        return show(lSelector);
    if (lSelector == -2)
        return uSounding ? show(std::countr_zero(uSounding)) : 0;
    if (lSelector != -1 || lCapacity < 1)
        return 0;
    std::fill_n(pOut, lCapacity, 0.0f);
    for (long v = 0; v < kVoices; ++v) {
        const long n = uSounding >> v & 1 ? shape(v) : 0;
        for (long i = 0; i < lCapacity && n > 0; ++i) {
            // Stretches n points over lCapacity places, so that shapes of different lengths can be
            // added. For 5 points and 9 places, i = 3 gives x = 1.5, halfway between points 1 and
            // 2. The max avoids a division by 0 when there is a single place.
            const float x = float(i) * float(n - 1) / float(std::max(lCapacity - 1, 1L));
            const long j = std::min(long(x), n - 1);
            pOut[i] += std::lerp(af[1 + j], af[1 + std::min(j + 1, n - 1)], x - float(j));
        }
    }
    return lCapacity;
}

// The instrument

CModelledBass::CModelledBass(float fFs, CBasicFXHost* pHost, long lMaxFrames)
    : CSynth(fFs, 0, 2, pHost, lMaxFrames, 1.0f / fFs)
{
    m_lShutdownBlocks = kFadeBlocks * CModelledBassBackplane::ControlBlockFor(fFs); // frames
    // SetVoices limits the polyphony by this number and reaches into the backplane, so both have
    // to be there first.
    m_lNumVoices = CModelledBassBackplane::kVoices;
    SetBackplane(new CModelledBassBackplane(m_ProcData));
    SetVoices();
    Reset();
}

void CModelledBass::SetVoices()
{
    // 0 voices means legato and 1 mono, both with a polyphony of 1; larger numbers are limited to
    // the strings there are.
    m_eKybdMode = m_lVoices == 0 ? kLegato : m_lVoices == 1 ? kMono : kPolyReuse;
    m_lPolyphony = std::clamp(m_lVoices, 1L, m_lNumVoices);
    m_lUnison = m_bUnison ? 2 : 0;
    m_fUnisonDetune = m_bUnison ? 0.2f : 0.01f;
    Backplane().SetSpread(m_bUnison ? 1.0f : 0.0f, IsMono());
    if (GetNumVoicesInUse() > 0)
        RestartVoices();
}

void CModelledBass::Set(long lParam, float f)
{
    CModelledBassBackplane& strings = Backplane();
    switch (lParam) {
    case kBassVoices:
        m_lVoices = long(f);
        SetVoices();
        return;
    case kBassUnison:
        m_bUnison = f > 0.0f;
        SetVoices();
        return;
    case kBassTranspose: m_fTranspose = f; return;
    case kBassTune: m_fTune = 0.01f * f; return;
    case kBassLevel:
        if (m_pHost)
            m_pHost->SetOutputGain(GainFromDb(f));
        return;
    case kBassGlide: return strings.ForAll([=](V& v) { v.SetGlide(f); });
    case kBassMonoMode: return SetBaseChannel(long(f));
    case kBassBendRange: m_fChannelBendRange = f; return;
    case kBassStiffness: return strings.ForAll([=](V& v) { v.m_String.SetStiffness(f); });
    case kBassInnerLoss: return strings.ForAll([=](V& v) { v.m_String.SetInnerLoss(f); });
    case kBassMediaLoss: return strings.ForAll([=](V& v) { v.m_String.SetMediaLoss(f); });
    case kBassResolution: return strings.ForAll([=](V& v) { v.m_String.SetNumElements(long(f)); });
    case kBassPickupA:
    case kBassPickupB: return strings.SetPickupPosition(lParam - kBassPickupA, f);
    case kBassPhase: return strings.ForAll([=](V& v) { v.m_Mixer.SetLevel(1, f != 0.0f ? -1.0f : 1.0f); });
    case kBassPickupZDistance:
    case kBassPickupZSigma:
        return strings.ForAll([=](V& v) {
            for (CFDPickup2D& pickup : v.m_aPickups)
                lParam == kBassPickupZSigma ? pickup.SetZSigma(f) : pickup.SetZDistance(f);
        });
    }
    // From the top block down, so each test needs only a lower bound. kBassStrengthZ lies among
    // the parameters of the first object without belonging to it: if it were at offset 5, offset 4
    // would stay 4 and offset 6 become 5.
    if (lParam >= kBassObject3)
        SetObject(2, lParam - kBassObject3, f);
    else if (lParam >= kBassObject2)
        SetObject(1, lParam - kBassObject2, f);
    else if (lParam >= kBassObject1 && lParam != kBassStrengthZ)
        SetObject(0, lParam - kBassObject1 - (lParam > kBassStrengthZ), f);
}

void CModelledBass::SetObject(long lObject, long lParam, float f)
{
    // Each string has its own three objects, which are kept alike here. The kObject values must
    // match the order of the parameters within all three blocks.
    Backplane().ForAll([=](V& string) {
        CFDExcite2D& object = string.m_aObjects[lObject];
        switch (lParam) {
        case kObjectOn: object.SetUsed(f != 0.0f); break;
        case kObjectType: string.SetObjectType(lObject, long(f)); break;
        case kObjectPosition: string.SetObjectPosition(lObject, f); break;
        case kObjectGate: object.SetGateMode(long(f)); break;
        case kObjectStrength: object.SetStrength(f); break;
        case kObjectTimbre: object.SetTimbre(f); break;
        case kObjectVelocity: object.SetVeloSens(f); break;
        case kObjectVariation: object.SetTweak1(f); break;
        }
    });
}
}
