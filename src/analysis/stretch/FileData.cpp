/*
 * Holds a loop: its sound, description and transients, and stretched copies of it that are made in
 * the background. ReadFromFile fills in the description and lets Load bring in the sound, on the
 * caller's thread or as a job. Playing goes through read, which shares m_ReadMutex with SetSound
 * and does not wait for it. Transients exist twice, as the owner's list and as a copy for engines.
 * A FileDataClip is a part of a parent: it has its own transients and copies, but reads the
 * parent's sound.
 */
#include "analysis/stretch/FileData.h"
#include "platform/AudioFileIO.h"
#include "platform/Hardware.h"
#include "platform/MappedFile.h"
#include "platform/Notifications.h"
#include "platform/VectorDSP.h"
#include <algorithm>
#include <cmath>
#include <new>

inline namespace vxdsp {

static constexpr short kParameterError = -50, kNoMemory = -108;
static constexpr double kMinGapSeconds = 0.03; // between transients

FileData::FileData()
{
    KolxNotificationCenter::Default().AddObserver(this, kMemoryNotification, nullptr, [this](Notification const& news) {
        if (news.userInfo && IntFromKolxNumber(news.userInfo->Get(kMemoryNotificationLevel)) >= 1)
            JettisonUnusedPrerenderings();
    });
}

// The observer goes first, so that no news arrives at a half destroyed object. Then the jobs are
// waited for, because they use this object.
FileData::~FileData()
{
    KolxNotificationCenter::Default().RemoveObserver(this);
    FinishWork();
}

// Jobs that haven't begun see m_bCancelled in RunAside and do nothing; one that is running is
// waited for. The flag stays set until DropCopies clears it, so work queued in between is skipped.
void FileData::FinishWork()
{
    m_bCancelled = true;
    m_Work.Wait();
}

void FileData::DropCopies()
{
    FinishWork(); // no copy of the old sound may come later
    m_bCancelled = false;
    m_PreRenders.Clear();
}

void FileData::Init()
{
    DropCopies();
    // Clips make their copies from this object's sound, so their jobs have to end as well before
    // it goes.
    for (FileData* pChild : m_vChildren)
        pChild->DropCopies();
    SetSound(nullptr);
    m_nFrames = m_nSampleRate = m_nChannels = m_nRootKey = 0;
    m_dFileTempo = 0.0;
    m_bNoStretch = false;
}

// The lock covers just the swap of two pointers. The old sound is freed with the parameter, after
// the lock is gone, so a reader that plays meanwhile misses as little as possible.
void FileData::SetSound(std::unique_ptr<TSound> pSound)
{
    {
        const std::unique_lock lock(m_ReadMutex);
        m_pSound.swap(pSound);
    }
}

bool FileData::IsAudioInRAM() const
{
    const std::shared_lock lock(m_ReadMutex);
    return m_pSound != nullptr;
}

bool FileData::IsEmpty() const
{
    return !IsAudioInRAM() && m_vTransients.empty() && m_dFileTempo == 0.0 && !m_nSampleRate && !m_nChannels &&
           !m_bNoStretch;
}

// Where there is sound already, a second call just renews tempo, key and transients. Otherwise the
// description is taken first, and the sound follows for real loops or if bLoadAlways asks for it.
// A result of 0 therefore doesn't mean that there is sound.
short FileData::ReadFromFile(CFileRef const& file, FileDataUserInfo const* pRequest)
{
    const FileDataUserInfo request = pRequest ? *pRequest : FileDataUserInfo();
    const CAudioFileIO io(file, 0);
    AudioFileInfo const& info = io.Info();
    if (IsAudioInRAM()) {
        if (!request.Transients.empty() || info.m_iTransientMarks > 0)
            TakeTransients(file, info, request);
        return 0;
    }
    // The frame count must fit into the int m_nFrames.
    if (!io.IsOpen() || info.m_llFrames < 1 || info.m_llFrames > std::numeric_limits<int>::max())
        return kParameterError;
    if (pRequest && request.Transients.empty() && info.m_iTransientMarks < 1 && !request.bLoadAlways)
        return 0;

    m_nFrames = int(info.m_llFrames);
    m_nSampleRate = int(info.m_uSampleRate);
    m_nChannels = int(info.m_uChannels);
    m_nRootKey = info.m_uRootKey;
    m_bNoStretch = info.m_bNoStretch;
    // BeatsToTempo counts eighths, hence twice the quarters. A beat count in the request replaces
    // this tempo in TakeTransients.
    m_dFileTempo = BeatsToTempo(2.0 * info.Quarters());
    TakeTransients(file, info, request);
    const bool bLoop = info.m_iTransientMarks > 0 && info.m_uBeats > 0;
    if (!bLoop && !(pRequest && request.bLoadAlways))
        return 0;
    if (request.nReadMode == 0) {
        const short nStatus = Load(file, request.nStorage);
        if (nStatus == 0 && request.fTargetTempo > 0.0f)
            PreRenderWithTempoAndTranspose(double(request.fTargetTempo), double(request.fTranspose),
                                           PreRenderSynchronous);
        return nStatus;
    }
    if (request.nReadMode != 1)
        return kParameterError;

    int nSemitones = int(request.fTranspose);
    if (request.nTargetKey >= 0 && m_nRootKey > 0) {
        nSemitones = (request.nTargetKey - m_nRootKey) % 12;
        // Takes the shorter way round the octave: from root 60 to key 70 it is 10 semitones up,
        // which become 2 down. The result stays within -7 to 7.
        nSemitones += nSemitones > 7 ? -12 : nSemitones < -7 ? 12 : 0;
    }
    const double dFactor = StretchFactorForTempoAndTranspose(double(request.fTargetTempo), nSemitones);
    // The call returns before the job runs, so the job owns copies of the file, the request and
    // the transients. pfnDone is called even if loading failed, but not if the job was cancelled
    // before it began.
    RunAside(PreRenderDefaultPriority, [this, file, request, dFactor, vTransients = m_vTransients] {
        if (Load(file, request.nStorage) == 0 && dFactor > 1.0 && m_PreRenders.Begin(dFactor))
            MakeCopy(dFactor, vTransients);
        if (request.pfnDone)
            request.pfnDone(request.pContext);
    });
    return 0;
}

void FileData::TakeTransients(CFileRef const& file, AudioFileInfo const& info, FileDataUserInfo const& request)
{
    if (request.fBeats > 0.0f)
        m_dFileTempo = BeatsToTempo(double(request.fBeats));
    if (request.nRootKey > 0)
        m_nRootKey = request.nRootKey;
    // Transients in the request go before the marks in the file. If the marks can't be read, the
    // list stays empty and SetTransientVector makes one slice of the whole loop.
    std::vector<long> vTransients = request.Transients;
    if (vTransients.empty() && info.m_iTransientMarks > 0) {
        vTransients.resize(size_t(info.m_iTransientMarks));
        AudioFileInfo unused;
        if (GetAudioFileInfo(file, 0, &unused, vTransients.data(), long(vTransients.size() * sizeof(long)),
                             kGetTransientMarks) != 0)
            vTransients.clear();
    }
    SetTransientVector(vTransients);
}

bool FileData::MapFile(CFileRef const& file, AudioFileInfo const& info, TSound& sound)
{
    // Rounds up to whole bytes: 12 bits take 2, 20 bits take 3. A negative size tells the
    // converter that the bytes are swapped.
    const int nBytes = int(info.m_uBitsPerSample + 7) / 8, nBytesPerFrame = nBytes * int(info.m_uChannels);
    sound.m_pConvert = GetConvertNToFloat(info.m_bSwapped ? -nBytes : nBytes, info.m_iSampleKind);
    const bool bUnsigned = info.m_uFileType == kAudioFileTypeWave && info.m_uBitsPerSample <= 8;
    // read hands the converter two output buffers at most, so files with more channels aren't
    // mapped. WAVE files with up to 8 bits hold unsigned samples, which are left to the other ways
    // of storage.
    if (info.m_bCompressed || info.m_uChannels > 2 || info.m_llDataOffset <= 0 || !sound.m_pConvert || bUnsigned)
        return false;
    sound.m_pFile = CMappedFile::Open(file.ExpandedPath());
    // read goes through the mapping without a check of its own, so the last frame has to lie
    // inside the file. The sum is made in 64 bits, since long files exceed 32.
    const auto uEnd = uint64_t(info.m_llDataOffset) + uint64_t(info.m_llFrames) * uint64_t(nBytesPerFrame);
    if (!sound.m_pFile || uEnd > sound.m_pFile->Size())
        return false;
    sound.m_pSamples = sound.m_pFile->Bytes() + info.m_llDataOffset;
    sound.m_nBytesPerFrame = nBytesPerFrame;
    sound.m_bFloats = info.m_iSampleKind == 1;
    return true;
}

// The sound is loaded before it replaces the old one, so that playing never waits for that
short FileData::Load(CFileRef const& file, int nStorage)
{
    if (nStorage < 0 || nStorage > 2)
        return kParameterError;
    CAudioFileIO io(file, 0);
    const long lFrames = std::min(io.GetNumFrames(), long(m_nFrames)), lChannels = io.GetNumChannels();
    if (!io.IsOpen() || lFrames < m_nFrames || lChannels != m_nChannels)
        return kParameterError; // the file has changed
    auto pSound = std::make_unique<TSound>();
    // Storage 0 keeps interleaved floats, 1 keeps 16 bits per channel, and 2 maps the file. If
    // mapping is refused, it goes on as with 1, after the fields that MapFile has already set are
    // cleared.
    if (nStorage != 2 || !MapFile(file, io.Info(), *pSound)) {
        *pSound = {};
        try {
            if (nStorage == 0) {
                pSound->m_vInterleaved.resize(size_t(lFrames * lChannels));
                if (const short nError = io.Read(pSound->m_vInterleaved.data(), 0, lFrames))
                    return nError;
            } else {
                pSound->m_vChannels.assign(size_t(lChannels), std::vector<int16_t>(size_t(lFrames)));
                // Each piece is interleaved: in stereo, value 5 belongs to channel 1, frame lFrom
                // + 2. Values beyond full scale are clamped, as they would overflow int16_t. read
                // scales by the inverse of 32767.
                const auto take = [&](float const* pFrames, long lFrom, long lCount) {
                    for (long i = 0; i < lCount * lChannels; ++i)
                        pSound->m_vChannels[i % lChannels][lFrom + i / lChannels] =
                            int16_t(std::nearbyint(std::clamp(pFrames[i] * 32767.0f, -32768.0f, 32767.0f)));
                };
                if (const short nError = io.ReadInPieces(0, lFrames, take))
                    return nError;
            }
        } catch (const std::bad_alloc&) {
            return kNoMemory;
        }
    }
    SetSound(std::move(pSound));
    return 0;
}

// The part of the request behind the end becomes silence: of 256 frames from 900 in a sound of
// 1000, 100 are read and 156 cleared. False means that nothing was read and the buffers are
// silent, also when the lock wasn't free.
bool FileData::read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool bReverse, bool, unsigned*)
{
    const std::shared_lock lock(m_ReadMutex, std::try_to_lock);            // fails while the sound is replaced
    const unsigned uHeld = lock.owns_lock() && m_pSound ? numFrames() : 0; // while there is a sound, it stays
    const unsigned uLeft = uStart < uHeld ? std::min(uFrames, uHeld - uStart) : 0;
    for (unsigned c = 0; c < uChannels; ++c)
        Vec::Clear(ppTo[c] + uLeft, uFrames - uLeft);
    if (!uLeft)
        return false;

    TSound const& sound = *m_pSound;
    // In reverse, uStart counts from the end. For the first 100 of 1000 frames, frames 900 to 999
    // are read, and each channel is turned round below.
    const size_t uFrom = bReverse ? uHeld - uStart - uLeft : uStart, uFileChannels = numChannels();
    const unsigned uOwn = unsigned(std::min<size_t>(uChannels, uFileChannels));
    if (sound.m_pSamples) {
        sound.m_pConvert(ppTo[0], sound.m_pSamples + uFrom * size_t(sound.m_nBytesPerFrame), long(uLeft),
                         uOwn > 1 ? ppTo[1] : nullptr, long(uFileChannels));
        for (unsigned c = 0; c < uOwn && sound.m_bFloats; ++c)
            SilenceDamage(ppTo[c], long(uLeft));
    } else if (!sound.m_vChannels.empty()) {
        for (unsigned c = 0; c < uOwn; ++c) {
            Vec::Int16ToFloat(sound.m_vChannels[c].data() + uFrom, ppTo[c], uLeft);
            Vec::Scale(ppTo[c], 1.0f / 32767.0f, ppTo[c], uLeft);
        }
    } else {
        for (unsigned c = 0; c < uOwn; ++c)
            Vec::Copy(sound.m_vInterleaved.data() + uFrom * uFileChannels + c, long(uFileChannels), ppTo[c], 1, uLeft);
    }
    // Channels that the file lacks repeat its last one. The file's own channels come first in this
    // loop, so in reverse the copies are taken from what is already turned round.
    for (unsigned c = 0; c < uChannels; ++c)
        if (c >= uOwn)
            Vec::Copy(ppTo[uOwn - 1], ppTo[c], uLeft);
        else if (bReverse)
            Vec::Reverse(ppTo[c], uLeft);
    return true;
}

void FileData::PrefetchMemoryMappedAudio(long lStart, long lFrames) const
{
    const std::shared_lock lock(m_ReadMutex);
    if (!m_pSound || !m_pSound->m_pSamples || lStart < 0 || lFrames < 1)
        return;
    const size_t uFrame = size_t(m_pSound->m_nBytesPerFrame);
    // The offset counts from the start of the file, so what lies before the samples is added to
    // lStart.
    m_pSound->m_pFile->Prefetch(size_t(m_pSound->m_pSamples - m_pSound->m_pFile->Bytes()) + size_t(lStart) * uFrame,
                                size_t(lFrames) * uFrame);
}

// Leaves a sorted list that begins with 0, ends with the last frame and has no slices that are too
// short. With 44100 frames at 44100 Hz the gap is 1323: from 20000, 20500 and 43000 the list
// becomes 0, 20000, 44100. The caller's vector is changed in place.
void FileData::SetTransientVector(std::vector<long>& v)
{
    std::sort(v.begin(), v.end());
    if (v.empty() || v.front() != 0)
        v.insert(v.begin(), 0);
    // A quarter of the length limits the gap, so that very short loops keep some of their
    // transients.
    const long lEnd = long(numFrames()), lMinGap = std::min(long(kMinGapSeconds * samplerate()), lEnd / 4);
    while (v.size() > 1 && v.back() > lEnd - lMinGap)
        v.pop_back();
    // A mark exactly at the limit moves to the end; those behind it were removed above.
    if (v.size() > 1 && v.back() == lEnd - lMinGap)
        v.back() = lEnd;
    else
        v.push_back(lEnd);
    if (v.size() > 2) {
        std::vector<long> vKept;
        for (long l : v)
            if (l <= lEnd && (vKept.empty() || l - vKept.back() > lMinGap))
                vKept.push_back(l);
        v.swap(vKept);
    }
    // This has to come before the children are told, because a clip takes its transients from its
    // parent's list and not from the argument.
    PutTransients(v);
    for (FileData* pChild : m_vChildren) {
        std::vector<long> vOwn = v;
        pChild->SetTransientVector(vOwn);
    }
}

// The owner works with m_vTransients. Readers get a new list as a whole, so they don't see one
// that is half changed.
void FileData::PutTransients(std::vector<long> v)
{
    m_vTransients = v;
    m_ReadTransients.Replace(std::make_unique<const std::vector<long>>(std::move(v)));
}

bool FileData::IntegrityCheck()
{
    if (!SimpleIntegrityCheck() || !IsAudioInRAM())
        return false;
    bool bGood = false;
    ReadTransients([&](std::vector<long> const& v) { // the copy, since engines call this, too
        // The search finds a neighbour that is equal or smaller, so a good list rises strictly,
        // with no empty slices.
        bGood = !v.empty() && v.front() == 0 && v.back() <= long(m_nFrames) &&
                std::adjacent_find(v.begin(), v.end(), std::greater_equal<long>()) == v.end();
    });
    return bGood;
}

// In reverse the list is mirrored at its last entry: 0, 100, 300 becomes 0, 200, 300, so index 1
// gives 200. An index that is too high gives the last entry.
long FileData::TransientPosForIndex(std::vector<long> const& v, unsigned uIndex, bool bReverse)
{
    if (v.empty())
        return 0;
    const size_t uLast = v.size() - 1, i = std::min<size_t>(uIndex, uLast);
    return bReverse ? v[uLast] - v[uLast - i] : v[i];
}

// The inverse of TransientPosForIndex: the slice in which a position lies. With 0, 100, 300 in
// reverse, position 250 is mirrored to 50, the search finds 100, and the result is 1, the slice
// from 200 to 300. Positions before the start give 0.
long FileData::IndexForTransientPos(std::vector<long> const& v, long lPosition, bool bReverse)
{
    long lIndex = 0;
    if (!v.empty() && bReverse) // the first that lies at or behind the mirrored position
        lIndex = v.end() - std::lower_bound(v.begin(), v.end(), v.back() - lPosition) - 1;
    else if (!v.empty())
        lIndex = std::upper_bound(v.begin(), v.end(), lPosition) - v.begin() - 1;
    return std::max(lIndex, 0L);
}

long FileData::TransientPosForIndex(unsigned uIndex, bool bReverse) const
{
    long lPosition = 0;
    ReadTransients([&](std::vector<long> const& v) { lPosition = TransientPosForIndex(v, uIndex, bReverse); });
    return lPosition;
}

long FileData::IndexForTransientPos(long lPosition, bool bReverse) const
{
    long lIndex = 0;
    ReadTransients([&](std::vector<long> const& v) { lIndex = IndexForTransientPos(v, lPosition, bReverse); });
    return lIndex;
}

// A file at 120 that plays at 90 gets 1.33, longer than it was. Without a known tempo, or for
// files that mustn't be stretched, the factor is 1.
double FileData::StretchFactorForTempo(double dTempo) const
{
    return dTempo > 0.0 && m_dFileTempo != 0.0 && !m_bNoStretch ? m_dFileTempo / dTempo : 1.0;
}

void FileData::SetFileTempo(double dTempo)
{
    m_dFileTempo = dTempo;
    for (FileData* pChild : m_vChildren)
        pChild->SetFileTempo(dTempo);
}

// The list holds plain pointers and doesn't own them, so a child has to leave it before it dies,
// as FileDataClip does.
bool FileData::AddChild(FileData* pChild)
{
    if (pChild == this || TestForChild(pChild))
        return false;
    m_vChildren.push_back(pChild);
    return true;
}

void FileData::CopyDescription(FileData const& other)
{
    m_nFrames = int(other.numFrames());
    m_nSampleRate = other.m_nSampleRate;
    m_nChannels = other.m_nChannels;
    m_nRootKey = other.m_nRootKey;
    m_bNoStretch = other.m_bNoStretch;
    m_dFileTempo = other.m_dFileTempo;
    // The parent's transients count from its own start and don't fit a part of it. SetBias puts in
    // the clip's own.
    PutTransients({});
}

void FileData::RunAside(eElasticPreRenderMode eMode, std::function<void()> work)
{
    using enum TaskQueue::Priority;
    const TaskQueue::Priority ePriority = eMode == PreRenderLowPriority    ? Low
                                          : eMode == PreRenderHighPriority ? High
                                          : eMode == PreRenderBackground   ? Background
                                                                           : Default;
    // The flag is tested when the job starts, not when it is queued, so a cancel still reaches
    // waiting jobs.
    m_Work.Async(TaskQueue::Global(ePriority), [this, work = std::move(work)] {
        if (!m_bCancelled)
            work();
    });
}

// Without memory for it there is no copy, and the loop is stretched while it plays
void FileData::MakeCopy(double dFactor, std::vector<long> const& vTransients)
{
    try {
        CreateTimeStretchOffLine(this, dFactor, 2, vTransients);
    } catch (const std::bad_alloc&) {
    }
    // Reached after a lack of memory, too: each Begin that succeeded needs its End.
    m_PreRenders.End(dFactor);
}

void FileData::PreRender(double dFactor, double dFrom, double dWidth, eElasticPreRenderMode eMode, void* pContext,
                         void (*pfnDone)(void*))
{
    // Find comes first, because a Begin that succeeds must be followed by End. If a copy is there
    // or Begin refuses, nothing is queued and pfnDone isn't called.
    if (m_PreRenders.Find(dFrom, dWidth) || !m_PreRenders.Begin(dFactor))
        return;
    std::vector<long> vTransients;
    ReadTransients([&](std::vector<long> const& v) { vTransients = v; }); // engines call this
    if (eMode == PreRenderSynchronous)
        return MakeCopy(dFactor, vTransients);
    RunAside(eMode, [=, this] {
        MakeCopy(dFactor, vTransients);
        if (pfnDone)
            pfnDone(pContext);
    });
}

void FileData::PreRenderWithTempoAndTranspose(double dTempo, double dTranspose, eElasticPreRenderMode eMode)
{
    if (dTempo > 0.0)
        PreRenderWithStretchFactorAndTranspose(StretchFactorForTempoAndTranspose(dTempo, dTranspose), 0.0, eMode);
}

void FileData::PreRenderWithStretchFactorAndTranspose(double dFactor, double, eElasticPreRenderMode eMode)
{
    // Copies are made just for loops that get longer; a factor of 1 or less needs none.
    if (dFactor > 1.0)
        PreRender(dFactor, dFactor, 0.0, eMode);
}

// The jobs read through m_pParent, so they end before the clip leaves it. The base class's
// destructor would wait too late for that.
FileDataClip::~FileDataClip()
{
    FinishWork();
    if (m_pParent)
        m_pParent->RemoveChild(this);
}

bool FileDataClip::SetParent(FileData* pParent)
{
    // This comes before anything changes: shared_from_this throws if no shared_ptr owns the
    // parent, and the clip then stays as it was. The pointer keeps the parent alive as long as the
    // clip uses it.
    std::shared_ptr<FileData> pNew = pParent ? pParent->shared_from_this() : nullptr;
    DropCopies();
    if (m_pParent)
        m_pParent->RemoveChild(this);
    m_pParent = std::move(pNew);
    m_nClipLength = m_nClipStart = 0; // all of it, until a part is chosen
    if (!pParent)
        return false;
    CopyDescription(*pParent);
    return pParent->AddChild(this);
}

bool FileDataClip::SetBias(int nLength, int nStart)
{
    if (!m_pParent || (nLength == m_nClipLength && nStart == m_nClipStart))
        return false;
    DropCopies();
    const int nParentFrames = int(m_pParent->numFrames());
    // The start is limited first, then the length by what is left: start 800 and length 500 in a
    // parent of 1000 give 800 and 200.
    m_nClipStart = std::clamp(nStart, 0, nParentFrames);
    m_nClipLength = m_nFrames = std::clamp(nLength, 0, nParentFrames - m_nClipStart);
    std::vector<long> vTransients = m_pParent->Transients();
    SetTransientVector(vTransients);
    return true;
}

// Takes those of the parent that lie in the clip
void FileDataClip::SetTransientVector(std::vector<long>& vTransients)
{
    std::vector<long> vOwn = { 0 };
    for (long l : m_pParent ? m_pParent->Transients() : vTransients)
        if (l - m_nClipStart >= 1 && l - m_nClipStart < m_nClipLength)
            vOwn.push_back(l - m_nClipStart);
    FileData::SetTransientVector(vOwn);
}

bool FileDataClip::read(float** ppTo, unsigned uChannels, unsigned uStart, unsigned uFrames, bool bReverse, bool b,
                        unsigned* puTransient)
{
    // Not beyond the clip
    const unsigned uLength = numFrames(), uLeft = uStart < uLength ? std::min(uFrames, uLength - uStart) : 0;
    for (unsigned c = 0; c < uChannels; ++c)
        Vec::Clear(ppTo[c] + uLeft, uFrames - uLeft);
    if (!m_pParent || !uLeft)
        return false;
    // The parent counts from its end in reverse. A clip of 300 frames from 200 in a parent of 1000
    // then begins at 1000 - 200 - 300 = 500.
    const unsigned uFrom =
        bReverse ? m_pParent->numFrames() - unsigned(m_nClipStart) - uLength : unsigned(m_nClipStart);
    return m_pParent->read(ppTo, uChannels, uFrom + uStart, uLeft, bReverse, b, puTransient);
}

bool FileData::SimpleIntegrityCheck() const { return m_nFrames > 0 && m_nSampleRate >= 44100 && m_nChannels > 0; }
// Beats are eighths here: 16 of them in 4 seconds give 30 * 16 / 4 = 120 quarters per minute.
// TempoToBeats is the inverse.
double FileData::BeatsToTempo(double dBeats) const { return dBeats > 0.0 ? 30.0 * dBeats / Seconds() : 0.0; }
double FileData::TempoToBeats(double dTempo) const { return dTempo > 0.0 ? Seconds() * dTempo / 30.0 : 0.0; }
double FileData::StretchFactorForTempoAndTranspose(double dTempo, double dTranspose) const
{
    // Transposition is part of the length: 12 semitones up at the file's tempo give 2, a copy of
    // double length that is back in time when played twice as fast.
    return std::exp2(dTranspose / 12.0) * StretchFactorForTempo(dTempo);
}
bool FileData::TestForChild(FileData* pChild) const
{
    return std::find(m_vChildren.begin(), m_vChildren.end(), pChild) != m_vChildren.end();
}
bool FileData::RemoveChild(FileData* pChild) { return std::erase(m_vChildren, pChild) != 0; }
void FileData::JettisonUnusedPrerenderings() { m_PreRenders.RemoveUnused(); }
}
