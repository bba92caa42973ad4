// A mapping to a parameter of the plug-in in a slot. Only the slot and the parameter are stored. Values, limits and
// texts come from the plug-in, and are available only while the mapping is awake.
#pragma once

#include <atomic>

#include "corvina/Source/Mappings/Channel/WsAbstractChannelParameterMapping.h"

class DfPlugIn;
class WsMutablePlugInParameterMapping;

class WsPlugInParameterMapping : public WsAbstractChannelParameterMapping, public WsPlugInBasedParameterMapping {
public:
    static std::shared_ptr<WsPlugInParameterMapping> parameterMappingWithChannelSlotParameterIndex(
        const std::shared_ptr<WsAbstractChannel>& channel, int slot, int32_t parameterIndex);

    WsPlugInParameterMapping() = default;
    WsPlugInParameterMapping(const std::shared_ptr<WsAbstractChannel>& channel, int slot, int32_t parameterIndex);
    WsPlugInParameterMapping(
        const std::shared_ptr<WsAbstractChannel>& channel, const std::shared_ptr<DfPlugIn>& plugIn, int32_t index);
    WsPlugInParameterMapping(const WsPlugInParameterMapping& other);

    Kind kind() const override { return Kind::PlugInParameter; }
    int32_t slot() const override { return m_slot; }
    int plugInSlot() const override { return m_slot; }
    int32_t midiStatus() const override;
    // Null while the mapping sleeps, and for an empty slot.
    virtual std::shared_ptr<DfPlugIn> plugIn() const { return isAwakeInChannel() ? storedPlugIn() : nullptr; }

    uint32_t controlFlags() const override;
    bool readOnly() const override;
    bool wantsFastUpdate() const override;
    bool needsMomentaryFeedback() const override;
    bool momentaryType() const override { return needsMomentaryFeedback() || WsParameterMapping::momentaryType(); }

    // longValue() is 0 for a momentary mapping, as its control rests there. actualLongValue() is always the parameter's
    // value.
    int32_t longValue() const override { return momentaryType() ? 0 : actualLongValue(); }
    int32_t actualLongValue() const;
    // While the plug-in is missing, what was saved before: it can be there again on another computer.
    // 0 for the Record button of a looper. A song that begins with its patch goes on doing so until the user has
    // switched it off, as it also ends by itself.
    int32_t currentValueToSave() const override;
    // Whether this is the Record button of a looper. No patch begins a recording by itself: it would overdub the loop,
    // and a concert from somebody else could take what is said in the room along.
    bool isRecordOfLooper() const;
    // Whether this is the Play button of a song.
    bool isPlayOfSong() const;
    // See DfPlugIn::wasSongSwitchedOff().
    void setWasSwitchedOff(bool wasSwitchedOff);
    int32_t maxLongValue() const override;
    int32_t defaultLongValue() const override;
    // Empty while the plug-in is not loaded.
    std::optional<WsController> generateController() const override;

    QString targetName() const override;
    QString name() const override;
    QString stringForLongValue(int32_t value) const override;
    QString stringValue() const override;
    bool canConvertStringValue() const override { return maxLongValue() > 1; }
    // Main thread only.
    std::optional<int32_t> longValueForString(const QString& string) const override;

    std::shared_ptr<WsMapping> distinctCopy() const override { return construct<WsPlugInParameterMapping>(*this); }
    std::shared_ptr<WsMapping> copyForChannelAndSlot(
        const std::shared_ptr<WsAbstractChannel>& channel, int slot) const override;
    // Mappings to the name and to the number of a plug-in's preset are equal, as both change together.
    bool isEqual(const Object& other) const override;
    void encodeWithCoder(Coder& coder) const override;
    std::shared_ptr<Object> initWithCoder(Coder& coder) override;

    // ---- Offered: Corvina does not call these ----

    static std::shared_ptr<WsPlugInParameterMapping> parameterMappingWithChannelPlugInParameterIndex(
        const std::shared_ptr<WsAbstractChannel>& channel, const std::shared_ptr<DfPlugIn>& plugIn,
        int32_t parameterIndex);
    std::shared_ptr<WsMutablePlugInParameterMapping> mutableCopy() const;

protected:
    void storeChannel(const std::shared_ptr<WsAbstractChannel>& channel) override;
    virtual void storeSlot(int slot);
    void storePlugIn(const std::shared_ptr<DfPlugIn>& plugIn);
    std::shared_ptr<DfPlugIn> storedPlugIn() const { return m_plugIn.get().lock(); }
    // Like plugIn(), but logs if an awake mapping has no plug-in.
    std::shared_ptr<DfPlugIn> plugInForText() const;
    // Called on the main thread while awake: copies what other threads will read of the plug-in.
    virtual void readPlugIn(DfPlugIn& plugIn);

private:
    void followChannel(const std::shared_ptr<WsAbstractChannel>& channel) override;
    void cachePlugIn();

    std::atomic<int> m_slot = 0;
    Guarded<std::weak_ptr<DfPlugIn>> m_plugIn;
    QString m_storedControl;  // its lasting name, or empty for a new mapping
    mutable std::atomic<bool> m_hasToldMissing = false;
};

class WsMutablePlugInParameterMapping : public WsMutableAbstractChannelParameterMapping<WsPlugInParameterMapping> {
public:
    using WsMutableAbstractChannelParameterMapping::WsMutableAbstractChannelParameterMapping;

    void setSlot(int slot) { storeSlot(slot); }
    void setPlugIn(const std::shared_ptr<DfPlugIn>& plugIn) { storePlugIn(plugIn); }
};
