#include "dsp/spectral/FloatMatrix.h"
#include <dlfcn.h>
#include <doctest/doctest.h>

// This program's own: the library's LAPACK has a function of this name, too
static bool s_bCalled;
extern "C" void dgetrf_() { s_bCalled = true; }

TEST_CASE("Programs and other libraries may have a LAPACK of their own")
{
    CHECK(CFloatMatrix::Inv(CFloatMatrix::Eye(2, 2))(1, 1) == 1.0);
    CHECK(!s_bCalled);
    CHECK(!dlsym(RTLD_DEFAULT, "dgetri_")); // others don't find the library's
}
