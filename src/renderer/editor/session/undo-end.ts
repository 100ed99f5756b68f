import { perFile } from '../per-file.ts'

/**
 * What happened to an open file that undo doesn't reach behind. Whoever undoes everything since hears of it, in place of
 * nothing at all.
 */
export const undoEndOf = perFile((_ed: object): { tell: (() => void) | null } => ({ tell: null }))
