#pragma once
#include "platform/ProgressManager.h"
#include "platform/WorkerThread.h"

inline namespace vxdsp {

// Draws the progress indicators
class QuasarProgressBarDrawer
{
public:
    virtual ~QuasarProgressBarDrawer() = default;
    virtual void redraw(unsigned long uIndicator) = 0;
};

// The progress of one long job. Its indicator is deleted with it.
class QuasarProgressBar
{
public:
    QuasarProgressBar(VXProgressIndicatorManager& manager, QuasarProgressBarDrawer* pDrawer, unsigned long uIndicator)
        : m_Manager(manager), m_pDrawer(pDrawer), m_uIndicator(uIndicator)
    {
        Redraw();
    }
    ~QuasarProgressBar()
    {
        m_Manager.deleteProgressIndicator(m_uIndicator);
        Redraw();
    }
    QuasarProgressBar(QuasarProgressBar const&) = delete;
    QuasarProgressBar& operator=(QuasarProgressBar const&) = delete;

    void pushNewContext(unsigned uSteps) { m_Manager.pushNewContext(m_uIndicator, uSteps); }
    void popCurrentContext() { m_Manager.popCurrentContext(m_uIndicator); }
    void increment(std::string const& sText = {})
    {
        m_Manager.incrementProgressIndicator(m_uIndicator, 1, sText);
        Redraw();
    }
    QuasarProgressBarDrawer* drawer() const { return m_pDrawer; }
    bool wasCancelled() const { return m_Manager.wasProgressIndicatorCancelled(m_uIndicator); }

private:
    void Redraw()
    {
        if (m_pDrawer)
            m_pDrawer->redraw(m_uIndicator);
    }

    VXProgressIndicatorManager& m_Manager;
    QuasarProgressBarDrawer* m_pDrawer; // may be null
    unsigned long m_uIndicator;
};

// Tells a long job whether to stop, and takes its progress. Thread and progress bar may be missing.
struct QuasarJob
{
    VXWorkerThread const* m_pWorker = nullptr;
    QuasarProgressBar* m_pBar = nullptr;

    bool isCancelled() const { return (m_pWorker && m_pWorker->stopRequested()) || (m_pBar && m_pBar->wasCancelled()); }
    bool step() const // false: stop
    {
        if (m_pBar)
            m_pBar->increment();
        return !isCancelled();
    }
    // For services that look at a flag while they work. It stays false when the user cancels the progress bar
    bool& stopFlag() const
    {
        static bool s_bNever = false;
        static_assert(sizeof(std::atomic<bool>) == sizeof(bool) && std::atomic<bool>::is_always_lock_free);
        return m_pWorker ? reinterpret_cast<bool&>(const_cast<std::atomic<bool>&>(m_pWorker->stopRequested()))
                         : s_bNever;
    }
};

// A step of a job, cut into steps of its own
class QuasarJobContext
{
public:
    QuasarJobContext(QuasarJob const& job, unsigned uSteps) : m_pBar(job.m_pBar)
    {
        if (m_pBar)
            m_pBar->pushNewContext(uSteps);
    }
    ~QuasarJobContext()
    {
        if (m_pBar)
            m_pBar->popCurrentContext();
    }
    QuasarJobContext(QuasarJobContext const&) = delete;
    QuasarJobContext& operator=(QuasarJobContext const&) = delete;

private:
    QuasarProgressBar* m_pBar;
};
}
