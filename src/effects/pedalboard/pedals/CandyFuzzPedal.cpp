// Candy Fuzz: a loud and lopsided clipper, driven hard once more
#include "dsp/Units.h"
#include "effects/distortion/Distortion.h"
#include "effects/distortion/TS9Distortion.h"
#include "effects/pedalboard/PedalStages.h"
#include "effects/pedalboard/StompBoxBaseShell.h"

enum ECandyFuzzParam : int { kDrive = 2, kLevel };

static constexpr TParamRow kParams[] = {
    // index  kind                name     short    unit  min  max positions preset format
    { kDrive, EParamKind::Linear, "Drive", "Drive", "dB", 0,   30, 300,      15,    "%.2f" },
    { kLevel, EParamKind::Linear, "Level", "Level", "dB", -16, 0,  160,      -8,    "%.2f" },
};

static constexpr TVoicingBand kVoicing[] = {
    { eBQHighPass1, 82.0f, 0.71f }, { eBQPeak, 485.0f, 9.6f, -3.0f }, { eBQPeak, 540.0f, 5.0f, 4.0f }, { eBQHighShelf2, 800.0f, 0.71f, -1.0f }
};

class CStompBoxCandyFuzz final : public CStompBoxBaseShell
{
public:
    explicit CStompBoxCandyFuzz(bool bStandAlone) : CStompBoxBaseShell(eSBBaseTypeCandyFuzz, bStandAlone) {}

    std::vector<int> GetMostImportantParameterIDs() override { return { kDrive, kLevel }; }

    long SubclassSetup() override
    {
        NeedEqualChannels("CStompBoxCandyFuzz");
        const long lChannels = NumOutputChannels();
        m_pTS9 = std::make_unique<CTS9Distortion>(GetSampleRate(), lChannels, 512, IsRenderQualityOne());
        m_pDistortion = std::make_unique<CDistortion>(GetSampleRate(), lChannels);
        m_pDistortion->Coefficients(50.0f, 5300.0f, 0.0f, 0.0f);
        m_pEQ = NewVoicing(GetSampleRate(), lChannels, kVoicing);
        AddPedalState();
        AddControllers(kParams);
        return 0;
    }

    void PedalChange(long lIndex, float fValue) override
    {
        if (lIndex == kDrive)
            m_pTS9->Coefficients(fValue + 6.0f, 3100.0f, 52.0f, 100.0f, 1200.0f, 1900.0f, 0.0f, 3100.0f, 0.0f, 0.0f,
                                 GetSampleRate());
        else if (lIndex == kLevel)
            SetWetScale(GainFromDb(fValue - 4.0f));
    }

    void SubclassExecute(TProcessInfo* pInfo) override
    {
        RunStages(pInfo, { m_pTS9.get(), m_pDistortion.get(), m_pEQ.get() });
    }
    void OnReset() override
    {
        m_pTS9->Reset();
        m_pDistortion->Reset();
        m_pEQ->Reset();
    }

private:
    std::unique_ptr<CTS9Distortion> m_pTS9;
    std::unique_ptr<CDistortion> m_pDistortion;
    std::unique_ptr<CBiquadChainFX> m_pEQ;
};

VXDSP_PEDAL(CStompBoxCandyFuzz, 15)
