#include "quasar/PresetInterface.h"
#include "quasar/audio/voice/QuasarVoice.h"
#include <algorithm>
#include <cmath>
#include <utility>

// The modulators of a note, and its pitch. All that follows in a block reads their points

namespace QuasarAudioLib2 {

static constexpr int kPoints = kQuasarBlockPoints;
static constexpr int kFirstGlobalTap = 6; // followers hear sources, main filters, and from here on the engine

// Where each note has a channel of its own, controllers of the base channel move all of them
void QuasarVoice::stepControllers(const Context& c)
{
    const EngineBlock& block = c.m_Block;
    const int iRow = block.m_iMidiMonoMode && m_iChannel != block.m_iBaseChannel ? m_iChannel + 1 : 0;
    enum { kPressure = 4, kBend, kWheel, kControllers };
    float* const apPoints[kControllers] = { m_apModValues[kModMidi],
                                            m_apModValues[kModMidi] + kPoints,
                                            m_apModValues[kModMidi] + 2 * kPoints,
                                            m_apModValues[kModMidi] + 3 * kPoints,
                                            notePoints(kNoteAftertouch),
                                            notePoints(kNotePitchBend),
                                            m_apModValues[kModPerform] + (kNumPerformValues - 1) * kPoints };
    for (int i = 0; i < kControllers; ++i) {
        LinearRamp& common = m_aControllers[i][0];
        LinearRamp& own = m_aControllers[i][iRow];
        if (m_fTime == 0.0f) {
            common.Snap(common.m_fTarget);
            own.Snap(own.m_fTarget);
        }
        if (common.m_fStep == 0.0f)
            FillPoints(apPoints[i], common.m_fCurrent);
        else
            common.StepBlock(apPoints[i]);
        if (iRow == 0)
            continue;
        float aOwn[kPoints];
        own.StepBlock(aOwn);
        const float fMin = i == kBend ? -0.5f : i < kPressure && c.m_Mods.m_aMidiBipolar[i] ? -1.0f : 0.0f;
        const float fMax = i == kBend ? 0.5f : 1.0f;
        for (int k = 0; k < kPoints; ++k)
            apPoints[i][k] = std::clamp(apPoints[i][k] + aOwn[k], fMin, fMax);
    }
}

void QuasarVoice::advanceModulators(const Context& c)
{
    const EngineBlock& block = c.m_Block;
    const VoiceSound& sound = c.m_Sound;
    QuasarPresetInterface& preset = block.m_Preset;
    std::copy_n(block.m_ppModValues[kModPerform], kNumPerformValues * kPoints, m_apModValues[kModPerform]);
    std::copy_n(block.NoteProperty(kNotePolyphony), kPoints, notePoints(kNotePolyphony));
    stepControllers(c);

    // Those that no note restarts run in the engine
    const auto Advance = [&](ModType eType, int i, int iTrigger, auto&& advance) {
        float* const pPoints = m_apModValues[eType] + i * kPoints;
        if (iTrigger == 1)
            std::copy_n(block.m_ppModValues[eType] + i * kPoints, kPoints, pPoints);
        else
            advance(pPoints);
    };
    for (int i = 0; i < sound.m_iMsegs; ++i)
        Advance(kModMseg, i, preset.getMsegTrigger(i),
                [&](float* p) { m_aMsegs[i].advance(c.m_Mods, i, block.m_fTempo, p); });
    for (int i = 0; i < sound.m_iSequencers; ++i)
        Advance(kModSequencer, i, preset.getSeqTrigger(i), [&](float* p) {
            m_aSequencers[i].advance(c.m_Mods, i, block.m_fTempo, block.m_dSongPosition,
                                     m_bDisplayed && i == sound.m_iShownSequencer, p);
        });
    for (int i = 0; i < sound.m_iAhdsrs; ++i)
        Advance(kModAhdsr, i, preset.getAhdsrTrigger(i), [&](float* p) {
            m_aAhdsrs[i].advance(c.m_Mods, i, block.m_fTempo, m_bDisplayed && i == sound.m_iShownAhdsr, p);
        });
    for (int i = 0; i < sound.m_iLfos; ++i)
        Advance(kModLfo, i, preset.getLfoTrigger(i), [&](float* p) {
            m_aLfos[i].advance(c.m_Mods, i, block.m_fTempo, block.m_dSongPosition,
                               m_bDisplayed && i == sound.m_iShownLfo, p, block.m_Random);
        });

    std::fill_n(m_aTapMeasured, std::size(m_aTapMeasured), false);
    forFollowers(c, [&](int i, int iTap) {
        if (iTap < kFirstGlobalTap)
            m_Followers[size_t(i)].readParams(c.m_Mods, i, m_bDisplayed && i == sound.m_iShownFollower);
    });
}

void QuasarVoice::computePitch(const Context& c)
{
    const EngineBlock& block = c.m_Block;
    QuasarPresetInterface& preset = block.m_Preset;
    float aFine[kPoints], aCoarse[kPoints];
    render(c, kVoiceTuneFine, aFine);
    render(c, kVoiceTuneCoarse, aCoarse);

    // Bends of single keys follow slowly
    const float fFrom = m_fKeyBend, fMost = 5.0f * 16.0f / (0.05f * m_fSampleRate);
    if (m_bKeyDown)
        m_fKeyBend = std::clamp(24.0f * (preset.getPolyPitchBend(m_iNote) - 0.5f), fFrom - fMost, fFrom + fMost);
    const int iSlot = m_iSource + 1; // 0: all sources
    const float fUp = 2.0f * float(preset.getIntParamValue(kPbUp + iSlot));
    const float fDown = -2.0f * float(preset.getIntParamValue(kPbDown + iSlot)); // its range is below 0
    const float* const pCommon = block.CommonBend();
    const float* const pOwn = block.BendOf(m_iChannel);
    const float fOwnRange = 2.0f * float(block.BendRangeOf(m_iChannel));

    int iNote = -1;
    float fTuned = 0.0f;
    for (int k = 0; k < kPoints; ++k) {
        m_aTune[k] = 2.0f * (aFine[k] - 0.5f) + 96.0f * (aCoarse[k] - 0.5f);
        m_aKey[k] = m_Pitch.At(m_fTime + 16.0f * float(k) / m_fSampleRate) + m_aTune[k];
        m_aBentKey[k] = m_aKey[k] + fFrom + 0.25f * float(k) * (m_fKeyBend - fFrom) +
                        pCommon[k] * (pCommon[k] > 0.0f ? fUp : fDown) + pOwn[k] * fOwnRange;

        const int iNearest = int(m_aKey[k] + 0.5f);
        if (iNearest != iNote || k == 0) {
            iNote = iNearest;
            fTuned = TunedKeyFollow(preset, float(iNote));
        }
        notePoints(kNoteKeyFollow)[k] = KeyFollow(iNote);
        notePoints(kNoteKeyFollowPitch)[k] = fTuned;
    }
}

// Envelope followers

// Calls with each that is used, and with what it hears; below 0: another modulator
template <class F> void QuasarVoice::forFollowers(const Context& c, F&& call)
{
    QuasarPresetInterface& preset = c.m_Block.m_Preset;
    for (int i = 0; i < c.m_Sound.m_iFollowers; ++i)
        if (preset.isEnvFollowerInUse(i))
            call(i, preset.getEnvFollowerType(i) == kModEnvFollower ? preset.getEnvFollowerSource(i) : -1);
}

void QuasarVoice::followModulators(const Context& c)
{
    forFollowers(c, [&](int i, int iTap) {
        if (iTap < 0)
            m_Followers[size_t(i)].followModulator(c.m_Mods, i, m_apModValues[kModEnvFollower] + i * kPoints);
    });
}

void QuasarVoice::followBus(const Context& c, int iTap, int iBus)
{
    forFollowers(c, [&](int i, int iHeard) {
        if (iHeard != iTap)
            return;
        const float* const pLeft = isFilled(iBus) ? Left(iBus) : nullptr;
        const float* const pRight = pLeft && !m_bMono ? Right(iBus) : pLeft;
        m_Followers[size_t(i)].followAudio(pLeft, pRight, m_apModValues[kModEnvFollower] + i * kPoints);
        if (std::exchange(m_aTapMeasured[iTap], true))
            return;
        m_aTapLevels[iTap][0] = m_aTapLevels[iTap][4];
        EnvelopeFollowerBlock::MeasureLevels(pLeft, pRight, m_aTapLevels[iTap] + 1);
    });
}
}
