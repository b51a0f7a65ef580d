#pragma once
#include "platform/Collections.h"

inline namespace vxdsp {

// What editors ask a looper's view data sources, and the news that these post

struct VXDSPWaveViewData // of one point
{
    float m_fMax, m_fMin;
};

class VXDSPWaveformDataSource
{
public:
    virtual ~VXDSPWaveformDataSource() = default;
    virtual void overviewDataForInterval(float fStart, float fDuration, int iPoints, VXDSPWaveViewData* pData) = 0;
    virtual float currentPlaybackPosition() = 0; // in beats or seconds, as the interval
    virtual bool isEmpty() = 0;
    virtual bool isUsingBeats() = 0;
    virtual bool isPlaying() = 0;
    virtual bool isRecording() = 0;
    virtual bool isUpdating() = 0; // a recorded loop fades out
    virtual float length() = 0;
    virtual int measureNumberForBeat(float fBeat) = 0;
    virtual int numerator() = 0;
    virtual int denominator() = 0;
};

class VXDSPFileMarkersDataSource
{
public:
    virtual ~VXDSPFileMarkersDataSource() = default;
    virtual KolxRef<__KolxArray> markerInformation() = 0;   // a dictionary for each; null without markers
    virtual double currentMarkerPosition() = 0;             // of the marker that is playing, a little ahead
    virtual void setPlaybackPosition(double dPosition) = 0; // goes to the last marker up to there
    virtual KolxRef<__KolxString> fileName() = 0;
    virtual bool isEmpty() = 0;
    virtual bool isUsingBeats() = 0;
    virtual int measureNumberAtBeat(double dBeat) = 0;
};

extern char const* const VXDSPWaveformDataSourceTransportChangedNotification;
extern char const* const VXDSPWaveformDataSourceBufferChangedNotification;
extern char const* const VXDSPWaveformDataSourceTimeSignatureChangedNotification;
extern char const* const VXDSPFileMarkersDataSourceFileChangedNotification;
extern char const* const VXDSPFileMarkersDataSourceMarkersChangedNotification;
extern char const* const VXDSPFileMarkersDataSourceCurrentMarkerChangedNotification;
}
