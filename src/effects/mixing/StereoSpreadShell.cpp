// Stereo Spread
#include "effects/EffectProperties.h"
#include "effects/mixing/StereoSpread.h"
#include "framework/PlugInShell.h"
#include "params/LinkRules.h"
#include "params/ScaleControllers.h"
#include "platform/Preferences.h"
#include <algorithm>
#include <cmath>
#include <cstring>

inline namespace vxdsp {

namespace {
enum ESpreadParam : int { kLowFreq = 1, kHighFreq, kOrder, kLowIntensity, kHighIntensity, kNumParams };
} // namespace

static constexpr TParamRow kParams[] = {
    // index           kind                name               short         unit  min   max    positions preset format
    { kLowFreq,       EParamKind::Log,    "Lower Frequency", "Lower Freq", "Hz", 20,   20000, 100, 200,  "%f", { .digits = -2 } },
    { kHighFreq,      EParamKind::Log,    "Upper Frequency", "Upper Freq", "Hz", 20,   20000, 100, 2000, "%f", { .digits = -2 } },
    { kLowIntensity,  EParamKind::Linear, "Lower Intensity", "Lower Int",  "%",  -100, 100,   100, 100,  "%f", { .neutral = 0 } },
    { kHighIntensity, EParamKind::Linear, "Upper Intensity", "Upper Int",  "%",  -100, 100,   100, 100,  "%f", { .neutral = 0 } },
};

// The most bands, which a preference may raise
static long MaxOrder()
{
    // The preference is read on the first call and then kept, so a later change has no effect on
    // shells that already use this value. 5 becomes 12, 40 stays 40, and without the preference it
    // is 12.
    static const long s_lOrder = [] {
        bool bExists = false;
        const long l = PrefsGetInt("StereoSpreadOrder", bExists);
        return bExists ? std::clamp(l, 12L, 1025L) : 12L;
    }();
    return s_lOrder;
}

namespace {
class CStereoSpreadShell final : public CPlugInShell
{
public:
    CStereoSpreadShell() : CPlugInShell("Stereo Spread", "Spread", nullptr, 0)
    {
        SetPluginInfo(EPlugInID(198), kHasEditor | kFlag17, s_pImagingPath, nullptr);
        m_pWhat = "makes a sound wider in stereo";
    }

    tIOConfig const* const* GetIOConfigList() const override { return s_aptIntoStereo; }
    long GetNumControllers() const override { return kNumParams; }
    std::vector<int> GetMostImportantParameterIDs() override { return { kLowIntensity, kHighIntensity }; }
    bool SupportsEditorViewControllers() override { return true; }

    long OnSetup() override
    {
        // The same limit goes to the effect and to the controller below, so the controller can't
        // ask for more bands than there is room for.
        const long lOrder = MaxOrder();
        m_pFX = std::make_unique<CStereoSpread>(GetSampleRate(), NumInputChannels(), NumOutputChannels(), lOrder);
        AddControllers(kParams);
        // This one isn't in the table because its maximum is known at run time. lOrder - 2
        // positions make steps of one band: 10 positions from 2 to 12.
        AddController(
            kOrder, 8.0f,
            std::make_unique<CCTRLLinear>("Order", "Order", "", 2.0f, float(lOrder), lOrder - 2, this, false, "%f", 0));
        NewDependency(std::make_unique<CDEPDoubleSlider>(this, kLowFreq, kHighFreq, true, 0));
        ResetAllControllersToDefaultValue();
        // Half a second in frames, 24000 at 48 kHz.
        SetRegionGate(long(0.5f * GetSampleRate()));
        return 0;
    }

    // Centre, width and lean of the bands depend on several parameters together, so all five are
    // passed whichever one has changed.
    void ControllerChange(CCTRLController*) override
    {
        m_pFX->Coefficients(CtrlValue(kLowFreq), CtrlValue(kHighFreq), CtrlValue(kOrder), CtrlValue(kLowIntensity),
                            CtrlValue(kHighIntensity));
    }
    void OnExecute(TProcessInfo* pInfo) override { m_pFX->Process(pInfo); }
    void OnReset() override { m_pFX->Reset(); }

    // Keeps a request for the curve, which UserIdle answers later. Properties other than kCurve go
    // to the base class. Data shorter than TRequest is dropped and the former request stays. A
    // second request before the next idle call replaces the first.
    void SetProperty(void const* pID, void const* pValue) override
    {
        if (VXPropertyIDCpp(pID).GetMainID() != kCurve)
            return CPlugInShell::SetProperty(pID, pValue);
        const VXPlugInUserDataCpp_Data data(pValue);
        if (data.GetBytes() && data.GetLength() >= sizeof m_Request)
            std::memcpy(&m_Request, data.GetBytes(), sizeof m_Request);
    }
    void UserIdle() override;

private:
    using enum StereoSpread::EProperty;
    // Filled by memcpy from the sender's bytes, so the order and the 32-bit size of the members
    // are part of the protocol.
    struct TRequest
    {
        int32_t m_iWidth, m_iHeight, m_iWanted;
    };

    void DrawCurve(int32_t* pY) const;

    std::unique_ptr<CStereoSpread> m_pFX;
    TRequest m_Request{};
};
} // namespace

void CStereoSpreadShell::UserIdle()
{
    if (m_Request.m_iWanted < 1)
        return;
    // Cleared before drawing, so that one request gets one answer.
    m_Request.m_iWanted = 0;
    // The width comes from outside and determines the allocation below. A negative one becomes 0,
    // for which DrawCurve returns without touching a point.
    m_Request.m_iWidth = std::clamp(m_Request.m_iWidth, 0, 16384);
    const auto uWidth = size_t(m_Request.m_iWidth);
    // Width, height, the number of points, the points, and room for two more
    std::vector<int32_t> vData(uWidth + 5);
    // For a width of 300 the vector has 305 numbers: 300, the height, 300, then the 300 points and
    // two zeros. The vector starts zeroed, and DrawCurve relies on that where it draws nothing.
    vData[0] = vData[2] = m_Request.m_iWidth;
    vData[1] = m_Request.m_iHeight;
    DrawCurve(vData.data() + 3);
    BroadcastPropertyChange(MakePropertyID(kCurve), VXPlugInUserDataCpp_Data(vData.data(), unsigned(4 * vData.size())),
                            false);
}

// A wave that leans to one side and the other as often as the bands do, and runs out beyond them
void CStereoSpreadShell::DrawCurve(int32_t* pY) const
{
    const long lWidth = m_Request.m_iWidth;
    // The negative sign turns a positive intensity into negative y. With a height of 100, dHeight
    // is -0.4, so an intensity of 100% reaches -40 before the final shift.
    const double dHeight = -0.004 * m_Request.m_iHeight, dFrom = CtrlValue(kLowIntensity),
                 dTo = CtrlValue(kHighIntensity), dWaves = CtrlValue(kOrder) - 1.0;
    // Equal positions are moved one apart, so that the wave has some width: 40 and 40 become 39
    // and 40, 0 and 0 become 0 and 1. Negative positions count as 0.
    long lFirst = std::max(CtrlGetFaderPosIntern(kLowFreq), 0L), lLast = std::max(CtrlGetFaderPosIntern(kHighFreq), 0L);
    if (lFirst == lLast) {
        lLast = lFirst < 1 ? 1 : lLast;
        lFirst = std::max(lFirst - 1, 0L);
    }
    // Scales positions to points: position 33 of 100 at a width of 300 is x = 99. The last
    // position gives x = lWidth, one past the last point, which is why the loop below is limited
    // to lWidth - 1.
    const long lMax = GetController(kLowFreq)->GetMaxPosition(), x1 = lFirst * lWidth / lMax,
               x2 = lLast * lWidth / lMax;
    if (x2 <= x1)
        return; // too narrow to show anything
    // One half turn per step from band to band: an order of 8 makes 7 half turns between x1 and
    // x2, and neighbouring bands point to opposite sides.
    const double dSpan = double(x2 - x1), dTurn = M_PI * dWaves / dSpan;

    for (long x = x1; x <= std::min(x2, lWidth - 1); ++x) {
        const double t = double(x - x1), I = 0.01 * (dFrom + (dTo - dFrom) / dSpan * t);
        pY[x] = int32_t(std::cos(dTurn * t) * dHeight * (1.25 - 0.25 * I * I * I * I) * I * 100.0);
    }
    const double dWeight = 1.0 - std::exp(-2.3 * dWaves / dSpan);
    // A one-pole lowpass that starts from the neighbour on the side of the bands. It stores the
    // running value before taking in the old point, so the curve goes on from the edge without a
    // jump. lTo is excluded, and with x1 = 0 the left call has nothing to do.
    const auto smooth = [&](long lFrom, long lTo, long lStep) { // away from the bands
        for (double r = pY[lFrom - lStep]; lFrom != lTo; lFrom += lStep) {
            const double dOld = pY[lFrom];
            pY[lFrom] = int32_t(r);
            r += (dOld - r) * dWeight;
        }
    };
    // Draws the quarter wave in which the cosine falls from 1 to 0. Points further left keep their
    // zeros until they are smoothed.
    for (long j = 1; j <= x1 && dTurn * double(j) <= 0.5 * M_PI; ++j)
        pY[x1 - j] = int32_t(dFrom * std::cos(dTurn * double(j)) * dHeight);
    if (x1 < lWidth)
        smooth(x1 - 1, -1, -1);
    // Depends on which way the wave points at x2. After 7 half turns the phase there is pi, and
    // the cosine next reaches zero at 1.5 pi; after an even number it is 0, with the zero at 0.5
    // pi.
    const double dEnd = std::lround(dWaves) % 2 ? 1.5 * M_PI : 0.5 * M_PI;
    for (long x = x2 + 1; x < lWidth; ++x) {
        const double dPhase = std::fmod(dTurn * double(x - x1), 2.0 * M_PI);
        if (dPhase > dEnd)
            break;
        pY[x] = int32_t(dTo * std::cos(dPhase) * dHeight);
    }
    if (x2 + 1 < lWidth)
        smooth(x2 + 1, lWidth, 1);
    // Shifts the flat parts as well, which end up at -1. When the early return above is taken, the
    // points remain 0.
    for (long x = 0; x < lWidth; ++x)
        --pY[x];
}
}

CPlugInShell* NewInstanceCStereoSpreadShell() { return new CStereoSpreadShell; }
