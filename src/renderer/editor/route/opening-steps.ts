import type { EditorController } from '../controller/controller.ts'

export type OpeningStep = 'attached' | 'sourceOpened' | 'ready' | 'firstFrame'

declare global {
  interface Window {
    /** When each step of opening a file was reached, in ms since `timeOrigin`. For tests and diagnostics. */
    __quorixOpen?: { timeOrigin: number } & Partial<Record<OpeningStep, number>>
    /** The controller of the open file, set once the file can be edited. */
    __quorixEditor?: EditorController
  }
}

/** Records when a step of opening the file was reached for the first time. */
export function noteOpeningStep(name: OpeningStep): void {
  window.__quorixOpen ??= { timeOrigin: performance.timeOrigin }
  window.__quorixOpen[name] ??= performance.now()
}
