#include "Notes.h"
#include "Arguments.h"
#include "Errors.h"
#include "SoundFile.h"
#include <algorithm>
#include <cctype>
#include <cmath>
#include <cstring>
#include <sstream>

static std::vector<std::string> Split(const std::string& sText, char c)
{
    std::vector<std::string> v;
    std::istringstream stream(sText);
    for (std::string s; std::getline(stream, s, c);)
        v.push_back(s);
    return v;
}

// -1 when it is none
static long KeyOfName(const std::string& s)
{
    static constexpr int kSteps[] = { 9, 11, 0, 2, 4, 5, 7 }; // A to G
    double dKey;
    if (ReadNumber(s, dKey))
        return dKey >= 0.0 && dKey < 128.0 && dKey == double(long(dKey)) ? long(dKey) : -1;
    if (s.empty() || !std::strchr("ABCDEFG", std::toupper(s[0])))
        return -1;
    long lKey = kSteps[std::toupper(s[0]) - 'A'];
    size_t u = 1;
    for (; u < s.size() && (s[u] == '#' || s[u] == 'b'); ++u)
        lKey += s[u] == '#' ? 1 : -1;
    double dOctave;
    if (!ReadNumber(s.substr(u), dOctave) || std::abs(dOctave) > 20.0 || dOctave != double(long(dOctave)))
        return -1;
    lKey += 12 * (long(dOctave) + 2);
    return lKey >= 0 && lKey < 128 ? lKey : -1;
}

static void Sort(std::vector<TTimedEvent>& v)
{
    std::stable_sort(v.begin(), v.end(),
                     [](const TTimedEvent& a, const TTimedEvent& b) { return a.m_dTime < b.m_dTime; });
}

std::vector<TTimedEvent> ReadNotes(const std::string& sText)
{
    std::vector<TTimedEvent> vEvents;
    for (const std::string& sNote : Split(sText, ',')) {
        const std::vector<std::string> vParts = Split(sNote, ':');
        double adValues[3] = {};
        bool bGood = vParts.size() == 4 && KeyOfName(vParts[0]) >= 0;
        for (size_t i = 0; bGood && i < 3; ++i)
            bGood = ReadNumber(vParts[i + 1], adValues[i]);
        if (!bGood || adValues[0] < 0.0 || adValues[1] <= 0.0 || adValues[0] + adValues[1] > 1e9 || adValues[2] < 1.0 ||
            adValues[2] > 127.0)
            throw TUsageError("no note: '" + sNote +
                              "'; notes are NOTE:START:LENGTH:VELOCITY as C3:0.0:0.5:100, with commas between them");
        const uint8_t uKey = uint8_t(KeyOfName(vParts[0]));
        vEvents.push_back({ adValues[0], { 0x90, uKey, uint8_t(adValues[2]) } });
        vEvents.push_back({ adValues[0] + adValues[1], { 0x80, uKey, 64 } });
    }
    if (vEvents.empty())
        throw TUsageError("no notes given");
    Sort(vEvents);
    return vEvents;
}

// Reads big-endian numbers and never beyond its end
class CTrackReader
{
public:
    CTrackReader(const std::string& s, size_t uStart, size_t uEnd)
        : m_s(s), m_u(uStart), m_uEnd(std::min(uEnd, s.size()))
    {}
    bool AtEnd() const { return m_u >= m_uEnd; }
    size_t Position() const { return m_u; }
    uint8_t Byte()
    {
        if (AtEnd())
            throw TFailure("it ends in the middle of an event");
        return uint8_t(m_s[m_u++]);
    }
    uint32_t Number(int iBytes)
    {
        uint32_t u = 0;
        while (iBytes-- > 0)
            u = u << 8 | Byte();
        return u;
    }
    uint32_t Variable()
    {
        uint32_t u = 0;
        for (int i = 0; i < 4; ++i) {
            const uint8_t b = Byte();
            u = u << 7 | (b & 0x7F);
            if (!(b & 0x80))
                return u;
        }
        throw TFailure("it has a number that is too long");
    }
    void Skip(uint32_t u)
    {
        if (u > m_uEnd - m_u)
            throw TFailure("it ends in the middle of an event");
        m_u += u;
    }

private:
    const std::string& m_s;
    size_t m_u, m_uEnd;
};

struct TTickEvent
{
    uint64_t m_uTick;
    uint32_t m_uTempo;
    uint8_t m_aBytes[3];
}; // microseconds a quarter note, or 0

static void ReadTrack(CTrackReader in, std::vector<TTickEvent>& vEvents)
{
    uint64_t uTick = 0;
    uint8_t uStatus = 0;
    while (!in.AtEnd()) {
        uTick += in.Variable();
        uint8_t b = in.Byte();
        if (b == 0xFF) {
            const uint8_t uKind = in.Byte();
            const uint32_t uLength = in.Variable();
            if (uKind == 0x2F)
                return;
            if (uKind == 0x51 && uLength == 3)
                vEvents.push_back({ uTick, std::max(in.Number(3), 1u), {} });
            else
                in.Skip(uLength);
        } else if (b == 0xF0 || b == 0xF7) {
            in.Skip(in.Variable());
        } else {
            const bool bRunning = b < 0x80;
            if (!bRunning)
                uStatus = b;
            if (uStatus < 0x80 || uStatus >= 0xF0)
                throw TFailure("it has data without a status");
            TTickEvent event{ uTick, 0, { uStatus, bRunning ? b : in.Byte(), 0 } };
            if ((uStatus & 0xE0) != 0xC0)
                event.m_aBytes[2] = in.Byte();
            event.m_aBytes[1] &= 0x7F;
            event.m_aBytes[2] &= 0x7F;
            vEvents.push_back(event);
        }
    }
}

std::vector<TTimedEvent> ReadMidiFile(const std::string& sPath, std::vector<TTempo>& vTempi)
{
    const std::string s = ReadWholeFile(sPath);
    std::vector<TTickEvent> vTicks;
    uint32_t uDivision = 0;
    try {
        if (s.compare(0, 4, "MThd") != 0)
            throw TFailure("it has no MIDI header");
        CTrackReader file(s, 4, s.size());
        const uint32_t uHeader = file.Number(4), uFormat = file.Number(2);
        file.Number(2); // tracks: those that are there count
        uDivision = file.Number(2);
        if (uHeader < 6 || uFormat > 1 || uDivision == 0 || uDivision & 0x8000)
            throw TFailure("only formats 0 and 1 with beats are read");
        file.Skip(uHeader - 6);
        while (!file.AtEnd()) {
            const bool bTrack = s.compare(file.Position(), 4, "MTrk") == 0;
            file.Skip(4);
            const uint32_t uLength = file.Number(4);
            const size_t uStart = file.Position();
            file.Skip(uLength);
            if (bTrack)
                ReadTrack(CTrackReader(s, uStart, uStart + uLength), vTicks);
        }
    } catch (const TFailure& e) {
        throw TFailure("can't read " + sPath + ": " + e.what());
    }
    std::stable_sort(vTicks.begin(), vTicks.end(),
                     [](const TTickEvent& a, const TTickEvent& b) { return a.m_uTick < b.m_uTick; });

    std::vector<TTimedEvent> vEvents;
    double dTime = 0.0, dTick = 0.5 / double(uDivision); // seconds; 120 quarter notes a minute until told otherwise
    uint64_t uTick = 0;
    vTempi = { { 0.0, 0.0, 120.0 } };
    for (const TTickEvent& event : vTicks) {
        dTime += double(event.m_uTick - uTick) * dTick;
        uTick = event.m_uTick;
        if (event.m_uTempo) {
            dTick = double(event.m_uTempo) * 1e-6 / double(uDivision);
            if (uTick == 0)
                vTempi.clear();
            vTempi.push_back(
                { dTime, double(uTick) / double(uDivision), std::min(6e7 / double(event.m_uTempo), 1000.0) });
        } else {
            vEvents.push_back({ dTime, { event.m_aBytes[0], event.m_aBytes[1], event.m_aBytes[2] } });
        }
    }
    return vEvents;
}
