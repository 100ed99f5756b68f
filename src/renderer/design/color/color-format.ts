import { readDeviceValue, writeDeviceValue } from '../../device-storage.ts'

const KEY = 'mirelo-color-format'

/**
 * Returns the notation for colours that the user chose last on this device, such as "hex" or "rgb". Text fields and
 * copied colours use it.
 */
export const preferredColorFormat = (): string => readDeviceValue(KEY) ?? 'hex'

export const saveColorFormat = (format: string): void => void writeDeviceValue(KEY, format)
