/*
 * Computes impulse responses of the organ's delay line from its circuit and chooses which two to
 * blend. LoadIRThread() analyses the netlist twice, without and with the chorus resistor, and
 * publishes 32 responses, one for each tap and pass. IRForChannelAndIdx() turns the rotor's place
 * into a pair of them and a share, along the way of the current mode. SetChorusInt() has them
 * computed anew when the position changes.
 */
#include "effects/modulation/ScannerVibratoDynIR.h"
#include "dsp/filters/ImpulseResponse.h"
#include <algorithm>

inline namespace vxdsp {

// Each section is a coil with its resistance in series and a capacitor to node 3. The chorus
// resistor lifts that common node off the ground, so some of the input shows at all taps.
// kTapNodes relies on the node numbers.
static constexpr char kNetlist[] = R"(
Uin    1   0  1
R65    1   2  3900
R44    3   0  24e3    0.5      ; the chorus resistor
C36    3   2  0.01e-6

C37    3   4  0.0056e-6
C38    3   5  0.0056e-6
C39    3   6  0.0056e-6
C40    3   7  0.0056e-6
C41    3   8  0.0056e-6
C42    3   9  0.0056e-6
C43    3  10  0.0056e-6
C44    3  11  0.0056e-6
C45    3  12  0.0056e-6
C46    3  13  0.0056e-6
C47    3  14  0.0056e-6
C48    3  15  0.0056e-6
C49    3  16  0.0056e-6
C50    3  17  0.0056e-6
C51    3  18  0.0056e-6
C52    3  19  0.0056e-6
C53    3  20  0.0056e-6
C54    3  21  0.0027e-6

L1     2  22  0.5
L2     4  23  0.5
L3     5  24  0.5
L4     6  25  0.5
L5     7  26  0.5
L6     8  27  0.5
L7     9  28  0.5
L8    10  29  0.5
L9    11  30  0.5
L10   12  31  0.5
L11   13  32  0.5
L12   14  33  0.5
L13   15  34  0.5
L14   16  35  0.5
L15   17  36  0.5
L16   18  37  0.5
L17   19  38  0.5
L18   20  39  0.5

R1    22   4  78
R2    23   5  78
R3    24   6  78
R4    25   7  78
R5    26   8  78
R6    27   9  78
R7    28  10  78
R8    29  11  78
R9    30  12  78
R10   31  13  78
R11   32  14  78
R12   33  15  78
R13   34  16  78
R14   35  17  78
R15   36  18  78
R16   37  19  78
R17   38  20  78
R18   39  21  78

R76   21   3  9000
Iout  21   0  0
)";

static constexpr int kTaps = 16, kTapNodes[kTaps] = { 2, 4, 5, 6, 7, 8, 9, 10, 11, 12, 13, 14, 15, 18, 20, 21 };

// The taps' responses that the rotor passes, in their order; from 16 on those with the chorus resistor
static constexpr int kWays[eNumVibratoModes][9] = {
    { 0, 0, 0, 0, 0, 0, 0, 0, 0 },
    { 0, 1, 2, 3, 4, 5, 6, 7, 8 },
    { 16, 17, 18, 19, 20, 21, 22, 23, 24 },
    { 0, 1, 2, 4, 6, 8, 10, 11, 12 },
    { 16, 17, 18, 20, 22, 24, 26, 27, 28 },
    { 0, 1, 3, 6, 9, 12, 13, 14, 15 },
    { 16, 17, 19, 22, 25, 28, 29, 30, 31 },
};

CScannerVibratoDynIR::CScannerVibratoDynIR(CProcData& procData)
    : CDynIR(procData, 1, false, "CScannerVibrato::LoadIR"), m_Circuit(kNetlist), m_fFs(procData.m_fFs)
{}

// The position starts at -1, outside the range, so the first call triggers a computation for any
// valid value.
void CScannerVibratoDynIR::SetChorusInt(float fPosition)
{
    if (m_fChorusPosition.Exchange(fPosition) != fPosition)
        TriggerLoadIR();
}

void CScannerVibratoDynIR::IRForChannelAndIdx(const CResponseSet& set, const float* pPlaces, TBlends& blends,
                                              long lCount) const
{
    const float fResponses = float(set.NumResponses());
    const int* const pWay = kWays[m_eMode];
    for (long i = 0; i < lCount; ++i) {
        // A turn has 16 steps, eight out and eight back. With 32 responses, place 25 gives 12.5,
        // which folds back to 3.5: in V3, halfway from response 6 to 9.
        const float fTurn = 16.0f * pPlaces[i] / fResponses, f = fTurn > 8.0f ? 16.0f - fTurn : fTurn;
        // At f = 8 the last gap is used with x = 1, so k + 1 stays within the nine entries.
        const int k = std::clamp(int(f), 0, 7);
        // The pick-up is wider than the gap between the taps: it rests on each for a while
        const float x = f - float(k), t = 2.0f * x - 1.0f, t2 = t * t;
        // The share is 0 at x = 0, 0.5 in the middle and 1 at x = 1, and flat at both ends: x =
        // 0.1 gives only 0.04.
        blends.m_aiFrom[i] = pWay[k];
        blends.m_aiTo[i] = pWay[k + 1];
        blends.m_afShares[i] = 1.25f * x - 0.125f * (t2 * t2 * t + 1.0f);
    }
}

void CScannerVibratoDynIR::LoadIRThread()
{
    // kBins is 2 to the power of kOrder, plus 1; the two change together.
    constexpr long kOrder = 9, kBins = 513, kDelay = 16;
    CImpulseResponse builder(m_fFs, kOrder);
    std::unique_ptr<CResponseSet> pSet;
    for (int iPass = 0; iPass < 2; ++iPass) {
        m_Circuit.Matrix().SetPositionForIdx(iPass == 0 ? 0.0 : double(m_fChorusPosition), 0);
        std::vector<PlotPoint> vPoints;
        // A failed analysis publishes nothing, not even the responses of a finished first pass.
        if (m_Circuit.Matrix().AC_Analysis(vPoints, false, false, kBins, 0.0, 0.5 * double(m_fFs), nullptr) != 0)
            return;
        // Ground, node 0, has no entry in the values, so node n is found at n - 1.
        for (int iTap = 0; iTap < kTaps; ++iTap) {
            std::vector<std::complex<float>> vSpectrum;
            for (const PlotPoint& point : vPoints)
                vSpectrum.emplace_back(point.values[kTapNodes[iTap] - 1]);
            builder.SetComplexSpectrum(vSpectrum, CImpulseResponse::eDelayed, kDelay);
            const long lFrames = std::min(builder.GetIRLength(false), CResponseSet::MaxFrames(m_fFs));
            if (!pSet)
                pSet = std::make_unique<CResponseSet>(1, 2 * kTaps, lFrames);
            // The second pass lands from 16 on, where the chorus rows of kWays look: tap 3 becomes
            // 19.
            float* const p = pSet->Response(0, iPass * kTaps + iTap);
            std::copy_n(builder.GetIRData(), lFrames, p);
            for (long i = 0; i < kDelay; ++i) // fades in the ringing ahead of the response
                p[i] *= float(i) / float(kDelay);
        }
    }
    Publish(std::move(pSet));
}
}
