import { liveInteractions } from '../../src/shared/prototype/interactions.ts'
import { MOD_ALT, MOD_CTRL, MOD_META, MOD_SHIFT } from '../engine.ts'
import type { Layer } from '../layer.ts'
import { performActions } from './actions.ts'
import { interactiveLayersOf } from './interactive-layers.ts'
import { closeOverlay, goToAdjacentScreen } from './navigation.ts'
import type { PrototypeRun } from './run.ts'
import { scrollLayerTo, scrollStateOf } from './scroll-animations.ts'

const [TAB, ENTER, ESCAPE, SPACE, PAGE_UP, PAGE_DOWN, END, HOME] = [9, 13, 27, 32, 33, 34, 35, 36]
const [LEFT, UP, RIGHT, DOWN] = [37, 38, 39, 40]
const [N, R, Z] = [78, 82, 90]
/**
 * Modifier bits and their key codes. If an event says that a modifier isn't pressed, its key counts as released, even
 * if the key-up event is missing.
 */
const MODIFIERS: readonly [bit: number, codes: readonly number[]][] = [
  [MOD_SHIFT, [16]],
  [MOD_CTRL, [17]],
  [MOD_ALT, [18]],
  [MOD_META, [91, 92, 93, 224]],
]
/** Number of CSS pixels by which an arrow key scrolls. */
const LINE = 40

/**
 * Handles key presses. Interactions of the prototype come first, then the player's shortcuts, then the keys that
 * scroll, as on web pages.
 */
export class Keyboard {
  readonly #pressedKeys = new Set<number>()

  constructor(readonly run: PrototypeRun) {}

  /**
   * Forgets all pressed keys. Called when a text field takes the keyboard, because it also receives their key-up
   * events.
   */
  forgetPressedKeys() {
    this.#pressedKeys.clear()
  }

  handleKeyEvent(phase: 'down' | 'up', keyCode: number, modifiers: number): boolean {
    for (const [bit, codes] of MODIFIERS)
      if (!(modifiers & bit)) for (const each of codes) this.#pressedKeys.delete(each)
    // operating systems may swallow the key-up events of shortcuts, so the release of a modifier releases all keys
    if (phase === 'up') {
      if (!keyCode || MODIFIERS.some(([, codes]) => codes.includes(keyCode))) this.forgetPressedKeys()
      this.#pressedKeys.delete(keyCode)
      return false
    }
    const { run } = this
    run.sceneTransition.finishReleased()
    const repeated = this.#pressedKeys.has(keyCode)
    this.#pressedKeys.add(keyCode)
    const typing = run.fields.focusedField !== null
    if (run.fields.handleKey(keyCode)) return true
    const own = this.#interactionForPressedKeys()
    if (own) {
      if (!repeated) for (const { actions } of own.interactions) performActions(run, own.layer, actions ?? [])
      return true
    }
    // the Enter key has just ended typing in a text field, so it does nothing else
    if (typing && keyCode === ENTER) return true
    const { shortcuts, websiteBehaviours } = run.player.options
    const plain = !(modifiers & ~MOD_SHIFT)
    if (!plain) return false
    return (
      (shortcuts && this.#handlePlayerShortcut(keyCode, modifiers)) ||
      (websiteBehaviours && this.#handleWebsiteKey(keyCode, modifiers))
    )
  }

  /** Returns the topmost layer with an interaction for exactly the pressed keys. */
  #interactionForPressedKeys() {
    for (const { node } of [...this.run.visibleScreens].reverse())
      for (const layer of [...interactiveLayersOf(node).keyed].reverse()) {
        const interactions = liveInteractions(layer.get('prototypeInteractions')).filter(({ event }) => {
          const { keyCodes = [], triggerDevice = 'KEYBOARD' } = event?.keyTrigger ?? {}
          if (event?.interactionType !== 'ON_KEY_DOWN' || triggerDevice !== 'KEYBOARD' || !keyCodes.length)
            return false
          return (
            keyCodes.length === this.#pressedKeys.size &&
            keyCodes.every((code) => this.#pressedKeys.has(code))
          )
        })
        if (interactions.length) return { layer, interactions }
      }
    return null
  }

  #handlePlayerShortcut(code: number, modifiers: number): boolean {
    if (modifiers) return false
    const { run } = this
    switch (code) {
      case RIGHT:
      case SPACE:
      case N:
        goToAdjacentScreen(run, 1)
        return true
      case LEFT:
        goToAdjacentScreen(run, -1)
        return true
      case R:
        run.player.restart()
        return true
      case Z: {
        const order = run.scaleOrder
        run.player.options.scale = order[(order.indexOf(run.scale) + 1) % order.length]!
        run.refitScreens()
        return true
      }
    }
    return false
  }

  #handleWebsiteKey(code: number, modifiers: number): boolean {
    const { run } = this
    if (code === ESCAPE && run.state.overlays.length) {
      closeOverlay(run, null)
      return true
    }
    if (code === TAB) return run.fields.focusAdjacentField(modifiers & MOD_SHIFT ? -1 : 1)
    const top = run.visibleScreens.at(-1)
    if (!top) return false
    const page = top.view.y * 0.9
    const line = LINE / top.scale
    const by: Record<number, number> = {
      [UP]: -line,
      [DOWN]: line,
      [PAGE_UP]: -page,
      [PAGE_DOWN]: page,
      [HOME]: Number.NEGATIVE_INFINITY,
      [END]: Number.POSITIVE_INFINITY,
    }
    return by[code] !== undefined && this.#scrollVertically(top.node, by[code])
  }

  #scrollVertically(layer: Layer, by: number): boolean {
    const known = scrollStateOf(this.run, layer)
    if (!known || known.most.y <= 0) return false
    scrollLayerTo(this.run, layer, { x: known.at.x, y: known.at.y + by }, null)
    return true
  }
}
