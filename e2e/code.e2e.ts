import { readFileSync } from 'node:fs'
import { createRequire } from 'node:module'
import type { CanvasKit } from 'canvaskit-wasm'
import { beforeAll, expect, it } from 'vitest'
import { Language, Parser } from 'web-tree-sitter'
import { pngOf } from '../engine/export/images.ts'
import { startPaintingInNode } from '../engine/look/fixture.ts'
import { addEncodedImage } from '../engine/look/images.ts'
import { hooks } from '../engine/parts.ts'
import { generateCodeForLayers } from '../src/renderer/editor/features/clipboard/copy-code.ts'
import { codeSections, formatSection, layerCss } from '../src/shared/dev/code.ts'
import { isVectorClass } from '../src/shared/dev/css-layer.ts'
import type { CodeLanguage } from '../src/shared/dev/inspection.ts'
import type { EngineNodeChange } from '../src/shared/schema/index.ts'
import {
  CELL,
  COLUMNS,
  HEIGHT,
  LAYERS,
  openInViewer,
  openTestSheetInViewer,
  PHOTO,
  SHEET,
  WIDTH,
} from './code-layers.ts'
import { PRODUCTS } from './code-page.ts'
import { UPRIGHT } from './faces.ts'
import { blockDifferences } from './image-difference.ts'
import { saveAndDecodePng } from './shots.ts'
import { setUpWebBuild } from './web.ts'

// The generated CSS, used in an empty page, must look like the design.

const web = setUpWebBuild()
let kit: CanvasKit
let photo: Uint8Array
beforeAll(async () => {
  kit = await startPaintingInNode()
  const { width, height } = PHOTO
  const pixels = new Uint8ClampedArray(width * height * 4)
  for (let y = 0; y < height; y++)
    for (let x = 0; x < width; x++)
      pixels.set([x * 3, y * 4, Math.hypot(x - 30, y - 20) < 14 ? 255 : 40, 255], (y * width + x) * 4)
  photo = pngOf({ pixels, width, height })
  addEncodedImage(PHOTO.hash, photo)
})

/**
 * Returns the text of a layer as HTML, as a developer would write it: links, lists, and a `span` with the class of the
 * generated code for each style.
 */
function htmlOfText({ textData = {} }: EngineNodeChange): string {
  const { characters = '', characterStyleIDs: ids = [], styleOverrideTable: table = [], lines } = textData
  const seen: number[] = []
  let at = 0
  const paragraphs = characters.split('\n').map((paragraph) => {
    const runs: { id: number; words: string }[] = []
    for (const letter of paragraph) {
      const id = ids[at++] ?? 0
      if (runs.at(-1)?.id !== id) runs.push({ id, words: '' })
      runs.at(-1)!.words += letter
    }
    at++
    return runs.map(({ id, words }) => {
      if (id && !seen.includes(id)) seen.push(id)
      const url = table.find(({ styleID }) => styleID === id)?.hyperlink?.url
      const name = `class="run-${seen.indexOf(id) + 1}"`
      return id ? (url ? `<a href="${url}" ${name}>${words}</a>` : `<span ${name}>${words}</span>`) : words
    })
  })
  if (!lines) return paragraphs.map((runs) => runs.join('')).join('\n')
  const tag = lines[0]?.lineType === 'ORDERED_LIST' ? 'ol' : 'ul'
  const items = paragraphs.map((runs, i) => {
    const nested = (lines[i]?.indentationLevel ?? 1) - 1
    return `${`<${tag}>`.repeat(nested)}<li>${runs.join('')}</li>${`</${tag}>`.repeat(nested)}`
  })
  return `<${tag}>${items.join('')}</${tag}>`
}

/** The width of the list markers, in pixels. Markers aren't compared. */
const MARKERS: Record<string, number> = { bullets: 57, numbers: 36 }
const names = Object.keys(LAYERS)

it('looks like the design', async () => {
  const { engine, doc } = openTestSheetInViewer(kit)
  const drawn = hooks.calls.exportNodes!(engine, [SHEET], { imageType: 'PNG' })
  if (drawn.status !== 'ok' || !('pixels' in drawn)) throw new Error('Not drawn')

  /** Returns the SVG code of a layer in place of a CSS box. */
  const drawing = (id: string) => {
    const made = hooks.calls.exportNodes!(engine, [id], { imageType: 'SVG', useAbsoluteBounds: true })
    const { m02 = 0, m12 = 0 } = doc.geometryOf(id)!.transform
    return `<div style="position: absolute; left: ${m02}px; top: ${m12}px">${'bytes' in made ? new TextDecoder().decode(made.bytes) : ''}</div>`
  }
  const rules: string[] = []
  const markup = (id: string): string => {
    const input = doc.readInspectInput(id)!
    if (isVectorClass(input.node)) return drawing(id)
    const key = `l${id.replace(':', '-')}`
    rules.push(`.${key} { ${layerCss(input)} }`)
    return `<div class="${key}">${htmlOfText(input.node)}${(doc.readAssetNode(id)?.children ?? []).map(markup).join('')}</div>`
  }
  const body = markup(SHEET)
  const photoUrl = `data:image/png;base64,${Buffer.from(photo).toString('base64')}`
  const font = readFileSync(UPRIGHT).toString('base64')
  const html = `<!doctype html><style>@font-face { font-family: Inter; font-weight: 100 900; src: url(data:font/ttf;base64,${font}) }
body { margin: 0 } div { white-space: pre-wrap } ul, ol { margin: 0; padding-left: 1.5em }
${rules.join('\n').replaceAll(/url\([^)]*\) lightgray/g, `url(${photoUrl})`)}</style>${body}`
  const page = await web.browser.newPage({ viewport: { width: WIDTH, height: HEIGHT } })
  await page.setContent(html)
  await page.evaluate(() => document.fonts.ready)
  const shown = saveAndDecodePng('code in a browser', await page.screenshot())
  await page.close()
  const expected = saveAndDecodePng('code expected', pngOf(drawn.pixels))
  const wrong: Record<string, number> = {}
  for (const { x, y, by } of blockDifferences(expected, shown)) {
    const name = names[Math.floor(y / CELL) * COLUMNS + Math.floor(x / CELL)] ?? 'nothing'
    // browsers draw their own list markers at another position
    if (x % CELL < (MARKERS[name] ?? 0)) continue
    // Browsers smooth text differently, which gives values up to 0.2. An edge that is off by one pixel gives 0.25
    if (by > 0.2) wrong[name] = Math.max(wrong[name] ?? 0, Math.round(by * 100) / 100)
  }
  expect(wrong).toEqual({})
})

it('a page built from the copied CSS of all layers has the same positions as the design', async () => {
  const { doc } = openInViewer(kit, PRODUCTS)
  const css = await generateCodeForLayers(doc.engine, [SHEET], 'css-all')
  const rules = css.split(/^\/\* (.*) \*\/$/m).slice(1)
  const named = new Map(rules.flatMap((name, i) => (i % 2 ? [] : [[name, rules[i + 1]]])))
  expect(named.size).toBeGreaterThan(70)
  const boxes: Record<string, number[]> = {}
  const top = doc.boundsOnPage(SHEET)!
  const markup = (id: string): string => {
    const { name, children } = doc.readAssetNode(id)!
    const { x, y, width, height } = doc.boundsOnPage(id)!
    boxes[name] = [x - top.x, y - top.y, width, height]
    const inside = children.map(markup).join('')
    return `<div id="${name}" style="${named.get(name)!.replaceAll('"', "'")}">${doc.readInspectInput(id)!.node.textData?.characters ?? inside}</div>`
  }
  const font = readFileSync(UPRIGHT).toString('base64')
  const page = await web.browser.newPage({ viewport: { width: 800, height: 900 } })
  await page.setContent(`<!doctype html><style>@font-face { font-family: Inter; font-weight: 100 900; src: url(data:font/ttf;base64,${font}) }
body { margin: 0 }</style>${markup(SHEET)}`)
  await page.evaluate(() => document.fonts.ready)
  saveAndDecodePng('page of products', await page.screenshot())
  const shown: Record<string, number[]> = await page.evaluate(() =>
    Object.fromEntries(
      [...document.querySelectorAll('div')].map((each) => {
        const { x, y, width, height } = each.getBoundingClientRect()
        return [each.id, [x, y, width, height]]
      }),
    ),
  )
  await page.close()
  const off = Object.entries(boxes).filter(([name, box]) =>
    box.some((side, i) => Math.abs(side - shown[name][i]) > 1),
  )
  expect(off.map(([name, box]) => ({ name, box, shown: shown[name] }))).toEqual([])
})

/** Yields every section of the generated code of every test layer. */
function* generatedSections(language: CodeLanguage) {
  const { doc } = openTestSheetInViewer(kit)
  for (const cell of doc.readAssetNode(SHEET)!.children!)
    for (const layer of doc.readAssetNode(cell)!.children!)
      for (const section of codeSections(doc.readInspectInput(layer)!, language))
        yield {
          name: `${doc.readInspectInput(cell)!.node.name}: ${section.name}`,
          code: formatSection(section),
        }
}

it.each<[CodeLanguage, string]>([
  ['swiftui', 'swift'],
  ['uikit', 'swift'],
  ['compose', 'kotlin'],
])('%s is %s to a parser', async (language, grammar) => {
  await Parser.init()
  const parser = new Parser()
  const wasm = createRequire(import.meta.url).resolve(`tree-sitter-wasms/out/tree-sitter-${grammar}.wasm`)
  parser.setLanguage(await Language.load(wasm))
  const wrong: string[] = []
  for (const { name, code } of generatedSections(language)) {
    const tree = parser.parse(code)!
    if (tree.rootNode.hasError) wrong.push(`${name}\n${code}`)
    tree.delete()
  }
  expect(wrong).toEqual([])
})

it('generated XML is well-formed', async () => {
  const page = await web.browser.newPage()
  const wrong = await page.evaluate(
    (parts) =>
      parts.filter(({ code }) => {
        const names = ['android', 'app', 'tools'].map((name) => `xmlns:${name}="${name}"`).join(' ')
        const whole = code.startsWith('<?xml') ? code : `<all ${names}>${code}</all>`
        return new DOMParser().parseFromString(whole, 'text/xml').querySelector('parsererror')
      }),
    [...generatedSections('xml')],
  )
  await page.close()
  expect(wrong).toEqual([])
})
