/*
 * Carries events from the host through ProcessMidi and on to the host's sink. In each block the
 * effect fills the queue m_Out, from which what is due goes out, while m_Sounding notes what has
 * begun and not ended, so that it can be ended from here later. Beside that, fader targets are
 * kept twice: as dictionaries in a map, and packed into one number each, which is what the audio
 * thread reads. Settings hold five numbers of each dictionary, and loading goes through
 * SetFaderEventDict, which brings both forms up to date.
 */
#include "midi/MidiPlugInShell.h"

inline namespace vxdsp {

static constexpr uint32_t kFaderTag = 0x46414445;
static constexpr char const* kFaderKeys[] = { "FaderEventID", "FaderEventCtrlIndex", "manufacturerID", "plugInID",
                                              "subID" };
// 24 bytes: the slot and five numbers of 4 bytes each. LoadFaderEventDicts skips records of
// another size, so one more key would make it pass over those that were saved without it.
static constexpr long kFaderBytes = 4 * (1 + std::size(kFaderKeys)); // in a record, behind its head

int32_t NumberInDict(__KolxDictionary const* pDictionary, char const* pKey, int32_t iElse)
{
    auto const* const p = KolxCast<__KolxNumber>(pDictionary->Get(pKey));
    return p ? int32_t(LongFromKolxNumber(p)) : iElse;
}

tIOConfig const* const* CMidiPlugInShell::GetIOConfigList() const { return s_aptNoSound; }

bool CMidiPlugInShell::SetFaderEventDict(int iSlot, __KolxDictionary const* pDictionary)
{
    if (pDictionary)
        m_FaderDicts[iSlot] = KolxRef<__KolxDictionary const>(pDictionary);
    else
        m_FaderDicts.erase(iSlot);
    // Status 0x50 and target 3 become 0x500003. Slots outside the range keep their dictionary but
    // have no packed form, so GetFaderEventPrototype returns false for them.
    if (iSlot >= 0 && iSlot < kMaxFaderSlots)
        m_auPrototypes[iSlot] = !pDictionary ? 0u
                                             : uint32_t(NumberInDict(pDictionary, kFaderKeys[0], -1) & 0xFF) << 16 |
                                                   uint32_t(NumberInDict(pDictionary, kFaderKeys[1], -1) & 0xFFFF);
    return true;
}

__KolxDictionary const* CMidiPlugInShell::GetFaderEventDict(int iSlot)
{
    const auto it = m_FaderDicts.find(iSlot);
    return it == m_FaderDicts.end() ? nullptr : it->second.Get();
}

bool CMidiPlugInShell::GetFaderEventPrototype(int iSlot, TEvent* pEvent) const
{
    const uint32_t u = iSlot >= 0 && iSlot < kMaxFaderSlots ? m_auPrototypes[iSlot].Get() : 0u;
    if (u == 0)
        return false;
    pEvent->status = uint8_t(u >> 16);
    pEvent->m_uFaderTarget = uint16_t(u);
    return true;
}

void CMidiPlugInShell::LoadValues(CStoredSetting const& setting)
{
    for (int i = 1; i < GetNumSavedControllers(); ++i)
        if (CCTRLController const* const p = GetController(i); p && !p->CheckFlag(CCTRLController::kFlagNotSaved))
            LoadValue(i, setting.Get(i));
    ControllerChanged();
}

void CMidiPlugInShell::AddFaderEventDicts(CStoredSetting& setting, bool bSameSize)
{
    for (int i = 0; i < GetFaderEventDictCount(); ++i)
        if (__KolxDictionary const* const p = GetFaderEventDict(i)) {
            setting.AddRecord(kFaderTag);
            setting.AddInt32(i);
            for (char const* pKey : kFaderKeys)
                setting.AddInt32(NumberInDict(p, pKey, -1));
        }
    // A record takes 8 + 24 = 32 bytes, so each slot without a target adds 32 zeros, and the size
    // depends on the number of slots alone. The zeros have a loop of their own to stay behind all
    // records.
    for (int i = 0; bSameSize && i < GetFaderEventDictCount(); ++i)
        if (!GetFaderEventDict(i))
            setting.AppendZeros(8 + kFaderBytes);
}

void CMidiPlugInShell::LoadFaderEventDicts(CStoredSetting const& setting)
{
    CChunkReader reader = setting.Records();
    while (reader.FindNextChunk(kFaderTag)) {
        if (reader.GetBytesLeft() != kFaderBytes)
            continue;
        // Reads in the order in which AddFaderEventDicts wrote: the slot, then the numbers along
        // kFaderKeys.
        const int iSlot = reader.ReadInt32();
        const auto pDictionary = KolxAdopt(__KolxDictionary::CreateMutable());
        for (char const* pKey : kFaderKeys)
            pDictionary->Put(pKey, KolxNumberWithLong(reader.ReadInt32()));
        pDictionary->Set("LoadedFromSetting", kKolxTrue);
        SetFaderEventDict(iSlot, pDictionary.Get());
    }
}

// What a MIDI cable can carry, and the host's own fader events
static bool MaySend(CMidiPlugInShell::TEvent const& event)
{
    if (event.status >= 0x40 && event.status <= 0x5F)
        return true;
    const uint8_t uKind = event.Kind();
    return event.status >= 0x10 && (uKind == 0xC0 || uKind == 0xD0 || uKind == 0xE0 || event.index <= 127);
}

void CMidiPlugInShell::OnExecute(TProcessInfo* pInfo)
{
    const long lPosition = pInfo->m_lPosition, lEnd = lPosition + pInfo->m_lFrames;
    // If 1000 was expected and the block begins at 5000, an event due at 1100 moves to 5100.
    if (lPosition != m_lNextPosition) // what is on its way comes after the same time as without the jump
        m_Out.Move(lPosition - m_lNextPosition);
    if (m_bEndSounding.Take())
        m_Sounding.TakeAll([](auto&) { return true; },
                           [&](THeldNote const& note) { m_Out.In(note.Event(lPosition, note.m_iKey, 0), false); });
    ProcessMidi(m_In, m_Out, lPosition, pInfo->m_lFrames);
    m_lNextPosition = lEnd;
    TEvent event;
    // Later events stay in the queue for the blocks to come. One that is already late gets the
    // block's first frame as its time.
    while (m_Out.Look() < lEnd) {
        m_Out.Out(event, true);
        event.m_lTime = std::max(event.m_lTime, lPosition);
        if (!pInfo->m_pEventSink || !MaySend(event)) // without a host that listens, events that are due are dropped
            continue;
        THeldNote note(event, event.GetData1());
        if (IsNoteOn(event)) {
            m_Sounding.push_back(note);
        } else if (IsNoteOff(event)) {
            event.m_lLength = 0; // only plug-ins themselves keep one in an end
            TEvent end = event;  // the event goes out as it is
            m_Sounding.TakeEnded(end, note);
        }
        pInfo->m_pEventSink->MidiEvent(&event);
    }
}
}
