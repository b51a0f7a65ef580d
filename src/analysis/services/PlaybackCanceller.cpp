/*
 * Removes played sound from a recording block by block with an adaptive filter kept in the
 * frequency domain. ProcessBlock first subtracts the echo that the current filter m_Room predicts,
 * then LearnColour derives a whitening filter from the cleaned result, and Adapt uses it to
 * correct m_Room for the next block. Frames span two blocks, so that half of each circular
 * convolution is free of wrap-around. m_A, m_B, m_C and the two work frames are scratch space that
 * the steps overwrite for each other.
 */
#include "analysis/services/PlaybackCanceller.h"
#include "platform/AudioFileIO.h"
#include "platform/LinearAlgebra.h"
#include <algorithm>
#include <bit>
#include <cmath>
#include <cstdlib>

inline namespace vxdsp {

static constexpr float kSmoothing = 0.9f, kFloor = 1e-8f;

// An iBlock of 100 gives blocks of 128 and an FFT of order 8, which is 256 samples or two blocks.
// m_uBlock is declared first, because the other members are sized by it.
VXDSPPlaybackCanceller::VXDSPPlaybackCanceller(int iBlock, float fStepSize)
    : m_uBlock(std::bit_ceil(size_t(std::max(iBlock, 32)))), m_fStepSize(fStepSize),
      m_FFT(unsigned(std::countr_zero(m_uBlock) + 1)), m_Room(m_uBlock), m_Played(2 * m_uBlock),
      m_Recorded(2 * m_uBlock), m_Cleaned(2 * m_uBlock), m_PlayedPowers(m_uBlock), m_ErrorPowers(m_uBlock),
      m_A(m_uBlock), m_B(m_uBlock), m_C(m_uBlock), m_Work(2 * m_uBlock), m_Work2(2 * m_uBlock)
{}

void VXDSPPlaybackCanceller::Reset()
{
    for (TFrame* p : { &m_Room.m_vRe, &m_Room.m_vIm, &m_Played, &m_Recorded, &m_Cleaned })
        std::fill(p->begin(), p->end(), 0.0f);
    // The powers may keep old values, since without m_bFollows they count for nothing; the
    // whitening filter is learnt again before its next use.
    m_bFollows = false;
}

void VXDSPPlaybackCanceller::Transform(TFrame const& frame, TSpectrum& spectrum)
{
    for (size_t i = 0; i < m_uBlock; ++i) {
        spectrum.m_vRe[i] = 0.5f * frame[2 * i]; // the transform doubles
        spectrum.m_vIm[i] = 0.5f * frame[2 * i + 1];
    }
    const DSPSplitComplex data{ spectrum.m_vRe.data(), spectrum.m_vIm.data() };
    m_FFT.FwdFFT_R_IP(&data);
}

void VXDSPPlaybackCanceller::TransformBack(TSpectrum const& spectrum, TFrame& frame)
{
    TFrame vRe = spectrum.m_vRe, vIm = spectrum.m_vIm;
    const DSPSplitComplex data{ vRe.data(), vIm.data() };
    m_FFT.InvFFT_R_IP(&data);
    const float fScale = 1.0f / float(2 * m_uBlock);
    for (size_t i = 0; i < m_uBlock; ++i) {
        frame[2 * i] = fScale * vRe[i];
        frame[2 * i + 1] = fScale * vIm[i];
    }
}

void VXDSPPlaybackCanceller::Multiply(TSpectrum const& a, TSpectrum const& b, TSpectrum& out)
{
    // Element 0 packs two real bins, which a complex product would mix: (2, 3) times (5, 7) must
    // give (10, 21), not (-11, 29). They are taken before the loop, so out may be a or b.
    const float fLowest = a.m_vRe[0] * b.m_vRe[0], fHighest = a.m_vIm[0] * b.m_vIm[0];
    for (size_t k = 0; k < out.m_vRe.size(); ++k) {
        const float fRe = a.m_vRe[k] * b.m_vRe[k] - a.m_vIm[k] * b.m_vIm[k];
        out.m_vIm[k] = a.m_vRe[k] * b.m_vIm[k] + a.m_vIm[k] * b.m_vRe[k];
        out.m_vRe[k] = fRe;
    }
    out.m_vRe[0] = fLowest;
    out.m_vIm[0] = fHighest;
}

void VXDSPPlaybackCanceller::ProcessBlock(float const* pPlayed, float* pEcho, float const* pRecorded, float* pCleaned)
{
    const auto append = [this](TFrame& frame, float const* pNew) {
        std::copy_n(frame.begin() + long(m_uBlock), m_uBlock, frame.begin());
        std::copy_n(pNew, m_uBlock, frame.begin() + long(m_uBlock));
    };
    // Both inputs are copied before any output is written, so a single block may be processed in
    // place.
    append(m_Played, pPlayed);
    append(m_Recorded, pRecorded);
    Transform(m_Played, m_A);
    Multiply(m_Room, m_A, m_B);
    TransformBack(m_B, m_Work);
    // Only the second half is a true convolution; the first half has wrapped around.
    std::copy_n(m_Work.begin() + long(m_uBlock), m_uBlock, pEcho);
    std::copy_n(m_Cleaned.begin(), m_uBlock, m_Cleaned.begin() + long(m_uBlock));
    for (size_t i = 0; i < m_uBlock; ++i)
        pCleaned[i] = m_Cleaned[i] = m_Recorded[m_uBlock + i] - m_Work[m_uBlock + i];
    LearnColour();
    Adapt();
}

// Finds the filter that whitens the cleaned sound. The adaptive filter would otherwise only learn the loudest
// frequencies, so both sounds are whitened for it.
void VXDSPPlaybackCanceller::LearnColour()
{
    // The squared magnitudes transformed back are the autocorrelation, of which the first 21 lags
    // are needed.
    Transform(m_Cleaned, m_A);
    for (size_t k = 1; k < m_uBlock; ++k) {
        m_A.m_vRe[k] = m_A.m_vRe[k] * m_A.m_vRe[k] + m_A.m_vIm[k] * m_A.m_vIm[k];
        m_A.m_vIm[k] = 0.0f;
    }
    m_A.m_vRe[0] *= m_A.m_vRe[0];
    m_A.m_vIm[0] *= m_A.m_vIm[0];
    TransformBack(m_A, m_Work);
    double r[kOrder + 1], aUnused[kOrder + 1];
    for (size_t i = 0; i <= kOrder; ++i)
        r[i] = double(m_Work[i]) / double(m_uBlock);
    r[0] *= 1.001; // a pure tone alone would make a filter that the next sound drives wild
    Vec::WienerLevinson(r, r, aUnused, m_adColour, kOrder + 1); // for silence the filter does nothing
    // The power that whitening leaves over; rounding may push it slightly below 0, where the root
    // would be NAN.
    m_fErrorLevel = float(std::sqrt(std::max(Vec::Dot(m_adColour, r, kOrder + 1), 0.0)));
}

void VXDSPPlaybackCanceller::Whiten(TFrame const& in, TFrame& out) const
{
    // in and out must be different frames. The first 20 results lack older samples, but they lie
    // in the older block, since a block has at least 32.
    std::fill(out.begin(), out.end(), 0.0f);
    for (size_t k = 0; k <= kOrder; ++k)
        for (size_t i = k; i < in.size(); ++i)
            out[i] += float(m_adColour[k]) * in[i - k];
}

void VXDSPPlaybackCanceller::Follow(TSpectrum const& spectrum, TFrame& powers) const
{
    const float fOld = m_bFollows ? kSmoothing : 0.0f; // from 0 on the powers would be far too low for long
    for (size_t k = 0; k < powers.size(); ++k) {
        // Element 0 takes the power of the lowest bin alone; the highest bin shares its step in
        // Adapt.
        const float fIm = k ? spectrum.m_vIm[k] : 0.0f;
        powers[k] = fOld * powers[k] + (1.0f - fOld) * (spectrum.m_vRe[k] * spectrum.m_vRe[k] + fIm * fIm);
    }
}

void VXDSPPlaybackCanceller::Adapt()
{
    Whiten(m_Played, m_Work);
    Transform(m_Work, m_A);
    Multiply(m_Room, m_A, m_B);
    TransformBack(m_B, m_Work);
    Whiten(m_Recorded, m_Work2);
    // The older half of the error is zeroed because its prediction has wrapped around.
    for (size_t i = 0; i < m_uBlock; ++i) {
        m_Work2[m_uBlock + i] -= m_Work[m_uBlock + i];
        m_Work2[i] = 0.0f;
    }
    Transform(m_Work2, m_B);
    Follow(m_A, m_PlayedPowers);
    Follow(m_B, m_ErrorPowers);
    m_bFollows = true;

    // The more the error of a bin differs from the level that noise would have there, the faster the bin learns
    for (size_t k = 0; k < m_uBlock; ++k) {
        // At exactly the expected level the factor is 0 and the bin rests; an error of four times
        // the level gives 0.75, one of half the level gives 1. Dividing by the played power keeps
        // loud bins from learning faster, and kFloor keeps silent ones from dividing by 0.
        const float fExpected = m_fErrorLevel / std::sqrt(m_ErrorPowers[k] + kFloor);
        const float fStep = m_fStepSize * std::abs(fExpected - 1.0f) / (m_PlayedPowers[k] + kFloor);
        m_A.m_vRe[k] *= fStep;
        m_A.m_vIm[k] *= k ? -fStep : fStep; // the complex conjugate; the lowest and the highest bin are real
    }
    Multiply(m_A, m_B, m_C);
    TransformBack(m_C, m_Work);
    std::fill(m_Work.begin() + long(m_uBlock), m_Work.end(), 0.0f); // the room's response is no longer than a block
    Transform(m_Work, m_C);
    Vec::Add(m_Room.m_vRe.data(), m_C.m_vRe.data(), m_Room.m_vRe.data(), m_uBlock);
    Vec::Add(m_Room.m_vIm.data(), m_C.m_vIm.data(), m_Room.m_vIm.data(), m_uBlock);
}

void VXDSPPlaybackCanceller::ProcessAll(float const* pPlayed, float* pEcho, float const* pRecorded, float* pCleaned,
                                        unsigned long uFrames)
{
    for (size_t u = 0; u + m_uBlock <= uFrames; u += m_uBlock)
        ProcessBlock(pPlayed + u, pEcho + u, pRecorded + u, pCleaned + u);
}

void VXDSPPlaybackCancellerServiceForBuffer(float* pPlayed, float* pRecorded, float* pOutput, unsigned long uFrames,
                                            int iBlock, float fStepSize, int iPasses)
{
    VXDSPPlaybackCanceller canceller(iBlock, fStepSize);
    std::vector<float> vEcho(uFrames);
    // The canceller isn't reset between passes. Since each pass reads both inputs again, pOutput
    // must not overlap them if there are several.
    for (int i = 0; i < iPasses; ++i)
        canceller.ProcessAll(pPlayed, vEcho.data(), pRecorded, pOutput, uFrames);
}

void VXDSPPlaybackCancellerServiceForFile(CFileRef const& played, CFileRef const& recorded, float*& pOutput,
                                          long& lFrames, int iBlock, float fStepSize, int iPasses)
{
    // Set first, so that each early return leaves no output.
    pOutput = nullptr;
    lFrames = 0;
    CAudioFileIO playedFile(played, 0), recordedFile(recorded, 0);
    if (playedFile.GetNumChannels() != 1 || recordedFile.GetNumChannels() != 1)
        return;
    const long lLength = recordedFile.GetNumFrames();
    std::vector<float> vPlayed(static_cast<size_t>(lLength)), vRecorded(vPlayed.size());
    if (playedFile.Read(vPlayed.data(), 0, lLength) != 0 || recordedFile.Read(vRecorded.data(), 0, lLength) != 0)
        return;
    // calloc leaves silence where ProcessAll writes nothing: of 1000 frames with blocks of 256 the
    // last 232 stay 0.
    pOutput = static_cast<float*>(std::calloc(size_t(lLength), sizeof(float)));
    if (!pOutput)
        return;
    lFrames = lLength;
    VXDSPPlaybackCancellerServiceForBuffer(vPlayed.data(), vRecorded.data(), pOutput, (unsigned long)lLength, iBlock,
                                           fStepSize, iPasses);
}
}
