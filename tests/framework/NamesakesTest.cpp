#include "dsp/spectral/FloatMatrix.h"
#include "framework/TestHost.h"
#include <dlfcn.h>
#include <doctest/doctest.h>
#include <memory>

// This program's own: the library's LAPACK has a function of this name, too
static bool s_bCalled;
extern "C" void dgetrf_() { s_bCalled = true; }

TEST_CASE("Programs and other libraries may have a LAPACK of their own")
{
    CHECK(CFloatMatrix::Inv(CFloatMatrix::Eye(2, 2))(1, 1) == 1.0);
    CHECK(!s_bCalled);
    CHECK(!dlsym(RTLD_DEFAULT, "dgetri_")); // others don't find the library's
}

CPlugInShell *NewInstanceCLimiterShell(), *NewInstanceCVelvetVerbShell(), *NewInstanceCDezodArirectionShell();

// This program's own: the library has a class and constants of these names, too
class CLevelMeter
{
public:
    virtual ~CLevelMeter() = default;
    virtual int Channels() { return 2; }
};
extern const int kRoomTypes[1] = {}, kScaleMenu[1] = {};

TEST_CASE("Programs may have classes and constants with the library's names")
{
    CHECK(std::make_unique<CLevelMeter>()->Channels() == 2);
    // They use the library's class, its first and its second constant
    for (const auto pNew :
         { NewInstanceCLimiterShell, NewInstanceCVelvetVerbShell, NewInstanceCDezodArirectionShell }) {
        CTestPlugIn plugIn(pNew());
        CHECK(plugIn.m_lStatus == 0);
        CHECK(plugIn.Run(512) == 0);
    }
}
