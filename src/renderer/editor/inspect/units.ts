import { readUnitSettings, type UnitSettings } from '../../../shared/dev/units.ts'
import { followKept, keepRecord, kept } from '../../kept.ts'

const KEY = 'dev-units'

/** Returns the units in which the user wants to read code. They are stored on this device. */
export const storedUnits = (): UnitSettings => readUnitSettings(kept(KEY))
export const storeUnits = (units: UnitSettings): boolean => keepRecord(KEY, units)
export const followUnits = (changed: () => void): (() => void) => followKept(KEY, changed)
