/**
 * The factor by which the limits of all caches are reduced, such as those for decoded images and painted tiles. Below 1
 * if memory is scarce.
 */
let cacheShare = 1

/**
 * Returns the current limit for a cache, based on its normal limit. Both are in the same unit, which can be bytes or a
 * number of entries.
 */
export const cacheLimitFor = (usualLimit: number): number => Math.ceil(usualLimit * cacheShare)

/**
 * Makes all caches smaller, to leave more memory for a large document. Enough painted tiles remain for a large screen.
 */
export const shrinkCaches = (): void => {
  cacheShare = 0.4
}
