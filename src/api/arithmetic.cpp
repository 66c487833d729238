// PimArith: point arithmetic and logic between images and constants. One table row for each operation word.
#include "pelxim/pelxim.h"

#include "api/call_protocol.h"
#include "api/power_of_two.h"
#include "core/buffer_operations.h"
#include "layers/arithmetic_layers.h"

using namespace pelx;
using namespace pelx::pim;

namespace {

// Carries out one pixel operation per call, chosen by an operation word that is looked up in a
// constant table. PimArith uses the matching row to decide whether each double travels as an image
// identifier or as a number, then sends the message. PimArithUnpack finds the same row again,
// tests the operands against it, bundles them in a Request and calls the row's function. That
// function either takes a shortcut such as a copy, fill or shift, or hands over to a processing
// layer. The table is the only shared data and is never written.
constexpr Failure UnknownOperation{6, 1, "there is no such operation"};
constexpr Failure TwoConstants{6, 1, "one of the operands must be an image"};
constexpr Failure DivisionByZero{6, 1, "the divisor is 0 in the destination's pixel type"};
constexpr Failure FloatOperand{44, 2, "a float image can't take part in a logic operation or a pre-shifted division"};
constexpr Failure OneBitDestination{50, 4, "a pre-shifted division can't write into a 1-bit image"};

// What an operation works on: the image operands that its word has, and the constant, cut down to the destination's
// pixel type.
struct Request {
    BufferObject &destination;
    BufferObject *a;
    BufferObject *b;
    double constant;
    Saturation saturation;
    bool checking; // whether the thread tests arguments; here those of nested calls, too

    bool wraps() const { return saturation == Saturation::Off; }

    // The image beside a constant.
    BufferObject &image() const { return a != nullptr ? *a : *b; }

    // A result that is the same everywhere can be filled in only where the source covers the whole destination.
    bool covered() const { return destination.sizeX() <= image().sizeX() && destination.sizeY() <= image().sizeY(); }

    void copy() const { copyBuffer(destination, image()); }
    // Fills whole bands of the destination, so covered() has to hold first. Further destination
    // bands keep their pixels: with a one-band source and a three-band destination, only band 0
    // becomes 0.
    void clear() const // the bands that the source has
    {
        for (std::int32_t band = 0; band < CommonArea{&destination, &image()}.bands; ++band)
            fillPixels(destination.band(band), 0);
        destination.markModified();
    }
};

// Tells which of the two operand positions hold images. With Image the second operand is ignored,
// and with Constant the first operand is the value and the second is ignored.
enum class Operands : std::uint8_t { Images, ImageAndConstant, ConstantAndImage, Image, Constant };
enum class Takes : std::uint8_t {
    Anything,
    NoFloat,          // no float image, neither operand nor destination
    NoFloatNorOneBit, // the same, and no 1-bit destination
};

// A row's function must fit its operands, because Request leaves the pointer null for a position
// that isn't an image: a function that dereferences r.a can't serve a ConstantAndImage row.
struct Word {
    std::uint32_t word;
    Operands operands;
    Takes takes;
    void (*run)(const Request &);

    bool firstIsImage() const { return operands != Operands::ConstantAndImage && operands != Operands::Constant; }
    bool secondIsImage() const { return operands == Operands::Images || operands == Operands::ConstantAndImage; }
    // False for Operands::Constant, although such a word does carry a value: a fill's value
    // therefore reaches fillBuffer without narrowing.
    bool hasConstant() const
    {
        return operands == Operands::ImageAndConstant || operands == Operands::ConstantAndImage;
    }
};

// --- Shortcuts: where the constant makes a whole operation a copy, a fill or a shift ---

void addConst(const Request &r)
{
    // Adding 0 is a copy only while results wrap. With saturation on, the layer still has to
    // clamp: a 16-bit pixel of 300 plus 0 must give 255 in an unsigned 8-bit destination.
    r.constant == 0 && r.wraps() ? r.copy() : RunAddConst(r.destination, *r.a, r.constant, r.saturation);
}

void subConst(const Request &r)
{
    r.constant == 0 && r.wraps() ? r.copy() : SubConstOverPieces(r.destination, *r.a, r.constant, r.saturation);
}

void constSub(const Request &r)
{
    // 0 - pixel is a plain negation, but negateBuffer is given no saturation mode, so a saturated
    // call goes to the layer.
    if (r.constant == 0 && r.wraps())
        negateBuffer(r.destination, *r.b);
    else
        ConstMinusImageOverPieces(r.destination, r.constant, *r.b, r.saturation);
}

void mulConst(const Request &r)
{
    if (r.constant == 1 && r.wraps())
        r.copy();
    else if (r.constant == 0 && r.covered())
        r.clear();
    else
        multiplyByConstant(r.destination, *r.a, r.constant, r.saturation);
}

void divConst(const Request &r)
{
    std::int32_t exponent = 0;
    // Both sides must be integers for the shift: a float destination has to keep the fraction, as
    // in 7 / 2 = 3.5.
    const bool integers = !isFloat(r.destination.type()) && !isFloat(r.a->type());
    // The constant is already narrowed, so this also catches a divisor that only became 0 in the
    // destination's type.
    if (r.constant == 0 && r.checking)
        throw DivisionByZero;
    // No test of wraps() here: divideByConstant takes no saturation mode either, so the flag has
    // no effect on this operation.
    if (r.constant == 1)
        r.copy();
    else if (integers && !isSigned(r.a->type()) && ExponentOfPowerOfTwo(r.constant, exponent) > 0)
        shiftRight(r.destination, *r.a, exponent);
    else
        divideByConstant(r.destination, *r.a, r.constant);
}

template <auto &Layer>
void constDiv(const Request &r)
{
    if (r.constant == 0 && r.covered())
        r.clear(); // even where the divisor is 0
    else
        Layer(r.destination, r.constant, *r.b);
}

// --- Operations without shortcuts: a layer of two images, or of an image and a constant ---

template <auto &Layer>
void images(const Request &r)
{
    // Chosen at compile time for each layer: one that accepts a saturation mode gets it, and for
    // the others PIM_SATURATE is silently ignored.
    if constexpr (requires { Layer(r.destination, *r.a, *r.b, r.saturation); })
        Layer(r.destination, *r.a, *r.b, r.saturation);
    else
        Layer(r.destination, *r.a, *r.b);
}
template <auto &Layer>
void imageAndConstant(const Request &r)
{
    Layer(r.destination, *r.a, r.constant);
}

// Words stand here without the PIM_SATURATE bit, because findWord strips it before comparing; a
// row that included the bit could never be found.
constexpr Word words[] = {
    {PIM_ADD, Operands::Images, Takes::Anything, images<RunAddImages>},
    {PIM_SUB, Operands::Images, Takes::Anything, images<RunSubImages>},
    {PIM_MUL, Operands::Images, Takes::Anything, images<RunMulImages>},
    {PIM_ABS_DIFF, Operands::Images, Takes::Anything, images<RunAbsDiffImages>},
    {PIM_DIV, Operands::Images, Takes::Anything, images<DivImagesOverPieces>},
    {PIM_DIV_SHIFTED, Operands::Images, Takes::NoFloatNorOneBit, images<DivImagesShiftedOverPieces>},
    {PIM_MIN, Operands::Images, Takes::Anything, images<MinImagesOverPieces>},
    {PIM_MAX, Operands::Images, Takes::Anything, images<MaxImagesOverPieces>},
    {PIM_AND, Operands::Images, Takes::NoFloat, images<LogicOfImages<AndImages>>},
    {PIM_OR, Operands::Images, Takes::NoFloat, images<LogicOfImages<OrImages>>},
    {PIM_XOR, Operands::Images, Takes::NoFloat, images<LogicOfImages<XorImages>>},
    {PIM_NAND, Operands::Images, Takes::NoFloat, images<LogicOfImages<NandImages>>},
    {PIM_NOR, Operands::Images, Takes::NoFloat, images<LogicOfImages<NorImages>>},
    {PIM_XNOR, Operands::Images, Takes::NoFloat, images<LogicOfImages<XnorImages>>},
    {PIM_ADD_CONST, Operands::ImageAndConstant, Takes::Anything, addConst},
    {PIM_SUB_CONST, Operands::ImageAndConstant, Takes::Anything, subConst},
    {PIM_MUL_CONST, Operands::ImageAndConstant, Takes::Anything, mulConst},
    {PIM_DIV_CONST, Operands::ImageAndConstant, Takes::Anything, divConst},
    {PIM_DIV_CONST_SHIFTED, Operands::ImageAndConstant, Takes::NoFloatNorOneBit,
     imageAndConstant<DivImageByConstShiftedOverPieces>},
    {PIM_MIN_CONST, Operands::ImageAndConstant, Takes::Anything, imageAndConstant<MinConstOverPieces>},
    {PIM_MAX_CONST, Operands::ImageAndConstant, Takes::Anything, imageAndConstant<MaxConstOverPieces>},
    {PIM_AND_CONST, Operands::ImageAndConstant, Takes::NoFloat, imageAndConstant<andWithConstant>},
    {PIM_OR_CONST, Operands::ImageAndConstant, Takes::NoFloat, imageAndConstant<LogicWithConst<OrConst>>},
    {PIM_XOR_CONST, Operands::ImageAndConstant, Takes::NoFloat, imageAndConstant<LogicWithConst<XorConst>>},
    {PIM_NAND_CONST, Operands::ImageAndConstant, Takes::NoFloat, imageAndConstant<LogicWithConst<NandConst>>},
    {PIM_NOR_CONST, Operands::ImageAndConstant, Takes::NoFloat, imageAndConstant<LogicWithConst<NorConst>>},
    {PIM_XNOR_CONST, Operands::ImageAndConstant, Takes::NoFloat, imageAndConstant<LogicWithConst<XnorConst>>},
    {PIM_CONST_SUB, Operands::ConstantAndImage, Takes::Anything, constSub},
    {PIM_CONST_DIV, Operands::ConstantAndImage, Takes::Anything, constDiv<DivConstByImageOverPieces>},
    {PIM_CONST_DIV_SHIFTED, Operands::ConstantAndImage, Takes::NoFloatNorOneBit,
     constDiv<DivConstByImageShiftedOverPieces>},
    {PIM_CONVERT, Operands::Image, Takes::Anything,
     [](const Request &r) { copyBuffer(r.destination, *r.a, Conversion::Clamp); }},
    {PIM_ABS, Operands::Image, Takes::Anything, [](const Request &r) { AbsImageOverPieces(r.destination, *r.a); }},
    {PIM_NOT, Operands::Image, Takes::NoFloat, [](const Request &r) { complementBuffer(r.destination, *r.a); }},
    {PIM_NEG, Operands::Image, Takes::Anything, [](const Request &r) { negateBuffer(r.destination, *r.a); }},
    {PIM_FILL, Operands::Constant, Takes::Anything, [](const Request &r) { fillBuffer(r.destination, r.constant); }},
};

// Saturated and plain forms of an operation share one row, and PimArithUnpack reads the flag from
// the full word later. Null means that no row matches, which both callers must handle.
const Word *findWord(std::uint32_t operation)
{
    for (const Word &word : words)
        if (word.word == (operation & ~PIM_SATURATE))
            return &word;
    return nullptr;
}

// The first rule that the images break, or null.
const Failure *brokenRule(const ServedCall &served, const Word &word)
{
    if (word.takes == Takes::Anything)
        return nullptr;
    // Operand positions are read as buffers only where the row says they hold images, as the
    // others hold numbers. The destination is always parameter 2. A float image is reported before
    // a 1-bit destination.
    if ((word.firstIsImage() && isFloat(served.buffer(0).type())) ||
        (word.secondIsImage() && isFloat(served.buffer(1).type())) || isFloat(served.buffer(2).type()))
        return &FloatOperand;
    return word.takes == Takes::NoFloatNorOneBit && isBinary(served.buffer(2).type()) ? &OneBitDestination : nullptr;
}

} // namespace

void PimArith(double a, double b, CoreIdentifier destination, uint32_t operation)
{
    CallMessage message("PimArith", 0x800822, PimArithUnpack);
    const Word *const word = findWord(operation);
    const auto add = [&](double operand, bool isImage) {
        // An unknown word gives no hint of what the operands are, so both go as integers. They
        // then don't count as two doubles in PimArithUnpack, which reports UnknownOperation rather
        // than TwoConstants.
        if (word == nullptr)
            message.value(static_cast<std::int32_t>(TruncateToInt(operand)));
        else if (isImage)
            message.image(identifierFrom(operand));
        else
            message.value(operand);
    };
    // The order of these calls fixes the parameter numbers that PimArithUnpack reads: operands 0
    // and 1, destination 2, operation word 3.
    add(a, word != nullptr && word->firstIsImage());
    add(b, word != nullptr && word->secondIsImage());
    message.image(destination).value(operation).run();
}

void PimArithUnpack(CallObject *call)
{
    const ServedCall served(call);
    const std::uint32_t operation = served.word(3);
    const Word *const word = findWord(operation);
    // Only a fill may come with two numbers. The row may still be null here, so it is tested
    // before its operands are read.
    if (served.isDouble(0) && served.isDouble(1) && (word == nullptr || word->operands != Operands::Constant))
        throw TwoConstants;
    // Has to come before everything below, which dereferences the row.
    if (word == nullptr)
        throw UnknownOperation;
    if (served.checking())
        throwIf(brokenRule(served, *word));
    BufferObject &destination = served.buffer(2);
    // The constant sits opposite the image: parameter 1 when the first operand is an image,
    // otherwise parameter 0, which also holds a fill's value. For two images, or for an image
    // alone, the row's function doesn't use it.
    const double constant = served.number(word->firstIsImage() ? 1 : 0);
    // Narrowing comes before the row's function runs, so shortcuts that compare with 0 or 1 see
    // the value as the destination's type holds it.
    word->run({destination, word->firstIsImage() ? &served.buffer(0) : nullptr,
               word->secondIsImage() ? &served.buffer(1) : nullptr,
               word->hasConstant() ? narrowConstant(destination.type(), constant) : constant,
               (operation & PIM_SATURATE) != 0 ? Saturation::On : Saturation::Off, served.context().checking});
}
