import { MOD_ALT, MOD_CTRL, MOD_META, MOD_PRIMARY, MOD_SHIFT } from '../../../../engine/index.ts'
import { IS_MAC } from '../../../shared/design/keys.ts'

export { IS_MAC }

export const IS_WINDOWS = /Win/.test(typeof navigator === 'undefined' ? '' : (navigator.platform ?? ''))

export interface ModifierState {
  shiftKey: boolean
  altKey: boolean
  ctrlKey: boolean
  metaKey: boolean
}

/** Returns the modifier keys held during an event, as the bit flags that the engine expects. */
export function modifierFlagsOf(event: ModifierState, mac = IS_MAC): number {
  return (
    (event.shiftKey ? MOD_SHIFT : 0) |
    (event.altKey ? MOD_ALT : 0) |
    (event.ctrlKey ? MOD_CTRL : 0) |
    (event.metaKey ? MOD_META : 0) |
    ((mac ? event.metaKey : event.ctrlKey) ? MOD_PRIMARY : 0)
  )
}
