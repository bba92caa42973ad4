/*
 * Lists plug-ins by loading them one after another into a temporary instrument channel and asking
 * the loaded plug-in for its parameters. Slot 0 takes the instruments and slot 1 the effects, each
 * under its own heading. Undo registration is off from before the channel is created until after
 * it is deleted.
 */
#include "corvina/Source/Controllers/Support/PlugInInfo.h"

#include <QTextStream>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Mixer/Models/DfPlugIn.h"
#include "corvina/Source/Mixer/Models/WsConcreteChannel.h"
#include "corvina/Source/Mixer/Models/WsMixerModel.h"

namespace {

// Products 7 to 127 do not belong to this program, and one of its own types is not listed either.
bool isListed(const DfPlugIn& plugIn, bool isInstrument)
{
    constexpr int unlistedPlugIn = 263;
    const auto product = plugIn.productID();
    return plugIn.isPelionPlugIn() && plugIn.isInstrument() == isInstrument && (product < 7 || product > 127)
        && plugIn.plugInID() != unlistedPlugIn;
}

void writeParameters(QTextStream& text, const DfPlugIn& plugIn)
{
    const int count = plugIn.numberOfParams();
    text << "  " << plugIn.menuName() << "\n    " << count << " Parameters:\n";
    for (int index = 0; index < count; ++index) {
        const bool isHidden = plugIn.isParamHidden(index);
        const bool isAutomatable = plugIn.isParamAutomatable(index);
        // A hidden parameter is still listed if it can be automated. Skipped ones keep their index
        // and stay in the count above: with three parameters and the second skipped, the text says
        // 3 and lists 0 and 2.
        if (isHidden && !isAutomatable)
            continue;
        text << "      " << index << ": " << plugIn.paramName(index) << (isHidden ? " (hidden)" : "")
             << (plugIn.isParamReadOnly(index) ? " (read-only)" : "") << (isAutomatable ? "" : " (non-automatable)")
             << '\n';
    }
    text << '\n';
}

}  // namespace

std::optional<QString> plugInInfo(WsDocument& document, QString* error)
{
    const UndoRegistrationDisabled disabled(document.undoManager());
    auto& mixer = *document.mixerModel();
    const auto channel = mixer.createChannelWithType(WsChannelType::Instrument, error);
    if (!channel)
        return std::nullopt;
    QString info;
    QTextStream text(&info);
    for (const int slot : {0, 1}) {
        text << "*** " << (slot == 0 ? "Instrument" : "Effect") << " Plug-ins ***\n\n";
        // Leaves out repeated entries with the same ID, provided that they follow each other in
        // the sorted list. It changes only after a successful load, so if one entry fails, the
        // next with that ID is still tried.
        int last = 0;
        for (const auto& plugIn : channel->sortedPlugInsFromSlot(slot)) {
            // Do not use the channel's setter: it would mark the concert as changed.
            if (!isListed(*plugIn, slot == 0) || plugIn->plugInID() == last
                || !PnInsertSet(document.pelionDocument(), channel->instID(), slot, plugIn->catalogueIndex()))
                continue;
            last = plugIn->plugInID();
            // Reads from the slot just filled, not from the catalogue entry, so it has to follow
            // the insertion.
            writeParameters(text, DfPlugIn(channel, slot));
        }
    }
    // The early return above needs no such step, as no channel exists there. Any new return after
    // the creation would have to delete the channel first.
    mixer.deleteChannel(channel);
    return info;
}
