/*
 * Plays sound through an equaliser shell in blocks and collects what comes out. The constructor
 * sets the knobs and then resets the plug-in; Play() copies each block into the inputs, runs it
 * and appends the outputs. Play() itself resets nothing, so a second call goes on from the state
 * the first one left.
 */
#pragma once
#include "Sound.h"
#include "effects/eq/channel/VariEQBaseShell.h"
#include "framework/TestHost.h"

CPlugInShell* NewInstanceCChannelEQShell();
CPlugInShell* NewInstanceCLinearEQShell();
CPlugInShell* NewInstanceCHSXTrackEQShell();

struct TKnob
{
    int m_iIndex;
    float m_fValue;
};

// One of the equalisers, its knobs, and sound through it
class CPlayedEQ : public CTestPlugIn
{
public:
    explicit CPlayedEQ(CPlugInShell* pPlugIn, std::vector<TKnob> const& vKnobs = {}, float fFs = 48000.0f,
                       long lLayout = 1)
        : CTestPlugIn(pPlugIn, lLayout, fFs)
    {
        for (TKnob const& knob : vKnobs)
            m_pPlugIn->CtrlSetValue(knob.m_iIndex, knob.m_fValue);
        m_pPlugIn->Reset();
    }
    // The cast isn't checked, so the shell must be derived from CVariEQBaseShell.
    CVariEQBaseShell& EQ() { return static_cast<CVariEQBaseShell&>(*m_pPlugIn); }

    // change(first frame) is called before each block
    template <class F> TSound Play(TSound const& sound, long lBlock, F&& change)
    {
        TSound out(m_vOut.size());
        const long lTotal = long(sound[0].size());
        for (long i = 0; i < lTotal; i += lBlock) {
            // The last block may be short: 1000 frames in blocks of 480 run as 480, 480 and 40.
            const long n = std::min(lBlock, lTotal - i);
            change(i);
            for (size_t c = 0; c < m_vIn.size(); ++c)
                std::copy_n(sound[c].data() + i, n, m_vIn[c].data());
            Run(n);
            for (size_t c = 0; c < out.size(); ++c)
                out[c].insert(out[c].end(), m_vOut[c].begin(), m_vOut[c].begin() + n);
        }
        return out;
    }
    TSound Play(TSound const& sound, long lBlock = 480)
    {
        return Play(sound, lBlock, [](long) {});
    }
};

inline std::vector<float> UnitImpulse(long lFrames)
{
    std::vector<float> v(size_t(lFrames), 0.0f);
    // Needs at least one frame.
    v[0] = 1.0f;
    return v;
}
