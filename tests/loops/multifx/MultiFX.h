#pragma once
#include "framework/TestHost.h"
#include "platform/Collections.h"

using TBlocks = std::vector<long>;

// A multi-effect that plays at 120 beats a minute
struct TMultiFX : CTestPlugIn
{
    TMultiFX(CPlugInShell* pPlugIn, long lOrderProperty, long lLayout)
        : CTestPlugIn(pPlugIn, lLayout), m_lOrderProperty(lOrderProperty)
    {
        m_Host.m_bRecord = false;
        m_Transport.SetTempo(120.0);
        m_Transport.Play();
    }
    void Set(int iParam, float fValue)
    {
        m_pPlugIn->GetController(iParam)->SetValue(fValue, CCTRLController::kModeHost, nullptr, -1, kSourceUser);
    }
    float Get(int iParam) { return m_pPlugIn->CtrlValue(iParam); }
    std::string Text(int iParam)
    {
        char aText[100];
        CCTRLController* const p = m_pPlugIn->GetController(iParam);
        p->MapFaderPosToString(aText, sizeof aText, p->GetPosition());
        return aText;
    }
    // The same sound into both channels; what comes out on the left, or on the right
    std::vector<float> Play(std::vector<float> const& vIn, TBlocks const& vBlocks = { 512 }, size_t uChannel = 0)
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
    void SetOrder(std::vector<char const*> const& vNames)
    {
        const auto pNames = KolxAdopt(__KolxArray::CreateMutable());
        for (char const* p : vNames)
            pNames->Append(KolxAdopt(KolxStringCreate(p)).Get());
        m_pPlugIn->SetProperty(MakePropertyID(m_lOrderProperty), pNames.Get());
    }
    std::string Order()
    {
        const KolxReleaseScope scope;
        auto const* const p = KolxCast<__KolxArray>(m_pPlugIn->GetProperty(MakePropertyID(m_lOrderProperty)));
        std::string s;
        for (long i = 0; i < p->Count(); ++i)
            s += std::string(KolxStringUTF8(KolxCast<__KolxString>(p->At(i)))) + " ";
        return s;
    }
    std::vector<unsigned char> Settings()
    {
        std::vector<unsigned char> v(size_t(m_pPlugIn->GetSettings(nullptr, nullptr)));
        m_pPlugIn->GetSettings(v.data(), nullptr);
        return v;
    }
    long Load(std::vector<unsigned char> const& v)
    {
        return m_pPlugIn->SetSettings(v.data(), long(v.size()), 0, nullptr);
    }

    const long m_lOrderProperty;
};
