/*
 * Builds tables of band-limited impulses and steps on first request and caches them by kind, size
 * and direction. The getters forward to Table, which first fetches the kind that its own is
 * derived from: the step is the running sum of the impulse, the rising residual is the step minus
 * a jump, and the falling one is its negative. One mutex guards the shared cache. Nothing is ever
 * removed from it, so a returned pointer stays valid.
 */
#include "dsp/oscillators/BlitService.h"
#include "platform/AlignedBuffer.h"
#include <cmath>
#include <cstdio>
#include <map>
#include <mutex>
#include <tuple>

inline namespace vxdsp {

namespace {
enum ETable { kImpulse, kStep, kRising, kFalling, kNumTables };
} // namespace

// A sinc under a raised cosine that reaches zero iLength / 2 samples from the centre
static void FillImpulses(float* p, int iPhases, int iLength, bool bForward)
{
    const int iHalf = iLength / 2, iLast = iPhases - 1;
    for (int r = 0; r < iPhases; ++r, p += iLength) {
        // In the outer rows the event falls exactly on a grid point, where x would be 0 for one
        // tap and the sinc 0 / 0. They get a single 1 instead, so the other taps have to be 0 in
        // the buffer already. With one phase, this branch also keeps iLast = 0 from becoming a
        // divisor.
        if (r == 0 || r == iLast) {
            p[iHalf - (r == iLast ? bForward : !bForward)] = 1.0f;
            continue;
        }
        const double dFraction = double(bForward ? iLast - r : r) / iLast;
        double dSum = 0.0;
        for (int j = 0; j < iLength; ++j) {
            const double x = M_PI * (double(j - iHalf + 1) - dFraction), dWindow = std::cos(x / iLength);
            const double dTap = std::sin(x) * dWindow * dWindow / x;
            p[j] = float(dTap);
            dSum += dTap;
        }
        // A sum of 1 makes the running sum in the step table end at 1.
        for (int j = 0; j < iLength; ++j)
            p[j] = float(double(p[j]) / dSum);
    }
}

static const float* Table(ETable eTable, int iPhases, int iLength, bool bForward)
{
    if (iPhases < 1 || iPhases % 2 == 0 || iLength < 2 || iLength % 2 != 0)
        return nullptr;
    // Has to come before the lock: the inner call takes the same mutex, which isn't recursive.
    const float* const pBase =
        eTable == kImpulse ? nullptr
                           : Table(ETable(eTable == kFalling ? kRising : eTable - 1), iPhases, iLength, bForward);

    static std::mutex s_Mutex;
    // Never destroyed: nodes may outlive the end of main
    static auto& s_Tables = *new std::map<std::tuple<ETable, int, int, bool>, CAlignedBuffer<float>>;
    const std::lock_guard<std::mutex> lock(s_Mutex);
    const std::tuple key(eTable, iPhases, iLength, bForward);
    const auto it = s_Tables.find(key);
    if (it != s_Tables.end())
        return it->second.data();

    CAlignedBuffer<float> vTable(size_t(iPhases) * size_t(iLength));
    float* p = vTable.data();
    if (eTable == kImpulse)
        FillImpulses(p, iPhases, iLength, bForward);
    else
        for (int r = 0; r < iPhases; ++r) {
            // With iLength 4, the middle impulse row is about -0.03, 0.53, 0.53, -0.03. Its
            // running sum is the step -0.03, 0.5, 1.03, 1; minus 1 from tap 1 on, that is the
            // rising residual -0.03, -0.5, 0.03, 0.
            double dSum = 0.0;
            for (int j = 0; j < iLength; ++j, ++p) {
                const float f = pBase[p - vTable.data()];
                dSum += f;
                *p = eTable == kStep ? float(dSum) : eTable == kFalling ? -f : j < iLength / 2 - 1 ? f : f - 1.0f;
            }
        }
    return s_Tables.emplace(key, std::move(vTable)).first->second.data();
}

const float* CBlitService::BlitTable(int iPhases, int iLength, bool bForward)
{
    return Table(kImpulse, iPhases, iLength, bForward);
}
const float* CBlitService::BlepTable(int iPhases, int iLength, bool bForward)
{
    return Table(kStep, iPhases, iLength, bForward);
}
const float* CBlitService::BlepResidualRisingTable(int iPhases, int iLength, bool bForward)
{
    return Table(kRising, iPhases, iLength, bForward);
}
const float* CBlitService::BlepResidualFallingTable(int iPhases, int iLength, bool bForward)
{
    return Table(kFalling, iPhases, iLength, bForward);
}

void CBlitService::PrintTable(const float* pTable, int iRows, int iColumns)
{
    for (int r = 0; r < iRows; ++r) {
        // Nine significant digits are enough to read the same float back.
        for (int j = 0; j < iColumns; ++j)
            std::printf("%.9g, ", double(*pTable++));
        std::printf("\n");
    }
}
}
