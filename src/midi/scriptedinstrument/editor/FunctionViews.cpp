/*
 * Draws the mapping functions of a modifier and lets the user drag the points of a table. One view
 * shows a single function as bars, or a pattern of dots for a lattice; the other stacks up to four
 * functions in bands. Both use DrawBars, which scales by the function's own input and output
 * ranges. A drag turns the mouse position into a snapped input and a fraction of the height, sends
 * them to the shell and asks for a redraw.
 */
#include "midi/scriptedinstrument/editor/FunctionViews.h"
#include <algorithm>
#include <cmath>

inline namespace vxdsp {

using M = GenericMapper;
using CShell = CMidiGenericScriptedInstrumentShell;

// 101 bars, within a part of the view
static void DrawBars(KitCanvas& canvas, M::GenericMappingFunction const& function, KitRect const& rect)
{
    const double dLow = function.inputLow.value, dRange = function.inputHigh.value - dLow;
    const double dOutLow = function.outputLow.value, dOutRange = function.outputHigh.value - dOutLow;
    // Both ranges are divisors below. A reversed range is fine: from 10 down to 0 the step is
    // -0.1, and x = 5 still lands at -5 / -10, half the width.
    if (dRange == 0.0 || dOutRange == 0.0)
        return;
    const double dStep = dRange / 100.0, dWidth = rect.width / 100.0;
    double x = dLow;
    for (int i = 0; i <= 100; ++i, x += dStep) {
        const double y = double(float(function.computeMappingFunction(x, {})));
        canvas.FillRect(
            { rect.x + (x - dLow) / dRange * rect.width, rect.y, dWidth, (y - dOutLow) / dOutRange * rect.height },
            InstrumentColors::kBars);
    }
}

// Stands for functions of several inputs: a dot and four others, and the same at half the size, four levels deep
static void DrawDots(KitCanvas& canvas, float a, float b, KitRect const& rect, int iDepth)
{
    // Depths 0 to 3 draw, which makes 1 + 4 + 16 + 64 = 85 calls of five dots each.
    if (iDepth == 4)
        return;
    const float fWidth = float(rect.width), fHeight = float(rect.height), fX = float(rect.x), fY = float(rect.y);
    const auto dot = [&](float x, float y) {
        canvas.FillRect({ double(x), double(y), 1.0, 1.0 }, InstrumentColors::kBars);
    };
    // a and b are fractions of the rectangle. With a = 0.5 and a width of 100, the single dot is
    // at 50 and the four others at 25 and 75.
    const float x = a * fWidth / 2 + fX, y = b * fHeight / 2 + fY;
    dot(a * fWidth + fX, b * fHeight + fY);
    dot(x, y);
    dot(x + fWidth / 2, y);
    dot(x, y + fHeight / 2);
    dot(x + fWidth / 2, y + fHeight / 2);
    for (int i = 0; i < 4; ++i)
        DrawDots(canvas, a, b,
                 { i % 2 ? rect.width / 2 : 0.0, i / 2 ? rect.height / 2 : 0.0, rect.width / 2, rect.height / 2 },
                 iDepth + 1);
}

void ModifierFunctionCurveView::drawRect(KitCanvas& canvas, KitRect const&)
{
    if (!instrument || !theFunction)
        return;
    canvas.FillRect(Bounds(), InstrumentColors::kEditor);
    if (theFunction->functionType != M::kImportLattice)
        return DrawBars(canvas, *theFunction, Bounds());
    // a and b run from 0.25 to 0.75 in 11 steps each. The picture is the same for every lattice,
    // as no value of the function enters it.
    for (int i = 5; i <= 15; ++i)
        for (int j = 5; j <= 15; ++j)
            DrawDots(canvas, float(i) * 0.05f, float(j) * 0.05f, Bounds(), 0);
}

// Snaps to whole numbers, or to at least 200 steps of a long range. Distances are truncated, and of two equal ones the
// lower number wins.
static double Snap(double x, double dLow, double dHigh)
{
    // A range of 127 has step 1 and one of 1000 has step 5. For 300 the quotient 1.5 is truncated
    // to 1, which gives 300 steps.
    const double dStep = dHigh - dLow > 200.0 ? std::trunc((dHigh - dLow) / 200.0) : 1.0, dFirst = std::trunc(dLow);
    // Written as a negation so that NaN ends here too.
    if (!(x >= dLow))
        return dFirst;
    if (x > dHigh)
        return std::trunc(dHigh);
    // In a range from 0 to 127, x = 7.9 tries 6, 7 and 8. Their truncated distances are 1, 0 and
    // 0, and since 8 is not strictly nearer, 7 stays.
    double dNearest = dFirst, dDistance = std::trunc(std::abs(x - dLow));
    const double dBefore = dFirst + std::floor((x - dFirst) / dStep) * dStep;
    for (double d : { dBefore - dStep, dBefore, dBefore + dStep }) // no other can be nearer
        if (d >= dFirst && d <= dHigh && std::trunc(std::abs(x - d)) < dDistance) {
            dNearest = d;
            dDistance = std::trunc(std::abs(x - d));
        }
    return dNearest;
}

void ModifierFunctionCurveView::mouseDragged(KitEvent const& event)
{
    if (!instrument || !theFunction)
        return;
    M::GenericMappingFunction const& f = *theFunction;
    const KitPoint at = ConvertPointFromWindow(event.point);
    const double dLow = f.inputLow.value, dHigh = f.inputHigh.value;
    const float fLow = float(f.outputLow.value), fHigh = float(f.outputHigh.value);
    // An empty range has no point to set, and drawing skips it as well.
    if (fHigh == fLow || dHigh == dLow)
        return;
    const double x = Snap(at.x / Frame().width * (dHigh - dLow) + dLow, dLow, dHigh);
    // Sent as a fraction of the height, not as an output value. The clamp keeps a drag that leaves
    // the view at its edge.
    const float y = std::clamp(float(at.y / Frame().height), 0.0f, 1.0f);
    Tell(CShell::FunctionTablePoint, CShell::TPoint(x, double(y)), &theFunction);
    SetNeedsDisplay();
}

void ModifierFunctionSummaryView::drawRect(KitCanvas& canvas, KitRect const&)
{
    // A modifier whose first function is a lattice draws nothing here, not even the background.
    // front() needs at least one function.
    if (!mapper || !instrument || mapper->functions.front().functionType == M::kImportLattice)
        return;
    constexpr size_t kMost = 4;
    const size_t uBands = std::min(mapper->functions.size(), kMost);
    const double dHeight = Frame().height / double(uBands);
    canvas.FillRect(Bounds(), InstrumentColors::kEditor);
    for (size_t i = 0; i < uBands; ++i) {
        M::GenericMappingFunction const& function = mapper->functions[i];
        // The first function gets the highest y: with three functions in a height of 60 they start
        // at 40, 20 and 0.
        const KitRect band = { 0.0, double(uBands - 1 - i) * dHeight, Frame().width, dHeight };
        // Relies on the enum order: every type from kCurve to kImportCSV is drawn as bars, the
        // others as text.
        if (function.functionType >= M::kCurve && function.functionType <= M::kImportCSV) {
            DrawBars(canvas, function, band);
            continue;
        }
        const KitFont font = { "Helvetica", 12.0 };
        const std::string sText = function.getStringRepresentation();
        // The width is estimated as characters times CharacterWidth: 10 characters of 7 in a band
        // of 200 start at 65.
        canvas.DrawText(sText, { (band.width - double(sText.size()) * font.CharacterWidth()) / 2, band.y }, font,
                        InstrumentColors::kAmber);
    }
}
}
