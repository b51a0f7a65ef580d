#pragma once
#include <cstddef>

long PageSize();

// Before the audio thread reads a large buffer: asks the system for its pages and touches each of them, so that the
// audio thread meets no page fault
void TickleMemoryRange(const void* p, size_t uBytes);
