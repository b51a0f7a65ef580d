#pragma once

inline namespace vxdsp {

// The leakage between the wires of an old generator: six groups of wheels hum all the time. Each hum is a loop.
class COrganLeakage
{
public:
    static constexpr int kGroups = 6;

    explicit COrganLeakage(float fFs); // the first one makes the loops

    void Reset();
    // A row of eight floats for each frame, the first six used. fSpeed: of the motor; 1: nominal
    void Process(float* pRows, long lFrames, float fSpeed);
    static void TickleMemory();

private:
    const double m_dStep;
    double m_aPlace[kGroups] = {};
};
}
