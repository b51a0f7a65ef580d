/*
 * Holds sound in memory, one channel after the other, and serves it as a data provider. The Init
 * methods first move the requested range inside the source, then allocate for it and copy the
 * sound; read afterwards copies from this memory alone, either looping or padding with silence.
 */
#include "loops/RAMPlayer.h"
#include "platform/AudioFileIO.h"
#include "platform/Memory.h"
#include <algorithm>

inline namespace vxdsp {

CRAMPlayer::CRAMPlayer(int iChannels, int iFrames, double dFs) : m_dFs(dFs) { SetupRAM(iChannels, iFrames); }

CRAMPlayer::CRAMPlayer(CFileRef const& file)
{
    Range<long long> all;
    InitWithSoundfile(file, all);
}

bool CRAMPlayer::SetupRAM(int iChannels, int iFrames)
{
    m_uChannels = unsigned(std::max(iChannels, 0));
    m_uFrames = unsigned(std::max(iFrames, 0));
    // Widened before multiplying, so that large sizes don't wrap at 32 bits.
    m_Samples.Allocate(size_t(m_uChannels) * m_uFrames);
    return !m_Samples.empty();
}

// Keeps the length where possible and moves the start instead: in 1000 frames, start 900 with
// length 300 becomes start 700. Length 1500 becomes the whole 1000. A length below 1 also selects
// everything.
static void MoveInside(Range<long long>& range, long long llFrames)
{
    range.start = std::max(range.start, 0LL);
    if (range.length < 1)
        range = { 0, llFrames };
    else if (range.end() > llFrames)
        range = { std::max(llFrames - range.length, 0LL), std::min(range.length, llFrames) };
}

int CRAMPlayer::InitWithSoundfile(CFileRef const& file, Range<long long>& range)
{
    CAudioFileIO io;
    io.Open(file, 2);
    return InitWithOpenFile(io, range);
}

int CRAMPlayer::InitWithOpenFile(CAudioFileIO& io, Range<long long>& range)
{
    if (!io.IsOpen())
        return -1;
    MoveInside(range, io.GetNumFrames());
    m_dFs = double(io.GetSampleRate());
    SetupRAM(int(io.GetNumChannels()), int(range.length));
    // The file delivers interleaved frames in pieces; lFrom places each piece within the range,
    // and the channels are separated here.
    const auto take = [&](float const* pFrames, long lFrom, long lCount) {
        for (size_t c = 0; c < m_uChannels; ++c)
            for (long i = 0; i < lCount; ++i)
                m_Samples[c * m_uFrames + size_t(lFrom + i)] = pFrames[size_t(i) * m_uChannels + c];
    };
    const short sStatus = io.ReadInPieces(long(range.start), long(range.length), take);
    if (io.HasSound(sStatus)) // from a damaged place on, it is silent
        return 0;
    // Drops a partly filled buffer, so that read answers false instead of playing it.
    SetupRAM(0, 0);
    return -1;
}

int CRAMPlayer::InitWithAudioProvider(CAudioDataProvider* pSource, Range<long long>& range)
{
    if (!pSource) {
        // One frame remains allocated, so that read still succeeds, with silence.
        SetupRAM(1, 1);
        return -1;
    }
    MoveInside(range, pSource->numFrames());
    m_dFs = pSource->samplerate();
    SetupRAM(int(pSource->numChannels()), int(range.length));
    FillRAM(pSource, range.start, false);
    return 0;
}

bool CRAMPlayer::FillRAM(CAudioDataProvider* pSource, long long llStart, bool bAhead)
{
    if (m_Samples.empty())
        return false;
    std::vector<float*> vpTo;
    for (size_t c = 0; c < m_uChannels; ++c)
        vpTo.push_back(m_Samples.data() + c * m_uFrames);
    return pSource->read(vpTo.data(), m_uChannels, unsigned(llStart), m_uFrames, false, bAhead, nullptr);
}

void CRAMPlayer::TickleMemory() const { TickleMemoryRange(m_Samples.data(), m_Samples.size() * sizeof(float)); }

bool CRAMPlayer::read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool, bool, unsigned*)
{
    if (!ppTo)
        return true;
    // This check also protects the loop below: without frames a looping read would never advance,
    // and without channels m_uChannels - 1 would wrap.
    if (m_Samples.empty())
        return false;
    for (size_t c = 0; c < uChannels; ++c) {
        const float* const p = m_Samples.data() + std::min<size_t>(c, m_uChannels - 1) * m_uFrames;
        // When looping, passes after the first start at 0: with 100 frames in memory, 250 frames
        // from 90 on are copied as 10, 100, 100 and 40. A start beyond the end copies nothing in
        // its first pass.
        for (unsigned uDone = 0, uFrom = uStart, n; uDone < uFrames; uDone += n, uFrom = 0) {
            n = uFrom < m_uFrames ? std::min(uFrames - uDone, m_uFrames - uFrom) : 0;
            std::copy_n(p + uFrom, n, ppTo[c] + uDone);
            if (!m_bLoop) {
                std::fill(ppTo[c] + uDone + n, ppTo[c] + uFrames, 0.0f);
                break;
            }
        }
    }
    return true;
}
}
