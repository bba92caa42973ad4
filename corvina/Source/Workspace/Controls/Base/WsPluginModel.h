// The stored half of a screen control: where it stands, how large it is, and its identity. Derived classes add what the
// user sets for controls of a kind. It outlives the control in the steps of undo.
//
// Main thread; place, size and identity are read from any thread but those that play.
#pragma once

#include <QPointF>
#include <QRectF>
#include <functional>
#include <memory>

#include "corvina/Source/UI/Foundation/WsPluginIdentity.h"
#include "platform/model/Guarded.h"
#include "platform/model/UndoableObject.h"

class UndoManager;
class WsPluginFactory;
class WsShelf;

class WsPluginModel : public UndoableObject {
public:
    WsPluginModel() = default;
    WsPluginModel(const WsPluginModel&) = delete;

    // For a new control, which gets an identity of its own. The rectangle is in blocks.
    void initWithRectInShelf(const QRectF& rect, const std::shared_ptr<WsShelf>& shelf);

    // In blocks. Changing them cannot be undone by itself.
    QPointF renderLocation() const { return m_renderLocation; }
    void setRenderLocation(const QPointF& location) { m_renderLocation = location; }
    QSizeF unitSize() const { return m_unitSize; }
    void setUnitSize(const QSizeF& size) { m_unitSize = size; }

    std::shared_ptr<WsPluginIdentity> pluginIdentity() const { return m_pluginIdentity; }
    void setPluginIdentity(const std::shared_ptr<WsPluginIdentity>& identity) { m_pluginIdentity = identity; }
    void regenerateIdentity();

    // The live control, which takes itself away when it goes; null without one. It stands on the model's shelf.
    WsPluginFactory* plugin() const { return m_plugin; }
    void setPlugin(WsPluginFactory* plugin);
    const std::shared_ptr<WsShelf>& shelf() const { return m_shelf; }
    void setShelf(const std::shared_ptr<WsShelf>& shelf);

    UndoScope undoScope() const override;
    // Called before the control's values change all at once, and afterwards.
    void willReloadValues();
    void didReloadValues();

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    // For change(): taking it back calls the control's own setter with the old value, and the inspector follows.
    template <typename Control, typename Parameter>
    auto throughControl(void (Control::*setter)(Parameter))
    {
        return [model = self(this), setter](const std::decay_t<Parameter>& old) {
            model->undoInControl([&](WsPluginFactory& control) { (static_cast<Control&>(control).*setter)(old); });
        };
    }

private:
    void undoInControl(const std::function<void(WsPluginFactory&)>& step);

    Guarded<QPointF> m_renderLocation;
    Guarded<QSizeF> m_unitSize;
    Guarded<std::shared_ptr<WsPluginIdentity>> m_pluginIdentity;

    WsPluginFactory* m_plugin = nullptr;
    std::shared_ptr<WsShelf> m_shelf;

    // A control that was deleted, as an archive, and the shelf that it stood on.
    QByteArray m_pluginData;
    qint32 m_shelfRow = 0;
    float m_shelfRotation = 0;
};
