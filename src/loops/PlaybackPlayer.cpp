/*
 * Renders a loop file through the stretch engine picked at Start and adds the result to the
 * caller's buffers behind a fade. Start fills the warp map, which the engines read as their marker
 * provider, points the engine at the file and sets the position in the map's time from which Add
 * goes on. The fade also tells whether the player is active: it is while its target gain isn't 0
 * or a fade still runs. Add does nothing until Start has chosen an engine and raised the gain.
 */
#include "loops/PlaybackPlayer.h"
#include "loops/LoopBaseFX.h"
#include "loops/LoopFile.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// In the order of EPliantMode, because engines are looked up by mode.
static constexpr CElasticAudio::eElasticAudioType kTypes[kPliantModes] = {
    CElasticAudio::eSlice, CElasticAudio::eStretch, CElasticAudio::eResample, CElasticAudio::ePhaseVocoder,
    CElasticAudio::eMonophonic
};

CPlaybackPlayer::CPlaybackPlayer(float fFs, long lChannels, bool bAllModes)
    : m_dFs(double(fFs)), m_vpTo(size_t(lChannels))
{
    for (int i = 0; i < kPliantModes; ++i) {
        // Without bAllModes the other entries stay null, so Start may then be asked for
        // kPliantSpeed alone.
        if (!bAllModes && i != kPliantSpeed)
            continue;
        m_apElastic[i] = CElasticAudio::CreateElasticAudioUniquePtr(kTypes[i], true, int(lChannels), int(kMaxFrames));
        m_apElastic[i]->SetSamplerate(m_dFs);
        m_apElastic[i]->SetWarpMarkerProvider(&m_Map);
    }
    for (float*& p : m_vpTo)
        p = m_vBuffers.emplace_back(size_t(kMaxFrames)).data();
}

// Whether slices don't suit the file, so that it is stretched instead. Slices are transposed by their speed, and keep
// that speed at another tempo, which suits hits; a held sound would leave its place in the song.
bool CPlaybackPlayer::LeavesSlices(double dTranspose, double dSpeed) const
{
    constexpr double kBeside = 0.05; // seconds of difference at the end
    // For example, 96000 frames at 48000 Hz last 2 s; at speed 1.25 and the same output rate they
    // last 1.6 s, and 0.4 s is well beyond kBeside.
    return m_pFile->m_bHeld &&
           (dTranspose != 0.0 ||
            std::abs(m_pFile->m_dLoopEnd * (1.0 / (dSpeed * m_dFs) - 1.0 / m_pFile->m_dFs)) > kBeside);
}

void CPlaybackPlayer::Start(TLoopFile const& file, TPlaybackStyle const& style, TPlaybackStart const& start, long lFade,
                            long lDelay)
{
    m_pFile = &file;
    m_bSlices = style.m_eMode == kPliantSlicer || style.m_eMode == kPliantRhythmic;
    void* const pPitch = file.m_pPitch;
    const bool bPitchMissing = style.m_eMode == kPliantMonophonic && !pPitch,
               bPolyphonic = bPitchMissing || (m_bSlices && LeavesSlices(style.m_dTranspose, style.m_dSpeed));
    m_pElastic = m_apElastic[bPolyphonic ? kPliantPolyphonic : style.m_eMode].get();
    // The lead is resampled at the playing speed in kPliantSpeed; otherwise only the sample rates
    // are matched, as 44100 / 48000 = 0.91875.
    m_Map.Reset(file, start, style.m_dSpeed, style.m_eMode == kPliantSpeed ? style.m_dSpeed : file.m_dFs / m_dFs,
                PlaysSlices());
    m_iPosition = m_Map.Start();
    m_pElastic->SetAudioDataProvider(file.m_pCache.get());
    m_pElastic->SetEAPliantDataAndFileToRegionOffset(pPitch, 0);
    m_dTranspose = style.m_dTranspose + 1.0; // a difference, so that the engine is told
    SetTranspose(style.m_dTranspose);
    m_dFirstTranspose = m_dTranspose;
    m_pElastic->reset();
    m_lDelay = lDelay;
    m_bHeard = false;
    // Without this the fade-in would begin at the gain left over from the last sound, since FadeTo
    // goes on from the present gain.
    FadeTo(0.0f, 0);
    FadeTo(1.0f, lFade);
}

void CPlaybackPlayer::FadeTo(float fGain, long lFrames)
{
    m_fFrom = GainAt(m_lFaded);
    m_fTo = fGain;
    // A fade between equal gains has to have no length, or a silent player would count as active
    // until it ended.
    m_lFade = m_fFrom == fGain ? 0 : lFrames;
    m_lFaded = 0;
}

float CPlaybackPlayer::GainAt(long lFrame) const
{
    return lFrame < m_lFade ? m_fFrom + (m_fTo - m_fFrom) * ShortFade(float(lFrame) / float(m_lFade)) : m_fTo;
}

void CPlaybackPlayer::SetTranspose(double dTranspose)
{
    if (m_pElastic && dTranspose != m_dTranspose)
        m_pElastic->SetTransposeAndTempo(dTranspose, 0.0f, PreRenderOff);
    m_dTranspose = dTranspose;
}

void CPlaybackPlayer::Add(float* const* ppOut, long lAt, long lFrames)
{
    if (!IsActive())
        return;
    // The delay may end inside a block: with 100 frames left of it and 512 asked for, 412 are
    // rendered from lAt + 100 on.
    const long lSilent = std::min(m_lDelay, lFrames);
    m_lDelay -= lSilent;
    lAt += lSilent;
    lFrames -= lSilent;
    if (lFrames < 1)
        return;
    m_pElastic->renderStretchedLoop(double(m_iPosition), unsigned(lFrames), m_vpTo.data());
    m_iPosition += lFrames;
    m_bHeard = true;
    // Frames still inside the fade; the rest of the block gets the constant target gain.
    const long lMoving = std::clamp(m_lFade - m_lFaded, 0L, lFrames);
    for (size_t c = 0; c < m_vpTo.size(); ++c) {
        float *const pOut = ppOut[c] + lAt, *const pIn = m_vpTo[c];
        for (long i = 0; i < lMoving; ++i)
            pOut[i] += GainAt(m_lFaded + i) * pIn[i];
        for (long i = lMoving; i < lFrames; ++i)
            pOut[i] += m_fTo * pIn[i];
    }
    m_lFaded += lMoving;
}
}
