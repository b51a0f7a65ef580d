/*
 * Raises the sound by an octave through full-wave rectification, and puts out the result alone,
 * without the direct sound. Each piece is low-passed, oversampled, rectified, brought back down
 * and high-passed, then faded by m_On, which all channels share.
 */
#include "effects/pitch/Octavia.h"
#include "dsp/FiniteSound.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

COctavia::TChannel::TChannel(CProcData& context) : m_LowPass(context, 0.0f), m_HighPass(context, 0.0f)
{
    m_LowPass.SetType(eBQLowPass1);
    m_LowPass.SetFrequency(5000.0f);
    m_HighPass.SetType(eBQHighPass1);
    // Rectifying adds an offset, 0.64 for a sine of amplitude 1, which this filter removes.
    m_HighPass.SetFrequency(10.0f);
    for (CBiquad* p : { &m_LowPass, &m_HighPass }) {
        p->SetInput(0, m_Sound.data());
        p->SetOutput(0, m_Sound.data());
    }
}

COctavia::COctavia(CProcData& procData, long lChannels)
    : CGen(procData), m_Context(kPiece, procData.m_fFs, kPiece), m_Oversampler(4, lChannels, kPiece),
      m_On(CGlide::Frames(10.0f, procData.m_fFs))
{
    for (long c = 0; c < lChannels; ++c)
        m_vChannels.push_back(std::make_unique<TChannel>(m_Context));
}

void COctavia::SetVolume(float fVolume, bool bAtOnce)
{
    // A switch rather than a level: 0.3 and 1 both fade to 1.
    m_On.Set(fVolume != 0.0f);
    if (bAtOnce)
        m_On.Jump();
}

void COctavia::Reset()
{
    m_Oversampler.Reset();
    m_On.Jump();
    for (auto& pChannel : m_vChannels) {
        pChannel->m_LowPass.Reset();
        pChannel->m_HighPass.Reset();
    }
}

void COctavia::Process()
{
    for (long lDone = 0, n; lDone < m_pProcData.m_lFrames; lDone += n) {
        n = std::min(kPiece, m_pProcData.m_lFrames - lDone);
        m_Context.BeginBlock(n);
        const TRamp on = m_On.Next(n);
        for (size_t c = 0; c < m_vChannels.size(); ++c) {
            TChannel& channel = *m_vChannels[c];
            float *const pOut = Out(channel.m_pOutput) + lDone, *const pSound = channel.m_Sound.data();
            // While off, the filters and the oversampler stand still and keep their state, but the
            // output must still be filled.
            if (on.Is(0.0f)) {
                std::fill_n(pOut, n, 0.0f);
                continue;
            }
            CopyFinite(channel.m_pInput + lDone, pSound, n);
            channel.m_LowPass.Process();
            float* const pHigh = m_Oversampler.Up(long(c), pSound, n);
            // Folding the negative halves up doubles a sine's frequency. The sharp corners add
            // high harmonics, hence the raised rate; the 4 must match the oversampler's factor.
            for (long i = 0; i < 4 * n; ++i)
                pHigh[i] = std::abs(pHigh[i]);
            m_Oversampler.Down(long(c), pSound, n);
            channel.m_HighPass.Process();
            on.Scale(pSound, pOut, n);
        }
    }
}
}
