/*
 * Each input sample is added to a line of future output cells at a distance that the modulation
 * moves, and the output takes the cell that is due in the current frame. Process cuts the block
 * into pieces of at most kPiece frames, over which the glided settings run as straight lines. Run
 * first works out levels and positions for a piece, then the slopes from the position changes, and
 * only then writes and reads the line.
 */
#include "dsp/blocks/delay/IntWriteDelay.h"
#include "dsp/blocks/delay/MovingWrite.h"
#include "platform/Memory.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

CIntWriteDelay::CIntWriteDelay(CProcData& procData, long lLength)
    : CGen(procData), m_lLength(std::max(lLength, 1L) + CMovingWrite::kCells - 1), m_Line(size_t(m_lLength + kRun)),
      m_Values(long(0.02f * procData.m_fFs))
{
    SetLevel(1.0f);
}

void CIntWriteDelay::SetInput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pIn = In(pBuffer);
}

void CIntWriteDelay::SetOutput(long lIndex, float* pBuffer)
{
    if (lIndex == 0)
        m_pOut = Out(pBuffer);
}

void CIntWriteDelay::SetModulation(long lIndex, float* pBuffer)
{
    if (lIndex == 0 || lIndex == 1)
        m_apMod[lIndex] = In(pBuffer);
}

void CIntWriteDelay::Reset()
{
    m_Line.Clear();
    m_lTime = 0;
    m_bStarts = true;
    m_Values.Reset();
}

void CIntWriteDelay::TickleMemory() const { TickleMemoryRange(m_Line.data(), m_Line.size() * sizeof(float)); }

void CIntWriteDelay::SetInPosition(float fSamples)
{
    m_Values.Set(kPosition, std::clamp(fSamples, 0.0f, float(m_lLength - CMovingWrite::kCells)));
}

void CIntWriteDelay::SetAmpModAngle(float fDegrees)
{
    m_Values.Set(kSin, std::sin(fDegrees * float(M_PI / 180.0)));
    m_Values.Set(kCos, std::cos(fDegrees * float(M_PI / 180.0)));
}

void CIntWriteDelay::Run(long lFirst, long lFrames)
{
    const float *const pIn = m_pIn + lFirst, *const pMod0 = m_apMod[0] + lFirst, *const pMod1 = m_apMod[1] + lFirst;
    const auto line = [this](EValue e) {
        return [fFrom = m_Values.Value(e), fStep = m_Values.Step(e)](int32_t i) { return fFrom + fStep * float(i); };
    };
    const auto sine = line(kSin), cosine = line(kCos), position = line(kPosition), posDepth = line(kPosDepth),
               ampDepth = line(kAmpDepth), ampForm = line(kAmpForm), level = line(kLevel);
    // The four cells of a write end at iCell + 3, so this limit keeps them within the newest cell,
    // the one that is zeroed just before. With lLength 100, m_lLength is 103, the limit 99 and the
    // last cell 102.
    const float fLast = float(m_lLength - CMovingWrite::kCells);
    float aValues[kPiece], aPositions[kPiece + 1], aSlopes[kPiece]; // aPositions[0]: the last one of the piece before
    for (int32_t i = 0; i < int32_t(lFrames); ++i) {
        const float fMod = pMod0[i] * sine(i) + pMod1[i] * cosine(i);
        aPositions[i + 1] = std::min(std::max(position(i) + fMod * posDepth(i), 0.0f), fLast);
        // With an ampDepth of 0.125 a modulation of -1 leaves the level at 1, 0 gives 0.875 and 1
        // gives 0. An ampForm of 1 turns 0.875 into its square, about 0.766.
        const float fUp = fMod + 1.0f, fAmp = 1.0f - ampDepth(i) * fUp * fUp * fUp;
        aValues[i] = level(i) * pIn[i] * fAmp * (1.0f - ampForm(i) * (1.0f - fAmp));
    }
    // The first piece after a reset has no earlier position; taking its own first one makes the
    // speed 0 there.
    aPositions[0] = m_bStarts ? aPositions[1] : m_fLastPosition;
    m_fLastPosition = aPositions[lFrames];
    m_bStarts = false;
    for (long i = 0; i < lFrames; ++i)
        aSlopes[i] = CMovingWrite::Slope(aPositions[i + 1] - aPositions[i]);

    CMovingWrite write;
    float* const pLine = m_Line.data() + m_lTime;
    float* const pOut = m_pOut + lFirst;
    for (long i = 0; i < lFrames; ++i) {
        const int32_t iCell = int32_t(aPositions[i + 1]);
        pLine[i + m_lLength - 1] = 0.0f; // a new cell
        write.Add(pLine + i, iCell, 1.0f + aPositions[i + 1] - float(iCell), aSlopes[i], aValues[i]);
        pOut[i] += pLine[i];
    }
    m_lTime += lFrames;
}

void CIntWriteDelay::Process()
{
    if (!GetUsed())
        return;
    for (long lDone = 0; lDone < m_pProcData.m_lFrames;) {
        if (m_lTime + kPiece > kRun) {
            // Only m_lLength - 1 cells are still due, because Run zeroes the last one itself. The
            // move comes once m_lTime exceeds 448, so a full piece still fits behind it.
            std::copy_n(m_Line.data() + m_lTime, m_lLength - 1, m_Line.data());
            m_lTime = 0;
        }
        const long n = m_Values.Begin(std::min(long(m_pProcData.m_lFrames) - lDone, kPiece));
        Run(lDone, n);
        m_Values.End(n);
        lDone += n;
    }
}
}
