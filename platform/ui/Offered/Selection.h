// Several objects that are edited together: reading a key returns their common value (or Multiple), writing it sets it
// in all. Main thread only.
//
//     form.setObject(std::make_shared<Selection>(patchList->selectedNodes()));
#pragma once

#include <QVariantList>
#include <vector>

#include "platform/model/observing/Observable.h"
#include "platform/ui/Multiple.h"

class Selection : public Observable {
public:
    // Takes ObjectRefs, which are kept alive, or pointers to observable objects, which must outlive the selection.
    // Other values are ignored.
    explicit Selection(const QVariantList& objects);

    const QVariantList& objects() const { return m_objects; }

    // A selection has the keys that all of its objects have.
    bool hasKey(const QString& key) const override;
    QVariant valueForKey(const QString& key) const override;
    bool setValueForKey(const QVariant& value, const QString& key) override;

private:
    QVariantList m_objects;
    std::vector<Observation> m_observations;
};
