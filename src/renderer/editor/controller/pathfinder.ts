import {
  DEFAULT_PATHFINDER_OPTIONS,
  PATHFINDER_PRECISION_RANGE,
  type PathfinderOptions,
} from '../../../shared/look/option-ranges.ts'
import { onDeviceValueChangedElsewhere, readDeviceObject, writeDeviceObject } from '../../device-storage.ts'
import type { EditorController } from './controller.ts'

declare module './ui-state.ts' {
  interface EditorUiState {
    /** Options for cutting shapes apart. If absent, the options that are saved on this device apply. */
    pathfinder?: PathfinderOptions
  }
}

const PATHFINDER_KEY = 'mirelo-pathfinder'

export const clampPrecision = (value: number): number =>
  Math.min(PATHFINDER_PRECISION_RANGE.max, Math.max(PATHFINDER_PRECISION_RANGE.min, value))

export function loadPathfinderOptions(): PathfinderOptions {
  const { precision, removeRedundantPoints, removeUnpainted } = readDeviceObject(PATHFINDER_KEY)
  const flag = (value: unknown, usual: boolean) => (typeof value === 'boolean' ? value : usual)
  return {
    precision: Number.isFinite(precision)
      ? clampPrecision(precision as number)
      : DEFAULT_PATHFINDER_OPTIONS.precision,
    removeRedundantPoints: flag(removeRedundantPoints, DEFAULT_PATHFINDER_OPTIONS.removeRedundantPoints),
    removeUnpainted: flag(removeUnpainted, DEFAULT_PATHFINDER_OPTIONS.removeUnpainted),
  }
}

export function setPathfinderOptions(ed: Pick<EditorController, 'ui'>, options: PathfinderOptions): void {
  ed.ui.set({ pathfinder: options })
  writeDeviceObject(PATHFINDER_KEY, options)
}

/** Keeps the options for cutting shapes apart up to date if the user changes them in another tab. */
export const followPathfinderOptions = (ed: Pick<EditorController, 'ui'>): (() => void) =>
  onDeviceValueChangedElsewhere(PATHFINDER_KEY, () => ed.ui.set({ pathfinder: loadPathfinderOptions() }))
