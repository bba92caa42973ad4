// The keys under which a screen control describes itself: see WsPluginFactory::objectType(). Pasteboards and exported
// controls store them.
#pragma once

// Names the entries of the map in which a control describes itself. In every constant the text
// repeats the constant's own name. Stored data is looked up by that text, so a changed string no
// longer matches what was written earlier, while renaming only the constant leaves stored data
// readable. A new key needs a text that no other key has, or one entry overwrites the other in the
// map.
inline constexpr char WsPluginObjectUnitRectKey[] = "WsPluginObjectUnitRectKey";
inline constexpr char WsPluginObjectPrototypeClassKey[] = "WsPluginObjectPrototypeClassKey";
inline constexpr char WsPluginObjectSitsOnShelfKey[] = "WsPluginObjectSitsOnShelfKey";
inline constexpr char WsPluginObjectShelfIdentityKey[] = "WsPluginObjectShelfIdentityKey";
inline constexpr char WsPluginObjectControllerClassKey[] = "WsPluginObjectControllerClassKey";
inline constexpr char WsPluginObjectControllerKey[] = "WsPluginObjectControllerKey";
inline constexpr char WsPluginObjectIdentityKey[] = "WsPluginObjectIdentityKey";
inline constexpr char WsPluginObjectGroupIdentityKey[] = "WsPluginObjectGroupIdentityKey";
// WsPluginOpenGL::extendedObjectType() adds this entry to the map of its base class. The rectangle
// is in window coordinates, so it holds only for the projection at the time of the call.
inline constexpr char WsPluginObjectViewRectKey[] = "WsPluginObjectViewRectKey";
inline constexpr char WsPluginObjectNameKey[] = "WsPluginObjectNameKey";
inline constexpr char WsPluginObjectSubNameKey[] = "WsPluginObjectSubNameKey";
inline constexpr char WsPluginObjectDescriptionKey[] = "WsPluginObjectDescriptionKey";
inline constexpr char WsPluginObjectPrimaryLookupKey[] = "WsPluginObjectPrimaryLookupKey";
inline constexpr char WsPluginObjectSelectorTypeKey[] = "WsPluginObjectSelectorTypeKey";
inline constexpr char WsPluginObjectKeyboardTypeKey[] = "WsPluginObjectKeyboardTypeKey";
inline constexpr char WsPluginObjectKeyboardNameKey[] = "WsPluginObjectKeyboardNameKey";
inline constexpr char WsPluginObjectKeyboardSensitivityKey[] = "WsPluginObjectKeyboardSensitivityKey";
inline constexpr char WsPluginObjectKeyboardSizeKey[] = "WsPluginObjectKeyboardSizeKey";
inline constexpr char WsPluginObjectKeyboardStartKeyKey[] = "WsPluginObjectKeyboardStartKeyKey";
inline constexpr char WsPluginObjectOrientationVerticalKey[] = "WsPluginObjectOrientationVerticalKey";
inline constexpr char WsPluginObjectBackgroundTypeKey[] = "WsPluginObjectBackgroundTypeKey";
inline constexpr char WsPluginObjectMixerTypeKey[] = "WsPluginObjectMixerTypeKey";
inline constexpr char WsPluginObjectMixerThemeNameKey[] = "WsPluginObjectMixerThemeNameKey";
inline constexpr char WsPluginObjectMixerLabelNameKey[] = "WsPluginObjectMixerLabelNameKey";
inline constexpr char WsPluginObjectMixerLabelHeightKey[] = "WsPluginObjectMixerLabelHeightKey";
// The text lacks the word "Object" that the other keys have, just as the constant does. Keep it
// so, as stored entries are found by this exact spelling.
inline constexpr char WsPluginImageNameKey[] = "WsPluginImageNameKey";
