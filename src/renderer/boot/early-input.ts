import type { EditorBridge } from '../../shared/bridge.ts'
import type { EarlyInput } from '../../shared/early-input.ts'
import { recordEarlyInput } from '../early-input.ts'

let recorded: EarlyInput | undefined

/**
 * Returns the input that the user has made in an editor page before its file was open. In the desktop application, the
 * page's first script records this input. In a browser, the first call of this function starts the recording.
 */
export const earlyInputOfPage = (): EarlyInput =>
  (window.quorix as Partial<EditorBridge> | undefined)?.tab?.early ?? (recorded ??= recordEarlyInput())
