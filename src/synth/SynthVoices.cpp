// Voice allocation: which voice a note gets, which one has to end for it, and when voices are released
#include "synth/SynthBackplane.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

static constexpr float kDetune[16] = { 0.015f, -0.045f, 0.06f,  -0.03f, 0.045f, -0.06f,  0.03f, -0.015f,
                                       0.12f,  -0.105f, 0.075f, -0.09f, 0.105f, -0.075f, 0.09f, -0.12f };

// Voices that are out of tune with each other are soon anywhere in their cycles. They begin like that, too: in phase, a
// stack would be far too loud. With this times the square of their index, they are together about as loud as unrelated
// voices, in all partials and however many they are.
static constexpr float kHeadStart = 0.381f;
static constexpr float kInTune = 0.01f; // so little unison detune is none: a stack would drift apart in minutes

float CSynth::PitchOffset(long lKey, float fDetune) const
{
    const float fStretch =
        m_pfStretchTune ? m_pfStretchTune[lKey] * (lKey < m_lStretchRefKey ? m_fStretchBelow : m_fStretchAbove) : 0.0f;
    return m_fTranspose + m_fTune + 0.01f * (fStretch + fDetune);
}
float CSynth::Tuning(long lKey, long lTime) const
{
    return m_pHost ? 0.01f * m_pHost->GetNoteTuning(lKey, lTime) : 0.0f;
}

// Unison

bool CSynth::DriftsApart() const { return m_bUnisonVaries || m_fUnisonDetune > kInTune; }

bool CSynth::InUse(long lVoice) const { return m_pBackplane->m_abVoiceInUse[lVoice]; }

long CSynth::UnisonSize() const
{
    return IsMono()   ? std::clamp(m_lUnison.Get(), 1L, std::max(m_lNumVoices, 1L))
           : IsPoly() ? std::clamp(m_lUnison.Get(), 1L, 8L)
                      : 1;
}

// The voices that may begin a stack
long CSynth::PolyRange() const
{
    const long lUnison = m_lUnison,
               lRange = lUnison > 1 ? std::min(m_lPolyphony.Get(), m_lNumVoices / lUnison) : m_lPolyphony.Get();
    return std::clamp(lRange, 1L, std::max(m_lNumVoices, 1L));
}

int CSynth::UnisonStackVoice(int v, int i) const
{
    const int iSize = int(UnisonSize());
    if (i < 0 || i >= iSize)
        return -1;
    if (IsMono())
        return v == 0 ? i : -1;
    if (i == 0)
        return v;
    const int iPartner = iSize == 2 ? int(m_lNumVoices) - 1 - v : v + i * (int(m_lNumVoices) / iSize);
    return iPartner < m_lNumVoices ? iPartner : -1;
}

float CSynth::GetVoiceDetuneMonophonic(int i, float fKey) const
{
    const long lSize = UnisonSize();
    const float fWider = m_bUnisonDetuneComp && lSize >= 3 ? std::sqrt(0.5f * float(lSize)) : 1.0f;
    const float fByKey = m_fDetuneKeyScaling != 0.0f ? std::exp2((60.0f - fKey) * m_fDetuneKeyScaling / 12.0f) : 1.0f;
    return fWider * fByKey * kDetune[i & 15];
}
float CSynth::GetVoiceDetune(long v, int i, float fKey) const
{
    const long lSize = UnisonSize();
    const float a = GetVoiceDetuneMonophonic(int(v & 15), fKey), b = GetVoiceDetuneMonophonic(int(15 - (v & 15)), fKey);
    return lSize < 2 || i == 0 ? a : a + (b - a) * float(i) / float(lSize - 1);
}

unsigned char CSynth::GetMostRecentlyPressedAndHeldNote() const
{
    long lBest = 128;
    for (long k = 0; k < 128; ++k)
        // The newest has 0, which becomes the largest number here
        if (m_aNote[k].m_lHeld > 0 && (lBest == 128 || m_aNote[k].m_uPressed - 1 > m_aNote[lBest].m_uPressed - 1))
            lBest = k;
    return uint8_t(lBest);
}

bool CSynth::IsAnyNoteHeld() const
{
    return std::any_of(m_aNote, m_aNote + 128, [](TNote const& note) { return note.m_uPressed != 0; });
}

// Robbing

template <class F> long CSynth::Oldest(long lVoices, bool const* pExcluded, F&& wanted) const
{
    long lBest = -1;
    for (long v = 0; v < lVoices; ++v)
        if (!(pExcluded && pExcluded[v]) && InUse(v) && wanted(v) &&
            (lBest < 0 || m_aVoice[v].m_lAge > m_aVoice[lBest].m_lAge))
            lBest = v;
    return lBest;
}

long CSynth::FindVoiceRobbingCandidateFullyPolyphonic(bool bReleased, bool const* p) const
{
    long v = bReleased ? Oldest(m_lNumVoices, p,
                                [this](long i) { return !m_aVoice[i].m_bActive && !IsHeld(m_aVoice[i].m_lKey); })
                       : -1;
    if (v < 0 && m_bSustain)
        v = Oldest(m_lNumVoices, p, [this](long i) { return m_aVoice[i].m_bActive && !IsHeld(m_aVoice[i].m_lKey); });
    return v >= 0 ? v : Oldest(m_lNumVoices, p, [this](long i) { return m_aVoice[i].m_bActive; });
}

long CSynth::FindVoiceRobbingCandidatePolyphonicPreflight(long lKey, long lChannel) const
{
    const long lVoices = PolyRange();
    if (IsMemberChannel(lChannel)) { // one note per channel: the newest, as others may still ring from before that
        long lNewest = -1;
        const auto age = [this](long v) { return m_abVoicePending[v] ? 0 : m_aVoice[v].m_lAge; };
        for (long v = 0; v < lVoices; ++v)
            if (InUse(v) && ChannelOf(v) == lChannel && (lNewest < 0 || age(v) < age(lNewest)))
                lNewest = v;
        if (lNewest >= 0)
            return lNewest;
    }
    if (m_eKybdMode != kPoly) {
        // Two strings of a guitar may hold the same key, each on its own channel
        const auto isOthers = [=, this](long v) {
            return m_cBaseChannel < 255 && lChannel != 255 && ChannelOf(v) != lChannel &&
                   (m_abVoicePending[v] || m_aVoice[v].m_bActive);
        };
        for (long v = 0; v < lVoices; ++v)
            if (KeyOf(v) == lKey && !isOthers(v))
                return v;
        return -1;
    }
    const auto RobAbove = [&](long lMost, auto&& counts) {
        if (lMost < 1)
            return -1L;
        const auto plays = [&](long v) { return !m_abVoicePending[v] && counts(v); };
        long lCount = 0;
        for (long v = 0; v < lVoices; ++v)
            lCount += InUse(v) && plays(v);
        return lCount >= lMost ? Oldest(lVoices, nullptr, plays) : -1;
    };
    const long v = RobAbove(m_lMaxVoicesPerNote, [&](long i) { return m_aVoice[i].m_lKey == lKey; });
    return v >= 0 ? v : RobAbove(m_lMaxReleasingVoices, [&](long i) { return !m_aVoice[i].m_bActive; });
}

long CSynth::FindVoiceRobbingCandidatePolyphonic(long lKey, bool const* p) const
{
    const long lVoices = PolyRange();
    long v = Oldest(lVoices, p, [this](long i) { return !m_aVoice[i].m_bActive && !m_abVoicePending[i]; });
    if (v < 0 && m_bSustain)
        v = Oldest(lVoices, p, [=, this](long i) {
            return !m_abVoicePending[i] && (m_aVoice[i].m_lKey == lKey || !IsHeld(m_aVoice[i].m_lKey));
        });
    if (v < 0)
        v = Oldest(lVoices, p, [this](long i) { return !m_abVoicePending[i]; });
    return v;
}

long CSynth::FindVoiceRobbingCandidateMonophonic(bool const* p) const
{
    long lCount = 0, lSecond = -1;
    for (long v = 0; v < UnisonSize(); ++v)
        if (InUse(v) && !p[v] && ++lCount == 2)
            lSecond = v;
    return lCount > 2 ? lSecond : -1;
}

long CSynth::FindVoiceRobbingCandidate(bool const* pExcluded) const
{
    if (m_eKybdMode == kKeyVoices)
        return FindVoiceRobbingCandidateFullyPolyphonic(true, pExcluded);
    return IsPoly() ? FindVoiceRobbingCandidatePolyphonic(-1, pExcluded)
                    : FindVoiceRobbingCandidateMonophonic(pExcluded);
}

void CSynth::MarkStopped(long v)
{
    m_aVoice[v].m_bActive = false;
    m_aVoice[v].m_lAge = kReleased;
    if (m_bPressureToVoices)
        m_pBackplane->SetPolyPressure(v, 0.0f);
}
bool CSynth::StopSpecificVoice(long v, float fRelease)
{
    m_pBackplane->Stop(v, fRelease);
    MarkStopped(v);
    return true;
}
bool CSynth::StopFastSpecificVoice(long v)
{
    m_pBackplane->Shutdown(v, 0);
    m_aVoice[v].m_bActive = false;
    m_aVoice[v].m_lAge = kReleased;
    return true;
}

// Notes

bool CSynth::FadeOut(long lVoice)
{
    long lFades = 0;
    ForStack(lVoice, [&](long v, int i) {
        const long l = m_pBackplane->Shutdown(v, m_lShutdownBlocks);
        lFades = i == 0 ? l : lFades;
    });
    return lFades >= 1;
}

// lTime: the end of the fade, counted from the frame at which the event is acted on, however late it came
void CSynth::Defer(TEvent const& event, uint8_t uChannel, uint8_t uKey, uint8_t uVelocity, float fDetune, long lTime,
                   long lTag)
{
    TEvent later = event;
    later.SetMidi1Message(uint8_t(0x90 | (uChannel & 15)), uKey, uVelocity);
    later.m_lTime = lTime;
    later.m_iDetune = int8_t(fDetune);
    later.m_uExtra = uint64_t(lTag);
    m_DeferredQueue.In(later, false);
}

void CSynth::StartDeferred()
{
    TEvent event;
    if (m_DeferredQueue.Out(event, true) != CMidiEventQueue::kDone)
        return;
    if (const uint64_t v = event.m_uExtra; IsPoly() && v < kMaxVoices && m_abVoicePending[v]) {
        const TWaitingNote note = m_aWaiting[v];
        AllocateVoice(event, note.m_uChannel, note.m_uKey, note.m_uVelocity, note.m_fDetune, event.m_lTime, long(v));
    } else {
        AllocateVoice(event, uint8_t(event.Channel()), uint8_t(event.GetData1()), uint8_t(event.GetData2()),
                      float(event.m_iDetune), event.m_lTime, long(event.m_uExtra));
    }
}

void CSynth::StartVoice(long v, int i, float fDetune, uint8_t uChannel, long lKey, float fPitch, float fTuning,
                        float fVelocity, long lMode)
{
    const bool bMember = IsMemberChannel(uChannel);
    m_pBackplane->SetVoicePitchbend(v, bMember ? m_afChannelBend[uChannel & 15] : 0.0f);
    for (size_t c = 0; c < kVoiceControllers; ++c) { // the voice still has those of its last note
        const uint8_t uValue = bMember ? m_aaChannelControls[uChannel & 15][c] : 0;
        m_abControlSeen[c] = m_abControlSeen[c] || uValue > 0;
        if (m_abControlSeen[c])
            m_pBackplane->SetVoiceControlChange(v, long(c), uValue);
    }
    const bool bSpread = DriftsApart(), bTogether = !bSpread && UnisonSize() > 1;
    m_pBackplane->m_fHeadStart = bSpread ? kHeadStart * float(i * i) : 0.0f;
    if (m_fGlideStart > kNoPitch)
        m_pBackplane->SetGlideStart(v, m_fGlideStart);
    float fGlideStart = m_pBackplane->GetGlideStart(v);
    if (fGlideStart <= kNoPitch)
        fGlideStart = fPitch;
    m_pBackplane->Start(v, fTuning, bTogether ? fPitch : fPitch + fDetune * m_fUnisonDetune, fVelocity, lMode);
    const float fPressure = bMember ? m_afChannelPressure[uChannel & 15] : m_afKeyPressure[lKey & 127];
    m_bKeyPressureSeen = m_bKeyPressureSeen || fPressure > 0.0f;
    if (bMember || m_bKeyPressureSeen) // the voice still has that of its last note
        m_pBackplane->SetPolyPressure(v, fPressure);
    m_aVoice[v] = { lKey, uChannel, 1, true, fGlideStart };
}

long CSynth::AllocateVoice(TEvent& event, unsigned char uChannel, unsigned char uKey, unsigned char uVelocity,
                           float fDetune, long lTime, long lTag)
{
    if (uKey > 127)
        return 0;
    if (IsPoly() && lTag >= 0 && !IsHeldOn(uKey, uChannel)) { // let go while it waited
        if (lTag < kMaxVoices)
            m_abVoicePending[lTag] = false;
        return 0;
    }
    m_fGlideStart = event.m_lTag == kStartsAgain ? event.m_fFaderValue : kNoPitch;
    const long lRange = std::min(PolyRange(), kMaxVoices);
    const bool bAnyBefore = std::any_of(m_aVoice, m_aVoice + lRange, [](TVoice const& v) { return v.m_bActive; });
    if (m_eKybdMode == kKeyVoices) {
        if (!AllocateKeyVoice(event, uChannel, uKey, uVelocity, PitchOffset(uKey, fDetune), Tuning(uKey, lTime)))
            return 0;
    } else if (IsPoly()) {
        AllocatePoly(event, uChannel, uKey, uVelocity, fDetune, float(uKey) + PitchOffset(uKey, fDetune),
                     Tuning(uKey, lTime), lTag);
    } else if (!IsMono() || !AllocateMono(event, uChannel, uKey, uVelocity, fDetune, lTime, lTag)) {
        return 0;
    }
    m_fLastPitch = float(uKey) + PitchOffset(uKey, fDetune);
    const float fVelocity = float(uVelocity) / 127.0f;
    if (!bAnyBefore)
        m_pBackplane->FirstVoiceOn(fVelocity, uKey);
    m_pBackplane->AnyVoiceOn(fVelocity, uKey);
    return 1;
}

// Ages the voices with every note, but never beyond the range of ages for held keys or for the pedal
void CSynth::GrowOlder(long lVoices)
{
    for (long v = 0; v < lVoices; ++v) {
        long& lAge = m_aVoice[v].m_lAge;
        lAge += lAge > 0 && lAge != kOldestHeld && lAge != kOldestPedal;
    }
}

long CSynth::AllocateKeyVoice(TEvent& event, uint8_t uChannel, long lKey, uint8_t uVelocity, float fOffset,
                              float fTuning)
{
    const long v = lKey - m_lLowestKey;
    if (v < 0 || v >= m_lNumVoices) {
        OutOfRangeNoteOn(uint8_t(lKey), uVelocity);
        return 0;
    }
    const bool bActive = m_aVoice[v].m_bActive;
    const auto Sounds = [this](long i) { return m_aVoice[i].m_bActive && InUse(i); };
    long lSounding = 0; // keys that are held longer than they sound take no place
    for (long i = 0; i < m_lNumVoices; ++i)
        lSounding += Sounds(i);
    if (!Sounds(v) && lSounding >= m_lPolyphony)
        if (const long lVictim = FindVoiceRobbingCandidateFullyPolyphonic(false, nullptr); lVictim >= 0)
            StopFastSpecificVoice(lVictim);
    m_pBackplane->Start(event, v, fTuning, fOffset, float(uVelocity) / 127.0f, bActive ? kStartAgain : kStartAttack);
    m_aVoice[v] = { lKey, uChannel, 1, true };
    GrowOlder(m_lNumVoices);
    return 1;
}

void CSynth::AllocatePoly(TEvent& event, uint8_t uChannel, long lKey, uint8_t uVelocity, float fDetune, float fPitch,
                          float fTuning, long lTag)
{
    const long lRange = PolyRange();
    long v = lTag, lMode = kStartAttack;
    bool bRob = false;
    if (lTag >= 0) {
        m_abVoicePending[v] = false;
    } else if ((v = FindVoiceRobbingCandidatePolyphonicPreflight(lKey, uChannel)) >= 0) {
        lMode = m_eKybdMode == kPolyRestart ? kStartRestart : kStartAttack;
        bRob = m_abVoicePending[v] || (lMode == kStartAttack && InUse(v));
    } else {
        for (long i = 0; i < lRange && v < 0; ++i) {
            const long lTry = m_bRoundRobin ? (m_lLastVoice + 1 + i) % lRange : i;
            if (!InUse(lTry) && !m_abVoicePending[lTry])
                v = m_lLastVoice = lTry;
        }
        if (v < 0) {
            bRob = true;
            v = FindVoiceRobbingCandidatePolyphonic(lKey, nullptr);
        }
        if (v < 0) { // all of them wait for other notes already
            v = m_lRobCounter < lRange ? m_lRobCounter : 0;
            m_lRobCounter = (v + 1) % lRange;
        }
    }
    const bool bWaits = m_abVoicePending[v]; // then this note takes the place of the one that waits
    if (bRob && (bWaits || FadeOut(v))) {
        m_aWaiting[v] = { uint8_t(lKey), uChannel, uVelocity, fDetune };
        if (!bWaits)
            Defer(event, uChannel, uint8_t(lKey), uVelocity, fDetune,
                  Now() + m_lShutdownBlocks * m_ProcData.m_lControlBlockSize, v);
        m_abVoicePending[v] = true;
    } else {
        ForStack(v, [&](long lVoice, int i) {
            StartVoice(lVoice, i, GetVoiceDetune(v, i, float(lKey)), uChannel, lKey, fPitch, fTuning,
                       float(uVelocity) / 127.0f, lMode);
        });
    }
    GrowOlder(lRange);
}

// False: the note is gone. It may become the newest one that is still held.
bool CSynth::AllocateMono(TEvent& event, uint8_t& uChannel, uint8_t& uKey, uint8_t& uVelocity, float fDetune,
                          long lTime, long lTag)
{
    const bool bLegato = m_eKybdMode == kLegato || m_eKybdMode == kLegatoRestart;
    const bool bOthers = m_aVoice[0].m_bActive && // keys that are held since another mode may have other voices
                         IsAnyNoteHeld();
    long lMode = !bLegato ? kStartAttack : bOthers ? kStartLegato : kStartRestart;
    if (lTag >= 0) {
        lMode = lTag;
        if (!IsHeldOn(uKey, uChannel)) {
            if (m_HeldNotes.empty()) {
                ForStack(0, [this](long v, int) { m_aVoice[v].m_bActive = false; }); // the voice has faded for no note
                return false;
            }
            uKey = m_HeldNotes.back().m_uKey;
            uChannel = m_HeldNotes.back().m_uChannel;
            uVelocity = m_HeldNotes.back().m_uVelocity;
        }
    } else if (lMode == kStartLegato && m_DeferredQueue.Size() > 0) {
        lMode = kStartRestart; // in place of the phrase's first note, which waits for the voice to fade
    }
    bool bRob = lTag < 0 && lMode != kStartLegato && InUse(0);
    if ((m_eKybdMode == kMonoRestart || m_eKybdMode == kLegatoRestart) && m_aVoice[0].m_lKey == uKey &&
        m_DeferredQueue.Size() == 0) {
        lMode = std::max(lMode, long(kStartRestart));
        bRob = false;
    }
    if (bRob && FadeOut(0)) {
        // The newest note takes the place of one that waits
        long lStart = Now() + m_lShutdownBlocks * m_ProcData.m_lControlBlockSize;
        for (TEvent waiting; m_DeferredQueue.Out(waiting, true) == CMidiEventQueue::kDone;)
            if (waiting.m_lTime >= Now())
                lStart = std::min(lStart, waiting.m_lTime);
        Defer(event, uChannel, uKey, uVelocity, fDetune, lStart, lMode);
        return true;
    }
    if (lTag < 0)
        m_DeferredQueue.Reset(); // here, too, the newest note replaces one that waits
    const float fPitch = float(uKey) + PitchOffset(uKey, fDetune), fTuning = Tuning(uKey, lTime);
    ForStack(0, [&](long v, int i) {
        StartVoice(v, i, GetVoiceDetuneMonophonic(i, float(uKey)), uChannel, uKey, fPitch, fTuning,
                   float(uVelocity) / 127.0f, lMode);
    });
    return true;
}

bool CSynth::Release(long lFirst, float fRelease)
{
    ForStack(lFirst, [&](long v, int) { m_bSustain ? HoldByPedal(v) : void(StopSpecificVoice(v, fRelease)); });
    return m_bSustain;
}

bool CSynth::Plays(long v, uint8_t uKey, uint8_t uChannel) const
{
    const long lChannel = m_aVoice[v].m_lChannel;
    return m_aVoice[v].m_bActive && m_aVoice[v].m_lKey == uKey &&
           (lChannel == uChannel || lChannel == 255 || uChannel == 255 || m_cBaseChannel == 255);
}

long CSynth::FindEndingVoice(uint8_t uKey, uint8_t uChannel, long lTime) const
{
    const long lRange = PolyRange();
    long lOldest = -1, lPlaying = 0; // lPlaying: also notes that still wait for their voice
    for (long v = 0; v < lRange; ++v) {
        lPlaying += m_abVoicePending[v] && m_aWaiting[v].m_uKey == uKey;
        if (!Plays(v, uKey, uChannel) || (m_bSustain && m_aVoice[v].m_lAge >= kPedal))
            continue;
        ++lPlaying;
        if (lOldest < 0 || m_aVoice[v].m_lAge > m_aVoice[lOldest].m_lAge)
            lOldest = v;
    }
    // An end doesn't say which note of its key it belongs to, and drawn notes often reach a little into the next one.
    // If the first has lost its voice to another note meanwhile, its end mustn't cut off the second. A later end does,
    // as the first one's may never come: a note that is cut is better than one that hangs.
    constexpr float kOverlap = 0.05f; // seconds
    // A synth that decides for another one runs no blocks, but its events have their time. Below 0: the host has
    // jumped.
    const long lSince = std::max(lTime, Now()) - m_aNote[uKey].m_lStart;
    const bool bOfLostNote =
        lPlaying == 1 && IsHeldOn(uKey, uChannel) && lSince >= 0 && lSince < long(kOverlap * m_fFs);
    return bOfLostNote ? -1 : lOldest;
}

// The one voice goes back to the newest key that is still held
bool CSynth::ReleaseMono(TEvent& event, uint8_t uKey, float fRelease, long lTime)
{
    if (m_aVoice[0].m_lKey != uKey || m_aVoice[0].m_lAge < 1 || m_aVoice[0].m_lAge > kOldestPedal)
        return false;
    if (m_bSustain)
        return Release(0, fRelease);
    const bool bLegato = m_eKybdMode == kLegato || m_eKybdMode == kLegatoRestart;
    const bool bBack = !m_HeldNotes.empty() && m_DeferredQueue.Size() == 0;
    if (!bBack || !bLegato)
        Release(0, fRelease);
    if (bBack) {
        const THeldNote held = m_HeldNotes.back();
        AllocateVoice(event, held.m_uChannel, held.m_uKey, held.m_uVelocity, 0.0f, lTime, -1);
    }
    return false;
}

long CSynth::DeallocateVoice(TEvent& event, unsigned char uChannel, unsigned char uKey, unsigned char uVelocity,
                             long lTime, bool bForced)
{
    const float fRelease = (float(uVelocity) - 64.0f) / 127.0f * 2.0f;
    const bool bVoiceForEachNote = m_eKybdMode == kPoly && m_lMaxVoicesPerNote != 1;
    if (!bForced && !bVoiceForEachNote && IsHeldOn(uKey, uChannel))
        return 0;

    const long lRange = IsMono() ? 1 : PolyRange();
    bool bHeldByPedal = false;
    if (m_eKybdMode == kKeyVoices) {
        const long v = uKey - m_lLowestKey;
        if (v < 0 || v >= m_lNumVoices) {
            OutOfRangeNoteOff(uKey, uVelocity);
            return 0;
        }
        bHeldByPedal = m_aVoice[v].m_bActive && Release(v, fRelease);
    } else if (IsMono()) {
        bHeldByPedal = ReleaseMono(event, uKey, fRelease, lTime);
    } else if (m_eKybdMode == kPoly && !bForced) {
        if (const long v = FindEndingVoice(uKey, uChannel, lTime); v >= 0)
            Release(v, fRelease);
        bHeldByPedal = m_bSustain;
    } else {
        for (long v = 0; v < lRange; ++v) // one, as a rule; on channels of their own a key may have got several
            if (Plays(v, uKey, uChannel))
                bHeldByPedal = Release(v, fRelease);
    }
    if (bHeldByPedal)
        return 0;

    if (std::none_of(m_aVoice, m_aVoice + lRange, [](TVoice const& v) { return v.m_bActive; }))
        m_pBackplane->LastVoiceOff();
    m_pBackplane->AnyVoiceOff(fRelease);
    return 1;
}
}
