/*
 * Fills slots either with one piece for a phase vocoder or with copies and crossfades from the
 * slice's own end. The vocoder follows the resampler's map, so it takes the positions in which the
 * feeder asks for sound as they are. It has to be given the same source as the feeder, which is
 * why both setters pass theirs on after the base class has taken it.
 */
#include "analysis/stretch/SFSliceDice.h"
#include <algorithm>

inline namespace vxdsp {

CSFSliceDice::CSFSliceDice(eElasticAudioType eType, bool bFollow, unsigned uChannels, unsigned uMaxFrames)
    : CStretchFeeder(eType, bFollow, uChannels, uMaxFrames), m_Vocoder(ePhaseVocoder, int(uChannels), int(kPiece))
{
    m_Vocoder.SetWarpMarkerProvider(&m_Resampler);
    SubClassConstructionFinished();
}

void CSFSliceDice::SetAudioDataProvider(CAudioDataProvider* pProvider)
{
    CStretchFeeder::SetAudioDataProvider(pProvider);
    SetVocoderSource(pProvider);
}

void CSFSliceDice::SetFileData(FileData* pFile)
{
    CStretchFeeder::SetFileData(pFile);
    if (GetFileData()) {
        // m_Stream may come to play a copy that is stretched already, which the vocoder would
        // stretch once more; hence a stream of its own.
        m_Unstretched.setData(GetFileData());
        SetVocoderSource(&m_Unstretched);
    }
}

// The vocoder works at the source's rate; m_Resampler converts to that of the output
void CSFSliceDice::SetVocoderSource(CAudioDataProvider* pSource)
{
    if (pSource && pSource->samplerate() > 0.0)
        m_Vocoder.SetSamplerate(pSource->samplerate());
    m_Vocoder.SetAudioDataProvider(pSource);
}

void CSFSliceDice::reset()
{
    CStretchFeeder::reset();
    m_Vocoder.reset();
}

void CSFSliceDice::RenderByPhaseVocoder(int64_t iPosition, unsigned uFrames, float** ppTo)
{
    m_Unstretched.SetReverseRead(IsReversed());
    m_Vocoder.renderStretchedLoop(double(iPosition), uFrames, ppTo);
}

void CSFSliceDice::MakeInstructions(TFeederSlot const& slot, float, CFeederInstructions& list)
{
    static constexpr int kSmallGap = 5;
    const int S = slot.Source(), L = slot.m_iLength, G = slot.Gap();
    // In modes before PreRenderBackground, a source of 1000 goes to the vocoder from a slot of
    // 1005 on. A stretched copy shrinks the gap, since MakeList() scales the slot's places to it.
    if (G <= 0) {
        const int iFade = G ? L / 4 : 0; // to the slice's end
        list.Add(kCopy, L - iFade, slot.m_iStart);
        list.Add(kCrossfade, iFade, slot.m_iStart + L - iFade, slot.m_iEnd - iFade);
    } else if (G >= kSmallGap && Mode() < PreRenderBackground) {
        return list.Add(kPhaseVocoder, L); // it plays backwards by itself
    } else if (2 * L >= 3 * S) {
        SwingEnd(slot, list);
    } else {
        RepeatEnd(slot, list);
    }
    if (IsReversed()) { // it sounds as forwards, but from its end to its start
        // In a slice from 1000 to 2000, a first copy of 750 from 1000 turns into the last one,
        // from 1250. Mirroring without the new order would tear the joints apart.
        for (TFeederInstruction& piece : list)
            piece.Reverse(slot.m_iStart, slot.m_iEnd);
        std::reverse(list.begin(), list.end());
    }
}

void CSFSliceDice::RepeatEnd(TFeederSlot const& slot, CFeederInstructions& list)
{
    const int S = slot.Source(), G = slot.Gap(), iFade = G < 6 ? S / 10 : S / 4;
    list.Add(kCopy, S - iFade, slot.m_iStart);
    list.Add(kCrossfade, iFade, slot.m_iEnd - iFade, slot.m_iEnd - G - iFade);
    list.Add(kCopy, G, slot.m_iEnd - G);
}

// An odd number of passes over the end of the slice, the first and the last backwards
void CSFSliceDice::SwingEnd(TFeederSlot const& slot, CFeederInstructions& list)
{
    static constexpr int kMaxPasses = 29;
    const int S = slot.Source(), G = slot.Gap(), iEnd = slot.m_iEnd, iFade = S / 4;
    const int iHalves = int(2 * int64_t(G) / S); // the gap, counted in halves of a slice
    const int iPasses = std::min(iHalves | 1, kMaxPasses);
    // For 1000 frames in a slot of 2000, iHalves is 2: 3 passes with iPass 333, iHold 83 and iFade
    // 250. That leaves iEnds 751, shared as 375 and 376 between the untouched start and end.
    const int iPass = std::min(iHalves & 1 ? S / 2 : G / (iHalves + 1), S - iFade), iHold = std::max(iPass - iFade, 0);
    const int iEnds = std::max(slot.m_iLength - iPasses * iHold - (iPasses + 1) * iFade, 0);
    const int iIn = std::min(iEnds / 2, S - iFade), iOut = std::min(iEnds - iIn, S - iFade);
    list.Add(kCopy, iIn, slot.m_iStart);
    list.Add(kCrossfadeReverse1, iFade, slot.m_iStart + iIn, iEnd);
    for (int i = 0; i < iPasses; ++i) {
        if (i % 2) {
            list.Add(kCopy, iHold, iEnd - iPass);
            list.Add(kCrossfadeReverse1, iFade, iEnd - iFade, iEnd);
        } else {
            const bool bLast = i + 1 == iPasses;
            list.Add(kCopyReverse, iHold, iEnd - iFade);
            // The second place plus iFade is where the next piece starts: iEnd - iOut after the
            // last pass, else iEnd - iPass.
            list.Add(kCrossfadeReverse2, iFade, iEnd - iPass, bLast ? iEnd - iOut - iFade : iEnd - iHold - 2 * iFade);
        }
    }
    list.Add(kCopy, iOut, iEnd - iOut);
}
}
