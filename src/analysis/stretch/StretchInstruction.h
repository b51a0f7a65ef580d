#pragma once
#include "platform/BoundedList.h"

inline namespace vxdsp {

enum EFeederInstructionType : int {
    kSilence = 1,
    kCopy,
    kCopyReverse,
    kCrossfade,         // the first place fades out, the second in
    kCrossfadeReverse1, // the same, the second played backwards
    kCrossfadeReverse2, // the first played backwards
    kFadeOut,
    kFadeIn,
    kPhaseVocoder = 10 // rendered by another engine
};

// A piece of a slice. Places are frames of the source; backwards, a piece is played from its place down.
struct TFeederInstruction
{
    EFeederInstructionType m_eType = kSilence;
    int m_iLength = 0;
    int m_iFirst = 0, m_iSecond = 0;
    float m_fDecay = 1.0f;                  // of the level, each frame; 0: back to full level
    float m_fGain1 = 1.0f, m_fGain2 = 1.0f; // of the sound that fades out, of the one that fades in
    float m_fShape = 1.0f;                  // above 1: both fades are shorter than the piece

    // For a slice that plays backwards; decays stay
    void Reverse(int iStart, int iEnd);
};

// The pieces that play one slice
class CFeederInstructions : public TBoundedList<TFeederInstruction, 64>
{
public:
    // Pieces without length are left out
    void Add(EFeederInstructionType eType, int iLength, int iFirst = 0, int iSecond = 0, float fDecay = 1.0f)
    {
        if (iLength > 0)
            push_back({ eType, iLength, iFirst, iSecond, fDecay });
    }
    int Length() const
    {
        int iLength = 0;
        for (TFeederInstruction const& piece : *this)
            iLength += piece.m_iLength;
        return iLength;
    }
};

// Where in the source a slice lies, and how long it is to last
struct TFeederSlot
{
    int m_iStart, m_iEnd, m_iLength;
    bool m_bAtTransient;
    int Source() const { return m_iEnd - m_iStart; }
    int Gap() const { return m_iLength - Source(); }
};
}
