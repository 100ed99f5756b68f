import { perFileService } from '../file-services.ts'

/**
 * Holds a function that explains why nothing more can be undone, for example because a branch was merged. Undo calls
 * `tell` when the user reaches that point.
 */
export const undoLimitOf = perFileService((_ed: object): { tell: (() => void) | null } => ({ tell: null }))
