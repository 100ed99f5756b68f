import type { Engine } from '../../../engine/index.ts'
import { IS_MAC } from '../../shared/design/keys.ts'
import { modifiersOf } from '../editor/input/keys.ts'

/** What a player's page does itself. */
export interface KeyActions {
  /** Embedded beside a canvas: most keys belong to the page around it. */
  inline: boolean
  onClose?: () => void
  onRestart?: () => void
  toggleUi(): void
  toggleShortcuts(): void
  reload(): void
  /** After whatever may have changed what shows. */
  read(): void
}

/** Where the backslash lies on keyboards of other countries. */
const HIDE_UI_KEYS = "\\^§`$'|º@₩"

const held = ({ metaKey, ctrlKey, altKey }: KeyboardEvent) => metaKey || ctrlKey || altKey
const primaryOnly = ({ metaKey, ctrlKey, altKey }: KeyboardEvent) =>
  !altKey && (IS_MAC ? metaKey && !ctrlKey : ctrlKey && !metaKey)

const isHideUiKey = (event: KeyboardEvent) =>
  primaryOnly(event) && (event.code === 'Backslash' || HIDE_UI_KEYS.includes(event.key))
const isReloadKey = (event: KeyboardEvent) =>
  primaryOnly(event) && !event.shiftKey && event.key.toLowerCase() === 'r'

/** Keys of the interface over a presentation, or of its own text field, aren't the prototype's. */
function isElsewhere({ target, key }: KeyboardEvent, canvas: HTMLCanvasElement) {
  if (target === canvas || !(target instanceof Element)) return false
  // buttons of the player's bar are pressed by keys too
  if ((key === ' ' || key === 'Enter') && target.closest('button')) return true
  return target.matches('input, textarea') || !!target.closest('[role="menu"], [role="dialog"]')
}

export function onPresentKey(
  event: KeyboardEvent,
  engine: Engine | null,
  canvas: HTMLCanvasElement,
  actions: KeyActions,
) {
  if (!engine || engine.destroyed || isElsewhere(event, canvas)) return
  // the engine's calls take the old numbers of keys, as prototypes store them
  const pass = (phase: 'down' | 'up') => engine.presentKey(phase, event.keyCode, modifiersOf(event))
  if (event.type === 'keyup') return void pass('up')
  const { inline, onClose, onRestart } = actions
  const state = engine.presentState({ peek: true })
  const done = (act: () => void) => {
    event.preventDefault()
    act()
  }
  const plain = !held(event) && !event.shiftKey
  const key = event.key.toLowerCase()

  if (inline && onClose && (key === 'escape' || (event.shiftKey && key === ' ' && !held(event))))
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
  if (held(event)) return
  if (key === 'escape' && onClose)
    return done(() =>
      document.fullscreenElement ? void document.exitFullscreen().catch(() => {}) : onClose(),
    )
  if (event.key === '?') return done(actions.toggleShortcuts)
  if (!state?.shortcuts) return
  if (key === 'f') done(() => void toggleFullScreen())
}

/** Either fails where the page may not: then nothing changes. */
const toggleFullScreen = () =>
  (document.fullscreenElement
    ? document.exitFullscreen()
    : document.documentElement.requestFullscreen()
  ).catch(() => {})
