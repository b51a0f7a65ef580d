#pragma once
#include "midi/scripts/editor/SourceTextView.h"
#include "platform/kit/Controls.h"
#include "platform/kit/ViewController.h"

inline namespace vxdsp {

class CMidiJavaScriptShell;
class JavaScriptMIDIViewController;

// The notification that asks the host to put an editor's "view" into a window with a "title"
extern char const* const dspOpenScriptEditorNotification;

// The view of the script: checks its syntax and colours it when the writer pauses
class JavaScriptMIDISourceTextView final : public JavaScriptSourceTextView
{
public:
    void didChangeText() override;
    void keyDown(KitEvent const& event) override; // Option-Return runs the script, Option-brackets indent
    void parseAndHighlight();
    void setScriptSyntaxColors();

    KitWeak<JavaScriptMIDIViewController> controller;

private:
    unsigned m_uChanges = 0;
};

// Shows what the script prints, and a prompt for commands
class JavaScriptMIDIConsoleTextView final : public KitTextView
{
public:
    void appendConsoleText(std::string const& sText); // soon; the command that is being typed stays below it
    void clearConsoleText();
    void keyDown(KitEvent const& event) override;

    KitWeak<JavaScriptMIDIViewController> controller;

private:
    static constexpr char16_t kPrompt = u'>';
    void Append(std::string const& sText);
    void insertPrompt();
    void setSelectedRangeEOF();
    void evaluateCommandOnPrompt();
    void insertPreviousCommand();
    void insertNextCommand();
    void ReplaceCommand(std::u16string const& sCommand);
    bool HasPrompt() const { return m_lPrompt > 0 && string()[size_t(m_lPrompt) - 1] == kPrompt; }

    long m_lPrompt = 0;                     // where the command begins, after the prompt
    std::vector<std::u16string> m_vHistory; // the newest last
    size_t m_uShown = 0;                    // which one is at the prompt, counted from the newest; 0: none
};

class JavaScriptMIDIViewController final : public KitViewController, public KitWindowDelegate
{
public:
    JavaScriptMIDIViewController() : KitViewController("JavaScriptMIDIViewController") {}
    ~JavaScriptMIDIViewController() override;

    void goButton(); // runs the script
    void checkJSSyntax(std::string const& sScript);
    void evaluateJSFromPrompt(std::string const& sCommand);
    void windowWillClose(KitWindow*) override;
    void windowDidBecomeKey(KitWindow* pWindow) override { pWindow->MakeFirstResponder(scriptTextView); }

    CMidiJavaScriptShell* shell = nullptr; // not owned
    KitWeak<JavaScriptMIDISourceTextView> scriptTextView;
    KitWeak<JavaScriptMIDIConsoleTextView> consoleTextView;
    KitWeak<KitButton> runButton;

protected:
    void awakeFromNib() override;
};

// The editor, as the plug-in sees it
class JavaScriptMidiEditorWrapper final : public KolxObject
{
public:
    ~JavaScriptMidiEditorWrapper() override { closeEditor(); }
    void openEditor(); // or brings it to the front
    void closeEditor();
    // These do nothing before openEditor
    void setShell(CMidiJavaScriptShell* pShell);
    void setScriptString(std::string const& sText);
    std::optional<std::string> getScriptString() const;
    void setErrorLine(long lLine);
    void appendConsoleText(std::string const& sText);
    void clearConsoleText();

    JavaScriptMIDIViewController* editorViewController() const { return m_pController.Get(); }

private:
    KolxRef<JavaScriptMIDIViewController> m_pController;
};
}
