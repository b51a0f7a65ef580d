/*
 * Lists the built-in processors and creates them from their table entries. All but the empty entry
 * share one class and differ in the two controller numbers that set transposition and velocity.
 * That class reads both values at each note and remembers, by channel and key, the pitch it sent,
 * so that a note still ends correctly after the transposition has changed.
 */
#include "midi/scripts/MidiProcessorList.h"
#include <algorithm>
#include <cstring>

inline namespace vxdsp {

namespace {
// Fits a player's keyboard to an instrument: transposes notes, and makes them softer or louder. With its defaults it
// changes nothing.
class CKeyboardProcessor final : public CMidiProcessor
{
public:
    explicit CKeyboardProcessor(TMidiProcessorEntry const& entry)
        : m_iTranspose(entry.m_aMainParameters[0]), m_iVelocity(entry.m_aMainParameters[1])
    {
        // The arrays have no initial values, so they must be filled before the first event.
        Reset();
    }
    // Parameters are numbered like controllers, so the count must reach past the higher of the
    // two: 22 and 26 give 27.
    unsigned long GetNumParameters() override { return (unsigned long)std::max(m_iTranspose, m_iVelocity) + 1; }
    bool UsesControllerIndices() const override { return true; }
    bool WantsEveryBlock() const override { return false; }
    void Reset() override
    {
        std::memset(m_aauSent, kSilent, sizeof m_aauSent);
        std::memset(m_aauDown, 0, sizeof m_aauDown);
    }

    std::unique_ptr<TMidiProcessorParameterInfo> CreateParameterInfo(long l) override
    {
        auto pInfo = CMidiProcessor::CreateParameterInfo(l);
        pInfo->m_uFlags = TMidiProcessorParameterInfo::kAutomatable;
        if (const bool bTranspose = l == m_iTranspose; bTranspose || l == m_iVelocity) {
            pInfo->m_sName = bTranspose ? "Transpose" : "Velocity";
            pInfo->m_sUnit = bTranspose ? "semi" : "%";
            pInfo->m_fMin = bTranspose ? -24.0f : 0.0f;
            pInfo->m_fMax = bTranspose ? 24.0f : 200.0f;
            // AllocateParameterCaches fills in zeros, not defaults. Until 100 is stored for the
            // velocity, notes would leave with velocity 1.
            pInfo->m_fDefault = bTranspose ? 0.0f : 100.0f;
            pInfo->m_iSteps = bTranspose ? 48 : 200;
        }
        return pInfo;
    }

    void HandleMIDI(CMidiProcessorEvent const& event) override
    {
        CMidiProcessorEvent e = event;
        if (e.Kind() != 0x80 && e.Kind() != 0x90 && e.Kind() != 0xA0)
            return Send(e);
        // Channels count from 1, so 1 becomes index 0. The masks keep both indices inside the
        // arrays for any input.
        const size_t uChannel = (e.m_uChannel - 1) & 15, uKey = e.m_uData1 & 127;
        uint8_t &uSent = m_aauSent[uChannel][uKey], &uDown = m_aauDown[uChannel][uKey];
        // The conversion drops the fraction: 2.7 transposes by 2. Notes moved outside 0 to 127
        // become silent instead of being folded back.
        const int iNote = e.m_uData1 + int(GetParameterValue(m_iTranspose));
        const uint8_t uNote = iNote >= 0 && iNote <= 127 ? uint8_t(iNote) : kSilent;
        if (e.Kind() == 0x90) {
            // A key pressed again at a new pitch first ends its open presses at the old one. If
            // key 60 is held and the transposition goes from 0 to 2, the next press sends an end
            // for 60, then a start for 62.
            for (; uNote != uSent && uDown > 0; --uDown) // the note-off that comes next ends the new note
                SendEnd(event, uSent);
            uSent = uNote;
            // Stops at 255, where one more press would wrap the count to 0.
            uDown += uDown < 255;
            // Rounded and kept within 1 to 127: velocity 100 at 150% gives 127. The lower limit
            // matters, because a note-on with velocity 0 means a note-off in MIDI.
            e.m_uData2 =
                uint8_t(std::clamp(int(float(e.m_uData2) * 0.01f * GetParameterValue(m_iVelocity) + 0.5f), 1, 127));
        } else if (e.Kind() == 0x80) {
            // A note-off without a press leaves the count at 0. The sent pitch is kept, since it
            // is still needed below.
            uDown -= uDown > 0;
        }
        // A note ends at the pitch at which it began. Pressure of its key goes to that pitch too, even after the note's
        // end.
        e.m_uData1 = e.Kind() == 0xA0 && uSent == kSilent && uDown == 0 ? uNote : uSent;
        if (e.m_uData1 != kSilent)
            Send(e);
    }

private:
    static constexpr uint8_t kSilent = 0xFF;
    void SendEnd(CMidiProcessorEvent const& on, uint8_t uNote)
    {
        CMidiProcessorEvent off;
        // Copying the note-on gives the end the same channel, port and time.
        off.MakeNoteOff(&on);
        off.m_uData1 = uNote;
        off.m_uData2 = 64;
        if (uNote != kSilent)
            Send(off);
    }
    const int m_iTranspose, m_iVelocity;
    // By channel and key: the note that was sent, and how many presses have no end yet
    uint8_t m_aauSent[16][128], m_aauDown[16][128];
};
} // namespace

static std::unique_ptr<CMidiProcessor> Create(TMidiProcessorEntry const& entry)
{
    return std::make_unique<CKeyboardProcessor>(entry);
}

// The IDs have gaps, so a position in this table is not an ID: GetEntry takes the position,
// GetEntryByID searches for the number.
static constexpr TMidiProcessorEntry kEntries[] = {
    { eNoProcessor,             "Off",            { 0, 0 },     nullptr },
    { eTranslatedTapeloom,      "Tapeloom",       { 22, 26 },   Create },
    { eTranslatedParlorHorns,   "Parlor Horns",   { 20, 27 },   Create },
    { eTranslatedParlorStrings, "Parlor Strings", { 20, 28 },   Create },
    { eTranslatedBramble,       "Bramble",        { 21, 170 },  Create },
    { eTranslatedPiano,         "Piano",          { 120, 390 }, Create },
};

int MidiProcessorList::GetNumEntries() { return int(std::size(kEntries)); }
TMidiProcessorEntry const* MidiProcessorList::GetEntry(int i)
{
    return i >= 0 && i < GetNumEntries() ? &kEntries[i] : nullptr;
}
TMidiProcessorEntry const* MidiProcessorList::GetEntryByID(eMidiProcessorID eID)
{
    for (TMidiProcessorEntry const& entry : kEntries)
        if (entry.m_eID == eID)
            return &entry;
    return nullptr;
}
}
