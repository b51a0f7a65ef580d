#pragma once
#include <mutex>
#include <vector>

inline namespace vxdsp {

struct TResponse;
struct TResponseSettings;

// The picture of a response that editors draw: highest and lowest samples along its length, first as it came and then
// as it is played. If there are two channels, the first is drawn above the line and the second below.
class CResponseOverview
{
public:
    static constexpr long kPoints = 2000;
    enum EStage : int { kRaw, kShaped };

    void Clear();
    void Draw(TResponse const& response, TResponseSettings const& settings, EStage eStage);
    std::vector<float> Read() const; // four rows of points, as high as 0.5

private:
    mutable std::mutex m_Mutex;
    std::vector<float> m_vRows = std::vector<float>(4 * kPoints);
    float m_fPeak = 0.0f;
};
}
