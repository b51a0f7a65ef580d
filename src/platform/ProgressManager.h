#pragma once
#include <mutex>
#include <string>
#include <vector>

inline namespace vxdsp {

// How far the long work of one plug-in is, counted in steps. A step can be cut into steps of its own. Any thread but
// the audio thread; refreshAll passes the progress on to the host.
class VXProgressIndicatorManager
{
public:
    explicit VXProgressIndicatorManager(char const* pName) : m_sName(pName) {}
    ~VXProgressIndicatorManager();
    VXProgressIndicatorManager(const VXProgressIndicatorManager&) = delete;
    VXProgressIndicatorManager& operator=(const VXProgressIndicatorManager&) = delete;

    // fInterval: the shortest time between two updates on the screen, in seconds. uSteps 0: the first context brings
    // them.
    unsigned long newProgressIndicator(const std::string& sTitle, float fInterval, unsigned uSteps,
                                       bool bCanBeCancelled = true);
    void pushNewContext(unsigned long uID, unsigned uSteps); // divides the next step into uSteps smaller ones
    void popCurrentContext(unsigned long uID);               // that step is then done
    void incrementProgressIndicator(unsigned long uID, unsigned uCount, const std::string& sText);
    bool wasProgressIndicatorCancelled(unsigned long uID);
    void deleteProgressIndicator(unsigned long uID);
    void refreshAll(); // main thread

private:
    struct TContext
    {
        unsigned m_uSteps, m_uDone = 0;
    };
    struct TIndicator
    {
        unsigned long m_uID; // in the registry of all indicators
        float m_fInterval;
        bool m_bCanBeCancelled;
        std::vector<TContext> m_vContexts;
        std::string m_sText;
        bool m_bChanged = false;
        double m_dShown = -1.0; // when it was last shown, in seconds

        float Value() const;
    };
    template <class F> void With(unsigned long uID, F&& f);
    static void Show(TIndicator& indicator);

    const std::string m_sName;
    std::mutex m_Mutex;
    std::vector<TIndicator> m_vIndicators;
};
}
