// The complete loop browser for a host program: plays loops through the host's functions, and handles the controls for
// view, time signature, key and volume. Main thread only.
#pragma once

#include "pelionloopbrowser/Browser/BasicLoopBrowserController.h"
#include "pelionloopbrowser/LBPelionFunctions.h"

class LBLoopBrowserController : public BasicLoopBrowserController {
    Q_OBJECT
public:
    explicit LBLoopBrowserController(LoopBrowserView& view) : BasicLoopBrowserController(view) {}
    ~LBLoopBrowserController() override;

    // Sets the host functions that all browsers use.
    static void setPelionFunctions(const LBPelionFunctions& functions);

    void setupSearchEngineController() override;
    void windowDidShow() { updatePrelistenVolumeSlider(); }
    using BasicLoopBrowserController::searchEngineClosed;

    QString getPreListenAudioFile() const override { return m_preListenAudioFile; }
    void updatePrelistenVolumeSlider();
    void updateMatchColumn();

    void pelionDidStopPrelistening();
    void pelionDidChangeTransportStatus() { updateChangeKeyEnabled(); }

    // Settings that the host saves for each browser: "LBSelectedView" and "LBSplitterPosition".
    QVariantMap settingsDict() const;
    void setSettingsWithDict(const QVariantMap& settings);

    // The buttons that choose the view have these tags, which are stored.
    enum ModeTag : int { ColumnsMode = 0, FirstButtonsMode = 1, SecondButtonsMode = 2 };
    void setSelectedViewWithButtonTag(int tag);
    int selectedButtonTag() const;

    void updateSEInterface() override;

protected:
    LoopSearchView selectedSEView() const override { return m_selectedView; }
    int selectedButtonLayout() const override { return m_selectedButtonLayout; }
    DfSignature signature() const override { return m_signature; }
    int getGlobalKey() const override;
    bool preListenAudioFile(const QString& path, Prelisten when) override;
    void saveCustomKeywords(const QStringList& keywords) override;

private:
    void updateLibraries();
    void takeButtonTag(int tag);
    void showSelectedView();
    void signaturePopUpAction();
    void playKeyPopUpAction();
    void updateChangeKeyEnabled();
    void setupObservers();

    DfSignature m_signature {4, 4};
    LoopSearchView m_selectedView = LoopSearchView::Buttons;
    int m_selectedButtonLayout = 0;
    int m_prelistenKeyScale = LBPrelistenKey::Project;
    QString m_preListenAudioFile;
    // set while sending the volume, so that the host's notification does not move the slider
    bool m_isSettingVolume = false;
    std::vector<Observation> m_observations;
};
