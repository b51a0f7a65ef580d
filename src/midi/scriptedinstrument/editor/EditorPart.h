#pragma once
#include "midi/scriptedinstrument/MidiGenericScriptedInstrumentShell.h"
#include "platform/kit/Controls.h"
#include "platform/kit/Tables.h"
#include "platform/kit/ViewController.h"

inline namespace vxdsp {

class GenericScriptedInstrumentViewController;

namespace InstrumentColors {
constexpr KitColor kEditor = { 37 / 255.0f, 55 / 255.0f, 68 / 255.0f, 1.0f };
constexpr KitColor kCell = { 43 / 255.0f, 64 / 255.0f, 79 / 255.0f, 1.0f };
constexpr KitColor kAmber = { 1.0f, 198 / 255.0f, 0.0f, 1.0f };
constexpr KitColor kWhite = { 1.0f, 1.0f, 1.0f, 1.0f };
constexpr KitColor kPaleWhite = { 1.0f, 1.0f, 1.0f, 0.7f };
constexpr KitColor kBars = { 1.0f, 1.0f, 1.0f, 0.5f };
constexpr KitColor kBlack = { 0.0f, 0.0f, 0.0f, 1.0f };
constexpr KitColor kGrey = { 0.5f, 0.5f, 0.5f, 1.0f };
constexpr KitColor kLightGrey = { 0.67f, 0.67f, 0.67f, 1.0f };
}

// What every part of the instrument's editor knows. Parts read the instrument; only the shell changes it.
class CInstrumentEditorPart
{
public:
    using CShell = CMidiGenericScriptedInstrumentShell;
    void Join(CInstrumentEditorPart const& other)
    {
        instrument = other.instrument;
        shell = other.shell;
        genericScriptedInstVC = other.genericScriptedInstVC;
    }

    // Pointers are passed as they are, values by their address
    template <class A = std::nullptr_t, class B = std::nullptr_t>
    bool Tell(CShell::GenericInstrumentSetting eSetting, A first = {}, B second = {}) const
    {
        if (!shell || !shell->UpdateFromUI(eSetting, Argument(first), Argument(second)))
            return false;
        ReloadOtherEditors();
        return true;
    }

    void ReloadModifiers() const; // they show the names of components and variables

    GenericScriptedInstrument* instrument = nullptr; // null: nothing is shown
    CShell* shell = nullptr;
    KitWeak<GenericScriptedInstrumentViewController> genericScriptedInstVC;

private:
    void ReloadOtherEditors() const;
    template <class T> static void* Argument(T& argument)
    {
        if constexpr (std::is_pointer_v<T>)
            return const_cast<void*>(static_cast<void const*>(argument));
        else
            return &argument;
    }
};

// An action of an object that may be gone when the action is called
template <class T, class TSender> std::function<void(TSender*)> On(T* pOwner, void (T::*pAction)(TSender*))
{
    return [pWeak = KitWeak<T>(pOwner), pAction](TSender* pSender) {
        if (const KolxRef<T> pKept(pWeak.Get()); pKept)
            ((*pKept).*pAction)(pSender);
    };
}

template <class T> T* Enclosing(KitView* pView)
{
    while (pView && !dynamic_cast<T*>(pView))
        pView = pView->Superview();
    return dynamic_cast<T*>(pView);
}
inline int RowOf(KitView* pView) // in the table around it; -1: none
{
    KitTableView const* const pTable = Enclosing<KitTableView>(pView->Superview());
    return pTable ? int(pTable->rowForView(pView)) : -1;
}
inline void ReloadOutline(KitOutlineView* pOutline)
{
    pOutline->reloadData();
    pOutline->Expand(nullptr, true);
}

template <class T, class... TArgs> T* AddView(KitView& view, TArgs&&... args)
{
    const auto pView = KitNew<T>(std::forward<TArgs>(args)...);
    view.AddSubview(pView);
    return pView.Get();
}
inline KitTextField* AddLabel(KitView& view, KitRect const& frame, std::string const& sText = "")
{
    auto* const pLabel = AddView<KitTextField>(view, frame);
    pLabel->editable = pLabel->bezeled = false;
    pLabel->SetStringValue(sText);
    return pLabel;
}

// Adds an item, with a submenu of the texts that belong to it
template <class T>
void AddItem(KitPopUpButton* pButton, std::string const& sTitle, std::vector<std::string> const& vBelow, T* pOwner,
             void (T::*pAction)(KitMenuItem*))
{
    KitMenuItem* const pItem = pButton->AddItem(sTitle);
    if (vBelow.empty())
        return;
    const auto pMenu = KitNew<KitMenu>();
    for (std::string const& sBelow : vBelow)
        pMenu->AddItem(sBelow)->action = On(pOwner, pAction);
    pItem->SetSubmenu(pMenu);
}

// A cell whose view has a controller. When the cell is used again, so is its controller.
template <class T> class CControllerCell final : public KitTableCellView
{
public:
    KolxRef<T> controller;
};
template <class T> void RegisterCell(KitTableView* pTable, char const* pIdentifier)
{
    pTable->RegisterTemplate(pIdentifier, [](KolxObject*) -> KolxRef<KitView> { return KitNew<CControllerCell<T>>(); });
}
template <class T>
KolxRef<CControllerCell<T>> MakeCell(KitTableView* pTable, char const* pIdentifier, char const* pLayout)
{
    const KolxRef<CControllerCell<T>> pCell(
        static_cast<CControllerCell<T>*>(pTable->makeViewWithIdentifier(pIdentifier, nullptr).Get()));
    if (!pCell->controller) {
        pCell->controller = KitNew<T>(pLayout);
        pCell->AddSubview(pCell->controller->View());
    }
    return pCell;
}
}
