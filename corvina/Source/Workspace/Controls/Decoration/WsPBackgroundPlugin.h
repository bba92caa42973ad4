// The plate behind a group of screen controls, on the panel or on a shelf. It is the theme's glass plate, a coloured
// plate whose borders keep their size, or a picture. Each node can choose its own.
#pragma once

#include "corvina/Source/Workspace/Controls/Base/WsPluginOpenGL.h"
#include "corvina/Source/Workspace/Controls/Decoration/PictureLoader.h"
#include "corvina/Source/Workspace/Standard/Render/Items/WsRTBackgroundItem.h"

class WsGLTextureChain;
class WsPBackgroundModel;

class WsPBackgroundPlugin : public WsPluginOpenGL {
public:
    static QString defaultPlateName() { return QStringLiteral("PanelBackgroundDark"); }

    // ---- The current node's own settings ----

    // A text names a plate, or is the path of the user's own without ".rbx"; bytes are those of an image file. The two
    // pairs below return nothing for the other kind.
    QVariant image() const;
    void setImage(const QVariant& image);
    QString imageResourceName() const;
    void setImageResourceName(const QString& name) { setImage(name.isEmpty() ? QVariant() : name); }
    QByteArray imageData() const;
    void setImageData(const QByteArray& data) { setImage(data.isEmpty() ? QVariant() : data); }
    // Whether the image is to be a picture, and whether that gives up its proportions to fill the plate.
    bool showImageInsteadOfPanel() const;
    void setShowImageInsteadOfPanel(bool shows);
    bool stretchToFit() const;
    void setStretchToFit(bool stretches);
    // Whether these three count, or those that the node inherits.
    bool showCustomImage() const;
    void setShowCustomImage(bool shows);

    // ---- Its kind ----

    bool isBackgroundObject() const override { return true; }
    bool sitsOnShelf() const override;
    bool constrainedResize() const override;
    void setConstrainedResize(bool isConstrained) override;
    void setInitialConstrainedResize(bool isConstrained) override;
    int holdsPluginCount() const { return int(holdingPlugins().size()); }
    int renderOrder() const override;
    QSizeF prototypeUnitSize() const override { return {12, 16}; }
    // While its controls are scaled with it, none of them may become too small.
    QSizeF minSize() const override;
    QVariantMap objectType() const override;

    void didEnterWorkspace() override;
    void teardown() override;
    // As the last tick has left it. On the calculate thread, or while that is paused.
    const WsRTBackgroundItem& bgItem() const { return m_bgItem; }

protected:
    std::shared_ptr<WsPluginModel> newModel() const override;
    std::shared_ptr<WsPluginController> newController() override;
    void loadPerformanceDataDict(WsMaskedDictionary&) override { setNeedsCalculate(); }
    void calculateWithIntervalTransformMatrixRegenerate(
        double interval, const WsMatrix& drawMatrix, bool regenerate) override;

private:
    WsPBackgroundModel& model() const;
    void storeSetting(const QVariant& value, const Key& key);
    void resetSettingsDict();
    void chooseImage();
    void choosePlate(const QString& name);
    void calculateImage(const WsMatrix& matrix);
    void calculatePanel(const WsMatrix& matrix);

    // Of the calculate thread.
    WsRTBackgroundItem m_bgItem;
    PictureLoader m_loader {*this};
    QString m_plateName;
    std::shared_ptr<const WsGLTextureChain> m_texChain;  // of that name
};
