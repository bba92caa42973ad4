// The inspector of a picture.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"

class WsPImagePlugin;

class WsPImageController : public WsPluginController {
    Q_GADGET
    Q_PROPERTY(QString editNote READ editNote)
    Q_PROPERTY(QByteArray imageData READ imageData WRITE setImageData)
    Q_PROPERTY(bool stretchToFit READ stretchToFit WRITE setStretchToFit)
    Q_PROPERTY(bool hideBackground READ hideBackground WRITE setHideBackground)
    Q_DECLARE_TR_FUNCTIONS(WsPImageController)
public:
    using WsPluginController::WsPluginController;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // Tells which patches show the picture.
    QString editNote() const;
    QByteArray imageData() const;
    void setImageData(const QByteArray& data);
    bool stretchToFit() const;
    void setStretchToFit(bool stretches);
    bool hideBackground() const;
    void setHideBackground(bool hides);

    // Asks the user for a file. Changes nothing if the file cannot be read.
    void selectImage();

protected:
    std::unique_ptr<QWidget> newLayoutView() override;
    Views newEditViews() override;

private:
    WsPImagePlugin& picture() const;
};
