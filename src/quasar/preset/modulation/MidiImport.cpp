#include "platform/MidiFile.h"
#include "quasar/audio/signals/RateSync.h"
#include "quasar/preset/modulation/SlotWalk.h"
#include <algorithm>

// Notes of MIDI files become steps of a sequencer or of an arpeggiator's pattern
namespace QuasarSharedLib2 {

namespace {
struct MidiSteps
{
    struct Step
    {
        bool m_bTie = false;
        float m_fLevel = 0.0f, m_fSwing = 0.5f;
        int m_iKey = -1; // -1: none
    };
    Step m_aSteps[kQuasarSteps];
    int m_iCount = 0;  // steps that the file fills; 0: it is shorter than one
    int m_iLowC = 120; // at or below the lowest note

    bool Read(std::string const& sPath, float fStepBeats);
    float Octaves(int iStep) const { return float(m_aSteps[iStep].m_iKey - m_iLowC) / 12; }
    int Repeated(int iStep) const { return m_iCount ? iStep % m_iCount : iStep; }
};
}

// The length of a track in whole beats. Many tracks end with their last note, before its beat is over: that beat
// counts, unless it is the first one of a bar, where the note only ends the phrase.
static double WholeBeats(TMidiFile const& file, double dTrack, double dLastNote)
{
    double dBar = 4.0;
    if (!file.m_vSignatures.empty())
        dBar = std::ldexp(4.0 * file.m_vSignatures[0].m_aBytes[0], -file.m_vSignatures[0].m_aBytes[1]);
    const double dRounded = std::floor(dTrack + 0.5), dBeat = std::floor(dLastNote);
    const bool bEndsPhrase = dBeat > 0.0 && std::fmod(dBeat, dBar) == 0.0;
    return bEndsPhrase ? dRounded : std::max(dRounded, dBeat + 1.0);
}

bool MidiSteps::Read(std::string const& sPath, float fStepBeats)
{
    TMidiFile file;
    if (fStepBeats <= 0 || !LoadMidiFile(sPath, file).empty())
        return false;
    // Many files begin with a track for the tempo
    std::vector<TMidiFile::TNote> vNotes;
    double dBeats = 0;
    for (const TMidiFile::TTrack& track : file.m_vTracks) {
        vNotes = file.NotesOf(track);
        dBeats = file.Beats(track.m_uEnd);
        if (!vNotes.empty())
            break;
    }
    if (vNotes.empty() || dBeats <= 0)
        return false;
    for (const TMidiFile::TNote& note : vNotes)
        m_iLowC = std::min(m_iLowC, note.m_uNote / 12 * 12);
    constexpr double kRounding = 0.001;                      // thirds of a beat are a little too long
    const double dEarly = std::min(0.5 * fStepBeats, 0.125); // how early a note may be played
    dBeats = WholeBeats(file, dBeats, vNotes.back().m_dStart + dEarly);
    m_iCount = int(std::min(dBeats / fStepBeats + kRounding, double(kQuasarSteps)));

    int iLast = -1;
    float fBest = -1.0f; // of the notes at one step
    for (const TMidiFile::TNote& note : vNotes) {
        const float fStart = float(note.m_dStart / fStepBeats);
        if (fStart >= kQuasarSteps)
            break;
        const int iFirst = int(fStart + 0.5f);
        const float fOffset = fStart - float(iFirst), fLevel = float(note.m_uVelocity) / 127;
        const float fWeight = std::abs(fOffset) + fLevel;
        if (fStart <= float(iLast) && fWeight <= fBest)
            continue;
        const double dLength = std::clamp(note.m_dLength / fStepBeats + 0.5, 1.0, double(kQuasarSteps));
        const int iEnd = std::min(iFirst + int(dLength), m_iCount);
        if (iFirst > 0 && iFirst <= kQuasarSteps)
            m_aSteps[iFirst - 1].m_bTie = false;
        for (int i = iFirst; i < iEnd; ++i)
            m_aSteps[i] = { i < iEnd - 1, fLevel, std::clamp(fOffset + 0.5f, 0.0f, 1.0f), note.m_uNote };
        iLast = iFirst;
        fBest = fWeight;
    }
    return true;
}

bool QuasarPreset::importMidiToSeq(std::string const& sPath, int iSeq, bool bVelocity, bool bNote)
{
    MidiSteps file;
    if (iSeq < 0 || iSeq >= kQuasarModulators || !file.Read(sPath, getSeqStepBeats(iSeq)))
        return false;
    {
        const std::lock_guard lock(m_Mutex);
        SequencerSettings& seq = sequencers[iSeq];
        resetSignal(seq.Shuff, 0.0f);
        if (bNote) {
            seq.Quant = 24;
            resetSignal(seq.Attck, 0.0f);
            resetSignal(seq.Sustn, 1.0f);
            resetSignal(seq.Relse, 0.0f);
        }
        const bool bSteps = bVelocity || bNote;
        if (bSteps)
            seq.clearSteps();
        if (bSteps && file.m_iCount)
            seq.NStep = file.m_iCount;
        for (int i = 0; i < kQuasarSteps; ++i) {
            const int iFrom = bSteps ? file.Repeated(i) : i;
            const MidiSteps::Step& step = file.m_aSteps[iFrom];
            seq.swings[i] = step.m_fSwing;
            if (!bSteps)
                continue;
            seq.ties[i] = step.m_bTie;
            seq.values[i] = !bNote ? step.m_fLevel : step.m_iKey < 0 ? 0.0f : std::min(file.Octaves(iFrom) / 2, 1.0f);
        }
    }
    updatePerformModulationCache();
    return true;
}

bool QuasarPreset::importMidiToArp(std::string const& sPath, int iPattern)
{
    ArpSettings& arp = arps[arpIndex(ArpSourc)];
    int iLengths;
    float const* pBeats = getRateSyncTable(kRateSyncAll, iLengths);
    const int iLength = int(arp.Rat[0].m_fValue * float(iLengths - 1) + 0.5f);
    MidiSteps file;
    if (iPattern < 0 || iPattern >= kQuasarArpPatterns || iLength < 0 || iLength >= iLengths ||
        !file.Read(sPath, pBeats[iLength]))
        return false;
    {
        const std::lock_guard lock(m_Mutex);
        resetSignal(arp.Shf[0], 0.0f); // all patterns use these signals of the first one
        resetSignal(arp.Sus[0], 1.0f);
        arps[ArpSourc].Quant[0] = 0;
        if (file.m_iCount)
            arp.NStep[iPattern] = file.m_iCount;
        for (int i = 0; i < kQuasarSteps; ++i) {
            const int iFrom = file.Repeated(i);
            const MidiSteps::Step& from = file.m_aSteps[iFrom];
            ArpStep& step = arp.steps[iPattern][i];
            step.Tie = from.m_bTie;
            step.Length = 1.0f;
            step.Swing = iFrom == i ? from.m_fSwing : 0.5f;
            step.Amp = from.m_fLevel;
            // The lowest C plays an octave below the held key: presets rely on it
            step.Tune = from.m_iKey < 0 ? 0.5f : std::min((file.Octaves(iFrom) - 1) / 8 + 0.5f, 1.0f);
        }
    }
    updatePerformModulationCache();
    return true;
}
}
