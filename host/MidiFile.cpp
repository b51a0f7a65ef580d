/*
 * Reads a MIDI file into events, tempi and signatures with times in seconds, and writes such lists
 * back as a file. Reading merges the tracks and walks through them in order of ticks, with the
 * time of each event resting on the one before it and on the tempo in force. Writing goes the
 * other way: BeatAt turns seconds into quarter notes, these become ticks, and the sorted messages
 * form a single track.
 */
#include "MidiFile.h"
#include "Errors.h"
#include "Texts.h"
#include "ResultFile.h"
#include "platform/MidiFile.h"
#include <algorithm>
#include <cmath>
#include <limits>
#include <utility>

bool IsMidiFile(const std::string& sPath)
{
    // Goes by the name alone, in capitals or not; the file isn't opened.
    const std::string sEnd = LowerCase(FileExtension(sPath));
    return sEnd == "mid" || sEnd == "midi";
}

TNotes ReadMidiFile(const std::string& sPath, double dTempo)
{
    TMidiFile file;
    if (const std::string sFault = ParseMidiFile(ReadWholeFile(sPath), file); !sFault.empty())
        throw TFailure("can't read " + sPath + ": " + sFault);
    std::vector<TMidiFile::TEvent> vTicks;
    for (const TMidiFile::TTrack& track : file.m_vTracks)
        vTicks.insert(vTicks.end(), track.m_vEvents.begin(), track.m_vEvents.end());
    // The walk below needs rising ticks. Events at the same tick keep the order of their tracks.
    std::stable_sort(vTicks.begin(), vTicks.end(),
                     [](const TMidiFile::TEvent& a, const TMidiFile::TEvent& b) { return a.m_uTick < b.m_uTick; });

    TNotes notes;
    // A dTempo above 0 replaces the file's tempi. Otherwise 120 holds until the file sets one, as
    // is usual for MIDI.
    const double dTicksPerBeat = file.m_uTicksPerBeat, dFirstTempo = dTempo > 0.0 ? dTempo : 120.0;
    double dTime = 0.0, dTick = 60.0 / (dFirstTempo * dTicksPerBeat); // seconds
    uint64_t uTick = 0;
    notes.m_vTempi = { { 0.0, 0.0, dFirstTempo } };
    // Counts on from the last event, so it holds only for ticks from uTick up to the next change
    // of tempo.
    const auto TimeOf = [&](uint64_t u) { return dTime + double(u - uTick) * dTick; };
    auto itSignature = file.m_vSignatures.begin();
    const auto AddSignatures = [&](uint64_t uUntil) {
        for (; itSignature != file.m_vSignatures.end() && itSignature->m_uTick <= uUntil; ++itSignature) {
            notes.m_vSignatures.push_back({ TimeOf(itSignature->m_uTick), file.Beats(itSignature->m_uTick), {} });
            std::copy_n(itSignature->m_aBytes, 4, notes.m_vSignatures.back().m_aBytes);
        }
    };
    for (const TMidiFile::TEvent& event : vTicks) {
        // Has to come before a change of tempo at this event, because signatures up to here are
        // still timed by the old one.
        AddSignatures(event.m_uTick);
        // TimeOf uses uTick, so the time must be moved on before the tick.
        dTime = TimeOf(event.m_uTick);
        uTick = event.m_uTick;
        if (event.m_uTempo && dTempo > 0.0)
            continue;
        if (event.m_uTempo) {
            // The file gives microseconds per quarter note: 500000 at 480 ticks per beat makes a
            // tick of about 1.04 ms.
            dTick = double(event.m_uTempo) * 1e-6 / dTicksPerBeat;
            // A tempo at the very start replaces the default entry, so the list still begins at 0
            // and has one entry there.
            if (uTick == 0)
                notes.m_vTempi.clear();
            notes.m_vTempi.push_back(
                { dTime, double(uTick) / dTicksPerBeat, std::min(6e7 / double(event.m_uTempo), 1000.0) });
        } else {
            notes.m_vEvents.push_back({ dTime, { event.m_aBytes[0], event.m_aBytes[1], event.m_aBytes[2] } });
        }
    }
    // Signatures after the last event are still to be added.
    AddSignatures(std::numeric_limits<uint64_t>::max());
    return notes;
}

// The time in quarter notes since the song's start
static double BeatAt(const std::vector<TTempo>& vTempi, double dTime)
{
    // The list mustn't be empty, and it must be in order of time, since the last tempo that has
    // begun wins.
    const TTempo* p = &vTempi[0];
    for (const TTempo& tempo : vTempi)
        if (tempo.m_dTime <= dTime)
            p = &tempo;
    // With 120 from 0 s and 60 from 2 s (beat 4), the time 3 s gives 4 + 1 * 60 / 60 = 5.
    return p->m_dBeat + (dTime - p->m_dTime) * p->m_dTempo / 60.0;
}

void WriteMidiFile(const std::string& sPath, const std::vector<TTimedEvent>& vEvents, const std::vector<TTempo>& vTempi,
                   const std::vector<TSignature>& vSignatures, double dSeconds)
{
    // Must stay below 32768, because the top bit of the header's field selects SMPTE time instead.
    constexpr int kTicks = 15360; // ticks per quarter note; at 120 BPM and 48 kHz a tick is less than two samples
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
        // The file has three bytes for the microseconds of a quarter note.
        if (lMicroseconds > 0xFFFFFF)
            throw TFailure("can't write " + sPath + ": a MIDI file's tempo is 3.6 at least");
        if (tempo.m_dTime <= dSeconds)
            Add(tempo.m_dTime, "\xFF\x51\x03" + BigEndian(uint32_t(lMicroseconds), 3));
    }
    for (const TSignature& signature : vSignatures)
        if (signature.m_dTime <= dSeconds)
            vMessages.emplace_back(std::lround(signature.m_dBeat * kTicks),
                                   "\xFF\x58\x04" + std::string(signature.m_aBytes, signature.m_aBytes + 4));
    for (const TTimedEvent& event : vEvents) {
        // Program change and channel pressure have one data byte
        const bool bOneByte = (event.m_aBytes[0] & 0xE0) == 0xC0;
        Add(event.m_dTime, std::string(event.m_aBytes, event.m_aBytes + (bOneByte ? 2 : 3)));
    }
    // Stable, so that tempi and signatures, which were added first, precede the notes at the same
    // tick.
    std::stable_sort(vMessages.begin(), vMessages.end(), [](auto& a, auto& b) { return a.first < b.first; });
    // Added after the sort to stay last, even if events lie beyond dSeconds. The length is given
    // because the text contains a zero byte.
    Add(dSeconds, std::string("\xFF\x2F\x00", 3));

    std::string sTrack;
    long lTick = 0;
    for (const auto& [lAt, sMessage] : vMessages) {
        // The end of the track may lie before the last event; it then follows without a pause.
        long lDelta = std::max(lAt - lTick, 0L);
        lTick += lDelta;
        constexpr long kLongest = (1 << 28) - 1; // pause that a file can hold; a longer one is cut by empty texts
        for (; lDelta > kLongest; lDelta -= kLongest)
            sTrack += std::string("\xFF\xFF\xFF\x7F\xFF\x01\x00", 7);
        // Seven bits per byte, the highest first, with the top bit set on all but the last: 15360
        // becomes F8 00.
        for (int iShift = 21; iShift > 0; iShift -= 7)
            if (lDelta >> iShift)
                sTrack += char(0x80 | (lDelta >> iShift & 0x7F));
        sTrack += char(lDelta & 0x7F);
        sTrack += sMessage;
    }
    WriteWholeFile(sPath, "MThd" + BigEndian(6, 4) + BigEndian(0, 2) + BigEndian(1, 2) + BigEndian(kTicks, 2) + "MTrk" +
                              BigEndian(uint32_t(sTrack.size()), 4) + sTrack);
}
