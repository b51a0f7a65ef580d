/*
 * Creates, resets and silences the synthesizer engine and manages the effects in its racks. The
 * constructor divides up the store for modulation values and then calls reset, which brings
 * voices, controllers and shared modulators to their starting state. Both reset and clearNotes go
 * through clearSound for whatever sounds outside the voices, such as racks, limiter and previews.
 * prepareEffect builds an effect ahead of time; insertEffect takes it, or builds one itself if
 * none is waiting.
 */
#include "quasar/audio/engine/QuasarAudio.h"
#include "platform/Preferences.h"
#include "quasar/PresetInterface.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/effects/NewEffect.h"
#include "quasar/audio/engine/QuasarArpeggiator.h"
#include "quasar/audio/zones/ZoneStartManager.h"
#include <algorithm>

inline namespace vxdsp {

extern "C" QuasarAudioInterface* CreateQuasarAudioEngine(QuasarShellInterface* pShell, float fSampleRate)
{
    try {
        // The constructor dereferences pShell, so null has to be caught here. Exceptions end here
        // too and give null, so none crosses the C interface.
        return pShell ? new QuasarAudioLib2::QuasarAudio(pShell, fSampleRate) : nullptr;
    } catch (...) {
        return nullptr;
    }
}

extern "C" void DeleteQuasarAudioEngine(QuasarAudioInterface* pAudio) { delete pAudio; }
}

namespace QuasarAudioLib2 {

static bool WantsSameChance()
{
    // Stays false unless PrefsGetBool sets it, so a preference that doesn't exist counts as off.
    bool bExists = false;
    return PrefsGetBool("ReproducibleOutput", bExists) && bExists;
}

QuasarAudio::QuasarAudio(QuasarShellInterface* pShell, float fSampleRate)
    : m_fSampleRate(fSampleRate), m_bReproducible(pShell->isTestHost() || WantsSameChance()),
      m_Random("Audio", kRandomSeed, m_bReproducible), m_Shared(pShell), m_Voices(m_Shared, fSampleRate)
{
    // Each type gets a run of kModInstances[i] * kQuasarBlockPoints floats, so instance n begins n
    // * kQuasarBlockPoints after the type's pointer. The runs together must fit into
    // kNumModValues.
    float* p = m_aModStore;
    for (int i = 0; i < kNumModTypes; ++i) {
        m_apModValues[i] = i == kModNone ? nullptr : p;
        p += kModInstances[i] * kQuasarBlockPoints;
    }
    for (int i = 0; i < kQuasarModulators; ++i)
        m_Followers.emplace_back(m_Shared);
    m_Limiter.setThresh(-0.5);
    // Has to come last: reset writes through m_apModValues and resets each follower.
    reset(fSampleRate, nullptr);
}

QuasarAudio::~QuasarAudio() = default;

void QuasarAudio::reset(float fSampleRate, QuasarPresetInterface* pPreset)
{
    if (m_bReproducible)
        m_Random.state = kRandomSeed;
    // Must be set before clearSound, which derives the tail limit and the limiter's timing from
    // it.
    m_fSampleRate = fSampleRate;
    m_Shared.SetSampleRate(fSampleRate);
    m_pPreset = pPreset;
    if (pPreset)
        setupZoneStartManagers(pPreset);
    for (int s = 0; s < kQuasarSources; ++s)
        if (m_apController[s]) // the key switch stays: nobody presses it again when the song goes on
            m_apController[s]->reset();
    m_Voices.reset(this, fSampleRate, pPreset);
    m_Racks.ForEach([=](KAEffect& effect) { effect.setPresetInterface(pPreset); });
    clearSound();

    m_bJustReset = true;
    m_uNotes = 0;
    std::fill_n(m_aSignalLevels, std::size(m_aSignalLevels), 0.0f);
    for (LinearRamp& ramp : m_aPlayheads) {
        ramp.Snap(0.0f);
        ramp.SetTime(4.0f, 1.0f); // the four steps of a block
    }

    // Clears all types at once, so starting values other than 0 have to be written after this.
    std::fill_n(m_aModStore, kNumModValues, 0.0f);
    for (int i = 0; i < kNumNoteProperties; ++i) {
        // Relies on the order of the enum: a property added between these bounds starts at 0,
        // others at the middle, 0.5.
        const bool bZero =
            i == kNoteAftertouch || (i >= kNoteArpModA1 && i < kNoteKeyFollowPitchFixed) || i >= kNotePlayheadA;
        FillPoints(m_apModValues[kModNoteProperty] + i * kQuasarBlockPoints, bZero ? 0.0f : 0.5f);
    }
    // Written after the loop, so that no default can replace the 1.
    FillPoints(m_apModValues[kModNoteProperty] + kNoteMax * kQuasarBlockPoints, 1.0f);
    resetControllers();
    resetGlobalMods(pPreset);

    m_VolumeRenderer.reset();
    for (ControlSignalRenderer& renderer : m_aKeyswitchRenderers)
        renderer.reset();
    for (ControlSignalRenderer& renderer : m_aSendRenderers)
        renderer.reset();
}

void QuasarAudio::cleanup()
{
    m_Racks.FreeRemoved();
    m_Shared.m_RetiredZones.Free();
    m_Shared.m_SpectralWork.m_pEffects->cleanup();
}

// Unlike reset, this keeps the controllers, the random state, the note count and m_pPreset.
void QuasarAudio::clearNotes(QuasarPresetInterface* pPreset)
{
    m_Voices.clearNotes(this, m_fSampleRate, pPreset);
    clearSound();
}

// What sounds besides the voices. Of the shared modulators, only the followers
void QuasarAudio::clearSound()
{
    m_PadGlide = {}; // the next sound has a pad of its own
    for (const auto& pManager : m_apRoundRobin)
        if (pManager)
            pManager->reset();
    m_OutputDCBlocker = {};
    std::fill_n(m_aRackDCBlockers, kQuasarRacks, DCBlocker());
    m_Limiter.setSampleRate(m_fSampleRate);
    m_Limiter.initRuntime();
    m_Limited.SetLength(CGlide::Frames(10.0f, m_fSampleRate));
    m_iLimiterHeard = -1;
    // Counts as a tail that has already died away, so the racks rest until noteStarts sets it to
    // 0. At 48000 Hz the limit is 600000 frames.
    m_iTailFrames = TailLimit();
    m_uActiveRacks = 0;
    std::fill_n(m_aiQuietFrames, kQuasarRacks, TailLimit());
    m_Racks.Reset(m_fSampleRate);
    for (int i = 0; i < kQuasarModulators; ++i)
        resetFollower(i);
    m_AudioPreview.Stop();
    for (QuasarPreviewVoice& voice : m_aPreviewVoices)
        voice.reset(m_fSampleRate);
}

int QuasarAudio::getLatency(QuasarPresetInterface* pPreset) const
{
    if (!pPreset->getBoolParamValue(kOutputLimiterOn))
        return 0;
    const int iFrames = m_Limiter.getLatency();
    // Converts to the host's frames, rounding down: 64 frames become 256 / 3 = 85.
    return pPreset->isMobixThreeQuarterSR() ? iFrames * 4 / 3 : iFrames;
}

int QuasarAudio::getNumArpNotes() { return int(m_Voices.arpeggiator(0).notes().size()); }

void QuasarAudio::prepareEffect(EffectType eType)
{
    auto pEffect = NewEffect(eType, m_fSampleRate);
    if (pEffect)
        pEffect->reset(m_fSampleRate);
    m_Racks.Prepare(eType, std::move(pEffect));
}

void QuasarAudio::insertEffect(int iRack, int iSlot, EffectType eType, int /*iIndex*/)
{
    if (m_Racks.GetType(iRack, iSlot) == eType)
        return; // the effect goes on sounding
    auto pEffect = m_Racks.TakePrepared(eType);
    if (!pEffect)
        pEffect = NewEffect(eType, m_fSampleRate);
    if (pEffect) {
        // A prepared effect hasn't been given a preset yet, and the sample rate may have changed
        // since it was built, hence the second reset.
        pEffect->setPresetInterface(m_pPreset);
        pEffect->reset(m_fSampleRate);
    }
    // The last argument is false between a reset and the next block, as in removeEffect.
    m_Racks.Insert(iRack, iSlot, eType, std::move(pEffect), !m_bJustReset);
}

void QuasarAudio::setEffectConvolverWaveform(int iRack, int iSlot, void* pLeft, void* pRight, int iFrames, float fRate)
{
    if (KAEffect* const pEffect = m_Racks.Get(iRack, iSlot))
        pEffect->setWaveform(static_cast<const float*>(pLeft), static_cast<const float*>(pRight), iFrames, fRate);
}

void QuasarAudio::setEffectEnvelope(int iRack, int iSlot, const Envelope* pEnvelope, bool bAtOnce)
{
    if (KAEffect* const pEffect = m_Racks.Get(iRack, iSlot))
        pEffect->setEnvelope(pEnvelope, bAtOnce);
}

void QuasarAudio::effectConvolverUpdatePreRender(int iRack, int iSlot)
{
    if (KAEffect* const pEffect = m_Racks.Get(iRack, iSlot))
        pEffect->updatePreRender();
}

bool QuasarAudio::effectConvolverRenderNow(int iRack, int iSlot)
{
    KAEffect* const pEffect = m_Racks.Get(iRack, iSlot);
    // An empty slot gives false.
    return pEffect && pEffect->render();
}
}
