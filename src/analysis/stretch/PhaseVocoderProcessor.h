#pragma once
#include "dsp/spectral/LibFFT.h"
#include "platform/ContiguousAllocator.h"
#include <memory>
#include <vector>

// One frame of a phase vocoder. Frames are read an analysis hop apart and played a synthesis hop apart: each partial
// goes on at its own frequency, and the bins around a spectral peak keep their phases to it. The caller reads the
// frames and adds up what comes back.
class CEAPhaseVocoderProcessor
{
public:
    enum ePVWindowtype : unsigned { kHann, kSine };
    enum ePVLamination : unsigned { // which bins turn with a peak
        kNearestPeak,
        kFree,       // none: each on its own
        kBesidePeaks // two on either side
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
    void SetHopFraction(float fFraction) { m_fHopFraction = fFraction; } // synthesis hop over size, for the level
    void SetEnableWindowOutput(bool bOn) { m_bWindowOutput = bOn; }
    // Peaks that have more than doubled since the last frame start with the phases that they have
    void EnableTransientDetection(bool bOn) { m_bTransients = bOn; }
    bool IsFastInitEnabled() const { return true; } // the first frame sounds at full level from its first sample on

    void Clear(); // the next frame is a first one

    // In place, FFTSize() samples a channel; two channels are treated as middle and side. Without an analysis hop the
    // partials go on as measured when there was one. The reset goes from 0, phases continue, to 1, phases as analysed.
    void PhaseAdjust(float** ppFrames, double dAnalysisHop, double dSynthesisHop, unsigned uChannels, float fReset);

    static void ConvertMSLR(float** ppChannels, unsigned uFrames); // left and right to middle and side, or back and * 2
    static float MaxFromQuadraticRegression(float a, float b, float c); // where a parabola through -1, 0, 1 turns

private:
    struct TWindow // shared by all processors
    {
        TWindow(ePVWindowtype eType, unsigned uOrder);
        CAlignedBuffer<float> m_Frame, m_First;
    };
    struct THops
    {
        double m_dAnalysis, m_dSynthesis;
        float m_fReset;
        bool m_bTransients;
    };
    static std::shared_ptr<const TWindow> SharedWindow(ePVWindowtype eType, unsigned uOrder);

    void Analyse(float const* pFrame);
    void FindRegions();
    void TurnPhases(unsigned uChannel, const THops& hops);
    void Synthesise(unsigned uChannel, float* pFrame, double dSynthesisHop);
    void ShiftPeaks(unsigned uChannel, double dSynthesisHop);

    const unsigned m_uChannels;
    unsigned m_uLastChannels = 0;
    unsigned m_uOrder = 0, m_uBins = 0;
    double m_dTranspose = 1.0;
    ePVLamination m_eLamination = kBesidePeaks;
    ePVWindowtype m_eWindow = kSine;
    float m_fHopFraction = 1.0f;
    bool m_bWindowOutput = true, m_bTransients = false, m_bFirstFrame = true;
    std::shared_ptr<const TWindow> m_pWindow;
    CLibFFT m_FFT{ kMaxOrder };

    CContiguousAllocator m_Memory;
    // By channel and bin, from frame to frame; phases in turns
    std::vector<float*> m_vAnalysed, m_vPlayed, m_vMagnitude, m_vShiftPhase;
    // Of the channel at hand
    float *m_pFrame = nullptr, *m_pMagnitude = nullptr, *m_pPhase = nullptr, *m_pTurn = nullptr;
    int* m_pRegion = nullptr; // the peak that a bin turns with
    DSPSplitComplex m_Spectrum{}, m_Shifted{};
};
