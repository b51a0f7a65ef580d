// A plug-in to try FIR filters, with the responses of two small loudspeakers, also at half the sample rate
#include "dsp/HalfRateWrapperFX.h"
#include "dsp/filters/FIRFilter.h"
#include "framework/LayoutList.h"
#include "framework/PlugInShell.h"
#include "platform/Preparation.h"
#include <cmath>

inline namespace vxdsp {

namespace {
// The indices start at 1, so kNumParams is 4 for the three rows of the table.
enum EFIRParam : int { kResponse = 1, kLength, kDownsample, kNumParams };
} // namespace

// Parameters that load responses aren't for automation
static constexpr int kTakenOver = CCTRLController::kFlagTakenOver;
static constexpr TParamRow kParams[] = {
    // index       kind                name              short         unit min max positions preset format
    { kResponse,   EParamKind::Menu,   "IR Select",      "IR Select",  "",  0,  0,  0,    0,    "%f", { .flags = kTakenOver, .menu = { { "Boogie Box" }, { "Boogie Combo" } } } },
    { kLength,     EParamKind::Linear, "Rel FIR Length", "RelLen",     "",  0,  1,  1000, 0.5f, "%f", { .plus = true, .flags = kTakenOver } },
    { kDownsample, EParamKind::OnOff,  "Downsample",     "Downsample", "",  0,  0,  0,    0,    "%f", { .softMute = true } },
};

namespace {
// A loudspeaker in its box: a cone that starts out of phase, and resonances that die away
struct TSpeaker
{
    float m_aStart[4]; // the first samples
    // Index of the peak sample. It must be above 3, because MakeResponse divides by m_lPeak - 3,
    // and must leave room for a tail before kIRLength.
    long m_lPeak;
    float m_fPeak;
    double m_dSum, m_dEnergy; // of all samples
    struct TResonance
    {
        // Only the ratios of the shares matter, since the solved factor a scales the whole
        // ringing. A decay of 45 means a fall to 37 % within 45 samples.
        double m_dHz, m_dDecay, m_dShare;
    } m_aResonances[4]; // decay in samples
};
} // namespace
static constexpr long kIRLength = 1024, kIRAnchor = 20;
static constexpr TSpeaker kSpeakers[] = {
    { { -0.00004f, -0.00124f, -0.00339f, -0.00593f }, 11, -0.0700f, 0.0421, 0.0486,
        { { 2600, 45, 1.0 }, { 1150, 70, 0.8 }, { 420, 120, 0.5 }, { 4100, 25, 0.6 } } },
    { { -0.00009f, -0.00039f, -0.00226f, -0.00581f }, 12, -0.1023f, 0.0206, 0.0692,
        { { 3100, 40, 1.0 }, { 900, 80, 0.7 }, { 330, 140, 0.5 }, { 4700, 22, 0.7 } } },
};

// Writes a fixed onset up to the peak, then a tail of two shapes whose weights a and b follow from
// two conditions, the sum and the energy. The onset has to come first, because the tail must make
// up what it leaves of both totals.
static std::vector<float> MakeResponse(const TSpeaker& speaker)
{
    std::vector<float> v(size_t(kIRLength), 0.0f);
    double dSum = 0.0, dEnergy = 0.0;
    const auto count = [&](double d) {
        dSum += d;
        dEnergy += d * d;
        return float(d);
    };
    for (long i = 0; i <= speaker.m_lPeak; ++i) {
        // t goes from 0 at sample 3 to 1 at the peak. With the peak at 11, sample 7 has t = 0.5
        // and lies halfway: -0.00593 - 0.06407 * 0.5 = -0.037965.
        const double t = double(i - 3) / double(speaker.m_lPeak - 3), dFrom = double(speaker.m_aStart[3]);
        v[i] = count(i < 4 ? double(speaker.m_aStart[i])
                           : dFrom + (double(speaker.m_fPeak) - dFrom) * (0.5 - 0.5 * std::cos(M_PI * t)));
    }
    // The rest is a * ringing + b * a slow return of the cone, so that the sum and the energy of all samples are right
    const long n = kIRLength - speaker.m_lPeak - 1;
    std::vector<double> vRing(static_cast<size_t>(n)), vSlow(static_cast<size_t>(n));
    double dRing = 0.0, dSlow = 0.0, dRing2 = 0.0, dSlow2 = 0.0, dBoth = 0.0;
    for (size_t i = 0; i < vRing.size(); ++i) {
        // Starts at 1 because the peak itself, at t = 0, is already written.
        const double t = double(i) + 1.0;
        for (const auto& r : speaker.m_aResonances)
            vRing[i] -= r.m_dShare * std::exp(-t / r.m_dDecay) * std::cos(2.0 * M_PI * r.m_dHz * t / 44100.0);
        // Rises to its top at t = 90 and is positive throughout, so dSlow can't be 0 when it
        // divides below.
        vSlow[i] = t * std::exp(-t / 90.0);
        dRing += vRing[i];
        dSlow += vSlow[i];
        dRing2 += vRing[i] * vRing[i];
        dSlow2 += vSlow[i] * vSlow[i];
        dBoth += vRing[i] * vSlow[i];
    }
    // b = p - q a, then the energy is a quadratic in a
    const double p = (speaker.m_dSum - dSum) / dSlow, q = dRing / dSlow, dLeft = speaker.m_dEnergy - dEnergy;
    // Comes from a * a * dRing2 + 2 * a * b * dBoth + b * b * dSlow2 = dLeft, with b replaced and
    // sorted by powers of a.
    const double A = dRing2 - 2.0 * q * dBoth + q * q * dSlow2, B = 2.0 * p * (dBoth - q * dSlow2),
                 c = p * p * dSlow2 - dLeft;
    // The plus sign takes the larger root. It is positive for both speakers, as c is below 0, so
    // the ringing goes on with the sign of the peak. Without a real solution, max would leave the
    // a with the least energy, and the sum would still be right.
    const double a = (-B + std::sqrt(std::max(B * B - 4.0 * A * c, 0.0))) / (2.0 * A), b = p - q * a;
    for (size_t i = 0; i < vRing.size(); ++i)
        v[i + size_t(speaker.m_lPeak) + 1] = float(a * vRing[i] + b * vSlow[i]);
    return v;
}

namespace {
// Holds two filters with the same response, one at the full rate and one inside a half-rate
// wrapper. A change of response or length only requests a load, and Load then writes to both
// filters. A change of the downsampling sets m_bHalfRate, which OnExecute reads to pick the path.
class CFIRFilterShell final : public CPlugInShell
{
public:
    CFIRFilterShell() : CPlugInShell("FIR Filter", "FIR", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(217), 0, s_pUnderDevelopmentPath, nullptr);
        m_pWhat = "one of two fixed filters";
    }

    tIOConfig const* const* GetIOConfigList() const override
    {
        static constexpr tIOConfig const* kLayouts[] = { &kThroughMono, &kThroughStereo, &kThroughQuad, &kThrough51,
                                                         nullptr };
        return kLayouts;
    }
    long GetNumControllers() const override { return kNumParams; }
    unsigned GetPeculiarities() const override { return kMeasuresInFrames; }
    // Only the half-rate path reports a delay. m_pHalfRate is null until OnSetup has run, and the
    // delay is 0 until then.
    long GetProcessDelay() override
    {
        return m_pHalfRate && CtrlValue(kDownsample) != 0.0f ? m_pHalfRate->GetProcessDelay() : 0;
    }

    long OnSetup() override
    {
        const float fFs = GetSampleRate();
        const long lIn = NumInputChannels(), lOut = NumOutputChannels();
        m_pFull = std::make_unique<CFIRFilterFX>(fFs, lIn, lOut, 512, kIRLength);
        m_pHalf = std::make_unique<CFIRFilterFX>(0.5f * fFs, lIn, lOut, 512, kIRLength);
        // The wrapper gets a bare pointer, so m_pHalf keeps the ownership and has to be built
        // first.
        m_pHalfRate = std::make_unique<CHalfRateWrapperFX>(fFs, m_pHalf.get(), nullptr, 10000.0f, 512);
        for (int i = 0; i < 2; ++i)
            m_avResponses[i] = MakeResponse(kSpeakers[i]);
        // Must exist before the parameters are reset, as EngineChange calls Request on it without
        // a check for null.
        m_pLoading = std::make_unique<CPreparation>([this] { Load(); });
        AddControllers(kParams);
        ResetAllControllersToDefaultValue();
        return 0;
    }

    void ControlChange(long lIndex) override
    {
        if (lIndex == kDownsample)
            SetProcessDelayChanged();
    }
    // The new value isn't handed on to the load, which reads response and length itself, so one
    // run covers changes to both.
    void EngineChange(long lIndex, float fValue) override
    {
        if (lIndex == kDownsample)
            m_bHalfRate = fValue != 0.0f;
        else
            m_pLoading->Request();
    }
    void OnExecute(TProcessInfo* pInfo) override
    {
        m_pLoading->FinishOffline();
        m_bHalfRate ? m_pHalfRate->Process(pInfo) : m_pFull->Process(pInfo);
    }
    void OnReset() override
    {
        m_pFull->Reset();
        m_pHalfRate->Reset();
    }

private:
    // Runs beside the audio thread; the filters fade to their new responses
    void Load()
    {
        // The comparison gives 0 or 1 as the index, in the order of the menu and of kSpeakers.
        std::vector<float> const& v = m_avResponses[CtrlValue(kResponse) != 0.0f];
        for (CFIRFilterFX* pFX : { m_pFull.get(), m_pHalf.get() }) {
            CFIRFilter& filter = *pFX->GetFilter();
            // Raised and lowered by hand around both setters: an early return in between would
            // leave it raised.
            ++filter.m_lUpdateLock;
            filter.SetRelLength(CtrlValue(kLength));
            filter.SetIR(0, 0, kIRLength, kIRAnchor, v.data(), 1.0f);
            --filter.m_lUpdateLock;
        }
    }

    // Filled in OnSetup and only read by Load, which takes no lock for them.
    std::vector<float> m_avResponses[2];
    std::unique_ptr<CFIRFilterFX> m_pFull, m_pHalf;
    std::unique_ptr<CHalfRateWrapperFX> m_pHalfRate;
    bool m_bHalfRate = false;
    std::unique_ptr<CPreparation> m_pLoading; // last, so that it ends first
};
} // namespace
}

CPlugInShell* NewInstanceCFIRFilterShell() { return new CFIRFilterShell; }
