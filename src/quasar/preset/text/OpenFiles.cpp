// Loads the sounds and waves that a text names, and makes its effects, while the engine still plays the old preset. So
// the silence during the exchange is short.
#include "quasar/AudioInterface.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/parameters/ParameterTable.h"
#include "quasar/preset/text/AnalysisFilenames.h"
#include "quasar/preset/text/Numbers.h"
#include "quasar/preset/text/QuasarLoadManager.h"

namespace QuasarSharedLib2 {

namespace {
// What is known so far of one zone while openFiles() goes through the lines. Its path and its end
// are on different lines, and both are needed to choose how the file is opened.
struct ZoneFile
{
    std::string m_sStored;
    bool m_bPart = false; // of a longer file
};
}

// vWholeFiles is the loader's own list of assets, handed on for zones that are parts of a longer
// file.
static AudioAssetRef OpenZone(AudioAssetManager& assets, QuasarLoadManager const& loader, ZoneFile const& file,
                              std::vector<AudioAssetRef>& vWholeFiles)
{
    // Files that aren't there are looked for later
    const std::string sPath =
        loader.convertSamplePath(QuasarSystemFeatures::convertFileReference(file.m_sStored), false);
    // Tested first, so an analysis is opened as one even if the zone is marked as a part.
    if (isAnalysisFilename(sPath))
        return assets.getQsaAsset(sPath, QuasarAudioLib2::QsaLoadCallbacks::Standard());
    return file.m_bPart ? assets.getMultiSampleAsset(sPath, vWholeFiles) : assets.getSampleAsset(sPath);
}

static AudioAssetRef OpenShape(AudioAssetManager& assets, QuasarLoadManager const& loader, QuasarParamID id,
                               std::string_view sStored)
{
    QuasarShellInterface& shell = *loader.getPreset().getShellInterface();
    const std::string sName = loader.legacyLibraryFilename(
        loader.convertLibraryPath(QuasarSystemFeatures::convertFileReference(std::string(sStored)), true), id);
    std::string sPath;
    // Anything but 0 means that the wave wasn't found. The empty reference is dropped by keep(),
    // and the other files are still opened.
    if (shell.resolveResourcePath(sName, sPath, false, false) != 0)
        return {};
    QuasarAudioInterface* pAudio = shell.getAudio();
    // Only noises need a sample rate. It comes from the audio interface or, if there is none, from
    // the shell.
    return id == kLfoShape ? assets.getLFOWaveformAsset(sPath)
           : id == kSNsShpe
               ? assets.getNoiseSampleAsset(sPath, pAudio ? pAudio->getSampleRate() : shell.getSampleRate())
               : assets.getSynthWaveformAsset(sPath);
}

// Goes through the whole text once, before the real reading, and holds the assets in m_vAssets.
void QuasarLoadManager::openFiles()
{
    static constexpr std::pair<std::string_view, QuasarParamID> kShapes[] = {
        { "SAdShpe", kSAdShpe }, { "SVAShpe", kSVAShpe }, { "SNsShpe", kSNsShpe }, { "LfoShape", kLfoShape }
    };
    AudioAssetManager* pAssets = m_pPreset->getShellInterface()->getAudioAssetManager();
    QuasarAudioInterface* pAudio = m_pPreset->getShellInterface()->getAudio();
    if (!pAssets)
        return;
    const auto keep = [this](AudioAssetRef asset) {
        if (asset)
            m_vAssets.push_back(std::move(asset));
    };
    ZoneFile zone;
    const auto openZone = [&] {
        if (!zone.m_sStored.empty())
            keep(OpenZone(*pAssets, *this, zone, m_vAssets));
        zone = {};
    };
    m_pText->rewind();
    std::string_view sKey, sValue;
    while (m_pText->getNextLine()) {
        if (!m_pText->expectParam(sKey, sValue) || sValue.empty())
            continue;
        if (sKey == "ZnFile") {
            // A new ZnFile ends the zone before it, which can be opened now that its ZnSmpEnd has
            // been seen.
            openZone();
            zone.m_sStored = sValue;
        } else if (sKey == "ZnSmpEnd")
            zone.m_bPart = sValue != "0";
        else if (int iType; pAudio && sKey == "EffectType" && takeNumber(sValue, iType)) {
            // The number comes from a text, so it is looked up before it is used as an EffectType.
            if (getEffectTypeIndex(iType))
                pAudio->prepareEffect(EffectType(iType));
        } else
            for (const auto& [sShape, id] : kShapes)
                if (sKey == sShape)
                    keep(OpenShape(*pAssets, *this, id, sValue));
    }
    // The last zone has no ZnFile after it that would open it.
    openZone();
    // Leaves the text behind its header and version, for the reading that follows.
    m_pText->rewind();
    m_pText->skipHeaderAndVersion();
}
}
