#include "platform/Hardware.h"
#include <unistd.h>
#include <fstream>
#include <set>
#include <string>

inline namespace vxdsp {

unsigned long long HVHardwareUtilities::physicalRAM()
{
    return static_cast<unsigned long long>(sysconf(_SC_PHYS_PAGES)) *
           static_cast<unsigned long long>(sysconf(_SC_PAGESIZE));
}

// Counts different lists of siblings, because threads of one core have the same list
static int NumberOfCores()
{
    std::set<std::string> cores;
    for (long i = 0, l = sysconf(_SC_NPROCESSORS_CONF); i < l; ++i) {
        std::ifstream file("/sys/devices/system/cpu/cpu" + std::to_string(i) + "/topology/thread_siblings_list");
        if (std::string sSiblings; std::getline(file, sSiblings))
            cores.insert(sSiblings);
    }
    return int(cores.size());
}

bool NumberOfProcessors(int& iCores, int& iThreads)
{
    static const int s_iCores = NumberOfCores();
    const long lThreads = sysconf(_SC_NPROCESSORS_ONLN);
    if (lThreads < 1)
        return false;
    iThreads = int(lThreads);
    iCores = s_iCores > 0 && s_iCores < iThreads ? s_iCores : iThreads;
    return true;
}

// Older processors than these get slower with registers of 64 bytes
bool HasWideLanes()
{
#if defined(__x86_64__)
    return __builtin_cpu_supports("avx512vbmi2");
#else
    return false;
#endif
}
}
