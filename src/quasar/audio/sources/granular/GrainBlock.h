#pragma once
#include "quasar/audio/samples/AudioFile.h"
#include "quasar/audio/sources/granular/GranularVoice.h"
#include "quasar/audio/sources/granular/SameWave.h"
#include <cmath>

namespace QuasarAudioLib2 {

// What all grains of a block share
struct GrainCloud::Block
{
    const Settings& m_Settings;
    float m_fSampleRate;
    bool m_bStereo;

    const AudioFile& m_File = *m_Settings.m_pFile;
    double m_dRate = m_File.samplerate(), m_dDuration = double(m_File.getNumSamples()) / m_dRate;
    int m_iDensity = std::clamp(m_Settings.m_iDensity, 1, kMaxDensity);
    int m_iTaps = std::clamp(m_Settings.m_iTaps, 1, kMaxTaps);
    float m_fSize = std::max(m_Settings.m_fSize, 0.001f);
    int m_iSpacing = std::max(int(m_fSampleRate * m_fSize / float(m_iDensity)), 1);
    double m_dTapStep = m_dDuration / double(m_iTaps) * double(m_Settings.m_fTapSpacing);
    double m_dRootHz = 440.0 * std::exp2(double(m_Settings.m_iRootKey - 69) / 12.0);
    SampleSeam m_Loop = m_Settings.GrainLoop();
    bool m_bTone = m_Settings.IsTone(m_Loop);                                  // and has no hits
    double m_dWay = double(m_Settings.m_fEnd - m_Settings.m_fStart) * m_dRate; // frames that the place goes
    double m_dLead = m_File.getHitLength(); // hits are found up to so much before they are struck

    // Seconds
    double TapPlace(int iFrame, double dSpray, int iTap) const
    {
        const double dWay = double(iFrame) / double(kQuasarBlock);
        const double dCentre = (1.0 - dWay) * double(m_Settings.m_fStart) + dWay * double(m_Settings.m_fEnd);
        const double d = dCentre + dSpray + m_dTapStep * double(iTap);
        return d >= m_dDuration ? d - m_dDuration : d;
    }
    static int PointAt(int iFrame) { return iFrame / (kQuasarBlock / (kQuasarBlockPoints - 1)); }
    double RatioAt(int iFrame) const { return double(m_Settings.m_pHz[PointAt(iFrame)]) / m_dRootHz; }
    Grain MakeGrain(int iFrame, int iTap) const
    {
        const float fVolume = m_Settings.m_pVolume[PointAt(iFrame)];
        Grain grain = { .m_fStep = float(RatioAt(iFrame) * m_dRate / double(m_fSampleRate)),
                        .m_fAmplitude = m_Settings.m_fLevel * fVolume * fVolume * fVolume / float(m_iDensity),
                        .m_fPan = 0.5f,
                        .m_iElapsed = 0,
                        .m_iLength = int(m_fSize * m_fSampleRate + 0.5f),
                        .m_iFirst = iFrame,
                        .m_iTap = iTap,
                        .m_bLeftAhead = m_bStereo && m_Settings.m_fStereoOffset < 0.0f };
        grain.m_iFade = std::max(int(m_dLead / std::max(double(grain.m_fStep), m_dRate / double(m_fSampleRate))), 8);
        return grain;
    }
    // In frames of the sample, from here on
    void SetPlace(Grain& grain, double dPlace) const
    {
        grain.m_aPlaces[0] = grain.m_aPlaces[1] = dPlace;
        if (m_bStereo)
            grain.m_aPlaces[grain.m_bLeftAhead ? 0 : 1] +=
                std::abs(double(m_Settings.m_fStereoOffset) * double(m_fSize) * m_dRate);
    }
    // The loop that a tap's place goes round by itself. Its hits may lie a little before it
    SampleSeam PlaceLoop(double dPlace) const
    {
        const double dAhead = dPlace - double(m_Settings.m_fStart) * m_dRate;
        const auto frame = [&](float f) { return int(std::lround(double(f) * m_dRate + dAhead)); };
        const int iStart = frame(m_Settings.m_Loop.m_fStart), iEnd = frame(m_Settings.m_Loop.m_fEnd);
        if (iEnd <= iStart || iStart < 0 || iEnd > int(m_File.numFrames()))
            return {};
        const int iEarly = std::min(int(m_dLead), iStart);
        return { iStart - iEarly, iEnd - iEarly };
    }
    // From a place to where the next hit is struck. One that lies less than a frame ahead has been
    double ToStrike(const SampleSeam& loop, double dPlace) const
    {
        return m_bTone ? HUGE_VAL : FramesToHit(m_File, loop, dPlace + m_dLead + 1.0) + 1.0;
    }
    // A grain that begins there is gone before it comes to the next hit behind another place
    void EndAtHit(Grain& grain, double dFrom, double dBehind) const
    {
        const double d = (dBehind + ToStrike(m_Loop, dBehind) - dFrom) / double(grain.m_fStep);
        if (d < double(grain.m_iLength))
            grain.m_iGoes = int(d) + grain.m_iFade;
    }
};
}
