import type { CommandName, Engine, EngineToolName } from '../../../../engine/index.ts'
import type { ModifierState } from './keys.ts'

/** A keyboard shortcut of the canvas. `code` is the physical key, whatever character the keyboard layout has there. */
export interface Shortcut {
  code: string
  primary?: boolean
  shift?: boolean
  alt?: boolean
  run(engine: Engine): void
}

const tool = (keys: string, name: EngineToolName): Shortcut => ({
  ...parsed(keys),
  run: (engine) => engine.setTool(name),
})
const command = (keys: string, name: CommandName): Shortcut => ({
  ...parsed(keys),
  run: (engine) => void engine.command(name),
})

function parsed(keys: string) {
  const parts = keys.split('+')
  return {
    code: parts.at(-1)!,
    primary: parts.includes('Primary'),
    shift: parts.includes('Shift'),
    alt: parts.includes('Alt'),
  }
}

/** The shortcuts that a canvas has if its page doesn't define any. The editor itself uses its commands instead. */
export const DEFAULT_SHORTCUTS: readonly Shortcut[] = [
  tool('KeyV', 'MOVE'),
  tool('KeyF', 'FRAME'),
  tool('KeyA', 'FRAME'),
  tool('KeyR', 'RECTANGLE'),
  tool('KeyO', 'ELLIPSE'),
  tool('KeyH', 'HAND'),
  tool('KeyT', 'TEXT'),
  tool('KeyL', 'LINE'),
  tool('Shift+KeyL', 'ARROW'),
  tool('KeyP', 'PEN'),
  tool('Shift+KeyP', 'PENCIL'),
  command('Primary+Alt+KeyK', 'CREATE_COMPONENT'),
  command('Primary+Alt+KeyB', 'DETACH_INSTANCE'),
  command('Shift+Alt+KeyU', 'BOOLEAN_UNION'),
  command('Shift+Alt+KeyS', 'BOOLEAN_SUBTRACT'),
  command('Shift+Alt+KeyI', 'BOOLEAN_INTERSECT'),
  command('Shift+Alt+KeyE', 'BOOLEAN_EXCLUDE'),
  command('Primary+KeyE', 'FLATTEN'),
  command('Primary+Alt+KeyO', 'OUTLINE_STROKE'),
  command('Primary+KeyZ', 'UNDO'),
  command('Primary+Shift+KeyZ', 'REDO'),
  command('Primary+KeyY', 'REDO'),
  command('Backspace', 'DELETE'),
  command('Delete', 'DELETE'),
  command('Primary+KeyA', 'SELECT_ALL'),
  command('Primary+Shift+KeyA', 'SELECT_INVERSE'),
  command('Shift+Digit0', 'ZOOM_TO_100'),
  command('Shift+Digit1', 'ZOOM_TO_FIT'),
  command('Shift+Digit2', 'ZOOM_TO_SELECTION'),
  command('Primary+Digit0', 'ZOOM_TO_100'),
  command('Primary+Equal', 'ZOOM_IN'),
  command('Primary+Shift+Equal', 'ZOOM_IN'),
  command('Primary+Minus', 'ZOOM_OUT'),
  command('Primary+BracketRight', 'BRING_FORWARD'),
  command('Primary+BracketLeft', 'SEND_BACKWARD'),
  command('Primary+Alt+BracketRight', 'BRING_TO_FRONT'),
  command('Primary+Alt+BracketLeft', 'SEND_TO_BACK'),
  command('Primary+Shift+KeyL', 'TOGGLE_LOCK'),
  command('Primary+Shift+KeyH', 'TOGGLE_VISIBLE'),
  command('Primary+KeyG', 'GROUP'),
  command('Primary+Shift+KeyG', 'UNGROUP'),
  command('Primary+Alt+KeyG', 'FRAME_SELECTION'),
  command('Primary+KeyD', 'DUPLICATE'),
  command('Shift+KeyH', 'FLIP_HORIZONTAL'),
  command('Shift+KeyV', 'FLIP_VERTICAL'),
  command('Alt+KeyA', 'ALIGN_LEFT'),
  command('Alt+KeyH', 'ALIGN_HORIZONTAL_CENTER'),
  command('Alt+KeyD', 'ALIGN_RIGHT'),
  command('Alt+KeyW', 'ALIGN_TOP'),
  command('Alt+KeyV', 'ALIGN_VERTICAL_CENTER'),
  command('Alt+KeyS', 'ALIGN_BOTTOM'),
  command('Shift+KeyA', 'ADD_AUTO_LAYOUT'),
  command('Shift+Alt+KeyA', 'REMOVE_AUTO_LAYOUT'),
]

/** Runs the shortcut that matches a key press. Returns false if there is none, so that the browser handles the key. */
export function runShortcut(
  shortcuts: readonly Shortcut[],
  event: ModifierState & { code: string },
  primary: boolean,
  engine: Engine,
): boolean {
  const entry = shortcuts.find(
    (each) =>
      each.code === event.code &&
      !!each.primary === primary &&
      !!each.shift === event.shiftKey &&
      !!each.alt === event.altKey,
  )
  entry?.run(engine)
  return entry !== undefined
}
