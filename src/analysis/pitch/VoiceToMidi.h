#pragma once
#include "analysis/pitch/AKFAnalyzer.h"
#include "dsp/filters/Biquad.h"
#include "dsp/spectral/Goertzel.h"
#include "framework/BasicFX.h"
#include "framework/ProcData.h"
#include <array>
#include <string>

inline namespace vxdsp {

// Lets the sound through and measures how strong each semitone of a voice is, time slice by time slice
class CVoiceToMidiFX final : public CBasicFX
{
public:
    static constexpr size_t kSemitones = 48; // the lowest is the A three octaves below the tuning
    struct TSettings
    {
        float m_fTimeSlice = 60.0f, m_fWindow = 20.0f; // milliseconds; each slice fades in over m_fWindow
        // Weaker semitones count as silent; a full-scale sine measures up to half a slice's samples
        float m_fThreshold = 10.0f;
        float m_fTuning = 440.0f;                           // Hz
        bool m_bNoOctaves = false, m_bNoNeighbours = false; // drop octaves and neighbours of stronger semitones
    };

    CVoiceToMidiFX(float fFs, long lChannels, CBasicFXHost* pHost);
    void Set(TSettings const& settings);
    void Reset() override;
    long OnProcess(TProcessInfo* pInfo) override;
    std::array<float, kSemitones> GetSemitones() const; // any thread: magnitudes

private:
    static constexpr long kPiece = 256; // frames measured at a time, whatever the host's blocks
    void TakeResults();

    CProcData m_ProcData;
    CGoertzel m_Bank;
    TSettings m_Settings;
    long m_lFill = 0;
    float m_afIn[kPiece] = {};
    std::array<TShared<float>, kSemitones> m_aSemitones{};
};

// Finds the note of a voice that comes on two inputs. Outputs, one value per control block: 0 the pitch corrected to
// the semitone, 1 as it is sung, both in cycles per sample, and 2 a CPitchTrackerBase::EState.
class CVoiceToMidi final : public CGen
{
public:
    static constexpr int kNotes = 75; // A 1 to B 7, see NoteName

    explicit CVoiceToMidi(CProcData& procData);

    using CGen::Process;
    using CGen::SetInput;
    using CGen::SetOutput;
    void SetInput(long lIndex, float* pBuffer) override;
    void SetOutput(long lIndex, float* pBuffer) override { m_Pitch.SetOutput(lIndex, pBuffer); }
    void Reset() override;
    void Process() override;

    static std::string NoteName(int iNote); // "A 1", "A#1" to "B 7"

private:
    float* m_apInputs[2] = { m_pNullBuf, m_pNullBuf };
    CAlignedBuffer<float> m_Sum;
    CBiquad m_aHighPass[2];
    CAKF_Analyzer m_Pitch;
};
}
