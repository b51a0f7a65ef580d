// Curves for the editor, computed from the parameters' values
#include "dsp/Units.h"
#include "effects/eq/channel/VariEQBaseShell.h"
#include <algorithm>
#include <cmath>

// Turns parameter values into points for the editor, on axes from 0 to 1 that points may also
// leave. GetXYPath chooses between the equaliser's response and the analyzer's spectrum; both are
// sampled at the frequencies of m_pGrid, thinned out and scaled. GetdBValueAtFreq works without
// the grid and also supplies the exact tips between grid points. MakeEQPath therefore gives the
// grid the same CurveRate before it multiplies in the bands.
inline namespace vxdsp {

static constexpr float kWarp = 1.4f; // how much the warped scale stretches small gains

float CVariEQBaseShell::Freq2RelX(float fHz) { return std::log10(fHz / 20.0f) / 3.0f; }

float CVariEQBaseShell::GraphTop() const
{
    const float fScale = GetController(kEQScaleMode) ? CtrlValue(kEQScaleMode) : 60.0f;
    // In whole dB: a scale of 60 without shift gives 30, and each unit of shift lowers it by a
    // twelfth of the scale, here 5 dB.
    return std::floor(std::abs(fScale) / 12.0f * (6.0f - CtrlValue(kEQScaleShift)) + 0.5f);
}

float CVariEQBaseShell::dB2RelY(float fdB) const
{
    const float fScale = GetController(kEQScaleMode) ? CtrlValue(kEQScaleMode) : 60.0f, fTop = GraphTop();
    const float fRange = std::abs(fScale);
    if (fScale > 0.0f)
        return (fdB - (fTop - fRange)) / fRange;
    // A negative scale is warped. With -50 and a top of 25, 5 dB gives a = 0.2, t = 0.375 and the
    // position 0.6875 instead of 0.6. Above a = 1 a straight line continues with the slope that
    // the curve has there.
    const float u = 2.0f * fdB / fRange, a = std::abs(u);
    const float t = a <= 1.0f ? a * (kWarp + 1.0f) / (kWarp * a + 1.0f) : (a - 1.0f) / (kWarp + 1.0f) + 1.0f;
    return fTop / fScale + 0.5f + (std::copysign(t, u) + 1.0f) * 0.5f;
}

float CVariEQBaseShell::AnalyzerTop() const
{
    const float fTop = CtrlValue(kEQAnalyzerTop);
    // Wide ranges get a top in tens: -14 becomes -10.
    return CtrlValue(kEQAnalyzerRange) > 80.0f ? std::floor((fTop + 1000.0f) * 0.1f + 0.5f) * 10.0f - 1000.0f : fTop;
}

double CVariEQBaseShell::CurveRate() const
{
    const double dFs = double(m_fSampleRate);
    return (IsLinear() ? dFs < 50000.0 : CtrlValue(kEQOversampling) == 2.0f || dFs < 40000.0) ? 2.0 * dFs : dFs;
}

float CVariEQBaseShell::ShownGain() const
{
    return CtrlValue(kEQVisualizeGain) != 0.0f ? GainFromDb(CtrlValue(kEQMasterGain)) : 1.0f;
}

float CVariEQBaseShell::GetdBValueAtFreq(long lBand, float fHz) const
{
    if (lBand >= 0)
        return FastLinToDB(EQMagnitude(lBand, Band(lBand), CurveRate(), fHz));
    float fGain = ShownGain();
    for (long b = 0; b < kNumEQBands; ++b)
        fGain *= EQMagnitude(b, Band(b), CurveRate(), fHz);
    return FastLinToDB(fGain);
}

bool CVariEQBaseShell::GetXYPath(long lPath, std::vector<float>& vX, std::vector<float>& vY)
{
    // Cleared first, so that a path that fails leaves both empty.
    vX.clear();
    vY.clear();
    return lPath >= kPathAll ? lPath < kNumEQBands && MakeEQPath(lPath, vX, vY)
                             : MakeAnalyzerPath(lPath == kPathOtherChannel, vX, vY);
}

// Leaves out points that make no visible difference, and adds the tips of the peaks
bool CVariEQBaseShell::MakeEQPath(long lBand, std::vector<float>& vX, std::vector<float>& vY)
{
    const long n = m_pGrid->Count();
    float const* const pHz = m_pGrid->Freqs();
    const auto Emit = [&](float x, float fdB) {
        vX.push_back(x);
        vY.push_back(dB2RelY(fdB));
    };
    m_pGrid->SetRate(CurveRate());
    // Holds linear factors until the transform below. Only the path of all bands includes the
    // master gain.
    std::vector<float> vdB(size_t(n) + 1, lBand == kPathAll ? ShownGain() : 1.0f), vTips = { 20.0f };
    for (long b = 0; b < kNumEQBands; ++b) {
        if (lBand != kPathAll && lBand != b)
            continue;
        m_pGrid->Multiply(b, Band(b), vdB.data());
        if (IsEQPeak(b) && Band(b).IsHeard())
            vTips.push_back(Band(b).m_fHz);
    }
    vTips.push_back(20000.0f);
    std::sort(vTips.begin(), vTips.end());
    std::transform(vdB.begin(), vdB.end() - 1, vdB.begin(), FastLinToDB);
    vdB[n] = -200.0f;

    // The path starts and ends at 0 dB outside the graph; min keeps x from running backwards if
    // the grid begins further left.
    Emit(std::min(Freq2RelX(pHz[0]), -0.1f), 0.0f);
    float fLast = 0.0f;
    long lLast = 0;
    for (long k = 0; k < n; ++k) {
        bool bDraw = k == 0 || k == n - 1;
        for (float fHz : vTips)
            if (k > 0 && fHz > pHz[k - 1] && fHz < pHz[k]) {
                Emit(Freq2RelX(fHz), GetdBValueAtFreq(lBand, fHz));
                bDraw = true;
            }
        float const* const d = &vdB[k];
        // Dropped are points without a turn, near the last drawn level and on a nearly straight
        // line. After 3.00 drawn, 3.04 followed by 3.07 goes: 0.04 away, bent by 0.01. The limit
        // of n / 20 prevents long gaps.
        if (!bDraw && (d[0] - d[-1]) * (d[1] - d[0]) >= 0.0f && std::abs(d[0] - fLast) <= 0.1f &&
            std::abs(d[-1] - 2.0f * d[0] + d[1]) <= 0.02f && k - lLast <= n / 20)
            continue;
        Emit(Freq2RelX(pHz[k]), d[0]);
        fLast = d[0];
        lLast = k;
    }
    Emit(1.1f, 0.0f);
    return true;
}

bool CVariEQBaseShell::MakeAnalyzerPath(bool bOther, std::vector<float>& vX, std::vector<float>& vY)
{
    constexpr float kBelow = -0.1f; // outside the graph
    const long n = m_pGrid->Count(), lChannels = NumOutputChannels();
    if (!m_pAnalyzer || CtrlValue(kEQAnalyzer) == 0.0f || (bOther && lChannels < 2))
        return false;
    const long lProcessing = long(CtrlValue(kEQProcessing));
    // When only the right or side channel is processed, the main curve shows channel 1 and the
    // other curve channel 0; otherwise it is the reverse.
    const bool bSecondFirst = lProcessing == CChannelEQ::kRightOnly || lProcessing == CChannelEQ::kSideOnly;
    std::vector<float> vdB(size_t(n) + 1, -200.0f);
    if (!m_pAnalyzer->GetAnalyzer()->GetGraphData(CtrlValue(kEQAnalyzerMode) != 0.0f,
                                                  lChannels < 2 ? -1 : bOther != bSecondFirst, vdB.data(), n))
        return false;

    const float fRange = CtrlValue(kEQAnalyzerRange), fBottom = AnalyzerTop() - fRange;
    const auto Y = [&](long k) { return (vdB[k] - fBottom) / fRange; };
    const auto Emit = [&](float x, float y) {
        vX.push_back(x);
        vY.push_back(y);
    };
    float const* const pHz = m_pGrid->Freqs();
    Emit(-0.1f, kBelow);
    float fLast = vdB[0], fYBefore = Y(0);
    long lBefore = 0;
    bool bDrawn = fYBefore > kBelow;
    if (bDrawn)
        Emit(Freq2RelX(pHz[0]), fYBefore);
    for (long k = 1; k < n; ++k) {
        float const* const d = &vdB[k];
        // Points next to both edges of the graph are kept, whatever the thinning says.
        const bool bEdge = (pHz[k] >= 20.0f && pHz[k] < 20.5f) || (pHz[k] > 19900.0f && pHz[k] <= 20000.0f);
        if (k < n - 1 && !bEdge && (d[1] - d[0]) * (d[0] - d[-1]) >= 0.0f && std::abs(d[0] - fLast) <= 0.5f &&
            std::abs(d[-1] - 2.0f * d[0] + d[1]) <= 0.05f)
            continue;
        const float y = Y(k);
        const bool bDraw = y > kBelow || fYBefore > kBelow;
        if (bDraw) {
            // "Before" is the last point that passed the thinning. For -0.3, -0.2, 0.05 the line
            // starts at -0.2; on the way down the first point below is still drawn.
            if (!bDrawn && fYBefore < kBelow) // where the line comes up from below
                Emit(Freq2RelX(pHz[lBefore]), fYBefore);
            Emit(Freq2RelX(pHz[k]), y);
            fLast = d[0];
        }
        bDrawn = bDraw;
        fYBefore = y;
        lBefore = k;
    }
    Emit(1.1f, kBelow);
    return true;
}
}
