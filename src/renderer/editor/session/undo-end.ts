import { perFile } from '../per-file.ts'

/**
 * Holds a function that explains why nothing more can be undone, for example because a branch was merged. Undo calls
 * `tell` when the user reaches that point.
 */
export const undoEndOf = perFile((_ed: object): { tell: (() => void) | null } => ({ tell: null }))
