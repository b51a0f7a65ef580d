// The recorder's loop as a sound file, and as a picture
#include "dsp/blocks/SimpleBufferFiller.h"
#include "loops/LoopRecorderFX.h"
#include "platform/AudioChunks.h"
#include "platform/AudioConverter.h"
#include "platform/AudioFileIO.h"
#include "platform/SystemServices.h"
#include <algorithm>
#include <cmath>
#include <cstdlib>
#include <memory>
#include <numeric>
#include <string>
#include <thread>

inline namespace vxdsp {

// The export's buffers hold this many frames per channel, so their size does not grow with the
// loop.
static constexpr long kPiece = 16384;
// Chunks that hold a number as text. kLoudness: how much louder than its file the loop is, in thousandths; kStart: the
// song's quarter on which the loop begins, in millionths.
static constexpr uint32_t kLoudness = FourCC("LOUD"), kStart = FourCC("STRT");

static void AddNumber(CAudioFileIO& io, uint32_t uChunk, long l)
{
    const std::string s = std::to_string(l);
    // The text goes in without a terminating null, so its end is known only from the chunk's size.
    io.AddChunk(uChunk, s.data(), long(s.size()), true);
}

static long FindNumber(CAudioFileIO const& io, uint32_t uChunk) // 0: there is none
{
    CChunkData chunk;
    if (!io.FindChunk(uChunk, chunk))
        return 0;
    // The body that FindChunk hands out is owned here, so every way out frees it.
    const std::unique_ptr<unsigned char[]> pBody(chunk.data);
    // The copy adds the null that strtol needs. Text that is no number gives 0 as well, like a
    // missing chunk.
    return std::strtol(std::string(chunk.data, chunk.data + chunk.size).c_str(), nullptr, 10);
}

TRecordedLoop const& CLoopRecorderFX::GetNewestLoop()
{
    // Without a newly published loop the last choice stands.
    if (m_Loops.HasNew()) {
        TRecordedLoop const& loop = m_Loops.Latest();
        // The audio thread may have published a loop before it took the import. With import number
        // 3 in m_Imported, a loop that still carries 2 must not replace it.
        const bool bOlder = loop.m_uImport != m_Imported.m_uImport; // older than the imported file
        m_pNewest = bOlder ? &m_Imported : &loop;
        if (!bOlder)
            m_Imported.m_Sound.Clear(); // the audio thread has it
    }
    return *m_pNewest;
}

// Returns -50 for an empty loop, the error of the step that failed, or else what Close returns.
short CLoopRecorderFX::ExportTapeLoop(CFileRef const& file)
{
    TRecordedLoop const& loop = GetNewestLoop();
    if (loop.m_Sound.IsEmpty())
        return -50;
    if (const CFileRef folder = file.Parent(); !folder.Exists())
        if (const short s = CFileUtilCreateDir(folder, 0755))
            return s;
    long lFrames = loop.m_lFrames, lBeats = loop.m_lBeats;
    if (lBeats == 0 && m_eSyncMode != kSyncOff) { // an unfinished first take ends on a beat or bar, to fit the song
        // With 22050 frames per beat and a unit of 4 beats, a take of 100000 frames fills 1.13
        // units. It is rounded up to 2 units, which are 8 beats and 176400 frames.
        const double dUnit = FramesPerBeat() * double(TakeUnit()), dUnits = std::ceil(double(lFrames) / dUnit);
        lBeats = long(dUnits) * TakeUnit();
        // The small subtraction keeps a rounding error just above a whole number from adding a
        // frame.
        lFrames = long(std::ceil(dUnits * dUnit - 0.001));
    }
    CAudioFileIO io;
    if (const short s =
            io.CreateAndOpen(file, lFrames, TAudioBusFormat(m_lChannels), 16, long(m_fFs), kAudioFileTypeAIFF))
        return s;
    // Layers may add up to more than a file holds
    float fMin = 0.0f, fMax = 1.0f;
    loop.m_Sound.WidenRange(0, lFrames, fMin, fMax);
    // Since fMax starts at 1, the factor is never below 1 and quiet loops are written as they are.
    // Rounding up keeps the divided samples within full scale: a peak of -1.2345 gives 1235, and
    // the file holds it as about -0.9996.
    const long lLoudness = long(std::ceil(1000.0f * std::max(fMax, -fMin)));
    const float fLoudness = 0.001f * float(lLoudness);
    const size_t uChannels = size_t(m_lChannels);
    std::vector<float> vPlanar(uChannels * kPiece), vInterleaved(uChannels * kPiece);
    // With one channel the offset is 0 and both pointers name the same buffer. More than two
    // channels would not fit this array.
    float* const apPlanar[] = { vPlanar.data(), vPlanar.data() + (uChannels - 1) * kPiece };
    for (long lDone = 0, n; lDone < lFrames; lDone += n) {
        const long lFrom = Wrap(lDone - loop.m_lLate, lFrames); // files begin on the beat
        // A piece also stops at the loop's end, so ReadLoop gets one unbroken stretch. With
        // m_lLate 100 and 50000 frames, the first piece is the 100 frames from 49900 on, and the
        // next one starts at 0.
        n = std::min({ lFrames - lDone, lFrames - lFrom, kPiece });
        ReadLoop(loop, lFrom, apPlanar, n, m_lChannels);
        for (size_t c = 0; c < uChannels; ++c)
            for (size_t i = 0; i < size_t(n); ++i)
                vInterleaved[i * uChannels + c] = apPlanar[c][i] / fLoudness;
        if (const short s = io.Write(vInterleaved.data(), lDone, n)) {
            io.Discard();
            return s;
        }
    }
    struct TTags // of loops, which other programs read too
    {
        uint32_t m_uKind = 1, m_uBeats, m_uKey = 0x3FFFF;
        uint16_t m_uNumerator, m_uDenominator, m_uOne = 1;
        uint8_t m_aRest[66] = {};
    } tags = { .m_uBeats = uint32_t(lBeats),
               .m_uNumerator = uint16_t(m_lNumerator),
               .m_uDenominator = uint16_t(m_lDenominator) };
    // Three fields of 4 bytes, three of 2 and the 66 bytes of rest make 84, without padding. The
    // struct goes into the file byte by byte, so its layout must not shift.
    static_assert(sizeof tags == 84);
    // This swaps the tags in place, so it has to follow the last change to them and come before
    // AddChunk.
    tagging::SwapBasicTaggingChunkToBig(&tags);
    io.AddChunk(FourCC("basc"), &tags, sizeof tags, true);
    // A factor of 1 needs no chunk, because the import reads a missing one as 1.
    if (lLoudness > 1000)
        AddNumber(io, kLoudness, lLoudness);
    // A start of 12.25 is stored as 12250000. Zero is left out, as FindNumber returns 0 anyway.
    if (const long lStart = std::lround(1e6 * loop.m_dStart))
        AddNumber(io, kStart, lStart);
    return io.Close();
}

// Converts a loop to another sample rate. The filter hears the loop's end before its start, and its start behind its
// end.
static std::vector<float> ConvertLoop(std::vector<float> const& v, long lFrom, long lTo)
{
    if (lFrom == lTo)
        return v;
    // The stretch added at each end must be a whole number of frames at both rates, or the cut
    // below would shift the loop. From 44100 to 48000 the divisor is 300 and one period is 147
    // frames in and 160 out. Four periods are the first to exceed 512 input frames, so 588 frames
    // go in front and 640 come off.
    const long lDivisor = std::gcd(lFrom, lTo), lPeriods = 512 * lDivisor / lFrom + 1, lFrames = long(v.size());
    const long lAround = lPeriods * lFrom / lDivisor, lAroundOut = lPeriods * lTo / lDivisor;
    std::vector<float> vLong(size_t(lFrames + 2 * lAround));
    for (long i = 0; i < long(vLong.size()); ++i)
        vLong[i] = v[Wrap(i - lAround, lFrames)];
    // A part of a frame at the end counts as a whole one: 44101 frames at 44100 become 48002 at
    // 48000.
    const long lOut = long(std::ceil(double(lFrames) * double(lTo) / double(lFrom) - 0.001));
    std::vector<float> vOut(size_t(lOut + 2 * lAroundOut));
    ConvertRate(vLong.data(), long(vLong.size()), double(lFrom), vOut.data(), long(vOut.size()), double(lTo),
                kConverterComplexityBest);
    return std::vector<float>(vOut.begin() + lAroundOut, vOut.begin() + lAroundOut + lOut);
}

static int Refuse(char const* pWhy, int iResult)
{
    SystemLog(1, "%s - unable to open", pWhy);
    return iResult;
}

// All that can fail comes before the first change to m_Imported, so a refused file leaves the
// present loop in place. After that the loop exists twice: m_Imported for this side, and m_Import
// for the audio thread to take.
int CLoopRecorderFX::ImportFile(CFileRef const& file, bool bOfSetting)
{
    if (!file.IsFile())
        return kNoFile;
    CAudioFileIO io(file, 8);
    AudioFileInfo const info = io.Info();
    const bool bTagged = info.m_uBeats > 0;
    if (!io.IsOpen())
        return Refuse("File is no sound", kUnusable);
    if (info.m_uChannels > 2)
        return Refuse("File has too many channels", kUnusable);
    if (info.m_llFrames < 256)
        return Refuse("File too small", kUnusable);
    // A beat count in the file makes a compressed one acceptable, but not one of 8 bits.
    if (info.m_bCompressed && !bTagged)
        return Refuse("File is Compressed", kNoTempo);
    if (info.m_uBitsPerSample <= 8)
        return Refuse("File is 8 bit", kNoTempo);

    const double dSeconds = double(info.m_llFrames) / double(info.m_uSampleRate);
    double dBeats = 0.0;
    // Without a beat count, length times tempo is rounded to eighths of a beat: 5 seconds at 120.3
    // BPM are 10.025 beats and become 10. If the tempo is missing too, dBeats stays 0 and the
    // length is guessed from the frames further down.
    if (bTagged)
        dBeats = double(info.m_uBeats); // of the recorder's metre, as they were counted
    else if (info.m_dTempo > 0.0)
        dBeats = std::floor(double(float(dSeconds / 60.0 * info.m_dTempo)) * 8.0 + 0.5) / 8.0;
    // Slow songs make long loops: what was recorded in one has to come back
    if (dBeats > double(kMaxBeats) || (dBeats == 0.0 && dSeconds > double(kMaxSeconds)) ||
        dSeconds * double(m_fFs) >= double(CLoopStream::kMaxFrames) - 1.0)
        return kTooLong;

    const size_t uFrames = size_t(info.m_llFrames), uIn = info.m_uChannels;
    std::vector<float> avChannels[CLoopBuffers::kMaxChannels];
    {
        // Undoes the division made by ExportTapeLoop. A missing chunk reads as 0 and is raised to
        // 1000, a factor of 1; the upper limit is a factor of 1000.
        const float fLoudness = 0.001f * float(std::clamp(FindNumber(io, kLoudness), 1000L, 1000000L));
        std::vector<float> vInterleaved(uFrames * uIn);
        if (io.Read(vInterleaved.data(), 0, long(uFrames)) != 0)
            return kUnusable;
        for (size_t c = 0; c < size_t(m_lChannels); ++c) {
            std::vector<float> v(uFrames);
            for (size_t i = 0; i < uFrames; ++i) {
                float const* const p = vInterleaved.data() + i * uIn;
                // A mono file goes to every channel, and a stereo file is averaged for a mono
                // recorder.
                v[i] = fLoudness * (uIn == 1 ? p[0] : m_lChannels == 1 ? 0.5f * (p[0] + p[1]) : p[c]);
            }
            avChannels[c] = ConvertLoop(v, long(info.m_uSampleRate), long(m_fFs));
        }
    }

    const long lFrames = long(avChannels[0].size());
    CLoopStream sound(m_Buffers);
    float const* const apFrom[] = { avChannels[0].data(), avChannels[1].data() };
    // The buffers have to be there before Write fills them, with m_lReserve frames to spare.
    if (!m_Buffers.AllocateMoreBuffersIfNeccesary(lFrames + m_lReserve) || !sound.Write(0, apFrom, lFrames))
        return kTooLong; // for the memory that there is
    m_Imported.m_Sound = sound;
    m_Imported.m_lFrames = lFrames;
    // Fractions of a beat are dropped, but half a beat still counts as 1.
    m_Imported.m_lBeats = dBeats > 0.0 ? std::max(long(dBeats), 1L) : GuessLengthFromFrames(lFrames);
    // Only a setting's own file brings back its place in the song.
    m_Imported.m_dStart = bOfSetting ? double(FindNumber(io, kStart)) / 1e6 : 0.0;
    m_Imported.m_uVersion = ++m_uVersions;
    ++m_Imported.m_uImport;
    m_pNewest = &m_Imported;

    // An import that still waits is taken back; if the audio thread is just taking it, that takes a moment
    for (int i = kImportWaits; !m_iImport.compare_exchange_strong(i, kNoImport) && i != kNoImport; i = kImportWaits)
        std::this_thread::yield();
    // With m_iImport at kNoImport the audio thread keeps away from m_Import, so it can be filled
    // without a lock.
    m_Import = m_Imported;
    m_Commands.TakeBack(kThatChangeLoop); // commands that were meant for the loop before
    m_bDrawBlank = false;
    // The release makes the filled m_Import visible to the thread that acquires this state, so
    // this store must follow those writes.
    m_iImport.store(kImportWaits, std::memory_order_release);
    // Others may ask for these before the next block
    m_lLength = m_Imported.m_lBeats;
    m_lShownCycle = lFrames;
    m_bHasSound = true;
    return kImported;
}

// The audio thread
void CLoopRecorderFX::TakeImport()
{
    int i = kImportWaits;
    // The plain load is a cheap way out for blocks without an import. The exchange then claims it,
    // and fails if ImportFile has just taken it back.
    if (m_iImport.load(std::memory_order_relaxed) != kImportWaits ||
        !m_iImport.compare_exchange_strong(i, kImportIsTaken, std::memory_order_acquire))
        return;
    const long lBeats = m_Import.m_lBeats;
    Stop();
    FullClear();
    m_Loop.m_Sound.Exchange(m_Import.m_Sound);
    m_Loop.m_lFrames = m_Import.m_lFrames;
    m_Loop.m_dStart = m_Import.m_dStart;
    // A file begins on the beat, because the export has already turned the loop by its lateness.
    m_Loop.m_lLate = 0;
    m_Loop.m_lBeats = m_lLength = lBeats;
    m_Loop.m_uVersion = m_Import.m_uVersion;
    m_Loop.m_uImport = m_Import.m_uImport;
    m_dTempo = TempoOf(lBeats, double(m_Loop.m_lFrames));
    m_bClearToZero = true;
    m_bHeard = true;
    Commit();
    // The import number has to be set by now, as GetNewestLoop uses it to tell this loop from
    // older ones.
    m_Loops.Publish(m_Loop);
    m_bChanged.store(false, std::memory_order_release); // the loop is what the file holds
    m_bWaveformChanged = m_bHasSound = true;
    // This comes last, because from here on ImportFile may overwrite m_Import.
    m_iImport.store(kNoImport, std::memory_order_release);
}

void CLoopRecorderFX::GetWaveformArrayWithSeconds(float fStart, float fEnd, int iPoints, float* pPairs) const
{
    std::fill_n(pPairs, 2 * std::max(iPoints, 0), 0.0f);
    const double dFs = double(m_fFs), dFirst = double(fStart) * dFs,
                 dPerPoint = (double(fEnd) * dFs - dFirst) / iPoints;
    // Written this way round, the test also turns away a NaN. With no points the step may be
    // infinite, but then the loop below does not run.
    if (!(dPerPoint > 0.0) || m_bDrawBlank)
        return;
    const auto widen = [=](TRecordedLoop const& loop, long i, float& fMin, float& fMax) {
        long lFrom = long(dFirst + dPerPoint * double(i)),
             lTo = std::max(long(dFirst + dPerPoint * double(i + 1)), lFrom + 1);
        if (const long lFrames = loop.m_lFrames; loop.m_bReversed) {
            // A reversed loop is read from its end: of 1000 frames, 100 to 200 become 800 to 900.
            // The exchange uses the old lTo after setting the new one.
            lFrom = lFrames - std::exchange(lTo, lFrames - lFrom);
        }
        loop.m_Sound.WidenRange(lFrom, lTo, fMin, fMax);
    };
    const bool bImport = m_iImport != kNoImport; // then the engine may not be running
    const long lLeft = m_lFadeOutLeft, lLength = m_lFadeOutLength;
    // The share of the old loop that still sounds, such as 0.25 with 2000 of 8000 frames left.
    const float fFading = lLeft > 0 && lLength > 0 && !bImport ? float(lLeft) / float(lLength) : 0.0f;
    for (int i = 0; i < iPoints; ++i) {
        float fMin = 0.0f, fMax = 0.0f, fOldMin = 0.0f, fOldMax = 0.0f;
        widen(bImport ? m_Imported : m_Loop, i, fMin, fMax);
        if (fFading > 0.0f)
            widen(m_Fading, i, fOldMin, fOldMax);
        fMin = std::min(fMin, fFading * fOldMin);
        fMax = std::max(fMax, fFading * fOldMax);
        // Near silence would vanish from the picture, so it is drawn as a line at least 0.01 high;
        // a range of 0 to 0 becomes 0.005 and -0.005.
        const bool bLine = fMax - fMin < 0.01f;
        pPairs[2 * i] = bLine ? fMax + 0.005f : std::min(fMax, 1.0f);
        pPairs[2 * i + 1] = bLine ? fMin - 0.005f : std::max(fMin, -1.0f);
    }
}
}
