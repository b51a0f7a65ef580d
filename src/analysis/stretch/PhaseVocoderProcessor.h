#pragma once
#include "dsp/spectral/LibFFT.h"
#include "platform/ContiguousAllocator.h"
#include <algorithm>
#include <memory>
#include <vector>

inline namespace vxdsp {

// Processes the frames of a phase vocoder. They are read an analysis hop apart and played a synthesis hop apart: each
// partial continues at its own frequency, and the bins around a spectral peak are rotated with it. All channels are
// rotated alike, so that nothing moves in the stereo image. The caller reads the frames and adds up the results.
class CEAPhaseVocoderProcessor
{
public:
    enum ePVWindowtype : unsigned { kHann, kSine };
    enum ePVLamination : unsigned { // phase locking: which bins are rotated with a peak
        kNearestPeak,
        kFree,        // none: each bin on its own
        kBesidePeaks, // two on either side
        kToValleys    // all down to the next valleys; two while transients are detected, so that consonants stay sharp
    };
    static constexpr unsigned kMaxOrder = 14, kMaxSize = 1u << kMaxOrder;

    explicit CEAPhaseVocoderProcessor(unsigned uChannels); // throws std::invalid_argument for none
    CEAPhaseVocoderProcessor(const CEAPhaseVocoderProcessor&) = delete;
    CEAPhaseVocoderProcessor& operator=(const CEAPhaseVocoderProcessor&) = delete;

    // Set-up, not on the audio thread. The size becomes a power of two up to kMaxSize; a change forgets all phases.
    void SetFFTSizeAndSamplerate(unsigned& uSize, double dFs);
    void AllocateMemoryBuffersForFFTSize(int iSize, int iChannels);
    void CreateWindow(ePVWindowtype eType, unsigned uOrder);
    void SetWindowType(ePVWindowtype eType) { CreateWindow(eType, m_uOrder); }
    unsigned FFTSize() const { return 1u << m_uOrder; }

    void SetTranspose(double dFactor) { m_dTranspose = dFactor; } // moves the peaks of the spectrum
    void SetLaminationMode(ePVLamination eMode) { m_eLamination = eMode; }
    void SetHopFraction(float fFraction) { m_fHopFraction = fFraction; } // synthesis hop / FFTSize(), for the level
    void SetEnableWindowOutput(bool bOn) { m_bWindowOutput = bOn; }
    // Peaks whose level has more than doubled since the last frame start with their analysed phases. Of the others, a
    // reset only affects those without a steady pitch.
    void EnableTransientDetection(bool bOn) { m_bTransients = bOn; }
    // Gains of the harmonics of a tone, and of everything else; both 1 at first. The tone's pitch goes from fFrom to
    // fTo, in cycles per sample; 0: there is no tone.
    void SetScales(float fHarmonics, float fRest)
    {
        m_fHarmonics = fHarmonics;
        m_fRest = fRest;
    }
    void SetTone(float fFrom, float fTo)
    {
        m_fToneFrom = std::min(fFrom, fTo);
        m_fToneTo = std::max(fFrom, fTo);
    }
    bool IsFastInitEnabled() const { return true; } // the first frame sounds at full level from its first sample on

    void Clear(); // the next frame is a first one

    // In place, FFTSize() samples a channel. dAnalysisHop 0: holds the sound. The first held frame has to lie a
    // synthesis hop behind the last one; then pass the same frame again and again. fReset: from 0, phases continue, to
    // 1, phases as analysed.
    void PhaseAdjust(float** ppFrames, double dAnalysisHop, double dSynthesisHop, unsigned uChannels, float fReset);

    static float MaxFromQuadraticRegression(float a, float b, float c); // where a parabola has its extremum

private:
    struct TWindow // shared by all processors
    {
        TWindow(ePVWindowtype eType, unsigned uOrder);
        CAlignedBuffer<float> m_Frame, m_First;
    };
    static std::shared_ptr<const TWindow> SharedWindow(ePVWindowtype eType, unsigned uOrder);

    void Analyse(float const* pFrame, unsigned uChannel);
    void FindRegions();
    bool IsScaled() const { return m_fHarmonics != 1.0f || m_fRest != 1.0f; }
    bool IsHarmonic(int iBin) const;
    void ScaleBins();
    void TurnRegions(double dAnalysisHop, double dSynthesisHop, float fReset, bool bTransients);
    void Synthesise(float* pFrame, unsigned uChannel);
    void MeasureShift(double dSynthesisHop);
    void ShiftPeaks();

    const unsigned m_uChannels;
    unsigned m_uLastChannels = 0;
    unsigned m_uOrder = 0, m_uBins = 0;
    double m_dTranspose = 1.0;
    ePVLamination m_eLamination = kBesidePeaks;
    ePVWindowtype m_eWindow = kSine;
    float m_fHopFraction = 1.0f;
    float m_fHarmonics = 1.0f, m_fRest = 1.0f, m_fToneFrom = 0.0f, m_fToneTo = 0.0f;
    bool m_bWindowOutput = true, m_bTransients = false, m_bFirstFrame = true;
    std::shared_ptr<const TWindow> m_pWindow;
    CLibFFT m_FFT{ kMaxOrder };

    CContiguousAllocator m_Memory;
    std::vector<DSPSplitComplex> m_vSpectrum, m_vBefore; // of each channel: this frame and the last one that moved on
    bool m_bHeld = false;                                // true: the last frame had no analysis hop
    // By bin, of the loudest channel there; angles in turns
    float *m_pPower = nullptr, *m_pPowerBefore = nullptr;
    DSPSplitComplex m_Advance{};                        // its angle is the advance of the phase
    float *m_pTurn = nullptr, *m_pNext = nullptr;       // rotation from the analysed phases to those played
    float* m_pDetune = nullptr;                         // from the middle of the bin, in bins
    int* m_pRegion = nullptr;                           // the peak that a bin turns with
    float *m_pShift = nullptr, *m_pShiftTurn = nullptr; // of transposed peaks: bins, and the rotation that they cause
    float* m_pScale = nullptr;
    DSPSplitComplex m_Played{}, m_Shifted{};
    float* m_pFrame = nullptr;
};
}
