#pragma once
#include <functional>

inline namespace vxdsp {

// Texts from any thread, the audio thread too, on their way to the main thread. A full logger drops new texts.
class VXRealtimeLogger;

VXRealtimeLogger* VXRealtimeLoggerCreate(int iCapacity); // iCapacity: texts that it can hold, 64 at least
void VXRealtimeLoggerRelease(VXRealtimeLogger* pLogger);
// Logs the text up to its first zero, at most 1024 bytes including that
void VXRealtimeLogBytes(VXRealtimeLogger* pLogger, void const* pText, unsigned long uBytes);
void VXRealtimeLogFlush(VXRealtimeLogger* pLogger); // main thread: drops all texts that wait
// Calls the handler on the main thread with each text, in order, and the number of texts that still wait behind it. A
// later handler replaces the first.
using VXLogHandler = std::function<void(char const* pText, int iPending)>;
void VXRealtimeLogIngestPeriodic(VXRealtimeLogger* pLogger, int iIntervalMs, VXLogHandler handler);
}
