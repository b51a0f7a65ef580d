#pragma once
#include <cstdint>

inline namespace vxdsp {

class IMidiEventSink;

// One processing call. In records that the host makes or that stand on a caller's stack, the last three counts are 0
// and the record owns nothing. With counts it owns its two arrays, and with m_lOwnedFrames one buffer of that many
// floats per channel too.
struct TProcessInfo
{
    int64_t m_lPosition = 0; // sample position of the first frame
    int64_t m_lFrames = 0;
    // A pointer for each channel of all busses of the layout, one bus after the other: also for a side chain that
    // nothing is connected to. Null: that channel is missing; no array: nothing is connected. If a channel of the first
    // input or output bus is missing, all outputs are silent.
    float** m_ppInputs = nullptr;
    float** m_ppOutputs = nullptr;
    IMidiEventSink* m_pEventSink = nullptr; // MIDI plug-ins emit their events here
    uint64_t m_lNumInputs = 0;
    uint64_t m_lNumOutputs = 0;
    uint64_t m_lOwnedFrames = 0;

    TProcessInfo() = default;
    TProcessInfo(int64_t lPosition, int64_t lFrames, float** ppInputs, float** ppOutputs,
                 IMidiEventSink* pEventSink = nullptr)
        : m_lPosition(lPosition), m_lFrames(lFrames), m_ppInputs(ppInputs), m_ppOutputs(ppOutputs),
          m_pEventSink(pEventSink)
    {}
    TProcessInfo(const TProcessInfo& other); // deep-copies what the other record owns
    TProcessInfo& operator=(const TProcessInfo& other);
    ~TProcessInfo()
    {
        if (m_lNumInputs || m_lNumOutputs)
            FreeOwned();
    }

private:
    void FreeOwned();
};
static_assert(sizeof(TProcessInfo) == 64 && sizeof(long) == 8);

// Cuts a block up. The pieces have channel pointers of their own, because the block's arrays belong to the host.
class CBlockPieces
{
public:
    CBlockPieces(TProcessInfo const& block, long lInputs, long lOutputs); // the lengths of its two arrays
    TProcessInfo* Next(long lFrames); // the next piece, of up to lFrames; null at the block's end

private:
    static constexpr long kMaxPointers = 64; // the drum machine has the most outputs, 50
    TProcessInfo const& m_Block;
    const long m_lInputs, m_lOutputs;
    long m_lDone = 0; // frames before the present piece
    float *m_apInputs[kMaxPointers] = {}, *m_apOutputs[kMaxPointers] = {};
    TProcessInfo m_Piece;
};
}
