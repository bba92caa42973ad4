// The inspector of the waveform. In edit mode the user chooses the plug-in whose sound it shows.
#pragma once

#include "corvina/Source/Workspace/Controls/Inspectors/BorrowedBrowser.h"
#include "corvina/Source/Workspace/Controls/Inspectors/WsPMappingController.h"

class WsLooperBox;
class WsPLooperPlugin;

class WsPLooperController : public WsPMappingController {
    Q_GADGET
    Q_PROPERTY(bool hideRuler READ hideRuler WRITE setHideRuler)
    Q_PROPERTY(bool patchContainsLooper READ patchContainsLooper)
    Q_PROPERTY(bool browserActive READ browserActive)
    Q_PROPERTY(QString localizedLooperStatusString READ localizedLooperStatusString)
    Q_PROPERTY(QString ownSongNote READ ownSongNote)
    Q_DECLARE_TR_FUNCTIONS(WsPLooperController)
public:
    using WsPMappingController::WsPMappingController;
    const QMetaObject& keys() const override { return staticMetaObject; }

    bool hideRuler() const;
    void setHideRuler(bool hides);

    // Always true on the concert.
    bool parametersActive() const override;
    // True if there is a plug-in whose sound can be shown.
    bool patchContainsLooper() const;
    // True if a plug-in can be chosen on the current node; if not, the status says why.
    bool browserActive() const;
    QString localizedLooperStatusString() const;
    // Tells how to choose another file for the song that is shown. Empty if none is.
    QString ownSongNote() const;

    // Learning is impossible, because no parameter of a channel is a sound.
    WsLearnSupport canEnableLearnMode() const override { return WsLearnSupport::None; }

    void didReloadValues() override;

protected:
    std::unique_ptr<QWidget> newLayoutView() override;
    Views newEditViews() override;
    void awakeEditInspector() override;
    void destroyEditInspector() override;

private:
    WsPLooperPlugin& waveform() const;

    void showStatus();

    BorrowedBrowser m_browser;
    QPointer<QWidget> m_browserPlace;
    QPointer<WsLooperBox> m_statusBox;
};
