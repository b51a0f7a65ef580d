/*
 * Plans how slices fill their slots in the output: MakeInstructions() compares a slot's length
 * with the source it has and turns it into a list of pieces, each with a length, places in the
 * source and a decay. The feeder plays the list afterwards; no samples are touched here. Where one
 * piece leads into the next, the next must go on reading where the last has stopped. Lists that
 * end before their slot leave silence. The controls just store shares and seconds, which the next
 * list takes up.
 */
#include "analysis/stretch/SFSlice.h"
#include "params/CTRLMenu.h"
#include "params/ScaleControllers.h"
#include <algorithm>

inline namespace vxdsp {

static constexpr double kFadeSeconds = 0.01, kLoopFadeSeconds = 0.02;

CSFSlice::CSFSlice(eElasticAudioType eType, bool bFollow, unsigned uChannels, unsigned uMaxFrames)
    : CStretchFeeder(eType, bFollow, uChannels, uMaxFrames)
{
    NewController(std::make_unique<CCTRLMenuOnOff>("Fill Gaps", "FilGap", this), kFillGaps, 1.0f);
    NewDecayController();
    NewController(std::make_unique<CCTRLLinear>("Slice Length", "SlcLng", "%", 1.0f, 100.0f, 99, this, false, "%f", 0),
                  kSliceLength, 100.0f);
    SubClassConstructionFinished();
}

void CSFSlice::OnControlChange(long lIndex)
{
    const float fValue = propertyFloatValueWithCtrlIdx(int(lIndex));
    if (lIndex == kFillGaps)
        m_bFillGaps = fValue > 0.0f;
    else if (lIndex == kSliceLength)
        m_fSliceLength = 0.01f * fValue;
    else
        CStretchFeeder::OnControlChange(lIndex);
}

// With 1000 frames of source, a slot of 1499 goes to RepeatEnd() and one of 1500 to SwingEnd().
// Below that bound, the repeated end and its fade of at most a quarter slice still lie inside the
// slice. A shortened slice goes to Cut() even if gaps are to be filled.
void CSFSlice::MakeInstructions(TFeederSlot const& slot, float fDecay, CFeederInstructions& list)
{
    if (slot.Gap() <= 0 || !m_bFillGaps || m_fSliceLength < 1.0f)
        Cut(slot, list);
    else if (2 * slot.m_iLength < 3 * slot.Source())
        RepeatEnd(slot, fDecay, list);
    else
        SwingEnd(slot, fDecay, list);
}

// The slice ends early, or is followed by silence, and its last moment leads into the next one
void CSFSlice::Cut(TFeederSlot const& slot, CFeederInstructions& list) const
{
    const int S = slot.Source(), L = slot.m_iLength;
    const float fShare = m_fSliceLength;
    // The crossfade below would add the sound to itself here, with weights that together reach 1.5
    // in the middle.
    if (L == S && fShare >= 1.0f)
        return list.Add(kCopy, S, slot.m_iStart);
    // At 44100 Hz, a source of 1000 in a slot of 1500 with a share of 0.5 sounds for 500 frames:
    // 250 copied and 250 fading out, then 750 silent and 250 fading in.
    const int iSound = fShare < 1.0f ? int(fShare * float(std::min(S, L))) : std::min(S, L);
    const int iFade = std::min({ S / 2, Frames(kFadeSeconds), L / 2, iSound / 2 }), iRest = L - iSound;
    list.Add(kCopy, iSound - iFade, slot.m_iStart);
    const int iOut = slot.m_iStart + iSound - iFade;
    if (iRest >= iFade) {
        list.Add(kFadeOut, iFade, iOut);
        list.Add(kSilence, iRest - iFade);
        list.Add(kFadeIn, iFade, slot.m_iEnd - iFade);
    } else { // both fades are shorter than the piece that they share
        // The shape lets each fade last iFade of the iBoth frames. With iFade 100 and iRest 20 it
        // is 14400 / 10000 = 1.44, and 1 - 1.44 * x * x reaches 0 at x = 100 / 120.
        const int iBoth = iFade + iRest;
        list.Add(kCrossfade, iBoth, iOut, slot.m_iEnd - iBoth);
        if (iRest > 0)
            list.back().m_fShape = float(iBoth * iBoth) / float(iFade * iFade);
    }
}

void CSFSlice::RepeatEnd(TFeederSlot const& slot, float fDecay, CFeederInstructions& list) const
{
    const int S = slot.Source(), G = slot.Gap(), iFade = std::min(Frames(kLoopFadeSeconds), S / 4);
    const int iBack = std::min(G, Frames(kLoopFadeSeconds)); // frames in which the level returns
    list.Add(kCopy, S - iFade, slot.m_iStart);
    list.Add(kCrossfade, iFade, slot.m_iEnd - iFade, slot.m_iEnd - G - iFade, fDecay);
    list.Add(kCopy, G - iBack, slot.m_iEnd - G, 0, fDecay);
    // A decay of 0 stands for a rise: ApplyDecay() leads the gain evenly back to 1 by the end of
    // this piece.
    list.Add(kCopy, iBack, slot.m_iEnd - iBack, 0, 0.0f);
}

void CSFSlice::SwingEnd(TFeederSlot const& slot, float fDecay, CFeederInstructions& list) const
{
    static constexpr int kMaxSwings = 14;
    const int S = slot.Source(), iEnd = slot.m_iEnd;
    const int iFade = std::min(Frames(kLoopFadeSeconds), S / 4), iSwings = slot.m_iLength / S;
    // A swing takes 2 * (iFade + iHold) frames. At 44100 Hz, 1000 frames in a slot of 2505 give 2
    // swings, iFade 250, iHold 126 and iRest 1, by which the first copy grows: 751 + 1504 + 250 =
    // 2505.
    const int iHold = std::max((slot.Gap() / iSwings - 2 * iFade) / 2, 0);
    const int iRest = slot.Gap() - 2 * iSwings * (iFade + iHold); // what rounding leaves
    list.Add(kCopy, S - iFade + iRest, slot.m_iStart);
    for (int i = 0; i < std::min(iSwings, kMaxSwings); ++i) {
        list.Add(kCrossfadeReverse1, iFade, iEnd - iFade + (i ? 0 : iRest), iEnd, fDecay);
        const int iTurn = iEnd - iFade - iHold;
        list.Add(kCopyReverse, iHold, iEnd - iFade, 0, fDecay);
        list.Add(kCrossfadeReverse2, iFade, iTurn, iTurn - iFade, fDecay);
        list.Add(kCopy, iHold, iTurn, 0, fDecay);
    }
    const bool bEnough = iSwings > kMaxSwings; // silence follows
    list.Add(bEnough ? kFadeOut : kCopy, iFade, iEnd - iFade, 0, bEnough ? fDecay : 0.0f);
}

CSFStretch::CSFStretch(eElasticAudioType eType, bool bFollow, unsigned uChannels, unsigned uMaxFrames)
    : CStretchFeeder(eType, bFollow, uChannels, uMaxFrames)
{
    NewController(std::make_unique<CCTRLLinear>("Loop Length", "LpLngt", "%", 0.0f, 100.0f, 100, this, false, "%f", 0),
                  kLoopLength, 50.0f);
    NewDecayController();
    NewController(std::make_unique<CCTRLLinear>("Loop Offset", "LpOff", "ms", -100.0f, 0.0f, 100, this, false, "%f", 0),
                  kLoopOffset, 0.0f);
    SubClassConstructionFinished();
}

void CSFStretch::OnControlChange(long lIndex)
{
    const float fValue = propertyFloatValueWithCtrlIdx(int(lIndex));
    if (lIndex == kLoopLength)
        m_fLoopLength = 0.01f * fValue;
    else if (lIndex == kLoopOffset)
        m_fLoopOffsetSeconds = -0.001f * fValue;
    else
        CStretchFeeder::OnControlChange(lIndex);
}

void CSFStretch::MakeInstructions(TFeederSlot const& slot, float fDecay, CFeederInstructions& list)
{
    const int iOffset = std::min(Frames(double(m_fLoopOffsetSeconds)), slot.Source() / 2);
    // Looping begins at 1.3 times the source. The products have 64 bits because ten times a slot
    // of 1 << 29 frames exceeds an int.
    if (10 * int64_t(slot.m_iLength) >= 13 * int64_t(slot.Source()))
        Loop(slot, iOffset, fDecay, list);
    else
        Fit(slot, iOffset, list);
}

// A short gap: the slice's second half fades into itself, delayed by the gap
void CSFStretch::Fit(TFeederSlot const& slot, int iOffset, CFeederInstructions& list) const
{
    const int S = slot.Source() - iOffset, L = std::max(slot.m_iLength - iOffset, 0), G = slot.Gap();
    const int iEnd = slot.m_iEnd - iOffset;
    if (G <= 0) {
        const int iFade = G ? std::min({ S / 2, Frames(kFadeSeconds), L / 2 }) : 0;
        list.Add(kCopy, L - iFade, slot.m_iStart);
        list.Add(kCrossfade, iFade, slot.m_iStart + L - iFade, iEnd - iFade);
    } else {
        // Without an offset, 1000 frames in a slot of 1200 become a copy of 0 to 500, a fade from
        // 500 to 1000 into 300 to 800, and a copy of 800 to 1000.
        const int iHalf = S / 2;
        list.Add(kCopy, S - iHalf, slot.m_iStart);
        list.Add(kCrossfade, iHalf, iEnd - iHalf, iEnd - iHalf - G);
        list.Add(kCopy, G, iEnd - G);
    }
    list.Add(kCopy, iOffset, iEnd);
}

void CSFStretch::Loop(TFeederSlot const& slot, int iOffset, float fDecay, CFeederInstructions& list) const
{
    static constexpr int kMaxTurns = 29;
    const int S = slot.Source() - iOffset, iEnd = slot.m_iEnd - iOffset, G = slot.Gap();
    const int iFade = std::min(Frames(kLoopFadeSeconds), S), iTurn = std::min(iFade, G / 2);
    list.Add(kCopy, S - iFade, slot.m_iStart);
    list.Add(kFadeOut, iFade, iEnd - iFade);
    // A plain fade-in reads forwards, so the backwards one is a crossfade whose first gain is 0.
    list.Add(kCrossfadeReverse1, iTurn, iEnd - iFade, iEnd, fDecay);
    if (iTurn > 0)
        list.back().m_fGain1 = 0.0f;

    // At least one frame a pass keeps the loop moving at a Loop Length of 0. What 29 passes can't
    // fill becomes silence below.
    int iLeft = G - iTurn, iPass = std::max(int(m_fLoopLength * float(S)), 1);
    int iBackwards = iEnd - iTurn, iForwards = 0;
    bool bBackwards = true;
    for (int i = 0; i < kMaxTurns && iLeft > 0; ++i, bBackwards = !bBackwards) {
        iPass = std::min(iLeft, iPass);
        const bool bLast = iLeft <= iPass;
        const int iOver = std::min(iPass / 4, Frames(kLoopFadeSeconds)), iHold = iPass - iOver;
        const float fThen = bLast ? 0.0f : fDecay;
        if (bBackwards) {
            list.Add(kCopyReverse, iHold, iBackwards, 0, fDecay);
            // The last pass must arrive at iEnd, where the copy of the offset goes on; another one
            // leads to iEnd - iPass, where the next forward pass starts.
            list.Add(kCrossfadeReverse2, iOver, iBackwards - iHold, bLast ? iEnd - iOver : iEnd - iPass - iOver, fThen);
            iForwards = iEnd - iPass;
            iBackwards -= iPass;
        } else {
            list.Add(kCopy, iHold, iForwards, 0, fDecay);
            list.Add(bLast ? kCrossfade : kCrossfadeReverse1, iOver, iForwards + iHold, bLast ? iEnd - iOver : iEnd,
                     fThen);
            iBackwards = iEnd - iOver;
            iForwards += iPass;
        }
        iLeft -= iPass;
    }
    list.Add(kSilence, iLeft);
    list.Add(kCopy, iOffset, iEnd);
}
}
