// The inspector of a plate. Until it is reloaded it remembers the picture while a plate shows, and the plate while a
// picture does, so that the user can switch between the two.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginController.h"

class WsPBackgroundPlugin;

class WsPBackgroundController : public WsPluginController {
    Q_GADGET
    Q_PROPERTY(QString imageResourceName READ imageResourceName WRITE setImageResourceName)
    Q_PROPERTY(QByteArray imageData READ imageData WRITE setImageData)
    Q_PROPERTY(bool showImageInsteadOfPanel READ showImageInsteadOfPanel WRITE setShowImageInsteadOfPanel)
    Q_PROPERTY(bool stretchToFit READ stretchToFit WRITE setStretchToFit)
    Q_PROPERTY(bool showCustomImage READ showCustomImage WRITE setShowCustomImage)
    Q_PROPERTY(bool constrainInnerObjects READ constrainInnerObjects WRITE setConstrainInnerObjects)
    Q_PROPERTY(bool constrainInnerObjectsEnabled READ constrainInnerObjectsEnabled)
    Q_PROPERTY(bool isImageEditable READ isImageEditable)
    Q_PROPERTY(bool isIconPickerEnabled READ isIconPickerEnabled)
    Q_DECLARE_TR_FUNCTIONS(WsPBackgroundController)
public:
    using WsPluginController::WsPluginController;
    const QMetaObject& keys() const override { return staticMetaObject; }

    // Setting a plate or a picture also shows it. Removing the picture shows the plate again.
    QString imageResourceName() const;
    void setImageResourceName(const QString& name);
    QByteArray imageData() const;
    void setImageData(const QByteArray& data);
    bool showImageInsteadOfPanel() const;
    void setShowImageInsteadOfPanel(bool shows);
    bool stretchToFit() const;
    void setStretchToFit(bool stretches);
    bool showCustomImage() const;
    void setShowCustomImage(bool shows);
    bool constrainInnerObjects() const;
    void setConstrainInnerObjects(bool constrains);
    bool constrainInnerObjectsEnabled() const;
    bool isImageEditable() const;
    bool isIconPickerEnabled() const { return isImageEditable() && !showImageInsteadOfPanel(); }

    void willReloadValues() override;

    // Adds the rows of the layout inspector. The form writes what the user chooses, because it can edit several plates
    // at once.
    void addPanelRows(Form& form);

    // ---- Offered: Corvina does not call these ----

    // Loads an image file or the package of a plate. Changes nothing if it cannot be read.
    void takeImageAtPath(const QString& path);

protected:
    std::unique_ptr<QWidget> newLayoutView() override;
    Views newEditViews() override;
    void awakeLayoutInspector() override;

private:
    WsPBackgroundPlugin& plate() const;
    void addImageRows(Form& form);
    void selectImage(Form& form);
    void change(const std::function<void()>& edit);

    QString m_currentPanelImagePath;
    QByteArray m_currentSelectedImage;
};
