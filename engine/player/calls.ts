/*
 * Exposes the running prototype as a table of engine calls, each of which looks up its player from
 * the engine instance. Calls that bring user input share one wrapper: it brings the run up to the
 * current time, passes the input to the run's keys, pointer or text fields, and then updates the
 * timers. Starting, stopping, saving and reading the state go straight to the player, so the
 * wrapper's checks don't apply to them. Where the wrapper answers null, the calls that return a
 * value replace it with a neutral answer or an error code.
 */
import type { CallTable } from '../calls/run-call.ts'
import { E_NOT_FOUND, MOD_SHIFT } from '../engine.ts'
import type { EngineInstance } from '../instance.ts'
import { type Options, playerOf } from './player.ts'
import { takePlayerState } from './player-state.ts'
import type { PrototypeRun } from './run.ts'
import { restoreRun, serializeRun } from './save-restore.ts'

const SCALES = new Set(['ACTUAL', 'FIT', 'FIT_WIDTH', 'FILL', 'RESPONSIVE'])
const HOSTS = new Set(['mac', 'windows', 'linux', 'other'])
const FLAGS = new Set([
  'websiteBehaviours',
  'responsive',
  'hints',
  'shortcuts',
  'deviceFrame',
  'ignoreDevice',
])
const isNumberList = (value: unknown, count: number): value is number[] =>
  Array.isArray(value) && value.length === count && value.every(Number.isFinite)

/** Whether a presentation option exists and the value is valid for it. Invalid options are ignored. */
function isValidOption(name: string, value: unknown): boolean {
  if (FLAGS.has(name)) return typeof value === 'boolean'
  switch (name) {
    case 'scale':
      return value === null || SCALES.has(value as string)
    case 'host':
      return HOSTS.has(value as string)
    case 'baseScroll':
      return value === null || isNumberList(value, 2)
    case 'around':
      return isNumberList(value, 4)
    case 'windowTop':
      return Number.isFinite(value)
    case 'bars': {
      // Null or undefined becomes an empty object, so the destructuring can't throw and the
      // missing fields simply fail the checks below.
      const { top, bottom, under } = (value ?? {}) as Record<string, unknown>
      return isNumberList([top, bottom], 2) && typeof under === 'boolean'
    }
  }
  return false
}

/**
 * Handles a user's input, after advancing the running prototype to the current time. Returns null if no prototype is
 * running or an undo step is open.
 */
function handleInput<T>(engine: EngineInstance, handler: (run: PrototypeRun) => T): T | null {
  const player = playerOf(engine)
  const { run } = player
  if (!run || engine.steps.open) return null
  engine.updateDerivedState()
  run.tick(player.now())
  const answer = handler(run)
  // Has to be checked after the handler, because the input itself may end the run.
  if (!run.isOver) run.timeouts.updateTimers()
  return answer
}

export const presentCalls = {
  presentStart: (it, options) => playerOf(it).start(options ?? {}),
  presentStop: (it) => playerOf(it).stop(),
  presentState: (it, options) => takePlayerState(playerOf(it), !!options?.peek),
  presentSetOptions(engine, options) {
    const player = playerOf(engine)
    // Entries are judged one by one, so an invalid value drops only itself. Options that aren't
    // named keep their values, and without a run the new ones are still stored on the player.
    const known = Object.entries(options).filter(([name, value]) => isValidOption(name, value))
    Object.assign(player.options, Object.fromEntries(known) as Partial<Options>)
    if (known.length) player.run?.refitScreens()
  },
  presentKey: (it, phase, code, modifiers) =>
    handleInput(it, (run) => {
      const used = run.keys.handleKeyEvent(phase, code, modifiers)
      // the key press may have changed which layers are under the pointer
      if (used) run.pointer.updateHoveredLayers()
      return used
    }) ?? false,
  presentPointer(it, type, x, y) {
    handleInput(it, (run) => run.pointer.handlePointerEvent(type, { x, y }))
  },
  presentCursor(engine) {
    const pointer = playerOf(engine).run?.pointer
    if (!pointer) return 'default'
    return (
      pointer.cursor ??
      (pointer.drag.controlsTransition ? 'grabbing' : pointer.isOverClickableLayer ? 'pointer' : 'default')
    )
  },
  presentWheel: (it, x, y, dx, dy, mode, modifiers) =>
    handleInput(it, (run) => {
      // Shift turns a vertical wheel into a horizontal one, but only if the device reports no
      // sideways movement: dx 0 and dy 120 become x 120 and y 0, while dx 5 and dy 120 stay as
      // they are.
      const sideways = (modifiers & MOD_SHIFT) !== 0 && !dx
      const delta = sideways ? { x: dy, y: 0 } : { x: dx, y: dy }
      const used = run.pointer.handleWheel({ x, y }, delta, mode)
      return used
    }) ?? false,
  presentText: (it, text, from, to, composing) =>
    handleInput(it, (run) => run.fields.setTypedText(text, from, to, composing)) ?? '',
  presentSave(it) {
    const { run } = playerOf(it)
    return run && serializeRun(run)
  },
  presentRestore: (it, text) => handleInput(it, (run) => restoreRun(run, text)) ?? E_NOT_FOUND,
  presentMedia: (it) => playerOf(it).run?.media.presentedMedia ?? [],
} satisfies CallTable
