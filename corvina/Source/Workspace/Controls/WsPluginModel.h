// The stored half of a screen control: where it stands, how large it is, and its identity. Derived classes add what the
// user sets for controls of a kind. It outlives the control in the steps of undo.
//
// Main thread; place, size and identity are read from any thread but those that play.
#pragma once

#include <QPointF>
#include <QRectF>
#include <functional>
#include <memory>
#include <mutex>
#include <type_traits>

#include "corvina/Source/UI/Foundation/WsPluginIdentity.h"

class UndoManager;
class WsPluginFactory;
class WsShelf;

class WsPluginModel : public Object {
public:
    WsPluginModel() = default;
    WsPluginModel(const WsPluginModel&) = delete;

    // For a new control, which gets an identity of its own. The rectangle is in blocks.
    void initWithRectInShelf(const QRectF& rect, const std::shared_ptr<WsShelf>& shelf);

    // In blocks. Changing them cannot be undone by itself.
    QPointF renderLocation() const { return read(m_renderLocation); }
    void setRenderLocation(const QPointF& location) { write(m_renderLocation, location); }
    QSizeF unitSize() const { return read(m_unitSize); }
    void setUnitSize(const QSizeF& size) { write(m_unitSize, size); }

    std::shared_ptr<WsPluginIdentity> pluginIdentity() const { return read(m_pluginIdentity); }
    void setPluginIdentity(const std::shared_ptr<WsPluginIdentity>& identity) { write(m_pluginIdentity, identity); }
    void regenerateIdentity();

    // The live control, which takes itself away when it goes; null without one. It stands on the model's shelf.
    WsPluginFactory* plugin() const { return m_plugin; }
    void setPlugin(WsPluginFactory* plugin);
    const std::shared_ptr<WsShelf>& shelf() const { return m_shelf; }
    void setShelf(const std::shared_ptr<WsShelf>& shelf);

    // Registers a step of undo, which does nothing when there is no control any more. The inspector follows it.
    void performRegisterUndoWithInvocationAndName(
        std::function<void(WsPluginFactory&)> invocation, const QString& actionName);
    // Called before the control's values change all at once, and afterwards.
    void willReloadValues();
    void didReloadValues();

    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    // For setters: taking the change back calls the control's own setter with the old value.
    template <typename Control, typename Value>
    void registerUndo(void (Control::*setter)(Value), const std::decay_t<Value>& old, const QString& actionName)
    {
        performRegisterUndoWithInvocationAndName(
            [setter, old](WsPluginFactory& control) { (static_cast<Control&>(control).*setter)(old); }, actionName);
    }

private:
    template <typename T>
    T read(const T& field) const
    {
        const std::lock_guard lock(m_lock);
        return field;
    }
    template <typename T>
    void write(T& field, const T& value)
    {
        const std::lock_guard lock(m_lock);
        field = value;
    }

    mutable std::mutex m_lock;  // held only to read or write these
    QPointF m_renderLocation;
    QSizeF m_unitSize;
    std::shared_ptr<WsPluginIdentity> m_pluginIdentity;

    WsPluginFactory* m_plugin = nullptr;
    std::shared_ptr<WsShelf> m_shelf;

    // A control that was deleted, as an archive, and the shelf that it stood on.
    QByteArray m_pluginData;
    qint32 m_shelfRow = 0;
    float m_shelfRotation = 0;
};
