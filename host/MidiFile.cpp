#include "MidiFile.h"
#include "Errors.h"
#include "PlugInCatalogue.h"
#include "ResultFile.h"
#include <algorithm>
#include <cmath>

bool IsMidiFile(const std::string& sPath)
{
    const std::string sEnd = LowerCase(FileExtension(sPath));
    return sEnd == "mid" || sEnd == "midi";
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

// Quarter notes into the song
static double BeatAt(const std::vector<TTempo>& vTempi, double dTime)
{
    const TTempo* p = &vTempi[0];
    for (const TTempo& tempo : vTempi)
        if (tempo.m_dTime <= dTime)
            p = &tempo;
    return p->m_dBeat + (dTime - p->m_dTime) * p->m_dTempo / 60.0;
}

void WriteMidiFile(const std::string& sPath, const std::vector<TTimedEvent>& vEvents, const std::vector<TTempo>& vTempi,
                   double dSeconds)
{
    constexpr int kTicks = 15360; // a quarter note; a tick is less than two samples
    std::vector<std::pair<long, std::string>> vMessages;
    const auto Add = [&](double dTime, const std::string& s) {
        vMessages.emplace_back(std::lround(BeatAt(vTempi, dTime) * kTicks), s);
    };
    const auto BigEndian = [](uint32_t u, int iBytes) {
        std::string s;
        while (iBytes-- > 0)
            s += char(u >> 8 * iBytes);
        return s;
    };
    for (const TTempo& tempo : vTempi) {
        const long lMicroseconds = std::lround(6e7 / tempo.m_dTempo);
        if (lMicroseconds > 0xFFFFFF)
            throw TFailure("can't write " + sPath + ": a MIDI file's tempo is 3.6 at least");
        if (tempo.m_dTime <= dSeconds)
            Add(tempo.m_dTime, "\xFF\x51\x03" + BigEndian(uint32_t(lMicroseconds), 3));
    }
    for (const TTimedEvent& event : vEvents) {
        const bool bOneByte = (event.m_aBytes[0] & 0xE0) == 0xC0; // program change, channel pressure
        Add(event.m_dTime, std::string(event.m_aBytes, event.m_aBytes + (bOneByte ? 2 : 3)));
    }
    std::stable_sort(vMessages.begin(), vMessages.end(), [](auto& a, auto& b) { return a.first < b.first; });
    Add(dSeconds, std::string("\xFF\x2F\x00", 3));

    std::string sTrack;
    long lTick = 0;
    for (const auto& [lAt, sMessage] : vMessages) {
        const long lDelta = std::max(lAt - lTick, 0L);
        lTick += lDelta;
        for (int iShift = 21; iShift > 0; iShift -= 7)
            if (lDelta >> iShift)
                sTrack += char(0x80 | (lDelta >> iShift & 0x7F));
        sTrack += char(lDelta & 0x7F);
        sTrack += sMessage;
    }
    WriteWholeFile(sPath, "MThd" + BigEndian(6, 4) + BigEndian(0, 2) + BigEndian(1, 2) + BigEndian(kTicks, 2) + "MTrk" +
                              BigEndian(uint32_t(sTrack.size()), 4) + sTrack);
}
