import type { Engine } from '../../../engine/index.ts'
import { IS_MAC } from '../../shared/design/keys.ts'
import { modifierFlagsOf } from '../editor/input/keys.ts'

/** The player's actions that have keyboard shortcuts. */
export interface KeyActions {
  /** Whether the player is shown next to the editor's canvas. Most keys belong to the editor then. */
  inline: boolean
  onClose?: () => void
  onRestart?: () => void
  toggleUi(): void
  toggleShortcuts(): void
  reload(): void
  /** Reads the prototype's new state. Called after everything that may have changed it. */
  read(): void
}

/**
 * Control or Command with the backslash key hides the player's controls. Other keyboard layouts have one of these
 * characters on that key.
 */
const HIDE_UI_KEYS = "\\^§`$'|º@₩"

const hasModifier = ({ metaKey, ctrlKey, altKey }: KeyboardEvent) => metaKey || ctrlKey || altKey
const primaryOnly = ({ metaKey, ctrlKey, altKey }: KeyboardEvent) =>
  !altKey && (IS_MAC ? metaKey && !ctrlKey : ctrlKey && !metaKey)

const isHideUiKey = (event: KeyboardEvent) =>
  primaryOnly(event) && (event.code === 'Backslash' || HIDE_UI_KEYS.includes(event.key))
const isReloadKey = (event: KeyboardEvent) =>
  primaryOnly(event) && !event.shiftKey && event.key.toLowerCase() === 'r'

/** Whether a key press is for the player's own controls or a text field, and not for the prototype. */
function isForPlayerControls({ target, key }: KeyboardEvent, canvas: HTMLCanvasElement) {
  if (target === canvas || !(target instanceof Element)) return false
  // Space and Enter press the focused button in the player's bar
  if ((key === ' ' || key === 'Enter') && target.closest('button')) return true
  return target.matches('input, textarea') || !!target.closest('[role="menu"], [role="dialog"]')
}

export function handlePlayerKey(
  event: KeyboardEvent,
  engine: Engine | null,
  canvas: HTMLCanvasElement,
  actions: KeyActions,
) {
  if (!engine || engine.destroyed || isForPlayerControls(event, canvas)) return
  // the engine expects the old numeric key codes, because prototypes store them
  const pass = (phase: 'down' | 'up') => engine.presentKey(phase, event.keyCode, modifierFlagsOf(event))
  if (event.type === 'keyup') return void pass('up')
  const { inline, onClose, onRestart } = actions
  const state = engine.presentState({ peek: true })
  const done = (act: () => void) => {
    event.preventDefault()
    act()
  }
  const plain = !hasModifier(event) && !event.shiftKey
  const key = event.key.toLowerCase()

  if (inline && onClose && (key === 'escape' || (event.shiftKey && key === ' ' && !hasModifier(event))))
    return done(() => {
      if (key === 'escape' && state?.websiteBehaviours && pass('down')) actions.read()
      else onClose()
    })
  if (inline && onRestart && key === 'r' && plain)
    return done(() => {
      onRestart()
      actions.read()
    })
  if (key === 'z' && plain && state?.device && state.shortcuts)
    return done(() => {
      engine.presentSetOptions({ responsive: !state.responsive })
      actions.read()
    })
  if (pass('down')) return done(actions.read)
  if (inline) return
  if (isHideUiKey(event)) return done(actions.toggleUi)
  if (isReloadKey(event) && typeof window.quorix === 'object') return done(actions.reload)
  if (hasModifier(event)) return
  if (key === 'escape' && onClose)
    return done(() =>
      document.fullscreenElement ? void document.exitFullscreen().catch(() => {}) : onClose(),
    )
  if (event.key === '?') return done(actions.toggleShortcuts)
  if (!state?.shortcuts) return
  if (key === 'f') done(() => void toggleFullScreen())
}

/** Starts or ends full screen. If the browser doesn't allow it, nothing happens. */
const toggleFullScreen = () =>
  (document.fullscreenElement
    ? document.exitFullscreen()
    : document.documentElement.requestFullscreen()
  ).catch(() => {})
