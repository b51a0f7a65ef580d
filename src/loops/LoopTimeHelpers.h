#pragma once
#include "platform/Shared.h"

inline namespace vxdsp {

// The song's position and metre in a block, the length and metre of a sound file, and conversions between them.
// Positions of the song are quarter notes from its start, those in samples are the host's. The audio thread sets the
// song's values and the file's metre, the thread that opens a file its length; other threads may read.
class CLoopTimeHelpers
{
public:
    static constexpr long kMaxBeats = 128; // of a recorded loop, and so of a bar

    explicit CLoopTimeHelpers(float fFs) : m_fSampleRate(fFs), m_dSamplesPerBeat(0.5 * double(fFs)) {}
    virtual ~CLoopTimeHelpers() = default;

    // Called by TimeRefresh, when all values are those of the new block
    virtual void HostClockStarted(long lPosition) {}
    virtual void HostClockStopped(long lPosition) {}
    virtual void HostTempoDidChange(float fOld, float fNew) {}
    void TimeRefresh(long lPosition, long lFrames); // the audio thread, at the start of every block

    bool IsHostPlaying() const { return m_bHostPlaying; }
    double HostTempo() const { return m_dHostTempo; } // quarter notes a minute

    double BeatsToSecondsHost(double dQuarters) const // on the host's clock of samples
    {
        return (m_dSamplesPerBeat * (dQuarters - m_dBlockBeat) + double(m_lBlockStart)) / double(m_fSampleRate);
    }
    double SecondsToBeatsHost(double dSeconds) const
    {
        return m_dBlockBeat + (dSeconds * double(m_fSampleRate) - double(m_lBlockStart)) / m_dSamplesPerBeat;
    }
    double QuartersToBeatsHost(double dQuarters) const { return 0.25 * dQuarters * double(m_lHostDenominator); }
    double QuartersToMeasuresHost(double dQuarters) const
    {
        return QuartersToBeatsHost(dQuarters) / double(m_lHostNumerator);
    }

    // Bars are the song's, unless the user has chosen a metre other than 4/4. If a bar has no whole number of quarters,
    // several bars count as one.
    long BeatsPerBar(long lChosenNumerator, long lChosenDenominator) const;

    // The file, in beats of its own metre. One that doesn't know its beats (0) counts one for every two seconds.
    void SetFileInformation(double dBeats, long lFrames, float fFs);
    void SetFileNumerator(long lNumerator) { m_lFileNumerator = lNumerator; }
    void SetFileDenominator(long lDenominator) { m_lFileDenominator = lDenominator; }
    void ClearFileTimeValues();
    bool fileReallyHasBeats() const { return m_dFileBeats > 0.0; }
    double fileTotalSeconds() const
    {
        return m_fFileSampleRate > 0.0f ? double(m_lFileFrames) / m_fFileSampleRate : 0.0;
    }
    double fileTotalBeats() const { return fileReallyHasBeats() ? double(m_dFileBeats) : 0.5 * fileTotalSeconds(); }
    double fileOriginalTempo() const; // beats a minute
    double fileTotalBeatsAjustedForHostTimeSignature() const { return TranslateFileToHostBeats(fileTotalBeats()); }
    long FileDenominator() const { return m_lFileDenominator; }
    long GetMeasureNumberAtBeat(float fBeat) const { return m_lFileNumerator ? long(fBeat) / m_lFileNumerator : 0; }
    double BeatsToSeconds(double dBeats) const { return Ratio(fileTotalSeconds() * dBeats, fileTotalBeats()); }
    double SecondsToBeats(double dSeconds) const { return Ratio(fileTotalBeats() * dSeconds, fileTotalSeconds()); }
    double QuartersToBeatsFile(double dQuarters) const { return 0.25 * dQuarters * double(m_lFileDenominator); }
    double QuartersToMeasuresFile(double dQuarters) const
    {
        return Ratio(QuartersToBeatsFile(dQuarters), double(m_lFileNumerator));
    }

    double TranslateHostToFileBeats(double d) const
    {
        return Ratio(d * double(m_lHostDenominator), double(m_lFileDenominator));
    }
    double TranslateFileToHostBeats(double d) const
    {
        return d * double(m_lFileDenominator) / double(m_lHostDenominator);
    }
    double HostPosToFilePos(double dHostSample) const; // both in samples; the file starts with the song
    double FilePosToHostPos(double dFileFrame) const;

protected:
    // The frame of the next point, if it lies in the first lFrames of this block; else -1. Points lie at all multiples
    // of dQuarters from dOrigin, both in quarters.
    long FrameOfNextPoint(double dQuarters, long lFrames, double dOrigin) const;
    long FramesSinceLastPoint(double dQuarters, double dOrigin) const; // since the last one before this block

    float m_fSampleRate;
    long m_lBlockStart = 0, m_lSongStart = 0;         // m_lSongStart: block in which the song last started
    bool m_bHostWasPlaying = false;                   // in the block before
    double m_dBlockBeat = 0.0, m_dBlockEndBeat = 0.0; // quarters
    double m_dBarBeat = 0.0;                          // start of the bar in which the block begins
    TShared<bool> m_bHostPlaying{ false };
    TShared<double> m_dHostTempo{ 120.0 }, m_dSamplesPerBeat;
    TShared<long> m_lHostNumerator{ 4 }, m_lHostDenominator{ 4 };
    TShared<long> m_lFileNumerator{ 4 }, m_lFileDenominator{ 4 }, m_lFileFrames{ 0 };
    TShared<float> m_fFileSampleRate{ 44100.0f };
    TShared<double> m_dFileBeats{ 0.0 };

private:
    double HalfFrame() const;                                  // in quarters
    double FirstPoint(double dQuarters, double dOrigin) const; // from this block on
    void RefreshTempo(double dTempo, long lPosition, bool bGoesOn);

    long m_lSteadyPosition = 0; // since then the tempo has been the same
    double m_dSteadyBeat = 0.0;

    static double Ratio(double a, double b) { return b > 0.0 ? a / b : 0.0; }
};
}
