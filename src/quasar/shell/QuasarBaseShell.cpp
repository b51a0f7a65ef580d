/*
 * Builds and takes down the engine and the preset that depend on each other, and counts the
 * instances of each kind. OnSetup makes the engine first, then the preset, links the two and only
 * then sets m_bReady; UnSetup clears that flag first and may be called at any stage. References
 * decide when a shell is deleted, while the instance count decides when the shared temporary
 * folder goes.
 */
#include "quasar/shell/QuasarBaseShell.h"
#include "platform/Paths.h"
#include "platform/SystemServices.h"
#include "quasar/ParamIDs.h"
#include "quasar/preset/QuasarPreset.h"
#include "quasar/preset/assets/AudioAssetManager.h"

inline namespace vxdsp {

using namespace QuasarParams;

// Synthesizers and sample instruments have clipboards of their own
static std::atomic<int64_t>& Instances(long lPlugInSubID)
{
    static std::atomic<int64_t> s_allInstances[2];
    // Sub-ID 0 uses the first counter and any other sub-ID the second, so 3 and 7 would be counted
    // together.
    return s_allInstances[lPlugInSubID != 0];
}

// Members are made in the order of their declaration in the class, not of this list.
// m_SystemFeatures must stay declared before the asset manager and the stream, which read from it.
QuasarBaseShell::QuasarBaseShell(char const* pName, char const* pShortName, char const* pMenuName,
                                 char const* pCategory, char const* pSubCategory, long lPlugInSubID)
    : CPlugInShell(pName, pShortName, pMenuName, lPlugInSubID), m_SystemFeatures(lPlugInSubID, AmIBeingTested()),
      m_ProgressIndicators(pName), m_pAssetManager(AudioAssetManager::getInstance(
                                       m_SystemFeatures.m_assetPurgeDelaySeconds, m_SystemFeatures.m_assetCacheSizeMB)),
      m_bModDisplayValues(!GlobalIsSkiffleDesko() && !GlobalIsSkiffleMobix()),
      m_Stream(m_SystemFeatures.m_consistentMIDIEventTiming), m_PadControls(MakePadControls(*this))
{
    SetPluginInfo(EPlugInID(313),
                  kHasEditor | kInstrument | kFlag19 | kNonStandardSettings | (lPlugInSubID ? kFlag20 : 0L), pCategory,
                  pSubCategory);
    // Counted before a subclass's constructor body runs, so the first instance sees 1 there, not
    // 0.
    ++Instances(lPlugInSubID);
}

QuasarBaseShell::~QuasarBaseShell()
{
    // If a subclass has already called it, the engine and the preset are null by now and nothing
    // is deleted twice.
    ReleaseEngine();
    // Comes after the release, so that assets held by this engine and preset can count as unused.
    m_pAssetManager->purgeUnusedAudioAssets(false);
    // The process's instances of the same kind share the clipboards, so the last one deletes them
    if (--Instances(m_lPlugInSubID) == 0 && !m_SystemFeatures.m_userTempFolder.empty())
        VXFSUtils::deleteDirectory(m_SystemFeatures.m_userTempFolder, false, true);
}

// Subclasses call it in their destructors, because imports that are ending still need the whole object
void QuasarBaseShell::ReleaseEngine()
{
    // The thread ends first, because an import may still use the host, engine and preset that the
    // next lines take away.
    m_ImportThread.joinThread(false, true);
    SetHost(nullptr);
    UnSetup();
}

long QuasarBaseShell::UnSetup()
{
    m_bReady = false;
    m_pAudio.reset();
    m_pPreset.reset();
    return 0;
}

void QuasarBaseShell::Release()
{
    // The count starts at 1 for whoever made the shell: one Retain makes it 2, and the second
    // Release deletes. The caller must not touch the shell after its own Release.
    if (--m_uReferences == 0)
        delete this;
}

int64_t QuasarBaseShell::getInstanceCount() { return Instances(m_lPlugInSubID); }
bool QuasarBaseShell::isTestHost() const { return AmIBeingTested(); }
QuasarPresetInterface* QuasarBaseShell::getPreset() { return m_pPreset.get(); }

tIOConfig const* const* QuasarBaseShell::GetIOConfigList() const
{
    // A side chain for followers
    static constexpr tIOConfig kConfig = { 11, 2, { kBusNone, kBusStereo }, 1, { kBusStereo } };
    // The null entry ends the list. Both arrays are static, so the pointers stay valid after the
    // return.
    static tIOConfig const* const s_aptConfigList[] = { &kConfig, nullptr };
    return s_aptConfigList;
}

std::unique_ptr<QuasarSharedLib2::QuasarPreset> QuasarBaseShell::CreatePreset()
{
    return std::make_unique<QuasarSharedLib2::QuasarPreset>(this);
}

long QuasarBaseShell::OnSetup()
{
    UnSetup(); // what an earlier try left behind
    m_pAudio.reset(CreateQuasarAudioEngine(this, m_fSampleRate));
    if (!m_pAudio)
        throw std::bad_alloc();
    m_bReducedRate = false; // a new engine runs at the host's rate
    try {
        // Virtual, so a subclass fills its own folders too, before the preset is made.
        enumerateResources();
        m_pPreset = CreatePreset();
        m_pAudio->setupZoneStartManagers(m_pPreset.get());
        for (int i = 0; i < kQuasarSources; ++i) {
            // The preset borrows these managers from the engine, so they must be set anew whenever
            // the engine is replaced, and before clearToInitialState.
            m_pPreset->keyswitchManagers[i] = m_pAudio->getKeyswitchManager(i);
            m_pPreset->controllerManagers[i] = m_pAudio->getControllerManager(i);
            m_pPreset->roundRobinManagers[i] = m_pAudio->getRoundRobinManager(i);
        }
        m_pPreset->clearToInitialState();
    } catch (...) {
        // Leaves no half-built pair behind; the caller still gets the exception.
        UnSetup();
        throw;
    }
    // Only now can messages from the engine arrive, when the preset is complete.
    m_pAudio->setMessageReceiver(this);
    m_bReady = true;
    return 0;
}

long QuasarBaseShell::GetProcessDelay()
{
    // The sum of the engine's latency and what the stream adds for events, say 64 + 32 = 96.
    // Before the set-up is complete there is no engine to ask, so it is 0.
    return IsSetUp() && m_bReady ? m_pAudio->getLatency(m_pPreset.get()) + m_Stream.EventLatency(m_bReducedRate) : 0;
}

long QuasarBaseShell::GetSpecialControl(TSpecialControl eControl) const
{
    // -1 stands for a control that this plug-in doesn't have.
    return eControl == kControlMidiMonoMode        ? kMidiMonoMode
           : eControl == kControlMonoModeBendRange ? kMidiMonoPitchbendRange
                                                   : -1;
}
}
