import { keep, kept } from '../../kept.ts'

const KEY = 'mirelo-color-format'

/** How colours are written in fields and copies: as was chosen last on this machine. */
export const colorFormat = (): string => kept(KEY) ?? 'hex'

export const keepColorFormat = (format: string): void => void keep(KEY, format)
