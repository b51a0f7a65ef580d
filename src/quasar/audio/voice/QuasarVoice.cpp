/*
 * Sets a voice up, returns it to silence, and feeds and reads its controls. Controller setters
 * only give ramps a new target, while modulators write points into m_aModValues, which
 * m_apModValues indexes by type. A Context joins those values with the shared sound for one block,
 * and renderMany() uses it to blend one control over several morphed sources. The getters at the
 * end show the same state to the editor.
 */
#include "quasar/audio/voice/QuasarVoice.h"
#include "quasar/PresetInterface.h"
#include "quasar/audio/engine/VoiceShared.h"
#include <algorithm>
#include <limits>
#include <numeric>

namespace QuasarAudioLib2 {

static constexpr float kControllerSeconds = 0.015f; // until a controller has arrived

QuasarVoice::QuasarVoice(VoiceShared& shared, float fSampleRate)
    : m_Shared(shared),
      m_fSampleRate(fSampleRate), m_aFormants{ FormantVoice(shared.m_FormantWork), FormantVoice(shared.m_FormantWork) }
{
    for (int i = 0; i < kNumModTypes; ++i)
        m_apModValues[i] = i == kModNone ? nullptr : m_aModValues + ModValueOffset(i);
    // Built in place, since followers can't be moved.
    for (int i = 0; i < kQuasarModulators; ++i)
        m_Followers.emplace_back(shared);
    // Each bus begins at its own place in the scratch memory. mix() swaps places instead of
    // copying, so this has to stay a permutation, or two buses would share memory.
    std::iota(m_aPlaces, m_aPlaces + kNumBuses, uint8_t(0));
    // Also gives the ramps their times, which the members' initialisers don't.
    reset(nullptr, fSampleRate, nullptr);
}

QuasarVoice::~QuasarVoice() = default;

void QuasarVoice::reset(QuasarAudio* pAudio, float fSampleRate, QuasarPresetInterface*)
{
    // The sound is shared, so this affects the other voices, too.
    m_Shared.m_Sound.Forget();
    m_pAudio = pAudio;
    m_fSampleRate = fSampleRate;
    stopPlaying();
    m_bDisplayed = m_bLegato = m_bGivesWay = false;
    m_iSource = -1;
    m_iContext = m_iChannel = m_iNote = m_iOriginalKey = m_iMasterAdditiveSource = 0;
    m_fPitchOffset = m_fKeyBend = 0.0f;
    m_dTime = 0.0;
    // Both times of the glide are 0 here, so At() answers 60 straight away and isGliding() is
    // false.
    m_Pitch = { .m_fFrom = 60.0f, .m_fTo = 60.0f };
    m_iDelay = 0;
    // Dropping the bits is enough to discard delayed output; m_aLate itself may keep old sound.
    m_uLate = 0;
    resetFilters();

    // Seconds from one point to the next. At 48000 Hz that is a third of a millisecond, so a
    // controller needs 45 points for its 15 ms. The playheads below count in points instead, four
    // to a block.
    const float fPoint = 16.0f / fSampleRate;
    for (auto& aRows : m_aControllers)
        for (LinearRamp& ramp : aRows) {
            ramp.Snap(0.0f);
            ramp.SetTime(kControllerSeconds, fPoint);
        }
    for (LinearRamp& ramp : m_aPlayheads) {
        ramp.Snap(0.0f);
        ramp.SetTime(4.0f, 1.0f); // one block
    }
    for (PresetFollower& follower : m_Followers)
        follower.m_Follower.reset();
    std::fill_n(m_aPeaks, std::size(m_aPeaks), 0.0f);
    std::fill_n(&m_aTapLevels[0][0], std::size(m_aTapLevels) * kQuasarBlockPoints, 0.0f);
}

// Cuts off without a fade and clears the zones of both layers; kill() is the way to end a note
// softly.
void QuasarVoice::stopPlaying()
{
    m_eStage = kIdle;
    stopSpectral();
    for (auto& aLayer : m_aZones)
        for (ActiveZone& zone : aLayer)
            clearZone(zone);
}

// Controls

QuasarVoice::Context::Context(const EngineBlock& block, QuasarVoice& voice)
    : m_Block(block), m_Sound(voice.m_Shared.m_Sound), m_Mods(block.m_Mods)
{
    // m_Mods is this Context's own copy, so pointing it at the voice's values leaves the block's
    // modulators as they are for other voices.
    m_Mods.m_ppValues = voice.m_apModValues;
}

void QuasarVoice::resetRenderers()
{
    for (auto& aSource : m_aSourceRenderers)
        for (int i = 0; i < kNumSourceControls; ++i)
            if (i != kSourceCorrectionSpeed)
                aSource[i].reset();
    for (ControlSignalRenderer& renderer : m_aRenderers)
        renderer.reset();
    // Forgets that the controls of plain sources had arrived, as their renderers have just been
    // reset.
    std::fill_n(m_aAtRest, kQuasarSources, 0u);
}

void QuasarVoice::reportControls()
{
    for (auto& aSource : m_aSourceRenderers)
        for (ControlSignalRenderer& renderer : aSource)
            renderer.reportAgain();
    for (ControlSignalRenderer& renderer : m_aRenderers)
        renderer.reportAgain();
    std::fill_n(m_aAtRest, kQuasarSources, 0u);
}

void QuasarVoice::renderMany(const Context& c, const SourceSet& members, WeightPair weights, SourceControl eControl,
                             float* pPoints)
{
    weights.m_Start.normalise(members.m_aIn);
    weights.m_End.normalise(members.m_aIn);
    FillPoints(pPoints, 0.0f);
    bool bStill = true;
    // The limits start inside out, so that the first point sets both.
    float fLeast = std::numeric_limits<float>::max(), fMost = -fLeast;
    for (int s = 0; s < kQuasarSources; ++s) {
        if (!members.m_aIn[s])
            continue;
        float aPoints[kQuasarBlockPoints];
        render(c, s, eControl, aPoints);
        // Members may differ from each other and still count as still; what matters is that
        // neither a weight nor a value changes within the block.
        bStill = bStill && weights.m_Start[s] == weights.m_End[s];
        for (int k = 0; k < kQuasarBlockPoints; ++k) {
            const float fWay = 0.25f * float(k);
            pPoints[k] += ((1.0f - fWay) * weights.m_Start[s] + fWay * weights.m_End[s]) * aPoints[k];
            bStill = bStill && aPoints[k] == aPoints[0];
            fLeast = std::min(fLeast, aPoints[k]);
            fMost = std::max(fMost, aPoints[k]);
        }
    }
    // Rounding must not move a control that stands still: recordings go by their "Position" while it moves. Nor may it
    // miss a value that all members have: the ends of some controls have a meaning of their own
    for (int k = 0; k < kQuasarBlockPoints; ++k)
        pPoints[k] = std::clamp(pPoints[bStill ? 0 : k], fLeast, fMost);
}

// Controllers

enum Controller { kCtrlA, kPressure = 4, kBend, kWheel };

void QuasarVoice::setModMidiValue(int iController, int iRow, float fValue)
{
    // iController runs from 0 to 3; 4 would reach the pressure ramps, which come next in the same
    // array.
    m_aControllers[kCtrlA + iController][iRow].SetTarget(fValue);
}
void QuasarVoice::setAftertouch(int iRow, float fValue) { m_aControllers[kPressure][iRow].SetTarget(fValue); }
void QuasarVoice::setPitchbendMod(int iRow, float fValue) { m_aControllers[kBend][iRow].SetTarget(fValue); }
void QuasarVoice::setModWheel(int iRow, float fValue) { m_aControllers[kWheel][iRow].SetTarget(fValue); }
float QuasarVoice::getAftertouch(int iRow) const { return m_aControllers[kPressure][iRow].m_fTarget; }
void QuasarVoice::setPolyMod(int iMod, int iSource, float fValue)
{
    // Two values for each source, one after the other: iMod 1 of source 2 is 5 places after the
    // first. There is no ramp, so the whole block gets the new value at once.
    FillPoints(notePoints(kNoteArpModA1 + 2 * iSource + iMod), fValue);
}

// For the editor

float QuasarVoice::getZoneTime(int iSource, int iZone, QuasarPresetInterface*) const
{
    // If both layers play the zone, the first one answers.
    for (int iLayer = 0; iLayer < kLayers; ++iLayer)
        if (m_aZones[iLayer][iSource].m_iZone == iZone)
            return playPlace(iLayer, iSource);
    return -1.0f;
}

void QuasarVoice::getModulatorDisplayData(ModType eType, int iIndex, float* pValues, bool bBipolar) const
{
    // Inputs count down from -1, so -3 reads row 2 of the tap levels. The display is full from a
    // level of 0.2 upwards.
    if (eType == kModEnvFollower && iIndex < 0) {
        for (int k = 0; k < kQuasarBlockPoints; ++k)
            pValues[k] = std::clamp(5.0f * m_aTapLevels[-iIndex - 1][k], 0.0f, 1.0f);
        return;
    }
    const float* const p = m_apModValues[eType] + iIndex * kQuasarBlockPoints;
    // Moves a bipolar LFO up by half, so that -0.5 is shown as 0.
    for (int k = 0; k < kQuasarBlockPoints; ++k)
        pValues[k] = p[k] + (eType == kModLfo && bBipolar ? 0.5f : 0.0f);
}

float QuasarVoice::getAhdsrTime(int i) const { return m_aAhdsrs[i].m_Ahdsr.getDisplayTime(); }
float QuasarVoice::getMsegTime(int i) const { return m_aMsegs[i].m_Mseg.getPosition(); }
float QuasarVoice::getSequencerPhase(int i) const { return m_aSequencers[i].m_Sequencer.getPhase(); }
}
