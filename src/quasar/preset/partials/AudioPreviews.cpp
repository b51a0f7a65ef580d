// What an editor lets people hear before it is part of a sound
#include "quasar/AudioInterface.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/samples/ZoneData.h"
#include "quasar/preset/QuasarPreset.h"

namespace QuasarSharedLib2 {

void QuasarPreset::previewAudioFile(std::string const& sPath)
{
    QuasarAudioLib2::AudioFileTemplate<float> audio;
    if (!audio.load(sPath, 5.0f, 2, 0, 0.0f, false))
        return;
    audio.resample(QuasarAudioLib2::kAnalysisRate, QuasarAudioLib2::kResampleLinear);
    previewAudio(audio.getSamples(0), audio.getNumChannels() > 1 ? audio.getSamples(1) : nullptr,
                 int(audio.numFrames()));
}

void QuasarPreset::previewAudio(float const* pLeft, float const* pRight, int iFrames)
{
    if (QuasarAudioInterface* pAudio = getShellInterface()->getAudio()) {
        const std::lock_guard lock(m_Mutex);
        pAudio->previewAudio(pLeft, pRight, iFrames);
    }
}

void QuasarPreset::previewZonesStart(int iSource, std::vector<int> const& vZones, float fNote, int iVelocity)
{
    if (QuasarAudioInterface* pAudio = getShellInterface()->getAudio())
        pAudio->previewZonesStart(iSource, vZones, fNote, iVelocity);
}

void QuasarPreset::previewZonesEnd()
{
    if (QuasarAudioInterface* pAudio = getShellInterface()->getAudio())
        pAudio->previewZonesEnd();
}

} // namespace QuasarSharedLib2
