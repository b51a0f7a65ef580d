/*
 * Drives the user interface classes from both sides: as a program that builds views and answers
 * delegates, and as a user who clicks, types and chooses. CNames and CDivisors supply the data of
 * a table and an outline, CTyped counts text changes, and CEditor is both the controller of a view
 * and the delegate of its window. The cases mostly log what is reported into a string and compare
 * it, so the order of calls is checked too.
 */
#include "EditorUser.h"
#include "platform/MainLoop.h"
#include "platform/kit/FilePanel.h"
#include "platform/kit/Tables.h"
#include "platform/kit/ViewController.h"
#include <doctest/doctest.h>

// One text field for each name
class CNames : public KitTableDelegate
{
public:
    long numberOfRowsInTableView(KitTableView*) override { return long(m_vNames.size()); }
    KolxRef<KitView> tableView_viewForTableColumn_row(KitTableView* pTable, KitTableColumn const* pColumn,
                                                      long lRow) override
    {
        // The view may have shown another row before, so both its text and its action are set
        // anew.
        KolxRef<KitView> pView = pTable->makeViewWithIdentifier("cell", nullptr);
        auto* const pField = static_cast<KitTextField*>(pView.Get());
        pField->SetStringValue(pColumn->identifier + m_vNames[size_t(lRow)]);
        // The row is looked up when the action runs and not captured, because inserting and
        // removing rows shifts a living cell.
        pField->action = [this, pTable](KitControl* p) {
            m_vNames[size_t(pTable->rowForView(p))] = p->StringValue();
            pTable->reloadData();
            CHECK(p->StringValue() != ""); // it outlives the reload
        };
        return pView;
    }
    std::vector<std::string> m_vNames{ "a", "b", "c" };
};

TEST_CASE("Tables: cells are made when asked for, used again, and know their row")
{
    CNames names;
    const auto pTable = KitNew<KitTableView>(KitRect{ 0, 0, 100, 100 });
    int iMade = 0;
    pTable->RegisterTemplate("cell", [&](KolxObject*) -> KolxRef<KitView> {
        ++iMade;
        return KitNew<KitTextField>();
    });
    pTable->AddColumn({ "x" });
    pTable->delegate = &names;
    // With false as the last argument no cell is made, so the answer is null until one has been
    // asked for with true.
    CHECK(pTable->viewAtColumn_row(0, 1, false) == nullptr);
    auto* const pCell = static_cast<KitTextField*>(pTable->viewAtColumn_row(0, 1, true));
    REQUIRE(pCell);
    // The cell sits in a row view, and that one in the table.
    CHECK(pCell->Superview()->Superview() == pTable.Get());
    pTable->SelectRow(1);
    // The delegate's names change before the table is told, so that both agree on the rows. The
    // selection moves from 1 to 2 with its name.
    names.m_vNames.insert(names.m_vNames.begin(), "new");
    pTable->InsertRow(0);
    CHECK(pTable->selectedRow() == 2);
    CHECK(pTable->rowForView(pCell) == 2);
    {
        const KolxReleaseScope scope;
        CHECK(EditText(pCell, "B"));
    }
    // The cell was made for row 1 but is edited in row 2. A captured row number would have
    // overwritten "a" here.
    CHECK(names.m_vNames == std::vector<std::string>{ "new", "a", "B", "c" });
    pTable->LayoutAll();
    CHECK(iMade == 4); // the edited one serves again
    names.m_vNames.erase(names.m_vNames.begin() + 2);
    pTable->RemoveRow(2);
    // Removing the selected row clears the selection; it doesn't pass to a neighbour.
    CHECK(pTable->selectedRow() == -1);
    // Cells show the column's identifier, "x", before the name.
    CHECK(static_cast<KitTextField*>(pTable->viewAtColumn_row(0, 2, false))->StringValue() == "xc");
}

// A number has its divisors as children
class CDivisors : public KitOutlineDelegate
{
public:
    // Null stands for the invisible root, which counts as 12.
    static long Value(KolxObject* p) { return p ? LongFromKolxNumber(p) : 12; }
    static std::vector<long> Divisors(long n)
    {
        std::vector<long> v;
        // Leaves out 1 and n itself, so children are smaller than their parent and the tree ends:
        // 4 gives 2, and a prime gives nothing and can't be expanded.
        for (long i = 2; i < n; ++i)
            if (n % i == 0)
                v.push_back(i);
        return v;
    }
    KolxRef<KolxObject> outlineView_child_ofItem(KitOutlineView*, long i, KolxObject* p) override
    {
        // The value 2 occurs below 12, 4 and 6, so a value alone doesn't tell which item is meant.
        return KolxAdopt(static_cast<KolxObject*>(KolxNumberWithLong(Divisors(Value(p))[size_t(i)])));
    }
    bool outlineView_isItemExpandable(KitOutlineView*, KolxObject* p) override { return !Divisors(Value(p)).empty(); }
    long outlineView_numberOfChildrenOfItem(KitOutlineView*, KolxObject* p) override
    {
        return long(Divisors(Value(p)).size());
    }
};

TEST_CASE("Outlines: items are known by their place, and unfold")
{
    CDivisors divisors;
    const auto pOutline = KitNew<KitOutlineView>();
    pOutline->outlineDelegate = &divisors;
    const auto rows = [&] {
        std::string s;
        for (long r = 0; r < pOutline->NumberOfRows(); ++r)
            s += std::to_string(CDivisors::Value(pOutline->ItemAtRow(r))) + " ";
        return s;
    };
    CHECK(rows() == "2 3 4 6 ");
    // Row 2 is the 4; its only child appears as row 3 and pushes the 6 down to row 4.
    pOutline->Expand(pOutline->ItemAtRow(2));
    CHECK(rows() == "2 3 4 2 6 ");
    KolxObject* const pTwo = pOutline->ItemAtRow(3);
    CHECK(pOutline->ParentOf(pTwo) == pOutline->ItemAtRow(2));
    CHECK(pOutline->ChildIndexOf(pTwo) == 0);
    // Reloading folds everything up, so items must be expanded again afterwards.
    pOutline->reloadData();
    CHECK(rows() == "2 3 4 6 ");
    // Null means the root, and true takes in all levels below: the 4 opens to 2, the 6 to 2 and 3.
    pOutline->Expand(nullptr, true);
    CHECK(rows() == "2 3 4 2 6 2 3 ");
}

TEST_CASE("Controls: what the user does, and who hears of it")
{
    const auto pView = KitNew<KitView>();
    KitButton *aRadio[2], *pCheck;
    std::string sLog;
    for (auto& p : aRadio) {
        pView->AddSubview(KitNew<KitButton>(KitButton::kRadio));
        // The view owns the button; this plain pointer is good as long as pView lives.
        p = static_cast<KitButton*>(pView->Subviews().back().Get());
    }
    pView->AddSubview(KitNew<KitButton>(KitButton::kCheckbox));
    pCheck = static_cast<KitButton*>(pView->Subviews().back().Get());
    pCheck->action = [&](KitControl* p) { sLog += "check" + p->StringValue() + " "; };
    Click(aRadio[0]);
    Click(aRadio[1]);
    Click(pCheck);
    // A disabled button ignores the click, so the log holds a single "check1".
    pCheck->enabled = false;
    Click(pCheck);
    CHECK(aRadio[0]->State() == 0);
    CHECK(aRadio[1]->State() == 1);

    const auto pMenu = KitNew<KitPopUpButton>();
    pMenu->AddItem("Off");
    pMenu->AddItem("Type")->SetSubmenu(KitNew<KitMenu>());
    pMenu->ItemAt(1)->Submenu()->AddItem("Trigger")->action = [&](KitMenuItem* p) {
        sLog += p->ParentItem()->title + "/" + p->title;
    };
    CHECK(pMenu->TitleOfSelectedItem() == "Off");
    CHECK(Choose(pMenu.Get(), "Type", "Trigger"));
    // An unknown title is refused and runs no action.
    CHECK_FALSE(Choose(pMenu.Get(), "Type", "None"));
    CHECK(sLog == "check1 Type/Trigger");

    const auto pField = KitNew<KitTextField>();
    // The number at the start counts and text behind it is ignored. No number, or one beyond the
    // range of double, gives 0.
    for (auto [pText, dValue] : { std::pair{ "12.5 ms", 12.5 }, { "-3", -3.0 }, { "x", 0.0 }, { "1e999", 0.0 } }) {
        pField->SetStringValue(pText);
        CHECK(pField->DoubleValue() == dValue);
    }
}

// Counts what it is told
class CTyped : public KitTextView
{
public:
    void didChangeText() override { ++m_iChanges; }
    int m_iChanges = 0;
};

TEST_CASE("Text: edits, keys and attributes keep together")
{
    const KitColor red{ 1, 0, 0 }, blue{ 0, 0, 1 };
    const auto pText = KitNew<CTyped>();
    pText->SetString(u"one two three");
    // Text set by the program doesn't count as a change by the user.
    CHECK(pText->m_iChanges == 0);
    pText->SetTextColor({ 4, 3 }, red);  // two
    pText->SetTextColor({ 8, 5 }, blue); // three
    const auto colors = [&] {
        std::string s;
        for (long i = 0; i < pText->Length(); ++i) {
            // One letter for each UTF-16 unit, with a dot where no colour is set.
            const auto c = pText->AttributesAt(i).textColor;
            s += !c ? '.' : *c == red ? 'r' : 'b';
        }
        return s;
    };
    // Inserted text takes the colour of the character before it, so all of "twos" is red.
    pText->ReplaceRange({ 7, 0 }, u"s");
    CHECK(colors() == "....rrrr.bbbbb");
    // Removes "wos t" and leaves "one three", whose t is the red one of "two".
    pText->ReplaceRange({ 5, 5 }, u"");
    CHECK(colors() == "....rbbbb");
    pText->ReplaceRange({ 0, 5 }, u"");
    CHECK(colors() == "bbbb");
    // A range that reaches past the end is cut off there: 99 becomes 4.
    pText->SetTextColor({ 0, 99 }, red);
    CHECK(colors() == "rrrr");

    pText->SetString(u"");
    TypeText(pText.Get(), "ab\ncd\u00E9\U0001F3B5");
    Press(pText.Get(), KitKey::Delete); // both halves of the last character
    CHECK(pText->string() == u"ab\ncd\u00E9");
    // The cursor stands in column 3, but the line above has only two characters, so it stops at
    // that line's end.
    Press(pText.Get(), KitKey::Up);
    CHECK(pText->SelectedRange() == KitRange{ 2, 0 });
    // Selects back to the start of the line, so that the x typed next replaces "ab".
    Press(pText.Get(), KitKey::Left, KitEvent::kShift | KitEvent::kCommand);
    TypeText(pText.Get(), "x");
    CHECK(pText->string() == u"x\ncd\u00E9");
    pText->SetString(u"\U0001F3B5b");
    // Position 2 is behind the surrogate pair. Left and Right must each cross both halves at once,
    // or the typed letters would split the character.
    pText->SetSelectedRange({ 2, 0 });
    Press(pText.Get(), KitKey::Left);
    TypeText(pText.Get(), "a");
    Press(pText.Get(), KitKey::Right);
    TypeText(pText.Get(), "c");
    CHECK(pText->string() == u"a\U0001F3B5cb");
    // Half a surrogate pair has no UTF-8 form and becomes U+FFFD.
    CHECK(UTF8FromUTF16(u"\u00E9\U0001F3B5\xD800!") == "\u00E9\U0001F3B5\uFFFD!");
}

class CEditor : public KitViewController, public KitWindowDelegate
{
public:
    CEditor() : KitViewController("KitTest") {}
    // Says "loaded" only if the layout has already set the field, which proves the order of the
    // two.
    void viewDidLoad() override { m_sLog += m_pField ? "loaded " : "empty "; }
    void windowWillClose(KitWindow*) override { m_sLog += "closes "; }
    void windowDidBecomeKey(KitWindow*) override { m_sLog += "key "; }
    KitWeak<KitTextField> m_pField;
    std::string m_sLog;
};

TEST_CASE("A layout fills the view at first use; a window hides or goes when it is closed")
{
    KitRegisterLayout("KitTest", [](KitViewController& controller, KitView& view) {
        const auto pField = KitNew<KitTextField>(KitRect{ 10, 20, 30, 10 });
        view.AddSubview(pField);
        // The cast holds because CEditor is the controller that names this layout.
        static_cast<CEditor&>(controller).m_pField = pField;
    });
    auto pEditor = KitNew<CEditor>();
    CHECK_FALSE(pEditor->IsViewLoaded());
    // The first call of View runs the layout. The reference kept here lets the view outlive its
    // window.
    const KolxRef<KitView> pView(pEditor->View());
    CHECK(pEditor->m_pField->ConvertPointFromWindow({ 15, 25 }) == KitPoint{ 5, 5 });
    // A weak reference, which turns null when the window is destroyed and so tells hiding from
    // going.
    const KitWeak<KitWindow> pWindow(KitWindow::Open("Title", pView.Get()));
    pWindow->delegate = pEditor.Get();
    pWindow->releasedWhenClosed = false;
    pWindow->MakeKeyAndOrderFront();
    pWindow->Close();
    REQUIRE(pWindow);
    CHECK(pView->Window() == pWindow);
    pWindow->releasedWhenClosed = true;
    pWindow->Close();
    CHECK_FALSE(pWindow);
    CHECK(pView->Window() == nullptr);
    // "closes" stands there once: closing a window that is already hidden isn't reported again.
    CHECK(pEditor->m_sLog == "loaded key closes ");

    KitSavePanel panel;
    panel.allowedTypes = { "ari" };
    // Without a prepared answer the panel acts as if cancelled.
    CHECK_FALSE(panel.RunModal());
    KitFilePanel::PrepareAnswer("/tmp/x");
    CHECK(panel.RunModal());
    // The path had no extension, so the allowed type was added.
    CHECK(panel.Path() == "/tmp/x.ari");
}
