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
 */
#define PIM_SATURATE 0x2000u

/* Both operands are images. */
#define PIM_ADD 0x0u   /* a + b (s) */
#define PIM_SUB 0x1u   /* a - b (s) */
#define PIM_MUL 0x100u /* a x b (s) */
#define PIM_AND 0x17u  /* a AND b, bit by bit */
#define PIM_OR 0x16u
#define PIM_XOR 0x18u
#define PIM_NAND 0x1Au /* NOT (a AND b) */
#define PIM_NOR 0x19u  /* NOT (a OR b) */
#define PIM_XNOR 0x1Bu /* NOT (a XOR b) */

/* a is an image, b a constant. The constant is first cut down to the destination's pixel type: 2.7 acts as 2, and 300
 * as 44 with an unsigned 8-bit destination. */
#define PIM_ADD_CONST 0x8000u /* a + b (s) */
#define PIM_SUB_CONST 0x8001u /* a - b (s) */
#define PIM_MUL_CONST 0x8100u /* a x b (s) */
#define PIM_DIV_CONST 0x8101u /* a / b; b must not be 0 */
#define PIM_AND_CONST 0x8017u /* a AND b, bit by bit */
#define PIM_OR_CONST 0x8016u
#define PIM_XOR_CONST 0x8018u
#define PIM_NAND_CONST 0x801Au
#define PIM_NOR_CONST 0x8019u
#define PIM_XNOR_CONST 0x801Bu

/* a is a constant, cut down in the same way, b an image. */
#define PIM_CONST_SUB 0x800Au /* a - b (s) */

/* a is an image, b is ignored. */
#define PIM_CONVERT 0x2u /* a, clamped to the destination's type */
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

/* Makes an image of two values: all ones (255, 65535, -1; 1.0 in a float image, 1 in a 1-bit one) where a pixel meets
 * the condition, else 0. The limits are first cut down to 8- and 16-bit sources: 300 acts as 44. PIM_DEFAULT as the
 * condition is PIM_GREATER_OR_EQUAL. PIM_DEFAULT as a limit that the condition looks at is the automatic threshold,
 * which separates the dark pixels from the bright ones. Where source and destination have three bands, each has a
 * threshold of its own; else that of the first serves all.
 *
 * Returns the low limit as the caller gave it; without a destination (0) the one that would be used, rounded: so
 * PimBinarize(image, 0, PIM_DEFAULT, PIM_DEFAULT, 0) returns the automatic threshold. */
int32_t PimBinarize(CoreIdentifier source, CoreIdentifier destination, int32_t condition, double low, double high);
void PimBinarizeUnpack(struct CallObject *call);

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

/* --- Results: where measurements put their numbers -----------------------------------------------------------------
 *
 * A measurement writes into a result object, from which the numbers are read as often as needed. It replaces what the
 * result held before.
 */

/* Kinds of results, and what their entries are. For float images take the kinds with FLOAT, for all others those
 * without: projections and events come in the numbers of their image. */
#define PIM_HISTOGRAM_RESULT 0x2000u  /* entry v: the pixels of value v */
#define PIM_STAT_RESULT 0x1000u       /* the statistics of PimStat, however many entries are asked for */
#define PIM_PROJECTION_RESULT 0x4000u /* one sum for each column or row */
#define PIM_PROJECTION_RESULT_FLOAT 0xC0004000u
#define PIM_EXTREME_RESULT 0x10000u /* the values of PimFindExtreme, the smaller one first */
#define PIM_EXTREME_RESULT_FLOAT 0xC0010000u
#define PIM_EVENT_RESULT 0x8000u /* room for so many events */
#define PIM_EVENT_RESULT_FLOAT 0xC0008000u
#define PIM_DIFFERENCE_RESULT 0x20000u /* one entry: the number of pixels that differ */

/* Makes a result of that kind with so many entries. The default system is the host. Returns its identifier, or 0, and
 * writes it to `result` unless that is null. */
CoreIdentifier PimAllocResult(CoreIdentifier system, int32_t entries, uint32_t kind, CoreIdentifier *result);
void PimAllocResultUnpack(struct CallObject *call);

/* What to read: of statistics one of the PIM_STAT names below, of events one of these, of all other results the
 * entries. */
#define PIM_ENTRIES 0x0u
#define PIM_EVENT_COUNT 0x5u /* how many were found; a single number */
#define PIM_EVENT_X 0x3400u
#define PIM_EVENT_Y 0x4400u
#define PIM_EVENT_VALUE 0x0u

/* Plus the form in which the numbers are wanted. Without one, statistics are doubles; all other entries are 32-bit
 * integers or, of the FLOAT kinds, floats. */
#define PIM_AS_INT32 0x40000u
#define PIM_AS_FLOAT 0x80000u
#define PIM_AS_DOUBLE 0x100000u

/* Reads all values of that sort into an array. With a null array the read is put off: the next PimGetResult with an
 * array reads what was put off before, in that order and without gaps, and then its own values. */
void PimGetResult(CoreIdentifier result, uint32_t what, void *values);
void PimGetResultUnpack(struct CallObject *call);

/* The same for `count` values from the one numbered `first`, counted from 0. Its reads are put off on their own. */
void PimGetResult1d(CoreIdentifier result, int32_t first, int32_t count, uint32_t what, void *values);
void PimGetResult1dUnpack(struct CallObject *call);

/* Frees a result. */
void PimFree(CoreIdentifier object);
void PimFreeUnpack(struct CallObject *call);

/* --- Measurement: of images with one band --------------------------------------------------------------------------
 *
 * A 1-bit image counts as 0 and 1.
 */

/* Counts the pixels of each value. Negative values count as the unsigned numbers with the same bits (-1 of an 8-bit
 * image as 255), floats without their fraction. Values without an entry are left out. */
void PimHistogram(CoreIdentifier image, CoreIdentifier histogram);
void PimHistogramUnpack(struct CallObject *call);

/* What PimStat measures: one of these, or several joined with |. */
#define PIM_STAT_COUNT 0x3F1u /* the number of pixels; always there */
#define PIM_STAT_MINIMUM 0x2000000u
#define PIM_STAT_MAXIMUM 0x4000000u
#define PIM_STAT_MINIMUM_ABS 0x200000u /* of the absolute values */
#define PIM_STAT_MAXIMUM_ABS 0x800000u
#define PIM_STAT_SUM 0x4000u
#define PIM_STAT_SUM_ABS 0x8u
#define PIM_STAT_SUM_OF_SQUARES 0x400u
#define PIM_STAT_MEAN 0x8000000u
#define PIM_STAT_STANDARD_DEVIATION 0x10000000u
#define PIM_STAT_ALL 0x40000000u /* on its own */

/* The smallest or largest pixel, or both; with ABS the smallest or largest absolute value. */
#define PIM_FIND_MAXIMUM 1
#define PIM_FIND_MINIMUM 2
#define PIM_FIND_BOTH 3 /* two entries */
#define PIM_FIND_MINIMUM_ABS 4
#define PIM_FIND_MAXIMUM_ABS 5
#define PIM_FIND_BOTH_ABS 9

void PimFindExtreme(CoreIdentifier image, CoreIdentifier extremes, int32_t which);
void PimFindExtremeUnpack(struct CallObject *call);

/* --- Histogram equalisation --------------------------------------------------------------------------------------- */

/* How the grey levels are distributed in the end. `min` and `max` are the lowest and the highest of them; levels beside
 * them keep their values. Those that take an `alpha` go up to the highest level of the pixel type, whatever `max`. */
#define PIM_EQUALIZE_UNIFORM 1     /* evenly */
#define PIM_EQUALIZE_EXPONENTIAL 2 /* the brighter the fewer, 1 / alpha above min on average */
#define PIM_EQUALIZE_RAYLEIGH 3    /* most of them at min + alpha */
#define PIM_EQUALIZE_CUBE_ROOTS 4  /* hyperbolic: their cube roots evenly */
#define PIM_EQUALIZE_LOGARITHMS 5  /* hyperbolic: their logarithms evenly; min must be above 0 to change anything */

/* Remaps the grey levels of each band. A destination of the kind CORE_LOOK_UP_TABLE gets the table for PimLutMap
 * instead. Signed pixels count as the unsigned ones with the same bits (-1 as 255 or 65535), floats without their
 * fractions; for 32-bit images it takes memory for two tables up to their highest level. No image may be 1-bit. */
void PimHistogramEqualize(CoreIdentifier source, CoreIdentifier destination, int32_t distribution, double alpha,
                          double min, double max);
void PimHistogramEqualizeUnpack(struct CallObject *call);

/* --- Labels: every connected region of an image gets its own number ---------------------------------------------- */

/* Which pixels touch. */
#define PIM_FOUR_NEIGHBOURS 0x10u  /* those that share a side */
#define PIM_EIGHT_NEIGHBOURS 0x20u /* those that share a corner, too */

/* Which pixels make up the regions: one of these is added to the word above. */
#define PIM_LABEL_NONZERO 0x200u /* all but 0 */
#define PIM_LABEL_MARKED 0x1000u /* those with all bits set (255, 65535, -1); the others keep their values */

/* Numbers the connected regions of the source from 1 and writes each region's number into its pixels; the rest is 0.
 * PIM_DEFAULT stands for PIM_EIGHT_NEIGHBOURS | PIM_LABEL_NONZERO. An 8-bit destination takes up to 254 regions, a
 * 16-bit one up to 65534; with more the error is (30, 1), and those that go beyond share the highest number. Regions
 * are numbered in the order of their first pixels, row by row. PIM_LABEL_MARKED acts like PIM_LABEL_NONZERO on float
 * images and when source and destination differ in depth. */
void PimLabel(CoreIdentifier source, CoreIdentifier destination, uint32_t control);
void PimLabelUnpack(struct CallObject *call);

#if defined(__cplusplus)
}
#endif

#endif
