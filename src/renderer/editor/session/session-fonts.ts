import { useEffect, useState, useSyncExternalStore } from 'react'
import { fontKey } from '../../../shared/fonts/match.ts'
import { useEditor } from '../controller/hooks.ts'
import { FALLBACK_FAMILIES } from '../fonts/bundled.ts'
import { fonts as pageFonts } from '../fonts/index.ts'
import type { FontManager, FontName } from '../fonts/manager.ts'
import type { DocumentFacts } from '../load/document.ts'
import type { DocumentSource } from '../source/contract.ts'
import { whenIdle } from './idle.ts'

const PREFETCH_AFTER_MS = 2000
const PREFETCH_IDLE_MS = 4000
/** After the last change. */
const READ_FONTS_MS = 1000
const READ_IDLE_MS = 4000
const READ_SLICE_MS = 8

const keyOf = ({ family, style }: FontName) => `${family}\n${style}`

/** Tells the page's fonts whose file is open: its organisation's and team's fonts join. */
export function applyFontScope(
  source: Pick<DocumentSource, 'fileSpace' | 'orgName'>,
  fonts: Pick<FontManager, 'setScope'> = pageFonts,
): () => void {
  const space = source.fileSpace?.() ?? null
  fonts.setScope(space && { ...space, orgName: null })
  let wanted = true
  if (space && source.orgName) {
    source.orgName(space.orgId).then(
      (orgName) => {
        if (wanted && orgName) fonts.setScope({ ...space, orgName })
      },
      () => {},
    )
  }
  return () => {
    wanted = false
  }
}

export interface FontPlan {
  /** Of the page that is shown first. */
  first: FontName[]
  later: FontName[]
}

export function planFonts(
  {
    fonts,
    fontsByPage,
    needsFallbackFont,
  }: Pick<DocumentFacts, 'fonts' | 'fontsByPage' | 'needsFallbackFont'>,
  page: string | null | undefined,
): FontPlan {
  const taken = new Set<string>()
  const fresh = (list: readonly FontName[]) =>
    list.filter((font) => !taken.has(keyOf(font)) && taken.add(keyOf(font)))
  const shown = page && fontsByPage.has(page) ? page : [...fontsByPage.keys()][0]
  const first = fresh((shown && fontsByPage.get(shown)) || [])
  const later = [...fontsByPage].flatMap(([id, list]) => (id === shown ? [] : fresh(list)))
  // fonts of no page: of styles and of layers that hang loose
  first.push(...fresh(fonts))
  const [fallback] = FALLBACK_FAMILIES
  if (needsFallbackFont && fallback) first.push(...fresh([{ family: fallback, style: 'Regular' }]))
  return { first, later }
}

export interface RequestOptions {
  request?: (font: FontName) => void
  /** Fetches the other pages' fonts, too, when the page has nothing else to do. */
  prefetch?: boolean
  delayMs?: number
}

export function requestFonts(plan: FontPlan, options: RequestOptions = {}): () => void {
  const { request = ({ family, style }) => pageFonts.request(family, style), prefetch = false } = options
  for (const font of plan.first) request(font)
  if (!prefetch || plan.later.length === 0) return () => {}
  const queue = [...plan.later]
  let cancelIdle = () => {}
  const next = () => {
    cancelIdle = whenIdle(() => {
      // one family at a time: its styles often share a file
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

// the manager answers a new list each time; React wants the same one while nothing changed
let shownMissing: FontName[] = []
const missingNow = () => {
  const next = pageFonts.missing()
  if (next.map(keyOf).join('\n\n') !== shownMissing.map(keyOf).join('\n\n')) shownMissing = next
  return shownMissing
}

/** The fonts that the open document uses and this computer hasn't got. */
export function useMissingFonts(): FontName[] {
  const { engine } = useEditor()
  const missing = useSyncExternalStore(pageFonts.onMissingChange, missingNow)
  const [used, setUsed] = useState<FontName[]>([])
  const some = missing.length > 0
  useEffect(() => {
    // looking through every text is only worth it when there is something to look for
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
      timer = setTimeout(read, READ_FONTS_MS)
    })
    return () => {
      clearTimeout(timer)
      cancelIdle()
      off()
    }
  }, [engine, some])
  // a font that was asked for and is used no more isn't missed; one that is spelled in two ways is named once
  const gone = new Set(missing.map(fontKey))
  return used.filter((font) => gone.delete(fontKey(font)))
}
