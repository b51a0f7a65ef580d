/*
 * Wraps a plug-in in a test player whose transport already runs, and gives tests short ways to its
 * parameters and its order of modules. The plug-in passes in the number of its order property,
 * which both SetOrder() and Order() use.
 */
#pragma once
#include "framework/TestPlayer.h"
#include "platform/Collections.h"

using TBlocks = std::vector<long>;

// A multi-effect that plays at 120 beats a minute
struct TMultiFX : CTestPlayer
{
    TMultiFX(CPlugInShell* pPlugIn, long lOrderProperty, long lLayout)
        : CTestPlayer(pPlugIn, lLayout), m_lOrderProperty(lOrderProperty)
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
    void SetOrder(std::vector<char const*> const& vNames)
    {
        const auto pNames = KolxAdopt(__KolxArray::CreateMutable());
        for (char const* p : vNames)
            pNames->Append(KolxAdopt(KolxStringCreate(p)).Get());
        m_pPlugIn->SetProperty(MakePropertyID(m_lOrderProperty), pNames.Get());
    }
    // Puts a space behind each name, the last one included, so two names give "pan gate ".
    // Expected texts must end with it.
    std::string Order()
    {
        const KolxReleaseScope scope;
        auto const* const p = KolxCast<__KolxArray>(m_pPlugIn->GetProperty(MakePropertyID(m_lOrderProperty)));
        std::string s;
        for (long i = 0; i < p->Count(); ++i)
            s += std::string(KolxStringUTF8(KolxCast<__KolxString>(p->At(i)))) + " ";
        return s;
    }

    const long m_lOrderProperty;
};
