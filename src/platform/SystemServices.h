#pragma once
#include <pthread.h>
#include <semaphore.h>
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string>
#include <vector>

inline namespace vxdsp {

void* AllocateAligned(size_t uBytes, size_t uAlignment, bool bClear); // released with free; null on failure
// Whether uBytes is less than half of the free memory
bool HVHardwareUtilities_HasEnoughMemoryFor(unsigned long long uBytes);
void SimulateLowMemory(bool bLow); // for tests

int setupThread(pthread_t& thread); // real-time priority; non-zero without the right to it
// The first call on each thread of the library. *pGivenUp becomes true when nobody needs the thread's work any more.
void BeginThread(std::string const& sName, std::atomic<bool> const* pGivenUp = nullptr);
bool IsGivenUp(); // this thread's work
// Keeps signals like SIGTERM from this thread and from those that it begins: the host may wait for them on another one
void BlockHostSignals();

// One line to standard error, kept for tests as well. %@ prints a platform object.
void SystemLog(int iLevel, char const* pFormat, ...); // 0 default, 1 error
void ConsoleLog(char const* pFormat, ...);
std::vector<std::string> TakeLog();

class UnfairLock
{
public:
    void Lock() { m_Mutex.lock(); }
    bool TryLock() { return m_Mutex.try_lock(); }
    void Unlock() { m_Mutex.unlock(); }

private:
    std::mutex m_Mutex;
};

class Semaphore
{
public:
    explicit Semaphore(int iCount) { sem_init(&m_Semaphore, 0, unsigned(iCount)); }
    ~Semaphore() { sem_destroy(&m_Semaphore); }
    Semaphore(const Semaphore&) = delete;
    Semaphore& operator=(const Semaphore&) = delete;
    void Wait()
    {
        while (sem_wait(&m_Semaphore) != 0) {
        }
    }
    bool TryWait() { return sem_trywait(&m_Semaphore) == 0; }
    void Post() { sem_post(&m_Semaphore); } // also on the audio thread
private:
    sem_t m_Semaphore;
};

// Reverse the byte order, for old settings and for files that are big-endian
void SwapInt32(void* p);
void PSwapInt16(void* p, long lCount);
void PSwapInt32(void* p, long lCount);
void PSwapCopyInt32(void* pTo, void const* pFrom, long lCount);
void SwapData(void* p, int const* pWidths, long lCount); // each field by its width
void SwapEmbeddedFSSpec(void* pTo, void const* pFrom);   // converts the 70 bytes by which old settings name a file

// Vector kernels that some hosts bring. Here there are none: plain code does the same. A test may ask for voices one by
// one.
class VUraDER
{
public:
    static void Initialise() {}
    static void SetFastMode() {}
    static void SetDefaultMode() {}
    static int ID(); // 2: voices one by one, otherwise in groups of four
    static bool IsFeatureEnabled(int) { return false; }
    static void SetOneByOne(bool b); // for tests
};

// Which modifier keys are held; 0x20000 is Shift. The host's user interface or a test sets them.
bool VXCGEventCheckFlags(unsigned long uMask);
void SetEventFlags(unsigned long uFlags);

// What kind of host the process serves; set with the host type
bool GlobalIsSkiffleDesko();
bool GlobalIsSkiffleMobix();
void SetSkiffleHost(bool bDesktop, bool bMobile);
bool AmIBeingTested();
void SetBeingTested(bool b);
inline bool GlobalIsTestApp() { return false; }
// Hosts whose content comes packed. There are none here.
inline bool IsZPMModeANY() { return false; }
inline bool IsZPMModeTessera() { return false; }
inline bool IsZPMModeSkiffleMobix() { return false; }
inline bool IsZPMModeDisableSettingsInAppBundle() { return false; }
inline bool IsZPMDisableNimblerKeyTrackingOnLoad() { return false; }
}
