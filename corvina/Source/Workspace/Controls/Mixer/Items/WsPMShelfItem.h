// The base of wheels, pedals and switches, which stand on a shelf beside a keyboard. Such an item has a body and one
// part that moves with the value; its label hangs on a flap in front of it.
#pragma once

#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerItem.h"

class WsGLMeshInstance;

class WsPMShelfItem : public WsPMixerItem {
public:
    // The types on shelves, into which such a control can be converted, and their names for the user.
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
        bool changesOutline = false;         // the halo must follow that part
    };
    explicit WsPMShelfItem(const Shape& shape) : m_shape(shape) {}

    static WsPMixerItemType shelfType(const QString& pluginName, const QString& objectName, const WsRenderClass& node);
    // About a line parallel to x.
    static WsMatrix turnedAbout(const glPoint3f& hinge, float angle);
    // The first that no control has, of the controllers that these make of the one of the shelf's keyboard.
    using Proposal = WsController (*)(const std::optional<WsController>& main);
    std::optional<WsController> firstFreeController(std::initializer_list<Proposal> proposals) const;
    std::optional<WsController> mainController() const;

    // Where the moving part is at the present value.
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
