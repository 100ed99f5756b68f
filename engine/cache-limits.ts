/**
 * The share of their usual size that caches may use, such as those of decoded images and painted tiles. Below 1 when
 * memory is scarce.
 */
let cacheShare = 1

/** Returns the current limit for a cache with this usual limit, in whatever unit that is given. */
export const cacheLimitFor = (usualLimit: number): number => Math.ceil(usualLimit * cacheShare)

/**
 * Makes all caches smaller, to leave more memory for a large document. Enough painted tiles remain for a large screen.
 */
export const shrinkCaches = (): void => {
  cacheShare = 0.4
}
