/**
 * The state of the developer panel, which is stored on this device: changed design tokens for each theme, and a report
 * about elements of the page.
 */
import { useSyncExternalStore } from 'react'
import type { Theme } from '../../../shared/design/tokens.ts'
import {
  readDeviceObject,
  readDeviceValue,
  writeDeviceObject,
  writeDeviceValue,
} from '../../device-storage.ts'

export type Overrides = Readonly<Record<string, string>>

export interface ReportItem {
  id: string
  /** The page on which the element was picked, such as "editor". */
  view: string
  url: string
  label: string
  text: string
  selector: string
  size: readonly [width: number, height: number]
  /** CSS values of the element when it was picked. */
  before: Readonly<Record<string, string>>
  /** CSS values that the developer tries instead. */
  edits: Readonly<Record<string, string>>
  note: string
  at: number
}

export interface DevState {
  tokens: Readonly<Record<Theme, Overrides>>
  /** Entries of the report, newest first. */
  report: readonly ReportItem[]
}

const DEV_STORAGE_KEY = 'mirelo-dev-panel'
/** Storage key of an older format, which had one table of changed tokens for both themes. */
const OLD_KEY = 'mirelo-dev-tokens'
const THEMES = ['light', 'dark'] as const

export function loadDevState(): DevState {
  const state = (tokens: Partial<DevState['tokens']> = {}, report: readonly ReportItem[] = []): DevState => ({
    tokens: { light: tokens.light ?? {}, dark: tokens.dark ?? {} },
    report,
  })
  if (readDeviceValue(DEV_STORAGE_KEY)) {
    const { tokens, report } = readDeviceObject(DEV_STORAGE_KEY) as Partial<DevState>
    return state(tokens, report)
  }
  const both = readDeviceObject(OLD_KEY) as Overrides
  writeDeviceValue(OLD_KEY, null)
  return state({ light: both, dark: both })
}

let current = loadDevState()
const listeners = new Set<() => void>()

const formatCssRule = (selector: string, declarations: Overrides, suffix = '') => {
  const lines = Object.entries(declarations).map(([name, value]) => `  ${name}: ${value}${suffix};\n`)
  return lines.length > 0 ? `${selector} {\n${lines.join('')}}\n` : ''
}

/** Returns all changes to tokens and elements as a style sheet. */
export const changesAsCss = (state: DevState = current): string =>
  [
    ...THEMES.map((theme) => formatCssRule(`[data-theme="${theme}"]`, state.tokens[theme])),
    ...state.report.map(({ selector, edits }) => formatCssRule(selector, edits, ' !important')),
  ].join('')

/**
 * Applies the changes to the page. They are in a style sheet outside all cascade layers, so they override all design
 * tokens.
 */
export function applyStyleChanges(): void {
  let sheet = document.querySelector<HTMLStyleElement>('style[data-dev-panel]')
  if (!sheet) {
    sheet = document.createElement('style')
    sheet.setAttribute('data-dev-panel', '')
    document.head.append(sheet)
  }
  sheet.textContent = changesAsCss()
}

export function updateDevState(update: (state: DevState) => DevState): void {
  current = update(current)
  writeDeviceObject(DEV_STORAGE_KEY, current)
  applyStyleChanges()
  for (const listener of [...listeners]) listener()
}

const subscribe = (listener: () => void) => {
  listeners.add(listener)
  return () => {
    listeners.delete(listener)
  }
}
export const useDevState = (): DevState => useSyncExternalStore(subscribe, () => current)

export const setOverrides = (theme: Theme, next: (overrides: Overrides) => Overrides): void =>
  updateDevState((state) => ({ ...state, tokens: { ...state.tokens, [theme]: next(state.tokens[theme]) } }))

export const editReportItem = (id: string, edit: (item: ReportItem) => ReportItem): void =>
  updateDevState((state) => ({
    ...state,
    report: state.report.map((item) => (item.id === id ? edit(item) : item)),
  }))

/** Formats the report as Markdown, oldest entry first. */
export function reportAsMarkdown(items: readonly ReportItem[], now = new Date()): string {
  const lines = ['# Mirelo UI report', '', `${items.length} item(s), ${now.toLocaleString()}`, '']
  for (const item of [...items].reverse()) {
    lines.push(`## ${item.label} — ${item.view}`, '')
    lines.push(`- Selector: \`${item.selector}\``, `- Size: ${item.size[0]} × ${item.size[1]}`)
    if (item.text) lines.push(`- Text: “${item.text}”`)
    if (item.note) lines.push('', item.note)
    const edits = Object.entries(item.edits)
    if (edits.length > 0) lines.push('', 'Edits:')
    for (const [name, value] of edits) lines.push(`- ${name}: ${item.before[name] ?? '?'} → **${value}**`)
    lines.push('')
  }
  for (const theme of THEMES) {
    const overrides = Object.entries(current.tokens[theme])
    if (overrides.length === 0) continue
    lines.push(`## Tokens (${theme})`, '', ...overrides.map(([name, value]) => `- ${name}: **${value}**`), '')
  }
  return [...lines, '## CSS', '', '```css', changesAsCss().trim(), '```'].join('\n')
}
