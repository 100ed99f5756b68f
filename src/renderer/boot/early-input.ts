import type { EditorBridge } from '../../shared/bridge.ts'
import type { EarlyInput } from '../../shared/hands.ts'
import { keepEarlyInput } from '../early-input.ts'

let own: EarlyInput | undefined

/** What hands did in this editor's page so far. In the desktop application its first script has it from the start. */
export const earlyInput = (): EarlyInput =>
  (window.quorix as Partial<EditorBridge> | undefined)?.tab?.early ?? (own ??= keepEarlyInput())
