// Resources of the loop browser: pictures and colours by id and state, texts, and keywords.
//
//     LBResourceProvider::initialize();                                        // before the first window
//     auto& resources = JxResourceProvider::defaultResourceProvider();
//     resources.imageForID(LBImage::KeywordReset).draw(painter, frame);
//     label->setText(LBResourceProvider::localizedString("Favorites"));
//
// Main thread only.
#pragma once

#include <QMap>
#include <QPoint>
#include <QStringList>

#include "frameworks/KxCore/ui/JxResourceProvider.h"

// Pictures by number. Those from 0 on are icons of instruments, in the states Off, OffPressed and OnPressed.
namespace LBImage {
enum : int {
    AnyInstrument = 14,  // for keywords without an icon of their own
    SoftwareLoop = 1000,
    RealLoop,
    PlayingRealLoop,
    PlayingSoftwareLoop,
    WebLoop,
    KeywordButton,
    KeywordMenuButton,
    SortDirection,  // Off is downwards, On upwards
    RealDragPiece,  // Off is the left end, OffPressed the middle, OffDisabled the right end
    SoftwareDragPiece,
    KeywordReset,
    KeywordFavorites,
    TableHandle,
    SplitHandle = 10000,
    CheckBox,
    VolumeButton,
    ButtonViewGlyph,  // the three ways to search
    SecondButtonViewGlyph,
    ColumnViewGlyph,
    MoreGlyph,
};
}  // namespace LBImage

namespace LBColor {
enum : int {
    AudioRow,  // background of result rows; only exists in some states
    SoftwareRow,
    WebRow,
    Edge,
    LightEdge,
    Text,  // red in some states
};
}  // namespace LBColor

class LBResourceProvider : public JxResourceProvider {
public:
    // Creates the provider on the first call, and installs it as the default.
    static void initialize();
    // The default provider; created by the first call.
    static LBResourceProvider& shared();

    Picture imageForIDAndState(int id, JxState state) override;
    QColor colorForIDAndState(int id, JxState state) override;

    static int imageIDForIconName(const QString& iconName);

    // The text in the user's language, or the English text itself.
    static QString localizedString(const QString& text);

    // The keywords to choose from; loops are searched by them, and the user sees their translation.
    static QMap<QString, QStringList> instrumentKeywords();  // each instrument with its kinds
    static QStringList genreKeywords();
    static QStringList moodKeywords();

    // The drag picture of a loop: its name on a background of matching size. `offset`, if given, receives the position
    // of the mouse within the picture.
    Picture dragImageForString(const QString& title, bool isMidi, QPoint* offset = nullptr);

    // ---- Offered: Corvina does not call these ----

    // The icon for a loop: that of its instrument, or AnyInstrument.
    int imageIDForPath(const QString& path) const;
    // The search engine's name for that icon, such as "Drums-Kick"; empty if the file is not a known loop.
    QString iconNameForPath(const QString& path) const;
};
