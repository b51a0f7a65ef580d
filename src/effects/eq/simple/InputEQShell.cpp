// Evens out the inputs of mobile devices
#include "dsp/filters/BiquadChainFX.h"
#include "effects/eq/simple/InputEQModels.h"
#include "framework/PlugInShell.h"
#include "params/CTRLMenu.h"
#include "platform/PlatformConfig.h"

inline namespace vxdsp {

namespace {
// Index 2 has no parameter, but it counts in kNumParams, which is 5.
enum EInputEQParam : int { kInput = 1, kModel = 3, kDevice, kNumParams };
// These are the places in the menu of kInput, so both must keep the same order.
enum EInput : int { kInputOff, kBuiltInMic, kLineIn };
} // namespace

// A high pass, a low shelf, four peaks, a high shelf and a low pass
static constexpr EBiquadType kTypes[] = { eBQHighPass, eBQLowShelf2, eBQPeak,       eBQPeak,
                                          eBQPeak,     eBQPeak,      eBQHighShelf2, eBQLowPass };

namespace {
// Shows a text that nobody can change
class CCTRLDisplay final : public CCTRLText
{
public:
    using CCTRLText::CCTRLText;
    // Reports success but drops the text, so the name of the device stays.
    bool SetValueFromString(char const*, long) override { return true; }
};

// Works in two steps: the user's choice of input sets the model parameter in ControlChange, and
// the change of that parameter sets up the filters in EngineChange. The model cannot be chosen
// directly; it follows from the input and the device.
class CInputEQShell final : public CPlugInShell
{
public:
    CInputEQShell() : CPlugInShell("Input EQ", "Input EQ", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(280), kNotOffered, s_pEQPath, nullptr);
        m_pWhat = "evens out the microphone of a mobile device";
    }

    long GetNumControllers() const override { return kNumParams; }
    // Only indexes 0 and 1 are saved, so the input is kept but not the model. The same saved
    // choice can thus lead to another model on another device.
    long GetNumSavedControllers() const override { return kInput + 1; }
    long OnSetup() override
    {
        std::string const& sDevice = GetPlatformConfig().machineModel;
        // Must be known before the defaults are set below, because ControlChange takes the model
        // from it.
        m_Inputs = InputModelsOfDevice(sDevice);
        m_pFX =
            std::make_unique<CBiquadChainFX>(GetSampleRate(), NumInputChannels(), 512, long(std::size(kTypes)), false);
        // The types are set once and for good; a model only switches filters on and tunes them.
        // Until one is chosen, all eight are off.
        for (int b = 0; b < int(std::size(kTypes)); ++b) {
            m_pFX->GetChain()->SetActive(-1, b, false, false);
            m_pFX->GetChain()->SetType(-1, b, kTypes[b], true);
            m_pFX->GetChain()->SetGlideTime(-1, b, 20.0f);
        }

        static constexpr TParamRow kChoice = { kInput,
                                               EParamKind::Menu,
                                               "Input",
                                               "Input",
                                               "",
                                               0,
                                               0,
                                               0,
                                               0,
                                               "%f",
                                               { .flags = CCTRLController::kFlagTakenOver,
                                                 .menu = { { "Off" }, { "Build-In Mic" }, { "Line/Headset In" } } } };
        AddControllers({ &kChoice, 1 });
        // Each entry carries the model's ID as its value, so the parameter holds an ID and not a
        // place in the menu. That is what lets ControlChange set it straight from m_Inputs.
        std::vector<TParamEntry> vModels;
        for (TInputModel const& model : InputModels())
            vModels.push_back({ model.m_pName, float(model.m_lID), model.m_pShortName });
        const TParamRow models = { kModel,
                                   EParamKind::Menu,
                                   "Input EQ Model",
                                   "Input EQ Model",
                                   "",
                                   0,
                                   0,
                                   0,
                                   1,
                                   "%f",
                                   { .flags = CCTRLController::kFlagNotSaved | CCTRLController::kFlagTakenOver |
                                              CCTRLController::kFlagFixed,
                                     .sharedMenu = vModels } };
        AddControllers({ &models, 1 });
        auto pDevice = std::make_unique<CCTRLDisplay>("Device Name", "Device", "", this, sDevice.c_str());
        pDevice->SetFlag(CCTRLController::kFlagMenu | CCTRLController::kFlagFixed | CCTRLController::kFlagTakenOver |
                         CCTRLController::kFlagMomentary);
        AddController(kDevice, 0.0f, std::move(pDevice));
        // Comes after all controllers have been added, so that a change of the input finds the
        // model parameter.
        ResetAllControllersToDefaultValue();
        return 0;
    }

    // The input chooses the model
    void ControlChange(long lIndex) override
    {
        if (lIndex != kInput)
            return;
        const int iInput = int(CtrlValue(kInput));
        const long lModel = iInput == kBuiltInMic ? m_Inputs.m_lMic : iInput == kLineIn ? m_Inputs.m_lLine : 1;
        // The input is added before the model, so the model may not be there yet.
        if (CCTRLController* p = GetController(kModel))
            p->SetValue(float(lModel));
    }
    void EngineChange(long lIndex, float fValue) override
    {
        if (lIndex != kModel)
            return;
        CBiquadChain& chain = *m_pFX->GetChain();
        // The IDs are unique, so one model at most is applied. An unknown ID leaves the filters as
        // they are.
        for (TInputModel const& model : InputModels()) {
            if (model.m_lID != long(fValue))
                continue;
            // Models use different filters, so the old ones have to go first. From model 2 to
            // model 12, for example, filters 0, 1, 3, 5, 6 and 7 go off and only 2 comes on;
            // otherwise both corrections would add up.
            for (int b = 0; b < int(std::size(kTypes)); ++b)
                chain.SetActive(-1, b, false, false);
            for (TInputBand const& band : model.m_aBands) {
                // A frequency of 0 marks the end of the list; a model that uses all six bands ends
                // with the array.
                if (band.m_fHz == 0.0f)
                    break;
                chain.SetActive(-1, band.m_iBand, true, false);
                chain.SetFrequency(-1, band.m_iBand, band.m_fHz, false);
                chain.SetQ(-1, band.m_iBand, band.m_fQ, -3.0f, false);
                chain.SetGaindB(-1, band.m_iBand, band.m_fGain, true);
            }
        }
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    // Filled in OnSetup; until then both IDs are 1, the flat model.
    TInputsOfDevice m_Inputs;
    std::unique_ptr<CBiquadChainFX> m_pFX;
};
} // namespace
}

CPlugInShell* NewInstanceCInputEQShell() { return new CInputEQShell; }
