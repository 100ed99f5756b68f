/**
 * The largest number up to which documents store every whole number exactly. They use single precision (32 bits), which
 * rounds larger ones.
 */
export const MAX_EXACT_NUMBER = 2 ** 24
