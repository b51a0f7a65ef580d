/*
 * Prints an event as text: position, length, channel, status and the two data bytes. The operator
 * strips the channel from the status where there is one, looks the rest up in kNames, and falls
 * back to a hexadecimal number.
 */
#include "framework/DSPEvent.h"
#include <algorithm>
#include <ostream>

inline namespace vxdsp {

namespace {
struct TStatusName
{
    uint16_t m_u16Status;
    char const* m_pName;
};
} // namespace
// Entries from 128 to 239 need their low four bits clear, because the lookup clears them too.
static constexpr TStatusName kNames[] = {
    { 0, "st_Deleted" }, { 16, "st_Jump" }, { 18, "st_Marker" }, { 32, "st_LaunchMidi" }, { 36, "st_LaunchAudio" },
    { 48, "st_SignTime" }, { 50, "st_SignKey" }, { 64, "st_40" }, { 80, "st_Fader" }, { 96, "st_MetaTrue" }, { 112, "st_Meta" },
    { 128, "st_NoteOff" }, { 144, "st_NoteOn" }, { 160, "st_PolyTouch" }, { 176, "st_CtrChange" }, { 192, "st_PrgChange" },
    { 208, "st_Aftertouch" }, { 224, "st_PitchBend" }, { 240, "st_Sysex" }, { 241, "st_MTC" }, { 242, "st_SongPos" },
    { 243, "st_SongSel" }, { 244, "st_UndefF4" }, { 245, "st_UndefF5" }, { 246, "st_Tune" }, { 247, "st_EOX" }, { 248, "st_Clock" },
    { 249, "st_UndefF9" }, { 250, "st_Start" }, { 251, "st_Continue" }, { 252, "st_Stop" }, { 253, "st_UndefFD" }, { 254, "st_Sense" },
    { 255, "st_Reset" }, { 256, "st_Undefined" }, { 65535, "st_AllStati" },
};

std::ostream& operator<<(std::ostream& stream, VXDSPEvent const& event)
{
    const bool bChannelMessage = event.m_u16Status >= 128 && event.m_u16Status <= 239;
    // 0x93 becomes 0x90, which is 144 and found as st_NoteOn. From 240 on the low bits tell
    // messages apart, as in 248 and 250, so they stay.
    const uint16_t u16Status = bChannelMessage ? event.m_u16Status & 0xFFF0 : event.m_u16Status;
    stream << "VXDSPEvent Pos " << std::dec << event.m_llPosition << " Length " << event.m_llLength << " Ch"
           << int(event.m_u8Channel) << " 0x";
    const auto* pName = std::find_if(std::begin(kNames), std::end(kNames),
                                     [=](const TStatusName& name) { return name.m_u16Status == u16Status; });
    if (pName != std::end(kNames))
        stream << pName->m_pName;
    else
        stream << "unknown status " << std::hex << int(int16_t(u16Status));
    // Undoes the std::hex of an unknown status, or a data byte of 60 would appear as 3c. The casts
    // to int print numbers instead of characters.
    return stream << std::dec << " MB1 " << int(event.m_u8Data1) << " MB2 " << int(event.m_u8Data2);
}
}
