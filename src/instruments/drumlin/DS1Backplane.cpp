// Which voices play, and their way into the outputs
#include "instruments/drumlin/DS1Backplane.h"
#include "framework/ControlSteps.h"
#include "framework/RuntimeFeatures.h"
#include "params/CTRLController.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

static constexpr long kMostSpareSlots = 4; // of one drum
static constexpr size_t kFewParams = 8;    // more new ones make a loaded drum another; fewer are a step back
static constexpr long kGraphPoints = 50;
static constexpr float kFadeMs = 10.0f, kControllerMs = 20.0f;
static constexpr long kKeySlots = CDS1Backplane::kFirstSpareSlot - CDS1Backplane::kFirstKeySlot;

CDS1Backplane::CDS1Backplane(CProcData& procData, CBasicFXHost* pHost, long lOutputs, long lStereoGroups,
                             long lMonoGroups)
    : CSynthBackplane(procData, lOutputs, 0), m_pHost(pHost), m_lStereo(lStereoGroups),
      m_lGroups(lStereoGroups + lMonoGroups),
      m_VoiceData(procData.m_lMaxFrames, procData.m_fFs, CDS1Voice::kControlTime), m_Seq(procData.m_fFs),
      m_vSines(size_t(4 * kGraphPoints)),
      m_GraphControl(size_t(CDS1Voice::kControlLines * m_VoiceData.m_lNumControlBlocks)), m_Lanes(m_VoiceData),
      m_vGroups(size_t(m_lGroups)), m_aControllers{ { m_VoiceData, 0 },
                                                    { m_VoiceData, 0 },
                                                    { m_VoiceData, 0 },
                                                    { m_VoiceData, 0 } },
      m_lFadeFrames(CGlide::Frames(kFadeMs, procData.m_fFs)), m_bSeqNotes(!CRuntimeFeatures::m_bLiveContext)
{
    std::vector<float> vFreqs(size_t{ kGraphPoints });
    for (long k = 0; k < kGraphPoints; ++k) // 20 Hz to 20 kHz
        vFreqs[k] = 20.0f * std::pow(10.0f, 3.0f * float(k) / float(kGraphPoints - 1));
    FillSineTable(double(procData.m_fFs), vFreqs.data(), kGraphPoints, m_vSines.data());
    for (auto& v : m_aOut)
        v.Allocate(size_t(procData.m_lMaxFrames + m_VoiceData.m_lControlBlockSize));
    for (auto& v : m_aTail)
        v.Allocate(size_t(CTailRing::kFrames));
    for (long k = 0; k < CDS1Voice::kMaxGroup; ++k) {
        m_aAudio[k].Allocate(size_t(CDS1Voice::kAudioLines * procData.m_lMaxFrames));
        m_aControl[k].Allocate(m_GraphControl.size());
    }
    // Slots whose numbers differ by a multiple of kMaxGroup share their work memory, as do slot 0
    // and the pre-listening voice. The two output buffers are shared by all voices made here, so
    // one voice's sound has to be added to the outputs before the next one is taken.
    const auto voice = [&](long lNumber, float* pControl) {
        auto p = std::make_unique<CDS1Voice>(m_VoiceData, m_aAudio[lNumber % CDS1Voice::kMaxGroup].data(), pControl,
                                             m_vSines.data(), lNumber, false);
        for (long c = 0; c < 2; ++c)
            p->SetOutput(c, m_aOut[c].data());
        p->SetControllers(&m_Controllers);
        return p;
    };
    for (long i = 0; i < kSlots; ++i)
        m_aSlots[i].m_pVoice = voice(i, m_aControl[i % CDS1Voice::kMaxGroup].data());
    m_pPreListen = voice(0, m_aControl[0].data());
    for (auto& p : m_apGraphVoice)
        p = voice(0, m_GraphControl.data());
    // Entry 0 is the value at the end of the previous block, which Process copies there; the
    // controllers write from entry 1 on. That is why there is one entry more than control blocks.
    for (long k = 0; k < 4; ++k) {
        m_aControllerValues[k].Allocate(size_t(1 + m_VoiceData.m_lNumControlBlocks));
        m_Controllers.m_apValues[k] = m_aControllerValues[k].data();
        m_aControllers[k].SetTime(kControllerMs);
        m_aControllers[k].SetOutput(0, m_aControllerValues[k].data() + 1);
    }
    m_Controllers.m_fWeight = WeightOfTime(m_VoiceData, kControllerMs);
    for (CGlide& fade : m_aFades) {
        fade.SetLength(m_lFadeFrames);
        fade.JumpTo(1.0f);
    }
    Reset();
}

CDS1Backplane::~CDS1Backplane() = default;

void CDS1Backplane::Reset()
{
    ResetVoiceUsed();
    if (m_bParamsChanged.Take()) // voices take all parameters with their next note
        for (long d = 0; d < kDrums; ++d) {
            // The changes are used up here without being sent to the voices, so the revision has
            // to rise. Otherwise Equip would take a slot for up to date and play its old
            // parameters.
            const TChanges changes = TakeChanges(d);
            m_auRevision[d] += changes.m_bWhole || changes.m_Params.any();
        }
    TakeSamples();
    for (TNRPNList& list : m_aNRPN)
        list.m_lCount = 0; // the notes that they were for don't come
    m_fAccent = 0.0f;
    for (long d = 0; d < kDrums; ++d)
        m_aFades[d].JumpTo(IsAudible(d) ? 1.0f : 0.0f);
    for (TGroup& group : m_vGroups)
        group.m_Tails.Reset();
    m_pPreListen->Reset();
    for (long i = 0; i < kSlots; ++i) {
        TSlot& slot = m_aSlots[i];
        if (std::exchange(slot.m_bPlayed, false) || m_Previews[size_t(i)])
            slot.m_pVoice->Reset();
        // A slot below kFirstKeySlot belongs to the drum of its number, the key slots to kKeyDrum;
        // spare slots belong to none until ChooseSpareSlot gives them one.
        slot.m_lDrum = i < kFirstKeySlot ? i : i < kFirstSpareSlot ? kKeyDrum : -1;
        slot.m_lAge = 0;
        slot.m_bHeld = slot.m_bPedal = false;
        if (m_Previews[size_t(i)]) // the preview goes on
            Equip(slot, i);
    }
    if (m_pKeyPlane)
        m_pKeyPlane->ResetVoiceUsed();
    m_lNumVoicesInUse = 0;
    m_Controllers.m_lNext = 0;
    m_News.m_uSounding = 0;
}

void CDS1Backplane::TickleMemory()
{
    for (long k = 0; k < CDS1Voice::kMaxGroup; ++k) {
        TickleMemoryRange(m_aAudio[k].data(), m_aAudio[k].size() * sizeof(float));
        TickleMemoryRange(m_aControl[k].data(), m_aControl[k].size() * sizeof(float));
    }
    TickleMemoryRange(m_vGroups.data(), m_vGroups.size() * sizeof(TGroup));
    for (TSlot const& slot : m_aSlots)
        TickleMemoryRange(slot.m_pVoice.get(), sizeof(CDS1Voice));
}

// What has changed on other threads

void CDS1Backplane::BeginBlock(long lFrames)
{
    // The side chain's data comes with Process. Until then FadeAway gets null pointers, but
    // already the number of frames that the block has left.
    m_lSideLeft = lFrames;
    m_apSide[0] = m_apSide[1] = nullptr;
    if (const bool bBypass = m_bBypassWanted; bBypass != m_bBypass) {
        m_bBypass = bBypass;
        Reset(); // no note waits for the end of the bypass
    }
    // After a change of pattern the sounding notes lose the offsets of their old step. Parameters
    // that would end a note stay moved, and keep their bit in m_Moved until the slot's next note.
    if (const long p = m_Seq.GetPlayingPattern(); std::exchange(m_lHeardPattern, p) != p)
        for (long i = 0; i < kSlots; ++i)
            if (m_abVoiceInUse[i] && m_aSlots[i].m_lDrum >= 0 && m_aSlots[i].m_lPattern != p)
                MoveBack(m_aSlots[i], true);
    TakeParams();
    TakeSamples();
    TakePreview();
}

CDS1Backplane::TChanges CDS1Backplane::TakeChanges(long d)
{
    TChanges changes;
    long lSet = 0;
    for (size_t w = 0; w < std::size(m_aauChanged[d]); ++w) {
        if (m_aauChanged[d][w].load(std::memory_order_relaxed) == 0)
            continue;
        // Takes the bits before it reads the words, so a bit that is set meanwhile stays for the
        // next call. Bit 3 of word 1 is parameter 67. lSet counts the flagged parameters even if
        // their value is the same, while m_Params marks those with a new value: a load flags all
        // of them but may change few.
        for (uint64_t u = m_aauChanged[d][w].exchange(0, std::memory_order_acquire); u != 0; u &= u - 1, ++lSet) {
            const size_t k = 64 * w + size_t(std::countr_zero(u));
            const float f = Word(d, long(k));
            changes.m_Params[k] = std::exchange(m_aafTaken[d][k], f) != f;
        }
    }
    changes.m_bWhole = lSet == CDS1Voice::kNumParams;
    return changes;
}

// Applies changed parameters to the drums' own slots. Spare slots take all parameters with their next note, and so do
// all slots of a drum that was loaded. If that is another drum, what rings fades out.
void CDS1Backplane::TakeParams()
{
    if (!m_bParamsChanged.Take())
        return;
    for (long d = 0; d < kDrums; ++d) {
        const auto [params, bWhole] = TakeChanges(d);
        if (!bWhole && params.none())
            continue;
        const uint32_t uBefore = m_auRevision[d]++;
        // Such a drum gets nothing sent here: its slots stay behind the raised revision, so Equip
        // gives them all parameters with their next note.
        if (bWhole && params.count() > kFewParams) {
            ForSlotsOf(d, [this](long i) { PrepareShutdown(i); });
            continue;
        }
        const long lFirst = d, lEnd = d == kKeyDrum ? kFirstSpareSlot : d + 1;
        for (long k = 0; k < CDS1Voice::kNumParams; ++k)
            for (long i = lFirst; i < lEnd && params[size_t(k)]; ++i) {
                if (CDS1Voice::EndsNote(k) && m_abVoiceInUse[i])
                    PrepareShutdown(i);
                m_aSlots[i].m_pVoice->SetParam(CDS1Voice::kFirstParam + k, HeardWord(m_aSlots[i], d, k));
            }
        // A slot that was up to date follows the drum's revision, say from 7 to 8. One that was
        // behind at 5 stays there, because it has got these changes but still needs the earlier
        // ones from Equip. After a load with few changes no slot follows, so they are equipped
        // anew.
        for (long i = lFirst; i < lEnd && !bWhole; ++i)
            m_aSlots[i].m_uRevision += m_aSlots[i].m_uRevision == uBefore;
    }
}

// Takes over new sample lists. Voices that still play an old list have to stop before.
void CDS1Backplane::TakeSamples()
{
    if (!m_bSamplesChanged.Take())
        return;
    for (long d = 0; d < kDrums; ++d) {
        if (m_aaSamples[0][d].HasNew()) {
            TSampleList const* const pOld = m_aaSamples[0][d].Playing();
            // Looks through all slots, since a spare one may still hold the list of the drum that
            // it played last. The order matters: the voice fades while it has its samples, gives
            // them up, and then the new list takes the place of the old.
            for (long i = 0; i < kSlots; ++i) {
                CDS1Voice& voice = *m_aSlots[i].m_pVoice;
                if (!pOld || voice.GetSamples() != pOld)
                    continue;
                if (voice.PlaysSamples())
                    PrepareShutdown(i);
                voice.UnRegisterSI();
            }
            m_aaSamples[0][d].TakeNew();
        }
        if (m_aaSamples[1][d].HasNew()) {
            if (m_lPreListenDrum == d) {
                FadeAway(*m_pPreListen, m_vGroups[0].m_Tails, true, 1.0f);
                m_pPreListen->UnRegisterSI();
            }
            m_aaSamples[1][d].TakeNew();
        }
    }
}

void CDS1Backplane::TakePreview()
{
    if (m_uPreview == 0)
        return;
    // The low five bits are the drum, the next three are flags: 99 = 64 + 32 + 3 is a repeated
    // preview of drum 3 without the full voice. With repeat the voice starts here at once; without
    // it, the voice is just set up for the preview.
    const uint32_t u = m_uPreview.Exchange(0);
    const long lDrum = u & 31;
    const bool bPreview = u & 32, bRepeat = u & 64, bFullVoice = u & 128;
    PrepareShutdown(lDrum);
    CDS1Voice& voice = *m_aSlots[lDrum].m_pVoice;
    voice.SamplePlayOnly(bPreview, bRepeat, bFullVoice);
    m_Previews.set(size_t(lDrum), bPreview);
    if (bPreview && bRepeat) {
        Equip(m_aSlots[lDrum], lDrum);
        voice.Start(0.0f, 0.75f, 0.0f);
        m_aSlots[lDrum].m_bPlayed = true;
        m_abVoiceInUse[lDrum] = true;
    }
}

// Notes

bool CDS1Backplane::AnySolo() const
{
    return std::any_of(m_auMixer, m_auMixer + kDrums, [](TShared<uint8_t> const& u) { return (u & kSoloed) != 0; });
}

float CDS1Backplane::AccentFor(long d, float fDB) const
{
    return m_Seq.GetRowFlags(m_Seq.GetPlayingPattern(), d) & CDS1Seq::kNoAccent ? 0.0f : fDB;
}

void CDS1Backplane::Choke(long lDrum)
{
    const long lGroup = long(Word(lDrum, 6));
    if (lGroup == 0)
        return;
    // Goes over slots instead of drums, so overlapping hits in spare slots end as well. The drum's
    // own slots are left out: whether its hits cut each other off is decided by ChooseSlot.
    for (long i = 0; i < kSlots; ++i)
        if (const long d = m_aSlots[i].m_lDrum; m_abVoiceInUse[i] && d >= 0 && d != lDrum && long(Word(d, 6)) == lGroup)
            PrepareShutdown(i);
}

// A drum whose hits may overlap takes another slot while its own sounds
long CDS1Backplane::ChooseSlot(long d)
{
    if (!m_abVoiceInUse[d])
        return d;
    if (long(Word(d, 5)) != 0)
        return ChooseSpareSlot(d);
    PrepareShutdown(d);
    return d;
}

long CDS1Backplane::ChooseSpareSlot(long lDrum)
{
    const auto oldest = [this](auto&& counts) {
        long lBest = -1;
        for (long i = kFirstSpareSlot; i < kSlots; ++i)
            if (counts(i) && (lBest < 0 || m_aSlots[i].m_lAge > m_aSlots[lBest].m_lAge))
                lBest = i;
        return lBest;
    };
    long lOwn = 0, lFree = -1;
    // Runs downwards so that lFree ends as the lowest free slot. m_lAge counts later hits of the
    // same drum, not time: when a fifth hit needs a spare slot while four sound, these have ages
    // 4, 3, 2 and 1, and the one with 4 is taken even if other slots are free. With fewer of its
    // own and none free, the highest age of any drum goes.
    for (long i = kSlots - 1; i >= kFirstSpareSlot; --i) {
        if (!m_abVoiceInUse[i]) {
            lFree = i;
        } else if (m_aSlots[i].m_lDrum == lDrum) {
            ++m_aSlots[i].m_lAge;
            ++lOwn;
        }
    }
    const auto own = [=, this](long i) { return m_abVoiceInUse[i] && m_aSlots[i].m_lDrum == lDrum; };
    const long lSlot = lOwn >= kMostSpareSlots ? oldest(own) : lFree >= 0 ? lFree : oldest([](long) { return true; });
    // Has to come before the slot changes its drum, because the old sound fades in the old drum's
    // group and with its gain.
    PrepareShutdown(lSlot);
    m_aSlots[lSlot].m_lDrum = lDrum;
    return lSlot;
}

// Gives the slot's voice all that is set for the drum
void CDS1Backplane::Equip(TSlot& slot, long d)
{
    CDS1Voice& voice = *slot.m_pVoice;
    // A slot that has the drum's latest revision has its words, too, and saves the loop. Level,
    // pan and samples aren't covered by the revision and are looked at in each call.
    if (slot.m_lWordsOf != d || slot.m_uRevision != m_auRevision[d]) {
        for (long k = 0; k < CDS1Voice::kNumParams; ++k)
            voice.SetParam(CDS1Voice::kFirstParam + k, Word(d, k));
        slot.m_lWordsOf = d;
        slot.m_uRevision = m_auRevision[d];
        slot.m_Moved.reset();
    }
    voice.AssignLeveldB(GetGlobal(kLevel + d));
    voice.AssignPan(GetGlobal(kPanning + d));
    if (TSampleList const* const pSamples = m_aaSamples[0][d].Playing(); voice.GetSamples() != pSamples)
        voice.RegisterSI(pSamples);
}

long CDS1Backplane::MovedPosition(CCTRLController const& fader, long lPercent)
{
    // The percentage is of the whole scale, not of the position: with a top of 1000, a fader at
    // 300 moved by -25 goes to 50, and by -50 it stops at 0.
    const long lMax = fader.GetMaxPosition(), lMove = long(std::floor(0.01f * float(lPercent) * float(lMax) + 0.5f));
    return std::clamp(std::max(fader.GetPosition(), 0L) + lMove, 0L, lMax);
}

bool CDS1Backplane::ValueAt(long lDrum, long lParam, long lPercent, float& fValue) const
{
    CCTRLController const* const p = m_pHost ? m_pHost->GetController(int(400 * lDrum + lParam)) : nullptr;
    if (!p)
        return false;
    return p->MapFaderPosToValue(MovedPosition(*p, lPercent), fValue);
}

long CDS1Backplane::StepOf(CSynth::TEvent const& event) const
{
    // A note of the sequencer brings its own step, because swing may delay it until the sequencer
    // is at a later one. Played keys take the step that is current; clicks, and keys while the
    // sequencer is stopped, take the selected one.
    if (event.m_lTag == kFromSequencer)
        return event.m_uFaderTarget;
    return (event.m_lTag == kPlayed || event.m_lTag == kReturned) && m_Seq.IsPlaying() ? m_Seq.GetCurrentStep()
                                                                                       : m_lSelectedStep.Get();
}

// Moves parameters back to the faders. bSounds: except for those whose change would cut off the sounding note.
void CDS1Backplane::MoveBack(TSlot& slot, bool bSounds)
{
    for (long k = 0; k < CDS1Voice::kNumParams && slot.m_Moved.any(); ++k)
        if (slot.m_Moved[size_t(k)] && !(bSounds && CDS1Voice::EndsNote(k))) {
            slot.m_pVoice->SetParam(CDS1Voice::kFirstParam + k, Word(slot.m_lDrum, k));
            slot.m_Moved.reset(size_t(k));
        }
}

// The fader's value, moved by the step of the note that sounds
float CDS1Backplane::HeardWord(TSlot& slot, long lDrum, long k)
{
    // Keeps a step's offset when the fader below it moves: the percentage is applied to the new
    // position. If the step no longer has an offset for the parameter, or the edit mode is off,
    // the parameter goes back to the fader's value and its mark is cleared.
    if (!slot.m_Moved[size_t(k)])
        return Word(lDrum, k);
    const long lParam = CDS1Voice::kFirstParam + k;
    tDS1VoiceOffsets const& offsets = m_Seq.GetOffsets(slot.m_lPattern, lDrum);
    float fValue;
    if (GetGlobal(kSeqEditMode) != 0.0f)
        for (long i = 0; i < std::min(long(offsets.m_iCount), tDS1VoiceOffsets::kMax); ++i)
            if (offsets.m_aEntries[i].m_iParam == lParam &&
                ValueAt(lDrum, lParam, offsets.m_aEntries[i].m_aiValues[slot.m_lStep], fValue))
                return fValue;
    slot.m_Moved.reset(size_t(k));
    return Word(lDrum, k);
}

// Moves parameters as the sequencer's step and the controllers before the note want them. The next note begins at the
// faders again; only in the drum's own slot, parameters that controllers have moved stay there.
void CDS1Backplane::MoveParams(TSlot& slot, long lStep)
{
    const long d = slot.m_lDrum;
    CDS1Voice& voice = *slot.m_pVoice;
    const auto move = [&](long lParam, long lPercent) {
        float fValue;
        const bool bParam = lParam >= CDS1Voice::kFirstParam && lParam < CDS1Voice::kFirstParam + CDS1Voice::kNumParams;
        if (bParam && ValueAt(d, lParam, lPercent, fValue))
            voice.SetParam(lParam, fValue);
        return bParam;
    };
    MoveBack(slot, false);
    if (GetGlobal(kSeqEditMode) != 0.0f && lStep >= 0 && lStep < CDS1Seq::kSteps) {
        slot.m_lPattern = m_Seq.GetPlayingPattern();
        slot.m_lStep = lStep;
        tDS1VoiceOffsets const& offsets = m_Seq.GetOffsets(slot.m_lPattern, d);
        const bool bSolo = offsets.HasSolo();
        for (long k = 0; k < std::min(long(offsets.m_iCount), tDS1VoiceOffsets::kMax); ++k) {
            tDS1SeqOffset const& entry = offsets.m_aEntries[k];
            const uint32_t uFlags = entry.m_uFlags;
            // With a solo among the drum's entries the others are passed over; a mute counts even
            // against an entry's own solo.
            const bool bHeard = uFlags & tDS1SeqOffset::kSolo || !(bSolo || uFlags & tDS1SeqOffset::kMute);
            if (const long lParam = entry.m_iParam;
                bHeard && !(uFlags & tDS1SeqOffset::kMute) && move(lParam, entry.m_aiValues[lStep]))
                slot.m_Moved.set(size_t(lParam - CDS1Voice::kFirstParam));
        }
    }
    // Comes after the step, so for the same parameter the controller wins: both start from the
    // fader and don't add up. These moves set no bit in m_Moved, which is why MoveBack doesn't
    // undo them.
    TNRPNList& list = m_aNRPN[d];
    for (long k = 0; k < list.m_lCount; ++k)
        move(list.m_aOffsets[k].m_lParam, list.m_aOffsets[k].m_iPercent);
    list.m_lCount = 0;
}

void CDS1Backplane::Start(CSynth::TEvent& event, long lSlot, float fTuning, float fPitch, float fVelocity, long)
{
    const long lTag = event.m_lTag;
    const bool bOneDrum = m_lInputMapping == kOneDrum, bKeys = lSlot >= kFirstKeySlot && !bOneDrum;
    if (m_bBypass || lSlot < 0 || lSlot >= kFirstSpareSlot || (lTag == kFromSequencer && !m_bSeqNotes))
        return;
    const long d = bOneDrum ? 0 : std::min(lSlot, kKeyDrum);
    if (lTag == kPreListen)
        return StartPreListen(d, fVelocity);
    if (lTag == kPlayed) {
        if (m_bSelectsPlayed)
            m_News.m_lPlayedDrum = d;
        if (KeysMute()) {
            m_auMixer[d] = m_auMixer[d] ^ kMuted;
            m_News.m_uMutes |= 1u << d;
            return;
        }
    }
    Choke(d); // a muted drum chokes its group, too
    if (!IsAudible(d))
        return;
    lSlot = bKeys ? lSlot : ChooseSlot(d);
    if (m_abVoiceInUse[lSlot])
        PrepareShutdown(lSlot);
    bool bSounds = false;
    ForSlotsOf(d, [&](long i) { bSounds = bSounds || m_abVoiceInUse[i]; });
    if (!bSounds)
        m_aFades[d].JumpTo(1.0f); // the hit may come as its mute ends
    TSlot& slot = m_aSlots[lSlot];
    // Has to be asked before MoveParams empties the list. In a key or spare slot, controllers'
    // moves are for one note, and as they leave no mark, the slot is made to take all words again.
    const bool bMovedOnce = lSlot != d && m_aNRPN[d].m_lCount > 0;
    Equip(slot, d);
    MoveParams(slot, StepOf(event));
    if (bMovedOnce)
        slot.m_lWordsOf = -1; // the next note here takes all words anew
    slot.m_bPlayed = true;
    slot.m_iKey = event.index;
    slot.m_lTag = lTag;
    slot.m_uNote = event.m_uExtra;
    slot.m_uStarted = ++m_uNotes;
    slot.m_lAge = 0;
    slot.m_bHeld = true;
    slot.m_bPedal = false;
    slot.m_pVoice->Start(bKeys ? fTuning + fPitch : 0.0f, fVelocity,
                         AccentFor(d, lTag == kFromSequencer ? event.m_fFaderValue : m_fAccent));
    m_abVoiceInUse[lSlot] = true;
    if (bKeys && m_pKeyPlane)
        m_pKeyPlane->m_abVoiceInUse[lSlot - kFirstKeySlot] = true;
}

void CDS1Backplane::StartPreListen(long d, float fVelocity)
{
    // The old sound has to go into the tails before SetParam and RegisterSI change the voice under
    // it.
    if (m_pPreListen->GetSignal())
        FadeAway(*m_pPreListen, m_vGroups[0].m_Tails, true, 1.0f);
    for (long k = 0; k < CDS1Voice::kNumParams; ++k)
        m_pPreListen->SetParam(CDS1Voice::kFirstParam + k, m_aaafWords[1][d][k]);
    m_pPreListen->RegisterSI(m_aaSamples[1][d].Playing());
    m_lPreListenDrum = d;
    m_pPreListen->Start(0.0f, fVelocity, AccentFor(d, m_fAccent));
}

void CDS1Backplane::StopPreListen(long lDrum)
{
    // When one drum takes all keys, lDrum is that of the key and may differ from the drum that was
    // started.
    if (PlaysOneDrum() || lDrum == m_lPreListenDrum)
        m_pPreListen->Stop();
}

void CDS1Backplane::Release(long lSlot)
{
    TSlot& slot = m_aSlots[lSlot];
    slot.m_bHeld = slot.m_bPedal = false;
    if (!m_abVoiceInUse[lSlot])
        return;
    if (slot.m_pVoice->IsGated())
        PrepareShutdown(lSlot);
    else
        slot.m_pVoice->Stop();
}

void CDS1Backplane::Stop(long lSlot, float)
{
    if (lSlot >= kFirstKeySlot && lSlot < kFirstSpareSlot && m_lInputMapping != kOneDrum)
        return Release(lSlot);
    if (lSlot >= 0 && lSlot < kFirstKeySlot)
        ForSlotsOf(lSlot, [this](long i) { Release(i); });
}

void CDS1Backplane::StopNote(CSynth::TEvent const& event, bool bPedal, long lStillDown)
{
    const auto isOfNote = [&](TSlot const& slot) {
        return slot.m_bHeld && !slot.m_bPedal && slot.m_iKey == event.index && slot.m_lTag == event.m_lTag &&
               slot.m_uNote == event.m_uExtra;
    };
    // Ends the oldest hits until as many are left as are still held down. Two hits of one key and
    // one release give lHits 2 and lStillDown 1, so the newer hit goes on. Each turn takes a hit
    // out of isOfNote, by m_bPedal or by Release, so the next turn finds another one.
    for (long lHits = std::count_if(m_aSlots, m_aSlots + kSlots, isOfNote); lHits > lStillDown; --lHits) {
        long lOldest = -1;
        for (long i = 0; i < kSlots; ++i)
            if (isOfNote(m_aSlots[i]) && (lOldest < 0 || m_aSlots[i].m_uStarted < m_aSlots[lOldest].m_uStarted))
                lOldest = i;
        if (bPedal)
            m_aSlots[lOldest].m_bPedal = true;
        else
            Release(lOldest);
    }
}

void CDS1Backplane::ReleasePedal()
{
    for (long i = 0; i < kSlots; ++i)
        if (m_aSlots[i].m_bPedal)
            Release(i);
}

void CDS1Backplane::ReleaseAll()
{
    for (long i = 0; i < kSlots; ++i)
        if (m_aSlots[i].m_bHeld)
            Release(i);
}

void CDS1Backplane::ShutdownAllVoices()
{
    for (long i = 0; i < kSlots; ++i)
        PrepareShutdown(i);
}

void CDS1Backplane::FadeAway(CDS1Voice& voice, CTailRing& ring, bool bStereo, float fGain)
{
    float* const apWork[2] = { m_aTail[0].data(), m_aTail[1].data() };
    // Notes may be cut off between pieces of the block, so the voice needs the side chain from
    // where it is now, not from its last rendering.
    voice.SetInput(m_apSide[0], m_apSide[1]);
    voice.FadeInto(ring, apWork, bStereo, m_lSideLeft, fGain);
}

void CDS1Backplane::PrepareShutdown(long lSlot)
{
    TSlot& slot = m_aSlots[lSlot];
    // The fade gets the drum's present gain, so a drum that is being muted doesn't jump up in its
    // tail. It is done while the slot still counts as in use, and the flags are cleared
    // afterwards. The key plane's flag follows, so that both planes agree on which key slots are
    // free.
    if (m_abVoiceInUse[lSlot] && slot.m_lDrum >= 0) {
        const long lGroup = GroupOf(slot.m_lDrum);
        FadeAway(*slot.m_pVoice, m_vGroups[lGroup].m_Tails, lGroup < m_lStereo, m_aFades[slot.m_lDrum].Value());
    }
    slot.m_lAge = 0;
    slot.m_bHeld = slot.m_bPedal = false;
    m_abVoiceInUse[lSlot] = false;
    if (m_pKeyPlane && lSlot >= kFirstKeySlot && lSlot < kFirstSpareSlot)
        m_pKeyPlane->m_abVoiceInUse[lSlot - kFirstKeySlot] = false;
}

// Sound

long CDS1Backplane::GroupOf(long lDrum) const
{
    // With two outputs, or with a number out of range, the first group is taken, so the result can
    // index m_vGroups.
    const long l = long(GetGlobal(kOutput + lDrum));
    return m_lNumOutputs == 2 || l < 0 || l >= m_lGroups ? 0 : l;
}

// Of more voices than are allowed, shuts down the oldest ones
void CDS1Backplane::Shed(long lActive)
{
    for (; lActive > m_lMaxVoices; --lActive) {
        long lOldest = -1;
        // m_uStarted counts notes of all drums, so it tells the order across slots, which m_lAge
        // can't.
        for (long i = 0; i < kSlots; ++i)
            if (m_abVoiceInUse[i] && (lOldest < 0 || m_aSlots[i].m_uStarted < m_aSlots[lOldest].m_uStarted))
                lOldest = i;
        if (lOldest < 0)
            return;
        PrepareShutdown(lOldest);
    }
}

// Control blocks of the controllers count from the last reset
void CDS1Backplane::RunControllers(long lFrames)
{
    // m_lNext is how many frames away the next control block begins. With blocks of 64, 100 frames
    // from 0 need two, and Process leaves m_lNext at 128 - 100 = 28. The next 100 frames need two
    // again, as (100 - 28 + 63) / 64 = 2. A piece that ends before the next block begins gets
    // none.
    const long lBlock = m_VoiceData.m_lControlBlockSize,
               lNew = std::max((lFrames - m_Controllers.m_lNext + lBlock - 1) / lBlock, 0L);
    m_Controllers.m_lLast = lNew;
    if (lNew == 0)
        return;
    m_VoiceData.BeginBlock(lNew * lBlock);
    for (CSource& controller : m_aControllers)
        controller.Process();
}

void CDS1Backplane::Mix(long lSlot, float** ppOut)
{
    CDS1Voice& voice = *m_aSlots[lSlot].m_pVoice;
    const long d = m_aSlots[lSlot].m_lDrum, lGroup = GroupOf(d), lFirst = FirstOutput(lGroup),
               lFrames = m_pProcData.m_lFrames;
    const bool bStereo = lGroup < m_lStereo;
    voice.TakeSound(bStereo, lFrames);
    for (long c = 0; c <= long(bStereo); ++c)
        m_aFadeRamps[d].Add(m_aOut[c].data(), ppOut[lFirst + c], lFrames);
    if (m_aFades[d].Value() > 0.0f || m_aFades[d].Target() > 0.0f)
        return;
    voice.Reset(); // it has faded out, and its note is gone
    m_abVoiceInUse[lSlot] = false;
}

void CDS1Backplane::Process(float** ppIn, float** ppOut)
{
    const long lFrames = m_pProcData.m_lFrames;
    if (m_bBypass || lFrames < 1)
        return;
    const long lInputs = m_pSynth ? m_pSynth->GetNumInputs() : 0;
    for (long c = 0; c < 2; ++c)
        m_apSide[c] = c < lInputs ? ppIn[c] : nullptr;

    long lActive = 0;
    for (long i = 0; i < kSlots; ++i) {
        // A voice that has run out frees its slot here, and its hit isn't held any more, so
        // StopNote doesn't count it. A preview that sounds takes up its slot like a note.
        const bool bSounds = (m_abVoiceInUse[i] || m_Previews[i]) && m_aSlots[i].m_pVoice->GetSignal();
        m_abVoiceInUse[i] = bSounds;
        m_aSlots[i].m_bHeld = m_aSlots[i].m_bHeld && bSounds;
        lActive += bSounds;
    }
    m_lActiveVoices = lActive;
    Shed(lActive);
    for (long v = 0; v < kKeySlots && m_pKeyPlane; ++v)
        m_pKeyPlane->m_abVoiceInUse[v] = m_abVoiceInUse[kFirstKeySlot + v];
    // Comes after Shed, so the tails of voices that were shut down there are heard from this piece
    // on.
    for (long g = 0; g < m_lGroups; ++g)
        m_vGroups[g].m_Tails.Play(ppOut + FirstOutput(g), g < m_lStereo ? 2 : 1, lFrames);

    RunControllers(lFrames);
    uint32_t uSounding = 0;
    CDS1Voice* apVoices[kSlots + 1];
    long alSlots[kSlots + 1], lCount = 0;
    for (long i = 0; i < kSlots; ++i)
        if (TSlot& slot = m_aSlots[i]; m_abVoiceInUse[i] && slot.m_lDrum >= 0) {
            slot.m_pVoice->SetInput(m_apSide[0], m_apSide[1]);
            slot.m_pVoice->SetPreGaindB(m_vGroups[GroupOf(slot.m_lDrum)].m_fLevel);
            uSounding |= 1u << slot.m_lDrum;
            apVoices[lCount] = slot.m_pVoice.get();
            alSlots[lCount++] = i;
        }
    if (m_pPreListen->GetSignal()) {
        apVoices[lCount] = m_pPreListen.get();
        alSlots[lCount++] = kSlots;
    }
    m_News.m_uSounding = uSounding;
    const bool bSolo = AnySolo();
    // Takes the fade forward once for each sounding drum, not for each voice, since overlapping
    // hits share the ramp and would otherwise run through it too fast. A silent drum jumps, as
    // there is nothing to click.
    for (long d = 0; d < kDrums; ++d) {
        const float fTo = IsAudible(d, bSolo) ? 1.0f : 0.0f;
        if (uSounding >> d & 1)
            m_aFadeRamps[d] = m_aFades[d].To(fTo, lFrames);
        else
            m_aFades[d].JumpTo(fTo);
    }
    // The callback mixes a voice at once, since the next one uses the same m_aOut. kSlots stands
    // for the pre-listening voice, which goes to the first two outputs without fades, mutes or
    // solos.
    CDS1Voice::Play({ apVoices, size_t(lCount) }, lFrames, m_pProcData.m_lPosition, m_Lanes, [&](long k) {
        if (alSlots[k] < kSlots)
            return Mix(alSlots[k], ppOut);
        m_pPreListen->TakeSound(true, lFrames);
        for (long c = 0; c < 2; ++c)
            Vec::Add(m_aOut[c].data(), ppOut[c], ppOut[c], Vec::TLen(lFrames));
    });
    for (auto& values : m_aControllerValues)
        values[0] = values[m_Controllers.m_lLast];
    m_Controllers.m_lNext += m_Controllers.m_lLast * m_VoiceData.m_lControlBlockSize - lFrames;
    m_Controllers.m_lLast = 0;
    m_lNumVoicesInUse = std::min(lActive, m_lMaxVoices);
    // A note that is cut off before the next piece reads the side chain from here on, over the
    // frames that the block has left.
    for (float const*& p : m_apSide)
        p = p ? p + lFrames : nullptr;
    m_lSideLeft -= lFrames;
}
}
