// The plug-in windows of one project. They are still to be written: there is none to show or close yet. Main thread.
#pragma once

#include <QList>
#include <QObject>
#include <memory>

#include "pelionpro/core/PnTypes.h"

class CPnPluginManager : public QObject {
public:
    static std::unique_ptr<CPnPluginManager> pluginManagerWithDocument(PNDOCUMENT document);

    PNDOCUMENT document() const { return m_document; }

    // The controllers of the windows that are open, also while they are hidden.
    QList<QObject*> pluginControllers() const { return {}; }
    void closeAllPlugins() {}

    void hideAllPlugins() { m_areHidden = true; }
    void showAllPlugins() { m_areHidden = false; }
    bool pluginsAreHidden() const { return m_areHidden; }

private:
    explicit CPnPluginManager(PNDOCUMENT document) : m_document(document) {}

    const PNDOCUMENT m_document;
    bool m_areHidden = false;
};
