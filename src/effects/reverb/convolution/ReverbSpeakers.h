#pragma once
#include <vector>

inline namespace vxdsp {

class CPlugInShell;

// Where the speakers of a reverb's busses stand
struct TReverbSpeakers
{
    struct TSpeaker
    {
        int m_iID;                    // of ESpeaker; -1: unknown
        float m_fAngle, m_fElevation; // degrees; left is negative
    };
    enum ESide { kLeft, kRight, kMiddle, kLFE };

    long Inputs() const { return long(m_vIn.size()); }
    long Outputs() const { return long(m_vOut.size()); }
    long FindOutput(int iID) const; // -1: none
    static ESide SideOf(int iID);
    bool IsUpmix() const { return Inputs() == 2 && Outputs() > 2; } // stereo in, surround out

    // The input that an output belongs to. Inputs(): the sum of them all; -1: none.
    long SourceOf(long lOutput) const;

    static TReverbSpeakers Of(CPlugInShell& plugIn);

    std::vector<TSpeaker> m_vIn, m_vOut;
};
}
