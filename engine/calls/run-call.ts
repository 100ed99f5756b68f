import { E_INVALID, type EngineCalls, type Status } from '../engine.ts'
import { type EngineInstance, Refused } from '../instance.ts'

/** Implementations of engine calls. Each receives the engine instance as its first argument. */
export type CallTable = {
  [K in keyof EngineCalls]?: (
    engine: EngineInstance,
    ...args: Parameters<EngineCalls[K]>
  ) => ReturnType<EngineCalls[K]>
}

/**
 * Runs an engine call and returns its result. If the engine refuses the change, emits a `REFUSED` event that tells the
 * user why, and returns an empty result.
 */
export function runCallOrEmptyResult(
  engine: EngineInstance,
  call: () => unknown,
  emptyResultFor: (status: Status) => unknown,
): unknown {
  try {
    return call()
  } catch (error) {
    if (!(error instanceof Refused)) throw error
    engine.emit({ type: 'REFUSED', ...error.refusal })
    return emptyResultFor(E_INVALID)
  }
}
