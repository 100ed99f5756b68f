/*
 * Turns key presses into tool changes and commands of the engine. Short strings such as
 * 'Shift+KeyL' are parsed once, when the module loads, into entries that hold a key code, the
 * modifiers and a function to run. For each key press, `runCanvasShortcut` searches the list it is
 * given and runs the first entry that matches exactly. Nothing is kept between presses, and the
 * engine is passed in with each call.
 */
import type { CommandName, Engine, EngineToolName } from '../../../../engine/index.ts'
import type { ModifierState } from './keys.ts'

/** A keyboard shortcut of the canvas. `code` identifies the physical key, regardless of the keyboard layout. */
export interface CanvasShortcut {
  code: string
  /**
   * A modifier that is left out must not be held, so KeyL and Shift+KeyL can be different
   * shortcuts.
   */
  primary?: boolean
  shift?: boolean
  alt?: boolean
  run(engine: Engine): void
}

const toolShortcut = (keys: string, name: EngineToolName): CanvasShortcut => ({
  ...parseShortcut(keys),
  run: (engine) => engine.setTool(name),
})
const commandShortcut = (keys: string, name: CommandName): CanvasShortcut => ({
  ...parseShortcut(keys),
  // The command's result is dropped, so a key counts as handled whatever the command returns.
  run: (engine) => void engine.command(name),
})

/**
 * The last part is the key code, and the modifiers may stand before it in any order.
 * 'Primary+Alt+KeyK' gives the code KeyK with `primary` and `alt` true and `shift` false. Other
 * words are ignored without an error, so a misspelt modifier would leave a shortcut that works
 * without it.
 */
function parseShortcut(keys: string) {
  const parts = keys.split('+')
  return {
    code: parts.at(-1)!,
    primary: parts.includes('Primary'),
    shift: parts.includes('Shift'),
    alt: parts.includes('Alt'),
  }
}

/**
 * The shortcuts of a canvas whose page doesn't define any. The editor doesn't use them: it passes an empty list, and
 * handles keys through its commands.
 */
export const DEFAULT_CANVAS_SHORTCUTS: readonly CanvasShortcut[] = [
  toolShortcut('KeyV', 'MOVE'),
  toolShortcut('KeyF', 'FRAME'),
  toolShortcut('KeyA', 'FRAME'),
  toolShortcut('KeyR', 'RECTANGLE'),
  toolShortcut('KeyO', 'ELLIPSE'),
  toolShortcut('KeyH', 'HAND'),
  toolShortcut('KeyT', 'TEXT'),
  toolShortcut('KeyL', 'LINE'),
  toolShortcut('Shift+KeyL', 'ARROW'),
  toolShortcut('KeyP', 'PEN'),
  toolShortcut('Shift+KeyP', 'PENCIL'),
  commandShortcut('Primary+Alt+KeyK', 'CREATE_COMPONENT'),
  commandShortcut('Primary+Alt+KeyB', 'DETACH_INSTANCE'),
  commandShortcut('Shift+Alt+KeyU', 'BOOLEAN_UNION'),
  commandShortcut('Shift+Alt+KeyS', 'BOOLEAN_SUBTRACT'),
  commandShortcut('Shift+Alt+KeyI', 'BOOLEAN_INTERSECT'),
  commandShortcut('Shift+Alt+KeyE', 'BOOLEAN_EXCLUDE'),
  commandShortcut('Primary+KeyE', 'FLATTEN'),
  commandShortcut('Primary+Alt+KeyO', 'OUTLINE_STROKE'),
  commandShortcut('Primary+KeyZ', 'UNDO'),
  commandShortcut('Primary+Shift+KeyZ', 'REDO'),
  commandShortcut('Primary+KeyY', 'REDO'),
  commandShortcut('Backspace', 'DELETE'),
  commandShortcut('Delete', 'DELETE'),
  commandShortcut('Primary+KeyA', 'SELECT_ALL'),
  commandShortcut('Primary+Shift+KeyA', 'SELECT_INVERSE'),
  commandShortcut('Shift+Digit0', 'ZOOM_TO_100'),
  commandShortcut('Shift+Digit1', 'ZOOM_TO_FIT'),
  commandShortcut('Shift+Digit2', 'ZOOM_TO_SELECTION'),
  commandShortcut('Primary+Digit0', 'ZOOM_TO_100'),
  commandShortcut('Primary+Equal', 'ZOOM_IN'),
  commandShortcut('Primary+Shift+Equal', 'ZOOM_IN'),
  commandShortcut('Primary+Minus', 'ZOOM_OUT'),
  commandShortcut('Primary+BracketRight', 'BRING_FORWARD'),
  commandShortcut('Primary+BracketLeft', 'SEND_BACKWARD'),
  commandShortcut('Primary+Alt+BracketRight', 'BRING_TO_FRONT'),
  commandShortcut('Primary+Alt+BracketLeft', 'SEND_TO_BACK'),
  commandShortcut('Primary+Shift+KeyL', 'TOGGLE_LOCK'),
  commandShortcut('Primary+Shift+KeyH', 'TOGGLE_VISIBLE'),
  commandShortcut('Primary+KeyG', 'GROUP'),
  commandShortcut('Primary+Shift+KeyG', 'UNGROUP'),
  commandShortcut('Primary+Alt+KeyG', 'FRAME_SELECTION'),
  commandShortcut('Primary+KeyD', 'DUPLICATE'),
  commandShortcut('Shift+KeyH', 'FLIP_HORIZONTAL'),
  commandShortcut('Shift+KeyV', 'FLIP_VERTICAL'),
  commandShortcut('Alt+KeyA', 'ALIGN_LEFT'),
  commandShortcut('Alt+KeyH', 'ALIGN_HORIZONTAL_CENTER'),
  commandShortcut('Alt+KeyD', 'ALIGN_RIGHT'),
  commandShortcut('Alt+KeyW', 'ALIGN_TOP'),
  commandShortcut('Alt+KeyV', 'ALIGN_VERTICAL_CENTER'),
  commandShortcut('Alt+KeyS', 'ALIGN_BOTTOM'),
  commandShortcut('Shift+KeyA', 'ADD_AUTO_LAYOUT'),
  commandShortcut('Shift+Alt+KeyA', 'REMOVE_AUTO_LAYOUT'),
]

/** Runs the shortcut that matches a key press. Returns false if there is none, so that the browser handles the key. */
export function runCanvasShortcut(
  shortcuts: readonly CanvasShortcut[],
  event: ModifierState & { code: string },
  isPrimaryHeld: boolean,
  engine: Engine,
): boolean {
  // `!!` makes a missing modifier equal to one that isn't held. With Shift and KeyH, the entry for
  // the plain key fails on `shift`, and FLIP_HORIZONTAL runs instead of HAND. Ctrl and Meta aren't
  // compared themselves: the caller decides which of them is the primary key and passes that as
  // `isPrimaryHeld`. If two entries had the same keys, the earlier one would win.
  const entry = shortcuts.find(
    (each) =>
      each.code === event.code &&
      !!each.primary === isPrimaryHeld &&
      !!each.shift === event.shiftKey &&
      !!each.alt === event.altKey,
  )
  entry?.run(engine)
  return entry !== undefined
}
