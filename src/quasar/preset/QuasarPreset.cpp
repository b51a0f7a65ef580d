#include "quasar/preset/QuasarPreset.h"
#include "quasar/ShellInterface.h"
#include <cstdlib>

namespace QuasarSharedLib2 {

QuasarPreset::QuasarPreset(QuasarShellInterface* pShell)
    : QuasarSettings(pShell), QuasarAdditiveUtils(this), m_uRandom(uint32_t(std::rand()))
{
    readSystemFeatures();
    if (m_bReproducible)
        m_uRandom = 2222;
    SnapUpd = m_iDefaultSnapshotMode;
    initAdditiveEffectTables();
    clear({ true, true, true, true, true, true, true });
    updateModulatableParameterNames();
}

QuasarPreset::~QuasarPreset() = default;

void QuasarPreset::clearToInitialState()
{
    clear({ .m_bPerformOctave = true, .m_bDefaultGroups = true, .m_bRefresh = true, .m_bQuality = true });
}

} // namespace QuasarSharedLib2
