// Parameters, mixer, controllers and clipboard of the drums
#include "dsp/Units.h"
#include "instruments/drumlin/DS1Backplane.h"
#include "platform/MidiControllers.h"
#include <algorithm>
#include <mutex>

// Stores changes of drum parameters, mixer settings and controllers and passes them on to voices,
// sequencer or host. A drum parameter goes a longer way: its setter writes the word, marks a bit
// in m_aauChanged and raises m_bParamsChanged, which leaves the voices to the audio thread. Global
// values and controllers act at once on slots, groups and sequencer, so they must be set on the
// audio thread. Copying and pasting move a drum's words through one static buffer under a mutex,
// and pasted words are then announced like those of a loaded drum.
inline namespace vxdsp {

using V = CDS1Voice;

// Drums

void CDS1Backplane::SetDS1VoiceParam(long lDrum, long lParam, float fValue)
{
    const long k = lParam - V::kFirstParam;
    if (lDrum < 0 || lDrum >= kDrums || k < 0 || k >= kVoiceWords)
        return;
    m_aaafWords[0][lDrum][k] = fValue;
    // Words from 283 on belong to the sequencer, which gets them directly; they have no bit in
    // m_aauChanged.
    if (k >= V::kNumParams)
        return m_Seq.SetParam(lDrum, lParam, fValue, false);
    // The word is written first, then its bit, then the flag, so that a bit never announces a
    // value still to come. Parameter 1130 has k = 130 and sets bit 2 of the third group of 64.
    m_aauChanged[lDrum][k / 64].fetch_or(uint64_t(1) << (k & 63), std::memory_order_release);
    m_bParamsChanged.Exchange(true);
}

void CDS1Backplane::SetAllDS1VoiceParams(long lDrum, bool bSecondKit)
{
    // The sequencer takes its part for either kit, so this has to come before the return.
    m_Seq.SetAllParams(lDrum, m_aaafWords[bSecondKit][lDrum], bSecondKit);
    if (bSecondKit)
        return; // drums of the second kit take their parameters when they are listened to
    for (long k = 0; k < V::kNumParams; ++k)
        m_aauChanged[lDrum][k / 64].fetch_or(uint64_t(1) << (k & 63), std::memory_order_release);
    m_bParamsChanged.Exchange(true);
}

void CDS1Backplane::AssignPan(long lDrum, float fPan, float& fMod, float& fVia, bool bUpdateParams)
{
    constexpr long kMod = V::kFirstParam + 274, kVia = V::kFirstParam + 276;
    // The new pan is remembered even without bUpdateParams, so the next call measures from it.
    // With an old pan of 0.2 and a target of 0.5, fMod is 0.3; a new pan of -0.1 then moves the
    // target to 0.2.
    const float fOld = m_afPanShown[lDrum].Exchange(fPan);
    fMod = Word(lDrum, kMod - V::kFirstParam) - fOld;
    fVia = Word(lDrum, kVia - V::kFirstParam) - fOld;
    if (!bUpdateParams)
        return;
    SetDS1VoiceParam(lDrum, kMod, fMod + fPan);
    SetDS1VoiceParam(lDrum, kVia, fVia + fPan);
}

void CDS1Backplane::RegisterSampleInfo(long lDrum, bool bSecondKit, TSampleList samples)
{
    // The editor keeps its own copy for drawing, taken before the list is moved away to the audio
    // thread.
    if (!bSecondKit)
        m_avShownSamples[lDrum] = samples;
    m_aaSamples[bSecondKit][lDrum].Publish(std::make_unique<const TSampleList>(std::move(samples)));
    m_bSamplesChanged.Exchange(true);
}

void CDS1Backplane::DeleteReturnedSamples()
{
    for (auto& aKit : m_aaSamples)
        for (auto& samples : aKit)
            samples.DeleteReturned();
}

void CDS1Backplane::PreviewSample(long lDrum, bool bPreview, bool bRepeat, bool bFullVoice)
{
    // Packs the request into one value, so drum and flags change together. Drums up to 24 fit
    // below 32, and 256 keeps even "drum 0, all off" different from 0. Starting drum 24 alone
    // gives 24 + 32 + 256 = 312.
    m_uPreview = uint32_t(lDrum) | (bPreview ? 32u : 0u) | (bRepeat ? 64u : 0u) | (bFullVoice ? 128u : 0u) | 256u;
}

bool CDS1Backplane::GetDS1VoiceGraphData(long lDrum, long lGraph, long lPart, float* pBuffer, long lPoints,
                                         bool bGraphVoice)
{
    CDS1Voice& voice = *m_apGraphVoice[bGraphVoice];
    // A graph voice takes only the equaliser from the drum
    const long lFirst = bGraphVoice ? 253 : 0, lEnd = bGraphVoice ? 265 : V::kNumParams;
    for (long k = lFirst; k < lEnd; ++k)
        voice.SetParam(V::kFirstParam + k, Word(lDrum, k));
    if (lGraph == V::kGraphSample)
        voice.RegisterSI(&m_avShownSamples[lDrum]);
    return voice.GetGraphData(lGraph, lPart, pBuffer, lPoints);
}

// The mixer

void CDS1Backplane::SetMixerState(long lDrum, uint8_t uBit, bool bOn)
{
    // Changes one bit and keeps the other. A drum both muted and soloed has 3, which IsAudible
    // matches neither with 0 nor with kSoloed, so it stays silent.
    m_auMixer[lDrum] = uint8_t((m_auMixer[lDrum] & ~uBit) | (bOn ? uBit : 0));
}

void CDS1Backplane::SetDS1GlobalParam(long lID, float fValue)
{
    if (lID < kFirstGlobal || lID >= kEndGlobal)
        return;
    // Stored before anything is decided, so GetGlobal also returns values that have no branch
    // below, such as kVoiceTrigMode.
    m_afGlobal[lID - kFirstGlobal] = fValue;
    const long n = long(fValue);
    // Tells whether the ID lies in a run of lCount values; its distance from the start is the
    // drum, pattern or index. ID 268 is kPanning + 3, the pan of drum 3, and goes to each slot
    // that holds this drum, overlapping hits included.
    const auto in = [lID](long lFirst, long lCount) { return lID >= lFirst && lID < lFirst + lCount; };
    if (in(kLevel, kDrums))
        ForSlotsOf(lID - kLevel, [=, this](long i) { m_aSlots[i].m_pVoice->AssignLeveldB(fValue); });
    else if (in(kPanning, kDrums))
        ForSlotsOf(lID - kPanning, [=, this](long i) { m_aSlots[i].m_pVoice->AssignPan(fValue); });
    else if (in(kMute, kDrums))
        SetMixerState(lID - kMute, kMuted, n != 0);
    else if (in(kSolo, kDrums))
        SetMixerState(lID - kSolo, kSoloed, n != 0);
    else if (in(kGroupLevel, kDrums) && lID - kGroupLevel < m_lGroups)
        m_vGroups[lID - kGroupLevel].m_fLevel = fValue;
    else if (in(kControllerA, 4))
        SetMidiController(lID - kControllerA, n);
    else if (in(kSeqLength, CDS1Seq::kPatterns))
        m_Seq.SetLength(lID - kSeqLength, n);
    else if (in(kSeqAccent, CDS1Seq::kPatterns))
        m_Seq.SetAccentAmnt(lID - kSeqAccent, fValue);
    else if (in(kSeqSwing, CDS1Seq::kPatterns))
        m_Seq.SetShuffleAmnt(lID - kSeqSwing, fValue);
    else if (in(kSeqResolution, CDS1Seq::kPatterns))
        m_Seq.SetResolution(lID - kSeqResolution, n);
    switch (lID) {
    case kMasterLevel:
        if (m_pHost)
            m_pHost->SetOutputGain(GainFromDb(fValue));
        break;
    // Values below 1 lift the limit to all 50 slots.
    case kMaxActiveVoices: m_lMaxVoices = n < 1 ? kSlots : n; break;
    case kInputMapping:
        // Voices are shut down while the old mapping still holds, and only if it really changes;
        // setting the same value again does not cut notes.
        if (n != m_lInputMapping)
            ShutdownAllVoices();
        m_lInputMapping = n;
        break;
    case kSequencer: m_Seq.SetSeq(n != 0); break;
    case kPattern:
        if (n >= 0 && n < CDS1Seq::kPatterns)
            m_Seq.PlayPattern(n);
        break;
    case kPatTrigMode: m_Seq.SetPatternTriggerMode(n); break;
    default: break;
    }
}

// Controllers

void CDS1Backplane::SetMidiController(long lIndex, long lController)
{
    m_alControllers[lIndex] = lController;
    // While expression is one of the four controllers, OnSetControlChange no longer passes it to
    // the scaling. Without this reset the volume would stay at the last expression value.
    if (lController == kCCExpression)
        SetScalingByExpression(1.0f);
    // All four entries are searched after the assignment, because another one may still hold the
    // volume controller when this one gives it up.
    EnableMidiVol(std::find(std::begin(m_alControllers), std::end(m_alControllers), kCCVolume) ==
                  std::end(m_alControllers));
}

void CDS1Backplane::OnSetControlChange(long lController, float fValue)
{
    bool bTaken = false;
    // The search goes on after a match, since several of the four may be set to the same
    // controller.
    for (long k = 0; k < 4; ++k)
        if (m_alControllers[k] == lController) {
            m_aControllers[k].SetValue(fValue, false);
            m_Controllers.m_afTargets[k] = fValue;
            bTaken = true;
        }
    if (lController == kCCExpression && !bTaken)
        SetScalingByExpression(fValue);
}

void CDS1Backplane::SetPolyPressure(long, float f)
{
    m_fAccent = 12.0f * f;
    // Includes slot 24, so it reaches the own slots of the first 24 drums and the first key slot
    // of the last one. A pressure of 0.5 gives 6 dB.
    for (long i = 0; i <= kFirstKeySlot; ++i)
        m_aSlots[i].m_pVoice->SetAccentdB(m_fAccent);
}

// Moves a parameter when the next note starts. lNumber: 400 * drum + parameter; lValue: 100 + percent
void CDS1Backplane::SetNRPN14(long lNumber, long lValue)
{
    if (lNumber == CDS1Seq::kResetCode) {
        for (uint32_t& uRevision : m_auRevision)
            ++uRevision; // all voices begin at the faders again
        return;
    }
    // Number 2205 gives drum (2205 - 1000) / 400 = 3 and, less 1200, parameter 1005. Numbers
    // slightly below 1000 would also divide to drum 0, hence the separate test for them.
    const long d = (lNumber - V::kFirstParam) / 400;
    if (lNumber < V::kFirstParam || d >= kDrums)
        return;
    TNRPNList& list = m_aNRPN[d];
    // A full list drops further moves. The percentage is limited to ±100 and so fits int8_t: a
    // value of 130 is stored as +30.
    if (list.m_lCount < long(std::size(list.m_aOffsets)))
        list.m_aOffsets[list.m_lCount++] = { lNumber - 400 * d, int8_t(std::clamp(lValue - 100, -100L, 100L)) };
}

// The clipboard

static std::mutex s_Mutex;
static float s_afClipboard[CDS1Backplane::kClipboardWords];

float* CDS1Backplane::Clipboard() { return s_afClipboard; }

void CDS1Backplane::CopyDS1VoiceToClipboard(long lDrum, bool bSecondKit, long lPattern)
{
    {
        const std::lock_guard<std::mutex> lock(s_Mutex);
        // Without a pattern only the 283 parameters are copied, and the rest of the clipboard
        // keeps its content.
        std::copy_n(m_aaafWords[bSecondKit][lDrum], lPattern < 0 ? V::kNumParams : kVoiceWords, s_afClipboard);
    }
    if (lPattern >= 0)
        m_Seq.CopySequenceToClipboard(lPattern, lDrum, bSecondKit);
}

void CDS1Backplane::PasteDS1VoiceFromClipboard(long lDrum, long lPattern)
{
    {
        const std::lock_guard<std::mutex> lock(s_Mutex);
        // Pasting goes to the playing kit. Without a pattern, the drum keeps its own sequencer
        // words.
        std::copy_n(s_afClipboard, lPattern < 0 ? V::kNumParams : kVoiceWords, m_aaafWords[0][lDrum]);
    }
    // Copying alone tells nobody, so all parameters are marked as changed here and the sequencer
    // gets its words, before the pattern's row is pasted.
    SetAllDS1VoiceParams(lDrum, false);
    if (lPattern >= 0)
        m_Seq.PasteSequenceFromClipboard(lPattern, lDrum);
}
}
