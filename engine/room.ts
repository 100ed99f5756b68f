/** What is kept to be quick, such as decoded pictures and tiles of pixels, has its usual room unless memory is scarce. */
let share = 1

/** So much of a usual room, whatever it is counted in. */
export const roomFor = (usual: number): number => Math.ceil(usual * share)

/**
 * From now on such things get less room, and a document that needs the memory more. Enough tiles are left for a large
 * screen.
 */
export const keepLess = (): void => {
  share = 0.4
}
