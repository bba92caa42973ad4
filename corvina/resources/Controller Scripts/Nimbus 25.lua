-- An example: the Nimbus 25, a made-up keyboard with two knobs, a button and a display of
-- two lines. docs/controller-scripts.md explains it.

local function item(midi_type, midi, object_type, label, has_display)
    return { midiType = midi_type, midi = midi, objectType = object_type, label = label,
             outport = has_display and outport or nil }
end

function device_describe()
    return {
        manufacturer = "Nimbus", model = "25", preset_name = "Stage",
        auto_passthrough = false,
        items = {
            item("Keyboard", { 0x90, 0, 0 }, "Keyboard", "Nimbus 25"),
            item("Absolute", { 0xB0, 20, 0 }, "Knob", "Left Knob", true),
            item("Absolute", { 0xB0, 21, 0 }, "Knob", "Right Knob", true),
        },
    }
end

-- Writes a text on a line of the display, which shows 16 letters and only ASCII.
local function text_message(line, text)
    local message = { 0xF0, 0x7D, line }
    for letter in text:gsub("[\128-\255]+", "?"):sub(1, 16):gmatch(".") do
        message[#message + 1] = letter:byte()
    end
    message[#message + 1] = 0xF7
    return message
end

function device_open() return { text_message(1, "Corvina"), text_message(2, "") } end

function device_close() return { text_message(1, "Good night") } end

function controller_patch_changed(patch, set, concert, program)
    return { text_message(1, patch) }
end

function controller_feedback(label, value, text, red, green, blue)
    return { text_message(2, label .. " " .. text) }
end

function controller_received(bytes, port)
    local status, number, value = bytes[1], bytes[2], bytes[3]
    if status == 0xB0 and number == 99 then
        return false                                   -- a heartbeat that nobody needs
    elseif status == 0xB0 and number == 30 then        -- the button: two pedals at a time
        return { { 0xB0, 64, value }, { 0xB0, 66, value } }
    end
end
