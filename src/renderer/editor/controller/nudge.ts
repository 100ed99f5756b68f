import { onDeviceValueChangedElsewhere, readDeviceObject, writeDeviceObject } from '../../device-storage.ts'
import type { EditorController } from './controller.ts'

/** The distances by which the arrow keys move the selection, in px. */
export interface Nudge {
  small: number
  /** The distance while Shift is held. */
  big: number
}

declare module './ui-state.ts' {
  interface EditorUiState {
    nudge?: Nudge
  }
}

export const DEFAULT_NUDGE: Nudge = { small: 1, big: 10 }
const NUDGE_KEY = 'mirelo-nudge'

const isValidDistance = (value: unknown): value is number =>
  typeof value === 'number' && Number.isFinite(value) && value > 0

/** Returns the distances that are saved on this device. Missing or invalid distances are replaced by the defaults. */
export function loadNudgeDistances(): Nudge {
  const { small, big } = readDeviceObject(NUDGE_KEY)
  return {
    small: isValidDistance(small) ? small : DEFAULT_NUDGE.small,
    big: isValidDistance(big) ? big : DEFAULT_NUDGE.big,
  }
}

function applyNudge(ed: EditorController, nudge: Nudge): void {
  ed.engine.setNudge(nudge.small, nudge.big)
  ed.ui.set({ nudge })
}

export function setNudge(ed: EditorController, nudge: Nudge): void {
  writeDeviceObject(NUDGE_KEY, nudge)
  applyNudge(ed, nudge)
}

/** Applies the distances that are saved on this device, now and whenever another tab changes them. */
export function syncNudgeWithStorage(ed: EditorController): () => void {
  const take = () => applyNudge(ed, loadNudgeDistances())
  take()
  return onDeviceValueChangedElsewhere(NUDGE_KEY, take)
}
