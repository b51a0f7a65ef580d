#pragma once
#include <functional>

// Texts from any thread, the audio thread too, on their way to the main thread. A full logger drops what comes.
class VXRealtimeLogger;

VXRealtimeLogger* VXRealtimeLoggerCreate(int iCapacity); // texts
void VXRealtimeLoggerRelease(VXRealtimeLogger* pLogger);
// Up to the first zero, at most 1024 bytes with it
void VXRealtimeLogBytes(VXRealtimeLogger* pLogger, void const* pText, unsigned long uBytes);
void VXRealtimeLogFlush(VXRealtimeLogger* pLogger); // the main thread: drops what is there
// The main thread is given each text, in order, and how many are still behind it. A later handler replaces the first.
using VXLogHandler = std::function<void(char const* pText, int iPending)>;
void VXRealtimeLogIngestPeriodic(VXRealtimeLogger* pLogger, int iIntervalMs, VXLogHandler handler);
