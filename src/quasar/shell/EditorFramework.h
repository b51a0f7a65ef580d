#pragma once
#include "quasar/Types.h"
#include "platform/PlugInTypes.h"
#include <atomic>
#include <memory>
#include <string>
#include <vector>

inline namespace vxdsp {
class QuasarPresetInterface;
class QuasarShellInterface;
class QuasarSystemFeatures;
class __KolxBundle;
}

namespace QuasarSharedLib2 {
struct QuasarPresetSummary;
}

// The editor of the synthesizer is a bundle of its own, "VXQuasar.framework". The plug-in plays without it. These are
// the operations that the plug-in calls.

inline namespace vxdsp {

// Controls one instrument's editor
class Quasar2EditorInterface
{
public:
    virtual void attachView(void* pView) = 0;
    virtual void detachView() = 0;
    virtual bool hasView() = 0;
    virtual void setEnabled(bool bEnabled) = 0;
    virtual void importFiles(std::vector<std::string> const& vPaths, TImportAnalysisType eType, int iNumber, bool b1,
                             bool b2) = 0;
    virtual void paramDirty(int id, EventSource eSource) = 0;
    virtual float getGuiParamValue(int id) = 0;
    virtual void setGuiParamValue(int id, float fValue) = 0;
    virtual void updateGUI(bool b1, bool b2, bool b3) = 0;
    virtual int getVisibleParamValue(int id) = 0;
    virtual void noteEvent(int iNote, int iVelocity, bool b) = 0;
    virtual bool isManualSetting() = 0;

    // Settings that the host saves and loads. uPreset: the preset's number in the database
    virtual bool isActive() = 0;
    virtual bool isBusy() = 0;
    virtual bool hostSaved(uint32_t uPreset) = 0; // true: the browser shows this preset
    virtual void hostLoaded(bool bPresetFile, bool bUpdate, bool bAll) = 0;
    virtual void setHostPresetLocation(std::string const& sPath, uint32_t uPreset) = 0;
    virtual void setPresetSaved(bool bSaved) = 0;
    virtual void prepareHostLoad() = 0;

protected:
    ~Quasar2EditorInterface() = default; // use DeleteQuasar2Editor
};

// All presets of the user and the factory
class QuasarPresetDatabase
{
public:
    virtual ~QuasarPresetDatabase() = default;
    virtual void initDatabase(QuasarShellInterface* pShell) = 0;
    virtual int scanLibrary(QuasarShellInterface* pShell, std::atomic<bool> const* pStop) = 0;
    virtual bool needsRefresh() = 0;
    virtual void prepareRefresh() = 0;
    virtual bool deletePreset(std::string const& sPath) = 0;

    // Presets by their number; 0: none. Loading and saving go on whatever these answer
    virtual std::string pathForPresetId(uint32_t uPreset) = 0; // may be empty
    virtual std::string makePresetLocation(std::string const& sName, std::string const& sAuthor) = 0;
    virtual void legacySearchAttributes(std::vector<int> const& vAttributes, int& iFirst, int& iSecond) = 0; // 0: none
    virtual void registerPreset(QuasarShellInterface* pShell, QuasarSharedLib2::QuasarPresetSummary const& summary,
                                std::string const& sLocation, std::vector<int> const& vAttributes,
                                std::vector<std::string> const& vTags) = 0;
    virtual void adjustAttributes(std::vector<int>& vAttributes, bool bLoaded) = 0;
    // Conversions from and to the texts in presets
    virtual std::string tagsToText(std::vector<std::string> const& vTags) = 0;
    virtual void tagsFromText(std::string const& sText, std::vector<std::string>& vTags) = 0;
    virtual std::string attributesToText(std::vector<int> const& vAttributes) = 0;
    virtual void attributesFromText(std::string const& sText, std::vector<int>& vAttributes, bool bColumns) = 0;
    virtual std::string searchAttributesToText(std::vector<int> const& vAttributes) = 0;
    virtual void searchAttributesFromText(std::string const& sText, std::vector<int>& vAttributes) = 0;
    virtual bool lookupPreset(uint32_t uPreset, std::string& sName, std::string& sComments, int& iStars,
                              std::vector<std::string>& vTags, std::vector<int>& vAttributes) = 0; // false: unknown
    virtual uint32_t registerPresetFile(QuasarShellInterface* pShell, std::string const& sPath, uint32_t uPreset) = 0;
    virtual bool containsPath(QuasarSystemFeatures* pFeatures, std::string const& sPath) = 0;
    virtual void noteLoadedPreset(QuasarPresetInterface* pPreset, std::string const& sPath, bool bFile) = 0;
    virtual void noteLoadedWithoutFile(QuasarPresetInterface* pPreset) = 0;
    virtual void noteLoadedFromFile(QuasarPresetInterface* pPreset, std::string const& sPath,
                                    QuasarSharedLib2::QuasarPresetSummary const& summary) = 0;
};

// The functions that the bundle exports; null: it doesn't have this one
struct TEditorFramework
{
    explicit TEditorFramework(__KolxBundle const* pBundle);

    Quasar2EditorInterface* (*m_pCreateEditor)(QuasarPresetInterface*);
    void (*m_pDeleteEditor)(Quasar2EditorInterface*);
    void* (*m_pCreateView)(void* pShell); // retained
    void (*m_pReleaseView)(void*);
    void (*m_pInitPresetDB)(QuasarShellInterface*);
    void (*m_pGetPresetDB)(std::shared_ptr<QuasarPresetDatabase>*);
};
}
