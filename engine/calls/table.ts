import type { EngineCalls } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'

/** Answers of calls, each with the instance it is made on first. */
export type Calls = {
  [K in keyof EngineCalls]?: (
    it: EngineInstance,
    ...args: Parameters<EngineCalls[K]>
  ) => ReturnType<EngineCalls[K]>
}
