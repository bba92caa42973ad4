/*
 * Turns each request of the program into a message of little-endian bytes, sends it to a
 * ScriptProcess and decodes the answer into a QVariant. The public methods differ mainly in the
 * request they build; all of them go through ask(), which starts the process, measures its
 * computing time and sets or clears m_error. Values travel as a type byte followed by their
 * content, written by write() and read by readValue(), which both recurse into lists and maps.
 */
#include "platform/model/scripting/ScriptInterpreter.h"

#include <QFileInfo>
#include <algorithm>

#include "platform/model/files/FileContents.h"
#include "platform/model/scripting/ScriptProcess.h"

namespace {

constexpr qsizetype longestError = 500;
constexpr qsizetype mostLinesOfError = 10;

std::string_view viewOf(const QByteArray& text) { return {text.constData(), size_t(text.size())}; }

// Every request made here starts with its kind and a name. Callers append whatever else that kind
// needs, in a fixed order, before they send it.
ByteWriter requestOf(ScriptRequest kind, std::string_view name)
{
    ByteWriter request(ByteOrder::Little);
    request.write<uint8_t>(uint8_t(kind));
    writeScriptText(request, name);
    return request;
}

// Writes nil, true and false as the type byte alone. Lists and maps add a count of 32 bits and
// then their members, each a complete value.
void write(ByteWriter& writer, const QVariant& value)
{
    const auto writeType = [&](ScriptType type) { writer.write<uint8_t>(uint8_t(type)); };
    const auto writeText = [&](const QByteArray& text) {
        writeType(ScriptType::Text);
        writeScriptText(writer, viewOf(text));
    };
    switch (value.typeId()) {
    case QMetaType::UnknownType:
    case QMetaType::Nullptr: return writeType(ScriptType::Nil);
    case QMetaType::Bool: return writeType(value.toBool() ? ScriptType::True : ScriptType::False);
    case QMetaType::QString: return writeText(value.toString().toUtf8());
    case QMetaType::QByteArray: return writeText(value.toByteArray());
    case QMetaType::QVariantList:
    case QMetaType::QStringList: {
        const auto list = value.toList();
        writeType(ScriptType::List);
        writer.write<uint32_t>(uint32_t(list.size()));
        for (const auto& each : list)
            write(writer, each);
        return;
    }
    case QMetaType::QVariantMap: {
        const auto map = value.toMap();
        writeType(ScriptType::Map);
        writer.write<uint32_t>(uint32_t(map.size()));
        // A key is a complete text value with its own type byte, so {"a": true} becomes Map, 1,
        // Text "a", True.
        for (const auto& [key, each] : map.asKeyValueRange()) {
            writeText(key.toUtf8());
            write(writer, each);
        }
        return;
    }
    default: break;
    }
    // Numeric types have no case of their own and arrive here: an int 3 is sent as the double 3.0.
    // What does not convert to a number is sent as its text.
    if (!value.canConvert<double>())
        return writeText(value.toString().toUtf8());
    writeType(ScriptType::Number);
    writer.write<double>(value.toDouble());
}

QString readText(ByteReader& reader)
{
    const auto text = readScriptText(reader);
    return QString::fromUtf8(text.data(), qsizetype(text.size()));
}

// The process may have been taken over by its script, so this checks all sizes and the depth.
QVariant readValue(ByteReader& reader, int depth = 0)
{
    // Bounds the recursion, and with it the stack. The outermost value has depth 0; one that lies
    // too deep reads as nil and consumes no bytes.
    if (depth > kDeepestScriptValue + 1)
        return {};
    switch (ScriptType(reader.read<uint8_t>())) {
    case ScriptType::Nil: return {};
    case ScriptType::False: return false;
    case ScriptType::True: return true;
    case ScriptType::Whole: return qlonglong(reader.read<int64_t>());
    case ScriptType::Number: return reader.read<double>();
    case ScriptType::Text: return readText(reader);
    case ScriptType::List: {
        QVariantList list;
        // The count comes from the message, so nothing is reserved for it, and the loop also ends
        // once the reader has failed.
        for (auto count = reader.read<uint32_t>(); count > 0 && !reader.failed(); --count)
            list.append(readValue(reader, depth + 1));
        return list;
    }
    case ScriptType::Map: {
        QVariantMap map;
        for (auto count = reader.read<uint32_t>(); count > 0 && !reader.failed(); --count) {
            // The key is read in a statement of its own, as C++ does not fix the order in which
            // arguments are evaluated. A whole number 2 as key becomes "2", and a repeated key
            // replaces the earlier value.
            const auto key = readValue(reader, depth + 1).toString();
            map.insert(key, readValue(reader, depth + 1));
        }
        return map;
    }
    }
    return {};
}

// Messages show the error: it must fit on the screen.
QString shortened(const QString& text)
{
    // Cuts to 500 characters first and then to ten lines, so twelve short lines show as ten and an
    // ellipsis.
    const auto lines = text.left(longestError).split('\n');
    const auto shown = lines.first(std::min(lines.size(), mostLinesOfError)).join('\n');
    return shown.size() < text.size() ? shown + u'…' : shown;
}

}  // namespace

ScriptInterpreter::ScriptInterpreter() : ScriptInterpreter(Limits()) {}

ScriptInterpreter::ScriptInterpreter(Limits limits) : m_limits(limits) {}

ScriptInterpreter::~ScriptInterpreter() { ScriptProcess::end(std::move(m_process)); }

std::optional<QVariant> ScriptInterpreter::ask(const ByteWriter& request)
{
    // Tried once only. If the process cannot start or ends later, no second one replaces it, since
    // that would lack the globals which earlier scripts have defined.
    if (!m_hasBegun)
        m_process = ScriptProcess::begin(m_limits.time, m_limits.memory);
    m_hasBegun = true;
    if (!m_process) {
        m_error = QStringLiteral("scripts cannot be run");
        return {};
    }
    // The clock counts from the start of the process, which may have served other scripts, so the
    // difference is taken. It reads 0 once the process has ended; max() then gives 0 instead of
    // wrapping below zero.
    const uint64_t start = m_process->processorTime();
    const auto answer = m_process->ask(request);
    m_timeOfLastCall = std::max(m_process->processorTime(), start) - start;
    if (!answer) {
        m_error = shortened(m_name + (m_process->hasTimedOut() ? ": timeout" : ": the script has crashed"));
        return {};
    }
    ByteReader reader(*answer, ByteOrder::Little);
    // Any other answer carries the text of an error in place of a value.
    if (ScriptAnswer(reader.read<uint8_t>()) != ScriptAnswer::Value) {
        m_error = shortened(readText(reader));
        return {};
    }
    m_error.clear();
    return readValue(reader);
}

bool ScriptInterpreter::run(const QByteArray& text, const QString& name)
{
    // Kept for later calls too: a timeout in call() is reported with this name.
    m_name = name;
    if (text.size() > longestSource) {
        m_error = shortened(name + ": the script is too long");
        return false;
    }
    auto request = requestOf(ScriptRequest::Run, viewOf(name.toUtf8()));
    writeScriptText(request, viewOf(text));
    return ask(request).has_value();
}

bool ScriptInterpreter::runFile(const QString& path)
{
    const auto name = QFileInfo(path).fileName();
    std::error_code error;
    if (const auto text = contentsOfFile(path, longestSource, &error))
        return run(*text, name);
    m_error = shortened(name + ": " + QString::fromStdString(error.message()));
    return false;
}

std::optional<QVariant> ScriptInterpreter::call(const char* function, const QVariantList& arguments)
{
    return call(function, arguments, false);
}

std::optional<QVariant> ScriptInterpreter::callIfDefined(const char* function, const QVariantList& arguments)
{
    return call(function, arguments, true);
}

std::optional<QVariant> ScriptInterpreter::call(const char* function, const QVariantList& arguments, bool mayBeMissing)
{
    auto request = requestOf(ScriptRequest::Call, function);
    request.write<uint8_t>(mayBeMissing);
    request.write<uint32_t>(uint32_t(arguments.size()));
    for (const auto& argument : arguments)
        write(request, argument);
    return ask(request);
}

bool ScriptInterpreter::hasFunction(const char* name)
{
    // A request that fails counts as a missing function.
    return ask(requestOf(ScriptRequest::HasFunction, name)).value_or(false).toBool();
}

QString ScriptInterpreter::placeOf(const char* function)
{
    return ask(requestOf(ScriptRequest::PlaceOf, function)).value_or(QVariant()).toString();
}

std::optional<QVariant> ScriptInterpreter::global(const char* name)
{
    return ask(requestOf(ScriptRequest::Global, name));
}

void ScriptInterpreter::setGlobal(const char* name, const QVariant& value)
{
    auto request = requestOf(ScriptRequest::SetGlobal, name);
    write(request, value);
    // The result is dropped, so a failure shows only in error().
    ask(request);
}
