/*
 * Runs an effect on blocks of audio: Process either copies the inputs through or hands the block
 * to OnProcess, whole or in pieces. The helpers below it pair input, key and output buffers and
 * call Core for one channel or a stereo pair. Outputs may share memory with inputs, which is why
 * several loops run in a special order. The two derived classes spread a stereo input over
 * speakers by their angles, with a mono sum for the middle ones.
 */
#include "framework/BasicFX.h"
#include "framework/Gen.h"
#include "platform/MainLoop.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <bit>

inline namespace vxdsp {

long CBasicFX::Process(TProcessInfo* pInfo)
{
    if (!pInfo)
        return 0;
    m_dProcessStartTime = MainLoop::CoarseNow();
    m_lPosition = m_lWholePosition = pInfo->m_lPosition;
    if (m_bBypass) {
        CopyThrough(pInfo, m_lNumOutputs);
        return pInfo->m_lFrames;
    }
    const long lFrames = pInfo->m_lFrames;
    if (m_lSubBlockSize == 0 || lFrames <= m_lSubBlockSize)
        return OnProcess(pInfo);

    // Pieces of equal length, a multiple of 16, and a rest
    const long lPieces = (lFrames + m_lSubBlockSize - 1) / m_lSubBlockSize;
    // Rounding the mean length up to a multiple of 16 avoids a tiny last piece: 600 frames at a
    // limit of 256 make 3 pieces, 200 on average, hence 208, 208 and 184. The minimum matters when
    // the limit is no multiple of 16 itself.
    ProcessPieces(pInfo, std::min(((lFrames / lPieces - 1) & ~15L) + 16, m_lSubBlockSize));
    return lFrames;
}

void CBasicFX::ProcessPieces(TProcessInfo* pInfo, long lPiece, long lFirst)
{
    // Keys count as inputs because their buffers follow the inputs in the same pointer array.
    CBlockPieces pieces(*pInfo, m_lNumInputs + m_lNumKeys, m_lNumOutputs);
    // A positive lFirst sets the length of the first piece alone; later ones have lPiece frames
    // again.
    TProcessInfo* pPiece = pieces.Next(lFirst > 0 ? lFirst : lPiece);
    for (; pPiece; pPiece = pieces.Next(lPiece)) {
        // This moves on with the pieces, while m_lWholePosition keeps the start of the whole
        // block.
        m_lPosition = pPiece->m_lPosition;
        OnProcess(pPiece);
    }
}

double CBasicFX::SecondsSinceProcess() const { return MainLoop::Now() - m_dProcessStartTime; }

bool CBasicFX::SetSubBlockSize(long lFrames)
{
    if (lFrames <= 0) {
        m_lSubBlockSize = m_lMaxFrames;
        return true;
    }
    // Accepts powers of two from 64 up to the largest block: 128 passes, 96 doesn't. A refused
    // size leaves the old one in force.
    if (lFrames < 64 || !std::has_single_bit(uint64_t(lFrames)) || (m_lMaxFrames != 0 && lFrames > m_lMaxFrames))
        return false;
    m_lSubBlockSize = lFrames;
    return true;
}

void CBasicFX::Bypass(TProcessInfo* pInfo, long lChannels)
{
    CopyThrough(pInfo, lChannels == -1 ? m_lNumOutputs : lChannels);
}

// A single input feeds every output. An output that has no input of its own is silent.
void CBasicFX::CopyThrough(TProcessInfo* pInfo, long lChannels)
{
    const unsigned long uFrames = (unsigned long)pInfo->m_lFrames;
    for (long c = std::min(lChannels, m_lNumOutputs); c-- > 0;) { // backwards, because input 0 may be output 0
        float* pOut = pInfo->m_ppOutputs[c];
        if (!pOut)
            continue;
        // With 2 inputs and 4 outputs, outputs 2 and 3 are cleared. The test comes first so that c
        // never indexes past the inputs below.
        if (c >= m_lNumInputs && m_lNumInputs != 1)
            Vec::Clear(pOut, uFrames);
        else if (float* pIn = pInfo->m_ppInputs[m_lNumInputs == 1 ? 0 : c])
            Vec::Copy(pIn, pOut, uFrames);
    }
}

void CBasicFX::Independent_Channel_Processing(TProcessInfo* pInfo)
{
    for (long c = 0; c < m_lNumOutputs; ++c)
        Core(pInfo->m_ppInputs[c], pInfo->m_ppOutputs[c], pInfo->m_lFrames, c);
}

// An output that is the input buffer itself comes last, so that the others still read the unprocessed input
template <class F> void CBasicFX::ForEachMonoIn(TProcessInfo* pInfo, F&& process)
{
    // If output 1 of 3 is the input buffer, the order becomes 0, 2, 1. Each call still gets its
    // own channel number.
    long lInPlace = -1;
    for (long c = 0; c < m_lNumOutputs; ++c) {
        if (lInPlace < 0 && pInfo->m_ppOutputs[c] == pInfo->m_ppInputs[0])
            lInPlace = c;
        else
            process(c);
    }
    if (lInPlace >= 0)
        process(lInPlace);
}

void CBasicFX::Independent_Channel_Processing_MonoIn(TProcessInfo* pInfo)
{
    ForEachMonoIn(pInfo, [&](long c) { Core(pInfo->m_ppInputs[0], pInfo->m_ppOutputs[c], pInfo->m_lFrames, c); });
}

void CBasicFX::True_Stereo_Processing(TProcessInfo* pInfo)
{
    float** ppIn = pInfo->m_ppInputs;
    // With any input count other than 2, input 0 feeds both sides.
    Core(ppIn[0], m_lNumInputs == 2 ? ppIn[1] : ppIn[0], pInfo->m_ppOutputs[0], pInfo->m_ppOutputs[1],
         pInfo->m_lFrames);
}

void CBasicFX::Independent_Key_Processing(TProcessInfo* pInfo)
{
    // The keys are expected right behind as many inputs as there are outputs.
    float** ppKeys = pInfo->m_ppInputs + m_lNumOutputs;
    for (long c = 0; c < m_lNumOutputs; ++c) {
        float* pIn = pInfo->m_ppInputs[c];
        // A channel without a key takes the first key, and without that its own input.
        float* pKey = ppKeys[c] ? ppKeys[c] : ppKeys[0] ? ppKeys[0] : pIn;
        Core(pIn, pInfo->m_ppOutputs[c], pKey, pInfo->m_lFrames, c);
    }
}

void CBasicFX::Independent_Key_Processing_MonoIn(TProcessInfo* pInfo)
{
    float** ppIn = pInfo->m_ppInputs;
    float* pKey = ppIn[1] ? ppIn[1] : ppIn[0];
    ForEachMonoIn(pInfo, [&](long c) { Core(ppIn[0], pInfo->m_ppOutputs[c], pKey, pInfo->m_lFrames, c); });
}

void CBasicFX::True_Stereo_Key_Processing(TProcessInfo* pInfo)
{
    float** ppIn = pInfo->m_ppInputs;
    // Each side falls back on the other side's key before its own input, so a single key in either
    // place drives both.
    float* pKeyL = ppIn[2] ? ppIn[2] : ppIn[3] ? ppIn[3] : ppIn[0];
    float* pKeyR = ppIn[3] ? ppIn[3] : ppIn[2] ? ppIn[2] : ppIn[1];
    Core(ppIn[0], ppIn[1], pInfo->m_ppOutputs[0], pInfo->m_ppOutputs[1], pKeyL, pKeyR, pInfo->m_lFrames);
}

void CBasicFX::Node_Processing(TProcessInfo* pInfo, CProcData& procData, ICGen& node)
{
    // m_lPosition is that of the current piece, and the buffers are set anew on each call because
    // they differ from piece to piece.
    procData.BeginBlock(pInfo->m_lFrames, m_lPosition);
    for (long c = 0; c < m_lNumInputs; ++c)
        node.SetInput(c, pInfo->m_ppInputs[c]);
    for (long c = 0; c < m_lNumOutputs; ++c)
        node.SetOutput(c, pInfo->m_ppOutputs[c]);
    node.Process();
}

CBasicFXPlus::CBasicFXPlus(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames,
                           float const* pfAngles)
    : CBasicFX(fFs, lInputs, lOutputs, pHost, lMaxFrames)
{
    // Without angles, the stereo-input method treats all outputs as angle 0, and as there is no
    // sum, they get input 0.
    if (!pfAngles)
        return;
    m_pfAngles.Allocate(size_t(lOutputs));
    std::copy_n(pfAngles, lOutputs, m_pfAngles.data());
    for (long c = 0; c < lOutputs; ++c) {
        const float fAngle = pfAngles[c];
        // Both bounds are exclusive: -30 matches, -25 doesn't. If several channels match, the last
        // one is kept.
        if (fAngle > -50.0f && fAngle < -25.0f)
            m_lLeftSurround = c;
        if (fAngle > 25.0f && fAngle < 50.0f)
            m_lRightSurround = c;
        // An empty buffer tells the later steps that no speaker needs the sum.
        if ((fAngle == 0.0f || std::abs(fAngle) == 180.0f) && m_pfMonoSum.empty())
            m_pfMonoSum.Allocate(size_t(lMaxFrames));
    }
}

static void SumToMono(TProcessInfo* pInfo, CAlignedBuffer<float>& sum)
{
    if (!sum.empty())
        for (long i = 0; i < pInfo->m_lFrames; ++i)
            sum[i] = (pInfo->m_ppInputs[0][i] + pInfo->m_ppInputs[1][i]) * 0.5f;
}

// The input that a speaker in this direction hears; null for none
static float* SourceForAngle(float fAngle, TProcessInfo* pInfo, CAlignedBuffer<float>& sum)
{
    if (fAngle == 0.0f || std::abs(fAngle) == 180.0f)
        return sum.empty() ? pInfo->m_ppInputs[0] : sum.data();
    if (std::abs(fAngle) > 360.0f)
        return nullptr;
    // Negative angles take the left input, positive ones the right: -30 and -110 both read input
    // 0.
    return pInfo->m_ppInputs[fAngle < 0.0f ? 0 : 1];
}

void CBasicFXPlus::Independent_Channel_Processing_StereoIn(TProcessInfo* pInfo)
{
    // The sum must be complete before the loop, since Core may overwrite the inputs.
    SumToMono(pInfo, m_pfMonoSum);
    for (long c = m_lNumOutputs; c-- > 0;) { // the front speakers, which may hold the inputs, come last
        const float fAngle = m_pfAngles.empty() ? 0.0f : m_pfAngles[c];
        if (float* pSource = SourceForAngle(fAngle, pInfo, m_pfMonoSum))
            Core(pSource, pInfo->m_ppOutputs[c], pInfo->m_lFrames, c);
        else
            Vec::Clear(pInfo->m_ppOutputs[c], (unsigned long)pInfo->m_lFrames);
    }
}

CBasicFXPlusNew::CBasicFXPlusNew(float fFs, long lInputs, long lOutputs, CBasicFXHost* pHost, long lMaxFrames,
                                 TAudioBusFormat eFormat)
    : CBasicFX(fFs, lInputs, lOutputs, pHost, lMaxFrames), m_eFormat(eFormat)
{
    // A negative ID ends the list.
    for (int const* p = ChannelIDsForFormat(eFormat); *p >= 0; ++p)
        if ((*p == kSpeakerC || *p == kSpeakerCs) && m_pfMonoSum.empty())
            m_pfMonoSum.Allocate(size_t(lMaxFrames));
}

void CBasicFXPlusNew::Independent_Channel_Processing_StereoIn(TProcessInfo* pInfo)
{
    SumToMono(pInfo, m_pfMonoSum);
    float const* pfAngles = AngleForChannelTab(m_eFormat);
    for (long c = m_lNumOutputs; c-- > 0;) { // backwards, as in CBasicFXPlus
        if (float* pSource = SourceForAngle(pfAngles[c], pInfo, m_pfMonoSum))
            Core(pSource, pInfo->m_ppOutputs[c], pInfo->m_lFrames, c);
        else
            Vec::Clear(pInfo->m_ppOutputs[c], (unsigned long)pInfo->m_lFrames);
    }
}
}
