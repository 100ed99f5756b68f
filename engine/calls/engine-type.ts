/*
 * Builds the engine's type at compile time only: the imports are type imports, so loading this
 * module runs none of the call tables. The tables are intersected, their keys are looked up in
 * `EngineCalls` to get the signatures, and `Engine` joins the result with `EngineObject` and with
 * the entries of `EngineCalls` that no table has.
 */
import type { payloadCalls } from '../assets/encode-assets.ts'
import type { updateCalls } from '../assets/library-updates.ts'
import type { listCalls } from '../assets/own-assets.ts'
import type { componentCalls } from '../components/component-info.ts'
import type { EngineCalls, EngineObject } from '../engine.ts'
import type { exportCalls } from '../export/index.ts'
import type { layoutCalls } from '../layout/calls.ts'
import type { imageCalls } from '../look/install.ts'
import type { presentCalls } from '../player/calls.ts'
import type { textCalls } from '../text/text-calls.ts'
import type { variableCalls } from '../variables/variable-calls.ts'
import type { editCalls } from '../vector/edit/index.ts'
import type { pathToolCalls } from '../vector/edit/path-tool.ts'
import type { strokeCalls } from '../vector/strokes.ts'
import type { vectorizeCalls } from '../vector/vectorize.ts'
import type { clipboardCalls } from './clipboard.ts'
import type { overlayCalls } from './overlays.ts'
import type { readCalls } from './reads.ts'
import type { stepCalls } from './steps.ts'
import type { viewCalls } from './view.ts'
import type { writeCalls } from './writes.ts'

/**
 * A table left out here still has its calls on `Engine` through the `Omit` part, but they no
 * longer lead to their code.
 */
type CallImplementations = typeof readCalls &
  typeof writeCalls &
  typeof stepCalls &
  typeof viewCalls &
  typeof clipboardCalls &
  typeof overlayCalls &
  typeof presentCalls &
  typeof layoutCalls &
  typeof textCalls &
  typeof componentCalls &
  typeof variableCalls &
  typeof listCalls &
  typeof payloadCalls &
  typeof updateCalls &
  typeof imageCalls &
  typeof exportCalls &
  typeof editCalls &
  typeof pathToolCalls &
  typeof strokeCalls &
  typeof vectorizeCalls

/**
 * The types of all implemented calls. They are derived from the implementations, so that "Go to definition" in a code
 * editor leads from a call directly to its code.
 */
type ImplementedCalls = {
  /**
   * The tables supply only the keys, as their functions take the engine as first parameter, such
   * as `setBoard(engine, grids)`. A key that `EngineCalls` lacks becomes `never`, so calling it
   * doesn't compile.
   */
  [K in keyof CallImplementations]: K extends keyof EngineCalls ? EngineCalls[K] : never
}

/** An engine instance, as the user interface uses it. */
export interface Engine
  extends EngineObject,
    ImplementedCalls,
    Omit<EngineCalls, keyof CallImplementations> {}
