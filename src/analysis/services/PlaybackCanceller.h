#pragma once
#include "dsp/spectral/LibFFT.h"
#include <vector>

inline namespace vxdsp {

class CFileRef;

// Removes a known sound from a recording that picked it up in a room: an adaptive filter learns the path from the
// loudspeaker to the microphone. Blocks have a fixed length, iBlock rounded up to a power of two from 32 on, which is
// also the longest reverberation that can be removed. For callers outside the library.
class VXDSPPlaybackCanceller
{
public:
    VXDSPPlaybackCanceller(int iBlock, float fStepSize); // fStepSize: how fast it learns

    void Reset();
    // One block each. pEcho: the played sound as the microphone must have heard it; pCleaned: pRecorded without it.
    void ProcessBlock(float const* pPlayed, float* pEcho, float const* pRecorded, float* pCleaned);
    // Processes whole blocks; the outputs of a shorter last piece aren't written
    void ProcessAll(float const* pPlayed, float* pEcho, float const* pRecorded, float* pCleaned, unsigned long uFrames);

private:
    using TFrame = std::vector<float>; // two blocks, or a value for each bin
    struct TSpectrum
    {
        explicit TSpectrum(size_t uBins) : m_vRe(uBins), m_vIm(uBins) {}
        TFrame m_vRe, m_vIm; // m_vIm[0]: the highest bin
    };

    void Transform(TFrame const& frame, TSpectrum& spectrum);
    void TransformBack(TSpectrum const& spectrum, TFrame& frame);
    static void Multiply(TSpectrum const& a, TSpectrum const& b, TSpectrum& out);
    void LearnColour();
    void Whiten(TFrame const& in, TFrame& out) const;
    void Follow(TSpectrum const& spectrum, TFrame& powers) const;
    void Adapt();

    static constexpr size_t kOrder = 20; // of the linear prediction that whitens

    const size_t m_uBlock;
    const float m_fStepSize;
    CLibFFT m_FFT;
    TSpectrum m_Room;                        // transfer function from loudspeaker to microphone
    TFrame m_Played, m_Recorded, m_Cleaned;  // the last block and this one; in m_Cleaned this one comes first
    TFrame m_PlayedPowers, m_ErrorPowers;    // of the whitened sounds, smoothed
    bool m_bFollows = false;                 // false: m_PlayedPowers and m_ErrorPowers have no values yet
    double m_adColour[kOrder + 1] = { 1.0 }; // the filter that makes the result white
    float m_fErrorLevel = 0.0f;
    TSpectrum m_A, m_B, m_C;
    TFrame m_Work, m_Work2;
};

// Processes a whole recording in several passes, each of which begins with the filter that the last one learnt. The
// output of a last piece shorter than a block isn't written.
extern "C" void VXDSPPlaybackCancellerServiceForBuffer(float* pPlayed, float* pRecorded, float* pOutput,
                                                       unsigned long uFrames, int iBlock, float fStepSize, int iPasses);
// The same for mono files. The output comes from malloc and belongs to the caller; null when a file can't be read.
extern "C" void VXDSPPlaybackCancellerServiceForFile(CFileRef const& played, CFileRef const& recorded, float*& pOutput,
                                                     long& lFrames, int iBlock, float fStepSize, int iPasses);
}
