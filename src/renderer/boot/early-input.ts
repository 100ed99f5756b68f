import type { EditorBridge } from '../../shared/bridge.ts'
import type { EarlyInput } from '../../shared/early-input.ts'
import { recordEarlyInput } from '../early-input.ts'

let recorded: EarlyInput | undefined

/**
 * Returns the user's input from before the editor's file was open. In the desktop application the page's first script
 * records it; in a browser, recording starts with the first call.
 */
export const earlyInputOfPage = (): EarlyInput =>
  (window.quorix as Partial<EditorBridge> | undefined)?.tab?.early ?? (recorded ??= recordEarlyInput())
