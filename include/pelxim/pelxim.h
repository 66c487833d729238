/* The image-processing module PELXIM.
 *
 * Images are made and freed with <pelx/pelx.h>. Unless it says otherwise, an operation reads its sources and writes its
 * destination over their common area, band by band, and any pixel types may meet in one call. It reaches the bands that
 * all images have, so a mask of one band changes only the first one of a colour image; constants reach all. (Scaling,
 * rotation and warps write wherever in the destination pixels arrive, floods and frames take 8 and 16 bits.) An image
 * may be source and destination at once. An operation that can't run leaves its destination as it was and an error for
 * CoreGetError; only where memory runs out on the way, or labels in a later band, may a part of it be done. Area
 * filters of grey images, watersheds, zones of influence and local thresholds take less than about 2^31 pixels,
 * whatever memory there is.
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

#define PIM_DEFAULT 0x10000000u /* stands, alone, for the usual word, where an operation names one */

/* --- Arithmetic: destination = a (operation) b --------------------------------------------------------------------
 *
 * Results that the destination can't hold wrap around, or are clamped when PIM_SATURATE is added to one of the words
 * marked (s). Divisions truncate toward zero. With a float image among the three, the operation computes in single
 * precision; an integer destination loses the fractions. A 1-bit image counts as 0 and 1, but for AND to XNOR and NOT,
 * beside deeper images, as 0 and all ones.
 *
 * Two 32-bit images of different signs, or a signed narrower image beside an unsigned 32-bit one, are compared and
 * divided as unsigned numbers: -1 is larger than 5.
 *
 * The divisions marked (f) give fixed-point numbers: they shift a left before they divide it, by 16 bits for a 32-bit
 * destination and by 8 for others, so that 1 / 2 is 128, and 1 / 1 is 256: more than 8 bits can hold. They take no
 * float images and no 1-bit destination.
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
#define PIM_CONVERT 0x2u /* a, clamped to the destination's type; CoreBufCopy rounds, too */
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
 * Each operation ends with a division by a power of two: 0.25, 0.5, 1, 2, 4, ... It gives the exact value, but without
 * its fraction unless an image is float: 3 / 4 gives 0, and -3 / 2 gives -2 or -1, depending on types, sizes and
 * PIM_SATURATE. Add PIM_SATURATE to clamp results that the destination can't hold instead of wrapping them around.
 * Integer images cut the fractions off the other constants, too: 2.7 acts as 2. No image may be 1-bit, and the sources
 * must be all signed or all unsigned, unless one of them is float.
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
 * the condition, else 0. Finite limits are first cut down to 8- and 16-bit sources: 300 acts as 44. PIM_DEFAULT as the
 * condition is PIM_GREATER_OR_EQUAL. PIM_DEFAULT as a limit that the condition looks at is the automatic threshold: the
 * valley between the two peaks of the histogram. Without two peaks it means nothing: an empty scene can be all bright.
 * Nor does a background that is saturated or masked make a peak: pixels in the lowest and the highest level of the type
 * count as badly exposed. Give the limit then, or the parts may be cut in two. Where source and destination have three
 * bands, each has a threshold of its own; else that of the first serves all.
 *
 * Returns the low limit as the caller gave it; without a destination (0) the one that would be used, rounded: so
 * PimBinarize(image, 0, PIM_DEFAULT, PIM_DEFAULT, 0) returns the automatic threshold. From 2^31 on it comes as a
 * negative number. */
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

/* How PimResize finds the value of a pixel: one of these, or PIM_DEFAULT, which is PIM_NEAREST. */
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

/* --- Colour --------------------------------------------------------------------------------------------------------
 *
 * Results are rounded and clamped to the destination's range (CORE_LOWEST and CORE_HIGHEST in <pelx/pelx.h>).
 */

/* Hue, saturation and lightness are fractions of the highest value that a pixel may have, in float images numbers from
 * 0 to 1; for colours, the source's range tells what full brightness is. The hue goes round the circle from red over
 * green and blue back to red, in steps of a turn / (highest value + 1) (1/256 in an 8-bit image). Grey has the hue 0
 * and the saturation 0. */
#define PIM_RGB_TO_HSL 1u
#define PIM_RGB_TO_HSL_APART 0x1001u /* the same, but an error where source and destination are the same image */
#define PIM_HSL_TO_RGB 3u
#define PIM_RGB_TO_HUE 5u        /* the hue alone, into the first band */
#define PIM_RGB_TO_LIGHTNESS 6u  /* the lightness alone, into the first band */
#define PIM_TO_LIGHTNESS 0x1006u /* the same, also of an image with one band, which stands for all three colours */

#define PIM_RGB_TO_LUMINANCE 2u /* 0.299 red + 0.587 green + 0.114 blue: a grey image, as the eye sees it */
#define PIM_GREY_TO_RGB 4u      /* three equal bands */

/* Added to the identifier of a buffer of the kind CORE_MATRIX with 3 rows, or 1 for a destination of one band: row k
 * gives band k of the destination. Its entries are the weights of the source's first three bands and, in a fourth
 * column, what is added. A source of one band stands for all three. Between integer images of up to 16 bits, a result
 * can differ by one from the exact sum. */
#define PIM_MATRIX 0x40000000u

/* Converts the colours of an image. PIM_DEFAULT is PIM_RGB_TO_LUMINANCE from three bands into one, PIM_GREY_TO_RGB from
 * one into three, else a copy. */
void PimConvert(CoreIdentifier source, CoreIdentifier destination, uint32_t conversion);
void PimConvertUnpack(struct CallObject *call);

/* --- Flips, deinterlacing and graphs ------------------------------------------------------------------------------ */

#define PIM_FLIP_TOP_BOTTOM 1u /* the last row comes first */
#define PIM_FLIP_LEFT_RIGHT 2u /* the last column comes first */

/* Mirrors the common area of two images, or an image in place. Of values that the destination can't hold the low bits
 * stay. `control` must be PIM_DEFAULT. */
void PimFlip(CoreIdentifier source, CoreIdentifier destination, uint32_t operation, uint32_t control);
void PimFlipUnpack(struct CallObject *call);

/* Rebuilds full frames from those of an interlaced camera, whose even and odd rows (field 1 and field 2) were taken at
 * two moments. The sources are consecutive frames; each gives one destination, or two where it is split. `context` is
 * one of PIM_DEINTERLACE_CONTEXT, whose settings (below) tell how. All frames have one size, the sources one pixel type
 * of 8 or 16 bits, and so have the destinations; of values that these can't hold the low bits stay. Frames may be their
 * own destinations. `control` must be PIM_DEFAULT. */
void PimDeinterlace(CoreIdentifier context, const CoreIdentifier *sources, const CoreIdentifier *destinations,
                    int32_t sourceCount, int32_t destinationCount, uint32_t control);
void PimDeinterlaceUnpack(struct CallObject *call);

/* What PimDraw draws. */
#define PIM_DRAW_GRAPH 0x1000000u
/* With it one of these: */
#define PIM_DRAW_ALONG_X 0x20u /* one point for each column of the destination, the position is its row */
#define PIM_DRAW_ALONG_Y 0x10u /* one point for each row, the position is its column; the default */
/* and one of these: */
#define PIM_DRAW_DOTS 0x40u  /* squares */
#define PIM_DRAW_LINES 0x80u /* joined points; the default */

/* Draws a row of an image into another image as a graph: pixel i of the row is the position of point i, and the highest
 * value that it can hold says that there is no such point. So the positions of PimLocatePeak1d can be drawn as they
 * are; `format` is the PIM_FRACTION_BITS that they were made with, PIM_DEFAULT for whole pixels. `positions` has 8 or
 * 16 bits, unsigned. Dots are squares of `size` pixels; lines join the points, also across missing ones, by one run of
 * `size` pixels in each column (or row). All images have one band.
 *
 * The graph has the drawing value of a graphics context (PIM_DEFAULT: CORE_DEFAULT_GRAPHICS). With that one `colours`
 * may name an image, else it is 0: the same row of it holds the value of each point; lines take the mean of their ends.
 */
void PimDraw(CoreIdentifier graphics, CoreIdentifier positions, CoreIdentifier colours, CoreIdentifier destination,
             uint32_t operation, double row, double size, uint32_t format);
void PimDrawUnpack(struct CallObject *call);

/* --- Histogram equalisation --------------------------------------------------------------------------------------- */

/* How the grey levels are distributed in the end. `min` and `max` are the lowest and the highest of them; levels beside
 * them keep their values. Those that take an `alpha` go up to the highest level of the pixel type, whatever `max`. */
#define PIM_EQUALIZE_UNIFORM 1     /* evenly */
#define PIM_EQUALIZE_EXPONENTIAL 2 /* the brighter the fewer, 1 / alpha above min on average */
#define PIM_EQUALIZE_RAYLEIGH 3    /* most of them at min + alpha */
#define PIM_EQUALIZE_CUBE_ROOTS 4  /* hyperbolic: their cube roots evenly */
#define PIM_EQUALIZE_LOGARITHMS 5  /* hyperbolic: their logarithms evenly; min must be above 0 to change anything */

/* Remaps the grey levels of each band. A destination of the kind CORE_LOOK_UP_TABLE and of the image's type gets the
 * table for PimLutMap instead. Signed pixels count as the unsigned ones with the same bits (-1 as 255 or 65535), floats
 * without their fractions. No image may be 1-bit. */
void PimHistogramEqualize(CoreIdentifier source, CoreIdentifier destination, int32_t distribution, double alpha,
                          double min, double max);
void PimHistogramEqualizeUnpack(struct CallObject *call);

/* --- Convolution: every pixel becomes a weighted sum of those around it ------------------------------------------- */

/* Predefined filters of 3 x 3 pixels. Around a view lie the pixels of its parent; the nearest pixel stands for those
 * beyond the outermost image. Results are clamped to the destination's type; sums of 32-bit integers wrap around. */
#define PIM_SMOOTH 0x80100000u          /* weights 1 2 1, 2 4 2, 1 2 1, divided by 16 */
#define PIM_LAPLACIAN_4 0x80100001u     /* 4 times the pixel minus its 4 neighbours */
#define PIM_LAPLACIAN_8 0x80100002u     /* 8 times the pixel minus its 8 neighbours */
#define PIM_SHARPEN_8 0x80100003u       /* the pixel plus PIM_LAPLACIAN_8 */
#define PIM_SHARPEN_4 0x80100004u       /* the pixel plus PIM_LAPLACIAN_4 */
#define PIM_HORIZONTAL_EDGE 0x80100005u /* twice the difference of 3 pixels above and 3 below, without its sign */
#define PIM_VERTICAL_EDGE 0x80100006u   /* the same of 3 to the left and 3 to the right */
#define PIM_SOBEL 0x80100007u    /* gradient: half the sum of both differences, in which the middle counts twice */
#define PIM_PREWITT 0x80100008u  /* the same, the middle counts once */
#define PIM_GRADIENT 0x80100100u /* the same; add how often the middle counts, 0 to 255 */

/* May be added to them: nothing beyond the source is read, and the outermost pixels of the destination stay. */
#define PIM_INSIDE 0x40000000u
#define PIM_ANY_BORDER 0x40000u /* the border doesn't matter: whatever is fastest, now like PIM_INSIDE */

/* Recursive filters smooth an image, or compute derivatives of the smoothed image, at any smoothness in the same time.
 * Their words are the sum of a family, a smoothness and an operation: PIM_SECOND_ORDER + PIM_SMOOTHNESS(70) + PIM_DX.
 * Images have at least 3 x 3 pixels; nothing beyond them is read. One NaN or infinite pixel spoils the whole result.
 *
 * Results fill the range of the destination's type, as those of an 8-bit image fill 8 bits: so smooth 8-bit images into
 * 8-bit ones. Wider sources count with the highest 8 bits that they use. A 16-bit image of 1000 everywhere is 64000
 * when smoothed, and a float image of 100 is 25600: float results are scaled to 16 bits. At a step from black to white,
 * PIM_DX and PIM_DY reach the ends of their range, other derivatives don't. Where a type has no sign, the middle of its
 * range stands for their 0; absolute ones and magnitudes begin at the lowest value of every type, in float images at 0.
 *
 * In a smoothed image a pixel of 0 becomes that lowest value, too. But if the source has negative pixels, it comes to
 * the middle of the range, in a float image to 32768; between signed integer images it always does.
 */
/* Weights fall exponentially from the pixel on: faster, exact on flat areas. Pixels at the left and the upper border
 * weigh more than those at the other two: at smoothness 50 a line of 200 keeps 133 there and 100 here. */
#define PIM_FIRST_ORDER 0x90100000u
#define PIM_SECOND_ORDER 0xA0100000u /* weights are rounder, much like a Gaussian's: better derivatives */

/* 0 (hardly any) to 100. At 50, 90 and 100 a point spreads with a standard deviation of 2.0, 7.1 and 13.4 pixels, by a
 * filter of the second order 1.4, 5.0 and 9.5. */
#define PIM_SMOOTHNESS(n) ((uint32_t)(n) << 8)

#define PIM_SMOOTHED 0x00u
#define PIM_MINUS_LAPLACIAN 0x01u /* half the sum of PIM_DXX and PIM_DYY, with the opposite sign */
#define PIM_SHARPENED 0x03u       /* PIM_SMOOTHED minus half the Laplacian */
#define PIM_ABSOLUTE_DY 0x05u     /* PIM_DY without its sign */
#define PIM_ABSOLUTE_DX 0x06u
#define PIM_GRADIENT_MAGNITUDE 0x07u /* how steep the image is; for three bands into one, all of them together */
#define PIM_GRADIENT_SQUARED 0x09u   /* its square in the same range; for three bands into one, half of that */
#define PIM_DX 0x0Au                 /* the derivative to the right: positive where it gets brighter */
#define PIM_DY 0x0Bu                 /* the same downwards */
#define PIM_DXX 0x0Cu
#define PIM_DYY 0x0Du
#define PIM_DXY 0x0Eu

/* A kernel buffer can stand for a recursive filter, too: give it a CORE_KERNEL_KIND. Unless its approximation is
 * CORE_OFF, it is sampled. This makes the value of its CORE_KERNEL_OPERATION. */
#define PIM_KERNEL_OPERATION(operation) ((int32_t)(0x80100000u + (operation)))

/* Applies one of these filters, or a kernel: a buffer of the kind CORE_KERNEL with coefficients of any pixel type,
 * which are applied as they stand, not mirrored. CoreBufControlNeighborhood tells what becomes of sums and border;
 * PIM_INSIDE is for the predefined filters only. Images are at least as large as the kernel. Whole numbers with a
 * CORE_KERNEL_FACTOR are mostly several times as fast as coefficients with fractions, large ones up to a hundred times.
 * Quotients are rounded toward zero, those by a power of two down, unless a 32-bit image or kernel takes part or, by
 * the source's range, sums can leave 32 bits. With a float image or kernel, results have single precision; integer
 * destinations cut their fractions off. */
void PimConvolve(CoreIdentifier source, CoreIdentifier destination, uint32_t kernel);
void PimConvolveUnpack(struct CallObject *call);

/* Moves an image to the right and down, or to the left and up by negative distances, in steps of 1/16 pixel. Values
 * between pixels are interpolated and clamped to the destination's type; integer images cut their fractions off, which
 * PimRotate rounds. Where no pixel arrives, the destination stays. The mode is PIM_BILINEAR, for which PIM_DEFAULT may
 * stand; around a view, the pixels of its parent move, too, unless PIM_INSIDE or PIM_ANY_BORDER is added, or
 * PIM_CLEAR_OUTSIDE, which sets the rest of the destination to 0. */
void PimTranslate(CoreIdentifier source, CoreIdentifier destination, double displacementX, double displacementY,
                  uint32_t mode);
void PimTranslateUnpack(struct CallObject *call);

/* --- Edges: how much an image changes, and in which direction ----------------------------------------------------- */

/* How PimEdgeDetect finds angles and magnitudes: one word for each. PIM_DEFAULT stands for both fast ones, and a word
 * of one sort alone for both of that sort. */
#define PIM_FAST_ANGLE 0x4u       /* within half a degree, in 8-bit images within 3 units */
#define PIM_EXACT_ANGLE 0x10u     /* the nearest unit, or the one beside it */
#define PIM_FAST_MAGNITUDE 0x8u   /* half the sum of both differences, as PIM_SOBEL */
#define PIM_EXACT_MAGNITUDE 0x40u /* the length of the gradient: the root of the sum of their squares */

#define PIM_MARK_NO_EDGE 0x80u /* may be added: see the threshold */

/* Finds the edges of the source with PIM_SOBEL, the only kernel, to which PIM_INSIDE or PIM_ANY_BORDER may be added.
 * Either result may be 0. Magnitudes are rounded and clamped to their image's type. Between integer images gradients
 * wrap around where 32-bit pixels differ by 2^29 or more.
 *
 * An angle tells where the image gets brighter: 0 is to the right, a quarter turn is up. A turn has 256 units in 8-bit
 * images, 65536 in 16-bit and 2^32 in 32-bit ones, which signed images count from minus half a turn; float images hold
 * degrees from 0 to 360.
 *
 * Angles of edges whose magnitude is below the threshold mean nothing. With PIM_MARK_NO_EDGE they hold the highest
 * value of their type, which no edge has then, and so do pixels that PIM_INSIDE leaves out; else they hold whatever is
 * fastest. With a threshold of 0 or less every pixel is an edge, and what PIM_INSIDE leaves out stays as it was. */
void PimEdgeDetect(CoreIdentifier source, CoreIdentifier magnitude, CoreIdentifier angle, uint32_t kernel,
                   uint32_t control, int32_t threshold);
void PimEdgeDetectUnpack(struct CallObject *call);

/* --- Morphology and rank filters: every pixel becomes one of those around it ----------------------------------------
 *
 * In float images NaN marks missing pixels. With PIM_GREY a NaN takes no part, and comes out only where there is
 * nothing else; thinning, thickening and area filters leave it where it is. Of results that the destination can't hold
 * the low bits stay.
 */

/* How the pixels are seen: */
#define PIM_GREY 0x200u    /* as numbers; 1-bit pixels count as 0 and 1 */
#define PIM_BINARY 0x1000u /* as 0 and all others; results are 0 and all ones, like those of PimBinarize */

/* Erosion: every pixel becomes the darkest of the 3 x 3 around it; bright areas shrink by a pixel on each side. So many
 * times; 0 copies and clamps, in the next three as well. Pixels outside the image, or around a view, take no part.
 * Images have 3 x 3 pixels or more. */
void PimErode(CoreIdentifier source, CoreIdentifier destination, int32_t iterations, uint32_t mode);
void PimErodeUnpack(struct CallObject *call);

/* Dilation: the brightest; bright areas grow. */
void PimDilate(CoreIdentifier source, CoreIdentifier destination, int32_t iterations, uint32_t mode);
void PimDilateUnpack(struct CallObject *call);

/* So many erosions and then as many dilations: bright specks and bridges vanish, all else keeps its size. */
void PimOpen(CoreIdentifier source, CoreIdentifier destination, int32_t iterations, uint32_t mode);
void PimOpenUnpack(struct CallObject *call);

/* So many dilations and then as many erosions: the same for dark ones. */
void PimClose(CoreIdentifier source, CoreIdentifier destination, int32_t iterations, uint32_t mode);
void PimCloseUnpack(struct CallObject *call);

#define PIM_UNTIL_STABLE (-1) /* as a number of iterations: until one changes nothing */

/* Thinning: bright figures lose pixels from all sides until lines are left, their skeletons, which stay connected; a
 * given number of times, or with PIM_UNTIL_STABLE. 0 leaves the destination as it was. The modes give different
 * skeletons. With PIM_GREY all around the image counts as bright, so that a line along its border vanishes: leave a
 * dark margin of one pixel. With PIM_BINARY all around is dark, and such a line stays. Integer images below 3 x 3
 * pixels are copied. */
void PimThin(CoreIdentifier source, CoreIdentifier destination, int32_t iterations, uint32_t mode);
void PimThinUnpack(struct CallObject *call);

/* Thickening: bright figures grow without joining. With PIM_BINARY they may touch at corners in the end: label them
 * with PIM_FOUR_NEIGHBOURS. */
void PimThick(CoreIdentifier source, CoreIdentifier destination, int32_t iterations, uint32_t mode);
void PimThickUnpack(struct CallObject *call);

/* Elements: which pixels take part. Instead of one of these, a buffer of the kind CORE_STRUCTURING_ELEMENT says so: all
 * that lie under its entries but CORE_DONT_CARE, whatever else these hold (so pixels of its type must be able to hold
 * that). CoreBufControlNeighborhood tells where its centre lies and what becomes of the border. In a buffer with
 * several bands each has the entries for that band of the images, and the last one those for further bands. */
#define PIM_SQUARE_3 0x80100014u /* 3 x 3 */
#define PIM_CROSS_3 0x80100015u  /* the pixel and those that share a side with it */
#define PIM_SQUARE_5 0x8010001Eu /* 5 x 5 */

#define PIM_MEDIAN 0x10000 /* the rank in the middle; of an even number the lower one */

/* Every pixel becomes the one of that rank among those under the element: 1 is the darkest. Ranks beyond the number of
 * pixels are the brightest; 65536 is always the median. The median removes specks and leaves edges where they are.
 * PIM_INSIDE or PIM_ANY_BORDER may be added to the three elements above with PIM_GREY, but for ranks 1 and 9 of
 * PIM_SQUARE_3: these are an erosion and a dilation. With PIM_BINARY, an entry of 0 counts the pixels that are 0, any
 * other those that aren't; a pixel is set where, of n entries, n - rank + 1 or more count. PIM_DEFAULT as the mode is
 * PIM_GREY, with which large elements are fast on images of up to 8 bits only: 31 x 31 take 12 ms for each megapixel,
 * in 16 bits 344. */
void PimRank(CoreIdentifier source, CoreIdentifier destination, uint32_t element, int32_t rank, uint32_t mode);
void PimRankUnpack(struct CallObject *call);

/* What PimMorphic does with a structuring element: a buffer as above, whose entries are numbers. Entry (i, j) lies over
 * the pixel (x - centreX + i, y - centreY + j); it isn't mirrored. */
#define PIM_MORPHIC_ERODE 1  /* the lowest difference between a pixel and its entry */
#define PIM_MORPHIC_DILATE 2 /* the highest sum of a pixel and its entry */
#define PIM_MORPHIC_THIN 3   /* lowers a pixel to the highest under the 0 entries, if none under the others is lower */
#define PIM_MORPHIC_THICK 4  /* raises a pixel to the lowest under the others, if none under the 0 entries is higher */
#define PIM_HIT_OR_MISS 5    /* all ones where every pixel equals its entry, else 0 */
#define PIM_MATCH 6          /* how many pixels equal their entries */

/* Or without one: the element is PIM_SQUARE_3, or PIM_CROSS_3, with which pixels connect across their sides only, and
 * `count` is an area in pixels, at least 1. */
#define PIM_MORPHIC_AREA_OPEN 7  /* removes bright specks with fewer pixels than that, whatever their shape */
#define PIM_MORPHIC_AREA_CLOSE 8 /* removes dark ones: fills holes */

/* `count` is 0 or more: so often the first four run, and with 0 the destination stays as it was. PIM_HIT_OR_MISS and
 * PIM_MATCH run once; they cut their entries down to the source's type, and a NaN equals none. Sums and differences are
 * clamped to what the source's type holds (those of 32 bits wrap around); with CORE_KERNEL_SATURATION, what the
 * destination can't hold is clamped, too. With CORE_OVERSCAN_NONE the border keeps its old pixels, and every further
 * time they count for those beside them: so they creep inwards.
 *
 * With PIM_BINARY, and from a 1-bit source in any mode, an entry asks for a pixel that is 0 or one that isn't. Where
 * all entries get what they ask for, thickening sets a pixel and thinning clears it. Dilation sets one where any entry
 * does, erosion clears it where any doesn't. Pixels left and right of the image, or of a view, take no part in these
 * two, and with CORE_OVERSCAN_NONE, which leaves no pixel as it was here, those above and below neither. In the others,
 * entries over such pixels don't get what they ask for, but PIM_MATCH follows the border setting on all sides.
 * PIM_DEFAULT as the mode is PIM_GREY: with that, thinning only copies where an element has no 0 entries, and
 * thickening where it has no others. */
void PimMorphic(CoreIdentifier source, CoreIdentifier destination, uint32_t element, int32_t operation, int32_t count,
                uint32_t mode);
void PimMorphicUnpack(struct CallObject *call);

/* Every pixel becomes what a table holds for the 3 x 3 around it. The source counts as a 1-bit image; pixels outside it
 * count as 0. The table is a buffer of the kind CORE_LOOK_UP_TABLE with 512 entries. The bits of an index, from the
 * lowest: the neighbours counter-clockwise, beginning with the right one, and then the pixel itself. */
void PimConnectMap(CoreIdentifier source, CoreIdentifier destination, CoreIdentifier table);
void PimConnectMapUnpack(struct CallObject *call);

/* --- Frequency transforms ------------------------------------------------------------------------------------------
 *
 * A spectrum tells how strong each frequency is: element (u, v) is that one with u periods along the rows and v along
 * the columns. It is complex: one image holds the real parts, a second one the imaginary parts. These and the phases
 * have the opposite sign of what most libraries give, since the way forward uses e^(+2 pi i ...).
 *
 * Spectra are float images, or signed 32-bit ones that hold 512 times the value for images of up to 8 bits, 128 times
 * for 16 bits. That keeps 9 bits of fraction: an 8-bit image of up to 256 x 256 pixels comes back within one level, but
 * one of a few bright points loses up to 30 there; larger images lose more. Spectra of 32-bit images keep no fraction.
 * Through a float spectrum 8- and 16-bit images of any size come back. PIM_DCT brings 8-bit images back through both,
 * 16-bit ones through an integer spectrum within 0.25 % of their range. It also takes a signed 16-bit image into
 * another one, which holds 8 times the value: pixels up to 511 fit.
 */

/* What PimTransform does: */
#define PIM_FFT 1u                 /* the Fourier transform, the default; both sides must be powers of two */
#define PIM_DCT 2u                 /* the cosine transform of every block of 8 x 8 pixels */
#define PIM_FFT_SIGNED_PHASE 4u    /* as PIM_FFT, but phases lie from -180 to 180 degrees, not from -90 to 270 */
#define PIM_MAGNITUDE_AND_ANGLE 5u /* of vectors: no frequencies, see below */

/* In which direction: */
#define PIM_FORWARD 0x1u /* from pixels to frequencies, the default */
#define PIM_INVERSE 0x4u /* and back */

/* The spectrum is divided by the number of elements that it sums up. Without this word the way back does that: so both
 * ways have it, or neither. Integer spectra need it. PIM_DCT is orthonormal with it; without it coefficients are 8
 * times as large. */
#define PIM_NORMALIZED 0x2u

/* These may be added to the direction of a Fourier transform. PIM_CENTRED changes a single row or column only beside
 * PIM_ALONG_ROWS or PIM_ALONG_COLUMNS. With PIM_MAGNITUDE or PIM_PHASE the spectrum is float, and so is the result of
 * the way back. */
#define PIM_ALONG_ROWS 0x10u     /* each row for itself */
#define PIM_ALONG_COLUMNS 0x20u  /* each column for itself */
#define PIM_CENTRED 0x80u        /* frequency (0, 0) lies at (width / 2 - 1, height / 2 - 1) of the spectrum */
#define PIM_MAGNITUDE 0x100u     /* the first image of the spectrum holds magnitudes, */
#define PIM_PHASE 0x200u         /* the second one phases in degrees; the way back takes both or neither */
#define PIM_DISPLAY_SCALE 0x400u /* with PIM_MAGNITUDE: their logarithms, from 0 to 255 */

/* The first image of source and destination holds the real parts, the second one the imaginary parts. It may be 0: in
 * source2 where an image is transformed, in destination2 where only the real part of the way back is wanted. PIM_DCT
 * uses the first ones alone. With only one of PIM_MAGNITUDE and PIM_PHASE, the other image of the spectrum may be 0, or
 * gets its part of the complex numbers. Except with PIM_MAGNITUDE_AND_ANGLE, a source of one band serves each band of
 * destinations that have three.
 *
 * PIM_MAGNITUDE_AND_ANGLE takes images of any size, all float or none. The sources are the X and Y components of
 * vectors, Y pointing down; destination1 gets their lengths, destination2 their angles: 256 units make a turn in images
 * of every type, from the right counter-clockwise. When both results have one band, the vectors of three are combined,
 * as PIM_GRADIENT_MAGNITUDE does it for the edges of a colour image: their angle is an orientation, from 0 to 128; in
 * float images lengths are then 16 times as large, in others they may end at twice the largest component. Integer
 * lengths are rounded down: they may be 1 too small, or off by 1/400 of the largest component. */
void PimTransform(CoreIdentifier source1, CoreIdentifier source2, CoreIdentifier destination1,
                  CoreIdentifier destination2, uint32_t transform, uint32_t control);
void PimTransformUnpack(struct CallObject *call);

/* --- Rotation and warps: every pixel of the destination comes from somewhere in the source ------------------------
 *
 * The mode is PIM_NEAREST, for which PIM_DEFAULT may stand, PIM_BILINEAR or PIM_BICUBIC. Values taken from pixels and
 * those between two by two keep their low bits in a narrower destination, unless the source is float; bicubic ones are
 * clamped. What comes from nowhere in the source stays as it was. Around a view, the pixels of its parent count, too,
 * unless PIM_INSIDE or PIM_ANY_BORDER is added, or PIM_CLEAR_OUTSIDE, which sets the rest of the destination to 0.
 */

/* Turns an image by an angle in degrees, counter-clockwise. The point (sourceX, sourceY) of the source goes to the
 * point (destinationX, destinationY) of the destination; PIM_DEFAULT is the middle of either. Whole numbers are the
 * middles of pixels. The mode may be PIM_BEST, too, which is PIM_BILINEAR. */
void PimRotate(CoreIdentifier source, CoreIdentifier destination, double angle, double sourceX, double sourceY,
               double destinationX, double destinationY, uint32_t mode);
void PimRotateUnpack(struct CallObject *call);

/* How PimWarp is told where a pixel (x, y) of the destination comes from.
 *
 * By a matrix, a buffer of the kind CORE_MATRIX with 3 columns and 2 or 3 rows of floats: from column u / w, row v / w,
 * where (u, v, w) is the matrix times (x, y, 1). Without a third row w is 1. The 2 x 2 entries at the top left need an
 * inverse, too; nothing comes from beyond the horizon, where w is 0, and one that cuts both images is refused. `rows`
 * is 0 then. */
#define PIM_WARP_MATRIX 0x200000u

/* By two tables, buffers of the kind CORE_LOOK_UP_TABLE that are as large as the destination: entry (x, y) of `columns`
 * is the column, that of `rows` the row. Both have signed 16-bit entries, or both signed 32-bit ones. A table with
 * several bands has one for each band of the images, against the colour fringes of a lens; the last serves further
 * ones, too. */
#define PIM_TABLES 0x400000u /* whole pixels */
#define PIM_FIXED_TABLES(bits)                                                                                         \
    (0x404000u | (bits)) /* in steps of 1/2, 1/4, ...: so many bits are fractions, up to 31 */

void PimWarp(CoreIdentifier source, CoreIdentifier destination, CoreIdentifier matrixOrColumns, CoreIdentifier rows,
             uint32_t warp, uint32_t mode);
void PimWarpUnpack(struct CallObject *call);

/* Unrolls a ring around a centre, or a part of it, into a strip, or rolls such a strip up again. Angles are degrees
 * from -360 to 360, at most 360 apart, counter-clockwise from the right. Row 0 of the strip lies at the end radius; the
 * others follow pixel by pixel towards the start radius. Column 0 lies at the start angle; the others follow towards
 * the end angle, a pixel apart on the larger circle. The centre is that of the image that isn't a strip; in integer
 * images, positions are off by up to radius / 32768 pixels. What is rolled up ends at the middle of the last column:
 * let the angles of neighbouring parts overlap by a column, or thin gaps remain between them.
 *
 * `sizeX` and `sizeY`, unless they are null, learn how large a destination must be to hold all, with fractions: strips
 * need the nearest whole numbers, images the next ones. What lies beyond stays as it was. With the destination 0
 * nothing else happens. */
#define PIM_TO_POLAR 0x1u   /* into a strip; the default */
#define PIM_FROM_POLAR 0x2u /* and back */

void PimPolarTransform(CoreIdentifier source, CoreIdentifier destination, double centreX, double centreY,
                       double startRadius, double endRadius, double startAngle, double endAngle, uint32_t direction,
                       uint32_t mode, double *sizeX, double *sizeY);
void PimPolarTransformUnpack(struct CallObject *call);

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

/* --- Segmentation: where one object ends and the next begins ------------------------------------------------------ */

/* How PimDistance measures a way. */
#define PIM_CHAMFER 1    /* a step to the side is 1 long, one to a corner 4/3; the default */
#define PIM_CITY_BLOCK 2 /* in steps to the side */
#define PIM_CHESSBOARD 4 /* in steps of either sort */

/* Writes into each pixel how long the way to the nearest pixel is where the source is 0. Ways stay inside the image.
 * Fractions are kept in float images only. Distances end at 255, 127 (signed 8-bit), 32767 (both 16-bit types) or
 * about the highest number of the type, in float images at 16777211; with PIM_CHAMFER at a third of that. */
void PimDistance(CoreIdentifier source, CoreIdentifier destination, int32_t metric);
void PimDistanceUnpack(struct CallObject *call);

/* Numbers the connected groups of pixels that aren't 0 from 1, row by row, and gives every pixel of the destination the
 * number of the nearest group. The method is the metric: PIM_CHESSBOARD, the default, or PIM_CHAMFER, with which it is
 * nearly the nearest. An image without groups is one zone. Into 8 bits, the numbers come again after 255: with
 * PIM_CHAMFER from 1 on, with PIM_CHESSBOARD from 0 on. In all others PIM_CHAMFER counts from 1 again after 65535. With
 * PIM_CHESSBOARD and more than 65531 groups for a destination of up to 16 bits the error is (34, 9). */
void PimZoneOfInfluence(CoreIdentifier source, CoreIdentifier destination, int32_t method);
void PimZoneOfInfluenceUnpack(struct CallObject *call);

/* What PimWatershed writes: one of these, or both joined. */
#define PIM_WATERSHED_LINES 0x1u  /* 0 on the lines between basins, all ones elsewhere; the default */
#define PIM_WATERSHED_LABELS 0x2u /* the number of each pixel's basin, counted from 1 */

/* Of each of these pairs one word may be added; the first is the default. */
#define PIM_WATERSHED_MINIMA 0x4u /* basins grow from the darkest pixels */
#define PIM_WATERSHED_MAXIMA 0x8u /* from the brightest */

#define PIM_WATERSHED_LINES_4 0x10u /* the pixels of a line share sides */
#define PIM_WATERSHED_LINES_8 0x20u /* some share corners only */

#define PIM_WATERSHED_REGULAR 0x20000u /* lines run where basins meet */
#define PIM_WATERSHED_STRAIGHT 0x80u   /* straight from branch to branch; PIM_WATERSHED_SKIP_LAST comes with it */

#define PIM_WATERSHED_BY_LEVELS 0x1000u    /* a pixel belongs to the basin that reaches it first */
#define PIM_WATERSHED_BY_IMMERSION 0x2000u /* basins share a plateau between them; (34, 9) with more than 65532 */

#define PIM_WATERSHED_FLOOD_8 0x8000u /* by levels: basins spread to the side and to corners */
#define PIM_WATERSHED_FLOOD_4 0x4000u /* to the side only */

/* These may be added, too, the last two by levels only. (By levels, basins reach one pixel into a level that isn't
 * flooded, such as the background: AND their labels with the mask before you measure them.) A marker with labels holds
 * 0 where there is none; 255 is a wall, in 16-bit destinations 65535. (Basins beside those labels count from 1, too: no
 * line runs between one and a marker with the same number.) */
#define PIM_WATERSHED_SKIP_LAST 0x100u   /* the level that comes last isn't flooded: the background of a distance map */
#define PIM_WATERSHED_FILL_SOURCE 0x200u /* fills the source's basins that are too shallow to count, to the brim */
#define PIM_WATERSHED_MARKER_LABELS 0x400u /* the marker holds labels, not the places of basins */

/* Floods an image level by level and divides it into the basins that fill. `marker` may be 0. If it isn't, each
 * connected region where it is 0 becomes a basin. So does each minimum (or maximum) of the source that is at least
 * `variation` levels deep; shallower ones join their neighbours. (By immersion, a few small basins may appear
 * elsewhere, too.) PIM_DEFAULT stands for a variation of 1, and with 0 only the marker makes basins.
 *
 * Images have 8 or 16 bits. Where there are more basins than labels, these repeat; lines run between the first 65280
 * basins, and later ones can touch without any. Pixels in no basin are 0 among labels, all ones by immersion. */
void PimWatershed(CoreIdentifier source, CoreIdentifier marker, CoreIdentifier destination, int32_t variation,
                  uint32_t control);
void PimWatershedUnpack(struct CallObject *call);

/* Separates print and other fine marks from their ground under uneven light: each pixel of an unsigned 8-bit image is
 * compared with a threshold that follows the grey levels around it. `settings` is a context of the kind
 * PIM_THRESHOLD_CONTEXT (below) in its first mode. The destination gets all ones where the pixel isn't darker than its
 * threshold. Places without contrast take the thresholds of the nearest ones that have some, so bare surfaces may come
 * out dark or bright; a large part is found by dividing the image by a copy that is closed until the part vanishes,
 * with PIM_DIV_SHIFTED into 16 bits. Thresholds and differences, which PIM_THRESHOLD_STEPS asks for, are clamped to its
 * type. `control` must be 0 and `reserved` PIM_DEFAULT. */
void PimThreshold(CoreIdentifier settings, CoreIdentifier source, CoreIdentifier destination, uint32_t control,
                  uint32_t reserved);
void PimThresholdUnpack(struct CallObject *call);

/* --- Results: where measurements put their numbers -----------------------------------------------------------------
 *
 * A measurement writes into a result object, from which the numbers are read as often as needed. It replaces what the
 * result held before.
 */

/* Kinds of results, and what their entries are. Those with FLOAT hold floats, the others integers; numbers of the other
 * kind are converted, and lose their fractions in integers. */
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
 * integers or, of the FLOAT kinds, floats. Integers have no sign as floats or doubles: for negative numbers take a
 * result of a FLOAT kind, or PIM_AS_INT32. */
#define PIM_AS_INT32 0x40000u
#define PIM_AS_FLOAT 0x80000u
#define PIM_AS_DOUBLE 0x100000u

/* Reads all values of that sort into an array. A statistic that wasn't measured is 0. With a null array the read is put
 * off: the next PimGetResult of the same result with an array reads what was put off before, in that order and without
 * gaps, and then its own values; until then, one thread alone uses the result. */
void PimGetResult(CoreIdentifier result, uint32_t what, void *values);
void PimGetResultUnpack(struct CallObject *call);

/* The same for `count` values from the one numbered `first`, counted from 0. Its reads are put off on their own. */
void PimGetResult1d(CoreIdentifier result, int32_t first, int32_t count, uint32_t what, void *values);
void PimGetResult1dUnpack(struct CallObject *call);

/* What PimInquire tells of a result. */
#define PIM_RESULT_ENTRIES 0u /* of events: how many there is room for */
#define PIM_RESULT_KIND 1u    /* without what marks a FLOAT kind */
#define PIM_RESULT_SYSTEM 1001u
#define PIM_RESULT_SYSTEM_TYPE 1023u   /* 1000 for the host */
#define PIM_RESULT_TYPE 5010u          /* of the entries: CORE_UNSIGNED_32 or CORE_FLOAT_32 */
#define PIM_RESULT_ADDRESS 0x80000000u /* of the entries in memory */

/* Tells something of a result or a processing context (below), and writes it to `answer` unless that is null: as an
 * int32_t, with PIM_AS_DOUBLE added as a double, and an address as a pointer. */
int64_t PimInquire(CoreIdentifier object, uint32_t what, void *answer);
void PimInquireUnpack(struct CallObject *call);

/* Frees a result or a processing context; does nothing when `object` is 0. */
void PimFree(CoreIdentifier object);
void PimFreeUnpack(struct CallObject *call);

/* --- Measurement: of images with one band --------------------------------------------------------------------------
 *
 * A 1-bit image counts as 0 and 1. Images of 2^32 pixels and more are counted wrongly, and so are their means.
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
#define PIM_STAT_STANDARD_DEVIATION 0x10000000u /* divides by n - 1; loses digits of 32-bit pixels far from 0 */
#define PIM_STAT_ALL 0x40000000u                /* on its own */

/* Of which pixels: of those that meet one of the conditions above (PIM_IN_RANGE, ...), or one of these. */
#define PIM_ALL_PIXELS 0
#define PIM_UNDER_MASK 0x1000 /* `low` names an image of the same size: where it isn't 0 */

/* Integer images cut finite limits down to their pixel type: 2.7 acts as 2, 300 as 44 in an unsigned 8-bit image. */
void PimStat(CoreIdentifier image, CoreIdentifier statistics, uint32_t what, int32_t condition, double low,
             double high);
void PimStatUnpack(struct CallObject *call);

/* What PimProject sums up: the angle at which it looks at the image. */
#define PIM_COLUMNS 0.0
#define PIM_ROWS 90.0

/* One sum for each column or each row; further entries become 0. Sums above 4294967295 wrap around, those of signed
 * integer images in results of floats already beyond 2^31. Columns of float images are added in single precision:
 * 40,000 rows can be 0.04 % off. */
void PimProject(CoreIdentifier image, CoreIdentifier projection, double angle);
void PimProjectUnpack(struct CallObject *call);

/* Lists the pixels that meet one of the conditions above, row by row, until the result is full. Limits lose their
 * fractions, unless the image is float. The unused entries of the lists hold -1. */
void PimLocateEvent(CoreIdentifier image, CoreIdentifier events, int32_t condition, double low, double high);
void PimLocateEventUnpack(struct CallObject *call);

/* Counts the pixels in which two images differ, over their common area. Beside a deeper image, a pixel of a 1-bit image
 * counts as 0 or as all ones. */
void PimCountDifference(CoreIdentifier a, CoreIdentifier b, CoreIdentifier count);
void PimCountDifferenceUnpack(struct CallObject *call);

/* The smallest or largest pixel, or both; with ABS the smallest or largest absolute value. */
#define PIM_FIND_MAXIMUM 1
#define PIM_FIND_MINIMUM 2
#define PIM_FIND_BOTH 3 /* two entries */
#define PIM_FIND_MINIMUM_ABS 4
#define PIM_FIND_MAXIMUM_ABS 5
#define PIM_FIND_BOTH_ABS 9

void PimFindExtreme(CoreIdentifier image, CoreIdentifier extremes, int32_t which);
void PimFindExtremeUnpack(struct CallObject *call);

/* Where PimLocatePeak1d looks for peaks: in every row, or in every column. */
#define PIM_SCAN_ROWS 0x10u
#define PIM_SCAN_COLUMNS 0x20u
/* May be added: positions in 1/2, 1/4, ... 1/128 pixels, for n up to 7. Those that don't fit into their image wrap
 * around: in 16 bits with n = 7 from 512 on. */
#define PIM_FRACTION_BITS(n) (0x4000u | (n))

/* Finds the peak of each line: the `width` neighbouring pixels with the largest sum; of equal ones the last, so let
 * them cover a saturated line. Their centre of gravity, rounded down, goes into that row of `positions`, their mean
 * into that of `intensities` unless it is 0; the first line's into the first pixel. A line has no peak when that mean
 * is below `contrast`: its position is then the highest value that a pixel holds, its intensity 0. The source has 8 or
 * 16 bits, unsigned. The default control is PIM_SCAN_COLUMNS; `reserved` must be PIM_DEFAULT. */
void PimLocatePeak1d(CoreIdentifier image, CoreIdentifier positions, CoreIdentifier intensities, int32_t row,
                     int32_t width, double contrast, uint32_t control, double reserved);
void PimLocatePeak1dUnpack(struct CallObject *call);

/* --- Processing contexts: settings that an operation keeps between calls ------------------------------------------ */

#define PIM_DEINTERLACE_CONTEXT 0x40000000u
#define PIM_THRESHOLD_CONTEXT 0x80000000u

/* Makes a context of that kind with everything at its default. Returns its identifier, or 0, and writes it to
 * `contextId` unless that is null. `control` must be PIM_DEFAULT; a context belongs to no system. */
CoreIdentifier PimAlloc(CoreIdentifier system, uint32_t kind, uint32_t control, CoreIdentifier *contextId);
void PimAllocUnpack(struct CallObject *call);

/* Sets one of the settings below; PIM_DEFAULT unsets it. PimInquire tells what is set, PIM_DEFAULT if nothing is, and
 * with PIM_DEFAULT added to the setting what its default is. */
void PimControl(CoreIdentifier context, uint32_t setting, double value);
void PimControlUnpack(struct CallObject *call);

/* Settings of a deinterlacing context. */
#define PIM_DEINTERLACE_METHOD 2u
#define PIM_DEINTERLACE_BLEND 0x20        /* the average of both fields */
#define PIM_DEINTERLACE_INTERPOLATE 0x21  /* one field, its gaps interpolated; the default */
#define PIM_DEINTERLACE_SPLIT 0x22        /* two frames, one from each field */
#define PIM_DEINTERLACE_BLEND_MOTION 0x23 /* the same three, only where something moved */
#define PIM_DEINTERLACE_INTERPOLATE_MOTION 0x24
#define PIM_DEINTERLACE_SPLIT_MOTION 0x25
#define PIM_DEINTERLACE_KEPT_FIELD 3u       /* the field that is kept: 1 (first row) or 2, the default */
#define PIM_DEINTERLACE_SPLIT_ORDER 4u      /* 2, the default: the frame of field 1 comes first; 1: that of field 2 */
#define PIM_DEINTERLACE_MOTION_FRAMES 5u    /* so many frames are compared to find motion; 2 is the default */
#define PIM_DEINTERLACE_MOTION_THRESHOLD 6u /* pixels that differ by so much have moved; 0, the default: all */
#define PIM_DEINTERLACE_REFERENCE 7u        /* the rebuilt frame among them: its number from 0, or one of these */
#define PIM_FIRST_FRAME (-2147483647)
#define PIM_MIDDLE_FRAME (-2147483646) /* the default */
#define PIM_LAST_FRAME (-2147483645)
#define PIM_DEINTERLACE_OUTPUT 8u
#define PIM_OUTPUT_FRAMES (-9999)       /* the default */
#define PIM_OUTPUT_MOTION (-9997)       /* where something moved, by a _MOTION method with a threshold */
#define PIM_DEINTERLACE_FIRST_SOURCE 9u /* the source frame of the first result, counted from 0, the default */

/* Settings of a threshold context: a pixel is compared with the range of grey levels in a window around it. So many
 * percent of that range, half of them at each end, are clearly dark or bright. At first the window reaches one pixel
 * farther from its centre than the start size, at most as far as the largest size. */
#define PIM_THRESHOLD_MODE 0x21u       /* 1, the default; 2 closes all settings but the last two */
#define PIM_THRESHOLD_MIN_CONTRAST 10u /* the window grows until its range is that large; 20 is the default */
#define PIM_THRESHOLD_START_SIZE 11u   /* 1 is the default */
#define PIM_THRESHOLD_MAX_SIZE 12u     /* 7 is the default; it is refused until the start size is set */
#define PIM_THRESHOLD_PERCENT 13u      /* 33 is the default */
#define PIM_THRESHOLD_STEPS 14u /* 1 writes the threshold of each pixel, 2 the difference, 3 whether it isn't below */
#define PIM_THRESHOLD_SECOND_MODE 0x80000u /* a number above 0, for mode 2 only; 3 is the default */

/* --- Focus search: the lens position at which a live image is sharpest ---------------------------------------------
 */

/* A function of the application that moves the lens. It may call any operation, but not throw. */
typedef void (*PimFocusFunction)(int32_t event, int32_t position, void *userData);
#define PIM_FOCUS_MOVE 99   /* the lens must go to this position now; an image is grabbed afterwards */
#define PIM_FOCUS_FOUND 100 /* the search has ended: here the image is sharpest */

/* How the positions are searched. */
#define PIM_FOCUS_COARSE_TO_FINE 0x200000u /* in steps, then in smaller ones around the best; the default */
#define PIM_FOCUS_BISECT 0x800000u         /* in steps, then by halves between the neighbours of the best */
#define PIM_FOCUS_STEP_BY_STEP 0x1000000u  /* one by one from the start, until the image gets worse */
#define PIM_FOCUS_EVERY_POSITION 0x400000u
#define PIM_FOCUS_SCORE_ONLY 0x2000000u /* none: tells how sharp the image is now, from 0 to 2147483647 */

/* May be added, and in the low byte how many images in a row must be worse than the one before to end a scan; 2 is the
 * default (1 between two positions), PIM_FOCUS_EVERY_POSITION and PIM_FOCUS_SCORE_ONLY take none. */
#define PIM_FOCUS_FULL_SIZE 0x100000u /* looks at all pixels, not at the image scaled to a quarter */
#define PIM_FOCUS_UNSMOOTHED 0x80000u /* noise isn't taken out before */

/* Searches the positions from `lowest` to `highest`, beginning at `start`, for the sharpest image, and writes the best
 * one to `result` unless that is null. Each image comes from the digitizer into `grabImage`; with the digitizer 0 the
 * function itself must bring it. Only `focusImage` is looked at, the same image or a view of it.
 *
 * PIM_DEFAULT may stand for `focusImage` (the whole grabbed image), `lowest` (0), `highest` (255), `start` (the
 * lowest), `step` (a sixteenth of the highest) and `mode`. The image has 8 or 16 bits. */
void PdigFocus(CoreIdentifier digitizer, CoreIdentifier grabImage, CoreIdentifier focusImage, PimFocusFunction function,
               void *userData, int32_t lowest, int32_t start, int32_t highest, int32_t step, uint32_t mode,
               int32_t *result);
void PdigFocusUnpack(struct CallObject *call);

#if defined(__cplusplus)
}
#endif

#endif
