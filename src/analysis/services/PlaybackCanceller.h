#pragma once
#include "dsp/spectral/LibFFT.h"
#include <vector>

class CFileRef;

// Takes a known sound out of a recording that picked it up in a room: it learns the way from the loudspeaker to the
// microphone, and takes away what must have come that way. Blocks have a fixed length, a power of two, which is also
// how long the room may ring.
class VXDSPPlaybackCanceller
{
public:
    VXDSPPlaybackCanceller(int iBlock, float fStepSize); // the latter: how fast it learns

    void Reset();
    // What was played, what of it the microphone must have heard, what it did hear, and the difference: a block each
    void ProcessBlock(float const* pPlayed, float* pEcho, float const* pRecorded, float* pCleaned);
    // Whole blocks; what remains is left alone
    void ProcessAll(float const* pPlayed, float* pEcho, float const* pRecorded, float* pCleaned, unsigned long uFrames);

private:
    using TFrame = std::vector<float>; // two blocks
    struct TSpectrum
    {
        explicit TSpectrum(size_t uBins) : m_vRe(uBins), m_vIm(uBins) {}
        TFrame m_vRe, m_vIm; // the highest bin lies beside the lowest
    };

    void Transform(TFrame const& frame, TSpectrum& spectrum);
    void TransformBack(TSpectrum const& spectrum, TFrame& frame);
    static void Multiply(TSpectrum const& a, TSpectrum const& b, TSpectrum& out);
    void LearnColour();
    void Whiten(TFrame const& in, TFrame& out) const;
    void Follow(TSpectrum const& spectrum, TFrame& powers) const;
    void Adapt();

    static constexpr size_t kOrder = 20; // of the prediction that whitens

    const size_t m_uBlock;
    const float m_fStepSize;
    CLibFFT m_FFT;
    TSpectrum m_Room;                        // the way from the loudspeaker to the microphone
    TFrame m_Played, m_Recorded, m_Cleaned;  // the last block and this one; the last of them newest first
    TFrame m_PlayedPowers, m_ErrorPowers;    // of the whitened sounds, smoothed
    bool m_bFollows = false;                 // there are powers
    double m_adColour[kOrder + 1] = { 1.0 }; // the filter that makes the result white
    float m_fErrorLevel = 0.0f;
    TSpectrum m_A, m_B, m_C;
    TFrame m_Work, m_Work2;
};

// All of a recording, in several passes that each begin with what the last one learnt. A last piece shorter than a
// block is left alone.
extern "C" void VXDSPPlaybackCancellerServiceForBuffer(float* pPlayed, float* pRecorded, float* pOutput,
                                                       unsigned long uFrames, int iBlock, float fStepSize, int iPasses);
// The same for mono files. The output comes from malloc and belongs to the caller; null when a file can't be read.
extern "C" void VXDSPPlaybackCancellerServiceForFile(CFileRef const& played, CFileRef const& recorded, float*& pOutput,
                                                     long& lFrames, int iBlock, float fStepSize, int iPasses);
