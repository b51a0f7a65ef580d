#pragma once
#include "dsp/Units.h"
#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/sources/granular/GranularVoice.h"
#include "quasar/audio/sources/granular/SameWave.h"
#include <cmath>

namespace QuasarAudioLib2 {

// Data that all grains of a block share
struct GrainCloud::Block
{
    const Settings& m_Settings;
    float m_fSampleRate;
    bool m_bStereo;
    VXRandomnessSource& m_Random;
    VXRandomnessSource& m_RandomTime;

    const AudioFile& m_File = *m_Settings.m_pFile;
    double m_dRate = m_File.samplerate(), m_dDuration = double(m_File.getNumSamples()) / m_dRate;
    int m_iDensity = std::clamp(m_Settings.m_iDensity, 1, kMaxDensity);
    int m_iTaps = std::clamp(m_Settings.m_iTaps, 1, kMaxTaps);
    float m_fSize = std::max(m_Settings.m_fSize, 0.001f);
    int m_iSpacing = std::max(int(m_fSampleRate * m_fSize / float(m_iDensity)), 1);
    double m_dTapStep = m_dDuration / double(m_iTaps) * double(m_Settings.m_fTapSpacing);
    double m_dRootHz = HzOfNote(double(m_Settings.m_iRootKey));
    SampleSeam m_Loop = m_Settings.GrainLoop();
    bool m_bTone = m_Settings.IsTone(m_Loop);                                  // the loop is a tone, which has no hits
    double m_dWay = double(m_Settings.m_fEnd - m_Settings.m_fStart) * m_dRate; // sample frames that the place moves
    // A hit may begin up to this many frames behind the one where it was found. So it is struck when the place is as
    // many before that frame, or on the way back as many behind it
    double m_dLead = m_File.getHitLength();
    // The place's loop goes on behind the recording, where nothing is heard
    bool m_bEndsInSilence = double(m_Settings.m_Loop.m_fEnd) * m_dRate > m_File.getNumSamples() + m_dLead;
    // Random time moves grains by whole cycles, and above 10 % by a random part of this many frames, too
    double m_dBeside =
        double(kSpray * m_Settings.m_fRandomTime * std::max(m_Settings.m_fRandomTime - 0.1f, 0.0f)) * m_dRate;

    // Seconds in the sample, at a frame of the block
    double PlaceAt(int iFrame) const
    {
        const double dWay = double(iFrame) / double(kQuasarBlock);
        return (1.0 - dWay) * double(m_Settings.m_fStart) + dWay * double(m_Settings.m_fEnd);
    }
    double TapPlace(int iFrame, double dSpray, int iTap) const
    {
        const double d = PlaceAt(iFrame) + dSpray + m_dTapStep * double(iTap);
        return d >= m_dDuration ? d - m_dDuration : d;
    }
    static int PointAt(int iFrame) { return iFrame / (kQuasarBlock / (kQuasarBlockPoints - 1)); }
    double RatioAt(int iFrame) const { return double(m_Settings.m_pHz[PointAt(iFrame)]) / m_dRootHz; }
    Grain MakeGrain(int iFrame, int iTap) const
    {
        Grain grain = { .m_fStep = float(RatioAt(iFrame) * m_dRate / double(m_fSampleRate)),
                        .m_fAmplitude = 1.0f / float(m_iDensity),
                        .m_fPan = 0.5f,
                        .m_iElapsed = 0,
                        .m_iLength = int(m_fSize * m_fSampleRate + 0.5f),
                        .m_iFirst = iFrame,
                        .m_iTap = iTap,
                        .m_bLeftAhead = m_bStereo && m_Settings.m_fStereoOffset < 0.0f };
        grain.m_iFade = std::max(int(m_dLead / std::max(double(grain.m_fStep), m_dRate / double(m_fSampleRate))), 8);
        return grain;
    }
    // From here on, places are frames of the sample
    void SetPlace(Grain& grain, double dPlace) const
    {
        grain.m_aPlaces[0] = grain.m_aPlaces[1] = dPlace;
        if (m_bStereo)
            grain.m_aPlaces[grain.m_bLeftAhead ? 0 : 1] +=
                std::abs(double(m_Settings.m_fStereoOffset) * double(m_fSize) * m_dRate);
    }
    // How far a tap is ahead of the place, in seconds. Its loop begins within the recording. It may go on behind the
    // recording's end, as if the recording came again
    double Ahead(int iTap) const
    {
        const double d = m_dTapStep * double(iTap);
        return double(m_Settings.m_Loop.m_fStart) + d >= m_dDuration ? d - m_dDuration : d;
    }
    // The frames between which a tap's place finds hits, while it goes round a loop by itself. Loops that are set by
    // ear often begin a little behind a hit. That hit belongs to the loop, and one as little before the loop's end
    // doesn't
    SampleSeam PlaceLoop(int iTap) const
    {
        const double dAhead = Ahead(iTap);
        const auto frame = [&](float f) { return int(std::lround((double(f) + dAhead) * m_dRate)); };
        const SampleSeam loop = { frame(m_Settings.m_Loop.m_fStart), frame(m_Settings.m_Loop.m_fEnd) };
        if (m_bTone || m_bEndsInSilence || loop.m_iEnd <= loop.m_iStart)
            return {};
        const double dBehind = loop.m_iStart - LastHit(m_File.getHits(), loop.m_iStart);
        const int iEarly = int(m_dLead + (dBehind < 0.01 * m_dRate ? dBehind : 0.0));
        return { loop.m_iStart - iEarly, loop.m_iEnd - iEarly };
    }
    // The place from which a tap finds hits, in frames of its loop. Hits at the loop's start are struck before the
    // loop's end, so the place counts as turned by then
    double HitPlace(int iFrame, double dSpray, int iTap) const
    {
        const SampleSeam loop = PlaceLoop(iTap);
        if (loop.m_iEnd == 0)
            return TapPlace(iFrame, dSpray, iTap) * m_dRate;
        const double d = (PlaceAt(iFrame) + dSpray + Ahead(iTap)) * m_dRate;
        return d + m_dLead >= loop.m_iEnd ? d - (loop.m_iEnd - loop.m_iStart) : d;
    }
    double InRecording(double dPlace) const // a place behind the end goes on at the start
    {
        return dPlace >= m_File.getNumSamples() ? dPlace - m_File.getNumSamples() : dPlace;
    }
    // Where grains of a tap begin, in frames of the recording
    double GrainPlace(int iFrame, double dSpray, int iTap) const { return InRecording(HitPlace(iFrame, dSpray, iTap)); }
    // Lets a grain share one wave with other taps. It gets softer, because equal waves add up to far more than
    // different ones
    void PlayTogether(Grain& grain) const
    {
        grain.m_bTogether = true;
        grain.m_fAmplitude *= 1.0f / std::sqrt(float(m_iTaps));
    }
    float RandomPan() const { return 0.5f + m_Settings.m_fRandomPan * (m_Random.Uniform() - 0.5f); }
    // Frames from a place to where the next hit is struck. A hit that lies less than a frame ahead has been struck
    // already
    double ToStrike(const SampleSeam& loop, double dPlace) const
    {
        return m_bTone ? HUGE_VAL : FramesToHit(m_File, loop, dPlace + m_dLead + 1.0) + 1.0;
    }
    // Ends a grain before it comes to the next hit behind dPlace
    void EndAtHit(Grain& grain, double dPlace) const
    {
        const double d = (dPlace + ToStrike(m_Loop, dPlace) - grain.Place()) / double(grain.m_fStep);
        grain.m_iGoes = int(std::min(d, 1e9)) + grain.m_iFade;
    }
};
}
