#include "instruments/vela2/shell/Vela2Variants.h"
#include "instruments/vela2/Vela2Params.h"

using namespace Vela2Param;

static constexpr TVela2Variant kVariants[] = {
    { "Analog Basic", "AnBasic", -5.0f, 20.0f, { 48, 67 }, {} },
    { "Analog Mono", "AnMono", -2.0f, 3.0f, { 48, 62 }, {} },
    { "Analog Pad", "AnPad", -5.0f, 20.0f, { 72 }, {} },
    { "Analog Swirl", "AnSwirl", -9.0f, 20.0f, { 48 }, {} },
    { "Analog Sync", "AnSync", -12.0f, 20.0f, { 43 }, {} },
    { "Digital Basic", "DgBasic", -14.0f, 20.0f, { 83 }, {} },
    { "Digital Mono", "DgMono", -9.0f, 2.0f, { 82 }, {} },
    { "Digital Stepper", "DgStepr", -5.0f, 20.0f, { 42, 67 }, {} },
};

TVela2Variant const* FindVela2Variant(long lSubID)
{
    constexpr long kFirst = 67;
    return lSubID >= kFirst && lSubID < kFirst + long(std::size(kVariants)) ? &kVariants[lSubID - kFirst] : nullptr;
}
