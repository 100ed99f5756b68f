import { useEffect, useState, useSyncExternalStore } from 'react'
import { fontKey } from '../../../shared/fonts/match.ts'
import { useEditor } from '../controller/hooks.ts'
import { FALLBACK_FAMILIES } from '../fonts/bundled.ts'
import type { FontManager, FontName } from '../fonts/font-manager.ts'
import { fonts as pageFonts } from '../fonts/index.ts'
import type { DocumentFacts } from '../load/document.ts'
import type { DocumentSource } from '../source/document-source.ts'
import { whenIdle } from './scheduling.ts'

const PREFETCH_AFTER_MS = 2000
const PREFETCH_IDLE_MS = 4000
/** Delay after a change before the document's fonts are listed again, in ms. */
const LIST_FONTS_DELAY_MS = 1000
const READ_IDLE_MS = 4000
const READ_SLICE_MS = 8

const keyOf = ({ family, style }: FontName) => `${family}\n${style}`

/**
 * Makes the fonts of the file's organisation and team available in this page. Returns a function to call when the file
 * closes.
 */
export function applyFontScope(
  source: Pick<DocumentSource, 'fileSpace' | 'orgName'>,
  fontManager: Pick<FontManager, 'setScope'> = pageFonts,
): () => void {
  const space = source.fileSpace?.() ?? null
  fontManager.setScope(space && { ...space, orgName: null })
  let wanted = true
  if (space && source.orgName) {
    source.orgName(space.orgId).then(
      (orgName) => {
        if (wanted && orgName) fontManager.setScope({ ...space, orgName })
      },
      () => {},
    )
  }
  return () => {
    wanted = false
  }
}

/** The fonts that a document needs, each in one of the two lists. */
export interface FontPlan {
  /** Fonts to load at once: the fonts of the page that is shown first, and fonts that belong to no page. */
  first: FontName[]
  later: FontName[]
}

/** Divides a document's fonts into those to load at once and those of other pages. */
export function planFontLoading(
  {
    fonts,
    fontsByPage,
    needsFallbackFont,
  }: Pick<DocumentFacts, 'fonts' | 'fontsByPage' | 'needsFallbackFont'>,
  shownPageId: string | null | undefined,
): FontPlan {
  const taken = new Set<string>()
  const fresh = (list: readonly FontName[]) =>
    list.filter((font) => !taken.has(keyOf(font)) && taken.add(keyOf(font)))
  const shown = shownPageId && fontsByPage.has(shownPageId) ? shownPageId : [...fontsByPage.keys()][0]
  const first = fresh((shown && fontsByPage.get(shown)) || [])
  const later = [...fontsByPage].flatMap(([id, list]) => (id === shown ? [] : fresh(list)))
  // add the fonts that belong to no page, for example those of text styles
  first.push(...fresh(fonts))
  const [fallback] = FALLBACK_FAMILIES
  if (needsFallbackFont && fallback) first.push(...fresh([{ family: fallback, style: 'Regular' }]))
  return { first, later }
}

export interface RequestOptions {
  request?: (font: FontName) => void
  /** Whether to load the fonts of other pages as well, when the browser is idle. */
  prefetch?: boolean
  delayMs?: number
}

/** Loads the fonts of a plan. Returns a function that stops loading those of other pages. */
export function requestFonts(plan: FontPlan, options: RequestOptions = {}): () => void {
  const { request = ({ family, style }) => pageFonts.request(family, style), prefetch = false } = options
  for (const font of plan.first) request(font)
  if (!prefetch || plan.later.length === 0) return () => {}
  const queue = [...plan.later]
  let cancelIdle = () => {}
  const next = () => {
    cancelIdle = whenIdle(() => {
      // load all styles of a family together, because they often share a file
      const family = queue[0]?.family
      while (queue[0]?.family === family) request(queue.shift() as FontName)
      if (queue.length > 0) next()
    }, PREFETCH_IDLE_MS)
  }
  const timer = setTimeout(next, options.delayMs ?? PREFETCH_AFTER_MS)
  return () => {
    clearTimeout(timer)
    cancelIdle()
  }
}

// `pageFonts.missing()` returns a new array each time. Return the previous array if its content is the same, otherwise
// React would render again and again.
let shownMissing: FontName[] = []
const currentMissingFonts = () => {
  const next = pageFonts.missing()
  if (next.map(keyOf).join('\n\n') !== shownMissing.map(keyOf).join('\n\n')) shownMissing = next
  return shownMissing
}

/** Returns the fonts that the open document uses and that aren't available on this device. */
export function useMissingFonts(): FontName[] {
  const { engine } = useEditor()
  const missing = useSyncExternalStore(pageFonts.onMissingChange, currentMissingFonts)
  const [used, setUsed] = useState<FontName[]>([])
  const some = missing.length > 0
  useEffect(() => {
    // searching all texts for their fonts takes time, so only do it if a font is missing
    if (!some) return setUsed([])
    let timer: ReturnType<typeof setTimeout> | undefined
    let cancelIdle = () => {}
    const read = () => {
      cancelIdle = whenIdle(() => {
        if (engine.destroyed) return
        const found = engine.documentFontsNext(READ_SLICE_MS)
        if (found) setUsed(found)
        else read()
      }, READ_IDLE_MS)
    }
    read()
    const off = engine.onDocumentChanged(() => {
      clearTimeout(timer)
      cancelIdle()
      timer = setTimeout(read, LIST_FONTS_DELAY_MS)
    })
    return () => {
      clearTimeout(timer)
      cancelIdle()
      off()
    }
  }, [engine, some])
  // leave out missing fonts that the document no longer uses, and repetitions that differ only in spelling
  const gone = new Set(missing.map(fontKey))
  return used.filter((font) => gone.delete(fontKey(font)))
}
