#pragma once
#include "quasar/Types.h"
#include <memory>
#include <vector>

inline namespace vxdsp {
class QuasarPresetInterface;
class QuasarShellInterface;
class KARoundRobinManagerInterface;
class KAKeyswitchManagerInterface;
class KAControllerManagerInterface;
}

namespace QuasarAudioLib2 {
class Envelope;

constexpr float kTempoUntilTold = 120.0f; // beats a minute, until the host gives a tempo; not every host does
}

inline namespace vxdsp {

// The engine as shell and preset see it. Blocks run on the audio thread. They need the preset's mutex, and so do reset,
// clearNotes, previewAudio, and inserting, removing or swapping effects. Values that the editor draws are read without
// a lock.
class QuasarAudioInterface
{
public:
    virtual ~QuasarAudioInterface() = default;

    // Values that the editor draws while notes play
    virtual float getZoneTime() = 0;
    virtual float getAhdsrTime() = 0;
    virtual float getMsegTime() = 0;
    virtual float getSequencerPhase() = 0;
    virtual float getArpSequencerPhase(int iArp) = 0;
    virtual float getCurrentVoiceTime(int iSource) = 0;
    virtual float getSignalLevel(int iIndex) = 0;

    virtual void reset(float fSampleRate, QuasarPresetInterface* pPreset) = 0;
    virtual void cleanup() = 0; // frees what is no longer played; from idle work
    // One block of 64 frames: overwrites the output. iHostFrames: length of the host's block that this one is cut from;
    // fBPM 0: the host tells none; dSongPosition in beats; the side chain may be null.
    virtual void process(QuasarPresetInterface& preset, int iHostFrames, int iEvents, QuasarMidiEvent* pEvents,
                         float fBPM, bool bRunning, double dSongPosition, bool bCanChangeMidiMonoMode, float* pSideLeft,
                         float* pSideRight, float* pLeft, float* pRight) = 0;
    virtual void setMessageReceiver(QuasarMessageReceiver<int>* pReceiver) = 0; // is told of parameters that moved
    virtual float getSampleRate() = 0;
    virtual int getLatency(QuasarPresetInterface* pPreset) const = 0; // in frames of the host
    virtual void clearNotes(QuasarPresetInterface* pPreset) = 0;
    virtual bool hasUsedVoices() = 0;
    virtual int getNumUsedVoices() const = 0;
    virtual int getMaxNumUsedVoices(bool bResetPeak) = 0;
    virtual int getNumHeldNotes() = 0;
    virtual int getNumArpNotes() = 0;

    virtual int getAdditiveDisplayData(int iSource, float* pFirst, float* pSecond) = 0;
    virtual const float* getSpectralDisplayData(int iSource, int& iCount) = 0;
    virtual bool getModulatorDisplayData(ModType eType, int iIndex, float* pValues, float* pInputValues) = 0;
    virtual float getCurrentModValue(ModType eType, int iIndex) = 0;
    // Values for editors, here and in the preset, are updated for 1000 blocks after each request
    virtual void watch() = 0;

    // Effects
    virtual void setAdditiveEffectType(int iSource, int iSlot, AdditiveEffectType eType) = 0;
    virtual void setSpectralEffectType(int iSource, int iSlot, SpectralEffectType eType) = 0;
    virtual void prepareEffect(EffectType eType) = 0; // creates an effect that is inserted soon; without the mutex
    virtual void prepareSpectra(QuasarPresetInterface& preset) = 0; // if the preset plays any; not on the audio thread
    virtual void insertEffect(int iRack, int iSlot, EffectType eType, int iIndex) = 0;
    virtual void removeEffect(int iRack, int iSlot) = 0;
    virtual void swapEffects(int iRack, int iSlotA, int iSlotB) = 0;
    virtual void setEffectConvolverWaveform(int iRack, int iSlot, void* pLeft, void* pRight, int iFrames,
                                            float fRate) = 0;
    virtual void setEffectEnvelope(int iRack, int iSlot, const QuasarAudioLib2::Envelope* pEnvelope, bool bAtOnce) = 0;
    virtual void effectConvolverUpdatePreRender(int iRack, int iSlot) = 0;
    virtual bool effectConvolverRenderNow(int iRack, int iSlot) = 0;

    // Managers that decide which zones a note starts, and previews
    virtual void setupZoneStartManagers(QuasarPresetInterface* pPreset) = 0;
    virtual std::shared_ptr<KARoundRobinManagerInterface> getRoundRobinManager(int iSource) = 0;
    virtual std::shared_ptr<KAKeyswitchManagerInterface> getKeyswitchManager(int iSource) = 0;
    virtual std::shared_ptr<KAControllerManagerInterface> getControllerManager(int iSource) = 0;
    virtual void previewAudio(const float* pLeft, const float* pRight, int iFrames) = 0;
    virtual void previewZonesStart(int iSource, const std::vector<int>& vZones, float fNote, int iVelocity) = 0;
    virtual void previewZonesEnd() = 0;
};

extern "C" {
// Null without a shell, or when memory runs out
__attribute__((visibility("default"))) QuasarAudioInterface* CreateQuasarAudioEngine(QuasarShellInterface* pShell,
                                                                                     float fSampleRate);
__attribute__((visibility("default"))) void DeleteQuasarAudioEngine(QuasarAudioInterface* pAudio);
}
}
