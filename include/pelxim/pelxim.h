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

/* --- Point operations: what becomes of a pixel depends on that pixel alone ----------------------------------------
 *
 * Results are rounded and clamped to the destination's type.
 */

/* destination = table[source]. The table is a buffer of the kind CORE_LOOK_UP_TABLE, of any pixel type; pixels beyond
 * it take its last entry. A signed pixel counts as the unsigned one with the same bits: -1 looks up entry 255 or 65535.
 */
void PimLutMap(CoreIdentifier source, CoreIdentifier destination, CoreIdentifier table);
void PimLutMapUnpack(struct CallObject *call);

/* --- Labels: every connected region of an image gets its own number ---------------------------------------------- */

/* Which pixels touch. */
#define PIM_FOUR_NEIGHBOURS 0x10u  /* those that share a side */
#define PIM_EIGHT_NEIGHBOURS 0x20u /* those that share a corner, too */

/* Which pixels make up the regions: one of these is added to the word above. */
#define PIM_LABEL_NONZERO 0x200u /* all but 0 */
#define PIM_LABEL_MARKED                                                                                               \
    0x1000u /* those with all bits set (255, 65535, -1); the others keep their values. Acts like                       \
               PIM_LABEL_NONZERO on float images and when source and destination differ in depth. */

/* Numbers the connected regions of the source from 1 and writes each region's number into its pixels; the rest is 0.
 * PIM_DEFAULT stands for PIM_EIGHT_NEIGHBOURS | PIM_LABEL_NONZERO. An 8-bit destination takes up to 254 regions, a
 * 16-bit one up to 65534; with more the error is (30, 1), and those that go beyond share the highest number. Regions
 * are numbered in the order of their first pixels, row by row. */
void PimLabel(CoreIdentifier source, CoreIdentifier destination, uint32_t control);
void PimLabelUnpack(struct CallObject *call);

#if defined(__cplusplus)
}
#endif

#endif
