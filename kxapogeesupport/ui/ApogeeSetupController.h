// The setup panel of the Ensemble. It shows one of the connected units at a time. Setups can be saved in files, and the
// host can store one with each concert. Main thread only.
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

    // Sets the function that is called when the user requests the concert's settings.
    void setRefCon(std::function<void()> recall) { m_recall = std::move(recall); }

    int actUnitID() const { return m_settings->actUnitID(); }

    // Get and restore the settings of all units, which are stored with the concert. Restoring nullopt changes nothing.
    QVariantMap saveApogeeSettingsIntoSong() const;
    void loadApogeeSettingsFromSong(const std::optional<QVariantMap>& settings);

    // ---- Offered: Corvina does not call these ----

    int numberOfConnectedApogeeUnits() const { return m_settings->numberOfConnectedUnits(); }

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
