#pragma once

inline namespace vxdsp {

// Told of every period that an analyser finds. Positions count the stream's samples.
class CGrainCutterDelegate
{
public:
    virtual ~CGrainCutterDelegate() = default;
    // iBufferPos: place of the grain's first sample in the analyser's input buffer. dPeak: the period's pitch mark;
    // dStart, dEnd: the marks before and behind it. bUnvoiced: there is no pitch here.
    virtual void CutGrain(int iBufferPos, double dPeak, double dStart, double dEnd, bool bUnvoiced) = 0;
};

// Finds the periods of a signal and has a grain cut for each
class CPeriodicityAnalyzer
{
public:
    virtual ~CPeriodicityAnalyzer() = default;
    virtual void Process() = 0;
    virtual void Reset() = 0;
    virtual int GetNumChannels() = 0;
    virtual float GetUnvoicedStep() = 0; // grains per sample where there is no pitch
    virtual void CopyFromInputBuffer(float** ppOut, int iChannels, int iBufferPos, int iCount) = 0;
    virtual void DoIdentifyNote(bool bOn) = 0;
    virtual int GetOptOffset() = 0; // what a player adds to stream positions
    virtual void SetGrainSize(float fSize) = 0;
    virtual void SetDelegate(CGrainCutterDelegate* pDelegate) = 0;
    virtual double TimeModifiedPosition(double dPosition) { return dPosition; }
    virtual double GetSyncPoint(long lPosition) { return double(lPosition); }
};
}
