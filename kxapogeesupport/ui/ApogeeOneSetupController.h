// The setup panels of the ONE and of the GiO, which has one input. Main thread.
#pragma once

#include "kxapogeesupport/ui/ApogeePanel.h"
#include "kxapogeesupport/ui/OneSettings.h"

class ApogeeOneSetupController : public ApogeePanel {
    Q_OBJECT
public:
    ApogeeOneSetupController();
};

class ApogeeGiOSetupController : public ApogeePanel {
    Q_OBJECT
public:
    ApogeeGiOSetupController();
};
