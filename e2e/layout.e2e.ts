import { mkdtempSync, readFileSync, rmSync } from 'node:fs'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { layer, random } from '../engine/fixture.ts'
import type { Box } from '../engine/layer.ts'
import { needs } from '../scripts/needs.ts'
import { TEXT_DOCUMENT } from '../src/renderer/editor/samples/text.ts'
import type { EngineNodeChange } from '../src/shared/schema/index.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'
import { installRareFont, RARE_FAMILY, UPRIGHT } from './faces.ts'
import { captureCanvasArea, decodePng, greatestDifference } from './image-difference.ts'
import { type Design, designToHtml, generateDesign } from './random-designs.ts'
import { openSampleInEditor, setUpWebBuild } from './web.ts'

// Compares random designs as layers and as HTML, with the same fonts. Every box and line must have the same position as
// in the browser, or the CSS that developers copy would be wrong.

const web = setUpWebBuild()
const home = mkdtempSync(join(tmpdir(), 'home-'))
let app: Application
beforeAll(async () => {
  await installRareFont(home)
  app = await startApplication({ env: { HOME: home }, settings: { theme: 'light' } })
})
afterAll(async () => {
  await app?.stop()
  rmSync(home, { recursive: true, force: true })
})

const DESIGNS = 50
const INTER = readFileSync(UPRIGHT).toString('base64')
/** The fallback fonts for Hebrew are the same families as in the engine, in the same order. */
const SHEET = `font:16px Twin,'Noto Sans Hebrew','DejaVu Sans';position:absolute;left:0;top:0`

/** Creates a file in the application with these layers, and waits until their fonts are loaded. */
async function createFileWith(name: string, nodeChanges: EngineNodeChange[]): Promise<EditorControls> {
  const editor = await openEditor(app, name)
  await editor.page.evaluate((nodeChanges) => {
    const { engine, store } = window.__quorixEditor!
    for (const { parentIndex } of nodeChanges) if (parentIndex?.guid === '0:1') parentIndex.guid = store.page
    engine.applyChanges({ type: 'NODE_CHANGES', sessionID: 0, nodeChanges }, 'user')
  }, nodeChanges)
  await waitForFonts(editor)
  return editor
}

/** Waits for the fonts by exporting the layers, since an export is only ready when it has all of its fonts. */
const waitForFonts = ({ page }: EditorControls) =>
  waitUntil('the fonts', () =>
    page.evaluate(() => {
      const constraint = { type: 'CONTENT_WIDTH', value: 8 }
      return window.__quorixEditor!.engine.exportNodes([], { imageType: 'PNG', constraint }).status === 'ok'
    }),
  )

function layersOf(design: Design, guid: () => string, parent: string, position: string): EngineNodeChange[] {
  const id = guid()
  return [
    layer(id, parent, position, design.fields),
    ...design.children.flatMap((child, i) => layersOf(child, guid, id, String.fromCharCode(33 + i))),
  ]
}

/**
 * A layer's box in its design. Each of its text lines has the index of its first character, its left end and its
 * baseline.
 */
type Measures = Box & { lines: { from: number; x: number; baseline: number }[] }

/** Runs in the page. Adds HTML next to the editor, isolated from the editor's styles, and measures every element. */
async function measureMarkup([markup, face, sheet]: readonly string[]): Promise<Measures[]> {
  const bytes = Uint8Array.from(atob(face), (letter) => letter.charCodeAt(0))
  document.fonts.add(await new FontFace('Twin', bytes, { weight: '100 900' }).load())
  const host = document.body.appendChild(document.createElement('aside'))
  host.style.cssText = `all:initial;${sheet};width:4000px`
  const root = host.attachShadow({ mode: 'open' })
  root.innerHTML = markup.replaceAll(' style=', ' data-style=')
  for (const one of root.querySelectorAll<HTMLElement>('[data-style]'))
    one.style.cssText = `box-sizing:border-box;min-width:0;${one.dataset.style}`
  // The engine rounds sizes that depend on a text up to whole pixels
  const rounded = (side: number) => `${Math.ceil(side - 0.02)}px`
  const texts = [...root.querySelectorAll<HTMLElement>('[data-text]')]
  for (const text of texts)
    if (text.style.width === 'max-content') text.style.width = rounded(text.getBoundingClientRect().width)
  for (const text of texts)
    if (text.dataset.text !== 'NONE') text.style.height = rounded(text.getBoundingClientRect().height)

  const linesOf = (text: Element) => {
    const lines: Measures['lines'] = []
    const range = document.createRange()
    let index = 0
    for (const paragraph of text.children) {
      for (const span of paragraph.children) {
        const ascent = Math.round(Number.parseFloat(getComputedStyle(span).fontSize) * 0.96875)
        for (const [i, letter] of [...(span.textContent ?? '')].entries()) {
          range.setStart(span.firstChild!, i)
          range.setEnd(span.firstChild!, i + 1)
          const { left, top } = [...range.getClientRects()].at(-1) ?? new DOMRect()
          const last = lines.at(-1)
          if (letter !== ' ' && last && top + ascent < last.baseline + 5) last.x = Math.min(last.x, left)
          else if (letter !== ' ') lines.push({ from: index, x: left, baseline: top + ascent })
          index++
        }
      }
      index++
    }
    return lines
  }
  const found = [...root.querySelectorAll('div')].map((div) => {
    const { x, y, width, height } = div.getBoundingClientRect()
    return { x, y, width, height, lines: div.dataset.text ? linesOf(div) : [] }
  })
  host.remove()
  return found
}

/** Returns a line for each difference of more than a pixel between layers and their HTML. */
async function differences({ page }: EditorControls, refs: string[], markup: string): Promise<string[]> {
  const theirs = await page.evaluate(measureMarkup, [markup, INTER, SHEET])
  const ours = await page.evaluate((refs) => {
    const { engine } = window.__quorixEditor!
    return refs.map((ref): Measures => {
      const box = engine.pageBox([ref])!
      const lines = engine.textLayout(ref)?.lines ?? []
      return {
        ...box,
        lines: lines.map(({ from, x, baseline }) => ({ from, x: box.x + x, baseline: box.y + baseline })),
      }
    })
  }, refs)
  expect(ours).toHaveLength(theirs.length)
  const lengths = ({ x, y, width, height, lines }: Measures) => [
    ...[x, y, width, height],
    ...lines.flatMap((line) => [line.x, line.baseline]),
  ]
  const starts = ({ lines }: Measures) => lines.map(({ from }) => from).join()
  return ours.flatMap((mine, i) => {
    const [a, b] = [lengths(mine), lengths(theirs[i])]
    const same = starts(mine) === starts(theirs[i]) && a.every((length, k) => Math.abs(length - b[k]) <= 1)
    const shown = (all: number[]) => all.map((length) => Number(length.toFixed(2))).join(' ')
    return same ? [] : `${refs[i]}: ${shown(a)} from ${starts(mine)} / ${shown(b)} from ${starts(theirs[i])}`
  })
}

it('boxes and lines have the same positions as in a browser', async () => {
  needs('a Hebrew font')
  const designs = Array.from({ length: DESIGNS }, (_, i) => generateDesign(random(i + 1)))
  const layers = designs.flatMap((design, i) => {
    let next = 0
    return layersOf(design, () => `${i + 10}:${++next}`, '0:1', `!${i + 10}`)
  })
  const editor = await createFileWith('Twins', layers)
  const markup = designs.map(
    (design) => `<section style="position:absolute">${designToHtml(design)}</section>`,
  )
  const refs = layers.map(({ guid }) => guid as string)
  expect(await differences(editor, refs, markup.join(''))).toEqual([])
})

it('the sample "Layer types" is drawn with the boxes that layout computes', async () => {
  const page = await openSampleInEditor(web, 'types')
  const { pixels, width } = await captureCanvasArea(page, { x: 0, y: 0, width: 620, height: 300 })
  /** Returns the colours in a row of pixels, each with the position where it begins. */
  const along = (y: number) => {
    const color = (x: number) =>
      Buffer.from(Array.from([0, 1, 2], (c) => pixels[(y * width + x) * 4 + c])).toString('hex')
    return Array.from({ length: width }, (_, x) => x).flatMap((x) =>
      x && color(x) === color(x - 1) ? [] : `${x} ${color(x)}`,
    )
  }
  const row = ['0 ffffff', '16 0d99ff', '80 ffffff', '92 14ae5c', '304 ffffff', '320 1e1e1e', '380 ffffff']
  expect(along(70)).toEqual(row)
  // the frame hugs its children, which are 64 px high
  expect([along(95)[0], along(96)[0]]).toEqual(['0 ffffff', '0 1e1e1e'])
  expect(along(120)).toEqual(['0 1e1e1e', '380 ffffff', '524 ffc700', '604 ffffff'])
})

const SPECIMEN = { x: 0, y: 0, width: 440, height: 680 }
const SPECIMEN_LAYERS = TEXT_DOCUMENT.nodeChanges.slice(3)

/** Returns a screenshot of this HTML in the browser. */
async function screenshotOf(markup: string) {
  const page = await web.browser.newPage({ viewport: SPECIMEN })
  const face = `@font-face{font-family:Twin;font-weight:100 900;src:url(data:font/ttf;base64,${INTER})}`
  await page.setContent(`<style>${face}svg{display:block}</style><body style="margin:0;${SHEET}">${markup}`)
  await page.evaluate(() => document.fonts.load('16px Twin'))
  const png = await page.screenshot()
  await page.close()
  return decodePng(png)
}

it('the sample "Text" has the same positions and appearance as in the browser', async () => {
  needs('a Hebrew font')
  const editor = await createFileWith('Text', SPECIMEN_LAYERS)
  const twin = (fields: EngineNodeChange) => {
    const width = fields.textAutoResize === 'HEIGHT' ? `${fields.size?.x}px` : 'max-content'
    const css = `position:absolute;left:${fields.transform?.m02}px;top:${fields.transform?.m12}px;width:${width};`
    return designToHtml({ fields, css, children: [] })
  }
  const texts = SPECIMEN_LAYERS.filter(({ type }) => type === 'TEXT')
  const refs = texts.map(({ guid }) => guid as string)
  expect(await differences(editor, refs, texts.map(twin).join(''))).toEqual([])

  // List markers and underlines are drawn differently from browsers on purpose
  const own = ['4:3', '4:4', '4:5', '4:6', '4:10']
  await editor.page.evaluate((own) => window.__quorixEditor!.engine.setProps(own, { visible: false }), own)
  const theirs = await screenshotOf(
    texts.map((text, i) => (own.includes(refs[i]) ? '' : twin(text))).join(''),
  )
  const ours = await captureCanvasArea(editor.page, SPECIMEN)
  expect(greatestDifference(ours, theirs)).toBeLessThan(0.2)
})

it('the sample "Text" looks the same as outlines, in SVG and from a snapshot without its fonts', async () => {
  const editor = await createFileWith('Outlines', SPECIMEN_LAYERS)
  const bare = await openSampleInEditor(web, 'empty')
  for (const family of ['Inter', RARE_FAMILY]) {
    await editor.page.evaluate((family) => {
      const slanted = { Regular: 'Italic', Bold: 'Bold Italic' }
      const fonts = Object.entries(slanted).map(([style, other]) => ({
        from: { family: 'Inter', style },
        to: { family, style: family === 'Inter' ? style : other },
      }))
      window.__quorixEditor!.engine.command('REPLACE_FONTS', { fonts })
    }, family)
    await waitForFonts(editor)
    const shown = await captureCanvasArea(editor.page, SPECIMEN)
    const { svg, snapshot } = await editor.page.evaluate(() => {
      const { engine } = window.__quorixEditor!
      const answer = engine.exportNodes(['4:1'], { imageType: 'SVG', svgOutlineText: true })
      const svg = 'bytes' in answer ? new TextDecoder().decode(answer.bytes) : ''
      return { svg, snapshot: [...engine.encodeDocumentKiwi({ derived: true })] }
    })
    expect(svg).not.toContain('<text')
    const again = await screenshotOf(svg)
    await bare.evaluate((bytes) => window.__quorixEditor!.engine.loadKiwi(Uint8Array.from(bytes)), snapshot)
    const far = await captureCanvasArea(bare, SPECIMEN)
    expect(greatestDifference(again, shown), `${family} as SVG`).toBeLessThan(0.2)
    expect(greatestDifference(far, shown), `${family} without fonts`).toBeLessThan(0.2)
  }
  expect(
    await bare.evaluate((family) => window.__quorixEditor!.engine.fontInfo(family, 'Italic'), RARE_FAMILY),
  ).toBeNull()
})
