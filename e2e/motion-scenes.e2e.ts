import type { Page } from 'playwright-core'
import { afterAll, beforeAll, expect, test } from 'vitest'
import { launchWebBuild, type WebBuild } from './browser.ts'
import { createLayerRecord, createPanelControls } from './panel.ts'

let web: WebBuild
beforeAll(async () => {
  web = await launchWebBuild()
})
afterAll(() => web?.stop())

async function openMotion() {
  const page = await web.open('editor&doc=motion')
  await page.waitForSelector('.design-panel')
  const hands = createPanelControls(page, page)
  const mode = async (name: string) => {
    await page.locator(`.ds-toolbar [aria-label="${name}"]`).click()
    await page.waitForFunction(() => !window.__quorixEditor!.engine.stats().unfinished)
  }
  return { page, hands, mode }
}

/**
 * Returns a hash of a design's image on the canvas. `withSelection` keeps the selection, for tests of controls that
 * close when the selection changes, such as the easing editor.
 */
const canvasImageHash = (page: Page, design: string, withSelection = false) =>
  page.evaluate(
    async ([root, isSelected]) => {
      const { engine, canvas } = window.__quorixEditor!
      const selection = engine.getSelection().refs
      if (!isSelected) engine.setSelection([])
      const box = engine.pageBox([root])!
      engine.setCamera({ x: 300 - box.x, y: 60 - box.y, zoom: 1 })
      do {
        await new Promise((done) => setTimeout(done, 60))
        engine.frameNow()
      } while (engine.stats().unfinished)
      const [width, height] = [Math.min(600, box.width), Math.min(440, box.height)]
      const copy = Object.assign(document.createElement('canvas'), { width, height })
      const context = copy.getContext('2d')!
      context.drawImage(canvas!, -300, -60)
      if (!isSelected) engine.setSelection(selection)
      const { data } = context.getImageData(0, 0, width, height)
      return btoa(String.fromCharCode(...new Uint8Array(await crypto.subtle.digest('SHA-1', data))))
    },
    [design, withSelection] as const,
  )

const movePlayhead = async (page: Page, time: string) => {
  const field = page.getByRole('textbox', { name: 'Playhead' })
  await field.fill(time)
  await field.press('Enter')
}
const encodedDocument = (page: Page) =>
  page.evaluate(async () => {
    const all = window.__quorixEditor!.engine.encodeDocumentKiwi() as Uint8Array<ArrayBuffer>
    return btoa(String.fromCharCode(...new Uint8Array(await crypto.subtle.digest('SHA-1', all))))
  })

test('Space plays the animated logo without changing the document', async () => {
  const { page, mode } = await openMotion()
  const root = await page.evaluate(() => {
    const { engine, store } = window.__quorixEditor!
    return engine.readNode(store.page, { childIds: true })!.childIds![0]!
  })
  const [rest, stored] = [await canvasImageHash(page, root), await encodedDocument(page)]
  await mode('Motion')
  const playhead = () => page.evaluate(() => window.__quorixEditor!.ui.get().motion!.timeUs)
  await page.keyboard.press('Space')
  const seen = new Set<number>()
  // wait until the animation has started again from the beginning
  let [last, turns] = [0, 0]
  await expect
    .poll(
      async () => {
        const now = await playhead()
        seen.add(now)
        if (now < last) turns++
        last = now
        return turns
      },
      { timeout: 30_000, interval: 50 },
    )
    .toBeGreaterThan(1)
  expect(seen.size).toBeGreaterThan(10)
  await page.keyboard.press('Space')
  await movePlayhead(page, '800')
  const early = await canvasImageHash(page, root)
  await movePlayhead(page, '1500')
  expect(new Set([rest, early, await canvasImageHash(page, root)]).size).toBe(3)
  await mode('Design')
  expect([await canvasImageHash(page, root), await encodedDocument(page)]).toEqual([rest, stored])
})

const [DESIGN, GROUP, CARD, OTHER] = ['9:1', '9:2', '9:3', '9:4']
const turned = { m00: 0.866, m01: -0.5, m02: 260, m10: 0.5, m11: 0.866, m12: 120 }
const CARDS = [
  createLayerRecord(DESIGN, 'x', 3000, 0, { type: 'FRAME', size: { x: 600, y: 400 }, name: 'Cards' }),
  createLayerRecord(GROUP, 'a', 0, 0, {
    type: 'FRAME',
    resizeToFit: true,
    name: 'Turned',
    fillPaints: [],
    parentIndex: { guid: DESIGN, position: 'a' },
    size: { x: 220, y: 60 },
    transform: turned,
  }),
  createLayerRecord(CARD, 'a', 0, 0, { parentIndex: { guid: GROUP, position: 'a' }, name: 'Card' }),
  createLayerRecord(OTHER, 'b', 120, 10, { parentIndex: { guid: GROUP, position: 'b' }, name: 'Other' }),
]

test('edits at a time of the timeline create keyframes there, each in one undo step', async () => {
  const { page, hands, mode } = await openMotion()
  await hands.make(CARDS, [CARD])
  const stored = await encodedDocument(page)
  await mode('Motion')
  await hands.select([CARD])
  await movePlayhead(page, '0')
  const start = await canvasImageHash(page, DESIGN)
  await movePlayhead(page, '1s')
  await page.getByRole('button', { name: 'Auto-keyframe' }).click()

  const box = () => page.evaluate((ref) => window.__quorixEditor!.engine.pageBox([ref])!, CARD)
  const before = await box()
  const middle = await page.evaluate((ref) => {
    const { engine, canvas } = window.__quorixEditor!
    const found = engine.pageBox([ref])!
    const { x, y, zoom } = engine.getCamera()
    const area = canvas!.getBoundingClientRect()
    return {
      x: area.left + x + (found.x + found.width / 2) * zoom,
      y: area.top + y + (found.y + found.height / 2) * zoom,
    }
  }, CARD)
  await page.mouse.move(middle.x, middle.y)
  await page.mouse.down()
  await page.mouse.move(middle.x + 60, middle.y + 40, { steps: 6 })
  await page.mouse.up()
  const after = await box()
  expect([after.x - before.x, after.y - before.y].map(Math.round)).toEqual([60, 40])
  await hands.type('Opacity', '40')
  await hands.type('Rotation', '20')
  await hands.select([CARD, OTHER])
  await hands.button('Align left').click()
  const left = await canvasImageHash(page, DESIGN)
  expect(left).not.toBe(start)
  await movePlayhead(page, '0')
  expect(await canvasImageHash(page, DESIGN)).toBe(start)
  await movePlayhead(page, '1s')
  expect(await canvasImageHash(page, DESIGN)).toBe(left)

  // with automatic keyframes off, changes apply to the design itself
  await page.getByRole('button', { name: 'Auto-keyframe' }).click()
  await page.keyboard.press('Control+g')
  const labels: string[] = []
  while (await page.evaluate(() => window.__quorixEditor!.engine.undoState().canUndo))
    labels.push(await hands.undo())
  expect(labels.length).toBeLessThan(9)
  await mode('Design')
  // the first undo step was the creation of the layers, so redo it
  await page.evaluate(() => window.__quorixEditor!.engine.redo())
  expect(await encodedDocument(page)).toBe(stored)
})

const [TITLES, TEXT] = ['9:1', '9:2']

test('a text enters word by word, exits and enters again', async () => {
  const { page, hands, mode } = await openMotion()
  const text = {
    type: 'TEXT',
    name: 'Words',
    parentIndex: { guid: TITLES, position: 'a' },
    size: { x: 360, y: 60 },
    textData: { characters: 'Office affairs flow' },
    fontSize: 32,
    fontName: { family: 'Inter', style: 'Bold', postscript: '' },
  }
  const frame = createLayerRecord(TITLES, 'x', 3000, 0, {
    type: 'FRAME',
    size: { x: 400, y: 200 },
    name: 'Titles',
    fillPaints: [],
  })
  await hands.make([frame, createLayerRecord(TEXT, 'a', 20, 60, text)], [TEXT])
  await mode('Motion')
  await hands.select([TEXT])
  for (const [time, style] of [
    ['0', 'Text enter'],
    ['2s', 'Fade out'],
    ['4s', 'Fade in'],
  ] as const) {
    await movePlayhead(page, time)
    await hands.button('Animation styles').click()
    await page.getByRole('menuitem', { name: style, exact: true }).click()
  }
  expect(await page.locator('.motion-clip').count()).toBe(3)
  const all = async () => {
    const pictures: string[] = []
    for (const time of ['0', '250', '1500', '2300', '3500', '4999']) {
      await movePlayhead(page, time)
      pictures.push(await canvasImageHash(page, TITLES))
    }
    return pictures
  }
  const [gone, coming, there, going, away, back] = await all()
  // The text is complete after its entrance, and invisible after its exit until it enters again
  expect([away, back]).toEqual([gone, there])
  expect(new Set([gone, coming, there, going]).size).toBe(4)

  // Make the first clip twice as long, in one undo step. At a quarter of a second, less of the text is then visible
  const clip = page.locator('.timeline-clip').first()
  const end = (await clip.boundingBox())!
  await page.mouse.move(end.x + end.width - 2, end.y + end.height / 2)
  await page.mouse.down()
  await page.mouse.move(end.x + 2 * end.width, end.y + end.height / 2, { steps: 5 })
  await page.mouse.up()
  const later = await all()
  expect(later[1]).not.toBe(coming)
  expect([later[0], later[4], later[5]]).toEqual([gone, away, back])
  expect(await hands.undo()).toBe('Trim animation')
  expect(await all()).toEqual([gone, coming, there, going, away, back])
})

const [ROW, MAIN, DOT] = ['9:1', '8:1', '8:2']
const BADGES = ['9:2', '9:3', '9:4', '9:5']

test('instances of an animated component play in their design, each with its own offset', async () => {
  const { page, hands, mode } = await openMotion()
  const row = {
    type: 'FRAME',
    name: 'Row',
    size: { x: 400, y: 80 },
    fillPaints: [],
    stackMode: 'HORIZONTAL',
    stackSpacing: 10,
    stackPrimarySizing: 'FIXED',
    stackCounterSizing: 'FIXED',
  }
  const badge = (guid: string, parent: string) =>
    createLayerRecord(guid, guid, 3000, 300, {
      type: 'INSTANCE',
      symbolData: { symbolID: MAIN },
      size: { x: 60, y: 40 },
      fillPaints: undefined,
      parentIndex: { guid: parent, position: guid.at(-1) },
    })
  await hands.make(
    [
      createLayerRecord(ROW, 'x', 3000, 0, row),
      createLayerRecord(MAIN, 'y', 3000, 500, {
        type: 'SYMBOL',
        size: { x: 60, y: 40 },
        name: 'Badge',
        fillPaints: [],
      }),
      createLayerRecord(DOT, 'a', 0, 10, {
        parentIndex: { guid: MAIN, position: 'a' },
        size: { x: 20, y: 20 },
      }),
      ...BADGES.map((guid, i) => badge(guid, i < 3 ? ROW : '0:1')),
    ],
    [ROW],
  )
  await mode('Motion')
  await page.evaluate(
    ([dot, row, badges]) => {
      const { engine } = window.__quorixEditor!
      const keys = (node: string, field: string, ...all: [seconds: number, value: number][]) => {
        for (const [seconds, value] of all)
          engine.runMotionCommand('MOTION_ADD_KEYFRAME', {
            nodes: [node],
            field,
            timeUs: seconds * 1_000_000,
            value,
            easing: 'LINEAR',
          })
      }
      keys(dot, 'TRANSLATION_X', [0, 0], [1, 40])
      for (const [i, node] of badges.slice(0, 3).entries())
        engine.runMotionCommand('MOTION_SET_INSTANCE_OFFSET', { node, offsetUs: i * 500_000 })
      // the design itself isn't animated, but the layers in it are
      keys(badges[0]!, 'OPACITY', [0, 1], [1, 0.5])
    },
    [DOT, ROW, BADGES] as const,
  )
  await hands.select([ROW])
  const dots = async (time: string) => {
    await movePlayhead(page, time)
    return page.evaluate(
      ([badges, dot]) => {
        const { engine } = window.__quorixEditor!
        return badges.map((badge) => {
          const [outer, inner] = [engine.pageBox([badge])!, engine.pageBox([`I${badge};${dot}`])!]
          return Math.round(inner.x - outer.x)
        })
      },
      [BADGES, DOT] as const,
    )
  }
  expect(await dots('0')).toEqual([0, 0, 0, 0])
  expect(await dots('500')).toEqual([20, 0, 0, 0])
  expect(await dots('1s')).toEqual([40, 20, 0, 0])
  const before = await canvasImageHash(page, ROW)
  await hands.select([BADGES[1]!])
  await page.keyboard.press('Control+Alt+b')
  expect((await hands.node(BADGES[1]!)).type).toBe('FRAME')
  expect(await canvasImageHash(page, ROW)).toBe(before)

  // all instances show a change of the component at once
  await page.evaluate((dot) => {
    const { engine } = window.__quorixEditor!
    engine.setProps([dot], { size: { x: 10, y: 10 } } as never)
  }, DOT)
  expect(await canvasImageHash(page, ROW)).not.toBe(before)
})

test('the easing between two keyframes can be a custom curve, a spring or a variable, each in one undo step', async () => {
  const { page, hands, mode } = await openMotion()
  await mode('Motion')
  const shown = async () => {
    const root = await page.evaluate(() => window.__quorixEditor!.engine.motionTimeline(null)!.root)
    return canvasImageHash(page, root, true)
  }
  const steps = () => page.evaluate(() => window.__quorixEditor!.engine.undoState().undoLabel)
  await page.locator('.timeline-name', { hasText: 'Dot' }).click()
  await movePlayhead(page, '1s')
  await page.locator('.timeline-segment').first().click()
  const easing = page.getByRole('region', { name: 'Easing', exact: true })
  await easing.waitFor()
  const pictures = [await shown()]
  const choose = async (kind: string, name: string) => {
    await easing.locator('.easing-current').click()
    await page.getByRole('tab', { name: kind, exact: true }).click()
    await page.getByRole('option', { name, exact: true }).click()
    await page.keyboard.press('Escape')
  }
  await choose('Curves', 'Custom bezier')
  const point = (await easing.locator('.curve-editor circle[r]').last().boundingBox())!
  const at = { x: point.x + point.width / 2, y: point.y + point.height / 2 }
  await page.mouse.move(at.x, at.y)
  await page.mouse.down()
  await page.mouse.move(at.x - 30, at.y + 10, { steps: 5 })
  const held = await shown()
  await page.mouse.up()
  pictures.push(await shown())
  expect(pictures[1]).toBe(held)
  expect(await steps()).toBe('Change easing')
  await choose('Springs', 'Custom spring')
  const bounce = page.getByRole('textbox', { name: 'Bounce', exact: true })
  await bounce.fill('0.8')
  await bounce.press('Enter')
  pictures.push(await shown())

  await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const [collection] = engine.runCommand('CREATE_VARIABLE_COLLECTION', { name: 'Ways' }).created
    const value = { type: 'LINEAR' }
    engine.runCommand('CREATE_VARIABLE', { collection: collection!, type: 'EASING', name: 'step', value })
  })
  await easing.locator('.easing-current').click()
  await page.getByRole('tab', { name: 'Libraries', exact: true }).click()
  await page.locator('[role^=menuitem]', { hasText: 'step' }).click()
  pictures.push(await shown())
  expect(new Set(pictures).size).toBe(4)
  // each undo restores the previous easing
  await hands.undo()
  await hands.undo()
  await hands.undo()
  expect(await shown()).toBe(pictures[2])

  // saving the easing as a variable doesn't change the animation
  await easing.locator('.easing-current').click()
  await page.getByRole('button', { name: 'New variable', exact: true }).click()
  await easing.locator('.easing-current').waitFor({ state: 'detached' })
  expect(await shown()).toBe(pictures[2])
  await hands.undo()
  await easing.locator('.easing-current').waitFor()
})

test('shortcuts apply to selected keyframes, and Escape cancels a drag', async () => {
  const { page, hands, mode } = await openMotion()
  await hands.make(CARDS, [CARD])
  await page.evaluate((node) => {
    const { engine } = window.__quorixEditor!
    for (const [timeUs, value] of [
      [500_000, 0.2],
      [2_000_000, 1],
    ])
      engine.runMotionCommand('MOTION_ADD_KEYFRAME', { nodes: [node], field: 'OPACITY', timeUs, value })
  }, CARD)
  await mode('Motion')
  await hands.select([CARD])
  const times = () =>
    page.evaluate((node) => {
      const model = window.__quorixEditor!.engine.motionTimeline(node)
      return model?.layers[0]?.tracks[0]?.keyframes.map(({ timeUs }) => timeUs / 1000) ?? []
    }, CARD)
  const layers = () => page.evaluate((ref) => window.__quorixEditor!.engine.readNode(ref) !== null, CARD)
  const key = (at: number) => page.locator('.timeline-diamond').nth(at)
  const steps = () => page.evaluate(() => window.__quorixEditor!.engine.undoState().undoLabel)

  // after a time has been typed, shortcuts apply to the timeline again
  await key(0).click()
  await page.keyboard.press('Control+c')
  await movePlayhead(page, '1200')
  await page.keyboard.press('Control+v')
  await expect.poll(times).toEqual([500, 1200, 2000])
  await movePlayhead(page, '300')
  // holding the key repeats it, but only the selected keyframe may be deleted
  await page.keyboard.down('Delete')
  await page.keyboard.down('Delete')
  await page.keyboard.up('Delete')
  expect([await times(), await layers()]).toEqual([[500, 2000], true])

  const label = await steps()
  const box = (await key(1).boundingBox())!
  await page.mouse.move(box.x + 8, box.y + 12)
  await page.mouse.down()
  await page.mouse.move(box.x - 60, box.y + 12, { steps: 6 })
  expect(await times()).not.toEqual([500, 2000])
  await page.keyboard.press('Escape')
  await page.mouse.move(box.x - 90, box.y + 12, { steps: 3 })
  await page.mouse.up()
  expect([await times(), await steps()]).toEqual([[500, 2000], label])

  // when the timeline gets shorter, the playhead moves to its new end
  await movePlayhead(page, '4400')
  const end = (await page.locator('.timeline-end-handle').boundingBox())!
  await page.mouse.move(end.x + end.width / 2, end.y + end.height / 2)
  await page.mouse.down()
  await page.mouse.move(end.x - 400, end.y + end.height / 2, { steps: 6 })
  await page.mouse.up()
  const [shown, length] = await page.evaluate(() => {
    const { engine, ui } = window.__quorixEditor!
    return [ui.get().motion!.timeUs, engine.motionTimeline(null)!.durationUs]
  })
  expect(length).toBeLessThan(4_000_000)
  expect(shown).toBe(length)

  // a click on the canvas deselects the keyframes
  await key(0).click()
  await page
    .locator('.editor-canvas, canvas')
    .first()
    .click({ position: { x: 400, y: 300 } })
  expect(await page.evaluate(() => window.__quorixEditor!.ui.get().motion!.selectedKeyframes)).toEqual([])

  // selecting another layer in the list also deselects the keyframes, so Delete removes the layer
  await key(0).click()
  await hands.select([OTHER])
  expect(await page.evaluate(() => window.__quorixEditor!.ui.get().motion!.selectedKeyframes)).toEqual([])
  await page.keyboard.press('Delete')
  expect(await page.evaluate((ref) => window.__quorixEditor!.engine.readNode(ref), OTHER)).toBeNull()
  expect(await times()).toEqual([500, 2000])
})
