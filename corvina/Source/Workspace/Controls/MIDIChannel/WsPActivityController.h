// The inspector of the activity lamp, which adds its colour.
#pragma once

#include <QColor>

#include "corvina/Source/Workspace/Controls/MIDIChannel/WsPMIDIChannelController.h"

class WsPActivityPlugin;

class WsPActivityController : public WsPMIDIChannelController {
    Q_GADGET
    Q_PROPERTY(QColor objectColor READ objectColor WRITE setObjectColor)
    Q_PROPERTY(bool overrideObjectColor READ overrideObjectColor WRITE setOverrideObjectColor)
    Q_DECLARE_TR_FUNCTIONS(WsPActivityController)
public:
    using WsPMIDIChannelController::WsPMIDIChannelController;
    const QMetaObject& keys() const override { return staticMetaObject; }

    QColor objectColor() const;
    // Choosing a colour in the layout inspector also makes it the one that is shown.
    void setObjectColor(const QColor& color);
    bool overrideObjectColor() const;
    void setOverrideObjectColor(bool overrides);

protected:
    std::unique_ptr<QWidget> newLayoutView() override;
    Views newEditViews() override;

private:
    WsPActivityPlugin& lamp() const;
};
