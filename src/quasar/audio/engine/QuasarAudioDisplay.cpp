/*
 * Passes what the engine is doing to the editor, which draws it. While someone watches,
 * updateDisplay() copies levels, modulators and playing positions into m_Display at the end of
 * each block, and the getters read from there and not from the voices. Getters call Watch() to
 * keep the copying going; the audio side counts this down by one per block and stops at 0.
 * Partials and spectra are copied only on request: a getter returns the last copy and asks for a
 * new one.
 */
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/QuasarArpeggiator.h"
#include "quasar/audio/engine/QuasarAudio.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>
#include <cmath>

namespace QuasarAudioLib2 {

// The audio thread's half

void QuasarAudio::updateDisplay(const EngineBlock& block)
{
    QuasarPresetInterface& preset = block.m_Preset;
    EngineDisplay& display = m_Display;
    if (display.m_iWatched <= 0)
        return;
    // Each block uses up one count, so the copying ends by itself when the editor stops asking.
    display.m_iWatched = display.m_iWatched - 1;
    for (int i = 0; i < EngineDisplay::kVoiceTaps; ++i)
        display.m_aSignalLevels[i] = m_Voices.getSignalLevel(i);
    for (int i = 0; i < EngineDisplay::kEngineTaps; ++i)
        std::copy_n(m_aTapLevels[i], kQuasarBlockPoints, display.m_aEngineTaps[i]);
    // Rounds a value from 0 to 1 to the nearest pattern, 1 being the last. The same pattern is
    // used for the phases of all arpeggiators.
    const int iPattern =
        int(preset.getArpPattern(preset.getIntParamValue(kArpSourc))->m_fValue * (kQuasarArpPatterns - 1) + 0.5f);
    for (int k = 0; k < kQuasarArps; ++k)
        display.m_aArpPhases[k] = m_Voices.arpeggiator(k).getArpSequencerPhase(iPattern);

    // The modulators that are being edited: the engine's own when notes don't restart them, else those of the voice
    // that the edited parameter belongs to
    const auto edited = [&](QuasarParamID id) { return std::clamp(preset.getIntParamValue(id), 0, 15); };
    const int iAhdsr = edited(kAhdCur), iMseg = edited(kMsgCur), iSequencer = edited(kSeqCur);
    const bool bVoice = !m_Voices.usedVoices().empty();
    const QuasarVoice* pEdited =
        bVoice ? m_Voices.getNewestVoicePrioritisingSource(QuasarParamSource(preset.getParamInt(kCSCur, true)))
               : nullptr;
    // Without a voice to ask, the times become -1, which can't be taken for a position, while the
    // sequencer's phase falls back to 0.
    display.m_fAhdsrTime = preset.getAhdsrTrigger(iAhdsr) == 1 ? m_aAhdsrs[iAhdsr].m_Ahdsr.getDisplayTime()
                           : pEdited                           ? pEdited->getAhdsrTime(iAhdsr)
                                                               : -1.0f;
    display.m_fMsegTime = preset.getMsegTrigger(iMseg) == 1 ? m_aMsegs[iMseg].m_Mseg.getPosition()
                          : pEdited                         ? pEdited->getMsegTime(iMseg)
                                                            : -1.0f;
    display.m_fSequencerPhase = preset.getSeqTrigger(iSequencer) == 1 ? m_aSequencers[iSequencer].m_Sequencer.getPhase()
                                : pEdited                             ? pEdited->getSequencerPhase(iSequencer)
                                                                      : 0.0f;

    QuasarVoice* pNewest = bVoice ? m_Voices.getNewestVoice() : nullptr;
    // The getters test this flag before they use values that come from a voice, since those values
    // aren't cleared when the last voice ends.
    display.m_bVoice = pNewest != nullptr;
    if (pNewest) {
        // Copies the points of the first iInstances modulators of a type, but no more than the
        // type has room for. Those beyond the preset's number keep their old points.
        const auto Copy = [&](ModType eType, int iInstances) {
            std::copy_n(pNewest->getModValues(eType), std::min(iInstances, kModInstances[eType]) * kQuasarBlockPoints,
                        display.m_aModValues + ModValueOffset(eType));
        };
        Copy(kModLfo, preset.getIntParamValue(kLfoNum));
        Copy(kModAhdsr, preset.getIntParamValue(kAhdNum));
        Copy(kModMseg, preset.getIntParamValue(kMsgNum));
        Copy(kModSequencer, preset.getIntParamValue(kSeqNum));
        Copy(kModEnvFollower, preset.getIntParamValue(kEfNum));
        for (ModType eType : { kModNoteProperty, kModPerform, kModArpSequencer, kModMidi })
            Copy(eType, kModInstances[eType]);
        for (int i = 0; i < EngineDisplay::kVoiceTaps; ++i) {
            float aPoints[kQuasarBlockPoints] = {};
            // Negative numbers ask for the voice's taps instead of its followers: tap 0 is -1, tap
            // 1 is -2. The points start at zero, so nothing undefined can reach the display.
            pNewest->getModulatorDisplayData(kModEnvFollower, -1 - i, aPoints, false);
            std::copy_n(aPoints, kQuasarBlockPoints, display.m_aVoiceTaps[i]);
        }
    }
    for (int s = 0; s < kQuasarSources; ++s) {
        // Voices of other sources don't play it
        QuasarVoice* const pOwn = bVoice ? m_Voices.getNewestVoiceForSource(s) : nullptr;
        QuasarVoice* const pVoice = pOwn ? pOwn : pNewest;
        if (pVoice)
            display.m_aZoneTimes[s] = pVoice->getZoneTime(s, preset.getCurrentZoneIndex(s), &preset);
        // The request is taken even if there is no voice; the count then becomes 0 and the
        // editor's picture is emptied.
        if (display.m_aPartials[s].m_bWanted.Take())
            updatePartials(s, pVoice);
        if (display.m_aSpectra[s].m_bWanted.Take())
            updateSpectrum(s, pVoice);
    }
}

// Only the first iCount entries of the local arrays are filled and copied, and iCount must not
// exceed kMaxPartials. The count is stored after the points it covers, while the getter loads it
// before them.
void QuasarAudio::updatePartials(int iSource, const QuasarVoice* pVoice)
{
    EngineDisplay::Partials& partials = m_Display.m_aPartials[iSource];
    float aFirst[EngineDisplay::kMaxPartials], aSecond[EngineDisplay::kMaxPartials];
    const int iCount = pVoice ? pVoice->getAdditiveDisplayData(iSource, aFirst, aSecond) : 0;
    std::copy_n(aFirst, iCount, partials.m_aFirst);
    std::copy_n(aSecond, iCount, partials.m_aSecond);
    partials.m_iCount = iCount;
}

void QuasarAudio::updateSpectrum(int iSource, QuasarVoice* pVoice)
{
    EngineDisplay::Spectrum& spectrum = m_Display.m_aSpectra[iSource];
    int iCount = 0;
    const float* pBins = pVoice ? pVoice->getSpectralDisplayData(iSource, iCount) : nullptr;
    // Each bin takes two floats, hence the doubled length below. Without bins the count is 0, so
    // the null pointer isn't read.
    iCount = pBins ? std::clamp(iCount, 0, EngineDisplay::kMaxBins) : 0;
    std::copy_n(pBins, 2 * iCount, spectrum.m_aBins);
    spectrum.m_iCount = iCount;
}

// The editor's half

float QuasarAudio::getCurrentVoiceTime(int iSource)
{
    // Watching comes before the test, so a call that returns -1 still has the next blocks fill in
    // the times.
    m_Display.Watch();
    return m_pPreset && m_Display.m_bVoice ? m_Display.m_aZoneTimes[iSource].Get() : -1.0f;
}

float QuasarAudio::getZoneTime()
{
    const int iSource = m_pPreset ? m_pPreset->getCurrentSource() : -1;
    // A source of 0 or more implies that there is a preset, which makes the second test possible.
    // A source without zones gives -1, like a missing voice.
    return iSource >= 0 && m_pPreset->getNumZones(iSource) >= 1 ? getCurrentVoiceTime(iSource) : -1.0f;
}

float QuasarAudio::getAhdsrTime()
{
    m_Display.Watch();
    return m_pPreset ? m_Display.m_fAhdsrTime.Get() : -1.0f;
}

float QuasarAudio::getMsegTime()
{
    m_Display.Watch();
    return m_pPreset ? m_Display.m_fMsegTime.Get() : -1.0f;
}

float QuasarAudio::getSequencerPhase()
{
    m_Display.Watch();
    return m_pPreset ? m_Display.m_fSequencerPhase.Get() : 0.0f;
}

float QuasarAudio::getArpSequencerPhase(int iArp)
{
    m_Display.Watch();
    return m_Display.m_aArpPhases[iArp];
}

// Rises at once and falls slowly. iIndex 6: the source that is being edited
float QuasarAudio::getSignalLevel(int iIndex)
{
    m_Display.Watch();
    // The levels of the sources start at index 2, so with source 1 being edited, 6 becomes 3.
    if (iIndex == 6)
        iIndex = 2 + (m_pPreset ? m_pPreset->getIntParamValue(kSCur) : 0);
    const float fPeak = m_Display.m_aSignalLevels[iIndex], fLast = m_aSignalLevels[iIndex];
    // Each call is one step of the fall and covers a quarter of the distance: from 1 towards 0 the
    // level goes to 0.75, then 0.5625. The pace thus depends on how often the editor asks. The
    // small tolerance lets the level land on the peak instead of creeping up to it for ever.
    const float fLevel = fPeak - fLast >= -0.00001f ? fPeak : fLast + 0.25f * (fPeak - fLast);
    m_aSignalLevels[iIndex] = fLevel;
    // This maps 0 to 0 and 1 to 1 and lifts what lies between: 0.5 becomes about 0.58.
    return std::log2(fLevel + 1);
}

// Both arrays need room for kMaxPartials values, as the rest after the last partial is filled with
// zeros. The count is loaded once, so both copies and the result agree even if the audio thread
// changes it meanwhile.
int QuasarAudio::getAdditiveDisplayData(int iSource, float* pFirst, float* pSecond)
{
    m_Display.Watch();
    EngineDisplay::Partials& partials = m_Display.m_aPartials[iSource];
    const int iCount = partials.m_iCount;
    std::fill(std::copy_n(partials.m_aFirst, iCount, pFirst), pFirst + EngineDisplay::kMaxPartials, 0.0f);
    std::fill(std::copy_n(partials.m_aSecond, iCount, pSecond), pSecond + EngineDisplay::kMaxPartials, 0.0f);
    partials.m_bWanted = true;
    return iCount;
}

const float* QuasarAudio::getSpectralDisplayData(int iSource, int& iCount)
{
    m_Display.Watch();
    EngineDisplay::Spectrum& spectrum = m_Display.m_aSpectra[iSource];
    iCount = spectrum.m_iCount;
    // The caller gets a copy that the audio thread doesn't write to. It holds until the next call
    // for the same source.
    std::copy_n(spectrum.m_aBins, 2 * iCount, spectrum.m_aCopy);
    spectrum.m_bWanted = true;
    return iCount ? spectrum.m_aCopy : nullptr;
}

// A modulator as it is drawn: bipolar LFOs go from 0 to 1, too
void QuasarAudio::copyModulator(ModType eType, int iIndex, float* pOut) const
{
    // Bipolar LFOs are stored from -0.5 to 0.5, so half is added for the drawing.
    const float fOffset = eType == kModLfo && m_pPreset && m_pPreset->isLfoBipolar(iIndex) ? 0.5f : 0.0f;
    const TShared<float>* pPoints = m_Display.m_aModValues + ModValueOffset(eType) + iIndex * kQuasarBlockPoints;
    for (int k = 0; k < kQuasarBlockPoints; ++k)
        pOut[k] = pPoints[k] + fOffset;
}

bool QuasarAudio::getModulatorDisplayData(ModType eType, int iIndex, float* pValues, float* pInputValues)
{
    m_Display.Watch();
    if (!m_pPreset || !m_Display.m_bVoice || eType == kModNone)
        return false;
    copyModulator(eType, iIndex, pValues);
    // A follower without an input leaves the second curve at zero, as does any other modulator.
    FillPoints(pInputValues, 0);
    if (eType != kModEnvFollower)
        return true;

    // A follower is drawn together with its input
    const auto eInput = ModType(m_pPreset->getEnvFollowerType(iIndex));
    const int iInput = m_pPreset->getEnvFollowerSource(iIndex);
    // An input of the follower type stands for a tap of the sound. Numbers from kFirstGlobalTap on
    // are the engine's taps, lower ones the voice's. The engine's are drawn five times as high:
    // 0.1 shows as 0.5, and from 0.2 on the curve stays at 1.
    if (eInput == kModEnvFollower && iInput >= kFirstGlobalTap)
        for (int k = 0; k < kQuasarBlockPoints; ++k)
            pInputValues[k] = std::clamp(5 * m_Display.m_aEngineTaps[iInput - kFirstGlobalTap][k], 0.0f, 1.0f);
    else if (eInput == kModEnvFollower)
        std::copy_n(m_Display.m_aVoiceTaps[iInput], kQuasarBlockPoints, pInputValues);
    else if (eInput != kModNone)
        copyModulator(eInput, iInput, pInputValues);
    return true;
}

float QuasarAudio::getCurrentModValue(ModType eType, int iIndex)
{
    m_Display.Watch();
    if (!m_pPreset || !m_Display.m_bVoice || eType == kModNone)
        return -1.0f;
    // A single point stands for the whole block. Unlike in the drawing, no offset is added, so a
    // bipolar LFO can be negative here.
    return m_Display.m_aModValues[ModValueOffset(eType) + iIndex * kQuasarBlockPoints + 4];
}
}
