// Connects a screen control to what it moves or shows. Nodes store a list of mappings for each screen control.
//
// Mappings are created and edited on the main thread. The performance engine and the workspace read them on their own
// threads, but never on a real-time thread. Create them with make<T>().
#pragma once

#include <memory>
#include <mutex>
#include <optional>

#include "corvina/Source/Mappings/WsController.h"
#include "platform/model/observing/Observable.h"
#include "platform/model/values/Object.h"

class WsParameterMapping;

class WsMapping : public Object, public Observable {
    Q_GADGET
public:
    // Tells the classes apart. A SameAsInput mapping always has this kind; parameterMapping() is the one it refers to.
    enum class Kind {
        None,
        Action,
        Baseplate,
        Level,
        PlugInParameter,
        Bypass,
        PlugInPresetName,
        PlugInPresetNumber,
        DirectToChannelMIDI,
        TranslatingMIDI,
        PassThrough,
        AutoAssociate,
        SameAsInput,
        Keyboard,
        ConcertList,
        LoopRegionList,
        LooperData,
    };
    virtual Kind kind() const = 0;
    // Whether the control's messages pass through to the instruments.
    bool isAutoAssociate() const { return kind() == Kind::AutoAssociate || kind() == Kind::SameAsInput; }

    // This mapping, or the one that it refers to, if it drives a value; else null.
    virtual std::shared_ptr<WsParameterMapping> parameterMapping() { return nullptr; }

    // The controller that moves the mapping, with its last value. Not real-time safe.
    virtual std::optional<WsController> inputController() const;
    virtual void setInputController(const std::optional<WsController>& controller);
    void resetInputController() { setInputController(generateController()); }
    // Makes an input controller whose position matches the mapping's value.
    virtual std::optional<WsController> generateController() const { return WsController(); }
    // The position of the input controller, from 0 to 1.
    virtual float inputFloatValue() const;

    // The index of the target's parameter; -1 for none.
    virtual int32_t index() const { return -1; }

    // Called on lists and displays of a plug-in's data while the mapping is active, on the calculate thread: the first
    // for each of the ListEvent names, the second at each tick.
    virtual void activateListEvent(const QString& /*event*/) {}
    virtual void listNodeCalculate() {}

    // Immutable mappings return themselves.
    virtual std::shared_ptr<WsMapping> copy() { return self(this); }

    const QMetaObject& keys() const override { return staticMetaObject; }
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    WsMapping() = default;
    WsMapping(const WsMapping& other);

    // Guards values that do not fit an atomic. Held only to read or write one.
    mutable std::mutex m_valueLock;

private:
    std::optional<WsController> m_inputController;
};
