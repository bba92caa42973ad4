// An entry of the palette: a kind of screen control, or a grouped control. Changes in the inspector of a
// user's grouped control are written to disk at once; if that fails, the user is told and nothing changes. Main thread
// only.
#pragma once

#include <QCoreApplication>

#include "corvina/Source/Workspace/Palette/GroupedControl.h"
#include "platform/model/observing/Observable.h"
#include "platform/model/values/Object.h"

class WsPaletteCollectionViewItem : public Object, public Observable {
    Q_GADGET
    Q_PROPERTY(QString displayName READ displayName WRITE setDisplayName)
    Q_PROPERTY(QString toolTip READ toolTip WRITE setToolTip)
    Q_PROPERTY(QImage icon READ icon WRITE setIcon)
    Q_PROPERTY(bool isEditable READ isEditable)
    Q_DECLARE_TR_FUNCTIONS(WsPaletteCollectionViewItem)
public:
    explicit WsPaletteCollectionViewItem(const GroupedControl& control) : m_control(control) {}
    WsPaletteCollectionViewItem(const QString& label, const QImage& icon, const QVariantMap& creation);
    const QMetaObject& keys() const override { return staticMetaObject; }

    bool isMetaObject() const { return m_control.creation["MetaType"].toBool(); }
    bool isFactoryMetaObject() const { return m_control.creation["MetaFactory"].toBool(); }
    bool isEditable() const { return isMetaObject() && !isFactoryMetaObject(); }
    // The folder of a grouped control, which has its name.
    const QString& path() const { return m_control.path; }
    QString label() const { return isMetaObject() ? m_control.label() : m_control.displayName; }
    // See StagePasteboard.h.
    const QVariantMap& creation() const { return m_control.creation; }
    // Updates the entry to the present contents of the disk.
    void setRepresentedObject(const GroupedControl& control);

    QString displayName() const { return m_control.displayName.isEmpty() ? label() : m_control.displayName; }
    void setDisplayName(const QString& name);
    QString toolTip() const { return m_control.description; }
    void setToolTip(const QString& text);
    const QImage& icon() const { return m_control.icon; }
    void setIcon(const QImage& icon);
    // Converts an image of any size to the size and format in which icons are stored.
    static QImage checkAndResizeImage(const QImage& image);

    // Moves the user's grouped control to the trash. Returns false for any other entry, and if that fails.
    bool deleteObject();

private:
    void tellFailure(const QString& message, const std::error_code& error);

    GroupedControl m_control;
};
