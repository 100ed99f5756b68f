/** The engine's only door for pages. */

export { CommandId } from './commands/names.ts'
export * from './engine.ts'
export { encodeMessageList, engineMemory, lastAbort, loadEngine, onEngineAbort } from './module/exports.ts'
export { probeWebGL2 } from './module/gfx.ts'
export { type CreateOptions, createEngine, type FontSupply } from './module/wrapper.ts'
