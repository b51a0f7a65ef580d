// A measured device with its distortion, read from a file that the user picks, to try it in a host
#include "dsp/Units.h"
#include "effects/analog/impulse/NonLinIR.h"
#include "framework/Archiver.h"
#include "framework/BasicFX.h"
#include "framework/FileError.h"
#include "framework/PlugInShell.h"
#include "platform/Host.h"
#include "platform/MainLoop.h"

inline namespace vxdsp {

namespace {
// Wraps CNonLinIR as an effect with as many outputs as inputs. The constructor of m_IR already
// reads the rate and the frame limit from m_Data, so m_Data has to be declared before it.
class CNonLinConvolverFX final : public CBasicFX
{
public:
    CNonLinConvolverFX(float fFs, long lChannels, CBasicFXHost* pHost, long lMaxFrames)
        : CBasicFX(fFs, lChannels, lChannels, pHost, lMaxFrames), m_Data(lMaxFrames, fFs, 1L),
          m_IR(m_Data, int(lChannels))
    {}
    void Reset() override { m_IR.Reset(); }
    void TickleMemory() override { m_IR.TickleMemory(); }
    long OnProcess(TProcessInfo* pInfo) override
    {
        Node_Processing(pInfo, m_Data, m_IR);
        return pInfo->m_lFrames;
    }
    CNonLinIR& IR() { return m_IR; }

private:
    CProcData m_Data;
    CNonLinIR m_IR;
};

// Settings store these numbers next to the values, so another order would send stored values to
// other parameters. MakeSetting also counts on kHarmonics to kMix having no gaps.
enum ENonLinConvolverParam : int { kIRMode = 1, kHarmonics, kDrive, kTrim, kDelay, kMix, kNumParams };
} // namespace

static constexpr TParamRow kParams[] = {
    // index      kind                name         short    unit  min  max steps default
    { kIRMode,    EParamKind::Menu,   "IR Mode",   "IRM",   "",   0,   0,  0,    0,     "%f", { .menu = { { " - - " }, { "Load IR" } } } },
    { kHarmonics, EParamKind::Linear, "Harmonics", "Harm",  "",   1,   9,  8,    5 },
    { kDrive,     EParamKind::Linear, "Drive",     "Drive", "dB", -10, 20, 60,   0 },
    { kTrim,      EParamKind::Linear, "Trim",      "Trim",  "dB", -20, 20, 80,   0 },
    { kDelay,     EParamKind::Linear, "Delay",     "Delay", "ms", 0,   20, 2000, 0 },
    { kMix,       EParamKind::Linear, "Mix",       "Mix",   "%",  0,   100, 100, 100 },
};

namespace {
// ControlChange lets the user pick a file and hands it to the loader inside CNonLinIR; OnIdle
// finds out later how that went. Settings reach the same loader through OnSetSettings, but leave
// m_bLoads alone, so a failure there brings no message.
class CNonLinConvolverShell final : public CPlugInShell
{
public:
    CNonLinConvolverShell() : CPlugInShell("Nonlinear Convolver ", "NLIRL", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(353), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "plays a device as measured, with distortion";
    }

    long OnSetup() override
    {
        // EngineChange uses m_pFX without a check, so the effect is made before the controllers
        // get their values.
        m_pFX = std::make_unique<CNonLinConvolverFX>(GetSampleRate(), NumOutputChannels(), this, GetMaxFrames());
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }
    void ControlChange(long lIndex) override;
    void EngineChange(long lIndex, float fValue) override;
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }
    void OnIdle() override;
    void OnTickleMemory() override { m_pFX->TickleMemory(); }
    long GetNumControllers() const override { return kNumParams; }

    // A setting holds the parameters with their numbers, then the file
    CStoredSetting MakeSetting() override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

private:
    std::unique_ptr<CNonLinConvolverFX> m_pFX;
    CFileRef m_File;
    bool m_bLoads = false; // the file that the user has picked is being loaded
};
} // namespace

// The menu works as a button: a value above 0 asks for a file and is set back to 0 before the
// dialog opens. Should setting it lead back here, the 0 ends that call at the first test.
void CNonLinConvolverShell::ControlChange(long lIndex)
{
    if (lIndex != kIRMode || CtrlValue(kIRMode) <= 0.0f || !IsMainThread())
        return;
    GetController(kIRMode)->SetValue(0.0f);
    m_bLoads = GetHost()->OpenFileDialog(1L << 60, 0, "Load Impulse Response", nullptr, nullptr, &m_File);
    if (m_bLoads)
        m_pFX->IR().LoadIR(m_File);
}

void CNonLinConvolverShell::OnIdle()
{
    // IRLoaded is asked first, because HasIR still tells of the earlier file while the new one is
    // being read. Clearing m_bLoads makes sure that one failure is reported once.
    if (m_bLoads && m_pFX->IR().IRLoaded()) {
        m_bLoads = false;
        if (!m_pFX->IR().HasIR())
            FileError(*this, m_File);
    }
}

// Turns the units of kParams into those of CNonLinIR: 20 dB of drive become a gain of 10, and a
// mix of 100 % becomes 1. The lowest drive, -10 dB, is a gain of about 0.32, which matters because
// SetMixerLevels divides by it. kIRMode has no case, as ControlChange deals with it.
void CNonLinConvolverShell::EngineChange(long lIndex, float fValue)
{
    CNonLinIR& ir = m_pFX->IR();
    switch (lIndex) {
    case kHarmonics: ir.SetNumHarmonics(int(fValue)); break;
    case kDrive: ir.SetDrive(GainFromDb(fValue)); break;
    case kTrim: ir.SetTrim(GainFromDb(fValue)); break;
    case kDelay: ir.SetDelay(fValue); break;
    case kMix: ir.SetMix(0.01f * fValue); break;
    }
}

// Behind the header come four bytes with the archive's size, then the archive itself: five pairs
// of index and value, and the file as a binary property list. kIRMode is left out, since it is a
// button and holds no state. Whatever changes here has to change in OnSetSettings too, which reads
// in the same order.
CStoredSetting CNonLinConvolverShell::MakeSetting()
{
    CArchiver archiver(GetCurrentSettingsVersion());
    for (int32_t i = kHarmonics; i <= kMix; ++i)
        archiver << i << CtrlValue(i);
    archiver << KolxAdopt(m_File.CreateBinaryPList()).Get();
    std::vector<char> vArchive;
    archiver.CreateData(vArchive);

    CStoredSetting setting = NewSetting(0);
    setting.SetCount(kMix - kHarmonics + 1); // of the values in the archive
    const auto uArchive = uint32_t(vArchive.size());
    setting.Append(&uArchive, sizeof uArchive);
    setting.Append(vArchive.data(), vArchive.size());
    return setting;
}

// The sizes and both versions are checked before any parameter changes. After that the result is
// true even if no file comes out of the archive; LoadIR is not called then, and the convolver
// keeps what it has.
bool CNonLinConvolverShell::OnSetSettings(void const* pBlob, long lSize, long)
{
    const tSetHeader header = ReadSetHeader(pBlob);
    uint32_t uArchive = 0;
    const long lStart = long(sizeof header + sizeof uArchive);
    if (!CheckCompatibility(header) || lSize < lStart)
        return false;
    // Copied, because the blob need not be aligned for a uint32_t.
    std::memcpy(&uArchive, static_cast<const char*>(pBlob) + sizeof header, sizeof uArchive);
    if (long(uArchive) > lSize - lStart)
        return false;
    const char* const pArchive = static_cast<const char*>(pBlob) + lStart;
    std::vector<char> vArchive(pArchive, pArchive + uArchive);
    CUnArchiver unArchiver(vArchive);
    if (unArchiver.Version() != header.version)
        return false;

    // Index and value are both taken out before the index is judged, so an unknown one is passed
    // over and the reading stays in step.
    for (uint32_t i = 0; i < header.count; ++i) {
        const int32_t iIndex = unArchiver;
        const float fValue = unArchiver;
        if (iIndex >= kHarmonics && iIndex < kNumParams)
            GetController(iIndex)->SetValue(fValue, CCTRLController::kModeLoad);
    }
    __KolxData const* pFile = nullptr;
    unArchiver >> pFile;
    if (const auto pData = KolxAdopt(pFile); pData && m_File.SetFromBinaryPList(pData.Get(), false))
        m_pFX->IR().LoadIR(m_File);
    return true;
}
}

CPlugInShell* NewInstanceCNonLinConvolverShell() { return new CNonLinConvolverShell; }
