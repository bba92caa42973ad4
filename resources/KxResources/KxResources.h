// The pictures of the program's windows by name, and the single pictures of image strips, which hold several of one
// size, one above the other or side by side. Main thread only.
//
//     const auto badge = PelionImageFromName("Icon_Concert");
//     const auto closed = PelionImageFromNameIndexed("Lock", 0);
//
// Files are cached, so equal calls return the same picture. Names are those of files without their extension.
#pragma once

#include <QHash>
#include <QList>
#include <QStringList>
#include <span>

#include "platform/model/application/Picture.h"

// Returns the picture, or an empty one if it does not exist. Image strips are only available with an index.
Picture PelionImageFromName(const QString& name);
// Returns one picture of a strip. Index 0 is at the top or on the left.
Picture PelionImageFromNameIndexed(const QString& name, int index);

// A folder of pictures; the functions above use the program's. Its contents are listed once.
class KxResources {
public:
    explicit KxResources(const QString& folder);
    static KxResources& shared();

    struct Strip {
        const char* name;
        int width;  // of a frame
        int height;
        bool isVertical = true;
    };
    static std::span<const Strip> strips();

    Picture image(const QString& name);
    Picture image(const QString& name, int index);
    const QStringList& names() const { return m_names; }
    QString path(const QString& name) const { return m_paths.value(name); }

private:
    QStringList m_names;
    QHash<QString, QString> m_paths;
    QHash<QString, QList<Picture>> m_frames;  // frames of each strip; empty until a frame is first used
};

// ---- Offered: Corvina does not call these ----

// Crops a picture by insetX on the left and right, and by insetY at the top and bottom. Empty if nothing is left.
Picture PelionImageWithCroppedImage(const Picture& image, double insetX, double insetY);
// The path of the picture's file, or an empty text.
QString PelionImagePathFromName(const QString& name);
// The names of all pictures. A picture that is stored in two formats is listed twice.
QStringList PelionImageNames();
