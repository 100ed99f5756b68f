import { E_INVALID, type EngineCalls, type Status } from '../engine.ts'
import { type EngineInstance, Refused } from '../instance.ts'

/** Answers of calls, each with the instance it is made on first. */
export type Calls = {
  [K in keyof EngineCalls]?: (
    it: EngineInstance,
    ...args: Parameters<EngineCalls[K]>
  ) => ReturnType<EngineCalls[K]>
}

/** What a call answers. A write that was refused at its end has no answer of its own, so the person is told. */
export function answered(
  it: EngineInstance,
  call: () => unknown,
  empty: (status: Status) => unknown,
): unknown {
  try {
    return call()
  } catch (error) {
    if (!(error instanceof Refused)) throw error
    it.raise({ type: 'REFUSED', ...error.refusal })
    return empty(E_INVALID)
  }
}
