/*
 * Reads and writes the settings of a mixer control for its inspector: type, theme, label, colours
 * and how its value reacts to changes. The getters ask the control each time, so this class holds
 * no copy that could go stale. Simple setters hand a setter of the control to change(), while
 * those that write several properties do so between willReloadValues and didReloadValues. Types
 * and themes are translated between internal and displayed names by their position in two parallel
 * lists.
 */
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerController.h"

#include <algorithm>
#include <array>

#include "corvina/Source/Controllers/Document/WsDocument.h"
#include "corvina/Source/Controllers/WsMainWindowController.h"
#include "corvina/Source/Patchlist/Models/WsAbstractNode.h"
#include "corvina/Source/Workspace/Controls/Mixer/Items/WsPMShelfItem.h"
#include "corvina/Source/Workspace/Controls/Mixer/WsPMixerPlugin.h"
#include "corvina/Source/Workspace/Controls/Themes/WsPluginThemeEngine.h"

namespace {

// What the label shows, by the tag of its menu item.
struct TextOption {
    // Equals the number of a choice in the Text menu of newLayoutView, where -1 is None.
    int tag;
    bool pluginName;
    bool parameterName;
    bool parameterValue;
    // Tells 4 from 5: both show the parameter's name and value, but 4 also needs the two to be
    // combined.
    bool combined;
    bool channelStripName;
};
// In the order in which they are recognised: the first whose texts are all shown.
constexpr std::array textOptions {
    TextOption {9, false, false, true, false, true},
    TextOption {8, false, true, false, false, true},
    TextOption {7, true, true, true, false, false},
    TextOption {6, true, true, false, false, false},
    TextOption {4, false, true, true, true, false},
    TextOption {5, false, true, true, false, false},
    TextOption {3, false, false, true, false, false},
    TextOption {2, false, true, false, false, false},
    TextOption {-1, false, false, false, false, false},
};

}  // namespace

// The cast is unchecked, so this inspector must belong to a plugin that exists and is a
// WsPMixerPlugin.
WsPMixerPlugin& WsPMixerController::control() const { return static_cast<WsPMixerPlugin&>(*plugin()); }

std::shared_ptr<WsPMixerItem> WsPMixerController::item() const { return control().mixerItem(); }

// ---- Type and theme ----

bool WsPMixerController::isDisplayOnly() const { return item()->type().isDisplayOnly; }

bool WsPMixerController::canHaveColor() const { return item()->type().canHaveColor; }

QStringList WsPMixerController::pluginTypeKeys() const
{
    // The test must be the same as in pluginTypes, because a name is found in one list and its
    // counterpart is taken from the same position in the other.
    return control().sitsOnShelf() ? WsPMShelfItem::pluginTypes() : WsPMixerItem::pluginTypes();
}

QStringList WsPMixerController::pluginTypes() const
{
    return control().sitsOnShelf() ? WsPMShelfItem::localizedPluginTypes() : WsPMixerItem::localizedPluginTypes();
}

QString WsPMixerController::pluginType() const
{
    // A type that is not in the list has the index -1, for which value() returns an empty string.
    // hasPluginType is then false and hides the menu.
    return pluginTypes().value(pluginTypeKeys().indexOf(control().typeName()));
}

void WsPMixerController::setPluginType(const QString& name)
{
    // Goes from the displayed name back to the internal one. An unknown name gives an empty type
    // and is ignored. The comparison is with the type that is wanted, not with the present one,
    // because a conversion takes effect later.
    const auto type = pluginTypeKeys().value(pluginTypes().indexOf(name));
    if (!type.isEmpty() && type != control().wantedTypeName())
        control().convertPluginToType(type);
}

QStringList WsPMixerController::pluginThemes() const { return control().themeEngine().localizedThemeNameList(); }

QString WsPMixerController::pluginTheme() const
{
    return pluginThemes().value(control().themeEngine().themeNameList().indexOf(control().themeName()));
}

void WsPMixerController::setPluginTheme(const QString& name)
{
    auto& engine = control().themeEngine();
    // An unknown name has the index -1 and gives an empty theme, which changes nothing.
    const auto theme = engine.themeNameList().value(pluginThemes().indexOf(name));
    if (theme.isEmpty())
        return;
    // The document may have no main window controller, in which case the engine is given a null
    // window.
    auto* window = document()->mainWindowController();
    engine.changeCurrentThemeToInWindow(theme, window ? window->window() : nullptr);
    control().convertPluginToTheme(theme);
}

// ---- Labels and colours ----

QString WsPMixerController::objectName() const { return control().objectName(); }
void WsPMixerController::setObjectName(const QString& name) { change(&WsPMixerPlugin::setObjectName, name); }
bool WsPMixerController::showObjectName() const { return control().showObjectName(); }
void WsPMixerController::setShowObjectName(bool shows) { change(&WsPMixerPlugin::setShowObjectName, shows); }
int WsPMixerController::textAlignment() const { return int(control().textAlignment()); }
void WsPMixerController::setTextAlignment(int alignment)
{
    // The menu delivers the enumerator as a plain number. Choosing the alignment that is already
    // set does not reach the control.
    if (alignment != textAlignment())
        change(&WsPMixerPlugin::setTextAlignment, WsLabelAlignment(alignment));
}
bool WsPMixerController::invertDisplay() const { return control().invertDisplay(); }
void WsPMixerController::setInvertDisplay(bool inverts) { change(&WsPMixerPlugin::setInvertDisplay, inverts); }
// Tests the internal type name, not the translated one, so the result does not depend on the
// user's language.
bool WsPMixerController::invertDisplayEnabled() const { return control().typeName() == "Organ Drawbar"; }

int WsPMixerController::textOptionsPopup() const
{
    const auto& shown = control();
    // An option matches if the texts it asks for are shown. Further texts do not rule it out, so
    // options that ask for more must stand before those that ask for less.
    const auto isShown = [&](const TextOption& option) {
        return (!option.pluginName || shown.showPluginName()) && (!option.parameterName || shown.showParameterName())
            && (!option.parameterValue || shown.showParameterValue())
            && (!option.combined || shown.combineParameterAndValue())
            && (!option.channelStripName || shown.showChannelStripName());
    };
    // The last option asks for nothing, so the search cannot fail and its result can be
    // dereferenced. With the parameter's name and value shown but not combined, 9, 8, 7, 6 and 4
    // are passed over and 5 is returned.
    return std::ranges::find_if(textOptions, isShown)->tag;
}

void WsPMixerController::setTextOptionsPopup(int tag)
{
    // A tag that is not in the table and the tag that is already shown return early, without a
    // reload.
    const auto option = std::ranges::find(textOptions, tag, &TextOption::tag);
    if (option == textOptions.end() || tag == textOptionsPopup())
        return;
    // The flags that are false must be written too. On a change from 8 to 2, a channel strip name
    // that stayed on would make textOptionsPopup recognise 8 again. The five writes share one
    // reload.
    willReloadValues();
    control().setShowPluginName(option->pluginName);
    control().setShowParameterName(option->parameterName);
    control().setShowParameterValue(option->parameterValue);
    control().setCombineParameterAndValue(option->combined);
    control().setShowChannelStripName(option->channelStripName);
    didReloadValues();
}

bool WsPMixerController::useCustomLabel() const { return control().useCustomLabel(); }
void WsPMixerController::setUseCustomLabel(bool uses) { change(&WsPMixerPlugin::setUseCustomLabel, uses); }
QString WsPMixerController::customLabel() const { return control().customLabel(); }
void WsPMixerController::setCustomLabel(const QString& label) { change(&WsPMixerPlugin::setCustomLabel, label); }
QColor WsPMixerController::labelColor() const { return control().labelColor(); }

void WsPMixerController::setLabelColor(const QColor& color)
{
    willReloadValues();
    control().setOverrideLabelColor(true);
    // A colour picked in another model, such as HSV, is converted to RGB before it is passed on.
    control().setLabelColor(color.toRgb());
    didReloadValues();
}

bool WsPMixerController::overrideLabelColor() const { return control().overrideLabelColor(); }
void WsPMixerController::setOverrideLabelColor(bool overrides)
{
    change(&WsPMixerPlugin::setOverrideLabelColor, overrides);
}
bool WsPMixerController::showInputValue() const { return control().showInputValue(); }
void WsPMixerController::setShowInputValue(bool shows) { change(&WsPMixerPlugin::setShowInputValue, shows); }

// ---- Behaviour ----

int WsPMixerController::patchChangeBehavior() const { return control().patchChangeBehavior(); }

void WsPMixerController::setPatchChangeBehavior(int behavior)
{
    change(&WsPMixerPlugin::setPatchChangeBehavior, behavior);
}

QString WsPMixerController::patchChangeLabelText() const
{
    // Without a current node the wording is that for a patch.
    const auto node = document()->currentNode();
    return node && node->isSet() ? tr("On Set Change:") : tr("On Patch Change:");
}

QString WsPMixerController::patchChangeDescriptionForBehavior(int behavior) const
{
    const auto node = document()->currentNode();
    const bool isSet = node && node->isSet();
    // The numbers are those of the menu in newBehaviorForm. Its 0 has no case here: it shares the
    // text about the preferences with unknown numbers.
    switch (behavior) {
    case 1:
        return isSet ? tr("When the set changes, keep current parameter value.")
                     : tr("When the patch changes, keep current parameter value.");
    case 2:
        return isSet ? tr("When the set changes, reset to saved parameter value.")
                     : tr("When the patch changes, reset to saved parameter value.");
    case 3:
        return isSet ? tr("When the set changes, match hardware value.")
                     : tr("When the patch changes, match hardware value.");
    default:
        return isSet ? tr("When the set changes, use the behavior defined in Corvina Preferences.")
                     : tr("When the patch changes, use the behavior defined in Corvina Preferences.");
    }
}

int WsPMixerController::controllerBehavior() const { return control().controllerBehavior(); }

void WsPMixerController::setControllerBehavior(int behavior)
{
    change(&WsPMixerPlugin::setControllerBehavior, behavior);
}

QString WsPMixerController::controllerBehaviorDescriptionForTag(int behavior)
{
    // Unlike in patchChangeDescriptionForBehavior, the preferences have a case of their own, 0,
    // and the default describes the jump, which is 1 in the menu. An unknown number therefore
    // reads as a jump.
    switch (behavior) {
    case 0: return tr("When the hardware control moves, use the behavior defined in Corvina Preferences.");
    case 2: return tr("When the hardware control moves, start moving when hardware reaches parameter value.");
    case 3:
        return tr("When the hardware control moves, move by the same amount, starting from current parameter value.");
    default: return tr("When the hardware control moves, jump instantly to hardware value.");
    }
}

bool WsPMixerController::canSetControllerBehavior() const
{
    // A control without an assigned controller gives false as well, so its menu is disabled.
    const auto assigned = controller();
    return assigned && assigned->type() == WsController::Absolute;
}

QString WsPMixerController::controllerBehaviorTooltip() const
{
    // The text explains why the menu is disabled, so it is empty while the menu can be used.
    return canSetControllerBehavior()
        ? QString()
        : tr("To use this menu, the Hardware Input Type for the screen control must be set to Absolute in the Layout "
             "mode Screen Control Inspector.");
}
