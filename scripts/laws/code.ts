import { readFileSync } from 'node:fs'
import { type Browser, chromium, type Page } from 'playwright-core'
import { documentOf, type TestEngine, testEngine } from '../../engine/fixture.ts'
import { generateCodeForLayers } from '../../src/renderer/editor/features/clipboard/copy-code.ts'
import { ViewerDoc } from '../../src/renderer/editor/inspect/viewer-doc.ts'
import { isVectorClass } from '../../src/shared/dev/css-layer.ts'
import { layerPaddingOf } from '../../src/shared/dev/notes.ts'
import { isAutoLayoutMode, isGroup } from '../../src/shared/document/layer-kinds.ts'
import { tracksOf } from '../../src/shared/geometry/grid-tracks.ts'
import { hugsContent, sizingOf } from '../../src/shared/geometry/sizing.ts'
import type { EngineNodeChange } from '../../src/shared/schema/index.ts'
import { findBrowser } from '../setup.mjs'
import { Fault, type PropertyTest } from './law.ts'
import { randomPhoneScreen, SCREEN_SIZE } from './random-phone-screens.ts'

interface Case {
  layers: EngineNodeChange[]
}

const FACE = new URL('../../engine/text/faces/InterVariable.ttf', import.meta.url)
/**
 * Tolerated difference between a layer's box on the canvas and in the browser, in px. Browsers round text and borders
 * to whole pixels.
 */
const TOLERANCE_PX = 1

let browser: Browser | null = null
let page: Page | null = null

async function openBrowserPage(): Promise<Page> {
  browser ??= await chromium.launch({ executablePath: findBrowser() ?? undefined })
  if (!page) {
    page = await browser.newPage({ viewport: { width: SCREEN_SIZE.x + 40, height: SCREEN_SIZE.y + 40 } })
    const face = readFileSync(FACE).toString('base64')
    await page.setContent(`<!doctype html><style>
@font-face { font-family: Inter; font-weight: 100 900; src: url(data:font/ttf;base64,${face}) }
body { margin: 0 }</style><style id="rules"></style><main></main>`)
  }
  return page
}

/**
 * Builds a web page from the CSS that "Copy as code" returns. Each element must have the position and size of its layer
 * on the canvas.
 */
export const copiedCssLayout: PropertyTest<Case> = {
  generateCase: (d) => ({ layers: randomPhoneScreen(d) }),
  async checkCase({ layers }) {
    const known = new Set(['0:1'])
    const held = layers.filter(({ guid, parentIndex }) => {
      const isHeld = known.has(String(parentIndex!.guid))
      if (isHeld) known.add(String(guid))
      return isHeld
    })
    if (!held.length) return
    const engine = testEngine(documentOf(...structuredClone(held)))
    forceLayout(engine)
    const doc = new ViewerDoc(engine)
    const root = String(held[0]!.guid)
    const { markup, order } = layersToHtml(doc, root)
    const field = await openBrowserPage()
    await field.evaluate(
      ([rules, body]) => {
        document.querySelector('#rules')!.textContent = rules!
        document.querySelector('main')!.innerHTML = body!
      },
      [cssRulesById(await generateCodeForLayers(engine, [root], 'css-all'), doc, order), markup],
    )
    await field.evaluate(() => document.fonts.ready)
    const boxes = await field.evaluate(() =>
      [...document.querySelectorAll('main div')].map((each) => {
        const { x, y, width, height } = each.getBoundingClientRect()
        return [x, y, width, height]
      }),
    )
    const start = doc.boundsOnPage(root)!
    for (const [i, ref] of order.entries()) {
      const { x, y, width, height } = doc.boundsOnPage(ref)!
      const meant = [x - start.x, y - start.y, width, height]
      if (differsFromBrowserLayout(engine, ref)) return
      const isOff = meant.some((side, at) => Math.abs(side - boxes[i]![at]!) > TOLERANCE_PX)
      if (isOff && wrapsDifferentlyIfWider(engine, ref)) return
      if (isOff)
        throw new Fault(
          `${describeNesting(doc, ref)} lies elsewhere {${JSON.stringify({ ref, meant, seen: boxes[i] })}`,
        )
    }
  },
  async end() {
    await browser?.close()
    browser = page = null
  },
}

/**
 * Makes the engine lay out the page, by changing the opacity of every layer and restoring it. Without a change, an
 * opened page would keep its stored boxes.
 */
function forceLayout(engine: TestEngine) {
  const refs = engine.readNodes(['0:1'], { subtree: true, fields: [] }).map(({ guid }) => guid)
  const all = engine.readNodes(refs.slice(1), { fields: ['opacity'] })
  engine.setProps(refs.slice(1), { opacity: 0.9 })
  for (const { guid, opacity = 1 } of all) engine.setProps([guid], { opacity })
  engine.it.updateDerivedState()
}

const escapeHtml = (text: string) => text.replace(/&/g, '&amp;').replace(/</g, '&lt;')

/**
 * Returns the HTML of a text layer, with one `span` for each run of styled text and the class that the copied CSS uses
 * for it.
 */
function textMarkup({ textData = {} }: EngineNodeChange): string {
  const { characters = '', characterStyleIDs: ids = [] } = textData
  const seen: number[] = []
  let markup = ''
  for (let from = 0, to = 0; from < characters.length; from = to) {
    const id = ids[from] ?? 0
    while (to < characters.length && (ids[to] ?? 0) === id) to++
    const text = characters.slice(from, to)
    if (id && text.trim() && !seen.includes(id)) seen.push(id)
    markup += id ? `<span class="run-${seen.indexOf(id) + 1}">${escapeHtml(text)}</span>` : escapeHtml(text)
  }
  return markup
}

function layersToHtml(doc: ViewerDoc, root: string) {
  const order: string[] = []
  const elementOf = (ref: string): string => {
    order.push(ref)
    const { node } = doc.readInspectInput(ref)!
    const id = `l${order.length - 1}`
    const children = isVectorClass(node) ? [] : doc.readAssetNode(ref)!.children
    return `<div id="${id}">${node.type === 'TEXT' ? textMarkup(node) : children.map(elementOf).join('')}</div>`
  }
  return { markup: elementOf(root), order }
}

/**
 * Turns copied CSS into rules for the page. Each layer's CSS starts with a comment with its name, which is replaced by
 * the selector of its element.
 */
function cssRulesById(css: string, doc: ViewerDoc, order: readonly string[]): string {
  let at = 0
  const heads = order.map((ref) => {
    const head = `/* ${doc.readAssetNode(ref)!.name} */\n`
    const from = css.indexOf(head, at)
    if (from < 0) throw new Fault('A layer has no code')
    at = from + head.length
    return { from, at }
  })
  return heads.map((head, i) => `#l${i} {\n${css.slice(head.at, heads[i + 1]?.from)}\n}`).join('\n')
}

const describeNesting = (doc: ViewerDoc, ref: string) => {
  const parent = doc.parentOf(ref)
  const kindOf = (each: string) => doc.readAssetNode(each)!.name.split(' ')[0]
  return `${kindOf(ref)} in ${parent ? kindOf(parent) : 'the page'}`
}

/**
 * Whether browsers and the canvas lay out this layer differently by design:
 * - its children overflow, which browsers shrink
 * - a text fills its parent, because browsers don't make it smaller than its content
 * - a child fills a parent that hugs its content
 */
function differsFromBrowserLayout(engine: TestEngine, ref: string): boolean {
  const parent = engine.readNode(ref, { childIds: true })!
  const { size, childIds = [] } = parent
  const children = engine
    .readNodes([...childIds])
    .filter(({ stackPositioning }) => stackPositioning !== 'ABSOLUTE')
  const isSizedByContent = (each: EngineNodeChange) =>
    isGroup(each) || hugsContent(each, 'x') || hugsContent(each, 'y')
  if (children.some((each) => isSizedByContent(each) && differsFromBrowserLayout(engine, String(each.guid))))
    return true
  if (!isAutoLayoutMode(parent.stackMode)) return false
  const runsOver = children.some(({ transform, size: own }) => {
    const { m02 = 0, m12 = 0 } = transform ?? {}
    return (
      m02 < -TOLERANCE_PX ||
      m12 < -TOLERANCE_PX ||
      m02 + own!.x > size!.x + TOLERANCE_PX ||
      m12 + own!.y > size!.y + TOLERANCE_PX
    )
  })
  if (runsOver) return true
  if (parent.stackMode === 'GRID') return hasHuggingTracksWithFill(parent, children)
  return children.some((child) => {
    // Browsers never make an element smaller than its padding.
    const [top, right, bottom, left] = layerPaddingOf(child)
    if (child.size!.x < left + right || child.size!.y < top + bottom) return true
    const fills = (['x', 'y'] as const).filter((axis) => sizingOf(child, parent, axis) === 'FILL')
    return fills.some((axis) => child.type === 'TEXT' || hugsContent(parent, axis))
  })
}

/**
 * Whether a text wraps differently when it is 1/32 px wider. Browsers measure in steps of 1/64 px, so such a text may
 * have fewer lines there.
 */
function wrapsDifferentlyIfWider({ it, setProps }: TestEngine, ref: string): boolean {
  const { type, laid } = it.doc.node(ref)!
  if (type !== 'TEXT') return false
  const { x, y } = laid.size
  setProps([ref], { size: { x: x + 1 / 32, y } })
  it.updateDerivedState()
  return it.doc.node(ref)!.laid.size.y !== y
}

/** Whether a grid has rows or columns that hug their content while a child fills them. */
const hasHuggingTracksWithFill = (grid: EngineNodeChange, children: readonly EngineNodeChange[]): boolean =>
  (
    [
      ['columns', 'x'],
      ['rows', 'y'],
    ] as const
  ).some(([kind, axis]) => {
    const tracks = tracksOf(grid, kind)
    const hasHugs = !tracks.length || tracks.some(({ sizing }) => sizing.type === 'HUG')
    return hasHugs && children.some((child) => sizingOf(child, grid, axis) === 'FILL')
  })
