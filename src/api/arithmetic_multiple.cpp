// PimArithMultiple: formulas of up to three images and their constants. One table row for each.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "api/power_of_two.h"
#include "layers/multiple_operand_layers.h"

using namespace pelx;
using namespace pelx::pim;

namespace {

constexpr Failure UnknownOperation{6, 1, "there is no such operation"};
constexpr Failure UnknownFlag{6, 1, "the last argument must be the default"};
constexpr Failure OneBitImage{44, 7, "a 1-bit image can't take part"};
constexpr Failure MixedSigns{44, 5, "the sources must be all signed or all unsigned"};
// Both sides of the call know the operands by index from zero, but this failure counts them from
// one: a bad divisor at index 3 is reported with sub-number 4.
constexpr const char *NoPowerOfTwo = "the divisor must be a power of two"; // the sub-number is its place

// These must match the order in which PimArithMultiple fills the message: the five operands at 0
// to 4, then the destination, the operation and the flag.
constexpr std::int32_t Operands = 5, Destination = 5, Operation = 6, Flag = 7; // positions in the message

// The operands, as images and as constants.
struct Request {
    BufferObject &destination;
    // For each index just one of the two arrays is filled, as the formula's isImage says. The
    // other keeps a null pointer or a zero, so a run function may only dereference places marked
    // as images.
    std::array<BufferObject *, Operands> image;
    std::array<double, Operands> constant;
    Saturation saturation; // the whole word
    std::int32_t flag;
};

struct Formula {
    // Stored without PIM_SATURATE, which findFormula strips before it compares.
    std::uint32_t word;
    std::array<bool, Operands> isImage;
    // Must be the index of a constant, since the check reads it as a number. In PIM_BLEND it is 1,
    // between the images at 0 and 2.
    std::int32_t divisor; // which operand it is
    void (*run)(const Request &);
};

constexpr Formula formulas[] = {
    {PIM_DIFFERENCE_TIMES,
     {true, true, true, false, false},
     3,
     [](const Request &r) {
         DiffTimesImage(r.destination, *r.image[0], *r.image[1], *r.image[2], r.constant[3], r.saturation, r.flag);
     }},
    {PIM_BLEND,
     {true, false, true, false, false},
     1,
     [](const Request &r) {
         BlendImagesPow2(r.destination, *r.image[0], *r.image[2], r.constant[1], r.saturation, r.flag);
     }},
    {PIM_SCALE_OFFSET,
     {true, false, false, false, false},
     3,
     [](const Request &r) {
         ScaleOffsetImage(r.destination, *r.image[0], r.constant[1], r.constant[2], r.constant[3], r.saturation,
                          r.flag);
     }},
    {PIM_WEIGHTED_SUM,
     {true, false, true, false, false},
     4,
     [](const Request &r) {
         WeightedSumImages(r.destination, *r.image[0], r.constant[1], *r.image[2], r.constant[3], r.constant[4],
                           r.saturation, r.flag);
     }},
};

// The caller's side and the serving side both look up the row here, so they agree on which
// operands are images. The saturated and the plain form of an operation share a row.
const Formula *findFormula(std::uint32_t operation)
{
    for (const Formula &formula : formulas)
        if (formula.word == (operation & ~PIM_SATURATE))
            return &formula;
    return nullptr;
}

// The first rule that the images and words break, or null.
const Failure *brokenRule(const ServedCall &served, const Formula &formula)
{
    if (served.word(Flag) != PIM_DEFAULT)
        return &UnknownFlag;

    bool anyFloat = false, anySigned = false, anyUnsigned = false;
    // The loop runs one step past the operands to take in the destination, which has no entry in
    // isImage and is therefore tested for first.
    for (std::int32_t index = 0; index <= Destination; ++index) {
        if (index != Destination && !formula.isImage[static_cast<std::size_t>(index)])
            continue;
        const PixelType type = served.buffer(index).type();
        if (isBinary(type))
            return &OneBitImage;
        // The destination must not be binary, but its sign doesn't matter. A float source counts
        // as neither signed nor unsigned.
        if (index != Destination)
            (isFloat(type) ? anyFloat : isSigned(type) ? anySigned : anyUnsigned) = true;
    }
    // One float source lifts the ban: signed with unsigned fails, but signed, unsigned and float
    // together pass.
    return anySigned && anyUnsigned && !anyFloat ? &MixedSigns : nullptr;
}

} // namespace

void PimArithMultiple(double operand1, double operand2, double operand3, double operand4, double operand5,
                      CoreIdentifier destination, uint32_t operation, uint32_t flag)
{
    // An operand that stands for an image carries its identifier in a double, and identifierFrom
    // turns it back.
    const std::array operands{operand1, operand2, operand3, operand4, operand5};
    CallMessage message("PimArithMultiple", 0x800A05, PimArithMultipleUnpack);
    const Formula *const formula = findFormula(operation);
    // With an unknown operation all operands go as plain values. The message keeps its layout, and
    // the serving side can still read the operation and refuse it.
    for (std::size_t index = 0; index < operands.size(); ++index)
        if (formula != nullptr && formula->isImage[index])
            message.image(identifierFrom(operands[index]));
        else
            message.value(operands[index]);
    // A zero holds the destination's place, so that the operation stays at position 6.
    formula != nullptr ? message.image(destination) : message.value(0);
    message.value(operation).value(flag).run();
}

void PimArithMultipleUnpack(CallObject *call)
{
    const ServedCall served(call);
    const std::uint32_t operation = served.word(Operation);
    const Formula *const formula = findFormula(operation);
    // Tested even when checking is off, because everything below dereferences the formula.
    if (formula == nullptr)
        throw UnknownOperation;
    if (served.checking()) {
        throwIf(brokenRule(served, *formula));
        if (IsPowerOfTwo(served.number(formula->divisor)) == 0)
            throw Failure{41, formula->divisor + 1, NoPowerOfTwo};
    }
    // The operation goes in whole, with its PIM_SATURATE bit if it was given; findFormula removed
    // that bit only for its comparison.
    Request request{served.buffer(Destination), {}, {}, static_cast<Saturation>(operation), served.integer(Flag)};
    for (std::int32_t index = 0; index < Operands; ++index) {
        const auto place = static_cast<std::size_t>(index);
        if (formula->isImage[place])
            request.image[place] = &served.buffer(index);
        else
            request.constant[place] = served.number(index);
    }
    formula->run(request);
}
