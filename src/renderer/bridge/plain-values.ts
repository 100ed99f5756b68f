/**
 * Converts values that pages pass to the bridge into plain data. Invalid values aren't rejected here, but by the main
 * process.
 */
import type { MenuStatePatch, NativeMenuItem, TabAttach, ThemeState } from '../../shared/bridge.ts'

export const toText = (value: unknown): string => String(value)
export const toOptionalText = (value: unknown): string | undefined =>
  value == null ? undefined : String(value)

/** Returns a copy of the value as JSON would store it. Returns null for values that JSON can't store. */
export function toPlainValue(value: unknown): unknown {
  const json = JSON.stringify(value)
  return json === undefined ? null : JSON.parse(json)
}

const MAX_MENU_ITEMS = 200
const MAX_MENU_LEVELS = 4

export function toPlainMenu(template: unknown, depth = 0): NativeMenuItem[] {
  if (!Array.isArray(template) || depth > MAX_MENU_LEVELS) return []
  return template.slice(0, MAX_MENU_ITEMS).map((item) => ({
    id: toOptionalText(item?.id),
    label: toOptionalText(item?.label),
    type: item?.type,
    checked: item?.checked === undefined ? undefined : Boolean(item.checked),
    enabled: item?.enabled === undefined ? undefined : Boolean(item.enabled),
    accelerator: toOptionalText(item?.accelerator),
    submenu: Array.isArray(item?.submenu) ? toPlainMenu(item.submenu, depth + 1) : undefined,
  }))
}

function toBooleanRecord(map: unknown): Record<string, boolean> | undefined {
  if (typeof map !== 'object' || map === null) return undefined
  const valid = Object.entries(map)
    .slice(0, 500)
    .filter(([key, on]) => typeof on === 'boolean' && key.length <= 100)
  return Object.fromEntries(valid)
}

export const toPlainMenuState = (patch: MenuStatePatch): MenuStatePatch => ({
  enabled: toBooleanRecord(patch?.enabled),
  checked: toBooleanRecord(patch?.checked),
})

export function parseTabAttach(value: unknown): TabAttach | null {
  const given = value as Record<string, unknown> | null
  if (typeof given?.tabId !== 'string' || typeof given.fileKey !== 'string') return null
  const attach: TabAttach = {
    tabId: given.tabId,
    fileKey: given.fileKey,
    mode: given.mode === 'prototype' ? 'prototype' : 'edit',
  }
  for (const key of ['pageId', 'nodeId', 'startNodeId'] as const) {
    if (typeof given[key] === 'string') attach[key] = given[key]
  }
  return attach
}

/**
 * Parses the theme that the main process has written into the page: preference, theme, contrast and underlined links,
 * for example "dark:dark:contrast:underline".
 */
export function parseEncodedTheme(encodedTheme: string): ThemeState {
  const [preference, resolved, contrast, underline] = encodedTheme.split(':')
  return {
    preference: preference === 'light' || preference === 'dark' ? preference : 'system',
    resolved: resolved === 'dark' ? 'dark' : 'light',
    contrast: contrast === 'contrast',
    underlineLinks: underline === 'underline',
  }
}
