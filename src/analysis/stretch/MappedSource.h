#pragma once
#include "analysis/stretch/WarpMarkers.h"
#include "platform/BoundedList.h"

inline namespace vxdsp {

class CAudioDataProvider;

// The recording as a time map cuts it: the pieces that the map plays, end to end, and silence in its rests. Engines
// that need frames or grains around a position read them here, so that they contain nothing that isn't played.
class CMappedSource
{
public:
    enum EFades { kAtJumps, kAtJumpsAndRests }; // where short fades keep tones from clicking
    explicit CMappedSource(EFades eFades = kAtJumps) : m_eFades(eFades) { Reset(false); }
    void SetSource(CAudioDataProvider* pSource) { m_pSource = pSource; }
    CAudioDataProvider* Source() const { return m_pSource; }
    void SetMap(WarpMarkerProvider* pMap) { m_pMap = pMap; }
    WarpMarkerProvider* Map() const { return m_pMap; }
    // What engines read before the first range. True: silence, as behind a rest; false: the source before it.
    void Reset(bool bBehindRest);

    // Call it before each block, with the block's start: the pieces up to there stay, even if the map changes later
    void MoveTo(int64_t iPosition);
    // The range at a position of the output, void in a rest. Read and the conversions then refer to its piece.
    tMarkerRange LookAt(double dPosition);
    // iStart: in the source, counted from the piece that was looked at. Answers a transient that the source reports, or
    // -1.
    int64_t Read(float** ppTo, unsigned uChannels, int64_t iStart, unsigned uFrames);
    // Between places in the source and in the cut recording
    int64_t ToCut(int64_t iSource) const { return iSource + m_iShift; }
    int64_t ToSource(int64_t iCut) const { return iCut - m_iShift; }

private:
    static constexpr unsigned kMaxChannels = 128, kSmallPiece = 32;
    static constexpr size_t kMaxFixed = 64, kMaxPieces = 256;

    struct TPiece // ends where the next one begins
    {
        int64_t m_iBegin; // in the cut recording
        int64_t m_iShift; // from the source to the cut recording
    };
    tMarkerRange RangeAt(double dPosition) const;
    tMarkerRange Follow(double dPosition);
    void Add(tMarkerRange const& range, int64_t iPosition);
    void AddNext() { Add(RangeAt(double(m_Last.WarpEnd())), m_Last.WarpEnd()); }
    int64_t FadeLength() const;
    float Roughness(unsigned uChannels, int64_t iFrom, int64_t iTo) const;
    int64_t LeadIn(unsigned uChannels, int64_t iOld, int64_t iNew) const;
    void FadeAtJump(float** ppTo, unsigned uChannels, unsigned uFrames, int64_t iJump, int64_t iNew,
                    int64_t iFade) const;

    const EFades m_eFades;
    CAudioDataProvider* m_pSource = nullptr;
    WarpMarkerProvider* m_pMap = nullptr;
    TBoundedList<TPiece, kMaxPieces> m_Pieces; // the first m_uFixed up to the present one, then those that come
    size_t m_uFixed = 0;
    tMarkerRange m_Playing, m_Last; // the present range, and the last one whose piece is in m_Pieces
    int64_t m_iShift = 0;           // of the piece that was looked at
};
}
