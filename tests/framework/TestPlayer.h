#pragma once
#include "framework/TestHost.h"
#include <algorithm>

// Plays whole sounds through a plug-in, and keeps its settings
class CTestPlayer : public CTestPlugIn
{
public:
    using CTestPlugIn::CTestPlugIn;

    // The same sound into all channels, in blocks whose lengths are used over and over; what comes out of one
    std::vector<float> Play(std::vector<float> const& vIn, std::vector<long> const& vBlocks = { 512 },
                            size_t uChannel = 0)
    {
        std::vector<float> vOut;
        for (size_t uDone = 0, b = 0; uDone < vIn.size(); ++b) {
            const size_t n = std::min(size_t(vBlocks[b % vBlocks.size()]), vIn.size() - uDone);
            for (auto& v : m_vIn)
                std::copy_n(vIn.data() + uDone, n, v.data());
            Run(long(n));
            vOut.insert(vOut.end(), m_vOut[uChannel].begin(), m_vOut[uChannel].begin() + long(n));
            uDone += n;
        }
        return vOut;
    }
    std::vector<unsigned char> Settings() { return SettingOf<unsigned char>(*m_pPlugIn); }
    long Load(std::vector<unsigned char> const& v)
    {
        return m_pPlugIn->SetSettings(v.data(), long(v.size()), 0, nullptr);
    }
    std::string Text(int iParam)
    {
        char aText[100];
        CCTRLController* const p = m_pPlugIn->GetController(iParam);
        p->MapFaderPosToString(aText, sizeof aText, p->GetPosition());
        return aText;
    }
};
