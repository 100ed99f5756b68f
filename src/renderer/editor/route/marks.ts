import type { EditorController } from '../controller/controller.ts'

export type OpenMark = 'attached' | 'sourceOpened' | 'ready' | 'firstFrame'

declare global {
  interface Window {
    /** When the steps of opening were reached, in ms since `timeOrigin`: for tests and diagnostics. */
    __quorixOpen?: { timeOrigin: number } & Partial<Record<OpenMark, number>>
    /** The open file's controller, once it is ready. */
    __quorixEditor?: EditorController
  }
}

/** Notes the first time a step is reached. */
export function mark(name: OpenMark): void {
  window.__quorixOpen ??= { timeOrigin: performance.timeOrigin }
  window.__quorixOpen[name] ??= performance.now()
}
