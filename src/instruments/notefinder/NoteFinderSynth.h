#pragma once
#include "analysis/notes/NoteFinderBlind.h"
#include "framework/BasicFX.h"
#include "platform/HandOver.h"
#include "platform/MusicTheory.h"
#include <array>
#include <cmath>

inline namespace vxdsp {

struct TNoteFinderSynthSettings
{
    bool m_bAnalyses = false, m_bPlays = false;
    float m_fDelay = 0.0f;                 // milliseconds by which the sound comes too late
    float m_fThreshold = -70.0f;           // dB
    long m_lAge = 12, m_lSecondChance = 4; // spectra
    float m_fAveraging = 0.0f;             // %
    long m_lPartials = 3, m_lLivingPartials = 2;
    bool m_bNoteOns = true, m_bNoteOffs = true, m_bPressure = true; // events that are collected
};

// Listens to one channel and plays the notes that it finds there with simple tones. Notes start and end with the
// spectra, not with the host's blocks.
class CNoteFinderSynth : public CBasicFX
{
public:
    static constexpr size_t kVoices = 48;

    // What was found in the latest spectrum with events, for editors
    struct TFound
    {
        // Levels from 0 to 1
        struct TNote
        {
            float m_fHz, m_fLevel;
        };
        long m_lCount = 0;
        std::array<TNote, kVoices> m_aNotes{};
    };

    CNoteFinderSynth(float fFs, CBasicFXHost* pHost, long lDownSampling); // lDownSampling: as meant for 48 kHz
    void Set(TNoteFinderSynthSettings const& settings);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;

    // One thread beside the audio thread
    TFound const& GetFound() { return m_Found.Latest(); }
    CMySet<unsigned char> GetNotes() const; // notes that it hears now
    CChordHeavy GetChord() const;           // the chord that they form
    float GetMeasuredTuning() const { return m_fMeasuredTuning; }
    VXDSPEvents* GetAllEventsPointer() { return m_Finder.GetAllEventsPointer(); }
    long GetNumVoicesInUse() const { return m_lVoicesInUse; }

private:
    static constexpr long kHop = 256; // frames between the note finder's spectra

    struct TVoice
    {
        bool m_bOn = false, m_bEnds = false;
        int m_iNote = 0;
        float m_fLevel = 0.0f, m_fTarget = 0.0f, m_fStep = 0.0f; // m_fStep: per frame
        float m_fSin = 0.0f, m_fCos = 1.0f, m_fTurnSin = 0.0f, m_fTurnCos = 1.0f;
    };
    float Frequency(int iNote, float fDetune) const
    {
        return kTuning * std::exp2((float(iNote) - 69.0f + fDetune) / 12.0f);
    }
    void Tune(TVoice& voice, float fDetune) const;
    void Aim(TVoice& voice, float fLevel) const;
    void TakeEvents(long lCount);
    void Render(TVoice& voice, float* pOut, long lFrames) const;

    static constexpr float kTuning = 440.0f;
    CProcData m_ProcData;
    CNoteFinderBlind m_Finder;
    TNoteFinderSynthSettings m_Settings;
    std::array<TVoice, kVoices> m_aVoices;
    long m_lDone = 0; // frames since the reset
    float m_afIn[kHop], m_afOut[kHop];

    THandOver<TFound> m_Found;
    TShared<uint64_t> m_auNotes[2]; // one bit for each note
    TShared<long> m_lVoicesInUse{ 0 };
    TShared<float> m_fMeasuredTuning{ kTuning };
};
}
