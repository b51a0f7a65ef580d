#pragma once
#include <unistd.h>
#include <algorithm>
#include <chrono>
#include <cstdio>

// Shows on standard error how far long work is, if that is a terminal; shows nothing for work that ends within a second
class CProgress
{
public:
    ~CProgress()
    {
        if (m_bShown)
            std::fputs("\r\033[K", stderr);
    }
    void Show(double dDone) // 0 to 1
    {
        const auto tNow = std::chrono::steady_clock::now();
        if (!m_bTerminal || tNow < m_tNext)
            return;
        m_tNext = tNow + std::chrono::milliseconds(200);
        m_bShown = true;
        std::fprintf(stderr, "%3d %%\r", int(100.0 * std::min(dDone, 1.0))); // messages printed meanwhile overwrite it
    }

private:
    const bool m_bTerminal = isatty(STDERR_FILENO) != 0;
    std::chrono::steady_clock::time_point m_tNext = std::chrono::steady_clock::now() + std::chrono::seconds(1);
    bool m_bShown = false;
};
