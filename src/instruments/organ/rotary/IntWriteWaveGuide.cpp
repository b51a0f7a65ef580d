/*
 * Simulates the sound in a tube as two waves that run in opposite directions, with a source that
 * moves between them. Process cuts a block into pieces of up to 64 frames: Prepare finds the
 * source's positions and level, then Run writes the source into the waves, sends what reaches an
 * end back through its filter and reads the pick-ups. Setters leave most of their values in
 * m_Values, and the design of the filters and the fade between pick-ups follow its glides. The
 * waves stay where they are in memory while m_lTime moves along them, until Rewind copies them
 * back.
 */
#include "instruments/organ/rotary/IntWriteWaveGuide.h"
#include "dsp/blocks/delay/MovingWrite.h"
#include "platform/Memory.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

// Far above any sound: limits the reflections, should filters be set to make them louder
static constexpr float kLoudest = 16.0f;

// Working data of one piece. Prepare fills in the source, Run reads it and leaves the pick-ups'
// sound in m_aHeard. There is one position more than frames because a speed is the difference of
// two neighbours.
struct CIntWriteWaveGuide::TPiece
{
    long m_lFrames;
    alignas(32) float m_aIn[kPiece];
    float m_aPositions[kPiece + 1]; // begins with the last position of the piece before
    int32_t m_aCells[kPiece];       // where the window begins, in cells from the end of the first wave
    float m_aFractions[kPiece];
    float m_aSlopes[2][kPiece]; // of the triangles that are written to each wave
    float m_aHeard[2][kPiece];
};

CIntWriteWaveGuide::CIntWriteWaveGuide(CProcData& procData)
    : CGen(procData), m_Values(long(0.02f * procData.m_fFs)), m_aWaves{ CAlignedBuffer<float>(kMaxLength + kRun + 1),
                                                                        CAlignedBuffer<float>(kMaxLength + kRun + 1) }
{
    for (CBiquad::Parameter& filter : m_aFilters)
        filter.fs = procData.m_fFs;
    // An empty change for both ends: it brings the filters' default frequency and gain into
    // m_Values, from which DesignFilters takes them.
    ChangeFilter(-1, [](CBiquad::Parameter&) {});
    SetLevel(0, 1.0f);
    SetLevel(1, 1.0f);
}

void CIntWriteWaveGuide::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pInput = In(pBuffer);
}

void CIntWriteWaveGuide::SetOutput(long lIndex, float* pBuffer)
{
    // Stored as it is, since Process tests for null and skips that microphone.
    if (lIndex == 0 || lIndex == 1)
        m_apOutputs[lIndex] = pBuffer;
}

void CIntWriteWaveGuide::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 0 || lIndex == 1)
        m_apModulations[lIndex] = In(pBuffer);
}

void CIntWriteWaveGuide::Reset()
{
    for (CAlignedBuffer<float>& wave : m_aWaves)
        wave.Clear();
    std::fill_n(m_afPast[0], 4, 0.0f);
    // Drops a line of coefficients that is half done. With m_bStarts the source begins at its new
    // place with speed 0, instead of racing there from the last one.
    m_lTime = m_lLineLeft = 0;
    m_bStarts = true;
    m_Values.Reset();
}

void CIntWriteWaveGuide::TickleMemory() const
{
    for (const CAlignedBuffer<float>& wave : m_aWaves)
        TickleMemoryRange(wave.data(), wave.size() * sizeof(float));
}

// The source's position is held in cells, so it is worked out again from the share: 0.5 of 64
// cells is 31.5. The waves are cleared, as their cells would now belong to other places.
void CIntWriteWaveGuide::SetLength(long lCells)
{
    m_lLength = std::clamp(lCells, 0L, kMaxLength);
    SetInPosition(m_fInShare);
    Reset();
}

void CIntWriteWaveGuide::SetInPosition(float fShare)
{
    m_fInShare = fShare;
    m_Values.Set(kPosition, fShare * float(m_lLength - 1));
}

// The share is clamped here because Run uses the pick-ups' cells as indices without a check.
// Shares are not among the gliding values, so Touch has to announce the change.
void CIntWriteWaveGuide::SetOutPosition(long lIndex, float fShare)
{
    for (long i = 0; i < 2; ++i)
        if (i == lIndex || (lIndex != 0 && lIndex != 1))
            m_afOutShares[i] = std::clamp(fShare, 0.0f, 1.0f);
    m_Values.Touch();
}

// With 64 cells, a share of 0.5 gives 31.5 + 0.5, cell 32, which is 32 cells ahead in both waves.
// A share of 1 gives cell 63: 63 ahead in the first wave, 1 in the second.
CIntWriteWaveGuide::TPickUp CIntWriteWaveGuide::PickUp(long i) const
{
    const long lCell = long(m_afOutShares[i] * float(m_lLength - 1) + 0.5f);
    // At the end itself: the sound that has just been reflected
    return { lCell > 0 ? lCell : m_lLength, m_lLength - lCell };
}

void CIntWriteWaveGuide::SetAmpModAngle(float fDegrees)
{
    m_Values.Set(kSin, std::sin(fDegrees * float(M_PI / 180.0)));
    m_Values.Set(kCos, std::cos(fDegrees * float(M_PI / 180.0)));
}

void CIntWriteWaveGuide::SetLevel(long lIndex, float fGain)
{
    if (lIndex == 0 || lIndex == 1)
        m_Values.Set(kLevel + size_t(lIndex), fGain);
}

// The frequency glides as its logarithm, so that a glide from 500 to 2000 Hz passes 1000 Hz
// halfway; the floor of 1 Hz keeps log2 finite. Type, Q, ai and bi have no gliding value, hence
// the Touch.
template <class F> void CIntWriteWaveGuide::ChangeFilter(long lEnd, F&& change)
{
    for (size_t i = 0; i < 2; ++i)
        if (long(i) == lEnd || (lEnd != 0 && lEnd != 1)) {
            change(m_aFilters[i]);
            m_Values.Set(kOctave + i, std::log2(std::max(m_aFilters[i].freq, 1.0f)));
            m_Values.Set(kGain + i, m_aFilters[i].gain);
            m_Values.Touch();
        }
}

// Designs the filters for the end of these frames. Between far designs a straight line of coefficients would lead
// through resonances.
void CIntWriteWaveGuide::DesignFilters(long lFrames)
{
    // The filters are designed for the values at the line's end: the present value plus lFrames
    // steps. Both ends lie side by side at 2 * k + i, as Run loads them into one vector.
    for (size_t i = 0; i < 2; ++i) {
        const auto at = [=, this](size_t e) { return m_Values.Value(e + i) + float(lFrames) * m_Values.Step(e + i); };
        CBiquad::Parameter filter = m_aFilters[i];
        filter.freq = std::exp2(at(kOctave));
        filter.gain = at(kGain);
        const CBiquad::Coefficients c = CBiquad::CalcCoefficients(filter);
        const float aCoeffs[] = { c.C1, c.C0, c.B0, c.B1, c.B2, c.P };
        for (size_t k = 0; k < 6; ++k) {
            m_aCoeffTargets[2 * k + i] = aCoeffs[k];
            m_aCoeffSteps[2 * k + i] = (aCoeffs[k] - m_aCoeffs[2 * k + i]) / float(lFrames);
        }
    }
    if (!m_Values.Moves())
        m_aCoeffs = m_aCoeffTargets;
}

void CIntWriteWaveGuide::SetType(long lEnd, long lType)
{
    ChangeFilter(lEnd, [=](CBiquad::Parameter& filter) { filter.type = int32_t(lType); });
}
void CIntWriteWaveGuide::SetFrequency(long lEnd, float fHz)
{
    ChangeFilter(lEnd, [=](CBiquad::Parameter& filter) { filter.freq = std::min(fHz, 0.45f * filter.fs); });
}
void CIntWriteWaveGuide::SetQ(long lEnd, float fQ)
{
    ChangeFilter(lEnd, [=](CBiquad::Parameter& filter) { filter.q = fQ; });
}
void CIntWriteWaveGuide::SetGain(long lEnd, float fGain)
{
    ChangeFilter(lEnd, [=](CBiquad::Parameter& filter) { filter.gain = fGain; });
}
void CIntWriteWaveGuide::SetGaindB(long lEnd, float fdB)
{
    ChangeFilter(lEnd, [=](CBiquad::Parameter& filter) { filter.gaindB = fdB; });
}
void CIntWriteWaveGuide::SetAiBi(long lEnd, float ai, float bi)
{
    ChangeFilter(lEnd, [=](CBiquad::Parameter& filter) {
        filter.ai = ai;
        filter.bi = bi;
    });
}

// Finds the source's positions and its sound
void CIntWriteWaveGuide::Prepare(TPiece& piece, long lFirst)
{
    const int32_t n = int32_t(piece.m_lFrames);
    const float *const pIn = m_pInput + lFirst, *const pMove = m_apModulations[0] + lFirst,
                       *const pOther = m_apModulations[1] + lFirst;
    const auto line = [this](EValue e) {
        return [fFrom = m_Values.Value(e), fStep = m_Values.Step(e)](int32_t i) { return fFrom + fStep * float(i); };
    };
    const auto sine = line(kSin), cosine = line(kCos), ampDepth = line(kAmpDepth), position = line(kPosition),
               depth = line(kDepth);
    const float fLast = float(m_lLength - CMovingWrite::kCells);
    float* const pPositions = piece.m_aPositions + 1;
    for (int32_t i = 0; i < n; ++i) {
        // With a sine and a cosine as modulation this is the cosine of the rotor's angle minus the
        // set angle. Its square dips the level twice per turn: at a depth of 0.25 the gain runs
        // between 1 and 0.75.
        const float fTurned = pMove[i] * sine(i) + pOther[i] * cosine(i);
        // NaN fails the comparison as well and becomes 0. Once in the waves it could run from end
        // to end until the next Reset.
        const float fIn = std::abs(pIn[i]) < 1e10f ? pIn[i] : 0.0f;
        piece.m_aIn[i] = fIn * (1.0f - ampDepth(i) * fTurned * fTurned);
        // The upper limit leaves room for the window of kCells cells. Further out the source would
        // write to a cell that Run has yet to set, and its sound would be lost there.
        pPositions[i] = std::min(std::max(position(i) + depth(i) * pMove[i], 0.0f), fLast);
    }
    piece.m_aPositions[0] = m_bStarts ? pPositions[0] : m_fLastPosition;
    m_fLastPosition = pPositions[n - 1];
    m_bStarts = false;

    for (int32_t i = 0; i < n; ++i) {
        const float fSpeed = pPositions[i] - pPositions[i - 1];
        piece.m_aCells[i] = int32_t(pPositions[i]);
        piece.m_aFractions[i] = pPositions[i] - float(piece.m_aCells[i]);
        // The waves run in opposite directions, so the same movement counts with opposite signs:
        // the pitch rises in one wave while it falls in the other.
        piece.m_aSlopes[0][i] = CMovingWrite::Slope(fSpeed);
        piece.m_aSlopes[1][i] = CMovingWrite::Slope(-fSpeed);
    }
}

// Both filters side by side
static TFloat4 Pair(const float* p) { return TFloat4{ p[0], p[1], 0.0f, 0.0f }; }

// MOVES is false while nothing glides, which leaves out the fade and the coefficients' steps. The
// order within a frame counts: the source writes, the ends reflect, and the pick-ups read last,
// since they may want the cell at m_lLength that has just been set.
template <bool MOVES> void CIntWriteWaveGuide::Run(TPiece& piece)
{
    const long lLength = m_lLength;
    const int32_t iFarthest = int32_t(lLength - CMovingWrite::kCells);
    float *const pA = m_aWaves[0].data() + m_lTime, *const pB = m_aWaves[1].data() + m_lTime;
    const TPickUp aPickUps[2] = { m_aPickUps[0], m_aPickUps[1] }, aOld[2] = { m_aOldPickUps[0], m_aOldPickUps[1] };
    float fShare = m_Values.Share();
    const float fShareStep = m_Values.ShareStep();
    TFloat4 avCoeffs[6], avSteps[6];
    for (size_t k = 0; k < 6; ++k) {
        avCoeffs[k] = TFloat4{ m_aCoeffs[2 * k], m_aCoeffs[2 * k + 1] };
        avSteps[k] = TFloat4{ m_aCoeffSteps[2 * k], m_aCoeffSteps[2 * k + 1] };
    }
    TFloat4 v1 = Pair(m_afPast[0]), v2 = Pair(m_afPast[1]);
    CMovingWrite toA, toB;

    for (long i = 0; i < piece.m_lFrames; ++i) {
        const int32_t iCell = piece.m_aCells[i];
        const float f = piece.m_aFractions[i], fIn = piece.m_aIn[i];
        toA.Add(pA + i, iCell, 1.0f + f, piece.m_aSlopes[0][i], fIn);
        // The second wave counts from the other end, so the place is mirrored. Position 12.25 is
        // cell 12 with offset 1.25 in the first wave, and cell iFarthest - 12 with offset 1.75
        // here.
        toB.Add(pB + i, iFarthest - iCell, 2.0f - f, piece.m_aSlopes[1][i], fIn);

        const TFloat4 vIn = { pA[i], pB[i], 0.0f, 0.0f };
        const TFloat4 v0 = (vIn - avCoeffs[1] * v2) - avCoeffs[0] * v1;
        const TFloat4 vOut = (avCoeffs[3] * v1 + avCoeffs[4] * v2 + avCoeffs[5] * vIn) + avCoeffs[2] * v0;
        v2 = v1;
        v1 = v0;
        // Crossed, as what leaves one wave returns in the other. Setting the cell rather than
        // adding to it also removes what an earlier run left in this memory.
        pB[i + lLength] = vOut[0];
        pA[i + lLength] = vOut[1];

        for (int c = 0; c < 2; ++c) {
            float fHeard = pA[i + aPickUps[c].m_lA] + pB[i + aPickUps[c].m_lB];
            if (MOVES) {
                const float fOld = pA[i + aOld[c].m_lA] + pB[i + aOld[c].m_lB];
                // A microphone doesn't travel to its new cell; the new place fades in over the
                // old. With 0.8 at the old one, 0.4 at the new one and a share of 0.25, 0.7 is
                // heard.
                fHeard = fOld + fShare * (fHeard - fOld);
            }
            piece.m_aHeard[c][i] = fHeard;
        }
        if (MOVES) {
            fShare += fShareStep;
            for (int k = 0; k < 6; ++k)
                avCoeffs[k] += avSteps[k];
        }
    }
    for (float* p : { pA + lLength, pB + lLength })
        Vec::Clip(p, -kLoudest, kLoudest, p, Vec::TLen(piece.m_lFrames));
    for (size_t i = 0; i < 2; ++i) {
        m_afPast[0][i] = v1[int(i)];
        m_afPast[1][i] = v2[int(i)];
    }
    m_lTime += piece.m_lFrames;
}

// The m_lLength cells ahead are enough: those behind have been used, and Run sets later ones
// before it reads them. Source and target may overlap, which a forward copy to a lower address
// allows.
void CIntWriteWaveGuide::Rewind()
{
    for (CAlignedBuffer<float>& wave : m_aWaves)
        std::copy_n(wave.data() + m_lTime, m_lLength, wave.data());
    m_lTime = 0;
}

void CIntWriteWaveGuide::Process()
{
    if (m_lLength < CMovingWrite::kCells + 2)
        return;
    const long lFrames = m_pProcData.m_lFrames;
    for (long lDone = 0; lDone < lFrames;) {
        // Asks for room for a full piece, as the real size isn't known yet. So m_lTime is at most
        // 448 when Run starts, and its last write is at most to cell 448 + 63 + 1024 = 1535 of
        // 1537.
        if (m_lTime + kPiece > kRun)
            Rewind();
        TPiece piece;
        // A line may outlast the block. m_lLineLeft then carries the rest into the next one, and
        // the filters aren't designed again before it is used up.
        if (m_lLineLeft == 0) {
            const long lLine = m_Values.Begin(kPiece);
            if (m_Values.Starts())
                for (long i = 0; i < 2; ++i) {
                    m_aOldPickUps[i] = m_aPickUps[i];
                    m_aPickUps[i] = PickUp(i);
                }
            if (m_Values.Starts() || m_Values.Moves())
                DesignFilters(lLine);
            m_lLineLeft = m_Values.Moves() ? lLine : 0;
        }
        piece.m_lFrames = std::min(lFrames - lDone, m_lLineLeft > 0 ? m_lLineLeft : kPiece);
        Prepare(piece, lDone);
        if (m_Values.Moves())
            Run<true>(piece);
        else
            Run<false>(piece);
        for (size_t c = 0; c < 2; ++c) {
            const float fLevel = m_Values.Value(kLevel + c), fStep = m_Values.Step(kLevel + c);
            if (float* const pOut = m_apOutputs[c] ? m_apOutputs[c] + lDone : nullptr)
                for (int32_t i = 0; i < int32_t(piece.m_lFrames); ++i)
                    pOut[i] += (fLevel + fStep * float(i)) * piece.m_aHeard[c][i];
        }
        // Comes after the last use of Value and Step, which describe the piece from its first
        // frame on.
        m_Values.End(piece.m_lFrames);
        if (m_lLineLeft > 0) {
            m_lLineLeft -= piece.m_lFrames;
            // Follows the steps that Run took on its own copy. The last piece of a line lands on
            // the target itself, so that rounding errors don't add up.
            for (size_t k = 0; k < m_aCoeffs.size(); ++k)
                m_aCoeffs[k] =
                    m_lLineLeft > 0 ? m_aCoeffs[k] + float(piece.m_lFrames) * m_aCoeffSteps[k] : m_aCoeffTargets[k];
        }
        lDone += piece.m_lFrames;
    }
}
}
