#pragma once

// The gain at which an impulse response plays about as loud as the sound it is fed. Windows of the response are summed
// as they would overlap in a steady sound, with equal and with alternating signs.
float CalcEnergyCompensation3(float** ppPaths, long lPaths, long lLength, float fFs);
