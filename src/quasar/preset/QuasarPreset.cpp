/*
 * Sets up, resets and tears down a preset, and passes requests about assets and spectra on to
 * services of the shell, doing nothing where the shell has none. Construction reads the system
 * features first, because the random seed and the snapshot mode depend on them.
 */
#include "quasar/preset/QuasarPreset.h"
#include "platform/Paths.h"
#include "platform/Random.h"
#include "quasar/AudioInterface.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/assets/AudioAssetManager.h"
#include "quasar/preset/text/ShapeData.h"
#include "quasar/preset/zones/ConvolutionWaveforms.h"

namespace QuasarSharedLib2 {

QuasarPreset::QuasarPreset(QuasarShellInterface* pShell)
    : QuasarSettings(pShell), QuasarAdditiveUtils(this), m_uRandom(PlatformRandom32()),
      m_pShapes(std::make_unique<ShapeData>())
{
    readSystemFeatures();
    // Replaces the random seed from the initialiser list, so that each run starts from the same
    // state.
    if (m_bReproducible)
        m_uRandom = 2222;
    SnapUpd = m_iDefaultSnapshotMode;
    initAdditiveEffectTables();
    // Sets all seven options. As this is a constructor, an override of clear in a derived class
    // isn't called.
    clear({ true, true, true, true, true, true, true });
    updateModulatableParameterNames();
}

QuasarPreset::~QuasarPreset()
{
    if (m_sSourceClipboard.empty())
        return;
    VXFSUtils::deleteFile(m_sSourceClipboard);
    // Analysis files stay, because undo steps may still use them
    VXFSUtils::deleteDirectory(VXPathUtils::deleteLastPathComponent(m_sSourceClipboard), false, false);
}

void QuasarPreset::readSystemFeatures()
{
    QuasarSystemFeatures const* pFeatures = getShellInterface()->getSystemFeatures();
    // The members then keep their initial values, such as 1 for the snapshot mode.
    if (!pFeatures)
        return;
    m_sArtist = QuasarSystemFeatures::artistName();
    m_bReproducible = pFeatures->m_reproducibleOutput;
    m_bMobileHost = pFeatures->m_zpmMode == 2;
    // Inverted: a set disable flag gives 0, otherwise 1.
    m_iDefaultSnapshotMode = !pFeatures->m_snapshotUpdateDisable;
}

void QuasarPreset::purgeUnusedAssets()
{
    if (AudioAssetManager* pAssets = getShellInterface()->getAudioAssetManager())
        pAssets->purgeUnusedAudioAssets(false);
}

void QuasarPreset::prepareSpectra()
{
    if (QuasarAudioInterface* const pAudio = getShellInterface()->getAudio())
        pAudio->prepareSpectra(*this);
}

void QuasarPreset::clearToInitialState()
{
    // Unlike the constructor, leaves m_bSnapshotMode and m_bMidi false.
    clear({ .m_bPerformOctave = true,
            .m_bSearch = true,
            .m_bDefaultGroups = true,
            .m_bRefresh = true,
            .m_bQuality = true });
}

} // namespace QuasarSharedLib2
