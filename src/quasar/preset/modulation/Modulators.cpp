/*
 * Resets modulators, edits the steps of sequencers and the curves, and translates between the
 * choices of the simple page and the settings behind them. Settings with an id go through
 * setParamToDefault or setParamInt; the ids of successive modulators follow each other, so the
 * first one's id plus an index gives the right one. Steps and curves are written under m_Mutex
 * instead. For a simple choice, a getter works it out from the settings and a setter writes them,
 * so a change to one mapping needs the same change in the other.
 */
#include "quasar/PlayingThread.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>
#include <utility>

// LFOs, envelopes, sequencers, envelope followers and arpeggiators: a new one's state, and their curves and steps
namespace QuasarSharedLib2 {

void QuasarPreset::clearLfo(int iLfo)
{
    float fPeak = 0.0f;
    loadLfoShape(iLfo, "Quasar/Libraries/WaveLfo/Basic/Sine.raw", fPeak);
    for (QuasarParamID id :
         { kLfo1Trig, kLfo1BiPol, kLfo1Sync, kLfo1Rate, kLfo1Delay, kLfo1Attck, kLfo1Phase, kLegLfo1RG, kLegLf1RGS })
        setParamToDefault(id + iLfo);
}

void QuasarPreset::clearAhdsr(int iAhdsr)
{
    for (QuasarParamID id : { kAhd1Trig, kAhd1Sync, kAhd1Attck, kAhd1Hold, kAhd1Decay, kAhd1Sustn, kAhd1Relse,
                              kAhd1AttcS, kAhd1DecaS, kAhd1RelsS })
        setParamToDefault(id + iAhdsr);
}

void QuasarPreset::clearMseg(int iMseg)
{
    const std::lock_guard lock(m_Mutex);
    for (QuasarParamID id : { kMsg1Trig, kMsg1Mode, kMsg1Sync, kMsg1Snap, kMsg1Loop, kMsg1LoopS, kMsg1LoopE })
        setParamToDefault(id + iMseg);
    Envelope& curve = msegs[iMseg].envelope;
    curve.clear();
    // The curve stays at 1 until 1.5, then falls to 0 at 2.
    curve.insert(0.0f, { 1.0f, 0.5f });
    curve.insert(1.5f, { 1.0f, 0.5f });
    curve.insert(2.0f, { 0.0f, 0.5f });
}

void QuasarPreset::setMsegEnv(int iMseg, Envelope const& curve)
{
    replaceCurve(msegs[iMseg].envelope, Envelope(curve));
}

void QuasarPreset::clearSeq(int iSeq)
{
    for (QuasarParamID id :
         { kSeq1Trig, kSeq1Quant, kSeq1Dur, kSeq1NStep, kSeq1Shuff, kSeq1Attck, kSeq1Sustn, kSeq1Relse })
        setParamToDefault(id + iSeq);
    const CStoreLock lock(m_Mutex);
    sequencers[iSeq].clearSteps();
}

void QuasarPreset::setSeqValue(int iSeq, int iStep, float fValue, SeqMode eMode)
{
    const CStoreLock lock(m_Mutex);
    SequencerSettings& seq = sequencers[iSeq];
    switch (eMode) {
    case kSeqValues: seq.values[iStep] = fValue; break;
    // Only one side is limited here: a length has no upper bound and a swing no lower one, so the
    // caller has to keep those.
    case kSeqLengths: seq.lengths[iStep] = std::max(fValue, 0.01f); break;
    case kSeqSwings: seq.swings[iStep] = std::min(fValue, 0.99f); break;
    }
}

void QuasarPreset::setSeqTie(int iSeq, int iStep, bool bTie)
{
    const CStoreLock lock(m_Mutex);
    sequencers[iSeq].ties[iStep] = bTie;
}

void QuasarPreset::clearEnvFollower(int iFollower)
{
    for (QuasarParamID id : { kEf1Type, kEf1Src, kEf1Gain, kEf1Attck, kEf1Relse })
        setParamToDefault(id + iFollower);
    m_aEnvFollowerOn[iFollower] = false;
}

void QuasarPreset::clearArp(int iArp)
{
    const std::lock_guard lock(m_Mutex);
    ArpSettings& arp = arps[iArp];
    resetSignal(arp.Cur, 0.0f);
    resetSignal(arp.Oct, 0.0f);
    resetSignal(arp.Mod, 0.0f);
    resetSignal(arp.KVl, 0.5f);
    resetSignal(arp.Spl, 1.0f);
    resetSignal(arp.Lat, 0.0f);
    arp.Sync = arp.CycleReset = true;
    for (int p = 0; p < kQuasarArpPatterns; ++p) {
        clearArpSteps(iArp, p, 16);
        arp.Quant[p] = 0;
        // A rate is a table index scaled to 0 to 1: importMidiToArp multiplies it by the last
        // index and rounds, so in a table of 32 lengths this is entry 21.
        resetSignal(arp.Rat[p], 21.0f / 31.0f); // 1/16
        resetSignal(arp.Shf[p], 0.0f);
        resetSignal(arp.Sus[p], 0.5f);
        // Both copies are reset, or a later choice of kSimpleArpCustomized would bring back a
        // trigger from before.
        arp.Trig[p] = arp.storedTrig[p] = 1;
    }
}

void QuasarPreset::clearArp()
{
    LegArpKl = false;
    switchOffLegacyArpMode();
    m_iLegacyArps = 1;
    for (int a = 0; a < kQuasarArps; ++a)
        clearArp(a);
    const std::lock_guard lock(m_Mutex);
    LegV1Arp = false;
    legacyArp = 0;
    resetSignal(ArpAmp, 1.0f);
    connectSlot(ArpAmp, 0, kModArpSequencer, 0, 1.0f);
    resetSignal(ArpPan, 0.5f);
    resetSignal(ArpTCrs, 0.5f);
    resetSignal(ArpTFine, 0.5f);
    resetSignal(ArpSrc, 0.0f);
}

void QuasarPreset::clearArpSteps(int iArp, int iPattern, int iSteps)
{
    const CStoreLock lock(m_Mutex);
    ArpSettings& arp = arps[iArp];
    // Steps beyond iSteps are reset as well, so a pattern that is made longer later goes on with
    // default ones.
    std::fill(std::begin(arp.steps[iPattern]), std::end(arp.steps[iPattern]), ArpStep());
    arp.NStep[iPattern] = std::clamp(iSteps, 1, kQuasarSteps);
}

bool QuasarPreset::isArpeggiated()
{
    for (int a = 0; a < kQuasarArps; ++a)
        if (isArpeggiatorOn(a))
            return true;
    return false;
}

bool QuasarPreset::resetPolyPB(int iNote)
{
    PolPB[iNote] = 0.5f;
    // Returns whether the note's bend was marked as set, and removes the mark, so a second call in
    // a row gives false.
    return std::exchange(polyPitchBendSet[iNote], false);
}

// The simple page: one choice in place of several settings

SimplePolyphonyMode QuasarPreset::getSimplePolyphonyMode()
{
    const int iVoices = NmVoices[0];
    // No simple choice stands for voices per source, for a count outside 1 to 16 or for a single
    // voice in play mode 0. With several voices, the mode's number is the count itself.
    if (PerSrcVc || iVoices < 1 || iVoices > 16 || (iVoices == 1 && PlayMode[0] == 0))
        return kPolyphonyCustomized;
    return iVoices > 1 ? SimplePolyphonyMode(iVoices) : PlayMode[0] == 2 ? kPolyphonyLegato : kPolyphonyMono;
}

void QuasarPreset::setSimplePolyphonyMode(SimplePolyphonyMode eMode)
{
    if (eMode < 0 || eMode >= kPolyphonyCustomized)
        return;
    const auto set = [&](int id, int iOld, int iNew) {
        if (iOld != iNew)
            setParamInt(id, iNew, true, kSourceLibrary);
    };
    set(kPerSrcVc, PerSrcVc, 0);
    // Several voices keep the play mode, except that legato's 2 becomes 0: from 2, a choice of 6
    // voices gives 0, from 1 it stays 1. The voice count below is at least 1, even for a mode
    // whose number is 0.
    const int iPlayMode = eMode == kPolyphonyLegato ? 2
                          : eMode == kPolyphonyMono ? 1
                          : PlayMode[0] == 2        ? 0
                                                    : PlayMode[0].Get();
    set(kPlayMode, PlayMode[0], iPlayMode);
    set(kNmVoices, NmVoices[0], std::max(int(eMode), 1));
}

SimpleArpTriggerMode QuasarPreset::getSimpleArpTriggerMode()
{
    int iTrigger = -1;
    if (ArpSourc == 0)
        iTrigger = getArpTrigger(0, 0);
    else
        for (int a = 1; a < kQuasarArps; ++a)
            if (isArpeggiatorOn(a)) {
                // One trigger can stand for all only if the running arpeggiators agree in their
                // first pattern; -1 means that none was seen yet.
                if (iTrigger != -1 && iTrigger != getArpTrigger(a, 0))
                    return kSimpleArpCustomized;
                iTrigger = getArpTrigger(a, 0);
            }
    if (iTrigger == -1)
        return kSimpleArpOn;
    return iTrigger >= 1 && iTrigger <= 7 ? SimpleArpTriggerMode(iTrigger - 1) : kSimpleArpOff;
}

void QuasarPreset::setSimpleArpTriggerMode(SimpleArpTriggerMode eMode)
{
    if (getSimpleArpTriggerMode() == kSimpleArpCustomized) // kSimpleArpCustomized brings them back later
        for (ArpSettings& arp : arps)
            std::copy(std::begin(arp.Trig), std::end(arp.Trig), std::begin(arp.storedTrig));
    if (eMode == kSimpleArpCustomized) {
        switchOffLegacyArpMode();
        for (int a = 0; a < kQuasarArps; ++a) {
            // Only the first pattern's trigger has an id here; the others are copied directly.
            std::copy(std::begin(arps[a].storedTrig) + 1, std::end(arps[a].storedTrig), std::begin(arps[a].Trig) + 1);
            setParamInt(kSAArpTrig + a, arps[a].storedTrig[0], true, kSourceLibrary);
        }
        return;
    }
    // Mode 3 gives trigger 4, which the getter turns back into 3. Negative modes, and those above
    // kSimpleArpOff, become 1.
    const int iTrigger = eMode == kSimpleArpOff ? 0 : eMode >= 0 && eMode < kSimpleArpOff ? eMode + 1 : 1;
    for (int a = 0; a < kQuasarArps; ++a)
        if (ArpSourc == 0 ? a == 0 : a > 0 && isArpeggiatorOn(a))
            setParamInt(kSAArpTrig + a, iTrigger, true, kSourceLibrary);
}

} // namespace QuasarSharedLib2
