#include "platform/Hardware.h"
#include <unistd.h>

unsigned long long HVHardwareUtilities::physicalRAM()
{
    return static_cast<unsigned long long>(sysconf(_SC_PHYS_PAGES)) *
           static_cast<unsigned long long>(sysconf(_SC_PAGESIZE));
}
