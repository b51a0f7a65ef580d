/*
 * Implements note and pitch events and turns lists of them into a file chunk and back. An event
 * has a few fixed properties and, when needed, a list of named numbers that is created with the
 * first one set. Writing puts a header before the events and lets each one encode itself. Reading
 * verifies that header, starts again from the front and builds the events one after another from
 * the same archive, so the order of reads must match the order of writes. Event lists hold plain
 * pointers, and whoever owns a list releases it with DeleteEvents.
 */
#include "analysis/notes/PitchEvent.h"
#include "framework/Archiver.h"
#include "platform/AudioContainer.h"
#include "platform/FileRef.h"
#include "platform/PropertyLists.h"
#include <algorithm>
#include <cstring>
#include <exception>

inline namespace vxdsp {

char const kKey_PN_VibratoStartPosition[] = "VibratoStart";
char const kKey_PN_VibratoStopPosition[] = "VibratoStop";
char const kKey_PN_Selected[] = "Selected";

// Copies of a list share the same events, so just one of them may be passed here.
void DeleteEvents(CPliantPitchEvents& events)
{
    for (CPliantPitchEvent* p : events)
        delete p;
    events.clear();
}

// ---- The interface

CPliantPitchEvent* CPliantPitchEvent::CreateNote(long long llPosition, long long llLength, float fValue, float fOffset)
{
    // The constructor takes no offset, so it is set afterwards. The caller owns the note.
    auto* const p = new CPliantPitchEventConcrete(llPosition, llLength, eKindNote, fValue);
    p->SetOffset(fOffset);
    return p;
}

CPliantPitchEvent* CPliantPitchEvent::Create(CPliantPitchEvent const* pEvent)
{
    return new CPliantPitchEventConcrete(pEvent);
}

CPliantPitchEvents* CPliantPitchEvent::ConvertChunkToVector(CChunkData& chunk, float& fReference, bool& bFailed)
{
    return CPliantPitchEventConcrete::ConvertChunkToVector(chunk, fReference, bFailed);
}

CPliantPitchEvents* CPliantPitchEvent::VectorFromFile(CFileRef const& file, float& fReference, bool& bFailed)
{
    return CPliantPitchEventConcrete::VectorFromFile(file, fReference, bFailed);
}

// ---- Copies

CPliantPitchEventConcrete::CPliantPitchEventConcrete(CPliantPitchEvent const* pEvent)
    : m_llPosition(pEvent->Position()), m_llDuration(pEvent->Length()), m_fValue(pEvent->Value()),
      m_fOffset(pEvent->Offset()), m_eKind(pEvent->Kind())
{}

// Assignment leaves gain, formant shift and offset alone, so a true copy has to take these three
// here before it hands over the rest.
CPliantPitchEventConcrete::CPliantPitchEventConcrete(CPliantPitchEventConcrete const& other)
    : m_fGain(other.m_fGain), m_fFormantShift(other.m_fFormantShift), m_fOffset(other.m_fOffset)
{
    *this = other;
}

CPliantPitchEventConcrete& CPliantPitchEventConcrete::operator=(CPliantPitchEventConcrete const& other)
{
    m_llPosition = other.m_llPosition;
    m_llDuration = other.m_llDuration;
    m_fValue = other.m_fValue;
    m_eKind = other.m_eKind;
    // The named values are copied, not shared, so later changes to one event don't show in the
    // other. The new list exists before the old one is released, which lets an event be assigned
    // to itself.
    m_pKeys = other.m_pKeys ? std::make_unique<std::vector<TKey>>(*other.m_pKeys) : nullptr;
    return *this;
}

// If position and value differ, the mask is 1 + 4 = 5. Numbers are compared exactly, without a
// tolerance. The answer of -1 for another kind makes AssessCompareResult report a difference for
// whatever it is asked.
int CPliantPitchEventConcrete::Compare(CPliantPitchEvent const* pOther) const
{
    if (!pOther->IsKind(m_eKind))
        return -1;
    return (m_llPosition != pOther->Position()) << eComparePosition |
           (m_llDuration != pOther->Length()) << eCompareDuration | (m_fValue != pOther->Value()) << eCompareValue |
           (m_fOffset != pOther->Offset()) << eCompareOffset;
}

// For a mask of 5, eCompareValue gives 5 >> 2 & 1 = 1, a difference, and eCompareDuration gives 0.
// A property outside the enum counts as different.
bool CPliantPitchEventConcrete::AssessCompareResult(int iMask, eComparison eWhat)
{
    return eWhat < eComparePosition || eWhat > eCompareOffset || (iMask >> eWhat & 1) != 0;
}

// ---- Values by name

template <class T> void CPliantPitchEventConcrete::SetKey(std::string_view sKey, T value)
{
    if (!m_pKeys)
        m_pKeys = std::make_unique<std::vector<TKey>>();
    for (TKey& key : *m_pKeys)
        if (key.m_sName == sKey) {
            // Setting a name again replaces the type along with the number, so a float can become
            // an integer. Names thus stay unique in the list.
            key.m_Number = value;
            return;
        }
    m_pKeys->push_back({ std::string(sKey), value });
}

template <class T> bool CPliantPitchEventConcrete::GetKey(std::string_view sKey, T& value) const
{
    if (m_pKeys)
        for (TKey const& key : *m_pKeys)
            if (key.m_sName == sKey) {
                // Converts to the type asked for, whichever was stored: 2.7 read as an integer is
                // 2. If the name is missing, the caller's value stays as it was, so it can hold a
                // default.
                std::visit([&](auto number) { value = T(number); }, key.m_Number);
                return true;
            }
    return false;
}

void CPliantPitchEventConcrete::SetValueForKey(std::string_view sKey, float fValue) { SetKey(sKey, fValue); }
void CPliantPitchEventConcrete::SetValueForKey(std::string_view sKey, long long llValue) { SetKey(sKey, llValue); }
bool CPliantPitchEventConcrete::FloatValueForKey(std::string_view sKey, float& fValue) const
{
    return GetKey(sKey, fValue);
}
bool CPliantPitchEventConcrete::Int64ValueForKey(std::string_view sKey, long long& llValue) const
{
    return GetKey(sKey, llValue);
}

// A list that becomes empty is kept, and Encode then writes an empty dictionary for it.
bool CPliantPitchEventConcrete::ClearKey(std::string_view sKey)
{
    if (m_pKeys)
        std::erase_if(*m_pKeys, [&](TKey const& key) { return key.m_sName == sKey; });
    return m_pKeys != nullptr;
}

// ---- As bytes

static constexpr uint8_t kRecordVersion = 1;
// Version 1, position 8, duration 8, kind 1, value 4, offset 4 and the flag for named values 1
// make 27 bytes.
static constexpr size_t kRecordBytes = 27; // the least

// The fixed part comes first; its last byte tells the reader whether a dictionary follows. Gain
// and formant shift are left out.
void CPliantPitchEventConcrete::Encode(CArchiver& archive) const
{
    archive << kRecordVersion << int64_t(m_llPosition) << int64_t(m_llDuration) << uint8_t(m_eKind) << m_fValue
            << m_fOffset << uint8_t(m_pKeys != nullptr);
    if (!m_pKeys)
        return;
    const KolxRef<__KolxDictionary> pDictionary = KolxAdopt(__KolxDictionary::CreateMutable());
    // Float and integer are stored as different kinds of number, by which the reader restores the
    // same type.
    for (TKey const& key : *m_pKeys)
        if (float const* pFloat = std::get_if<float>(&key.m_Number))
            pDictionary->Put(key.m_sName.c_str(), KolxNumberWithFloat(*pFloat));
        else
            pDictionary->Put(key.m_sName.c_str(), KolxNumberWithLong(std::get<long long>(key.m_Number)));
    archive << KolxAdopt(KolxPListCreateData(pDictionary.Get(), kPListBinary)).Get();
}

// Values that are missing at the end are read as 0
CPliantPitchEventConcrete::CPliantPitchEventConcrete(CUnArchiver& archive)
{
    // A record of another version leaves the event with its default values.
    if (uint8_t(archive) != kRecordVersion)
        return;
    m_llPosition = int64_t(archive);
    m_llDuration = int64_t(archive);
    m_eKind = eEventKinds(uint8_t(archive));
    m_fValue = float(archive);
    m_fOffset = float(archive);
    if (uint8_t(archive) == 0)
        return;
    __KolxData const* pData = nullptr;
    archive >> pData;
    // The archive hands over the data object, and the reference releases it on each way out.
    const KolxRef<__KolxData const> pOwned = KolxAdopt(pData);
    if (!pData)
        return;
    const auto pTree = ReadPList(pData->Bytes(), pData->Length());
    // If the property list can't be read as a dictionary, the event keeps its fixed properties and
    // has no named values.
    if (auto const* const pDictionary = KolxCast<__KolxDictionary>(pTree.Get()))
        pDictionary->ForEach([&](void const* pKey, void const* pValue) {
            const std::string& sName = static_cast<__KolxString const*>(pKey)->Text();
            if (auto const* const pNumber = KolxCast<__KolxNumber>(pValue); pNumber && pNumber->IsFloat())
                SetKey(sName, float(pNumber->Double()));
            else if (pNumber)
                SetKey(sName, (long long)(pNumber->Long()));
        });
}

// ---- The chunk

static constexpr uint32_t kChunkID = FourCC("EAPN");
static constexpr int32_t kVersion = 12;
// 24 of these bytes are the five words and the reference pitch that ReadHeader takes.
static constexpr size_t kHeaderBytes = 29;

// The order of the words is fixed by ReadHeader, which looks for the version in the second and the
// number of events in the fifth.
CChunkData* CPliantPitchEventConcrete::ConvertVectorToChunk(CPliantPitchEvents const& events, float fReference)
{
    CArchiver archive(kVersion);
    archive << int32_t(0) << kVersion << int32_t(1) << int32_t(0) << int32_t(events.size()) << fReference;
    // Encode belongs to this class, so an event of another class is first copied into a temporary
    // one, which drops its named values.
    for (CPliantPitchEvent const* pEvent : events)
        if (auto const* const pConcrete = dynamic_cast<CPliantPitchEventConcrete const*>(pEvent))
            pConcrete->Encode(archive);
        else
            CPliantPitchEventConcrete(pEvent).Encode(archive);
    std::vector<char> vBytes;
    archive.CreateData(vBytes);
    auto pChunk = std::make_unique<CChunkData>();
    // Allocated with new[], because chunk data is released with delete[] throughout.
    pChunk->data = new unsigned char[vBytes.size()];
    std::memcpy(pChunk->data, vBytes.data(), vBytes.size());
    pChunk->size = long(vBytes.size());
    pChunk->identifier = kChunkID;
    return pChunk.release();
}

static CUnArchiver Archive(CChunkData const& chunk)
{
    return CUnArchiver(reinterpret_cast<char*>(chunk.data), (unsigned long)(chunk.size));
}

// Reads the header. Answers how many events follow; -1: it doesn't fit.
static long ReadHeader(CUnArchiver& archive, float fReference)
{
    const int iVersion = archive.Version();
    int32_t aWords[5];
    for (int32_t& i32 : aWords)
        archive >> i32;
    const float fStored = archive;
    // The pitch must match exactly: a chunk stored for 440 doesn't fit a request for 442. A
    // negative count is passed on and fails the test in VerifyChunk just like -1.
    return iVersion == kVersion && aWords[1] == kVersion && fStored == fReference ? long(aWords[4]) : -1;
}

bool CPliantPitchEventConcrete::VerifyChunk(CChunkData const& chunk, float fReference)
{
    if (chunk.identifier != kChunkID || !chunk.data || size_t(chunk.size) < kHeaderBytes)
        return false;
    CUnArchiver archive = Archive(chunk);
    return ReadHeader(archive, fReference) >= 0;
}

CPliantPitchEvents* CPliantPitchEventConcrete::ConvertChunkToVector(CChunkData const& chunk, float fReference,
                                                                    bool& bFailed)
{
    // Null with bFailed unchanged means that the chunk doesn't fit. As bFailed is set here but not
    // cleared, the caller must start it at false.
    if (!VerifyChunk(chunk, fReference))
        return nullptr;
    // VerifyChunk read through an archive of its own. This one starts at the front again, and
    // ReadHeader moves it to the first event.
    CUnArchiver archive = Archive(chunk);
    const long lCount = ReadHeader(archive, fReference);
    // Tests the count before memory is reserved for it. The division rounds up because the last
    // record may be cut short: 55 bytes allow (55 + 26) / 27 = 3 events.
    if (size_t(lCount) > (archive.Size() + kRecordBytes - 1) / kRecordBytes) { // more events than the chunk can hold
        bFailed = true;
        return nullptr;
    }
    auto pEvents = std::make_unique<CPliantPitchEvents>();
    // With the space reserved, push_back can't fail and lose an event that was just created.
    pEvents->reserve(size_t(lCount));
    try {
        for (long l = 0; l < lCount; ++l)
            pEvents->push_back(new CPliantPitchEventConcrete(archive));
    } catch (const std::exception&) {
        // The vector doesn't own its events, so those read before the failure are deleted by hand.
        DeleteEvents(*pEvents);
        bFailed = true;
        return nullptr;
    }
    return pEvents.release();
}

bool CPliantPitchEventConcrete::ChunkFromFile(CChunkData& chunk, CFileRef const& file)
{
    // The caller has to set the identifier beforehand; a chunk with another one is refused without
    // touching the file. After a read, the data is the caller's to release.
    return chunk.identifier == kChunkID && CFileUtilReadData(file, chunk, pcPliantDataChunkExtension, nullptr) == 0;
}

CPliantPitchEvents* CPliantPitchEventConcrete::VectorFromFile(CFileRef const& file, float fReference, bool& bFailed)
{
    CChunkData chunk;
    chunk.identifier = kChunkID;
    const bool bRead = ChunkFromFile(chunk, file);
    const std::unique_ptr<unsigned char[]> pOwned(chunk.data);
    return bRead ? ConvertChunkToVector(chunk, fReference, bFailed) : nullptr;
}

// Checks the header without building events, so a true result doesn't mean that the events
// themselves can be read.
bool CPliantPitchEventConcrete::VerifyChunkInFile(CFileRef const& file, float fReference)
{
    CChunkData chunk;
    chunk.identifier = kChunkID;
    const bool bRead = ChunkFromFile(chunk, file);
    const std::unique_ptr<unsigned char[]> pOwned(chunk.data);
    return bRead && VerifyChunk(chunk, fReference);
}
}
