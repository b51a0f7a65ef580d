#pragma once
#include "dsp/glide/Glide.h"
#include "platform/Random.h"
#include "quasar/AudioInterface.h"
#include "quasar/ParamIDs.h"
#include "quasar/audio/effects/DCBlocker.h"
#include "quasar/audio/effects/SimpleLimit.h"
#include "quasar/audio/engine/AudioPreview.h"
#include "quasar/audio/engine/EffectRacks.h"
#include "quasar/audio/engine/EngineBlock.h"
#include "quasar/audio/engine/EngineDisplay.h"
#include "quasar/audio/engine/LinearRamp.h"
#include "quasar/audio/engine/QuasarPreviewVoice.h"
#include "quasar/audio/engine/QuasarVoiceManager.h"
#include "quasar/audio/engine/VoiceShared.h"
#include "quasar/audio/signals/PresetModulators.h"
#include <bitset>
#include <deque>

namespace QuasarAudioLib2 {

// The synthesizer without its settings: turns a block's notes and the preset into sound. Blocks allocate nothing.
class QuasarAudio final : public QuasarAudioInterface
{
public:
    QuasarAudio(QuasarShellInterface* pShell, float fSampleRate);
    ~QuasarAudio() override;

    // QuasarAudio.cpp
    void reset(float fSampleRate, QuasarPresetInterface* pPreset) override;
    void cleanup() override;
    void setMessageReceiver(QuasarMessageReceiver<int>* pReceiver) override { m_pMessageReceiver = pReceiver; }
    float getSampleRate() override { return m_fSampleRate; }
    int getLatency(QuasarPresetInterface* pPreset) const override;
    void clearNotes(QuasarPresetInterface* pPreset) override;
    // Includes mod wheel and snapshots
    float getPerformControl(int iControl) const { return m_aPerformTargets[iControl]; }
    bool hasUsedVoices() override { return getNumUsedVoices() != 0; }
    int getNumUsedVoices() const override { return m_Voices.getNumUsedVoices(); }
    int getMaxNumUsedVoices(bool bResetPeak) override { return m_Voices.getMaxNumUsedVoices(bResetPeak); }
    int getNumHeldNotes() override { return int(m_Voices.heldNotes().size()); }
    int getNumArpNotes() override;

    // QuasarAudioBlock.cpp
    void process(QuasarPresetInterface& preset, int iHostFrames, int iEvents, QuasarMidiEvent* pEvents, float fBPM,
                 bool bRunning, double dSongPosition, bool bCanChangeMidiMonoMode, float* pSideLeft, float* pSideRight,
                 float* pLeft, float* pRight) override;

    // QuasarAudioDisplay.cpp
    float getZoneTime() override;
    float getAhdsrTime() override;
    float getMsegTime() override;
    float getSequencerPhase() override;
    float getArpSequencerPhase(int iArp) override;
    float getCurrentVoiceTime(int iSource) override;
    float getSignalLevel(int iIndex) override;
    int getAdditiveDisplayData(int iSource, float* pFirst, float* pSecond) override;
    const float* getSpectralDisplayData(int iSource, int& iCount) override;
    bool getModulatorDisplayData(ModType eType, int iIndex, float* pValues, float* pInputValues) override;
    float getCurrentModValue(ModType eType, int iIndex) override;
    void watch() override { m_Display.Watch(); }

    // Effects
    void setAdditiveEffectType(int, int, AdditiveEffectType) override {} // voices see it with the next block
    void setSpectralEffectType(int, int, SpectralEffectType) override {}
    void prepareEffect(EffectType eType) override;
    void prepareSpectra(QuasarPresetInterface& preset) override { m_Voices.prepareSpectra(preset); }
    void insertEffect(int iRack, int iSlot, EffectType eType, int iIndex) override;
    void removeEffect(int iRack, int iSlot) override
    {
        m_Racks.Insert(iRack, iSlot, kEffectNone, nullptr, !m_bJustReset);
    }
    void swapEffects(int iRack, int iSlotA, int iSlotB) override { m_Racks.Swap(iRack, iSlotA, iSlotB); }
    void setEffectConvolverWaveform(int iRack, int iSlot, void* pLeft, void* pRight, int iFrames, float fRate) override;
    void setEffectEnvelope(int iRack, int iSlot, const Envelope* pEnvelope, bool bAtOnce) override;
    void effectConvolverUpdatePreRender(int iRack, int iSlot) override;
    bool effectConvolverRenderNow(int iRack, int iSlot) override;

    // QuasarAudioZones.cpp
    void setupZoneStartManagers(QuasarPresetInterface* pPreset) override;
    std::shared_ptr<KARoundRobinManagerInterface> getRoundRobinManager(int iSource) override;
    std::shared_ptr<KAKeyswitchManagerInterface> getKeyswitchManager(int iSource) override;
    std::shared_ptr<KAControllerManagerInterface> getControllerManager(int iSource) override;
    void previewAudio(const float* pLeft, const float* pRight, int iFrames) override;
    void previewZonesStart(int iSource, const std::vector<int>& vZones, float fNote, int iVelocity) override;
    void previewZonesEnd() override;

    const QuasarVoiceManager& getVoices() const { return m_Voices; }

    // For voices and their manager, on the audio thread
    void noteStarts() { m_iTailFrames = 0; } // the effects are heard again
    // To the managers of one source, -1: of all. A note that nobody plays may still be a key switch
    void sendNoteOn(int iSource, int iNote, int iVelocity, bool bPlayed = true);
    void sendNoteOff(int iSource, int iNote);

    // QuasarAudioModulators.cpp: modulators that all voices and the effects share
    void triggerGlobalMods(const EngineBlock& block); // restarts those that begin with each note
    void triggerGlobalAhdsrs(const EngineBlock& block, bool bOnlyReleased);
    void releaseGlobalAhdsrs(const EngineBlock& block, int iOffset); // unless something still holds a note
    void advanceGlobalAhdsrs(const EngineBlock& block);
    void triggerGlobalMsegs(const EngineBlock& block);
    void advanceGlobalMsegs(const EngineBlock& block);
    void switchToSnapshot(int iSnapshot); // 0 to 7; -1: back to the pad's own position
    void sendParameterValueToHost(QuasarParamID id);

private:
    // Inputs of followers outside the voices; their numbers continue those of the inputs within voices
    enum FollowerTap { kTapBeforeEffects = 6, kTapOutput, kTapSideChain, kFirstGlobalTap = kTapBeforeEffects };

    // QuasarAudioModulators.cpp
    void resetGlobalMods(QuasarPresetInterface* pPreset);
    void stepPerformControls(const EngineBlock& block, bool bJumps);
    void stepPerformVolume(float fVolume, bool bJumps);
    bool stepPadGlide(const EngineBlock& block, float* pControls, float& fVolume);
    // All but the followers. bHeard false: sequencers and LFOs only keep time
    void advanceGlobalMods(const EngineBlock& block, bool bHeard);
    void advanceGlobalSequencer(const EngineBlock& block, int i, bool bHeard = true);
    void advanceGlobalLfo(const EngineBlock& block, int i, bool bHeard = true);
    void resetFollower(int i);
    template <class F> void forFollowersInUse(F&& call); // call(follower, tap); tap -1: it follows a modulator
    void readFollowerParams(const EngineBlock& block);   // before the followers run
    void followModulators(const EngineBlock& block);     // followers of modulators
    void followAudio(const EngineBlock& block, FollowerTap eTap, const float* pLeft, const float* pRight);
    void followVoices(const EngineBlock& block); // followers of signals within the voices

    // QuasarAudioDisplay.cpp
    void updateDisplay(const EngineBlock& block);
    void updatePartials(int iSource, const QuasarVoice* pVoice);
    void updateSpectrum(int iSource, QuasarVoice* pVoice);
    void copyModulator(ModType eType, int iIndex, float* pOut) const;

    // QuasarAudioEvents.cpp
    void resetControllers();
    void selectSnapshots(int iEvents, const QuasarMidiEvent* pEvents);
    void processEvents(const EngineBlock& block, int iEvents, const QuasarMidiEvent* pEvents);
    void processNoteOff(const EngineBlock& block, const QuasarMidiEvent& event);
    void restSharedControllers(const EngineBlock& block);
    void chooseMidiModulators(const EngineBlock& block);
    void moveMidiModulator(const EngineBlock& block, int k, int iChannel, int iValue);
    void processController(const EngineBlock& block, const QuasarMidiEvent& event, int iRow);
    void stepMidiControllers(bool bJumps);
    void smoothPitchBend(bool bJumps, bool bAllRows);

    // QuasarAudio.cpp
    void clearSound();

    // QuasarAudioBlock.cpp
    void stepPlayheads(const EngineBlock& block);
    unsigned activeRacks(QuasarPresetInterface& preset) const;
    void processRacks(const EngineBlock& block);
    void processRack(const EngineBlock& block, int iRack, const SProcessParams& params);
    void applyMasterGain(const EngineBlock& block, bool bJumps, bool bSilent);
    void limitOutput(QuasarPresetInterface& preset, float* pLeft, float* pRight);
    bool isSilent() const { return m_Voices.usedVoices().empty() && m_iTailFrames >= TailLimit(); }
    int TailLimit() const { return int(12.5f * m_fSampleRate); }          // the latest echo comes after 12 s
    float* Bus(int iRack) { return m_aBuses + iRack * 2 * kQuasarBlock; } // left, then right

    static constexpr uint32_t kRandomSeed = 2222;

    float m_fSampleRate;
    QuasarPresetInterface* m_pPreset = nullptr; // of the last reset
    const bool m_bReproducible;                 // random values are the same after each reset
    VXRandomnessSource m_Random;
    QuasarMessageReceiver<int>* m_pMessageReceiver = nullptr;
    VoiceShared m_Shared;
    QuasarVoiceManager m_Voices;
    EffectRacks m_Racks;
    AudioPreview m_AudioPreview;
    QuasarPreviewVoice m_aPreviewVoices[2];
    std::shared_ptr<KARoundRobinManagerInterface> m_apRoundRobin[kQuasarSources];
    std::shared_ptr<KAKeyswitchManagerInterface> m_apKeyswitch[kQuasarSources];
    std::shared_ptr<KAControllerManagerInterface> m_apController[kQuasarSources];

    // The block
    bool m_bJustReset = true; // no block since then
    bool m_bInSong = false;   // the host runs, or voices have sounded ever since it stopped
    bool m_bRan = false;      // the host ran in the last block
    int m_iTailFrames = 0;    // frames of silence after the last voice; from TailLimit() on, the racks rest
    // Silent frames of each rack but the main one; from TailLimit() on, it works only if something is sent there
    int m_aiQuietFrames[kQuasarRacks] = {};
    alignas(32) float m_aBuses[kQuasarRacks * 2 * kQuasarBlock] = {};
    unsigned m_uActiveRacks = 0;                    // a bit for each; the buses of the others hold old data
    alignas(32) float m_aScratch[2 * kQuasarBlock]; // for effects
    bool m_aLfoBipolar[kQuasarModulators] = {};
    int m_aKeyswitches[kQuasarSources] = {};
    float m_aModStore[kNumModValues] = {};
    float* m_apModValues[kNumModTypes]; // into m_aModStore
    ControlSignalRenderer m_VolumeRenderer, m_aKeyswitchRenderers[kQuasarSources], m_aSendRenderers[kQuasarRacks];
    LinearRamp m_aPlayheads[kQuasarSources];
    DCBlocker m_OutputDCBlocker, m_aRackDCBlockers[kQuasarRacks];
    float m_fOutputGain = 0.0f; // reached with the last block
    SimpleLimit m_Limiter;
    CGlide m_Limited;        // the limiter's share of the output
    int m_iLimiterHeard = 0; // frames since it was switched on, up to its delay; -1: no block since the last reset

    // Events
    uint64_t m_uNotes = 0;                                          // number of notes that have started
    std::bitset<16 * 128> m_DroppedNotes;                           // keys whose note-on chose a snapshot, by channel
    float m_aBendTargets[kBendRows] = {}, m_aBends[kBendRows] = {}; // -0.5 to 0.5
    float m_aBendPoints[kBendRows][kQuasarBlockPoints] = {};
    std::bitset<kBendRows> m_MovingBends;
    LinearRamp m_aMidiRamps[kNumMidiModulators], m_PressureRamp;
    struct MidiModulator
    {
        int m_iController = -1; // the one that it follows; -1: none
        bool m_bBipolar = false;
        bool operator==(const MidiModulator&) const = default;
    };
    MidiModulator m_aMidiModulators[kNumMidiModulators];
    int8_t m_aaControllers[16][128]; // last values, by channel; -1: unknown
    uint8_t m_auMovers[128] = {};    // the channel that moved each controller last
    float m_fMidiVolume = 1.0f, m_fMidiExpression = 1.0f;
    int m_iBaseChannel = -1;
    // The channels that last moved the controllers of all notes; -1: none
    int m_iBendChannel = -1, m_iPressureChannel = -1, m_iWheelChannel = -1;
    int m_aiMidiChannels[kNumMidiModulators] = { -1, -1, -1, -1 };

    // Modulators
    PresetLfo m_aLfos[kQuasarModulators];
    PresetAhdsr m_aAhdsrs[kQuasarModulators];
    PresetMseg m_aMsegs[kQuasarModulators];
    PresetSequencer m_aSequencers[kQuasarModulators];
    std::deque<PresetFollower> m_Followers; // kQuasarModulators
    struct FollowerInUse
    {
        int m_iNumber, m_iTap; // -1: it follows a modulator
    };
    TBoundedList<FollowerInUse, kQuasarModulators> m_FollowersInUse; // in this block
    float m_aTapLevels[3][kQuasarBlockPoints] = {};
    bool m_aTapMeasured[3] = {}; // in this block

    // Performance
    LinearRamp m_aPerformRamps[kNumPerformValues], m_PerformVolume;
    float m_aPerformTargets[kNumPerformValues] = {}; // of the last block
    bool m_bPerformRests = false;                    // all points of the last block had reached the targets
    struct PadGlide                                  // of the transform pad, to a snapshot
    {
        float m_aFrom[2] = {}, m_aTo[2] = {};
        float m_fBeats = -1.0f, m_fElapsed = -1.0f; // seconds; -1: none
    };
    PadGlide m_PadGlide;
    float m_aPad[2] = {};

    EngineDisplay m_Display;
    TShared<float> m_aSignalLevels[6]; // as they were last shown
};
}
