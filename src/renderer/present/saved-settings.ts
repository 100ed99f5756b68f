import type { Engine } from '../../../engine/index.ts'
import { orderPresentationScales, type PresentationScale } from '../../shared/prototype/screens.ts'

/**
 * Stores the player's settings and the viewer's progress in the browser. If the browser blocks its storage, nothing is
 * saved.
 */

export interface WebOptions {
  /** Whether the prototype behaves like a website: Escape closes overlays, Tab moves between text fields, and so on. */
  websiteBehaviours: boolean
  /** Whether a prototype continues where the viewer left it. */
  keepState: boolean
}

const WEB_OPTIONS = 'quorix.present.web'
const SIDEBAR = 'quorix.present.sidebar'

function readStoredJson(key: string): unknown {
  try {
    return JSON.parse(localStorage.getItem(key) ?? 'null')
  } catch {
    return null
  }
}

function writeStored(key: string, value: string | null) {
  try {
    if (value === null) localStorage.removeItem(key)
    else localStorage.setItem(key, value)
  } catch {
    // the prototype continues even if the storage is full or blocked
  }
}

const asRecord = (value: unknown) =>
  value && typeof value === 'object' ? (value as Record<string, unknown>) : {}
const booleanOr = (value: unknown, usual: boolean) => (typeof value === 'boolean' ? value : usual)

export function readWebOptions(): WebOptions {
  const { websiteBehaviours, keepState } = asRecord(readStoredJson(WEB_OPTIONS))
  return { websiteBehaviours: booleanOr(websiteBehaviours, true), keepState: booleanOr(keepState, false) }
}
export const writeWebOptions = (patch: Partial<WebOptions>) =>
  writeStored(WEB_OPTIONS, JSON.stringify({ ...readWebOptions(), ...patch }))

export interface SavedScale {
  scale?: PresentationScale
  responsive?: boolean
}

const scaleKey = (file: string) => `quorix.present.scale:${file}`
export function readSavedScale(stateKey: string): SavedScale {
  const { scale, responsive } = asRecord(readStoredJson(scaleKey(stateKey)))
  return {
    ...(orderPresentationScales({}).includes(scale as PresentationScale) && {
      scale: scale as PresentationScale,
    }),
    ...(typeof responsive === 'boolean' && { responsive }),
  }
}
export const saveScale = (stateKey: string, kept: SavedScale) =>
  writeStored(scaleKey(stateKey), JSON.stringify(kept))

export const isSidebarOpen = () => readStoredJson(SIDEBAR) === 1
export const saveSidebarOpen = (open: boolean) => writeStored(SIDEBAR, open ? '1' : null)

export const progressKey = (stateKey: string, pageId = '', start = '') =>
  `quorix.present.state:${[stateKey, pageId, start].map(encodeURIComponent).join(':')}`

export const saveProgress = (engine: Engine, key: string) => writeStored(key, engine.presentSave())
export const forgetProgress = (key: string) => writeStored(key, null)
export function restoreProgress(engine: Engine, storageKey: string) {
  try {
    const text = localStorage.getItem(storageKey)
    if (text) engine.presentRestore(text)
  } catch {
    // if the storage is blocked, the prototype starts from its beginning
  }
}
