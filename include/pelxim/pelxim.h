/* The image-processing module PELXIM.
 *
 * Images are made and freed with <pelx/pelx.h>. An operation reads its sources and writes its destination over their
 * common area, band by band; any pixel types may meet in one call, and an image may be source and destination at once.
 * An operation that can't run leaves its destination as it was and an error for CoreGetError.
 */
#ifndef PELXIM_PELXIM_H
#define PELXIM_PELXIM_H

#include <pelx/pelx.h>

#if defined(__cplusplus)
extern "C" {
#endif

/* Each operation is a pair: the function that an application calls, and the same name with Unpack, which the core calls
 * with the message that the first one sends. Applications don't call the second. */
struct CallObject;

#define PIM_DEFAULT 0x10000000u /* in place of a word that an operation lets choose: its usual value */

/* --- Arithmetic: destination = a (operation) b --------------------------------------------------------------------
 *
 * Results that the destination can't hold wrap around, or are clamped when PIM_SATURATE is added to one of the words
 * marked (s). Divisions truncate toward zero. With a float image among the three, the operation computes in single
 * precision. A 1-bit image counts as 0 and 1.
 *
 * The divisions marked (f) give fixed-point numbers: they shift a left before they divide it, by 16 bits for a 32-bit
 * destination and by 8 for others, so that 1 / 2 is 128. They take no float images and no 1-bit destination.
 *
 * A division by a pixel of 0 gives 0 or all ones, in float images infinity, NaN or -1.
 */
#define PIM_SATURATE 0x2000u

/* Both operands are images. */
#define PIM_ADD 0x0u            /* a + b (s) */
#define PIM_SUB 0x1u            /* a - b (s) */
#define PIM_MUL 0x100u          /* a x b (s) */
#define PIM_ABS_DIFF 0x11u      /* |a - b| (s) */
#define PIM_DIV 0x101u          /* a / b */
#define PIM_DIV_SHIFTED 0x4101u /* a / b (f) */
#define PIM_MIN 0x2000000u      /* the smaller of a and b */
#define PIM_MAX 0x4000000u      /* the larger of a and b */
#define PIM_AND 0x17u           /* a AND b, bit by bit */
#define PIM_OR 0x16u
#define PIM_XOR 0x18u
#define PIM_NAND 0x1Au /* NOT (a AND b) */
#define PIM_NOR 0x19u  /* NOT (a OR b) */
#define PIM_XNOR 0x1Bu /* NOT (a XOR b) */

/* a is an image, b a constant. The constant is first cut down to the destination's pixel type: 2.7 acts as 2, and 300
 * as 44 with an unsigned 8-bit destination. */
#define PIM_ADD_CONST 0x8000u         /* a + b (s) */
#define PIM_SUB_CONST 0x8001u         /* a - b (s) */
#define PIM_MUL_CONST 0x8100u         /* a x b (s) */
#define PIM_DIV_CONST 0x8101u         /* a / b; b must not be 0 */
#define PIM_DIV_CONST_SHIFTED 0xC101u /* a / b (f); a b of 0 gives all ones */
#define PIM_MIN_CONST 0x2008000u      /* the smaller of a and b */
#define PIM_MAX_CONST 0x4008000u      /* the larger of a and b */
#define PIM_AND_CONST 0x8017u         /* a AND b, bit by bit */
#define PIM_OR_CONST 0x8016u
#define PIM_XOR_CONST 0x8018u
#define PIM_NAND_CONST 0x801Au
#define PIM_NOR_CONST 0x8019u
#define PIM_XNOR_CONST 0x801Bu

/* a is a constant, cut down in the same way, b an image. */
#define PIM_CONST_SUB 0x800Au         /* a - b (s) */
#define PIM_CONST_DIV 0x8102u         /* a / b */
#define PIM_CONST_DIV_SHIFTED 0xC102u /* a / b (f) */

/* a is an image, b is ignored. */
#define PIM_CONVERT 0x2u /* a, clamped to the destination's type */
#define PIM_ABS 0xCu     /* |a| */
#define PIM_NOT 0x14u    /* every bit of a inverted */
#define PIM_NEG 0x23u    /* 0 - a */

/* a is a constant, b is ignored. */
#define PIM_FILL 0x8002u /* a in every pixel */

/* An image operand is its identifier, written as a number: PimArith(image, 10, result, PIM_ADD_CONST). */
void PimArith(double a, double b, CoreIdentifier destination, uint32_t operation);
void PimArithUnpack(struct CallObject *call);

/* --- Arithmetic with several operands ------------------------------------------------------------------------------
 *
 * Each operation ends with a division by a power of two: 0.25, 0.5, 1, 2, 4, ... It gives the exact value, rounded to
 * an integer unless an image is float; add PIM_SATURATE to clamp results that the destination can't hold instead of
 * wrapping them around. Integer images cut the fractions off the other constants: 2.7 acts as 2. No image may be 1-bit,
 * and the sources must be all signed or all unsigned, unless one of them is float.
 */
#define PIM_DIFFERENCE_TIMES 0x0u /* (image1 - image2) x image3 / constant4 */
#define PIM_BLEND 0x1u            /* image3 + (image1 - image3) / constant2 */
#define PIM_SCALE_OFFSET 0x2u     /* (image1 x constant2 + constant3) / constant4 */
#define PIM_WEIGHTED_SUM 0x4u     /* (image1 x constant2 + image3 x constant4) / constant5 */

/* `operand1` to `operand5` are what the operation's formula names, each an image's identifier or a constant; operands
 * that it doesn't name are ignored. `flag` must be PIM_DEFAULT. */
void PimArithMultiple(double operand1, double operand2, double operand3, double operand4, double operand5,
                      CoreIdentifier destination, uint32_t operation, uint32_t flag);
void PimArithMultipleUnpack(struct CallObject *call);

/* --- Point operations and scaling ----------------------------------------------------------------------------------
 *
 * Results are rounded and clamped to the destination's type, but for those of PimShift.
 */

/* Conditions on a pixel v, with the limits low and high. All but the first two look at low alone. */
#define PIM_IN_RANGE 1     /* low <= v <= high */
#define PIM_OUT_OF_RANGE 2 /* v < low or v > high */
#define PIM_EQUAL 3
#define PIM_NOT_EQUAL 4
#define PIM_GREATER 5
#define PIM_LESS 6
#define PIM_GREATER_OR_EQUAL 7
#define PIM_LESS_OR_EQUAL 8

/* Replaces the pixels that meet the condition by writeLow, and copies the others. Only PIM_OUT_OF_RANGE uses writeHigh:
 * for the pixels above the range. So PimClip(a, b, PIM_OUT_OF_RANGE, 10, 99, 10, 99) limits pixels to 10 .. 99. */
void PimClip(CoreIdentifier source, CoreIdentifier destination, int32_t condition, double low, double high,
             double writeLow, double writeHigh);
void PimClipUnpack(struct CallObject *call);

/* destination = table[source]. The table is a buffer of the kind CORE_LOOK_UP_TABLE, of any pixel type; pixels beyond
 * it take its last entry. A signed pixel counts as the unsigned one with the same bits: -1 looks up entry 255 or 65535.
 */
void PimLutMap(CoreIdentifier source, CoreIdentifier destination, CoreIdentifier table);
void PimLutMapUnpack(struct CallObject *call);

/* destination = source x 2^count: shifts the bits of every pixel to the left, or to the right when count is below 0.
 * Of results that the destination can't hold the low bits stay. Of float pixels the integer part is shifted. */
void PimShift(CoreIdentifier source, CoreIdentifier destination, int32_t count);
void PimShiftUnpack(struct CallObject *call);

/* How PimResize finds the value of a pixel: one of these, or PIM_DEFAULT, which is PIM_NEAREST alone. */
#define PIM_NEAREST 0x40u /* the nearest pixel of the source */
#define PIM_BILINEAR 0x8u /* between the nearest 2 x 2 */
#define PIM_BICUBIC 0x10u /* between the nearest 4 x 4 */
#define PIM_AVERAGE 0x20u /* the average of all that it covers; scales are at most 1 */
#define PIM_BEST 0x4u     /* in each direction PIM_AVERAGE to shrink the image, PIM_BICUBIC to enlarge it */

#define PIM_CLEAR_OUTSIDE 0x80u /* may be added: clears the destination beyond the scaled source; else it stays */

#define PIM_FIT (-1.0) /* as a scale: what makes the source as large as the destination */

/* Scales the source into the destination, from its top left corner on: 0.5 halves, 2 doubles the size. */
void PimResize(CoreIdentifier source, CoreIdentifier destination, double scaleX, double scaleY, uint32_t mode);
void PimResizeUnpack(struct CallObject *call);

#if defined(__cplusplus)
}
#endif

#endif
