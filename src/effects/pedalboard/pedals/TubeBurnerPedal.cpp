// A tube stage with a compressor in front of it and an equaliser behind it
#include "dsp/Units.h"
#include "effects/analog/tube/TubeProc.h"
#include "effects/pedalboard/PedalStages.h"

// The four stages are added in the order of the signal: input filters, compressor, tube,
// equaliser. Each control then reaches its stage through a pointer kept from that moment. Filter
// bands are addressed by their position in the two voicing tables, so adding or moving a row there
// means changing the numbers in PedalChange too.
inline namespace vxdsp {

namespace {
enum ETubeBurnerParam : int {
    kDrive = 2, kLow, kMidFreq, kMidGain, kHigh, kTone, kBias, kSquash, kFat, kOutput
};
} // namespace

static constexpr TParamRow kParams[] = {
    // index    kind                name        short      unit  min  max   positions preset format
    { kDrive,   EParamKind::Linear, "Drive",    "Drive",   "dB", 0,   30,   300,      13,    "%.1f" },
    { kLow,     EParamKind::Linear, "Low",      "Low",     "dB", -16, 16,   320,      0,     "%.1f" },
    { kMidFreq, EParamKind::Linear, "Mid Freq", "MidFreq", "Hz", 400, 1700, 200,      800,   "%.1f" },
    { kMidGain, EParamKind::Linear, "Mid Gain", "MidGain", "dB", -16, 16,   320,      0,     "%.1f" },
    { kHigh,    EParamKind::Linear, "High",     "High",    "dB", -16, 16,   320,      0,     "%.1f" },
    { kTone,    EParamKind::Linear, "Tone",     "Tone",    "Hz", 500, 8400, 320,      6000,  "%.1f" },
    { kBias,    EParamKind::Linear, "Bias",     "Bias",    "",   0,   0.5f, 100,      0,     "%.1f" },
    { kSquash,  EParamKind::Linear, "Squash",   "Squash",  "",   0,   100,  200,      50,    "%.1f" },
    { kFat,     EParamKind::OnOff,  "Fat",      "Fat",     "",   0,   0,    0,        0 },
    { kOutput,  EParamKind::Linear, "Output",   "Output",  "dB", -20, 6,    260,      -6,    "%.1f" },
};

// Band 1, the shelf of 16 dB at 175 Hz, is the one that Fat switches.
static constexpr TVoicingBand kInput[] = { { eBQHighPass, 10.0f, 1.1414f }, { eBQLowShelf2, 175.0f, 1.13f, 16.0f } };
// Band 0 is fixed. Bands 1 to 4 belong to Low, Mid, High and Tone, in that order. Low and High are
// peaks at 110 and 4000 Hz, not shelves, so they act around those frequencies. The low pass starts
// at 5600 Hz, and the Tone control replaces that with its own value, 6000 by preset.
static constexpr TVoicingBand kEQ[] = {
    { eBQHighPass, 80.0f, 1.1414f }, { eBQPeak, 110.0f, 1.414f },      { eBQPeak, 800.0f, 1.414f },
    { eBQPeak, 4000.0f, 1.414f },    { eBQLowPass, 5600.0f, 1.1414f },
};

namespace {
class CStompBoxTubeBurner final : public CStagesPedal
{
public:
    explicit CStompBoxTubeBurner(bool bStandAlone) : CStagesPedal(eSBBaseTypeTubeBurner, bStandAlone, kParams, 25.0f) {}
    std::vector<int> GetMostImportantParameterIDs() override { return { kBias, kDrive }; }

    void AddStages(long lChannels) override
    {
        using C = CCompressorBase;
        m_pInput = Add(NewVoicing(GetSampleRate(), lChannels, kInput))->GetChain();
        // The threshold given here is a starting value that Squash overwrites; no control changes
        // the other settings.
        m_pCompressor = Add(NewPedalCompressor(*this, lChannels, CCompressor::eSSL,
                                               { { C::kThresholdDb, -25.0f },
                                                 { C::kRatio, 3.5f },
                                                 { C::kRatioPosition, 31.0f / 85 },
                                                 { C::kAttackMs, 17.5f },
                                                 { C::kReleaseMs, 48.0f },
                                                 { C::kReleaseFactor, 0.5f },
                                                 { C::kKnee, 1.0f },
                                                 { C::kDetector, 1.0f },
                                                 { C::kMakeUpDb, -9.0f },
                                                 { C::kAutoGainPointDb, -18.0f },
                                                 { C::kClipMode, 2.0f } }));
        // Keeps the processor inside the stage, because drive, bias and level are set on it
        // directly.
        m_pTube = &Add<CTubeProcFX>(GetSampleRate(), lChannels, 512L)->Proc();
        m_pEQ = Add(NewVoicing(GetSampleRate(), lChannels, kEQ))->GetChain();
    }
    void PedalChange(long lIndex, float fValue) override
    {
        switch (lIndex) {
        case kDrive: m_pTube->SetDrive(fValue, false); break;
        case kLow: m_pEQ->SetGaindB(-1, 1, fValue, true); break;
        // Shares band 2 with Mid Gain, so a new frequency is hardly heard while that gain is at 0
        // dB.
        case kMidFreq: m_pEQ->SetFrequency(-1, 2, fValue, true); break;
        case kMidGain: m_pEQ->SetGaindB(-1, 2, fValue, true); break;
        case kHigh: m_pEQ->SetGaindB(-1, 3, fValue, true); break;
        case kTone: m_pEQ->SetFrequency(-1, 4, fValue, true); break;
        case kBias: m_pTube->SetBias(fValue, false); break;
        // More Squash means a lower threshold and so more compression: 0 gives -5 dB, the preset
        // of 50 gives -20 dB and 100 gives -35 dB.
        case kSquash: m_pCompressor->Coefficients(-1, CCompressorBase::kThresholdDb, -5.0f - 0.3f * fValue); break;
        // The test is inverted: a value of 0 keeps the shelf active, and switching Fat on takes it
        // out.
        case kFat: m_pInput->SetActive(-1, 1, fValue == 0.0f, true); break; // on: less bass, and songs rely on it
        // The level is set in the tube stage, ahead of the equaliser, so boosts come on top of it:
        // -6 dB here with Low at 16 dB leaves about 10 dB around 110 Hz.
        case kOutput: m_pTube->SetLevel(fValue, false); break;
        }
    }

private:
    // These pointers are null until AddStages has run, and PedalChange uses them without a check.
    CBiquadChain *m_pInput = nullptr, *m_pEQ = nullptr;
    CCompressor* m_pCompressor = nullptr;
    CTubeProc* m_pTube = nullptr;
};
} // namespace
}

VXDSP_PEDAL(CStompBoxTubeBurner, 32)
