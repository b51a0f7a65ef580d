#include "platform/Paths.h"
#include "quasar/ShellInterface.h"
#include "quasar/content/QuasarSystemFeatures.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/import/QuasarAudioFileImporter.h"
#include "quasar/preset/import/QuasarInstrumentImporter.h"
#include <functional>
#include <utility>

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
struct TImportJob
{
    QuasarShellInterface& m_Shell;
    std::function<void(QuasarImportManager&)> m_Run;
    std::unique_ptr<QuasarProgressBar> m_pBar;
    std::unique_ptr<QuasarImportManager> m_pImporter; // destroyed first
};
}

static int Run(void* p)
{
    std::unique_ptr<TImportJob> pJob(static_cast<TImportJob*>(p));
    QuasarShellInterface& shell = pJob->m_Shell;
    pJob->m_Run(*pJob->m_pImporter);
    pJob.reset();
    shell.pendingTaskFinished(false);
    return 0;
}

template <class F>
static void Start(QuasarShellInterface& shell, char const* pTitle, F const& newImporter,
                  std::function<void(QuasarImportManager&)> run)
{
    VXWorkerThread* const pThread = shell.getImportThread();
    if (pThread)
        pThread->joinThread(false, false); // one import after another
    auto pJob = std::make_unique<TImportJob>(TImportJob{ shell, std::move(run), nullptr, nullptr });
    if (VXProgressIndicatorManager* p = shell.getProgressIndicatorManager())
        pJob->m_pBar = std::make_unique<QuasarProgressBar>(*p, nullptr, p->newProgressIndicator(pTitle, 0.1f, 1));
    pJob->m_pImporter = newImporter(QuasarJob{ pThread, pJob->m_pBar.get() });
    shell.pendingTaskStarted();
    TImportJob* const p = pJob.release();
    if (!pThread || !pThread->start(Run, p))
        Run(p);
}

void startAudioImport(QuasarPreset& preset, int iSource, std::string const& sPath)
{
    Start(
        *preset.getShellInterface(), "Analyzing audio",
        [&](QuasarJob const& job) { return NewImporter(preset, iSource, sPath, job); },
        [=](QuasarImportManager& importer) { Import(importer, sPath); });
}

void startTimeAlign(QuasarPreset& preset)
{
    QuasarShellInterface& shell = *preset.getShellInterface();
    VXWorkerThread const* const pThread = shell.getImportThread();
    if (pThread && pThread->isRunning())
        return; // the import does it at its end
    if (QuasarTimeAligner::isAwaited(preset))
        Start(
            shell, "Computing time alignment",
            [&](QuasarJob const& job) { return std::make_unique<QuasarTimeAligner>(preset, job); },
            [](QuasarImportManager& aligner) { aligner.finalise(aligner.import()); });
}

} // namespace QuasarSharedLib2
