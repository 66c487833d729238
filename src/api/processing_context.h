// Processing contexts: the settings that an operation keeps between calls.
#pragma once

#include "core/buffer_object.h"

#include <span>

namespace pelx::pim {

class ProcessingContext : public Object {
public:
    // One setting: its code, what it is while nobody has set it, and which values it takes.
    struct Setting {
        std::uint32_t item;
        std::int32_t standard;
        bool (*accepts)(const ProcessingContext &context, std::int32_t value);
    };

    // The setting with that code, or null.
    const Setting *find(std::uint32_t item) const;

    bool accepts(const Setting &setting, double value) const;
    void set(const Setting &setting, double value)
    {
        stored(setting) = static_cast<std::int32_t>(TruncateToInt(value));
    }
    std::int32_t stored(const Setting &setting) const { return values_[indexOf(setting)]; } // PIM_DEFAULT while unset

    // What is set, or the default. The context has a setting with that code.
    std::int32_t value(std::uint32_t item) const
    {
        const Setting &setting = *find(item);
        return stored(setting) == static_cast<std::int32_t>(DefaultMarker) ? setting.standard : stored(setting);
    }

protected:
    ProcessingContext(std::uint64_t kind, std::span<const Setting> settings) : Object(kind), settings_(settings)
    {
        values_.fill(DefaultMarker);
    }

private:
    std::size_t indexOf(const Setting &setting) const { return static_cast<std::size_t>(&setting - settings_.data()); }
    std::int32_t &stored(const Setting &setting) { return values_[indexOf(setting)]; }

    std::span<const Setting> settings_;
    std::array<std::int32_t, 8> values_;
};

struct DeinterlaceContext : ProcessingContext {
    DeinterlaceContext();
};

struct ThresholdSettings : ProcessingContext {
    ThresholdSettings();
};

} // namespace pelx::pim
