// The base of models whose changes can be undone. A setter is one call, which compares the values, registers undo,
// names the action, announces the change and stores the value:
//
//     void WsConcert::setPanLaw(int panLaw)
//     {
//         if (change("panLaw", m_panLaw, panLaw, &WsConcert::setPanLaw, tr("Change Pan Law")))
//             applyPanLaw();
//     }
//
// Undo calls the same setter with the old value, so consequences of a change are written only once. The base class of
// each model hierarchy overrides undoScope() to say where undo steps go; derived classes need not know the document.
// Main thread only.
#pragma once

#include <QString>
#include <functional>
#include <type_traits>

#include "platform/model/observing/Observable.h"
#include "platform/model/undo/UndoContext.h"
#include "platform/model/values/Object.h"

// How changes of a model are recorded.
enum class UndoRule {
    Register,       // an undo step; while registration is disabled, changes are not recorded
    RegisterOrMark, // an undo step; while registration is disabled, marks the document as changed
    MarkOnly,       // no undo step; marks the document as changed
};

struct UndoScope {
    UndoContext* context = nullptr; // without one, changes are only stored and announced
    UndoRule rule = UndoRule::Register;
};

// Whether setting an equal value counts as a change.
enum class IfEqual { Ignore, Change };

// Wraps a value that another object stores, to be passed to change() as the field: storedIn(twin, &Twin::name,
// &Twin::setName).
template <typename Owner, typename Getter, typename Setter>
auto storedIn(Owner& owner, Getter getter, Setter setter)
{
    using Value = std::decay_t<std::invoke_result_t<Getter, Owner&>>;
    struct Field {
        operator Value() const { return std::invoke(getter, owner); }
        void operator=(const Value& value) const { std::invoke(setter, owner, value); }

        Owner& owner;
        Getter getter;
        Setter setter;
    };
    return Field { owner, getter, setter };
}

class UndoableObject : public Object, public Observable {
public:
    virtual UndoScope undoScope() const = 0;

    // For changes of more than one value: registers the call that reverts them. An empty name keeps the action's
    // current name.
    void registerUndo(std::function<void()> step, const QString& actionName) const;

protected:
    // Sets `field` and returns whether the value has changed. The field is a plain or atomic member, a Guarded or the
    // result of storedIn(). `key` is the observed key, or `unobserved`. Undo calls `restore` with the old value: a
    // setter of this object (which the undo step keeps alive) or any callable.
    template <typename Field, typename Value, typename Restore>
    bool change(const char* key, Field&& field, const Value& value, Restore restore, const QString& actionName,
        IfEqual ifEqual = IfEqual::Ignore)
    {
        const Value old = field;
        if (ifEqual == IfEqual::Ignore && value == old)
            return false;
        registerUndo(std::move(restore), old, actionName);
        store(key, field, value);
        return true;
    }
    // Like change() above, but without undo.
    template <typename Field, typename Value>
    bool change(const char* key, Field&& field, const Value& value)
    {
        const Value old = field;
        if (value == old)
            return false;
        store(key, field, value);
        return true;
    }
    static constexpr const char* unobserved = nullptr;

    // Only registers undo: it calls `restore` with the old value.
    template <typename Model, typename Parameter, typename Value>
    void registerUndo(void (Model::*restore)(Parameter), const Value& old, const QString& actionName)
    {
        if (undoScope().context) // an object that is being constructed has no shared pointer yet
            registerUndo([model = self(static_cast<Model*>(this)), restore, old] { (*model.*restore)(old); }, actionName);
    }
    template <typename Value, std::invocable<const Value&> Restore>
    void registerUndo(Restore restore, const Value& old, const QString& actionName)
    {
        registerUndo([restore = std::move(restore), old] { restore(old); }, actionName);
    }

    // Sets the name of the whole action, replacing those of its steps.
    void setActionName(const QString& actionName) const;
    bool isUndoingOrRedoing() const;

    // Called by change(). Override it in classes whose values are shared with other objects, to notify the observers of
    // those, too.
    virtual void announceWillChange(const char* key) { willChange(key); }
    virtual void announceDidChange(const char* key) { didChange(key); }

private:
    template <typename Field, typename Value>
    void store(const char* key, Field& field, const Value& value)
    {
        if (key)
            announceWillChange(key);
        field = value;
        if (key)
            announceDidChange(key);
    }
};
