/** The engine's only door for pages. */

export type { Engine } from './calls/answered.ts'
export { ENGINE_COMMAND_DOCS } from './commands/docs.ts'
export { CommandId } from './commands/names.ts'
export { refusalEnglish, refusalSentence } from './commands/refusals.ts'
export { indexAhead } from './doc/message.ts'
export * from './engine.ts'
export { engineMemory, lastAbort, loadEngine, onEngineAbort } from './module/exports.ts'
export { hasSoftwareWebGL2 } from './module/gfx.ts'
export { rehearseEngine, uncounted } from './module/rehearsal.ts'
export { type CreateOptions, createEngine, type FontSupply } from './module/wrapper.ts'
export type { PresentField, PresentMedia, PresentState } from './player/types.ts'
export { keepLess } from './room.ts'
