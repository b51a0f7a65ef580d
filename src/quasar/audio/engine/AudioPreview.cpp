/*
 * Copies up to five seconds of a sound into its own buffers and mixes it into later blocks by
 * linear interpolation, until the copy runs out.
 */
#include "quasar/audio/engine/AudioPreview.h"
#include <algorithm>

namespace QuasarAudioLib2 {

void AudioPreview::Start(const float* pLeft, const float* pRight, int iFrames, float fSampleRate)
{
    m_iFrames = std::clamp(iFrames, 0, kCapacity);
    m_iChannels = pRight ? 2 : 1;
    m_dPosition = 0.0;
    // Source frames for each output frame: at 88.2 kHz the step is 0.5, so every second value lies
    // halfway between two frames.
    m_dStep = 44100.0 / fSampleRate;
    const float* const apSources[2] = { pLeft, pRight };
    for (int c = 0; c < m_iChannels; ++c) {
        std::copy_n(apSources[c], m_iFrames, m_aSound[c].data());
        if (iFrames >= kCapacity) { // a sound that is cut off fades out in its last second
            const int iFade = 44100;
            for (int i = 0; i < iFade; ++i)
                m_aSound[c][size_t(kCapacity - 1 - i)] *= float(i) / float(iFade);
        }
    }
}

void AudioPreview::Add(float* pLeft, float* pRight, int iFrames)
{
    const float* const pSoundLeft = m_aSound[0].data();
    // A mono sound fills only the first buffer, so its index 0 serves the right side, too.
    const float* const pSoundRight = m_aSound[m_iChannels - 1].data();
    for (int n = 0; n < iFrames; ++n) {
        const int i = int(m_dPosition);
        // Interpolation needs a frame after i. The position stays put, so later calls return here
        // as well.
        if (i + 1 >= m_iFrames)
            return;
        const float f = float(m_dPosition - i);
        const float fGain = 0.25f;
        pLeft[n] += fGain * (pSoundLeft[i] + f * (pSoundLeft[i + 1] - pSoundLeft[i]));
        pRight[n] += fGain * (pSoundRight[i] + f * (pSoundRight[i + 1] - pSoundRight[i]));
        m_dPosition += m_dStep;
    }
}
}
