import { readFile } from 'node:fs/promises'
import { type Browser, chromium } from 'playwright-core'
import { afterAll, beforeAll, expect, it } from 'vitest'
import { documentOf, layer, random, testEngine } from '../engine/fixture.ts'
import { startTextInNode } from '../engine/text/fixture.ts'
import { findBrowser } from '../scripts/setup.mjs'
import type { EngineNodeChange } from '../src/shared/schema/index.ts'
import { type Design, growDesign, markupOf } from './designs.ts'

// The same small designs once as layers and once as markup, with the same font: every box must stand where the
// browser puts it, or the CSS that developers copy would lie.

let browser: Browser
beforeAll(async () => {
  await startTextInNode()
  browser = await chromium.launch({ executablePath: findBrowser() ?? undefined })
})
afterAll(() => browser?.close())

const DESIGNS = 50

function layersOf(design: Design, guid: () => string, parent: string, position: string): EngineNodeChange[] {
  const id = guid()
  const text = design.text === undefined ? {} : { textData: { characters: design.text } }
  return [
    layer(id, parent, position, { ...design.fields, ...text }),
    ...design.children.flatMap((child, i) => layersOf(child, guid, id, String.fromCharCode(33 + i))),
  ]
}

interface Box {
  x: number
  y: number
  width: number
  height: number
}

function ours(design: Design): Box[] {
  let next = 0
  const engine = testEngine(documentOf(...layersOf(design, () => `1:${++next}`, '0:1', '!')))
  return Array.from({ length: next }, (_, i) => engine.pageBox([`1:${i + 1}`]) as Box)
}

it('boxes stand where a browser puts them', async () => {
  const designs = Array.from({ length: DESIGNS }, (_, i) => growDesign(random(i + 1)))
  const face = (await readFile(new URL('../engine/text/faces/InterVariable.ttf', import.meta.url))).toString(
    'base64',
  )
  const page = await browser.newPage()
  await page.setContent(`<!doctype html><style>
    @font-face { font-family: Inter; font-weight: 100 900; src: url(data:font/ttf;base64,${face}) }
    body { margin: 0; font: 16px Inter }
    section { position: absolute; left: 0; top: 0 }
    div { box-sizing: border-box; min-width: 0 }
  </style>${designs.map((design) => `<section>${markupOf(design)}</section>`).join('')}`)
  await page.evaluate(() => document.fonts.load('16px Inter'))
  const theirs: Box[][] = await page.evaluate(() =>
    [...document.querySelectorAll('section')].map((section) =>
      [...section.querySelectorAll('div')].map((div) => {
        const { x, y, width, height } = div.getBoundingClientRect()
        return { x, y, width, height }
      }),
    ),
  )
  const off: string[] = []
  designs.forEach((design, i) => {
    const mine = ours(design)
    expect(mine).toHaveLength(theirs[i].length)
    // Texts here end on whole pixels, there they don't: each may push what follows by up to one
    const texts = JSON.stringify(design).split('"text":').length - 1
    mine.forEach((box, j) => {
      for (const side of ['x', 'y', 'width', 'height'] as const) {
        const difference = Math.abs(box[side] - theirs[i][j][side])
        if (difference > 1 + texts)
          off.push(`design ${i + 1} layer ${j + 1} ${side}: ${box[side]} / ${theirs[i][j][side]}`)
      }
    })
  })
  expect(off).toEqual([])
})
