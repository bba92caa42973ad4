// The base of models whose changes can be undone. A setter is one call, which compares, registers the way back, names
// the action, announces the change and stores the value:
//
//     void WsConcert::setPanLaw(int panLaw)
//     {
//         if (change("panLaw", m_panLaw, panLaw, &WsConcert::setPanLaw, tr("Change Pan Law")))
//             applyPanLaw();
//     }
//
// Undo calls the same setter with the old value, so what follows from a change is written once. The first class of a
// family says where its steps go, in undoScope(); those derived from it need not know the document. Main thread only.
#pragma once

#include <QString>
#include <functional>
#include <type_traits>

#include "platform/model/observing/Observable.h"
#include "platform/model/undo/UndoContext.h"
#include "platform/model/values/Object.h"

// What becomes of a model's changes.
enum class UndoRule {
    Register,       // a step of undo; while registration is disabled, a change leaves no trace
    RegisterOrMark, // a step of undo; while registration is disabled, the document is marked as changed
    MarkOnly,       // no step; the document is marked as changed
};

struct UndoScope {
    UndoContext* context = nullptr; // without one, changes are only stored and announced
    UndoRule rule = UndoRule::Register;
};

// Whether it counts as a change to set the value that is already there.
enum class IfEqual { Ignore, Change };

// A value that another object stores, as the field of a change: storedIn(twin, &Twin::name, &Twin::setName).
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

    // For a change that is more than one value: registers the call that takes it back. An empty name keeps the one that
    // the action has.
    void registerUndo(std::function<void()> step, const QString& actionName) const;

protected:
    // Gives `field` the value, and returns whether that was a change. The field is a plain member, an atomic one, a
    // Guarded or storedIn(). `key` is the observed key, or `unobserved`. `restore` gets the old value when the change is
    // undone: a setter of this object, which the step keeps alive, or any callable.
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
    // The same for a value that is no part of undo.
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

    // Only the step of a change: undo calls `restore` with the old value.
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

    // Names the action after what it was for, in place of the steps that it took.
    void setActionName(const QString& actionName) const;
    bool isUndoingOrRedoing() const;

    // How change() announces. A class whose values are shared with other objects announces for those too.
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
