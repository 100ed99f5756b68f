/** Documents hold numbers of 32 bits: past this one not even whole ones come back as they were written. */
export const LARGEST = 2 ** 24
