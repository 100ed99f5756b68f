import { useCallback, useRef, useSyncExternalStore } from 'react'
import { compareByWeight } from '../../../../shared/fonts/match.ts'
import { BUNDLED_URLS } from '../../fonts/bundled.ts'
import type { FontFamilyEntry } from './font-families.ts'

/**
 * The result of loading the font in which a family's name is shown: its CSS name, or a failure. A failed preview is
 * loaded again when the user next opens a list of fonts.
 */
export type PreviewState = { css: string; face?: FontFace } | { failed: true }
const FAILED: PreviewState = { failed: true }

/** Finished previews by family, oldest first. */
const previewStates = new Map<string, PreviewState>()
const listenersByFamily = new Map<string, Set<() => void>>()
/** Number of visible rows that show each family. */
const visibleRowsByFamily = new Map<string, number>()
const queue: (() => Promise<void>)[] = []
/**
 * Number of previews that load at the same time. It is low so that most previews are still waiting when the user
 * scrolls past their rows, and can then be skipped.
 */
const MAX_PARALLEL_LOADS = 4
/** Number of loaded fonts that the page keeps. If there are more, fonts that no row shows are removed. */
const MAX_LOADED_FACES = 300
/**
 * If an installed font was changed more recently than this, its designer may still be working on it and overwrite the
 * file.
 */
const FINISHED_AGE_MS = 60 * 24 * 60 * 60_000
let running = 0
let lastFaceNumber = 0

/**
 * Allows a variable font to be shown in all its weights. Without this the browser uses one weight and imitates bold.
 */
const ALL_WEIGHTS = { weight: '1 1000' }

/**
 * Returns the key of a family's preview. It contains the time when the font was changed, so that a new preview is
 * created for a new version of the font.
 */
const previewKey = (family: FontFamilyEntry) =>
  `${family.source}\n${family.family}\n${regularFaceOf(family)?.written ?? ''}`
/** Returns a font's name as a CSS string. Special characters are escaped, because the name can contain anything. */
export const toCssString = (name: string): string =>
  `"${name.replace(/["\\\p{Cc}]/gu, (sign) => `\\${sign.codePointAt(0)?.toString(16)} `)}"`

async function loadPreviewFace(family: FontFamilyEntry): Promise<PreviewState> {
  // the name would be unreadable in a font that contains only symbols
  if (family.faces[0]?.symbols) return FAILED
  if (family.source === 'local' && (await isFamilyNameUsableInCss(family)))
    return { css: toCssString(family.family) }
  if (typeof FontFace === 'undefined' || !document.fonts) return FAILED
  const name = `__fontPreview${++lastFaceNumber}`
  const source = await fontFaceSourceOf(family)
  if (!source) return FAILED
  const face = await new FontFace(name, source, family.variable ? ALL_WEIGHTS : {}).load()
  document.fonts.add(face)
  return { css: toCssString(name), face }
}

/**
 * Whether the browser can use an installed font by its name. It can't if the font was uploaded to the application, or
 * was installed after the browser started. Recently changed fonts are never used by name: the browser reads them
 * directly from their files, and the page would crash if a file was overwritten while the browser uses it.
 */
async function isFamilyNameUsableInCss(family: FontFamilyEntry): Promise<boolean> {
  const { source, postscriptName, written = 0 } = regularFaceOf(family) ?? {}
  if (source === 'user' && Date.now() - written < FINISHED_AGE_MS) return false
  if (source !== 'user' || !postscriptName || typeof FontFace === 'undefined') return true
  const known = new FontFace('installed', `local(${toCssString(postscriptName)})`)
  return known.load().then(
    () => true,
    () => false,
  )
}

/** Returns the family's face that is closest to upright and regular. */
const regularFaceOf = ({ faces }: FontFamilyEntry) =>
  [...faces].sort(
    (a, b) =>
      Number(a.italic) - Number(b.italic) ||
      Math.abs(a.weight - 400) - Math.abs(b.weight - 400) ||
      compareByWeight(a, b),
  )[0]

/** Removes the oldest loaded fonts that no row shows, until `MAX_LOADED_FACES` are left. */
function evictUnusedFaces(): void {
  let spare =
    [...previewStates.values()].filter((state) => 'face' in state && state.face).length - MAX_LOADED_FACES
  for (const [key, state] of previewStates) {
    if (spare <= 0) return
    if (!('face' in state) || !state.face || visibleRowsByFamily.has(key)) continue
    document.fonts.delete(state.face)
    previewStates.delete(key)
    spare--
  }
}

/** Lets failed previews load again, for example because the network is back. Called when a list of fonts opens. */
export function retryPreviews(): void {
  for (const [key, state] of previewStates)
    if ('failed' in state && !visibleRowsByFamily.has(key)) previewStates.delete(key)
}

async function fontFaceSourceOf(family: FontFamilyEntry): Promise<string | ArrayBuffer | null> {
  if (family.source === 'bundled') {
    const url = BUNDLED_URLS[family.faces[0]?.id ?? '']
    return url ? `url(${JSON.stringify(url)})` : null
  }
  const bridge = window.quorix?.role === 'editor' ? window.quorix.fonts : undefined
  if (!bridge) return null
  if (family.source === 'google')
    return new Uint8Array(await bridge.preview({ family: family.family, text: family.family })).buffer
  const face = regularFaceOf(family)
  return face ? new Uint8Array(await bridge.read({ id: face.id })).buffer : null
}

function startQueuedLoads() {
  while (running < MAX_PARALLEL_LOADS && queue.length > 0) {
    running++
    void queue
      .shift()?.()
      .finally(() => {
        running--
        startQueuedLoads()
      })
  }
}

/** Adds a preview to the loading queue. It is skipped if no row needs the preview any more when its turn comes. */
export function queuePreviewLoad(getFamily: () => FontFamilyEntry, familyKey: string): void {
  queue.push(async () => {
    if (!listenersByFamily.get(familyKey)?.size) return void listenersByFamily.delete(familyKey)
    const state = await loadPreviewFace(getFamily()).catch(() => FAILED)
    previewStates.set(familyKey, state)
    const told = listenersByFamily.get(familyKey) ?? []
    listenersByFamily.delete(familyKey)
    for (const tell of told) tell()
    evictUnusedFaces()
  })
  startQueuedLoads()
}

function subscribeToPreview(
  familyKey: string,
  getFamily: () => FontFamilyEntry,
  onLoaded: () => void,
): () => void {
  visibleRowsByFamily.set(familyKey, (visibleRowsByFamily.get(familyKey) ?? 0) + 1)
  const queued = listenersByFamily.has(familyKey)
  const callbacks = listenersByFamily.get(familyKey) ?? new Set()
  if (!previewStates.has(familyKey)) {
    callbacks.add(onLoaded)
    listenersByFamily.set(familyKey, callbacks)
    if (!queued) queuePreviewLoad(getFamily, familyKey)
  }
  return () => {
    callbacks.delete(onLoaded)
    const left = (visibleRowsByFamily.get(familyKey) ?? 1) - 1
    if (left > 0) visibleRowsByFamily.set(familyKey, left)
    else visibleRowsByFamily.delete(familyKey)
  }
}

/**
 * Returns the CSS font family with which a family's name is shown in the font itself. Undefined while the font is
 * loading, null if there is no preview.
 */
export function usePreviewFontFamily(family: FontFamilyEntry | null): string | null | undefined {
  const key = family && previewKey(family)
  const newest = useRef(family)
  newest.current = family
  const subscribe = useCallback(
    (tell: () => void) =>
      key ? subscribeToPreview(key, () => newest.current as FontFamilyEntry, tell) : () => {},
    [key],
  )
  const state = useSyncExternalStore(subscribe, () => (key ? previewStates.get(key) : undefined))
  if (!family) return null
  if (!state) return undefined
  return 'css' in state ? state.css : null
}
