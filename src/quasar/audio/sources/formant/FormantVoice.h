#pragma once
#include "quasar/Types.h"
#include "quasar/audio/samples/FFTWrapper.h"
#include "quasar/audio/samples/InverseFilter.h"
#include "quasar/audio/sources/formant/FormantFilters.h"

namespace QuasarAudioLib2 {
class Envelope;

// Settings of a formant voice for a block
struct FormantSettings
{
    bool m_bAnalysis = false;  // moves the formants of recordings
    bool m_bSynthesis = false; // puts a vowel in
    // Controls, 0 to 1
    float m_fShift = 0.5f, m_fSize = 0.5f, m_fCenter = 0.0f, m_fKeyTrack = 0.0f, m_fSmooth = 0.5f;
    float m_fVowelShift = 0.5f, m_fVowelSize = 0.5f, m_fVowelCenter = 0.0f, m_fVowel = 0.0f;
    float m_fKeyOffset = 0.0f; // semitones that the sound is played higher than it was recorded
    bool operator==(const FormantSettings&) const = default;
    bool MovesAlong() const // formants move with the pitch and are otherwise unchanged
    {
        return !m_bSynthesis && m_fShift == 0.5f && m_fSize == 0.5f && m_fKeyTrack == 1.0f && m_fSmooth == 0.5f;
    }
};

// Work buffers, which all voices of an engine use in turn
struct FormantWork
{
    FFTWrapper m_Transform{ 11 };
    float m_aCurve[2 * kFormantPoints], m_aCopy[kFormantPoints];
    std::complex<float> m_aBins[2 * kFormantPoints];
    double m_aScratch[512];
};

// Formant filters for up to four sources: each from its own recording, or one for all that are morphed. For each source
// the filters of three frames are kept. Memory that no note has needed is never touched.
class FormantVoice final : public FormantFilters
{
public:
    explicit FormantVoice(FormantWork& work) : m_Work(work) {}

    void reset(int iSource); // begins with another recording
    // pFormants: line spectral pairs for each frame of the source's recording. pInverse: the gains that take them out,
    // from computeInverseFilterCompressed. Null: none. ppVowels: four curves
    void setRecording(int iSource, const Envelope* pFormants, const float* pInverse, const float* const* ppVowels);
    // One of these is called in each block, before filters are asked for. pIn: the sources that take part
    void process(int iSource, const FormantSettings& settings, float fSeconds);
    void processMorph(const bool* pIn, const float* pWeights, const FormantSettings& settings, float fSeconds);

    int getMaxWeightSource() override;
    int getFrameOffset(int iSource) override;
    float* getInverseFilterAtFrame(int iSource, int iFrame) override;
    float* getSynthFilterAtFrame(int iSource, int iFrame) override;

    // For sounds without frames: the gains to put in at the end of a block; null: none. pTimes: seconds, for all
    // sources. pWhitened gets the sources whose formants mulInverseGains takes out
    const float* getFiltersAtTime(int iSource, const float* pTimes, bool* pWhitened);
    // For partials of fPitchHz. pDeviations: in multiples of the pitch
    void mulInverseGains(int iSource, float fPitchHz, int iCount, const float* pDeviations, float* pLevels) const;
    static void mulCurve(const float* pCurve, int iCount, const float* pHz, float* pLevels);
    bool hasAnalysedFormant(int iSource) const;

private:
    static constexpr int kSlots = 3, kNoFrame = -100000;
    static constexpr float kLongAgo = 100000.0f;
    struct Between // two slots, and the way from the first to the second, 0 to 1
    {
        int m_iA = 0, m_iB = 0;
        float m_fWay = 0.0f;
    };
    struct Source
    {
        FormantSettings m_Settings, m_CurveSettings; // of the block; with which the curves were made
        const Envelope* m_pFormants = nullptr;
        const float* m_pInverse = nullptr;
        const float* m_apVowels[4] = {};
        bool m_bIn = false; // takes part in this block; otherwise its recording may be gone
        bool m_bMorphed = false, m_bChanged = true;
        bool m_bCleared = false; // its curves have been cleared; before, they may hold anything
        float m_fWeight = 0.0f;
        int m_aFrames[kSlots] = { kNoFrame, kNoFrame, kNoFrame };
        bool m_aReady[kSlots] = {}; // its synthesis curve is made
        int m_iLastFrame = -1;
        Between m_Between;
        float m_fSynthAge = kLongAgo; // seconds since a synthesis curve was made
        bool m_bHeard = false;        // m_aOut holds a curve
        float m_fWay = 1.0f;          // from the curve with the old settings to the one with the new, 0 to 1
    };
    struct Curves
    {
        float m_aInverse[kSlots][kFormantPoints], m_aSynth[kSlots][kFormantPoints];
        float m_aOut[kFormantPoints], m_aBefore[kFormantPoints];
    };

    void start(int iSource, const FormantSettings& settings, float fSeconds);
    static void forget(Source& source);
    static int findSlot(const Source& source, int iFrame); // -1: none has it
    static int takeSlot(Source& source, int iFrame);
    float frameAt(int iSource, float fTime) const;
    static Between findBetween(const Source& source, float fFrame);
    void computeAnalysis(int iSource, int iSlot, float& fVowelDepth);
    void computeMorph(const Source& source, float* pOut);
    void moveFormants(float* pCurve, float fSemitones, float fGain, float fSize, float fCenter);

    FormantWork& m_Work;
    Source m_aSources[kQuasarSources];
    Curves m_aCurves[kQuasarSources]; // valid for sources that play
};
}
