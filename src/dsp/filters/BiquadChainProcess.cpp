/*
 * Filters the blocks on the audio thread and moves the coefficients from one design to the next.
 * Process cuts a block into pieces; for each, RunPiece lets Prepare choose the goals of changed
 * bands and Advance work out the coefficients at the piece's end. RunChannels then puts up to
 * eight running bands at once into the lanes of a pass: SetUpPass loads coefficients and states,
 * RunBands runs the pass and stores the states back. While all bands rest, the single-precision
 * passes stay loaded and the preparation is skipped.
 */
#include "dsp/filters/BiquadChain.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <utility>

inline namespace vxdsp {

void CBiquadChain::TBand::ClearStates()
{
    std::fill(m_vZ1.begin(), m_vZ1.end(), 0.0);
    std::fill(m_vZ2.begin(), m_vZ2.end(), 0.0);
}

// The bilinear transform of (high s^2 + band k s + low) / (s^2 + k s + 1), whose corner s = 1 lies at the tangent g
CBiquadChain::TRunCoeffs CBiquadChain::CoeffsOf(const TShape& shape)
{
    // Corner and damping are logarithms, so equal steps are equal ratios. With both at 0, a low
    // gain of 1 and the other gains 0, g = gk = 1 and dNorm = 1/3, which gives { 1/3, 2/3, 8/9, 2,
    // 4/3, 1 }.
    const double g = std::exp2(shape.m_dCorner), gk = g * std::exp2(shape.m_dDamping), dNorm = 1.0 / (1.0 + gk + g * g);
    const double dThrough = dNorm * (shape.m_dLow * g * g + shape.m_dHigh + shape.m_dBand * gk);
    const double dBackSum = 4.0 * g * g * dNorm, dInSum = (shape.m_dLow - dThrough) * dBackSum;
    return { { dThrough, dInSum - 2.0 * (dThrough - shape.m_dBand) * gk * dNorm, dInSum, 2.0 * gk * dNorm + dBackSum,
               dBackSum, 1.0 } };
}

// The denominator's 1 - a1 + a2 and 1 - a2; 1 + a1 + a2 is a coefficient itself, a[4]
static double AtTop(const double* a) { return 4.0 - 2.0 * a[3] + a[4]; }
static double Between(const double* a) { return a[3] - a[4]; }

CBiquadChain::TShape CBiquadChain::ShapeOf(const TRunCoeffs& coeffs)
{
    // Undoes CoeffsOf: a[4] / dTop is g^2, and a[0] + a[2] / a[4] is the gain at 0 Hz. The
    // logarithms and divisions need a[4], dTop and dBetween above 0, which AreFar has checked
    // before Prepare calls this.
    const double* const a = coeffs.m_a;
    const double dTop = AtTop(a), dBetween = Between(a);
    return { 0.5 * std::log2(a[4] / dTop), std::log2(2.0 * dBetween / std::sqrt(a[4] * dTop)), a[0] + a[2] / a[4],
             a[0] - (a[2] - a[1]) / dBetween, a[0] + (a[2] - 2.0 * a[1]) / dTop };
}

// True: the corners are more than dRatio apart
bool CBiquadChain::AreFar(const TRunCoeffs& a, const TRunCoeffs& b, double dRatio)
{
    const auto isFilter = [](const double* p) { return p[4] > 1e-12 && AtTop(p) > 1e-12 && Between(p) > 1e-12; };
    // The square of a corner's tangent is a[4] / AtTop; multiplying crosswise compares two of them
    // without dividing. Tangents of 0.1 and 0.25 have a squared ratio of 6.25, which is above 2 *
    // 2, so they are far apart for a dRatio of 2.
    const double dA = a.m_a[4] * AtTop(b.m_a), dB = b.m_a[4] * AtTop(a.m_a);
    return isFilter(a.m_a) && isFilter(b.m_a) && std::max(dA, dB) > dRatio * dRatio * std::min(dA, dB);
}

void CBiquadChain::TBand::Advance(long lFrames)
{
    // The share of what is left, not of the whole way: with 96 frames left and pieces of 32 it is
    // 1/3, 1/2 and 1, which makes equal steps. The last step takes the goal itself, so no rounding
    // error remains.
    const double dShare = m_lLeft > lFrames ? double(lFrames) / double(m_lLeft) : 1.0;
    const auto go = [dShare](double& dFrom, double dTo) { dFrom += dShare * (dTo - dFrom); };
    m_lLeft = std::max(m_lLeft - lFrames, 0L);
    if (dShare == 1.0) {
        m_To = m_Goal;
    } else if (m_bFar) {
        go(m_Shape.m_dCorner, m_GoalShape.m_dCorner);
        go(m_Shape.m_dDamping, m_GoalShape.m_dDamping);
        go(m_Shape.m_dLow, m_GoalShape.m_dLow);
        go(m_Shape.m_dBand, m_GoalShape.m_dBand);
        go(m_Shape.m_dHigh, m_GoalShape.m_dHigh);
        m_To = CoeffsOf(m_Shape);
    } else {
        m_To = m_From;
        for (int i = 0; i < 6; ++i)
            go(m_To.m_a[i], m_Goal.m_a[i]);
    }
}

// The first-order and second-order forms of a pass are one filter: its sections change with its slope
static bool IsSameFilter(long lTypeA, long lTypeB)
{
    const auto Family = [](long l) { return l == eBQLowPass1 ? eBQLowPass : l == eBQHighPass1 ? eBQHighPass : l; };
    return Family(lTypeA) == Family(lTypeB);
}

// Takes the band's newest design and decides where its coefficients go in this block. False: the band does nothing.
bool CBiquadChain::Prepare(TBand& band, bool bReset)
{
    const long lFrames = long(m_pProcData.m_lFrames);
    if (band.m_lLeft > 0 && !bReset && (band.m_bFades || !band.IsChanged())) { // a fade goes on to its end
        band.m_From = band.m_To;
        return true;
    }
    const TDesign& design = band.m_Design.Latest();
    const TCoreCoeffs& c = design.m_Coeffs;
    // For low frequencies a1 nears -2 and a2 nears 1, so these sums are small; formed in double
    // precision, they keep digits in float that a1 and a2 would lose. With direct = 0, b = 1/3,
    // 2/3, 1/3, a1 = 0 and a2 = 1/3, the target has the same six values as the example in
    // CoeffsOf.
    const double dBack1 = 2.0 + c.a1, dBackSum = 1.0 + c.a1 + c.a2;
    const TRunCoeffs target = { { c.direct + c.b0, c.b1 - c.a1 * c.b0, c.b1 + c.b2 - (c.a1 + c.a2) * c.b0, dBack1,
                                  dBackSum, 1.0 } };
    const bool bAudible = (band.m_bWasActive = band.m_bActive) && !design.m_bIdentity;
    const bool bWasOff = band.m_eMode == kOff, bWasSilent = band.m_eMode == kSilent;
    TRunCoeffs& from = band.m_From;
    TRunCoeffs& to = band.m_To;
    band.m_bMoves = band.m_bFades = band.m_bFar = false;

    if (bReset || !m_bInterpolate) {
        if (bReset || bWasOff)
            band.ClearStates();
        if (bReset) {
            // The values from Prime are taken out here, so a later reset starts from zero again.
            band.m_vZ1[0] = band.m_dPrime1.Exchange(0.0);
            band.m_vZ2[0] = band.m_dPrime2.Exchange(0.0);
        }
        from = to = target;
        band.m_eMode = bAudible ? kOn : kOff;
        band.m_lRunningType = design.m_lType;
    } else if (bWasOff || bWasSilent) { // fades in from the plain input, or from silence
        if (bWasOff && !bAudible)
            return false;
        band.ClearStates();
        // The new denominator is there from the start and only the input side moves: a through
        // gain of 1 with no other input terms is the plain input, 0 is silence.
        from = { { bWasOff ? 1.0 : 0.0, 0.0, 0.0, dBack1, dBackSum, 1.0 } };
        to = bAudible ? target : TRunCoeffs{ { 1.0, 0.0, 0.0, dBack1, dBackSum, 1.0 } };
        band.m_eMode = bAudible ? kOn : kOff;
        band.m_lRunningType = design.m_lType;
    } else {
        from = to;
        if (bAudible && IsSameFilter(design.m_lType, band.m_lRunningType)) {
            to = target;
            band.m_lRunningType = design.m_lType;
        } else { // the old response fades out to the plain input, or to silence
            // With m_a[5] at 0 nothing of the filter's own response is left, and m_a[0] decides
            // between plain input and silence. After kSilent, the next Prepare once the fade has
            // ended brings the new type in.
            to.m_a[0] = bAudible ? 0.0 : 1.0;
            to.m_a[5] = 0.0;
            band.m_eMode = bAudible ? kSilent : kOff;
        }
    }
    band.m_bMoves = !std::equal(from.m_a, from.m_a + 5, to.m_a);
    // m_a[5] differs only in a fade-out. A fade-in counts as a move, so a newer design can still
    // take over before its end.
    band.m_bFades = from.m_a[5] != to.m_a[5];
    band.m_Goal = to;
    // The corner of a shelf moves with its gain, for which a straight line is the softest way
    const double dFar =
        IsSameFilter(design.m_lType, eBQLowPass) || IsSameFilter(design.m_lType, eBQHighPass) ? 2.0 : 16.0;
    if (band.m_bMoves && !band.m_bFades && AreFar(from, to, dFar)) {
        band.m_bFar = true;
        band.m_Shape = ShapeOf(from);
        band.m_GoalShape = ShapeOf(to);
    }
    // With a glide time of 480 frames and blocks of 128 a move takes 480 frames; without a glide
    // time it fills the block. A redirected move takes at least as long as the old one had left.
    band.m_lLeft = band.m_bMoves || band.m_bFades ? std::max({ band.m_lGlide.Get(), band.m_lLeft, lFrames }) : 0;
    return bAudible || band.m_bMoves || band.m_bFades;
}

// The running band number lBand; null: this channel has fewer
CBiquadChain::TBand* CBiquadChain::Running(long lChannel, long lBand) const
{
    const long lColumn = Column(lChannel);
    return lBand < m_vNumRunning[lColumn] ? m_vRunning[lColumn * m_lNumBands + lBand] : nullptr;
}

template <class T>
void CBiquadChain::SetUpPass(TBiquadPass<T>& pass, long lChannel, long lChannels, long lFirst, long lCount)
{
    using P = TBiquadPass<T>;
    pass.m_lChannels = lChannels;
    pass.m_lSections = lCount;
    pass.m_eRamp = P::kSettled;
    const auto fill = [](auto& aLanes, T value) { std::fill(std::begin(aLanes), std::end(aLanes), value); };
    for (int i = 0; i < P::kNumCoeffs; ++i) { // lanes without a band pass on
        fill(pass.m_aTo[i], T(i == P::kThrough || i == P::kGain));
        fill(pass.m_aStep[i], T(0));
    }
    fill(pass.m_aZ1, T(0));
    fill(pass.m_aSum, T(0));

    const double dPerFrame = 1.0 / double(m_lPiece);
    const auto turned = [](const TBand& band) { // factor by which the square of the frequency changes
        const double dFrom = band.m_From.m_a[P::kBackSum], dTo = band.m_To.m_a[P::kBackSum];
        return band.m_bMoves && dFrom > 0.0 && dTo > 0.0 ? dTo / dFrom : 1.0;
    };
    for (long c = 0; c < lChannels; ++c) {
        const size_t uState = m_lNumColumns > 1 ? 0 : size_t(lChannel + c);
        for (long s = 0; s < lCount; ++s) {
            const TBand* pBand = Running(lChannel + c, lFirst + s);
            // Running bands are packed without gaps, so the first null ends the channel; its other
            // lanes keep the neutral values from above.
            if (!pBand)
                break;
            const long l = P::Lane(lChannels, c, s);
            for (int i = 0; i < P::kNumCoeffs; ++i)
                pass.m_aTo[i][l] = T(pBand->m_To.m_a[i]);
            if (pBand->m_bMoves || pBand->m_bFades) {
                const double dTurned = turned(*pBand);
                // A pass has one kind of ramp for all its lanes, so the most demanding band
                // decides; std::max relies on the order of the enumerators.
                pass.m_eRamp = std::max(pass.m_eRamp, dTurned < 0.98 || dTurned > 1.02 ? P::kFarMoves
                                                      : pBand->m_bFades                ? P::kGainMoves
                                                                                       : P::kCoeffsMove);
                // Counted back from the end: from 0.2 to 0.6 in 32 frames the step is -0.0125, and
                // 32 steps added to the end value give the start.
                for (int i = 0; i < P::kNumCoeffs; ++i)
                    pass.m_aStep[i][l] = T((pBand->m_From.m_a[i] - pBand->m_To.m_a[i]) * dPerFrame);
            }
            pass.m_aZ1[l] = T(pBand->m_vZ1[uState]);
            // The pass works with z1 + z2 in place of z2; RunBands takes them apart again.
            pass.m_aSum[l] = T(pBand->m_vZ1[uState] + pBand->m_vZ2[uState]);
        }
    }
    if (pass.m_eRamp == P::kSettled || pass.m_eRamp == P::kFarMoves)
        return;
    fill(pass.m_aMore, T(0));
    for (long c = 0; c < lChannels; ++c)
        for (long s = 0; s < lCount; ++s)
            if (const TBand* pBand = Running(lChannel + c, lFirst + s)) { // P::SumAt in equal shares for each frame
                const long l = P::Lane(lChannels, c, s);
                const double dTurned = turned(*pBand), dMore = dPerFrame * (dTurned - 1.0) / (dTurned + 1.0);
                pass.m_aMore[l] = T(dMore);
                // The arrays decay to pointers in this list, so the additions change the pass
                // itself. Both terms get the same amount, which leaves their difference, 1 - a2
                // for the end values, as it was.
                for (auto& a : { pass.m_aTo, pass.m_aStep }) {
                    const T rest = T(dMore) * (a[P::kBack1][l] - a[P::kBackSum][l]);
                    a[P::kBack1][l] += rest;
                    a[P::kBackSum][l] += rest;
                }
            }
}

template <class T>
void CBiquadChain::RunBands(TBiquadPass<T>& pass, long lChannel, long lChannels, long lFirst, long lCount)
{
    pass.m_lFrames = m_lPiece;
    for (long c = 0; c < lChannels; ++c) {
        const size_t uChannel = size_t(lChannel + c);
        // The first bands read the input, later ones the output that the pass before has just
        // written; this puts them in series.
        pass.m_apIn[c] = (lFirst ? m_vOutputs[uChannel] : m_vInputs[uChannel]) + m_lFirst;
        pass.m_apOut[c] = m_vOutputs[uChannel] + m_lFirst;
    }
    pass.Run();
    for (long c = 0; c < lChannels; ++c) {
        const size_t uState = m_lNumColumns > 1 ? 0 : size_t(lChannel + c);
        for (long s = 0; s < lCount; ++s) {
            TBand* pBand = Running(lChannel + c, lFirst + s);
            if (!pBand)
                break;
            const long l = TBiquadPass<T>::Lane(lChannels, c, s);
            const bool bSound = std::isfinite(pass.m_aZ1[l] + pass.m_aSum[l]); // NaN and infinity would stay for ever
            pBand->m_vZ1[uState] = bSound ? pass.m_aZ1[l] : 0.0;
            pBand->m_vZ2[uState] = bSound ? double(pass.m_aSum[l]) - double(pass.m_aZ1[l]) : 0.0;
            // A pass in m_vPasses still holds the bad states, so it must be loaded again with the
            // cleared ones.
            if (!bSound)
                m_lPassChannels = -1;
        }
    }
}

void CBiquadChain::RunChannels(long lChannel, long lChannels, bool bDouble, bool bSettled)
{
    const auto Count = [&](long c) { return m_vNumRunning[Column(lChannel + c)]; };
    const long lBands = std::max(Count(0), Count(lChannels - 1));
    // The coefficients of eight moving bands in double precision would not fit the registers
    const auto Moves = [](const TBand* pBand) { return pBand && (pBand->m_bMoves || pBand->m_bFades); };
    // 11 running bands are split into 8 and 3, or into 4, 4 and 3 when double precision and a
    // moving band come together.
    const long lMost = bDouble && std::any_of(m_vRunning.begin(), m_vRunning.end(), Moves) ? 4 : 8;
    for (long lFirst = 0; lFirst < lBands; lFirst += lMost) {
        const long lCount = std::min(lBands - lFirst, lMost);
        if (bDouble) {
            TBiquadPass<double> pass;
            SetUpPass(pass, lChannel, lChannels, lFirst, lCount);
            RunBands(pass, lChannel, lChannels, lFirst, lCount);
            continue;
        }
        TBiquadPass<float>& pass = m_vPasses[lChannel * PassesPerChannel() + lFirst / lMost];
        if (!bSettled)
            SetUpPass(pass, lChannel, lChannels, lFirst, lCount);
        RunBands(pass, lChannel, lChannels, lFirst, lCount);
    }
}

bool CBiquadChain::IsIdle() const
{
    return !m_bResetPending && std::all_of(m_vBands.begin(), m_vBands.end(),
                                           [](const TBand& band) { return band.m_eMode == kOff && band.Rests(); });
}

void CBiquadChain::Process()
{
    if (m_pProcData.m_lFrames < 1 || (!m_bInterpolate && !m_lUsed))
        return;
    bool bReset = m_bResetPending.Take();
    for (m_lFirst = 0; m_lFirst < long(m_pProcData.m_lFrames); m_lFirst += m_lPiece) {
        m_lPiece = long(m_pProcData.m_lFrames) - m_lFirst;
        // Only the first piece resets, or each one would clear the states anew. RunPiece may
        // shorten m_lPiece: 100 frames with a far move run as 32, 32, 32 and 4.
        RunPiece(std::exchange(bReset, false));
    }
}

// Runs the rest of the block, or only its beginning while a band moves far
void CBiquadChain::RunPiece(bool bReset)
{
    static constexpr long kLine = 32;
    const bool bDouble = m_bDouble;
    // Double precision does not use m_vPasses, so -1 makes the next block in single precision load
    // them from the bands' states.
    const long lChannels = m_lNumActiveChannels, lOld = std::exchange(m_lPassChannels, bDouble ? -1 : lChannels);
    const bool bSettled = !bReset && lOld == lChannels &&
                          std::all_of(m_vBands.begin(), m_vBands.end(), [](const TBand& band) { return band.Rests(); });
    // One changed band is enough to rebuild all lists. Resting bands skip Prepare and are listed
    // if they are on.
    for (long k = 0; k < m_lNumColumns && !bSettled; ++k) {
        long lRunning = 0;
        for (long b = k * m_lNumBands; b < (k + 1) * m_lNumBands; ++b)
            if (TBand& band = m_vBands[b]; !bReset && band.Rests() ? band.m_eMode == kOn : Prepare(band, bReset))
                m_vRunning[k * m_lNumBands + lRunning++] = &band;
        m_vNumRunning[k] = lRunning;
    }
    if (!bSettled) {
        // Must follow Prepare, which sets m_bFar, and come before Advance, which needs the final
        // length. Coefficients are worked out anew for each piece's end, so short pieces follow
        // the curved path more closely.
        if (std::any_of(m_vBands.begin(), m_vBands.end(), [](const TBand& band) { return band.m_bFar; }))
            m_lPiece = std::min(m_lPiece, kLine);
        for (TBand& band : m_vBands)
            band.Advance(m_lPiece);
    }
    const auto Runs = [&](long c) { return c < lChannels && m_vNumRunning[Column(c)] > 0; };
    for (long c = 0, lStep; c < lChannels; c += lStep) {
        // Runs(c + 1) is false past the last channel, so three running channels are handled as 2
        // and 1.
        lStep = Runs(c) && Runs(c + 1) && TBiquadPass<float>::kMaxChannels > 1 ? 2 : 1;
        if (Runs(c))
            RunChannels(c, lStep, bDouble, bSettled);
        else
            Vec::Copy(m_vInputs[c] + m_lFirst, m_vOutputs[c] + m_lFirst, (unsigned long)m_lPiece);
    }
}

void CBiquadChain::Bypass()
{
    // Leaves the states, the designs and a pending reset as they are for the next Process.
    for (long c = 0; c < m_lNumActiveChannels; ++c)
        Vec::Copy(m_vInputs[c], m_vOutputs[c], (unsigned long)m_pProcData.m_lFrames);
}
}
