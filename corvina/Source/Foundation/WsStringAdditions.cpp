/*
 * Compares names, limits their length, and converts paths to and from a short form for storage.
 * Both name comparisons go through compareNames() and differ only in the locale of their collator.
 * expandPath() puts a folder back where abbreviatePath() left "+" or "~", using the concert and
 * home folder of the moment. The checks for files ask the file system on each call.
 */
#include "corvina/Source/Foundation/WsStringAdditions.h"

#include <QDir>
#include <QFileInfo>
#include <QSet>
#include <QTextBoundaryFinder>
#include <algorithm>

#include "platform/base/Folders.h"
#include "platform/base/LargestSizes.h"
#include "platform/model/files/FileNameLength.h"
#include "platform/model/values/NameCollator.h"

namespace {

int compareNames(const QCollator& collator, const QString& a, const QString& b)
{
    // A collator can rank different texts as equal, such as "a" and "A" when it ignores case. The
    // plain comparison then decides, so that 0 is left for equal texts.
    const int order = collator.compare(a, b);
    return order != 0 ? order : a.compare(b);
}

QString home() { return QString::fromStdString(homeFolder().string()); }

// The path relative to `folder`: "" for the folder itself, null for paths outside of it.
QString pathWithin(const QString& folder, const QString& path)
{
    if (folder.isEmpty() || !path.startsWith(folder))
        return {};
    // The rest must begin at a slash: "/home/ann2" is not within "/home/ann".
    const auto rest = path.mid(folder.size());
    return rest.isEmpty() || rest.startsWith('/') ? rest : QString();
}

}  // namespace

bool isInvisible(const QString& path)
{
    const QFileInfo file(QDir::cleanPath(path));
    // exists() follows links, so a link whose target is gone needs the second test to count as a
    // file.
    return file.fileName().startsWith('.') || !(file.exists() || file.isSymLink());
}

bool isDirectory(const QString& path)
{
    static const QSet<QString> packages {"app", "bundle", "concert", "layout", "mob", "patch", "pte", "rbx"};
    // cleanPath() removes a slash at the end, with which the suffix of "Solo.patch/" would be
    // empty.
    const QFileInfo file(QDir::cleanPath(path));
    return file.isDir() && !packages.contains(file.suffix().toLower());
}

int lastPathcomponentLocalizedCompare(const QString& path, const QString& otherPath)
{
    const auto displayName = [](const QString& file) { return QFileInfo(QDir::cleanPath(file)).fileName(); };
    return finderCompare(displayName(path), displayName(otherPath));
}

int numericCompare(const QString& text, const QString& other)
{
    thread_local const auto collator = nameCollator(QLocale::c());
    return compareNames(collator, text, other);
}

int finderCompare(const QString& name, const QString& other)
{
    // Made once per thread, so a later change of the default locale does not reach threads that
    // have already compared names.
    thread_local const auto collator = nameCollator(QLocale());
    return compareNames(collator, name, other);
}

QString nameInOneLine(const QString& text)
{
    // Cutting first keeps the steps below from going through the whole of a huge text.
    const auto name = text.size() > largest::name ? text.first(largest::name) : text;
    return shortened(withFewAccents(name.contains('\n') ? name.simplified() : name), largest::name);
}

QString withFewAccents(const QString& text)
{
    if (text.size() <= largest::letter)
        return text;
    QString result;
    QTextBoundaryFinder letters(QTextBoundaryFinder::Grapheme, text);
    for (qsizetype start = 0, next = 0; (next = letters.toNextBoundary()) > 0; start = next) {
        auto end = std::min(next, start + largest::letter);
        // A cut between the two halves of a surrogate pair would leave an invalid character, so
        // the first half goes, too.
        if (end < next && text[end - 1].isHighSurrogate())
            --end;
        result += QStringView(text).sliced(start, end - start);
    }
    return result;
}

QString abbreviatePath(const QString& path, const QString& concertPath)
{
    // The concert comes before the home folder because it may lie inside it:
    // "/home/ann/Set.concert/a.wav" becomes "+/a.wav", not "~/Set.concert/a.wav".
    if (const auto rest = pathWithin(concertPath, path); !rest.isNull())
        return '+' + rest;
    if (const auto rest = pathWithin(home(), path); !rest.isNull())
        return '~' + rest;
    return path;
}

QString expandPath(const QString& path, const QString& concertPath)
{
    if (!concertPath.isEmpty() && path.startsWith('+'))
        return concertPath + path.mid(1);
    // Only the user's own home folder is expanded; "~ann/x" stays as it is.
    if (path == "~" || path.startsWith("~/"))
        return home() + path.mid(1);
    return path;
}
