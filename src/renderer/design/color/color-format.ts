import { keep, kept } from '../../kept.ts'

const KEY = 'mirelo-color-format'

/**
 * Returns the notation for colours that the user chose last on this device, such as "hex" or "rgb". Text fields and
 * copied colours use it.
 */
export const colorFormat = (): string => kept(KEY) ?? 'hex'

export const keepColorFormat = (format: string): void => void keep(KEY, format)
