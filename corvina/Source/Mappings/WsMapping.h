// What stands between a screen control and the thing that it moves or shows. Nodes hold a list of mappings for each
// screen control.
//
// The main thread makes and edits mappings; the performance engine and the workspace read them on threads of their own,
// but never on one that plays. All of them are made with make<T>().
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
    // Use kind(), not dynamic_cast: SameAsInput reports the kind of the mapping it refers to.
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
    // The control's messages pass through to the instruments.
    bool isAutoAssociate() const { return kind() == Kind::AutoAssociate || kind() == Kind::SameAsInput; }

    // The mapping itself, or the one that it stands for, when that drives a value; else null.
    virtual std::shared_ptr<WsParameterMapping> parameterMapping() { return nullptr; }

    // The control that moves it, with its last value. From any thread but those that play.
    virtual std::optional<WsController> inputController() const;
    virtual void setInputController(const std::optional<WsController>& controller);
    void resetInputController() { setInputController(generateController()); }
    // An input controller that stands where the mapping's value is.
    virtual std::optional<WsController> generateController() const { return WsController(); }
    // From 0 to 1.
    virtual float inputFloatValue() const;

    // Which parameter of the thing; -1 for none.
    virtual int32_t index() const { return -1; }

    // For lists and displays of a plug-in's data, on the calculate thread, while the mapping is in force: one of the
    // ListEvent names, and a call at each tick.
    virtual void activateListEvent(const QString& /*event*/) {}
    virtual void listNodeCalculate() {}

    // Mappings that nothing can change are shared, not copied.
    virtual std::shared_ptr<WsMapping> copy() { return self(this); }

    const QMetaObject& keys() const override { return staticMetaObject; }
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

protected:
    WsMapping() = default;
    WsMapping(const WsMapping& other);

    // For values that do not fit an atomic; held only to read or write one.
    mutable std::mutex m_valueLock;

private:
    std::optional<WsController> m_inputController;
};
