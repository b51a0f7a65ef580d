// Lets users of an editor hear files and zones before they are part of a sound
#include "platform/Paths.h"
#include "quasar/AudioInterface.h"
#include "quasar/ShellInterface.h"
#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/samples/ZoneData.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/import/InstrumentLoader.h"

namespace QuasarSharedLib2 {

// Reduces sPath to one audio file with a start and a length, decodes that stretch, brings it to
// kAnalysisRate and hands it to previewAudio. Whatever fails on the way ends the call without a
// sound or a message.
void QuasarPreset::previewAudioFile(std::string const& sPath)
{
    std::string sFile = sPath;
    float fSeconds = 5.0f;
    int64_t llStart = 0;
    QuasarSystemFeatures const* pSystem = getShellInterface()->getSystemFeatures();
    // An instrument file holds regions instead of samples, so the path to play comes from its
    // processed regions. Other files are played themselves, from frame 0 and with 5 seconds asked
    // for.
    if (pSystem && VXPathUtils::isValidFilenameExtension(VXPathUtils::filenameExtension(sPath),
                                                         pSystem->m_corvexFileExtensions, false)) {
        InstrumentLoader loader;
        InstrRegions vRegions, vGroups;
        int iKeyswitch = InstrumentLoader::kAllKeyswitches;
        if (!loader.load(*getShellInterface(), sPath, true))
            return;
        loader.process(vRegions, vGroups, iKeyswitch, false, kSizeUnlimited, false);
        sFile = InstrumentLoader::getPreviewPath(vRegions, llStart, fSeconds);
    }
    QuasarAudioLib2::AudioFileTemplate<float> audio;
    // Also ends the preview if the regions gave no path.
    if (sFile.empty() || !audio.load(sFile, fSeconds, 2, int(llStart), 0.0f, false))
        return;
    audio.resample(QuasarAudioLib2::kAnalysisRate, QuasarAudioLib2::kResampleLinear);
    // A null right channel stands for mono. The samples belong to the local audio object, so both
    // pointers are valid only until this method returns.
    previewAudio(audio.getSamples(0), audio.getNumChannels() > 1 ? audio.getSamples(1) : nullptr,
                 int(audio.numFrames()));
}

void QuasarPreset::previewAudio(float const* pLeft, float const* pRight, int iFrames)
{
    if (QuasarAudioInterface* pAudio = getShellInterface()->getAudio()) {
        // Held until the audio interface has returned from the call.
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
