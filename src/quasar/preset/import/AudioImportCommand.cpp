#include "quasar/ShellInterface.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/import/QuasarAudioFileImporter.h"

namespace QuasarSharedLib2 {

namespace {
struct TImportJob
{
    QuasarPreset& m_Preset;
    VXWorkerThread* m_pThread;
    QuasarImportManager::Settings m_Settings;
    std::unique_ptr<QuasarProgressBar> m_pBar;
};
}

static int Run(void* p)
{
    const std::unique_ptr<TImportJob> pJob(static_cast<TImportJob*>(p));
    QuasarShellInterface& shell = *pJob->m_Preset.getShellInterface();
    {
        QuasarAudioFileImporter importer(pJob->m_Preset, { pJob->m_pThread, pJob->m_pBar.get() }, pJob->m_Settings,
                                         kMapByPitch);
        QuasarImportError eError = importer.import();
        if (eError == kImportOK && !importer.hasFoundSounds())
            eError = kImportFailed; // the source keeps what it has
        if (eError == kImportFailed)
            importer.addIssue("The sound of " + pJob->m_Settings.files[0] + " cannot be read");
        importer.finalise(eError);
    }
    pJob->m_pBar.reset();
    shell.pendingTaskFinished(false);
    return 0;
}

void startAudioImport(QuasarPreset& preset, int iSource, std::string const& sPath)
{
    QuasarShellInterface& shell = *preset.getShellInterface();
    auto pJob = std::make_unique<TImportJob>(TImportJob{ preset, shell.getImportThread(), {}, nullptr });
    pJob->m_Settings.files = { sPath };
    pJob->m_Settings.flags = kImportSwitchesOn;
    QuasarImportManager::initImportModesForSource(iSource, pJob->m_Settings,
                                                  TImportAnalysisType(preset.getParamInt(kImpMode, true)),
                                                  preset.getParamInt(kImpModeF, true) == 1);
    if (VXProgressIndicatorManager* p = shell.getProgressIndicatorManager())
        pJob->m_pBar = std::make_unique<QuasarProgressBar>(
            *p, nullptr, p->newProgressIndicator("Analyzing audio", 0.1f, 1, true, true, true, true));
    shell.pendingTaskStarted();
    TImportJob* const p = pJob.release();
    if (!p->m_pThread) {
        Run(p);
        return;
    }
    p->m_pThread->joinThread(false, false); // one import after another
    if (!p->m_pThread->start(Run, p))
        Run(p);
}

} // namespace QuasarSharedLib2
