// The setup panel of the Ensemble. All units can be set up, one at a time. Setups are kept in files, and the host can
// keep one with each concert. Main thread.
//
//     auto* panel = new ApogeeSetupController;
//     panel->setRefCon([=] { panel->loadApogeeSettingsFromSong(settingsOfConcert); });
//     panel->showWindow();
#pragma once

#include <functional>
#include <optional>

#include "kxapogeesupport/ui/ApogeePanel.h"
#include "kxapogeesupport/ui/EnsembleSettings.h"

class QBoxLayout;

class ApogeeSetupController : public ApogeePanel {
    Q_OBJECT
public:
    ApogeeSetupController();
    ~ApogeeSetupController() override;

    // Is called when the user wants the concert's settings back.
    void setRefCon(std::function<void()> recall) { m_recall = std::move(recall); }

    int numberOfConnectedApogeeUnits() const { return m_settings->numberOfConnectedUnits(); }
    int actUnitID() const { return m_settings->actUnitID(); }

    // The settings of all units, to be kept with the concert, and their way back. Without settings the units stay as
    // they are.
    QVariantMap saveApogeeSettingsIntoSong() const;
    void loadApogeeSettingsFromSong(const std::optional<QVariantMap>& settings);

protected:
    bool eventFilter(QObject* receiver, QEvent* event) override;

private:
    void addGeneralForms(QBoxLayout& page);
    void addInputForms(QBoxLayout& page);
    void addOutputForms(QBoxLayout& page);
    void addButtons(QBoxLayout& row);

    void asSaveSetup();
    void asLoadSetup();
    void asRecallSetupFromSong();
    void showName(const QString& path);

    const std::shared_ptr<EnsembleSettings> m_settings = std::make_shared<EnsembleSettings>();
    std::function<void()> m_recall;
};
