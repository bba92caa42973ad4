// Base class of wheels, pedals and switches, which stand on a shelf beside a keyboard. Such an item has a body and one
// part that moves with the value; its label hangs on a flap in front of it.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"

class WsGLMeshInstance;

class WsPMShelfItem : public WsPMixerItem {
public:
    // The types that a control on a shelf can be converted to, and their display names.
    static QStringList pluginTypes() { return {"Foot Pedal", "Mod/Pitch Wheel", "Foot Switch", "Sustain"}; }
    static QStringList localizedPluginTypes() { return localized(pluginTypes()); }

    void initWithMixerPlugin(WsPMixerPlugin& control) override;
    void setDefaultsForMixerItem() override;
    bool isPointInEvent(const WsMouseEvent& event) const override;
    std::optional<QRectF> viewBoundsRect() const override;

protected:
    struct Shape {
        const char* mainObject;              // the objects of the mesh that the mouse can hit: the body,
        const char* movingObject = nullptr;  // and the part that moves
        bool changesOutline = false;         // the selection halo must follow that part
    };
    explicit WsPMShelfItem(const Shape& shape) : m_shape(shape) {}

    static WsPMixerItemType shelfType(const QString& pluginName, const QString& objectName, const WsRenderClass& node);
    // A rotation about a line parallel to x.
    static WsMatrix turnedAbout(const glPoint3f& hinge, float angle);
    // Returns the first proposed controller that no control has. A proposal is derived from the controller of the
    // shelf's keyboard.
    using Proposal = WsController (*)(const std::optional<WsController>& main);
    std::optional<WsController> firstFreeController(std::initializer_list<Proposal> proposals) const;
    std::optional<WsController> mainController() const;

    // The transformation of the moving part for the current value.
    virtual WsMatrix movement() const = 0;
    virtual void fillRenderItem(const WsMatrix& bodyMatrix, const WsMatrix& partMatrix) = 0;

    void resetTextMatrix(const WsMatrix& drawMatrix) override;
    void calculateItemWithIntervalTransformMatrixRegenerate(double, const WsMatrix& displayMatrix, bool) override;

private:
    const Shape m_shape;
    std::shared_ptr<WsGLMeshInstance> m_mainObject;
    std::shared_ptr<WsGLMeshInstance> m_movingObject;  // may be null
    float m_drawnValue = 0;
};
