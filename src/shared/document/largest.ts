/**
 * The largest number up to which documents store every whole number exactly. They use single precision (32 bits), which
 * rounds larger ones.
 */
export const LARGEST = 2 ** 24
