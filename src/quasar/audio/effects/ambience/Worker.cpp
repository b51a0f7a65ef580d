/*
 * Runs a reverb whose delay lines share one ring of samples, eight lines to a row. At its place,
 * each line reads what the line ahead has written and overwrites it with its own filtered output,
 * so its delay is the gap between the two. process() cuts a block into chunks; for each it empties
 * old samples where needed, runs the rows in order and moves the places on. setPlan() comes before
 * filterChange(), which works on the plan's rows.
 */
#include "quasar/audio/effects/ambience/Worker.h"
#include "dsp/blocks/delay/DelayLine.h"
#include <algorithm>
#include <iterator>

namespace QuasarAudioLib2 {

static constexpr float kLongestMeanLine = 192.0f; // ms

// A mean line of 192 ms is 9216 frames at 48000 Hz. The extra kMaxFrames behind the capacity are
// what unused lanes read and write.
Worker::Worker(float fSampleRate)
    : m_iCapacity(int(fSampleRate * kLongestMeanLine * float(kMaxLines) / 1000.0f + 1.0f)),
      m_Ring(size_t(m_iCapacity) + kMaxFrames)
{}

void Worker::setPlan(const Plan& plan)
{
    m_iRows = plan.m_iRows;
    m_iLength = plan.m_iLength;
    m_iFramesAtOnce = plan.m_iFramesAtOnce;
    m_iLongestGap = 0;
    for (int p = 0; p < kLanes * m_iRows; ++p) {
        const bool bLine = plan.m_aiPositions[p] >= 0;
        m_aiPlaces[p] = bLine ? plan.m_aiPositions[p] : m_iCapacity; // behind the ring, and it stays there
        // A gap of 0 keeps EmptyAhead() away from unused lanes.
        m_aiGaps[p] = bLine ? plan.m_aiGaps[p] : 0;
        m_iLongestGap = std::max(m_iLongestGap, m_aiGaps[p]);
    }
    for (int r = 0; r < m_iRows; ++r) {
        m_aRows[r].m_vMix = Load8(plan.m_afMix + kLanes * r);
        m_aRows[r].m_vLeft = Load8(plan.m_afLeft + kLanes * r);
        m_aRows[r].m_vRight = Load8(plan.m_afRight + kLanes * r);
    }
    // Steps of a running filter change were worked out for the old rows, so the change ends here.
    m_iFilterFrames = 0;
    clear();
    // Moves nothing, but finds the distance to the ring's end for the new places, which
    // FramesAtOnce() needs.
    Advance(0);
}

// Only the filter states are zeroed here. The ring keeps its old samples, and EmptyAhead() wipes
// them just before they would be read.
void Worker::clear()
{
    m_iSinceCleared = 0;
    for (Row& row : m_aRows)
        std::fill_n(row.m_avStates, std::size(row.m_avStates), TFloat8{});
}

// A change starts from the present values, even in the middle of another one, so nothing jumps.
// With iFrames below 1 the new values hold at once.
void Worker::filterChange(const FilterRow* pRows, float fAllPass, int iFrames)
{
    m_iFilterFrames = std::max(iFrames, 0);
    if (iFrames < 1)
        m_fAllPass = fAllPass;
    else
        m_fAllPassStep = (fAllPass - m_fAllPass) / float(iFrames);
    for (int r = 0; r < m_iRows; ++r)
        for (int k = 0; k < kNumFilterValues; ++k) {
            TFloat8& v = m_aRows[r].m_Filter.m_av[k];
            if (iFrames < 1)
                v = pRows[r].m_av[k];
            else
                m_aRows[r].m_Step.m_av[k] = (pRows[r].m_av[k] - v) / float(iFrames);
        }
}

void Worker::gainChange(float fIn, float fOut, int iFrames)
{
    m_iGainFrames = std::max(iFrames, 0);
    if (iFrames < 1) {
        m_fIn = fIn;
        m_fOut = fOut;
        return;
    }
    m_fInStep = (fIn - m_fIn) / float(iFrames);
    m_fOutStep = (fOut - m_fOut) / float(iFrames);
}

// A chunk may not outrun the plan's limit, the ring's end or a filter change. Above four frames it
// is cut to a multiple of four: 23 become 20, and the other 3 follow in a later chunk.
int Worker::FramesAtOnce(int iFrames) const
{
    iFrames = std::min({ iFrames, m_iFramesAtOnce, m_iToEnd });
    if (m_iFilterFrames > 0)
        iFrames = std::min(iFrames, m_iFilterFrames);
    return iFrames > 4 ? iFrames & ~3 : iFrames;
}

// After a clear, each line meets old samples until it gets to where the next one began
void Worker::EmptyAhead(int iFrames)
{
    // With a gap of 10 and 8 frames since the clear, a chunk of 4 has two old samples ahead; the
    // two after them are the next line's new output and must stay.
    for (int p = 0; p < kLanes * m_iRows; ++p)
        if (const int iOld = std::min(m_aiGaps[p] - m_iSinceCleared, iFrames); iOld > 0)
            std::fill_n(m_Ring.data() + m_aiPlaces[p], iOld, 0.0f);
    m_iSinceCleared += iFrames;
}

void Worker::Advance(int iFrames)
{
    int iLast = 0;
    for (int p = 0; p < kLanes * m_iRows; ++p) {
        const int iPlace = m_aiPlaces[p], iNext = iPlace + iFrames;
        // One subtraction is enough, as a chunk ends at the ring's end at the latest. In a ring of
        // 1009 frames, place 1005 plus 4 becomes 0.
        const int iWrapped = iNext >= m_iLength ? iNext - m_iLength : iNext;
        // Places of real lines stay below m_iLength, so a place equal to m_iCapacity marks an
        // unused lane.
        m_aiPlaces[p] = iPlace == m_iCapacity ? iPlace : iWrapped;
        iLast = std::max(iLast, iPlace == m_iCapacity ? 0 : iWrapped);
    }
    m_iToEnd = m_iLength - iLast;
}

// iAt is where the chunk begins within the block. A row finishes all its frames before the next
// one starts, so a line with a gap shorter than the chunk needs its source in an earlier row.
template <bool bRamp> void Worker::Run(int iFrames, Block& block, int iAt)
{
    const float fAllPassStep = bRamp ? m_fAllPassStep : 0.0f;
    for (int r = 0; r < m_iRows; ++r) {
        Row& row = m_aRows[r];
        FilterRow c = row.m_Filter;
        TFloat8 s1 = row.m_avStates[0], s2 = row.m_avStates[1], s3 = row.m_avStates[2];
        const TFloat8 vMix = row.m_vMix, vLeft = row.m_vLeft, vRight = row.m_vRight;
        TFloat8 vAllPass = Splat8(m_fAllPass), vAllPassIn = 1.0f - vAllPass * vAllPass;
        const auto step = [&](TFloat8 x, int i) {
            if constexpr (bRamp) {
                vAllPass += fAllPassStep;
                vAllPassIn = 1.0f - vAllPass * vAllPass;
                for (int k = 0; k < kNumFilterValues; ++k)
                    c.m_av[k] += row.m_Step.m_av[k];
            }
            x = x < 1.0f ? x : Splat8(1.0f);
            x = x > -1.0f ? x : Splat8(-1.0f);
            // The output is tapped before the input is added, so new sound is heard only after it
            // has travelled through a line.
            block.m_avLeft[i] += vLeft * x;
            block.m_avRight[i] += vRight * x;
            // Lane l is paired with lane l + 4. With mixes of 1 and -1, the pair 0.6 and 0.2
            // becomes 0.8 and -0.4: twice the energy, which the planner's filter gains make up
            // for.
            const TFloat8 vPartner = __builtin_shufflevector(x, x, 4, 5, 6, 7, 0, 1, 2, 3);
            TFloat8 y = (x + block.m_avIn[i] + vMix * vPartner) * c.m_av[kGain1];
            // Each shelf forms its output from the old state before updating it. That is why the
            // factor here is the sum of zero and pole.
            const TFloat8 y1 = (y + c.m_av[kZeroPole1] * s1) * c.m_av[kGain2];
            s1 = y + c.m_av[kPole1] * s1;
            const TFloat8 z = y1 + c.m_av[kZeroPole2] * s2;
            s2 = y1 + c.m_av[kPole2] * s2;
            // A first-order all-pass. With a coefficient of 0.5, an impulse of 1 comes out as
            // -0.5, 0.75, 0.375 and so on.
            const TFloat8 vOut = s3 - vAllPass * z;
            s3 = vAllPassIn * z + vAllPass * s3;
            return vOut;
        };

        float* ap[kLanes];
        for (int l = 0; l < kLanes; ++l)
            ap[l] = m_Ring.data() + m_aiPlaces[kLanes * r + l];
        int i = 0;
        // Four frames of all eight lines are loaded before any is stored. Lines in one row that
        // are less than four frames apart would miss each other's output, so the plan keeps chunks
        // shorter for them.
        for (; i + 4 <= iFrames; i += 4) {
            TFloat8 av[4];
            for (int l = 0; l < 4; ++l)
                av[l] = Join8(Load4(ap[l] + i), Load4(ap[l + 4] + i));
            Transpose4(av);
            for (int k = 0; k < 4; ++k)
                av[k] = step(av[k], iAt + i + k);
            Transpose4(av);
            for (int l = 0; l < 4; ++l) {
                Store4(ap[l] + i, __builtin_shufflevector(av[l], av[l], 0, 1, 2, 3));
                Store4(ap[l + 4] + i, __builtin_shufflevector(av[l], av[l], 4, 5, 6, 7));
            }
        }
        for (; i < iFrames; ++i) {
            const TFloat8 v = step(
                TFloat8{ ap[0][i], ap[1][i], ap[2][i], ap[3][i], ap[4][i], ap[5][i], ap[6][i], ap[7][i] }, iAt + i);
            for (int l = 0; l < kLanes; ++l)
                ap[l][i] = v[l];
        }
        row.m_avStates[0] = s1;
        row.m_avStates[1] = s2;
        row.m_avStates[2] = s3;
        if constexpr (bRamp)
            row.m_Filter = c;
    }
    // Every row has to start from the same coefficient, so it moves on only after the last row.
    m_fAllPass += fAllPassStep * float(iFrames);
}

// iFrames may be at most kMaxFrames, the size of the local buffers. Outputs are written after all
// input has been read, so they may share its memory.
void Worker::process(int iFrames, const float* pInLeft, const float* pInRight, float* pOutLeft, float* pOutRight)
{
    Block block;
    alignas(32) float afOut[kMaxFrames];
    for (int i = 0; i < iFrames; ++i) {
        // NaN would go round for ever. Samples above full scale are clipped when they are read
        const float a = BoundedSample(m_fIn * pInLeft[i]), b = BoundedSample(m_fIn * pInRight[i]);
        // Left goes to lanes 0 to 3 and right to 4 to 7, so each pair of lines takes in both
        // sides.
        block.m_avIn[i] = TFloat8{ a, a, a, a, b, b, b, b };
        block.m_avLeft[i] = block.m_avRight[i] = TFloat8{};
        if (m_iGainFrames > 0) {
            --m_iGainFrames;
            m_fIn += m_fInStep;
            m_fOut += m_fOutStep;
        }
        afOut[i] = m_fOut;
    }
    for (int iDone = 0; iDone < iFrames;) {
        const int n = FramesAtOnce(iFrames - iDone);
        if (m_iSinceCleared < m_iLongestGap)
            EmptyAhead(n);
        if (m_iFilterFrames > 0) {
            Run<true>(n, block, iDone);
            // A chunk is never longer than what is left of the change, so the count ends at
            // exactly 0.
            m_iFilterFrames -= n;
        } else {
            Run<false>(n, block, iDone);
        }
        Advance(n);
        iDone += n;
    }
    for (int i = 0; i < iFrames; ++i) {
        pOutLeft[i] = Sum8(block.m_avLeft[i]) * afOut[i];
        pOutRight[i] = Sum8(block.m_avRight[i]) * afOut[i];
    }
}

} // namespace QuasarAudioLib2
