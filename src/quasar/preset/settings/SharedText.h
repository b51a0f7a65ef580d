/*
 * Keeps the text as a constant string in a snapshot: a change builds a new string and puts it in
 * place of the old one, which is never altered. The mutex only orders the writers among
 * themselves. No string at all, as after default construction, counts as an empty text.
 */
#pragma once
#include "platform/Snapshot.h"
#include <mutex>
#include <string>
#include <string_view>

namespace QuasarSharedLib2 {

// A text that any thread may read while others change it. Readers never wait, but Get allocates.
class CSharedText
{
public:
    CSharedText() = default;
    CSharedText(CSharedText const& other) { *this = other.Get(); }
    CSharedText& operator=(CSharedText const& other) { return *this = other.Get(); }
    CSharedText& operator=(std::string sText)
    {
        // Made before the lock is taken, so that other writers wait only for the exchange.
        auto p = std::make_unique<const std::string>(std::move(sText));
        const std::lock_guard lock(m_Writing);
        m_Text.Replace(std::move(p));
        return *this;
    }
    void clear()
    {
        // Saves an allocation when there is nothing to clear.
        if (!empty())
            *this = std::string();
    }

    std::string Get() const
    {
        return m_Text.Read([](std::string const* p) { return p ? *p : std::string(); });
    }
    operator std::string() const { return Get(); }
    bool empty() const
    {
        return m_Text.Read([](std::string const* p) { return !p || p->empty(); });
    }
    bool operator==(std::string_view s) const
    {
        return m_Text.Read([s](std::string const* p) { return s == (p ? std::string_view(*p) : std::string_view()); });
    }
    // The copy from Get lives until the comparison is done, so the view of it stays valid.
    bool operator==(CSharedText const& other) const { return *this == std::string_view(other.Get()); }

private:
    TSnapshot<std::string> m_Text;
    std::mutex m_Writing;
};
}
