// The setup panel of the Duet. Main thread.
#pragma once

#include "kxapogeesupport/ui/ApogeePanel.h"
#include "kxapogeesupport/ui/DuetSettings.h"

class ApogeeDuetSetupController : public ApogeePanel {
    Q_OBJECT
public:
    ApogeeDuetSetupController();

    // ---- Offered: Corvina does not call these ----

    int numberOfConnectedApogeeUnits() const { return m_settings->numberOfConnectedUnits(); }

private:
    const std::shared_ptr<DuetSettings> m_settings = std::make_shared<DuetSettings>();
};
