#include "platform/Hardware.h"
#include <unistd.h>
#include <fstream>
#include <set>
#include <string>

inline namespace vxdsp {

#if defined(__x86_64__)
    // What the loader asks for at each level; some virtual machines don't show all of it
    #if !defined(__GCC_HAVE_SYNC_COMPARE_AND_SWAP_16) || !defined(__LAHF_SAHF__) || !defined(__POPCNT__) || \
        !defined(__SSE4_2__)
        #define LEVEL "1" // x86-64
    #elif !defined(__AVX2__) || !defined(__F16C__) || !defined(__FMA__) || !defined(__LZCNT__) || !defined(__MOVBE__)
        #define LEVEL "2" // x86-64-v2
    #elif !defined(__AVX512BW__) || !defined(__AVX512CD__) || !defined(__AVX512DQ__) || !defined(__AVX512VL__)
        #define LEVEL "4" // x86-64-v3
    #else
        #define LEVEL "8" // x86-64-v4
    #endif
// Tells which processors the library needs. On older ones the system refuses to load it, where its code would crash the
// program. The linker lld leaves this out.
asm(R"(.pushsection .note.gnu.property, "a", @note
       .balign 8
       .long 4, 16, 5 # length of the name, length of what follows it, a list of properties
       .asciz "GNU"
       .long 0xC0008002, 4, )" LEVEL R"(, 0 # the level that is needed, 4 bytes
       .popsection)");
    #undef LEVEL
#endif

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
