#pragma once
#include <cstdint>
#include <span>

inline namespace vxdsp {

// The order in which a multi-effect runs its modules, each of them once. Crosses threads as one value.
class CModuleOrder
{
public:
    static constexpr int kMostModules = 15;

    constexpr CModuleOrder() = default; // no modules
    explicit constexpr CModuleOrder(int iModules) : m_uPlaces(uint64_t(iModules) << 60)
    {
        for (int i = 0; i < iModules; ++i)
            m_uPlaces |= uint64_t(i) << (4 * i);
    }
    // numbers: the modules from first to last. False, and nothing changes, unless each module is there exactly once.
    template <class T> constexpr bool Set(std::span<T const> numbers)
    {
        const int iCount = Count();
        uint64_t uPlaces = uint64_t(iCount) << 60, uSeen = 0;
        if (numbers.size() != size_t(iCount))
            return false;
        for (int i = 0; i < iCount; ++i) {
            const T number = numbers[i];
            if (number < 0 || number >= iCount || uSeen >> number & 1)
                return false;
            uSeen |= uint64_t(1) << number;
            uPlaces |= uint64_t(number) << (4 * i);
        }
        m_uPlaces = uPlaces;
        return true;
    }
    constexpr int Count() const { return int(m_uPlaces >> 60); }
    constexpr int operator[](int iPlace) const { return int(m_uPlaces >> (4 * iPlace) & 15); }
    bool operator==(const CModuleOrder&) const = default;

private:
    uint64_t m_uPlaces = 0; // four bits for each place; the number of modules is in the top four
};
}
