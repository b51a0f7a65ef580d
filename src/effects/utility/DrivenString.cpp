/*
 * Simulates a string as a row of elements whose next positions are a weighted sum of the last two
 * rows. SetNote decides how many elements take part, and FindStencil turns pitch, stiffness and
 * losses into the weights. Process filters the driving sound, renews the weights in control blocks
 * where a value has changed, then steps the row once per sample and reads it at two gliding
 * places. SetNote and Reset put -1 into m_aLast[0], so that the next Process computes the weights
 * afresh.
 */
#include "effects/utility/DrivenString.h"
#include "framework/ControlSteps.h"
#include <cmath>

// What is possible at this rate is possible at every higher one, and strings sound alike there
static constexpr double kLowestFs = 44100.0;
static constexpr double kHighest = 0.8; // place of the highest mode below half the sample rate

CDrivenString::CDrivenString(CProcData& procData, long lMaxElements)
    : COscillator(procData), m_Force(size_t(procData.m_lMaxFrames)), m_ForceFilter(procData, 1),
      m_lMaxElements(lMaxElements), m_lElements(lMaxElements)
{
    SetBase(1.0f);
    SetSemitone(0.0f);
    // Process reads every modulation without a check, so those not connected need a buffer too.
    std::fill(std::begin(m_apMod), std::end(m_apMod), m_pNullBuf);
    for (CAlignedBuffer<float>& state : m_aStates)
        state.Allocate(size_t(lMaxElements + 2 * kEdge + 16));
    m_ForceFilter.SetMode(CStateVarTV::kLowPassNoQ);
    m_ForceFilter.SetOutput(0, m_Force.data());
    SetNote(60.0f);
}

void CDrivenString::SetModulation(long lIndex, float* pBuffer)
{
    m_apMod[lIndex] = In(pBuffer);
    if (lIndex == kPitch)
        COscillator::SetModulation(0, pBuffer);
}

void CDrivenString::Reset()
{
    for (CAlignedBuffer<float>& state : m_aStates)
        state.Clear();
    m_ForceFilter.Reset();
    m_aLast[0] = -1.0f;
    m_bFirst = true;
}

void CDrivenString::SetNote(float fNote)
{
    // The modes lie roughly at multiples of the frequency, so this many fit below 0.8 of half the
    // lowest rate: at 261.63 Hz, 17640 / 261.63 gives 67 elements. A number given to
    // SetNumElements counts from the next call on.
    const double dMost = 0.5 * kHighest * kLowestFs / GetFrequency(fNote);
    m_lActive = std::clamp(long(std::min(dMost, double(m_lElements))), 1L, m_lMaxElements);
    for (CAlignedBuffer<float>& state : m_aStates) // what more elements had does not come back
        std::fill(state.data() + kEdge + m_lActive, state.data() + state.size(), 0.0f);
    m_aLast[0] = -1.0f;
    m_fNote = fNote;
    const float fKey = std::exp2((fNote - 60.0f) / 60.0f), fRate = 44100.0f / m_pProcData.m_fFs;
    // The force is added to a position once per sample, so it shrinks with the square of the time
    // step: twice the rate takes a quarter of it.
    m_fForce = 0.0002f * float(M_SQRT2) * fKey * fKey * fRate * fRate * float(m_lActive);
    m_ForceFilter.SetCutoff(0.5f + 0.33f * (fNote - 60.0f) / 60.0f);
}

// From the modes of the row, of which the lowest is to sound at the frequency (a share of the sample rate)
void CDrivenString::FindStencil(double dFrequency, double dStiffness, double dHighLoss, double dLoss)
{
    // Between fixed ends, mode i of n has the eigenvalue 4 sin²(i * dTurn) for the second
    // difference, and its square for the fourth. The lowest and the highest mode are enough to set
    // pitch and limits.
    const double n = double(m_lActive), dTurn = M_PI / (2.0 * (n + 1.0));
    const double dLow = 2.0 * std::pow(std::sin(dTurn), 2), dLow2 = 2.0 * dLow * dLow; // half the lowest eigenvalue
    const double dHigh = 2.0 * std::pow(std::sin(n * dTurn), 2), dHigh2 = 2.0 * dHigh * dHigh; // half the highest one
    const double dRate = kLowestFs / m_pProcData.m_fFs;
    const double d = 2.0 * std::pow(std::sin(M_PI * dFrequency), 2),
                 dAtLowest = 2.0 * std::pow(std::sin(M_PI * std::min(dFrequency / dRate, 0.499)), 2);
    const double m = 0.01 * std::pow(dLoss, 4) * dRate;
    // The lowest eigenvalue shrinks with (n + 1)², so this factor keeps the fundamental's damping
    // nearly independent of the number of elements.
    double b = 0.005 * std::pow(dHighLoss, 4) * dFrequency * (n + 1.0) * (n + 1.0);

    // The highest mode has to stay below half the sample rate
    const double q = std::min(b * dHigh + m, 1.0), dBound = 1.0 - q + std::sqrt(1.0 - q);
    // Stiffness raises the highest mode more than the lowest. Solving t * (dHigh + s * dHigh2) <=
    // dBound for s gives dRoom / dUse. The pitch is taken as at the lowest rate, so higher rates
    // don't allow a stiffer string.
    const double dRoom = dBound * dLow - dHigh * dAtLowest, dUse = dHigh2 * dAtLowest - dBound * dLow2;
    double s = dRoom < 0.0 ? 0.0 : 100.0 * std::pow(dStiffness, 4);
    if (dUse > 0.0 && s > 0.95 * dRoom / dUse)
        s = std::max(0.95 * dRoom / dUse, 0.0);
    // Without losses the lowest mode obeys 1 - cos(w) = t * (dLow + s * dLow2), which is solved
    // for t here.
    const double t = std::min(d / (dLow + s * dLow2), 0.95), k = s * t;
    // Keeps at least 0.01 under the square root below.
    b = std::min(b, std::max((0.99 - m) / (2.0 * dHigh), 0.0));
    for (int i = 0; i < 12 && b > 0.0; ++i) {
        // This is the cosine of the highest mode's step per sample, and below -1 the mode would no
        // longer oscillate but could grow. A ratio of -1.2 scales b by 0.75, and then it is tried
        // again.
        const double dRatio =
            (2.0 - m - 2.0 * (t + b) * dHigh - 2.0 * k * dHigh2) / (2.0 * std::sqrt(1.0 - m - 2.0 * b * dHigh));
        if (dRatio >= -1.0)
            break;
        b = b < 1e-10 ? 0.0 : b * -0.9 / dRatio;
    }
    // t weighs the second difference and k the fourth, while b and m act on the change since the
    // row before, hence their place in p0 and p1. With all four at 0, 2 and -1 remain, and each
    // element keeps its speed.
    m_Stencil = { float(2.0 - 6.0 * k - 2.0 * b - m - 2.0 * t), float(4.0 * k + b + t), float(-k),
                  float(2.0 * b + m - 1.0), float(-b) };
}

void CDrivenString::Process()
{
    COscillator::Process(1, 0);
    m_ForceFilter.Process();
    const TControlSteps steps(m_pProcData);
    const long lBlock = m_pProcData.m_lControlBlockSize, n = m_lActive;
    for (long j = 0; j < steps.m_lCount; ++j) {
        const float aNow[] = { m_pStepBuf[j], m_apMod[kStiffness][j], m_apMod[kHighLoss][j], m_apMod[kLoss][j] };
        if (!std::equal(std::begin(aNow), std::end(aNow), m_aLast)) {
            std::copy(std::begin(aNow), std::end(aNow), m_aLast);
            FindStencil(aNow[0], aNow[1], aNow[2], aNow[3]);
        }
        float aSteps[2];
        for (int i = 0; i < 2; ++i) {
            // At most half an element before the right end: with 67 elements, place 1 is 66.5,
            // between the last element and the fixed point w[n].
            const float fTo = (float(n) - 0.5f) * std::clamp(m_apMod[kPlaceA + i][j], 0.0f, 1.0f);
            if (m_bFirst)
                m_aPlaces[i] = fTo;
            aSteps[i] = (fTo - m_aPlaces[i]) / float(lBlock);
        }
        m_bFirst = false;

        const TStencil s = m_Stencil;
        const long lEnd = std::min((j + 1) * lBlock, long(m_pProcData.m_lFrames));
        for (long f = j * lBlock; f < lEnd; ++f) {
            float *const u = m_aStates[0].data() + kEdge, *const v = m_aStates[1].data() + kEdge,
                         *const w = m_aStates[2].data() + kEdge;
            // The mirrored points make the second difference at each end 0. Only so is the fourth
            // difference the second applied twice, as FindStencil assumes.
            u[-2] = -u[0]; // the ends don't bend
            u[n + 1] = -u[n - 1];
            u[-1] = u[n] = v[-1] = v[n] = 0.0f;
            for (long i = 0; i < n; ++i)
                w[i] = s.a2 * (u[i - 2] + u[i + 2]) + s.a1 * (u[i - 1] + u[i + 1]) + s.a0 * u[i] +
                       s.p1 * (v[i - 1] + v[i + 1]) + s.p0 * v[i];
            w[0] += m_fForce * m_Force[size_t(f)];
            w[n] = 0.0f;
            for (int i = 0; i < 2; ++i) {
                // After a change to fewer elements the old place can lie beyond the row, and the
                // clamp keeps l + 1 within it.
                const float fPlace = std::clamp(m_aPlaces[i] += aSteps[i], 0.0f, float(n) - 0.5f);
                const long l = long(fPlace);
                m_apOutputs[i][f] = w[l] + (fPlace - float(l)) * (w[l + 1] - w[l]);
            }
            // In this order the new row becomes the latest, the latest the one before, and the
            // oldest is overwritten next.
            m_aStates[2].Swap(m_aStates[1]);
            m_aStates[1].Swap(m_aStates[0]);
        }
    }
}
