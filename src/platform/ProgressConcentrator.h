#pragma once

inline namespace vxdsp {

// Long jobs of several plug-ins under a common name, which share one progress indicator. Any thread but the audio
// thread.
class CProgressBarConcentrator
{
public:
    // A job begins, or begins again; pDetail may be null
    static void Request(char const* pName, unsigned long uID, char const* pDetail, char const* pStatus);
    static void Update(char const* pName, unsigned long uID, float fProgress); // 0 to 1
    static void Release(char const* pName, unsigned long uID);
    // Shows what has changed. The first caller does this for all jobs until a job ends.
    static void Process(unsigned long uCaller);
};
}
