#include "../OldSetting.h"
#include "Sound.h"
#include "effects/pedalboard/StompBoxFactory.h"
#include "framework/TestHost.h"
#include <doctest/doctest.h>

TEST_CASE("A pedal that is switched off lets its input through, after a short fade")
{
    CTestPlugIn plugIn(CStompBoxFactory::CreateStompBox(eSBBaseTypeCandyFuzz, true));
    REQUIRE(plugIn.m_lStatus == 0);
    const auto vIn = Sine(48000, 220.0f, 0.1f);
    float fBefore = 0.0f, fOwnSlope = 0.0f, fSlope = 0.0f;
    for (size_t uBlock = 0; uBlock < 60; ++uBlock) {
        if (uBlock == 20)
            plugIn->SetBypass();
        if (uBlock == 40)
            plugIn->ClrBypass();
        for (auto& v : plugIn.m_vIn)
            std::copy_n(vIn.data() + uBlock * 512, 512, v.begin());
        plugIn.Run(512);
        for (float f : plugIn.m_vOut[0]) {
            float& fSteepest = uBlock < 20 ? fOwnSlope : fSlope;
            fSteepest = std::max(fSteepest, std::abs(f - fBefore));
            fBefore = f;
        }
        CHECK((plugIn.m_vOut == plugIn.m_vIn) == (uBlock > 20 && uBlock < 40));
    }
    CHECK(fSlope < 1.1f * fOwnSlope);
    CHECK(plugIn->CtrlValue(1) == 1.0f);
}

TEST_CASE("Pedals take settings of their own type, in all the forms that were stored")
{
    CTestPlugIn plugIn(CStompBoxFactory::CreateStompBox(eSBBaseTypeCandyFuzz, true));
    for (const auto& [iVersion, iType, bTaken] : { std::tuple(15, 15, true),
                                                   { 15, 0, true },
                                                   { 100, 15, true },
                                                   { 100, 0, false },
                                                   { 15, 3, false },
                                                   { 3, 3, false } }) {
        CAPTURE(iVersion);
        CAPTURE(iType);
        auto vBlob = Setting(*plugIn, { 0.0f, 0.0f, 7.0f, -3.0f });
        vBlob[4] = char(iVersion);
        vBlob[7] = char(iType);
        plugIn->ResetAllControllersToDefaultValue();
        CHECK((plugIn->SetSettings(vBlob.data(), long(vBlob.size()), 0, nullptr) == 0) == bTaken);
        CHECK(plugIn->CtrlValue(2) == (bTaken ? 7.0f : 15.0f));
        CHECK(plugIn->CtrlValue(1) == 1.0f); // the host has not switched it off
    }
}
