// Which sources are on, and which one is soloed. While one is soloed the others are off; m_aOnBeforeSolo has the states
// that belong to the preset.
#include "quasar/PlayingThread.h"
#include "quasar/ElementModes.h"
#include "quasar/ShellInterface.h"
#include "quasar/preset/QuasarPreset.h"
#include <algorithm>

namespace QuasarSharedLib2 {

static int SoloedSource(QuasarPreset const& preset) // -1: none
{
    for (int s = 0; s < kQuasarSources; ++s)
        if (preset.sources[s].Solo)
            return s;
    return -1;
}

void QuasarPreset::updateSoloState(int iSource, bool bSolo)
{
    const std::lock_guard lock(m_Mutex);
    const int iSoloed = SoloedSource(*this);
    if (!bSolo && iSoloed < 0)
        return; // the remembered states are out of date
    for (int s = 0; s < kQuasarSources; ++s) {
        if (bSolo && iSoloed < 0)
            m_aOnBeforeSolo[s] = sources[s].On.Get();
        sources[s].Solo = bSolo && s == iSource;
        sources[s].On = bSolo ? s == iSource : m_aOnBeforeSolo[s].Get();
    }
}

void QuasarPreset::updateSoloStatesFromSourceEnable(QuasarParamID id)
{
    const std::lock_guard lock(m_Mutex);
    SourceSettings const& source = sources[id == kSOn ? SCur.Get() : id - kAOn];
    if (SoloedSource(*this) < 0 || !(source.On || source.Solo))
        return;
    for (SourceSettings& each : sources) // the one that was alone stays on
        each.On = each.Solo;
    resetSoloStates();
}

void QuasarPreset::resetSoloStates()
{
    const std::lock_guard lock(m_Mutex);
    for (int s = 0; s < kQuasarSources; ++s) {
        m_aOnBeforeSolo[s] = sources[s].On.Get();
        sources[s].Solo = false;
    }
}

int QuasarPreset::endSolo()
{
    const EditLock lock(*this);
    const int iSoloed = SoloedSource(*this);
    updateSoloState(iSoloed, false);
    bool bAny;
    updateMorphingWarpMarkers(bAny);
    return iSoloed;
}

// Sets whether the source is on when the solo ends: the song may switch it while somebody listens to another one
bool QuasarPreset::switchBehindSolo(int iSource, bool bOn)
{
    const CStoreLock lock(m_Mutex);
    if (SoloedSource(*this) < 0)
        return false;
    if (m_aOnBeforeSolo[iSource] != bOn)
        getShellInterface()->setSettingDirty(true);
    m_aOnBeforeSolo[iSource] = bOn;
    return true;
}

// Whether several sources sound, and recordings are among them
bool QuasarPreset::isLayered()
{
    int iAudible = 0;
    bool bRecording = false;
    for (SourceSettings& source : sources) {
        if (!source.On || getMaxValueForSnapshotOne(&source.Amp, false) <= 0.0f)
            continue;
        ++iAudible;
        bRecording |= (source.AdOn && source.AdMode == kAdditiveResynthesis) ||
                      (source.SpOn && source.SpMode == kSpectralPitch) || source.GrOn;
    }
    return iAudible >= 2 && bRecording;
}

} // namespace QuasarSharedLib2
