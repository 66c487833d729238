// The settings of processing contexts.
#include "api/processing_context.h"

#include "pelxim/pelxim.h"

namespace pelx::pim {

namespace {

using Context = ProcessingContext;

// Every setting takes the default marker, a large number, unless another one forbids it.
constexpr std::int32_t Default = DefaultMarker;

template <std::int32_t Lowest, std::int32_t Highest = Default>
bool within(const Context &, std::int32_t value)
{
    return value == Default || (value >= Lowest && value <= Highest);
}

bool isReference(const Context &, std::int32_t value)
{
    return value >= 0 || (value >= PIM_FIRST_FRAME && value <= PIM_LAST_FRAME);
}

bool isOutput(const Context &, std::int32_t value)
{
    return value == Default || value == PIM_OUTPUT_FRAMES || value == PIM_OUTPUT_MOTION;
}

constexpr Context::Setting deinterlaceSettings[] = {
    {PIM_DEINTERLACE_METHOD, PIM_DEINTERLACE_INTERPOLATE, within<PIM_DEINTERLACE_BLEND, PIM_DEINTERLACE_SPLIT_MOTION>},
    {PIM_DEINTERLACE_KEPT_FIELD, 2, within<1, 2>},
    {PIM_DEINTERLACE_SPLIT_ORDER, 2, within<1, 2>},
    {PIM_DEINTERLACE_FIRST_SOURCE, 0, within<0, INT32_MAX>},
    {PIM_DEINTERLACE_MOTION_FRAMES, 2, within<1, INT32_MAX>},
    {PIM_DEINTERLACE_MOTION_THRESHOLD, 0, within<0, INT32_MAX>},
    {PIM_DEINTERLACE_REFERENCE, PIM_MIDDLE_FRAME, isReference},
    {PIM_DEINTERLACE_OUTPUT, PIM_OUTPUT_FRAMES, isOutput},
};

std::int32_t stored(const Context &context, std::uint32_t item) { return context.stored(*context.find(item)); }

// Most settings belong to the first mode. Once the second is chosen they are closed, the choice itself included.
bool inFirstMode(const Context &context) { return within<1, 1>(context, stored(context, PIM_THRESHOLD_MODE)); }

template <std::int32_t Lowest, std::int32_t Highest>
bool withinInFirstMode(const Context &context, std::int32_t value)
{
    return inFirstMode(context) && within<Lowest, Highest>(context, value);
}

// The two window sizes must stay in order; an unset one counts as the marker's number.
bool isStartSize(const Context &context, std::int32_t value)
{
    const std::int32_t largest = stored(context, PIM_THRESHOLD_MAX_SIZE);
    return inFirstMode(context) && value > 0 && (value <= largest || (value == Default && largest >= 1));
}

bool isMaxSize(const Context &context, std::int32_t value)
{
    return inFirstMode(context) && value > 0 && value >= stored(context, PIM_THRESHOLD_START_SIZE);
}

bool isSecondModeCount(const Context &context, std::int32_t value)
{
    return stored(context, PIM_THRESHOLD_MODE) == 2 && value > 0;
}

constexpr Context::Setting thresholdSettings[] = {
    {PIM_THRESHOLD_MODE, 1, withinInFirstMode<1, 2>},
    {PIM_THRESHOLD_MIN_CONTRAST, 20, withinInFirstMode<0, INT32_MAX>},
    {PIM_THRESHOLD_START_SIZE, 1, isStartSize},
    {PIM_THRESHOLD_MAX_SIZE, 7, isMaxSize},
    {PIM_THRESHOLD_PERCENT, 33, withinInFirstMode<0, 100>},
    {PIM_THRESHOLD_SECOND_MODE, 3, isSecondModeCount},
    {PIM_THRESHOLD_STEPS, 3, within<1, 3>},
};

} // namespace

const Context::Setting *Context::find(std::uint32_t item) const
{
    for (const Setting &setting : settings_)
        if (setting.item == item)
            return &setting;
    return nullptr;
}

bool Context::accepts(const Setting &setting, double value) const
{
    // Marked values may come as signed or as unsigned numbers.
    const std::int64_t number = TruncateToInt(value);
    return number >= INT32_MIN && number <= UINT32_MAX && setting.accepts(*this, static_cast<std::int32_t>(number));
}

DeinterlaceContext::DeinterlaceContext() : ProcessingContext(PIM_DEINTERLACE_CONTEXT, deinterlaceSettings) {}

ThresholdSettings::ThresholdSettings() : ProcessingContext(PIM_THRESHOLD_CONTEXT, thresholdSettings) {}

} // namespace pelx::pim
