#pragma once
#include "midi/scriptedinstrument/editor/EditorPart.h"

inline namespace vxdsp {

// A function as bars over its input range. The points of a table can be drawn with the mouse.
class ModifierFunctionCurveView final : public KitView, public CInstrumentEditorPart
{
public:
    using KitView::KitView;
    void drawRect(KitCanvas& canvas, KitRect const&) override;
    void mouseDown(KitEvent const&) override {}
    void mouseDragged(KitEvent const& event) override;
    void mouseUp(KitEvent const&) override {}

    GenericMapper::GenericMappingFunction* theFunction = nullptr;
};

// The first functions of a modifier, one above the other
class ModifierFunctionSummaryView final : public KitView, public CInstrumentEditorPart
{
public:
    using KitView::KitView;
    void drawRect(KitCanvas& canvas, KitRect const&) override;

    GenericMapper* mapper = nullptr;
};
}
