// Sir Octave and Vav Ode Rizudedevir: add one and two octaves below a single voice
#include "effects/pedalboard/PedalStages.h"
#include "effects/pitch/Octaver.h"
#include "effects/pitch/Octaver2.h"
#include "params/StringMappers.h"

// Puts two different octavers behind pedal controls. The first pedal owns its octaver and the
// block data it works on, and hands it the buffers anew for every block. The second adds a
// ready-made effect as a single stage and only passes knob values on. Both share one set of
// parameter numbers, though the second has no Drive.
inline namespace vxdsp {

namespace {
enum EOctavePedalParam : int { kDirect = 2, kOctave1, kOctave2, kDrive };
} // namespace

static constexpr TParamRow kSirOctaveParams[] = {
    // index    kind                name        short    unit min max  positions preset
    { kDirect,  EParamKind::Linear, "Direct",   "Dir",   "",  0,  100, 1000,     50 },
    { kOctave1, EParamKind::Linear, "Octave 1", "Oct1",  "",  0,  100, 1000,     50 },
    { kOctave2, EParamKind::Linear, "Octave 2", "Oct2",  "",  0,  100, 1000,     0 },
    { kDrive,   EParamKind::Linear, "Drive",    "Drive", "",  0,  100, 1000,     0 },
};

namespace {
class CStompBoxOctaver final : public CStompBoxBaseShell
{
public:
    explicit CStompBoxOctaver(bool bStandAlone) : CStompBoxBaseShell(eSBBaseTypeOctave, bStandAlone) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kDirect, kOctave1, kOctave2 }; }
    // The dividers' state depends on all sound before
    unsigned GetPeculiarities() const override { return kRemembersLoudness; }
    // The delay may be asked for before SubclassSetup has made the octaver; the answer is then 0.
    long SubclassGetProcessDelay() override { return m_pOctaver ? m_pOctaver->GetLatency() : 0; }

    long SubclassSetup() override
    {
        // SubclassExecute pairs input c with output c while counting output channels only, so
        // there must be as many inputs as outputs.
        NeedEqualChannels(GetNameText());
        // The octaver is given a reference to this data, so the data is made first. Half the
        // largest block is 256 for 512 frames; the lower limit of 1 matters for a largest block of
        // 1, where the division gives 0.
        m_pData = std::make_unique<CProcData>(GetMaxFrames(), GetSampleRate(), std::max(GetMaxFrames() / 2, 1L));
        m_pOctaver = std::make_unique<COctaver>(*m_pData, NumOutputChannels());
        AddPedalState();
        AddControllers(kSirOctaveParams);
        return 0;
    }
    void PedalChange(long lIndex, float fValue) override
    {
        switch (lIndex) {
        case kDirect: m_pOctaver->SetDirectVol(-1, fValue); break;
        case kOctave1: m_pOctaver->SetOct1Vol(-1, fValue); break;
        case kOctave2: m_pOctaver->SetOct2Vol(-1, fValue); break;
        case kDrive: m_pOctaver->SetTubeDrive(-1, fValue); break;
        }
    }
    void SubclassExecute(TProcessInfo* pInfo) override
    {
        // The block's length and position, then its buffers, must be set before Process, which
        // gets no arguments. The pointers belong to the caller and may differ in the next block,
        // so they are set each time.
        m_pData->BeginBlock(pInfo->m_lFrames, pInfo->m_lPosition);
        for (long c = 0; c < NumOutputChannels(); ++c) {
            m_pOctaver->SetInput(c, pInfo->m_ppInputs[c]);
            m_pOctaver->SetOutput(c, pInfo->m_ppOutputs[c]);
        }
        m_pOctaver->Process();
    }
    void OnReset() override { m_pOctaver->Reset(); }

private:
    // Declared before the octaver that refers to it, and therefore destroyed after it.
    std::unique_ptr<CProcData> m_pData;
    std::unique_ptr<COctaver> m_pOctaver;
};
} // namespace

// Vav Ode Rizudedevir, which works like an analog circuit

static void ShowPercent(CCTRLController& c)
{
    // The knob's value stays between 0 and 1 and only its text is stretched, so 0.5 reads as 50.
    // The mapper points back to the controller that owns it.
    c.m_pStringMapper = std::make_unique<CCTRLMapperRangeDisplay>(&c, 0.0f, 100.0f);
}

static constexpr TParamRow kCircuitParams[] = {
    // index    kind                name      short     unit min max  positions preset format
    { kDirect,  EParamKind::Linear, "Direct", "Direct", "%", 0,  1,   100,      1,     "%f", { .finish = ShowPercent } },
    { kOctave1, EParamKind::Linear, "Oct 1",  "Oct 1",  "%", 0,  1,   100,      1,     "%f", { .finish = ShowPercent } },
    { kOctave2, EParamKind::Linear, "Oct 2",  "Oct 2",  "%", 0,  1,   100,      1,     "%f", { .finish = ShowPercent } },
};

namespace {
class CStompBoxOctaver2 final : public CStagesPedal
{
public:
    explicit CStompBoxOctaver2(bool bStandAlone) : CStagesPedal(eSBBaseTypeOctaver2, bStandAlone, kCircuitParams) {}

    void AddStages(long lChannels) override { m_pOctaver = Add<COctaver2FX>(GetSampleRate(), lChannels, 512L); }
    void PedalChange(long lIndex, float fValue) override
    {
        // Shifts the pedal's numbers, which start at 2, to the effect's own. Oct 2 has number 4
        // and becomes COctaver2FX::kDirect + 2, so the effect must list its levels in the same
        // order.
        m_pOctaver->Coefficients(COctaver2FX::kDirect + lIndex - kDirect, fValue);
    }

private:
    COctaver2FX* m_pOctaver = nullptr;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxOctaver, 34)
VXDSP_PEDAL_FOR_BOARDS(CStompBoxOctaver2)
