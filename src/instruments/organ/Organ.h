#pragma once
#include "instruments/organ/OrganBackplane.h"
#include "synth/Synth.h"
#include <utility>

inline namespace vxdsp {

// One keyboard of the organ: decides which keys are down, and renders nothing. The pedal can play one key at a time.
class COrganManual final : public CSynth
{
public:
    COrganManual(COrgan& organ, organ::EManual eManual, float fFs, long lMaxFrames, CBasicFXHost* pHost);

    void Play(const TEvent& event) // at once
    {
        m_MidiQueue.In(event, true);
        MidiAction();
    }
    void SetRange(long lLowestKey, long lKeys);
    void SetMono(bool bMono);
    void ReleaseAll();
    bool ExchangeSustain(bool b) { return std::exchange(m_bSustain, b); } // without releasing keys
    bool IsMono() const { return m_bMono; }
    void ShutdownAllVoices() override;
    void OutOfRangeNoteOn(unsigned char uKey, unsigned char) override;
    void OutOfRangeNoteOff(unsigned char uKey, unsigned char) override;

    COrgan& m_Organ;
    const organ::EManual m_eManual;

private:
    bool m_bMono = false;
};

// A tonewheel organ with two manuals and a pedal. Keys go to a manual by MIDI channel or by their place, or all to the
// upper one.
class COrgan final : public CSynth
{
public:
    enum EKeyboardMode : long { kMulti, kSplit, kSingle };

    COrgan(float fFs, long lOutputs, CBasicFXHost* pHost, bool bSimple);

    void Reset() override;
    long NotifyTuningChanged(long lTime) override
    {
        CSynth::NotifyTuningChanged(lTime);
        return true; // the wheels always turn
    }
    long GetNumActiveVoices() override;
    void ResetFX() override;
    void MidiAction() override;
    void ProcessAux(long lFrames, long lPosition) override;

    void Coefficients(long lParam, float fValue); // an EOrganParam that the sound depends on
    // After a block that faded out: keys that went down in it start again, with the parameters as they are now
    void RestartNewKeys();
    COrganBackplane& Backplane() { return static_cast<COrganBackplane&>(*m_pBackplane); }
    bool IsPlaying(organ::EManual eManual) { return m_apManuals[eManual]->GetNumActiveVoices() > 0; }
    void SetSustainAsController(bool b);
    void EnableMidiVolume(bool b);
    // The keys below a manual choose its presets
    void PressPresetKey(organ::EManual eManual, long lKey, bool bDown);
    bool IsPresetKeyHeld(long lManual) const { return m_auPresetKeys[lManual] != 0; } // any thread
    bool IsCancelKeyHeld(long lManual) const { return m_abCancel[lManual]; }
    long GetChannel(long lManual) const { return m_alChannels[lManual]; } // any thread

private:
    static constexpr long kMidiVolume = 7, kSustainPedal = 64, kAllSoundOff = 120, kAllNotesOff = 123;

    void TakeTuning(long lTime) override;
    void Lead(const TEvent& event); // to its manuals
    void Route(organ::EManual eManual, TEvent event);
    void RouteMulti(const TEvent& event);
    void RouteSplit(const TEvent& event);
    static bool EndsKeys(const TEvent& event)
    {
        return event.Kind() == 0xB0 && (event.GetData1() == kAllSoundOff || event.GetData1() == kAllNotesOff);
    }
    bool IsForKeys(const TEvent& event) const;
    bool LearnSplit(long lKey);
    void NoteKey(const TEvent& event);
    void ReleaseKeys();
    void ReleasePresetKeys(organ::EManual eManual);
    void ForgetKeys(); // preset keys, and lights that show playing
    void ShowActivity(organ::EManual eManual);
    void SetHostParam(long lParam, float fValue);

    std::unique_ptr<COrganManual> m_apManuals[organ::kManuals];
    TShared<long> m_alChannels[organ::kManuals] = { TShared<long>(0), TShared<long>(1), TShared<long>(2) };
    long m_alTranspose[organ::kManuals] = {};
    // m_lLearn: the switch of a split point that learns a key; 0: none
    long m_lKeyboardMode = kSingle, m_lPedalSplit = 36, m_lUpperSplit = 60, m_lLearn = 0;
    bool m_bPresetKeys = true;
    TShared<uint32_t> m_auPresetKeys[2] = { TShared<uint32_t>(0), TShared<uint32_t>(0) };
    TShared<bool> m_abCancel[2] = { TShared<bool>(false), TShared<bool>(false) };
    bool m_bMidiVolume = true;
    CSynth* m_pHeardVolume = this;  // the synth whose volume controller came last
    std::vector<TEvent> m_vNewKeys; // keys that went down in the host's block at hand and are still down
    bool m_bKeysReleased = false;   // since the host's block began
};
}
