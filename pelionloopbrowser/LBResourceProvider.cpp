/*
 * Finds the pictures, colours and texts of the loop browser through tables whose order must match
 * the ids in the header. imageForIDAndState() chooses a table by the range of the id, and the
 * state then selects the name within the row. Names from the search engine go through a hash built
 * from the same instrument table, so a loop's path leads to a name, then to an id, and with a
 * state to a picture. dragImageForString() assembles its picture from three of these lookups.
 * Keywords are passed on untranslated from the shared dictionary. The provider has no fields, so
 * what is kept between calls is that hash and the installed default instance.
 */
#include "pelionloopbrowser/LBResourceProvider.h"

#include <QCoreApplication>
#include <QFile>
#include <QFontMetricsF>
#include <QHash>
#include <QPainter>
#include <cmath>
#include <iterator>

#include "frameworks/Tessel/theme.h"
#include "kxloopmanagement/loop/DfSearchEngineWrapper.h"
#include "kxloopmanagement/loop/KeywordDictionary.h"
#include "resources/KxResources/KxResources.h"

namespace {

struct InstrumentIcon {
    const char* file;      // followed by a letter for the state
    const char* iconName;  // of the search engine; none where another icon is used for the instrument
};

// The position in this table is the id of the icon: "Drums-Kick" is at 15, so its picture in state
// Off is "02B". An entry inserted further up shifts the ids after it, and "69" must stay at 14,
// the value of AnyInstrument. Entries without an icon name can be reached by number, but not by a
// name from the search engine.
constexpr InstrumentIcon instrumentIcons[] = {
    {"30", "Keyboards-Accordion"},
    {"66", "Texture|Atmosphere"},
    {"64", "Horn|Wind-Bagpipe"},
    {"48", "Guitars-Banjo"},
    {"65", "Horn|Wind-Bassoon"},
    {"16", "Mallets-Bell"},
    {"10", "Percussion-Bongo"},
    {"18", "Percussion-Chime"},
    {"57", "Horn|Wind-Clarinet"},
    {"12", "Percussion-Clave"},
    {"29", "Keyboards-Clavinet"},
    {"09", "Percussion-Conga"},
    {"11", "Percussion-Cowbell"},
    {"06", "Drums-Cymbal"},
    {"69", nullptr},
    {"02", "Drums-Kick"},
    {"15", "Drums-Electronic Beats"},
    {"03", "Drums-Snare"},
    {"01", "Drums-Drum Kit"},
    {"17", nullptr},
    {"22", "Mallets-Steel Drum"},
    {"28", "Bass-Synthetic Bass"},
    {"66", nullptr},
    {"56", "Horn|Wind-Flute"},
    {"60", "Horn|Wind-French Horn"},
    {"14", "Mallets"},
    {"21", "Percussion-Gong"},
    {"34", "Guitars-Acoustic Guitar"},
    {"45", "Bass-Electric Bass"},
    {"46", nullptr},
    {"47", nullptr},
    {"36", "Guitars-Electric Guitar"},
    {"40", nullptr},
    {"35", nullptr},
    {"41", "Guitars-Slide Guitar"},
    {"45", nullptr},
    {"58", "Horn|Wind-Harmonica"},
    {"04", "Drums-Hi-hat"},
    {"59", "Horn|Wind"},
    {"61", "Horn|Wind-Section"},
    {"27", "Keyboards"},
    {"51", "Strings-Koto"},
    {"49", "Guitars-Mandolin"},
    {"13", "Drums"},
    {"25", "Keyboards-Organ"},
    {"63", "Horn|Wind-Pan Flute"},
    {"50", "Guitars-Pedal Steel Guitar"},
    {"23", "Keyboards-Piano"},
    {"24", "Keyboards-Electric Piano"},
    {"19", "Percussion-Rattler"},
    {"62", "Horn|Wind-Recorder"},
    {"54", "Horn|Wind-Saxophone"},
    {"07", "Percussion-Shaker"},
    {"52", "Strings-Sitar"},
    {"67", "Sound Effect"},
    {"44", "Bass-Acoustic Bass"},
    {"43", "Strings"},
    {"26", "Keyboards-Synthesizer"},
    {"08", "Percussion-Tambourine"},
    {"05", "Drums-Tom"},
    {"55", "Horn|Wind-Trombone"},
    {"53", "Horn|Wind-Trumpet"},
    {"68", "Percussion-Vinyl|Scratch"},
    {"20", "Mallets-Vibraphone"},
    {"42", "Strings-Violin"},
    {"33", "Vocals-Choir"},
    {"31", "Vocals-Man"},
    {"32", "Vocals-Woman"},
};

// Other names that the search engine returns, with the icon that comes closest.
constexpr std::pair<const char*, const char*> otherIconNames[] = {
    {"Horn-Flute", "Horn|Wind-Flute"},
    {"Horn|Wind-Flute-Section", "Horn|Wind-Section"},
    {"Horn|Wind-French Horn-Section", "Horn|Wind-Section"},
    {"Horn|Wind-Trumpet-Section", "Horn|Wind-Section"},
    {"Keyboards-ChurchOrgan", "Keyboards-Organ"},
    {"Strings-Violin-Section", "Strings"},
    {"Vocals-Female", "Vocals-Woman"},
    {"Vocals-Male", "Vocals-Man"},
};

// A row is indexed by int(state), so its names follow the numbers of JxState: Off, OffPressed and
// OffDisabled come first, and On is fourth. Names left out at the end of a row are null, which the
// lookup turns into an empty picture.
constexpr int stateCount = 6;
using StateNames = const char* [stateCount];

// From LBImage::SoftwareLoop on.
constexpr StateNames pictures[] = {
    {"row_icon-software"},
    {"row_icon-real"},
    {"row_icon-real-playing"},
    {"row_icon-software-playing"},
    {"row_icon-real"},
    {"Keyword0N", "Keyword0H", "Keyword0N", "Keyword1N", "Keyword1H", "Keyword1N"},
    {"Keyword_pop_0N", "Keyword_pop_0H", "Keyword_pop_0N", "Keyword_pop_1N", "Keyword_pop_1H", "Keyword_pop_0H"},
    {"Sort_Down_N", nullptr, nullptr, "Sort_Up_N"},
    {"drag_R-LeftCap", "drag_R-Fill", "drag_R-RightCap"},
    {"drag_S-LeftCap", "drag_S-Fill", "drag_S-RightCap"},
    {"keyword-reset"},
    {"keyword-favorites"},
    {"Handle_tableview"},
};

// From LBImage::SplitHandle on: a picture, or a frame of a strip of pictures.
constexpr StateNames frames[] = {
    {"Handle_tableview"},
    {"Checkbox_light,0", "Checkbox_light,1", "Checkbox_light,0", "Checkbox_light,2", "Checkbox_light,3",
        "Checkbox_light,3"},
    {"Volume_Btn,0", "Volume_Btn,1"},
    {"EditorHdr_btn_glyphs,17"},
    {"EditorHdr_btn_glyphs,24"},
    {"EditorHdr_btn_glyphs,15"},
};

constexpr int moreGlyphAtom = 0x211C02;

// The id must be within the table, which the caller checks. On has no picture here and gets an
// empty one, as does OffDisabled for any icon but AnyInstrument, whose name then is "69M".
Picture instrumentIcon(int id, JxState state)
{
    const QString file = instrumentIcons[id].file;
    switch (state) {
    case JxState::Off: return Picture::named(file + 'B');
    case JxState::OffPressed: return Picture::named(file + 'R');
    case JxState::OnPressed: return Picture::named(file + 'S');
    case JxState::OffDisabled: return id == LBImage::AnyInstrument ? Picture::named(file + 'M') : Picture();
    default: return {};
    }
}

Picture frame(const QString& name)
{
    // "Checkbox_light,2" gives the picture with index 2 of the strip "Checkbox_light", while
    // "Handle_tableview" has no comma and is loaded whole. A name with more than one comma would
    // also be taken as a whole.
    const auto parts = name.split(',');
    return parts.size() == 2 ? PelionImageFromNameIndexed(parts[0], parts[1].toInt()) : PelionImageFromName(name);
}

QStringList textsOf(const std::vector<std::string>& keywords)
{
    QStringList texts;
    for (const auto& keyword : keywords)
        texts.append(QString::fromStdString(keyword));
    return texts;
}

}  // namespace

void LBResourceProvider::initialize()
{
    // The test is for the class, not just for any provider, so a default of another class is
    // replaced, while a repeated call keeps the existing instance.
    if (!dynamic_cast<LBResourceProvider*>(&defaultResourceProvider()))
        setDefaultResourceProvider(std::make_unique<LBResourceProvider>());
}

LBResourceProvider& LBResourceProvider::shared()
{
    initialize();
    // The cast is unchecked and relies on initialize() having just made sure of the class.
    return static_cast<LBResourceProvider&>(defaultResourceProvider());
}

Picture LBResourceProvider::imageForIDAndState(int id, JxState state)
{
    constexpr int iconCount = std::size(instrumentIcons);
    if (id >= 0 && id < iconCount)
        return instrumentIcon(id, state);
    // The number just after the last icon, 68 with the present table, also means the software
    // loop. It moves when an icon is added.
    if (id == iconCount)
        id = LBImage::SoftwareLoop;
    // This glyph comes from the theme and has no row in `frames`, which is why the range for that
    // table below ends before MoreGlyph.
    if (id == LBImage::MoreGlyph)
        return GetThemeAtomImage(moreGlyphAtom);
    if (id >= LBImage::SoftwareLoop && id <= LBImage::TableHandle) {
        // The first id of the range is subtracted to get the row: SortDirection is 1007, so row 7,
        // where On gives "Sort_Up_N" and OffPressed gives null. A new id in the header needs its
        // row at the same place here.
        const char* name = pictures[id - LBImage::SoftwareLoop][int(state)];
        return name ? Picture::named(name) : Picture();
    }
    if (id >= LBImage::SplitHandle && id < LBImage::MoreGlyph) {
        const char* name = frames[id - LBImage::SplitHandle][int(state)];
        return name ? frame(name) : Picture();
    }
    return {};
}

QColor LBResourceProvider::colorForIDAndState(int id, JxState state)
{
    // Text has a colour in each state, so it is handled before the others, which are transparent
    // unless the state is Off. Unknown ids end up transparent too.
    if (id == LBColor::Text)
        return state == JxState::Off || state == JxState::OnPressed ? Qt::black : Qt::red;
    if (state == JxState::Off)
        switch (id) {
        case LBColor::AudioRow: return {235, 242, 255};
        case LBColor::SoftwareRow: return {237, 254, 240};
        case LBColor::WebRow: return Qt::white;
        case LBColor::Edge: return {154, 154, 154};
        case LBColor::LightEdge: return {189, 189, 189};
        }
    return Qt::transparent;
}

int LBResourceProvider::imageIDForPath(const QString& path) const { return imageIDForIconName(iconNameForPath(path)); }

QString LBResourceProvider::iconNameForPath(const QString& path) const
{
    return QString::fromStdString(
        DfSearchEngineWrapper::iconNameForFile(QFile::encodeName(path).toStdString()).value_or(""));
}

int LBResourceProvider::imageIDForIconName(const QString& iconName)
{
    // Built on the first call and only read afterwards.
    static const auto ids = [] {
        QHash<QString, int> result;
        for (int id = 0; id < int(std::size(instrumentIcons)); ++id)
            if (const char* name = instrumentIcons[id].iconName)
                result[name] = id;
        // This must run after the loop above, as it copies ids found there: "Vocals-Male" gets the
        // id of "Vocals-Man", 66. The second name must be spelled exactly as in instrumentIcons,
        // since value() returns 0 for a missing one, which is the accordion.
        for (const auto& [name, similar] : otherIconNames)
            result[name] = result.value(similar);
        return result;
    }();
    // Names in neither table get the general icon.
    return ids.value(iconName, LBImage::AnyInstrument);
}

QString LBResourceProvider::localizedString(const QString& text)
{
    // The text itself is the key, in the context "LoopBrowser". Qt returns it unchanged if there
    // is no translation. As it is not a literal here, Qt's lupdate cannot collect it from this
    // call.
    return QCoreApplication::translate("LoopBrowser", text.toUtf8().constData());
}

QMap<QString, QStringList> LBResourceProvider::instrumentKeywords()
{
    QMap<QString, QStringList> keywords;
    // The map sorts the instruments by name, while the kinds keep the order of the dictionary. If
    // a name occurred twice, the later entry would replace the earlier.
    for (const auto& instrument : loop::KeywordDictionary::shared().instruments())
        keywords[QString::fromStdString(instrument.name)] = textsOf(instrument.subTypes);
    return keywords;
}

QStringList LBResourceProvider::genreKeywords() { return textsOf(loop::KeywordDictionary::shared().genres()); }

QStringList LBResourceProvider::moodKeywords() { return textsOf(loop::KeywordDictionary::shared().descriptors()); }

Picture LBResourceProvider::dragImageForString(const QString& title, bool isMidi, QPoint* offset)
{
    const int id = isMidi ? LBImage::SoftwareDragPiece : LBImage::RealDragPiece;
    // The states stand for the parts of the background here, not for a button: left end, middle
    // and right end.
    const auto left = imageForIDAndState(id, JxState::Off);
    const auto fill = imageForIDAndState(id, JxState::OffPressed);
    const auto right = imageForIDAndState(id, JxState::OffDisabled);
    const auto font = theme::font(10);
    // The width is cut to whole pixels, so 40.7 becomes 40. The text is therefore drawn below in a
    // rectangle one pixel wider and without clipping, so that its last letter is not cut off.
    const int textWidth = int(QFontMetricsF(font).horizontalAdvance(title));
    const QSize size(left.size().width() + textWidth + right.size().width(), left.size().height());
    if (offset)
        *offset = {(size.width() + 1) / 2, 0};
    // The pictures, the font and the title are captured by value, so the drawing does not depend
    // on variables of this call.
    return Picture::drawn(size, [=](QPainter& painter) {
        const QRect text(left.size().width(), 0, textWidth, fill.size().height());
        left.draw(painter, QRect({0, 0}, left.size()));
        fill.draw(painter, text);
        right.draw(painter, QRect({text.x() + text.width(), 0}, right.size()));
        painter.setFont(font);
        painter.setPen(Qt::black);
        painter.drawText(text.adjusted(0, 0, 1, 0), Qt::AlignLeft | Qt::AlignVCenter | Qt::TextDontClip, title);
    });
}
