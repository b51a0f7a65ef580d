/*
 * Imports one audio or instrument file into a source of a preset, either on the calling thread or
 * on the shell's import thread. Both ways create the importer on the calling thread first, then
 * let it import and finalise its results. In the background way, a job owns importer and progress
 * bar until Run has deleted it and told the shell that the task is finished.
 */
#include "platform/Paths.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/import/QuasarAudioFileImporter.h"
#include "quasar/preset/import/QuasarInstrumentImporter.h"

namespace QuasarSharedLib2 {

static std::unique_ptr<QuasarImportManager> NewImporter(QuasarPreset& preset, int iSource, std::string const& sPath,
                                                        QuasarJob const& job)
{
    QuasarImportManager::Settings settings;
    settings.files = { sPath };
    settings.flags = kImportSwitchesOn;
    QuasarImportManager::initImportModesForSource(iSource, settings,
                                                  TImportAnalysisType(preset.getParamInt(kImpMode, true)),
                                                  preset.getParamInt(kImpModeF, true));
    QuasarSystemFeatures const* const pSystem = preset.getShellInterface()->getSystemFeatures();
    if (pSystem && VXPathUtils::isValidFilenameExtension(VXPathUtils::filenameExtension(sPath),
                                                         pSystem->m_corvexFileExtensions, false))
        return std::make_unique<QuasarInstrumentImporter>(preset, job, sPath, settings, kSizeUnlimited,
                                                          InstrumentLoader::kAllKeyswitches);
    return std::make_unique<QuasarAudioFileImporter>(preset, job, settings, kMapByPitch);
}

static void Import(QuasarImportManager& importer, std::string const& sPath)
{
    QuasarImportError eError = importer.import();
    // An import without sounds counts as failed, because finalise changes zones only on kImportOK.
    // The issue has to be added before finalise, which reports the list.
    if (eError == kImportOK && !importer.hasFoundSounds())
        eError = kImportFailed; // the source keeps what it has
    if (eError == kImportFailed)
        importer.addIssue("The sound of " + sPath + " cannot be read");
    importer.finalise(eError);
}

void importAudio(QuasarPreset& preset, int iSource, std::string const& sPath)
{
    Import(*NewImporter(preset, iSource, sPath, {}), sPath);
}

namespace {
// Members are destroyed in reverse order. The importer holds a plain pointer to the bar, so it has
// to stay below it.
struct TImportJob
{
    QuasarShellInterface& m_Shell;
    std::string m_sPath;
    std::unique_ptr<QuasarProgressBar> m_pBar;
    std::unique_ptr<QuasarImportManager> m_pImporter; // destroyed first
};
}

static int Run(void* p)
{
    std::unique_ptr<TImportJob> pJob(static_cast<TImportJob*>(p));
    // Taken out of the job, because the job is gone when the shell is told.
    QuasarShellInterface& shell = pJob->m_Shell;
    Import(*pJob->m_pImporter, pJob->m_sPath);
    pJob.reset();
    shell.pendingTaskFinished(false);
    return 0;
}

void startAudioImport(QuasarPreset& preset, int iSource, std::string const& sPath)
{
    QuasarShellInterface& shell = *preset.getShellInterface();
    VXWorkerThread* const pThread = shell.getImportThread();
    if (pThread)
        pThread->joinThread(false, false); // one import after another
    auto pJob = std::make_unique<TImportJob>(TImportJob{ shell, sPath, nullptr, nullptr });
    if (VXProgressIndicatorManager* p = shell.getProgressIndicatorManager())
        pJob->m_pBar =
            std::make_unique<QuasarProgressBar>(*p, nullptr, p->newProgressIndicator("Analyzing audio", 0.1f, 1));
    pJob->m_pImporter = NewImporter(preset, iSource, sPath, { pThread, pJob->m_pBar.get() });
    // Counted before the thread starts, since Run may reach pendingTaskFinished before start
    // returns.
    shell.pendingTaskStarted();
    // Run owns the job from here on. If there is no thread or it doesn't start, Run does the
    // import on this thread, so the count of pending tasks is still balanced.
    TImportJob* const p = pJob.release();
    if (!pThread || !pThread->start(Run, p))
        Run(p);
}

} // namespace QuasarSharedLib2
