import type { CaptureBox } from '../../../../../shared/agents/capture/index.ts'
import { seen } from './colors.ts'
import { makeAllReal } from './made.ts'
import { around } from './measures.ts'
import { reading } from './reading.ts'
import { walk } from './walk.ts'

export interface Walked {
  /** Null when nothing of it can be seen. */
  tree: CaptureBox | null
  title: string
  /** Of the page, as "#RRGGBBAA". */
  bg: string
  /** Of the whole page, in px. */
  height: number
  /** There were more boxes than may be read: some of the page is missing. */
  isCut: boolean
  /** How many of the marks that style sheets put before and after elements are missing. */
  unmade: number
}

/** Writes down the boxes and texts of one part as they stand. Null when the selector finds nothing. */
export function walkPage(selector: string, mostBoxes: number): Walked | null {
  const root = find(selector)
  if (!root) return null
  Object.assign(reading, { root, mostBoxes })
  // fields hide what their form and the document can do under the same name: a search may have one called "matches"
  for (const field of document.querySelectorAll('[name]')) {
    const name = field.getAttribute('name')!
    if (name in HTMLFormElement.prototype || name in Document.prototype) field.removeAttribute('name')
  }
  makeAllReal(document)
  const found = walk(root, getComputedStyle(root))
  const { above, isCut, unmade } = reading
  const [own, ...others] = found
  const hasBox = own?.tag === root.localName && others.length === 0
  const all = hasBox ? [...(own.children ?? []), ...above] : [...found, ...above]
  const back = [document.body, document.documentElement].map(
    (one) => one && seen(getComputedStyle(one).backgroundColor),
  )
  return {
    tree: hasBox ? { ...own, children: all } : all.length > 0 ? around(root.localName, all) : null,
    title: (document.querySelector('title')?.textContent ?? '').trim().slice(0, 300),
    bg: back.find(Boolean) ?? '#FFFFFF',
    height: (document.scrollingElement ?? document.documentElement).scrollHeight,
    isCut,
    unmade,
  }
}

function find(selector: string): Element | null {
  try {
    return document.querySelector(selector)
  } catch {
    // no selector at all finds nothing either
    return null
  }
}
