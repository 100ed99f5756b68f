import { readUnits, type UnitSettings } from '../../../shared/dev/units.ts'
import { followKept, keepRecord, kept } from '../../kept.ts'

const KEY = 'dev-units'

/** The units that this person reads code in. */
export const storedUnits = (): UnitSettings => readUnits(kept(KEY))
export const storeUnits = (units: UnitSettings): boolean => keepRecord(KEY, units)
export const followUnits = (changed: () => void): (() => void) => followKept(KEY, changed)
