// A concert that the template chooser offers: a template, to make new concerts of, or one that was opened recently.
#pragma once

#include <QString>

class WsFanshowConcertItem {
public:
    // Reads the name and the description that a template brings along, in its "template.plist". A concert without
    // one is described by its folder and the time when it was saved.
    explicit WsFanshowConcertItem(const QString& path, bool isTemplate = false);

    const QString& path() const { return m_path; }
    bool isTemplate() const { return m_isTemplate; }

    // The name of the file when the template has none of its own.
    QString imageTitle() const;
    const QString& imageSubtitle() const { return m_description; }

private:
    QString m_path;
    QString m_title;
    QString m_description;
    bool m_isTemplate;
};
