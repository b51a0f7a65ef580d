#pragma once
#include <optional>
#include <string>
#include <vector>

inline namespace vxdsp {

class __KolxBundle;

// Units and drawing of views. There is no screen: a canvas keeps a list of what was drawn. The y axis points upwards.

struct KitPoint
{
    double x = 0.0, y = 0.0;
    bool operator==(const KitPoint&) const = default;
};
struct KitSize
{
    double width = 0.0, height = 0.0;
    bool operator==(const KitSize&) const = default;
};
struct KitRect
{
    double x = 0.0, y = 0.0, width = 0.0, height = 0.0;
    bool operator==(const KitRect&) const = default;
};
struct KitRange
{
    long location = 0, length = 0;
    long End() const { return location + length; }
    bool operator==(const KitRange&) const = default;
};

struct KitColor
{
    float red = 0.0f, green = 0.0f, blue = 0.0f, alpha = 1.0f; // 0 to 1
    bool operator==(const KitColor&) const = default;

    static std::optional<KitColor> Named(__KolxBundle const* pBundle, char const* pName); // none for an unknown name
    static constexpr KitColor Text() { return { 0.13f, 0.13f, 0.13f, 1.0f }; }
    static constexpr KitColor Background() { return { 1.0f, 1.0f, 1.0f, 1.0f }; }
    static constexpr KitColor Separator() { return { 0.8f, 0.8f, 0.8f, 1.0f }; }
};

struct KitFont
{
    std::string name = "System";
    double size = 12.0;
    bool monospaced = false;
    bool operator==(const KitFont&) const = default;

    static KitFont System(double dSize) { return { "System", dSize, false }; }
    static KitFont Monospaced(double dSize) { return { "System Mono", dSize, true }; }
    double CharacterWidth() const { return 0.6 * size; }
    double LineHeight() const { return 1.2 * size; }
};

class KitCanvas
{
public:
    struct TMark
    {
        enum EKind { kFill, kStroke, kText } kind;
        KitColor color;
        KitRect rect;               // area of a fill
        std::vector<KitPoint> path; // points of a stroke; for a text, where it begins
        double lineWidth = 1.0;
        std::string text{};
        KitFont font{};
    };
    void FillRect(KitRect const& rect, KitColor const& color) { m_vMarks.push_back({ TMark::kFill, color, rect, {} }); }
    void StrokePath(std::vector<KitPoint> vPath, double dWidth, KitColor const& color)
    {
        m_vMarks.push_back({ TMark::kStroke, color, {}, std::move(vPath), dWidth });
    }
    void DrawText(std::string sText, KitPoint at, KitFont const& font, KitColor const& color)
    {
        m_vMarks.push_back({ TMark::kText, color, {}, { at }, 1.0, std::move(sText), font });
    }
    std::vector<TMark> const& Marks() const { return m_vMarks; }

private:
    std::vector<TMark> m_vMarks;
};

// Thrown by editors for an invalid argument
struct KitException
{
    std::string name, reason;
};
}
