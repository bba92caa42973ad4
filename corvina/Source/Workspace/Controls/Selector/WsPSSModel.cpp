/*
 * Keeps the settings that decide how the selector's list looks, and archives them. The setters
 * pass the field, the new value, the plugin's setter and a text to changeAttribute(). Copying to
 * another model uses these setters, while decoding writes the fields directly. The fields are
 * atomic because the plugin also reads them on the calculate thread.
 */
#include "corvina/Source/Workspace/Controls/Selector/WsPSSModel.h"

#include "corvina/Source/Workspace/Controls/Selector/WsPSSPlugin.h"
#include "platform/model/archives/Coder.h"

void WsPSSModel::setSongDisplayMode(int mode)
{
    changeAttribute(m_songDisplayMode, mode, &WsPSSPlugin::setSongDisplayMode,
        mode == 1 ? tr("Dual Column Display") : tr("Single Column Display"));
}

void WsPSSModel::setDisplayPatchesAndSets(int mode)
{
    changeAttribute(m_displayPatchesAndSets, mode, &WsPSSPlugin::setDisplayPatchesAndSets,
        mode == 1 ? tr("Display Patches Only") : tr("Display Patches and Sets"));
}

void WsPSSModel::setItemsToDisplay(int count)
{
    // The count is taken as given: WsPSSPlugin::setItemsToDisplay() has already limited it to 1 to
    // mostItems.
    changeAttribute(m_itemsToDisplay, count, &WsPSSPlugin::setItemsToDisplay, tr("Items to Display"));
}

void WsPSSModel::setPatchJustification(TextAlignment alignment)
{
    changeAttribute(m_patchJustification, alignment, &WsPSSPlugin::setPatchJustification, tr("Justify Patch"));
}

void WsPSSModel::setSetJustification(TextAlignment alignment)
{
    changeAttribute(m_setJustification, alignment, &WsPSSPlugin::setSetJustification, tr("Justify Set"));
}

void WsPSSModel::copyAttributesTo(WsPluginModel& other) const
{
    WsPluginModel::copyAttributesTo(other);
    // The cast requires that the other model is a WsPSSModel too. Calling its setters rather than
    // writing its fields sends each value through changeAttribute().
    auto& model = static_cast<WsPSSModel&>(other);
    model.setDisplayPatchesAndSets(displayPatchesAndSets());
    model.setSongDisplayMode(songDisplayMode());
    model.setItemsToDisplay(itemsToDisplay());
    model.setPatchJustification(patchJustification());
    model.setSetJustification(setJustification());
}

void WsPSSModel::encodeWithCoder(Coder& coder) const
{
    WsPluginModel::encodeWithCoder(coder);
    // The keys must stay the same as in initWithCoder(), or the stored settings are not found
    // again.
    coder.encodeIntForKey(m_songDisplayMode, "songDisplayMode");
    coder.encodeIntForKey(m_itemsToDisplay, "itemsToDisplay");
    coder.encodeIntForKey(m_displayPatchesAndSets, "displayPatchesAndSets");
    coder.encodeIntForKey(int(patchJustification()), "patchJustification");
    coder.encodeIntForKey(int(setJustification()), "setJustification");
}

std::shared_ptr<Object> WsPSSModel::initWithCoder(Coder& coder)
{
    const auto alignment = [&](const char* key) {
        // Only 1 and 2 are accepted as they are. Any other number, such as 7, becomes Left, so no
        // invalid enum value gets into the model.
        const int stored = coder.decodeIntForKey(key);
        return stored == 1 || stored == 2 ? TextAlignment(stored) : TextAlignment::Left;
    };
    m_songDisplayMode = coder.decodeIntForKey("songDisplayMode");
    // Keeps the range that itemsToDisplay() promises whatever the archive holds: 0 becomes 1 and
    // 80 becomes 50.
    m_itemsToDisplay = qBound(1, coder.decodeIntForKey("itemsToDisplay"), mostItems);
    m_displayPatchesAndSets = coder.decodeIntForKey("displayPatchesAndSets");
    m_patchJustification = alignment("patchJustification");
    m_setJustification = alignment("setJustification");
    return WsPluginModel::initWithCoder(coder);
}
