/*
 * Runs a blind note finder over sound in memory, taken from the caller's buffer or decoded from a
 * file. A full run resets the finder, feeds it the sound block by block, adds silence to flush
 * what is pending, and returns a filtered copy of the events. Callers can instead feed buffers of
 * their own piece by piece and then ask for the events. Both ways share the finder and the
 * position of its last block, by which a jump back is recognised.
 */
#include "analysis/notes/NoteFinderService.h"
#include "platform/AudioFileIO.h"
#include <cstdio>
#include <algorithm>
#include <array>

inline namespace vxdsp {

// The caller's buffer is used in place and must outlive its use here. Without one there are no
// frames to run over, but the finder is still made for buffers passed to compileNextEvents. A
// block of 0 becomes 1, because the loops advance by it.
VXDSPNoteFinderService::VXDSPNoteFinderService(float* pMono, unsigned uFrames, float fFs, unsigned uBlock)
    : m_uBlock(std::max(uBlock, 1u)), m_pMono(pMono), m_llFrames(pMono ? uFrames : 0)
{
    Init(fFs);
}

// If the file can't be opened or gives no buffer, m_pFinder stays null: IsOpen returns false and
// the setters do nothing.
VXDSPNoteFinderService::VXDSPNoteFinderService(CFileRef& file, unsigned uBlock) : m_uBlock(std::max(uBlock, 1u))
{
    CAudioFileIO reader;
    if (reader.Open(file, 0) != 0)
        return;
    m_pOwned.reset(reader.CreateMonoBuffer(m_llFrames, 0, 0));
    m_pMono = m_pOwned.get();
    if (m_pMono)
        Init(float(reader.GetSampleRate()));
}

void VXDSPNoteFinderService::Init(float fFs)
{
    m_pProcData = std::make_unique<CProcData>(long(m_uBlock), fFs, 0.0004f);
    m_pFinder = std::make_unique<CNoteFinderBlind>(*m_pProcData, CNoteFinderAlgo::UsualDecimation(fFs), true);
    m_pFinder->SetAgeThreshold(4);
    m_pFinder->SetAnalysis(true);
}

void VXDSPNoteFinderService::setTuning(float fHz)
{
    if (m_pFinder)
        m_pFinder->SetTuning(fHz);
}
void VXDSPNoteFinderService::setThreshold(float fDB)
{
    if (m_pFinder)
        m_pFinder->SetThreshold(fDB);
}
void VXDSPNoteFinderService::setAgeThreshold(long lSpectra)
{
    if (m_pFinder)
        m_pFinder->SetAgeThreshold(lSpectra);
}
void VXDSPNoteFinderService::setSecondChanceTime(long lSpectra)
{
    if (m_pFinder)
        m_pFinder->SetSecondChanceTime(lSpectra);
}
void VXDSPNoteFinderService::setAvgAmntPercentage(float fPercent)
{
    if (m_pFinder)
        m_pFinder->SetAvgAmntPercentage(fPercent);
}
void VXDSPNoteFinderService::setMinPartialsPerGroup(long lCount)
{
    if (m_pFinder)
        m_pFinder->SetMinPartialsPerGroup(lCount);
}
void VXDSPNoteFinderService::setMinPartialsPerLivingGroup(long lCount)
{
    if (m_pFinder)
        m_pFinder->SetMinPartialsPerLivingGroup(lCount);
}
void VXDSPNoteFinderService::setHardwareDelay(float) {}
void VXDSPNoteFinderService::setTypeOfEventsCollected(bool bNoteOns, bool bNoteOffs, bool bPitchTracking)
{
    if (m_pFinder)
        m_pFinder->SetTypeOfEventsCollected(bNoteOns, bNoteOffs, bPitchTracking);
}
void VXDSPNoteFinderService::setReferenceEvents(VXDSPEvents const& events)
{
    if (m_pFinder)
        m_pFinder->SetAprioriEvents(events);
}

VXDSPEvents VXDSPNoteFinderService::createSimilarEventsFromReferenceEvents(bool bKeepPitch, bool bKeepTiming) const
{
    return m_pFinder ? m_pFinder->CreateSimilarEvents(bKeepPitch, bKeepTiming) : VXDSPEvents();
}

// The finder's own list, which still holds the overtones that compileEvents removes from its copy.
VXDSPEvents* VXDSPNoteFinderService::NoteEventsPointer()
{
    return m_pFinder ? m_pFinder->GetAllEventsPointer() : nullptr;
}

bool VXDSPNoteFinderService::compileNextEvents(float* pMono, long long llPosition, long long llFrames)
{
    if (!pMono || !m_pFinder)
        return false;
    // The position has gone back, so another sound begins. Hosts that count in seconds may be a few frames off.
    const long long llEnd = m_pProcData->m_lPosition + m_pProcData->m_lFrames;
    // At 48 kHz the tolerance is 12000 frames. If the last block ended at 96000, a buffer at 90000
    // continues the sound, while one at 80000 ends it first, and events from that ending count for
    // the result too.
    bool bAny = llPosition < llEnd - (long long)(0.25f * m_pProcData->m_fFs) && m_pFinder->EndSound() > 0;
    for (long long ll = 0; ll < llFrames; ll += m_uBlock) {
        m_pFinder->MakeRoom();
        m_pProcData->BeginBlock(long(std::min<long long>(m_uBlock, llFrames - ll)), long(llPosition + ll));
        bAny |= m_pFinder->ProcessBuffer(pMono + ll) > 0;
    }
    return bAny;
}

VXDSPEvents VXDSPNoteFinderService::compileEvents() { return compileEvents(kVXProgressIndicatorEmptyID); }

VXDSPEvents VXDSPNoteFinderService::compileEvents(unsigned long uProgress)
{
    if (m_pFinder && m_llFrames > 0) // otherwise the events of the caller's buffers are asked for
        m_pFinder->Reset();
    for (long long ll = 0; ll < m_llFrames; ll += m_uBlock) {
        // Stopping early still yields the events of the sound so far, as the silence below is
        // processed all the same.
        if (VXSetProgressIndicatorValue(uProgress, float(ll) / float(m_llFrames)) != 0)
            break;
        compileNextEvents(m_pMono + ll, m_llFrameOffset + ll, std::min<long long>(m_uBlock, m_llFrames - ll));
    }
    if (!m_pFinder)
        return {};
    // Notes are reported, and end, with this delay
    std::vector<float> vSilence(size_t(2 * m_pFinder->GetAnalysisSpan()));
    // Starts right where the last block ended, so that it continues the sound instead of counting
    // as a jump back.
    compileNextEvents(vSilence.data(), m_pProcData->m_lPosition + m_pProcData->m_lFrames, (long long)vSilence.size());
    VXDSPEvents events = *m_pFinder->GetAllEventsPointer();
    // Removes overtones that only flared up, with all their events
    std::array<bool, 256> abOvertone{}; // by note number: whether its latest note was an overtone
    // Relies on list order: a note 72 of length 1 marks its number, so the 0xA0 events for 72
    // behind it go too, until a longer 72 clears the mark.
    const auto isOvertone = [&](VXDSPEvent const& e) {
        bool& bOvertone = abOvertone[e.m_u8Data1];
        if (e.m_u16Status != 0xA0) // events of the pitch have no length
            bOvertone = e.m_llLength <= 1;
        return bOvertone;
    };
    std::erase_if(events, isOvertone);
    return events;
}

// After each block, appends a record for every listed note that has an envelope: number and count
// as 32-bit integers, then the floats. Three values thus take 20 bytes.
bool VXDSPNoteFinderService::BuildProfile(unsigned, VXDSPEvents& notes, char const* pPath)
{
    std::FILE* const pFile = std::fopen(pPath, "ab");
    if (!pFile)
        return false;
    bool bOK = true;
    for (long long ll = 0; bOK && ll < m_llFrames; ll += m_uBlock) {
        compileNextEvents(m_pMono + ll, m_llFrameOffset + ll, std::min<long long>(m_uBlock, m_llFrames - ll));
        for (VXDSPEvent const& note : notes) {
            TNoteFinderProfile profile;
            profile.m_uNote = note.m_u8Data1;
            if (!m_pFinder->GetTuneEnvelope(profile))
                continue;
            const uint32_t auHead[] = { profile.m_uNote, profile.m_uCount };
            bOK = bOK && std::fwrite(auHead, sizeof auHead, 1, pFile) == 1 &&
                  std::fwrite(profile.m_afValues, sizeof(float), profile.m_uCount, pFile) == profile.m_uCount;
        }
    }
    // fclose stands first so that the file is closed even after a failed write.
    return std::fclose(pFile) == 0 && bOK;
}

bool VXDSPNoteFinderService::IsOpen() const { return m_pFinder != nullptr; }
float VXDSPNoteFinderService::GetSampleRate() const { return m_pProcData ? m_pProcData->m_fFs : 0.0f; }
void VXDSPNoteFinderService::setEventType(bool bNoteOns, bool bNoteOffs, bool bPitchTracking)
{
    setTypeOfEventsCollected(bNoteOns, bNoteOffs, bPitchTracking);
}
// Shifts only the service's own sound; positions passed to compileNextEvents by a caller are taken
// as they are.
void VXDSPNoteFinderService::setFrameOffset(long long llFrames) { m_llFrameOffset = llFrames; }
VXDSPNoteFinderService::~VXDSPNoteFinderService() = default;
}
