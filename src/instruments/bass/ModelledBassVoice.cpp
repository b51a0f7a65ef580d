/*
 * Plays one string of the bass: a simulated string, up to three objects acting on it and two
 * pickups, whose signals are mixed to stereo under an envelope. Start decides how a note follows
 * the last one: afresh, struck again while still swinging, or legato by a change of pitch alone.
 * Process then renders a control block at a time. The parts pass their data through m_fPitch,
 * m_fLevel and the rows of m_vAudio, to which the constructor connects them once.
 */
#include "instruments/bass/ModelledBassVoice.h"
#include "synth/Synth.h"
#include <algorithm>

inline namespace vxdsp {

using E = CFDExcite2D;

namespace {
// The kind of an object, its width, and its second variation
struct TObjectType
{
    long m_lType;
    float m_fWidth, m_fTweak;
};
} // namespace
// Indexed by the type number minus one. The numbers are those in the shell's type menus, so the
// order is fixed: Pick is 4 and finds kObjectTypes[3], Damp is 15 and finds kObjectTypes[14].
// Types 5 and 6 are the same bow in two widths.
static constexpr TObjectType kObjectTypes[] = {
    { E::kImpulse, 3.5f, 0 }, { E::kStrike, 1, 0 }, { E::kGravStrike, 1, 0 },
    { E::kPick, 1, 0 }, { E::kBow, 1, 0 }, { E::kBow, 3, 0 },
    { E::kBlow, 3, 0 }, { E::kNoise, 2, 0 }, { E::kDisturb, 7, 0 },
    { E::k2DDisturbBoth, 1, 0 }, { E::k2DFret, 1, 0 }, { E::kBouncing, 1, -0.5f },
    { E::kMass, 3, 0 }, { E::kBound, 1, 0 }, { E::k2DDamp, 1, 0 },
    { E::kExternal, 1, 0 }, { E::kBowWide, 3, 0 }, { E::k2DPushEnd, 1, 0 },
};

// The parts keep pointers to members of this object, so a voice has to stay at its address.
CModelledBassVoice::CModelledBassVoice(CProcData& procData, float fOpenNote, float* pLeft, float* pRight)
    : m_String(procData, nullptr, 0), m_aObjects{ E(procData, nullptr), E(procData, nullptr), E(procData, nullptr) },
      m_aPickups{ CFDPickup2D(procData), CFDPickup2D(procData) }, m_Mixer(procData, kPickups, 2, nullptr),
      m_vAudio(size_t(kPickups * procData.m_lMaxFrames)), m_Tuning(procData, 0), m_Pitch(procData, 0),
      m_Bend(procData, 0), m_Envelope(procData), m_aGuards{ CBoundGuard(procData), CBoundGuard(procData) }
{
    m_String.SetStringBaseTune(fOpenNote);
    m_String.SetModulation(0, &m_fPitch);
    // The tuning has no input and so begins the sum in m_fPitch anew in each block; the two
    // sources below then add to it. With a detuning of 0.1, note 40 and a bend of 2 the sum is
    // 42.1.
    m_Tuning.SetOutput(0, &m_fPitch);
    m_Tuning.SetTime(10.0f);
    for (CSource* pSource : { &m_Pitch, &m_Bend }) { // each adds to m_fPitch
        pSource->SetInput(0, &m_fPitch);
        pSource->SetOutput(0, &m_fPitch);
    }
    m_Bend.SetTime(50.0f);

    m_Envelope.SetOutput(0, &m_fLevel);
    m_Envelope.SetAttack(10.0f);
    m_Envelope.SetMaxVeloAttack(10.0f);
    m_Envelope.SetDecay(100.0f);
    m_Envelope.SetSustain(0.5f);
    m_Envelope.SetRelease(100.0f);
    m_Envelope.SetVeloToLevel(1.0f);
    m_Envelope.SetStopOnSusNull(true);

    CFDPickup2D* apPickups[kPickups];
    for (long i = 0; i < kPickups; ++i) {
        float* const pRow = m_vAudio.data() + i * procData.m_lMaxFrames;
        apPickups[i] = &m_aPickups[i];
        m_String.SetOutput(i, pRow);
        m_aGuards[i].SetInput(0, pRow);
        m_Mixer.SetInput(i, pRow);
        m_Mixer.SetModulation(i, 0, &m_fLevel);
        m_Mixer.SetLevelModOffset(i, 0.0f);
        m_Mixer.SetLevelModScale(i, 1.0f);
    }
    m_String.SetPickups(kPickups, apPickups);
    m_Mixer.SetOutput(0, pLeft);
    m_Mixer.SetOutput(1, pRight);
    m_Mixer.SetImposeLevel(1.0f);
    OrderObjects();
}

void CModelledBassVoice::Reset()
{
    for (CSource* pSource : { &m_Tuning, &m_Pitch, &m_Bend })
        pSource->Reset();
    m_Envelope.Reset();
    m_String.Reset();
    for (long i = 0; i < kPickups; ++i) {
        m_aPickups[i].Reset();
        m_aGuards[i].Reset();
    }
    for (E& object : m_aObjects)
        object.Reset();
    m_Mixer.Reset();
}

void CModelledBassVoice::Start(float fPitch, float fVelocity, long lMode)
{
    // Asked before anything is restarted, as starting the envelope would change the answer. If
    // nothing sounds, legato and restart both become a fresh start.
    const bool bSounds = GetSignal();
    const bool bLegato = lMode == CSynthDefines::kStartLegato && bSounds;
    // Just a legato note glides; others jump to their pitch. Legato then leaves the fret alone,
    // and FindPitch frets anew if the glide leads too far.
    m_Pitch.SetValue(fPitch, !bLegato);
    if (bLegato)
        return;
    // A string that is struck again goes on from where it is: a jump would click
    const bool bGoesOn = lMode == CSynthDefines::kStartRestart && bSounds;
    m_fFretted = fPitch;
    m_Envelope.SetStart(fVelocity, !bGoesOn);
    m_Envelope.Start();
    if (!bGoesOn) {
        m_Bend.Reset();
        m_String.Reset();
        for (CBoundGuard& guard : m_aGuards)
            guard.Reset();
        m_Mixer.SetStart(60.0f, false);
        m_Mixer.Start();
    }
    // Also brings a fret to the position that SetObjectPosition only stored.
    for (long i = 0; i < kObjects; ++i)
        m_aObjects[i].SetRelPosition(m_afPositions[i]);
    // The string comes first because objects and pickups need its number of elements.
    const long lElements = m_String.SetStart(fVelocity, fPitch, 1.0f, 0.0f);
    m_String.Start();
    for (E& object : m_aObjects) {
        if (!bGoesOn)
            object.Reset();
        object.SetStart(fVelocity, fPitch, lElements);
        object.Start();
    }
    for (CFDPickup2D& pickup : m_aPickups) {
        pickup.SetStart(fPitch, lElements);
        if (bGoesOn)
            continue;
        pickup.Reset();
        pickup.Start();
    }
}

// Begins the release; Process must go on until GetSignal turns false.
void CModelledBassVoice::Stop()
{
    m_Envelope.Stop();
    m_String.Stop();
    for (E& object : m_aObjects)
        object.Stop();
}

void CModelledBassVoice::SetObjectType(long lObject, long lType)
{
    const bool bKnown = lType >= 1 && lType <= long(std::size(kObjectTypes));
    const TObjectType type = bKnown ? kObjectTypes[lType - 1] : TObjectType{ E::kNone, 1.0f, 0.0f };
    E& object = m_aObjects[lObject];
    object.SetType(type.m_lType);
    object.SetWidth(type.m_fWidth);
    object.SetTweak2(type.m_fTweak);
    OrderObjects();
}

void CModelledBassVoice::SetObjectPosition(long lObject, float fPosition)
{
    m_afPositions[lObject] = fPosition;
    if (m_aObjects[lObject].GetType() != E::k2DFret)
        m_aObjects[lObject].SetRelPosition(fPosition);
}

// Dampers and masses act first, barriers last
void CModelledBassVoice::OrderObjects()
{
    // Within a rank the objects keep their order, and those without a type are left out: Pick,
    // Bound, Damp becomes Damp, Pick, Bound.
    const auto rank = [](E* p) {
        const long l = p->GetType();
        return l == E::k2DDamp || l == E::kMass ? 0 : l == E::kBound ? 2 : 1;
    };
    E* apObjects[kObjects];
    long n = 0;
    for (long lRank = 0; lRank < 3; ++lRank)
        for (E& object : m_aObjects)
            if (object.GetType() != E::kNone && rank(&object) == lRank)
                apObjects[n++] = &object;
    m_String.SetExciters(n, apObjects);
}

// Finds the pitch to which the string is bent from its fret. Beyond kMostUp and kMostDown it is fretted anew.
void CModelledBassVoice::FindPitch(float fBend)
{
    constexpr float kMostUp = 3.0f, kMostDown = -5.0f;
    m_Tuning.Process();
    m_Pitch.Process();
    m_Bend.Process();
    m_fPitch += fBend;
    if (const float f = m_fPitch - m_fFretted; f > kMostUp || f < kMostDown) {
        m_fFretted = m_fPitch;
        m_String.Refret(m_fPitch);
        for (CFDPickup2D& pickup : m_aPickups)
            pickup.Start();
    }
    // Lays the distance from the fret on the open note. For an open note of 28, fretted at 40, a
    // target of 42 gives 30. A target of 43.5 lies more than 3 above, so the string is fretted
    // there and gets 28.
    m_fPitch += m_String.GetStringBaseTune() - m_fFretted;
}

void CModelledBassVoice::Process(float fBend)
{
    // Pitch and envelope precede their readers, the string and the mixer. The guards work on the
    // pickups' rows before these are mixed.
    FindPitch(fBend);
    m_Envelope.Process();
    m_String.Process();
    for (CBoundGuard& guard : m_aGuards)
        guard.Process();
    m_Mixer.Process();
}
}
