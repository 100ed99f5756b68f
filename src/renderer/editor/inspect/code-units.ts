import { parseUnitSettings, type UnitSettings } from '../../../shared/dev/units.ts'
import { onDeviceValueChangedElsewhere, readDeviceValue, writeDeviceObject } from '../../device-storage.ts'

const KEY = 'dev-units'

/** Returns the units in which the user wants to see values in code. This setting is stored on the device. */
export const readCodeUnits = (): UnitSettings => parseUnitSettings(readDeviceValue(KEY))
export const storeCodeUnits = (units: UnitSettings): boolean => writeDeviceObject(KEY, units)
export const watchCodeUnits = (changed: () => void): (() => void) =>
  onDeviceValueChangedElsewhere(KEY, changed)
