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

    // A string is the name of a plate, or the path of the user's own plate without ".rbx"; a byte array contains an
    // image file. The two pairs of functions below return an empty value for the other kind.
    QVariant image() const;
    void setImage(const QVariant& image);
    QString imageResourceName() const;
    void setImageResourceName(const QString& name) { setImage(name.isEmpty() ? QVariant() : name); }
    QByteArray imageData() const;
    void setImageData(const QByteArray& data) { setImage(data.isEmpty() ? QVariant() : data); }
    // True to show a picture in place of a plate, and true to stretch it to the plate's size without keeping its
    // proportions.
    bool showImageInsteadOfPanel() const;
    void setShowImageInsteadOfPanel(bool shows);
    bool stretchToFit() const;
    void setStretchToFit(bool stretches);
    // True if the node's own values of these three settings are in force, not the inherited ones.
    bool showCustomImage() const;
    void setShowCustomImage(bool shows);

    // ---- Kind of control ----

    bool isBackgroundObject() const override { return true; }
    bool sitsOnShelf() const override;
    bool constrainedResize() const override;
    void setConstrainedResize(bool isConstrained) override;
    void setInitialConstrainedResize(bool isConstrained) override;
    int holdsPluginCount() const { return int(holdingPlugins().size()); }
    int renderOrder() const override;
    QSizeF prototypeUnitSize() const override { return {12, 16}; }
    // The controls on the plate are scaled with it, and none of them may become too small.
    QSizeF minSize() const override;
    QVariantMap objectType() const override;

    void didEnterWorkspace() override;
    void teardown() override;

    // ---- Offered: Corvina does not call these ----

    // State after the last tick. Read it on the calculate thread, or while that thread is paused.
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

    // Used only by the calculate thread.
    WsRTBackgroundItem m_bgItem;
    PictureLoader m_loader {*this};
    QString m_plateName;
    std::shared_ptr<const WsGLTextureChain> m_texChain;  // the plate of that name
};
