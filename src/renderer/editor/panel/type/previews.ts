import { useCallback, useRef, useSyncExternalStore } from 'react'
import { byWeight } from '../../../../shared/fonts/match.ts'
import { BUNDLED_URLS } from '../../fonts/bundled.ts'
import type { FontFamilyEntry } from './families.ts'

/** What a family's name is drawn with; a family that failed is tried again when a list of fonts opens next. */
export type PreviewState = { css: string; face?: FontFace } | { failed: true }
const FAILED: PreviewState = { failed: true }

/** In the order in which they came. */
const states = new Map<string, PreviewState>()
const waiting = new Map<string, Set<() => void>>()
/** How many rows show each family. */
const users = new Map<string, number>()
const queue: (() => Promise<void>)[] = []
/** A few at a time: rows that are scrolled past leave the queue before their turn. */
const AT_ONCE = 4
/** Loaded faces that the page keeps beyond those on show. */
const MOST_FACES = 300
/** A font that was written so lately may be in the works. */
const FINISHED_MS = 60 * 24 * 60 * 60_000
let running = 0
let serial = 0

/** Without it a variable font has one weight, and the browser makes up the bold ones. */
const ALL_WEIGHTS = { weight: '1 1000' }

/** A new version of a font has a preview of its own. */
const keyOf = (family: FontFamilyEntry) =>
  `${family.source}\n${family.family}\n${plainFace(family)?.written ?? ''}`
/** A name as CSS text, whatever its font's makers put into it. */
export const quoted = (name: string): string =>
  `"${name.replace(/["\\\p{Cc}]/gu, (sign) => `\\${sign.codePointAt(0)?.toString(16)} `)}"`

async function loadFace(family: FontFamilyEntry): Promise<PreviewState> {
  // its name would be a row of pictures
  if (family.faces[0]?.symbols) return FAILED
  if (family.source === 'local' && (await isInstalled(family))) return { css: quoted(family.family) }
  if (typeof FontFace === 'undefined' || !document.fonts) return FAILED
  const name = `__fontPreview${++serial}`
  const source = await sourceOf(family)
  if (!source) return FAILED
  const face = await new FontFace(name, source, family.variable ? ALL_WEIGHTS : {}).load()
  document.fonts.add(face)
  return { css: quoted(name), face }
}

/**
 * The browser knows the fonts of the system, but none that were uploaded or came after its start. It reads them where
 * they lie, and the page would crash when one is being written anew meanwhile.
 */
async function isInstalled(family: FontFamilyEntry): Promise<boolean> {
  const { source, postscriptName, written = 0 } = plainFace(family) ?? {}
  if (source === 'user' && Date.now() - written < FINISHED_MS) return false
  if (source !== 'user' || !postscriptName || typeof FontFace === 'undefined') return true
  const known = new FontFace('installed', `local(${quoted(postscriptName)})`)
  return known.load().then(
    () => true,
    () => false,
  )
}

/** The one nearest to upright and regular. */
const plainFace = ({ faces }: FontFamilyEntry) =>
  [...faces].sort(
    (a, b) =>
      Number(a.italic) - Number(b.italic) ||
      Math.abs(a.weight - 400) - Math.abs(b.weight - 400) ||
      byWeight(a, b),
  )[0]

/** Lets the oldest faces go that no row shows. */
function dropFaces(): void {
  let spare = [...states.values()].filter((state) => 'face' in state && state.face).length - MOST_FACES
  for (const [key, state] of states) {
    if (spare <= 0) return
    if (!('face' in state) || !state.face || users.has(key)) continue
    document.fonts.delete(state.face)
    states.delete(key)
    spare--
  }
}

/** A list of fonts opens: what couldn't be had before, perhaps for want of a network, may be there now. */
export function retryPreviews(): void {
  for (const [key, state] of states) if ('failed' in state && !users.has(key)) states.delete(key)
}

async function sourceOf(family: FontFamilyEntry): Promise<string | ArrayBuffer | null> {
  if (family.source === 'bundled') {
    const url = BUNDLED_URLS[family.faces[0]?.id ?? '']
    return url ? `url(${JSON.stringify(url)})` : null
  }
  const bridge = window.quorix?.role === 'editor' ? window.quorix.fonts : undefined
  if (!bridge) return null
  if (family.source === 'google')
    return new Uint8Array(await bridge.preview({ family: family.family, text: family.family })).buffer
  const face = plainFace(family)
  return face ? new Uint8Array(await bridge.read({ id: face.id })).buffer : null
}

function next() {
  while (running < AT_ONCE && queue.length > 0) {
    running++
    void queue
      .shift()?.()
      .finally(() => {
        running--
        next()
      })
  }
}

/** Queues one load; it is skipped when nobody waits for the family any more. */
export function request(family: () => FontFamilyEntry, key: string): void {
  queue.push(async () => {
    if (!waiting.get(key)?.size) return void waiting.delete(key)
    const state = await loadFace(family()).catch(() => FAILED)
    states.set(key, state)
    const told = waiting.get(key) ?? []
    waiting.delete(key)
    for (const tell of told) tell()
    dropFaces()
  })
  next()
}

function watch(key: string, family: () => FontFamilyEntry, tell: () => void): () => void {
  users.set(key, (users.get(key) ?? 0) + 1)
  const queued = waiting.has(key)
  const callbacks = waiting.get(key) ?? new Set()
  if (!states.has(key)) {
    callbacks.add(tell)
    waiting.set(key, callbacks)
    if (!queued) request(family, key)
  }
  return () => {
    callbacks.delete(tell)
    const left = (users.get(key) ?? 1) - 1
    if (left > 0) users.set(key, left)
    else users.delete(key)
  }
}

/** A family's own face as CSS; undefined while it loads, null when there is none. */
export function useFontPreview(family: FontFamilyEntry | null): string | null | undefined {
  const key = family && keyOf(family)
  const newest = useRef(family)
  newest.current = family
  const subscribe = useCallback(
    (tell: () => void) => (key ? watch(key, () => newest.current as FontFamilyEntry, tell) : () => {}),
    [key],
  )
  const state = useSyncExternalStore(subscribe, () => (key ? states.get(key) : undefined))
  if (!family) return null
  if (!state) return undefined
  return 'css' in state ? state.css : null
}
