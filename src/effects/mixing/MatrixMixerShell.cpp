// "Matrix Mixer": every input can be switched to every output
#include "dsp/blocks/mixing/MixNtoM.h"
#include "framework/Archiver.h"
#include "framework/BasicFX.h"
#include "framework/LayoutList.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"
#include "platform/Host.h"
#include <cstring>
#include <string>

// Gives each pair of an input and an output an on/off switch that sets one gain of the mixer.
// OnSetup builds the engine, notes the host's speaker IDs and adds one controller per pair;
// EngineChange turns a controller's index back into the pair. Settings do not store values by
// index, since the index depends on the layout: MakeSetting writes triples of input ID, output ID
// and value behind the header, and OnSetSettings looks the IDs up in the present layout.
// LoadSetting and SwapSettingsData adapt the framework's handling to that list.
inline namespace vxdsp {

namespace {
class CMatrixMixerFX final : public CBasicFX
{
public:
    CMatrixMixerFX(float fFs, long lInputs, long lOutputs)
        : CBasicFX(fFs, lInputs, lOutputs, nullptr, kMaxFrames), m_ProcData(kMaxFrames, fFs, 1L),
          m_Mixer(m_ProcData, unsigned(lInputs), unsigned(lOutputs), 20.0f, false)
    {}
    void Reset() override { m_Mixer.Reset(); }
    long OnProcess(TProcessInfo* pInfo) override
    {
        Node_Processing(pInfo, m_ProcData, m_Mixer);
        return pInfo->m_lFrames;
    }
    void SetLevel(long lInput, long lOutput, float fLevel)
    {
        m_Mixer.SetLevelForInOut(fLevel, unsigned(lInput), unsigned(lOutput), 0.0f);
    }

private:
    static constexpr long kMaxFrames = 512;
    CProcData m_ProcData;
    CMixNtoM m_Mixer;
};

class CMatrixMixerShell final : public CPlugInShell
{
public:
    CMatrixMixerShell() : CPlugInShell("Matrix Mixer", "MM", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(293), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "routes any input to any output";
    }

    tIOConfig const* const* GetIOConfigList() const override;
    // The same for every layout, enough for 16 inputs and 16 outputs; OnSetup adds just the
    // switches that the layout has.
    long GetNumControllers() const override { return 1 + 16 * 16; }
    short GetCurrentSettingsVersion() override { return 2; }

    long OnSetup() override;
    void EngineChange(long lIndex, float fValue) override
    {
        // Undoes IndexOf: with 6 inputs, index 9 gives 8 % 6 = input 2 and 8 / 6 = output 1, and
        // IndexOf(2, 1) is 1 + 2 + 6 = 9.
        m_pFX->SetLevel((lIndex - 1) % NumInputChannels(), (lIndex - 1) / NumInputChannels(), fValue);
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    // Settings name the speakers of each switch, so that they fit other layouts too
    CStoredSetting MakeSetting() override;
    using CPlugInShell::OnSetSettings;
    long LoadSetting(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary) override;
    void SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize) override;
    bool OnSetSettings(void const* pBlob, long lSize, long lFlags) override;

private:
    static constexpr long kListAt = sizeof(tSetHeader) + 4; // behind the header and the list's length
    static constexpr int kListVersion = 1;

    long IndexOf(long lInput, long lOutput) const { return 1 + lInput + NumInputChannels() * lOutput; }

    std::vector<int> m_viInputIDs, m_viOutputIDs; // the host's IDs of their speakers
    std::vector<std::string> m_vsNames;
    std::unique_ptr<CMatrixMixerFX> m_pFX;
};
} // namespace

tIOConfig const* const* CMatrixMixerShell::GetIOConfigList() const
{
    static constexpr tIOConfig kConfigs[] = {
        Layout(3, kBusMono, kBusMono),  Layout(10, kBusStereo, kBusStereo), Layout(23, kBusLCRS, kBusLCRS),
        Layout(17, kBusQuad, kBusQuad), Layout(29, kBus51, kBus51),         Layout(35, kBus61, kBus61),
        Layout(41, kBus71, kBus71),     Layout(47, kBusSDDS, kBusSDDS),     Layout(53, kBus71Legacy, kBus71Legacy),
        Layout(56, kBusMono, kBus512),  Layout(59, kBus512, kBus512),       Layout(65, kBus514, kBus514),
        Layout(71, kBus712, kBus712),   Layout(77, kBus714, kBus714),       Layout(83, kBus716, kBus716),
    };
    return kLayoutListOf<kConfigs>.data();
}

long CMatrixMixerShell::OnSetup()
{
    const long lInputs = NumInputChannels(), lOutputs = NumOutputChannels();
    m_pFX = std::make_unique<CMatrixMixerFX>(GetSampleRate(), lInputs, lOutputs);
    const auto name = [](char const* pName, long l) { return pName ? std::string(pName) : std::to_string(l + 1); };
    // In place of a negative ID, channel 0 gets -1, channel 1 gets -2 and so on. These cannot meet
    // an ID taken from the host, as only those from 0 up are kept, and stored settings then match
    // by position.
    const auto idOf = [this](TAudioBusFormat eFormat, long l) {
        const int iID = GetHost()->GetChannelID(eFormat, l);
        return iID < 0 ? int(-1 - l) : iID; // a host without numbers for its speakers
    };
    m_viInputIDs.clear();
    m_viOutputIDs.clear();
    for (long i = 0; i < lInputs; ++i)
        m_viInputIDs.push_back(idOf(GetInputBusFormat(0), i));
    for (long o = 0; o < lOutputs; ++o)
        m_viOutputIDs.push_back(idOf(GetOutputBusFormat(0), o));
    m_vsNames.clear();
    m_vsNames.reserve(size_t(lInputs * lOutputs)); // controllers keep pointers to the texts
    for (long i = 0; i < lInputs; ++i)
        for (long o = 0; o < lOutputs; ++o) {
            m_vsNames.push_back(name(GetHost()->GetChannelName(GetInputBusFormat(0), i), i) + " → " +
                                name(GetHost()->GetChannelName(GetOutputBusFormat(0), o), o));
            char const* const pName = m_vsNames.back().c_str();
            // Each input starts switched to the output of the same number and to no other.
            AddController(int(IndexOf(i, o)), i == o, std::make_unique<CCTRLMenuOnOff>(pName, pName, this));
        }
    ResetAllControllersToDefaultValue();
    return 0;
}

CStoredSetting CMatrixMixerShell::MakeSetting()
{
    const long lInputs = NumInputChannels(), lOutputs = NumOutputChannels();
    CArchiver archive(kListVersion);
    // Switches that are off are stored as well: stereo to stereo gives 4 entries, each of two IDs
    // and a value.
    archive << int32_t(lInputs * lOutputs);
    for (long i = 0; i < lInputs; ++i)
        for (long o = 0; o < lOutputs; ++o)
            archive << int32_t(m_viInputIDs[size_t(i)]) << int32_t(m_viOutputIDs[size_t(o)])
                    << CtrlValue(IndexOf(i, o));
    std::vector<char> vList;
    archive.CreateData(vList);

    CStoredSetting setting;
    setting.SetHeader(PlainSetting().Header()); // it counts the parameters
    const auto uLength = uint32_t(vList.size());
    // The length stands outside the archive, so that it can be swapped with the header and checked
    // before the list is read.
    setting.Append(&uLength, sizeof uLength);
    setting.Append(vList.data(), vList.size());
    // These zeros are not part of uLength, so OnSetSettings leaves them out of the list.
    setting.AppendZeros(4);
    return setting;
}

// The header counts the parameters, but the list follows it instead of their values. With a count of 0 the framework
// accepts the setting as complete.
long CMatrixMixerShell::LoadSetting(void const* pBlob, long lSize, long lFlags, __KolxDictionary* pDictionary)
{
    // Too short for header and length: passed on as no data at all, so that the write to the count
    // below stays inside the blob.
    if (!pBlob || lSize < kListAt)
        return CPlugInShell::LoadSetting(nullptr, 0, lFlags, pDictionary);
    std::vector<char> vBlob(static_cast<char const*>(pBlob), static_cast<char const*>(pBlob) + lSize);
    std::memset(vBlob.data() + offsetof(tSetHeader, count), 0, 4);
    return CPlugInShell::LoadSetting(vBlob.data(), lSize, lFlags, pDictionary);
}

// The list knows its own byte order, so it is only copied
void CMatrixMixerShell::SwapSettingsData(unsigned char* pTo, unsigned char const* pFrom, long lSize)
{
    // kListAt covers the header and the length, which do not record their byte order and need the
    // swap.
    CPlugInShell::SwapSettingsData(pTo, pFrom, kListAt);
    // memmove allows pTo and pFrom to be the same memory; lSize must be at least kListAt.
    std::memmove(pTo + kListAt, pFrom + kListAt, size_t(lSize - kListAt));
}

// All checks come before the first SetValue, so a refused setting leaves the switches as they
// were. pBlob must hold at least kListAt bytes.
bool CMatrixMixerShell::OnSetSettings(void const* pBlob, long lSize, long)
{
    struct TSwitch
    {
        int32_t m_iInputID, m_iOutputID;
        float m_fValue;
    };
    char const* const p = static_cast<char const*>(pBlob);
    uint32_t uLength;
    std::memcpy(&uLength, p + sizeof(tSetHeader), 4);
    if (!CheckCompatibility(ReadSetHeader(pBlob)) || long(uLength) > lSize - kListAt)
        return false;
    std::vector<char> vList(p + kListAt, p + kListAt + uLength);
    CUnArchiver archive(vList);
    const int32_t iCount = archive;
    // A negative count is ruled out before the cast, and dividing the size avoids a product that
    // could overflow.
    if (archive.Version() != kListVersion || iCount < 0 || archive.Size() / sizeof(TSwitch) < size_t(iCount))
        return false;

    const auto set = [this](long lInput, long lOutput, float fValue) {
        GetController(int(IndexOf(lInput, lOutput)))->SetValue(fValue);
    };
    // A switch that the setting does not mention ends up off, not at its default.
    for (long i = 0; i < NumInputChannels(); ++i)
        for (long o = 0; o < NumOutputChannels(); ++o)
            set(i, o, 0.0f);
    for (int32_t n = 0; n < iCount; ++n) {
        TSwitch s;
        archive >> s.m_iInputID >> s.m_iOutputID >> s.m_fValue;
        long i = 0, o = 0;
        while (i < NumInputChannels() && m_viInputIDs[size_t(i)] != s.m_iInputID)
            ++i;
        while (o < NumOutputChannels() && m_viOutputIDs[size_t(o)] != s.m_iOutputID)
            ++o;
        // A search without a hit stops at the channel count, and the entry is dropped. A stereo
        // setting in a surround layout thus sets the pairs of left and right, if the host gives
        // them the same IDs in both.
        if (i < NumInputChannels() && o < NumOutputChannels())
            set(i, o, s.m_fValue);
    }
    return true;
}
}

CPlugInShell* NewInstanceCMatrixMixerShell() { return new CMatrixMixerShell; }
