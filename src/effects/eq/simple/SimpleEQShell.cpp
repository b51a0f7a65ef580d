// Equalisers of one to three bands
#include "dsp/filters/BiquadChainFX.h"
#include "framework/PlugInShell.h"

inline namespace vxdsp {

namespace {
// Numbering starts at 1 because a TSimpleBand uses 0 for a missing parameter. The two enums below
// keep to this as well.
enum ESimpleEQParam : int { kGain = 1, kFrequency, kQ };
// The shelves have the gain before the frequency, but the middle band has frequency 3, Q 4 and
// gain 5. kVovorBands picks each parameter by name, so nothing may rely on a fixed distance
// between them.
enum EVovorEQParam : int {
    kVovorHigh = 1, kVovorHighFreq, kVovorMidFreq, kVovorMidQ, kVovorMid, kVovorLow, kVovorLowFreq
};
enum EDJEQParam : int { kDJHigh = 1, kDJMidFreq, kDJMidQ, kDJMid, kDJLow };
} // namespace

static constexpr int kBipolar = CCTRLController::kFlagPlayed | CCTRLController::kFlagSymmetric,
                     kModulatedQ = CCTRLController::kFlagPlayed | CCTRLController::kFlagSymmetric |
                                   CCTRLController::kFlagNeutralIsMax;

namespace {
// Links one filter to the parameters that steer it. The position in TSimpleEQ::m_Bands is also the
// band number in the chain, so OnSetup and ControllerChange have to walk the list in the same
// order.
struct TSimpleBand
{
    EBiquadType m_eType;
    // Frequency and Q may be 0, but each band needs a gain parameter, because ControllerChange
    // reads it without a test.
    int m_iGain, m_iFrequency, m_iQ; // parameters; 0: none
    float m_fHz = 0.0f;              // if there is no parameter for the frequency
};
// Describes one equaliser completely. The spans and strings are not owned, so they must point to
// static data that lives as long as any shell made from them.
struct TSimpleEQ
{
    char const *m_pName, *m_pShortName, *m_pWhat;
    long m_lID;
    std::span<TParamRow const> m_Params;
    std::span<TSimpleBand const> m_Bands;
};

// One class serves all the equalisers here. What differs between them is in the TSimpleEQ, and a
// new one needs just tables and a factory function.
class CSimpleEQShell final : public CPlugInShell
{
public:
    // Keeps a reference to eq, not a copy, so a temporary must not be passed.
    explicit CSimpleEQShell(TSimpleEQ const& eq) : CPlugInShell(eq.m_pName, eq.m_pShortName, nullptr, 0), m_EQ(eq)
    {
        SetPluginInfo(EPlugInID(eq.m_lID), kLegacy, s_pLegacyEQPath, nullptr);
        m_pWhat = eq.m_pWhat;
    }

    // One more than the number of rows, because index 0 is not used: the three rows of the
    // parametric equaliser give 4. The indices in a table must therefore run from 1 without gaps.
    long GetNumControllers() const override { return long(m_EQ.m_Params.size()) + 1; }
    // The chain is created and given its filter types before the controllers are added and reset,
    // because ControllerChange dereferences m_pFX without a test.
    long OnSetup() override
    {
        const long lBands = long(m_EQ.m_Bands.size());
        m_pFX = std::make_unique<CBiquadChainFX>(GetSampleRate(), NumOutputChannels(), 512, lBands, false);
        for (int b = 0; b < lBands; ++b) {
            m_pFX->GetChain()->SetType(-1, b, m_EQ.m_Bands[b].m_eType, true);
            m_pFX->GetChain()->SetGlideTime(-1, b, 20.0f);
        }
        AddControllers(m_EQ.m_Params);
        ResetAllControllersToDefaultValue();
        // The length grows with the number of bands: at 44100 Hz it is 4410 frames for one band
        // and 13230 for three.
        SetRegionGate(lBands * long(0.1f * GetSampleRate()));
        return 0;
    }

    // Ignores which controller has changed and sets all bands again from the current values. With
    // three bands at most this costs little, and no mapping from a parameter back to its band is
    // needed.
    void ControllerChange(CCTRLController*) override
    {
        CBiquadChain& chain = *m_pFX->GetChain();
        for (int b = 0; b < int(m_EQ.m_Bands.size()); ++b) {
            const TSimpleBand& band = m_EQ.m_Bands[b];
            // The high shelf of the DJ equaliser has m_iFrequency 0 and so gets its fixed 15000
            // Hz, while that of Vovor follows its controller.
            chain.SetFrequency(-1, b, band.m_iFrequency ? CtrlValue(band.m_iFrequency) : band.m_fHz, false);
            // The shelves have no Q parameter, so the chain keeps the Q it has for them.
            if (band.m_iQ)
                chain.SetQ(-1, b, CtrlValue(band.m_iQ), -3.0f, false);
            // The last argument is true for the gain alone, the one setting that each band has. It
            // comes after frequency and Q, which are passed with false.
            chain.SetGaindB(-1, b, CtrlValue(band.m_iGain), true);
        }
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

private:
    TSimpleEQ const& m_EQ;
    std::unique_ptr<CBiquadChainFX> m_pFX;
};
} // namespace

// The gain moves in steps of 0.5 dB, 36 dB over 72 positions. On an even logarithmic scale, 119
// positions from 20 to 20000 Hz are a factor of about 1.06 each, close to a semitone.
static constexpr TParamRow kHighShelfParams[] = {
    // index kind              name         short   unit  min    max    positions preset format
    { kGain,      EParamKind::Linear, "Gain",      "Gain", "dB", -18,   18,    72,  0,     "%f", { .plus = true, .flags = kBipolar } },
    { kFrequency, EParamKind::Log,    "Frequency", "Freq", "Hz", 20,    20000, 119, 10000, "%f", { .digits = -2 } },
};
static constexpr TParamRow kLowShelfParams[] = {
    { kGain,      EParamKind::Linear, "Gain",      "Gain", "dB", -18,   18,    72,  0,     "%f", { .plus = true, .flags = kBipolar } },
    { kFrequency, EParamKind::Log,    "Frequency", "Freq", "Hz", 20,    20000, 119, 100,   "%f", { .digits = -2 } },
};
static constexpr TParamRow kParametricParams[] = {
    { kGain,      EParamKind::Linear, "Gain",      "Gain", "dB", -18,   18,    72,  0,     "%f", { .plus = true, .flags = kBipolar } },
    { kFrequency, EParamKind::Log,    "Frequency", "Freq", "Hz", 20,    20000, 119, 1000,  "%f", { .digits = -2 } },
    { kQ,         EParamKind::Log,    "Q-Factor",  "Q",    "",   0.1f,  10,    30,  0.7f,  "%f", { .digits = -2, .flags = kModulatedQ } },
};
// The ranges of the two shelves meet at 1000 Hz, so the low shelf cannot be set above the high
// one. The middle band overlaps both.
static constexpr TParamRow kVovorParams[] = {
    { kVovorHigh,     EParamKind::Linear, "High Shelf",     "HiShlf", "dB", -18,  18,    72, 0,     "%f", { .plus = true, .flags = kBipolar } },
    { kVovorHighFreq, EParamKind::Log,    "High Frequency", "HiFreq", "Hz", 1000, 20000, 20, 10000, "%f", { .digits = -2 } },
    { kVovorMidFreq,  EParamKind::Log,    "Frequency",      "MdFreq", "Hz", 50,   10000, 20, 1000,  "%f", { .digits = -2 } },
    { kVovorMidQ,     EParamKind::Log,    "Q-Factor",       "Mid Q",  "",   0.7f, 4,     4,  0.7f,  "%f", { .digits = -2, .flags = kModulatedQ } },
    { kVovorMid,      EParamKind::Linear, "Gain",           "MdGain", "dB", -18,  18,    72, 0,     "%f", { .plus = true, .flags = kBipolar } },
    { kVovorLow,      EParamKind::Linear, "Low Shelf",      "LoShlf", "dB", -18,  18,    72, 0,     "%f", { .plus = true, .flags = kBipolar } },
    { kVovorLowFreq,  EParamKind::Log,    "Low Frequency",  "LoFreq", "Hz", 20,   1000,  20, 50,    "%f", { .digits = -2 } },
};
// The range is lopsided, with more cut than boost, so the gains go without kBipolar, which
// contains the symmetric flag. In steps of 0.5 dB, 0 dB is at position 60 of 96 and not in the
// middle.
static constexpr TParamRow kDJParams[] = {
    { kDJHigh,    EParamKind::Linear, "High Shelf", "HiShlf", "dB", -30,  18,    96, 0,    "%f", { .plus = true } },
    { kDJMidFreq, EParamKind::Log,    "Frequency",  "Freq",   "Hz", 50,   10000, 20, 1000, "%f", { .digits = -2 } },
    { kDJMidQ,    EParamKind::Log,    "Q-Factor",   "Q",      "",   0.7f, 4,     4,  0.7f, "%f", { .digits = -2 } },
    { kDJMid,     EParamKind::Linear, "Gain",       "Gain",   "dB", -30,  18,    96, 0,    "%f", { .plus = true } },
    { kDJLow,     EParamKind::Linear, "Low Shelf",  "LoShlf", "dB", -30,  18,    96, 0,    "%f", { .plus = true } },
};

static constexpr TSimpleBand kHighShelfBand[] = { { eBQHighShelf1, kGain, kFrequency, 0 } };
static constexpr TSimpleBand kLowShelfBand[] = { { eBQLowShelf1, kGain, kFrequency, 0 } };
static constexpr TSimpleBand kPeakBand[] = { { eBQPeak, kGain, kFrequency, kQ } };
static constexpr TSimpleBand kVovorBands[] = { { eBQHighShelf1, kVovorHigh, kVovorHighFreq, 0 },
                                               { eBQPeak, kVovorMid, kVovorMidFreq, kVovorMidQ },
                                               { eBQLowShelf1, kVovorLow, kVovorLowFreq, 0 } };
// The shelves name no frequency parameter, so the last number, 15000 or 50 Hz, applies to them.
static constexpr TSimpleBand kDJBands[] = { { eBQHighShelf1, kDJHigh, 0, 0, 15000 },
                                            { eBQPeak, kDJMid, kDJMidFreq, kDJMidQ },
                                            { eBQLowShelf1, kDJLow, 0, 0, 50 } };

// This and the descriptions below have static storage, which the reference in CSimpleEQShell
// depends on.
static constexpr TSimpleEQ kHighShelf = { "High Shelving EQ", "HiShlv",      "more or less treble", 143,
                                          kHighShelfParams,   kHighShelfBand };
static constexpr TSimpleEQ kLowShelf = { "Low Shelving EQ", "LoShlv",     "more or less bass", 142,
                                         kLowShelfParams,   kLowShelfBand };
static constexpr TSimpleEQ kParametric = { "Parametric EQ",   "ParEQ",  "equalizer with one band", 139,
                                           kParametricParams, kPeakBand };
static constexpr TSimpleEQ kVovor = { "Vovor EQ", "AspEQ",      "equalizer: bass, middle, treble",
                                      174,        kVovorParams, kVovorBands };
static constexpr TSimpleEQ kDJ = { "DJ EQ", nullptr, "takes out bass, middle or treble", 167, kDJParams, kDJBands };
}

// Each call makes a shell with its own filter chain, and shells of the same kind share the
// constant description.
CPlugInShell* NewInstanceCHiShelfShell() { return new CSimpleEQShell(kHighShelf); }
CPlugInShell* NewInstanceCLoShelfShell() { return new CSimpleEQShell(kLowShelf); }
CPlugInShell* NewInstanceCParEQShell() { return new CSimpleEQShell(kParametric); }
CPlugInShell* NewInstanceCVovorEQShell() { return new CSimpleEQShell(kVovor); }
CPlugInShell* NewInstanceC3BandEQShell() { return new CSimpleEQShell(kDJ); }
