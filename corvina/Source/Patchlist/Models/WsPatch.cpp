/*
 * Gives access to a patch's numbers and switches, which live in its engine node: getters read them
 * there, and setters write them through change(). All of these setters but setPatchNumber() pass
 * themselves and a name for undo. Only the path of the patch file is kept here. WsConcert
 * renumbers its patches through returnNextAndResetPatchNumberTo() and setPatchNumber().
 */
#include "corvina/Source/Patchlist/Models/WsPatch.h"

#include "corvina/Source/Models/Archives/NamesInArchives.h"
#include "platform/model/archives/Coder.h"

std::shared_ptr<WsPatch> WsPatch::patchWithNameAndDocument(const QString& name, ConcertDocument* document)
{
    const auto patch = make<WsPatch>(document);
    // Written straight to the engine node, so that creating a patch leaves no undo step for its
    // name.
    patch->engineNode()->setName(name);
    return patch;
}

void WsPatch::init()
{
    WsAbstractNode::init();
    engineNode()->setHasProgramChangeNumber(true);
    engineNode()->setPatchType(1);
}

int WsPatch::patchChangeNumber() const { return engineNode()->programChangeNumber(); }

void WsPatch::setPatchChangeNumber(int number)
{
    // The range is not checked here; callers keep to 0 to 127, as
    // returnNextAndResetPatchNumberTo() does.
    change("patchChangeNumber", inTwin(&WsNodeEngine::programChangeNumber, &WsNodeEngine::setProgramChangeNumber),
        number, &WsPatch::setPatchChangeNumber, tr("Change Program Change Number"));
}

bool WsPatch::hasProgramChange() const { return engineNode()->hasProgramChangeNumber(); }

void WsPatch::setHasProgramChange(bool hasProgramChange)
{
    change("hasProgramChange", inTwin(&WsNodeEngine::hasProgramChangeNumber, &WsNodeEngine::setHasProgramChangeNumber),
        hasProgramChange, &WsPatch::setHasProgramChange,
        hasProgramChange ? tr("Enable Program Change Number") : tr("Disable Program Change Number"));
}

int WsPatch::patchNumber() const { return engineNode()->patchNumber(); }

void WsPatch::setPatchNumber(int number)
{
    change("patchNumber", inTwin(&WsNodeEngine::patchNumber, &WsNodeEngine::setPatchNumber), number);
}

bool WsPatch::defersPatchChange() const { return engineNode()->defersPatchChange(); }

void WsPatch::setDefersPatchChange(bool defers)
{
    change("defersPatchChange", inTwin(&WsNodeEngine::defersPatchChange, &WsNodeEngine::setDefersPatchChange), defers,
        &WsPatch::setDefersPatchChange,
        defers ? tr("Enable Deferred Patch Change") : tr("Disable Deferred Patch Change"));
}

bool WsPatch::instantlyKillsPatches() const { return engineNode()->instantlyKillsPatches(); }

void WsPatch::setInstantlyKillsPatches(bool kills)
{
    change("instantlyKillsPatches",
        inTwin(&WsNodeEngine::instantlyKillsPatches, &WsNodeEngine::setInstantlyKillsPatches), kills,
        &WsPatch::setInstantlyKillsPatches,
        kills ? tr("Enable Instantly Silence Previous Patch") : tr("Disable Instantly Silence Previous Patch"));
}

// Takes the number, unless it is above 127 or the patch is disabled. Returns the number for the next patch.
int WsPatch::returnNextAndResetPatchNumberTo(int number)
{
    const bool isNumbered = number <= 127 && !disabled();
    // A patch that is passed over loses only this flag. Its old number stays in the engine node.
    setHasProgramChange(isNumbered);
    if (isNumbered)
        setPatchChangeNumber(number);
    // From 0, an enabled, a disabled and an enabled patch get 0, none and 1, and the result is 2.
    // Above 127 no number is given, but the count goes on, so that the caller can tell that there
    // were too many: 129 enabled patches end at 129.
    return isNumbered || number > 127 ? number + 1 : number;
}

QString WsPatch::exportNameWithNumDigits(int digits) const
{
    const auto name = WsAbstractNode::exportNameWithNumDigits(digits);
    // Patch 7 with three digits gives "007" before the name; a longer number is not cut. The name
    // is inserted last, so that a "%1" in it is not taken for a placeholder.
    return digits == 0 ? name : QStringLiteral("%1 %2").arg(patchNumber(), digits, 10, QLatin1Char('0')).arg(name);
}

QString WsPatch::basicDescription() const
{
    return QStringLiteral("(%1, #%2)").arg(WsAbstractNode::basicDescription()).arg(patchChangeNumber());
}

void WsPatch::encodeWithCoder(Coder& coder) const
{
    WsAbstractNode::encodeWithCoder(coder);
    // A patch that was never loaded from a file leaves no such key in the archive.
    if (!m_patchPath.isEmpty())
        coder.encodeObjectForKey(m_patchPath, "patchPath");
}

std::shared_ptr<Object> WsPatch::initWithCoder(Coder& coder)
{
    WsAbstractNode::initWithCoder(coder);
    // Without this key both values stay as the engine node has them by then. The number's key is
    // "patchChangeNum", which differs from the property's name and has to stay so for archives to
    // be readable.
    if (coder.containsValueForKey("hasProgramChange")) {
        engineNode()->setHasProgramChangeNumber(coder.decodeBoolForKey("hasProgramChange"));
        engineNode()->setProgramChangeNumber(coder.decodeIntForKey("patchChangeNum"));
    }
    m_patchPath = decodePath(coder, "patchPath");
    // init() sets the same type, so a patch has it whether it was created or read.
    engineNode()->setPatchType(1);
    return self(this);
}
