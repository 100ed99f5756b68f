import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import type { Engine } from '../engine/index.ts'
import { PROTOTYPE_DOCUMENT } from '../src/renderer/editor/samples/prototype.ts'
import { setUpWebBuild } from './web.ts'

const web = setUpWebBuild()
let page: Page

/**
 * Loads the test prototypes into an engine without the application, and passes it real mouse and key events as the
 * player's page does.
 */
beforeAll(async () => {
  page = await web.open('playground')
  await page.waitForFunction(() => '__quorixEngine' in window)
  await page.evaluate((document) => {
    const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
    engine.load(document)
    engine.setViewport(innerWidth, innerHeight, 1, innerWidth, innerHeight)
    const canvas = engine.canvas!
    const codes = { pointerdown: 0, pointermove: 1, pointerup: 2, pointerleave: 5 } as const
    for (const [name, code] of Object.entries(codes))
      canvas.addEventListener(
        name,
        (event) => {
          event.stopImmediatePropagation()
          const { clientX, clientY, buttons } = event as PointerEvent
          engine.presentPointer(code as 0, clientX, clientY, buttons, 0)
        },
        { capture: true },
      )
    canvas.addEventListener(
      'wheel',
      (event) => {
        event.preventDefault()
        event.stopImmediatePropagation()
        engine.presentWheel(event.clientX, event.clientY, event.deltaX, event.deltaY, event.deltaMode, 0)
      },
      { capture: true, passive: false },
    )
    window.addEventListener(
      'keydown',
      (event) => {
        event.stopImmediatePropagation()
        engine.presentKey('down', event.keyCode, 0)
        engine.presentKey('up', event.keyCode, 0)
      },
      { capture: true },
    )
  }, PROTOTYPE_DOCUMENT)
})

const present = (node?: string) =>
  page.evaluate((node) => {
    const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
    engine.presentSetOptions({ scale: 'ACTUAL' })
    return engine.presentStart(node ? { node } : {})
  }, node)

/** Returns the text that a text layer currently shows. */
const words = (ref: string) =>
  page.evaluate((ref) => {
    const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
    return engine.readNode(ref)?.textData?.characters
  }, ref)

const state = () =>
  page.evaluate(() =>
    (window as unknown as { __quorixEngine: Engine }).__quorixEngine.presentState({ peek: true }),
  )

/** Returns the centre of a layer on the canvas. */
const middleOf = (ref: string) =>
  page.evaluate((ref) => {
    const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
    const { viewScale, baseScroll, screen } = engine.presentState({ peek: true })!
    const [own, around] = [engine.pageBox([ref])!, engine.pageBox([screen!])!]
    const left = Math.round((innerWidth - around.width * viewScale) / 2)
    const top = Math.max(0, Math.round((innerHeight - around.height * viewScale) / 2))
    return [
      left + (own.x + own.width / 2 - around.x - baseScroll[0]) * viewScale,
      top + (own.y + own.height / 2 - around.y - baseScroll[1]) * viewScale,
    ] as const
  }, ref)

const click = async (ref: string) => {
  const [x, y] = await middleOf(ref)
  await page.mouse.click(x, y)
}

/** Returns the number of pixels in which the current screen differs from its export. */
const countPixelsUnlikeExport = (screen: string) =>
  page.evaluate((screen) => {
    const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
    engine.frameNow()
    const canvas = engine.canvas!
    const context = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d')!
    context.drawImage(canvas, 0, 0)
    const exported = engine.exportNodes([screen], {
      imageType: 'PNG',
      constraint: { type: 'CONTENT_SCALE', value: 1 },
    })
    if (exported.status !== 'ok' || !('pixels' in exported)) return -1
    const { width, height, pixels } = exported.pixels
    const shown = context.getImageData(
      Math.round((canvas.width - width) / 2),
      0,
      width,
      Math.min(height, canvas.height),
    ).data
    let count = 0
    for (let i = 0; i < shown.length; i++) if (Math.abs(shown[i]! - pixels[i]!) > 12) count++
    return count
  }, screen)

test('every screen of a tour equals its design, with transitions between them', async () => {
  expect(await present()).toBe(0)
  expect(await countPixelsUnlikeExport('5:1')).toBe(0)
  await click('5:11')
  expect((await state())!.screen).toBe('5:2')
  await expect.poll(() => countPixelsUnlikeExport('5:2')).toBe(0)
  await click('5:21')
  expect((await state())!.screen).toBe('5:1')
  await page.waitForTimeout(500)
  await click('5:12')
  await page.waitForTimeout(500)
  expect((await state())!.overlays).toEqual(['5:3'])
  await page.mouse.click(640, 100)
  expect((await state())!.overlays).toEqual([])
  await expect.poll(() => countPixelsUnlikeExport('5:1')).toBe(0)

  // click again before the transition between the screens has ended
  const [next, back] = [await middleOf('5:11'), await middleOf('5:12')]
  for (const [x, y] of [next, back, next, back, next]) await page.mouse.click(x, y)
  const { screen, overlays } = (await state())!
  expect([screen, overlays]).toEqual(['5:2', []])
  await expect.poll(() => countPixelsUnlikeExport('5:2')).toBe(0)
})

test('a shop prototype counts items, changes its language and keeps the variant of a button', async () => {
  await present('6:1')
  const before = await page.evaluate(() =>
    [...(window as unknown as { __quorixEngine: Engine }).__quorixEngine.encodeDocumentKiwi()].join(),
  )
  const card = (await page.evaluate(
    () =>
      (window as unknown as { __quorixEngine: Engine }).__quorixEngine.readNode('6:14', { childIds: true })!,
  ))!
  const heart = card.childIds!.at(-1)!
  const variant = (ref: string) =>
    page.evaluate((ref) => {
      const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
      return engine.componentInfo(ref)?.variantProperties?.State
    }, ref)
  const [x, y] = await middleOf('6:14')
  await page.mouse.move(x, y)
  expect(await variant('6:14')).toBe('Lifted')
  const [left, top] = await middleOf(heart)
  await page.mouse.click(left, top)
  await page.mouse.move(x, y + 300)
  expect([await variant('6:14'), await variant(heart)]).toEqual(['Rest', 'Loved'])
  await click('6:16')
  for (let i = 0; i < 3; i++) await click('6:15')
  const widths = () =>
    page.evaluate(() => {
      const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
      return ['6:18', '6:181', '6:182'].map((ref) => Math.round(engine.pageBox([ref])!.width))
    })
  const [row, ...labels] = await widths()
  await click('6:17')
  expect([await words('6:13'), await words('6:11')]).toEqual(['3', 'Kahve'])
  const [turkishRow, ...turkish] = await widths()
  expect(turkish[0]).toBeLessThan(labels[0]!)
  expect(turkish[1]).toBeGreaterThan(labels[1]!)
  expect(turkishRow).not.toBe(row)
  // the row consists of the two labels, its padding and the gap between them, 36 px in total
  expect(Math.abs(turkishRow! - turkish[0]! - turkish[1]! - 36)).toBeLessThanOrEqual(1)
  await click('6:16')
  expect((await state())!.screen).toBe('6:2')
  await page.keyboard.press('r')
  expect((await state())!.screen).toBe('6:1')
  expect([await words('6:13'), await words('6:11'), await variant(heart)]).toEqual(['0', 'Coffee', 'Rest'])
  const after = await page.evaluate(() =>
    [...(window as unknown as { __quorixEngine: Engine }).__quorixEngine.encodeDocumentKiwi()].join(),
  )
  expect(after === before).toBe(true)
})

test('a long page scrolls below its header, its list scrolls separately, and both keep their positions', async () => {
  await present('6:3')
  const scrolled = (ref: string) =>
    page.evaluate((ref) => {
      const saved = (window as unknown as { __quorixEngine: Engine }).__quorixEngine.presentSave()!
      return JSON.parse(saved).designs['6:3']?.scrolls[ref]?.[1] ?? 0
    }, ref)
  const color = (x: number, y: number) =>
    page.evaluate(
      ([x, y]) => {
        const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
        engine.frameNow()
        const context = new OffscreenCanvas(1, 1).getContext('2d')!
        context.drawImage(engine.canvas!, -x!, -y!)
        return [...context.getImageData(0, 0, 1, 1).data.slice(0, 3)].join()
      },
      [x, y],
    )
  /**
   * Sends several wheel events in one call. After a pause, they would scroll the element that is then under the
   * pointer.
   */
  const turn = async (at: [x: number, y: number], ...by: number[]) => {
    await page.mouse.move(...at)
    await page.evaluate(
      ([[clientX, clientY], by]) => {
        const { canvas } = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
        for (const deltaY of by)
          canvas!.dispatchEvent(new WheelEvent('wheel', { clientX, clientY, deltaY, cancelable: true }))
      },
      [at, by] as const,
    )
    await page.waitForTimeout(300)
  }
  const edge = 640 - 190
  await turn([640, 480], 100, 2000, 2000)
  // the rest of the scrolling, after the list has reached its end, doesn't scroll the page
  expect(await scrolled('6:33')).toBeGreaterThan(800)
  expect(await scrolled('6:3')).toBe(0)
  const rows = await scrolled('6:33')
  // click the list's last row
  await page.mouse.click(640 - 195 + 24 + 40, 80 + 300 + 16 + 29 * 36 + 8 - rows)
  expect((await state())!.screen).toBe('6:2')
  await page.mouse.click(640, 200)
  expect((await state())!.screen).toBe('6:3')
  await expect.poll(() => scrolled('6:33')).toBe(rows)
  await turn([edge, 300], 500)
  expect(await scrolled('6:3')).toBe(500)
  // from top to bottom: the fixed header, the sticky title, and the title's section
  expect([await color(edge, 10), await color(edge, 100), await color(edge, 200)]).toEqual([
    '30,30,30',
    '255,244,204',
    '229,244,255',
  ])
  // the section ends at 110 px, and pushes its sticky title upwards
  await turn([edge, 300], 370)
  expect([await color(edge, 100), await color(edge, 115)]).toEqual(['255,244,204', '255,255,255'])
  await turn([edge, 300], 5000)
  const end = await scrolled('6:3')
  await click('6:34')
  expect((await state())!.screen).toBe('6:4')
  await page.waitForTimeout(400)
  await page.keyboard.press('ArrowLeft')
  expect((await state())!.screen).toBe('6:3')
  expect(await scrolled('6:3')).toBe(end)
})

/**
 * Returns the number of pixels that change when the whole canvas is painted again. A frame that was painted only in
 * part must show the same.
 */
const countPixelsChangedByRepaint = () =>
  page.evaluate(() => {
    const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
    const canvas = engine.canvas!
    const pixels = () => {
      engine.frameNow()
      const context = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d')!
      context.drawImage(canvas, 0, 0)
      return context.getImageData(0, 0, canvas.width, canvas.height).data
    }
    const kept = pixels()
    engine.contextLost()
    engine.contextRestored()
    const painted = pixels()
    return kept.reduce((count, value, i) => count + Number(Math.abs(value - painted[i]!) > 12), 0)
  })

test('frames that are painted only in part equal frames that are painted completely', async () => {
  await present('6:1')
  const card = await middleOf('6:14')
  const steps = [
    () => page.mouse.move(...card),
    () => page.mouse.move(card[0], card[1] + 300),
    () => click('6:15'),
    () => click('6:17'),
  ]
  const wrong: number[] = []
  for (const step of steps) {
    await step()
    // compare some frames during the transition, and some after it
    await page.waitForTimeout(500)
    wrong.push(await countPixelsChangedByRepaint())
  }
  // allow small differences, which antialiasing causes at the edges of repainted areas
  expect(wrong.every((count) => count < 20)).toBe(true)
})

test('a long screen that scrolls with cached pixels looks the same as when it is painted', async () => {
  await page.evaluate(() => {
    const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
    engine.presentStop()
    engine.setProps(['5:1'], { size: { x: 390, y: 3000 } })
    engine.setProps(['5:12'], { scrollBehavior: 'FIXED_WHEN_CHILD_OF_SCROLLING_FRAME' })
  })
  await present()
  await page.waitForTimeout(400)
  await page.mouse.move(640, 400)
  const seen: number[] = []
  for (const by of [130, 300, 333, -200]) {
    await page.mouse.wheel(0, by)
    await page.waitForTimeout(50)
    seen.push(await countPixelsChangedByRepaint())
  }
  expect(seen).toEqual([0, 0, 0, 0])
  expect((await state())!.baseScroll[1]).toBe(563)
})

test('a video in an instance shows its frames only in that instance', async () => {
  const colors = await page.evaluate(() => {
    const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
    engine.presentStop()
    const film = [{ type: 'VIDEO', video: { hash: Array.from({ length: 20 }, () => 7) } }]
    // set the video on the layer in the component, so that all cards show it
    engine.setProps(['6:2101'], { fillPaints: film as never, videoPlayback: { autoplay: true } })
    const [other] = engine.runCommand('DUPLICATE', { refs: ['6:14'] }).created
    engine.setProps([other!], { transform: { m00: 1, m01: 0, m02: 24, m10: 0, m11: 1, m12: 320 } })
    engine.presentStart({ node: '6:1' })
    const media = engine.presentMedia()
    const picture = document.createElement('canvas')
    picture.width = picture.height = 8
    const pen = picture.getContext('2d')!
    pen.fillStyle = '#00ff00'
    pen.fillRect(0, 0, 8, 8)
    const [first] = media.filter(({ id }) => id.startsWith('I6:14;'))
    const status = engine.presentMediaFrame(first!.id, {
      element: picture,
      time: 0.1,
      duration: 5,
      ended: false,
      seekSerial: 0,
    })
    engine.frameNow()
    const canvas = engine.canvas!
    const context = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d')!
    context.drawImage(canvas, 0, 0)
    const left = Math.round((innerWidth - 390) / 2) + 24 + 60
    const at = (y: number) => [...context.getImageData(left, y, 1, 1).data.slice(0, 3)].join()
    return {
      status,
      count: media.length,
      playing: media.every((each) => each.playing),
      first: at(200),
      second: at(380),
    }
  })
  expect(colors).toMatchObject({ status: 0, count: 2, playing: true, first: '0,255,0' })
  expect(colors.second).not.toBe('0,255,0')
})

test('starting, using and stopping a prototype frees all of its memory', async () => {
  const counts = await page.evaluate(async () => {
    const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
    const play = async () => {
      engine.presentStart({ node: '5:1' })
      engine.frameNow()
      for (const key of [39, 39, 39, 37]) {
        engine.presentKey('down', key, 0)
        engine.presentKey('up', key, 0)
        engine.frameNow()
      }
      engine.presentStop()
      engine.purgeMemory()
      engine.frameNow()
    }
    await play()
    const before = engine.stats()
    for (let i = 0; i < 8; i++) await play()
    const after = engine.stats()
    return [after.objects - before.objects, after.nodes - before.nodes]
  })
  expect(counts).toEqual([0, 0])
})

test('the prototype continues in a separate window, with that window’s animation frames', async () => {
  await present('5:1')
  const [popup] = await Promise.all([
    page.waitForEvent('popup'),
    page.evaluate(() => {
      const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
      const own = window.open('about:blank', '', 'width=500,height=844')!
      const canvas = own.document.createElement('canvas')
      own.document.body.append(canvas)
      engine.moveTo(canvas)
      engine.setViewport(500, 844, 1, 500, 844)
      // the page's own animation frames stop, as they do in a hidden tab
      window.requestAnimationFrame = () => 0
    }),
  ])
  const shown = () =>
    page.evaluate(() => {
      const canvas = (window as unknown as { __quorixEngine: Engine }).__quorixEngine.canvas!
      const context = new OffscreenCanvas(500, 844).getContext('2d')!
      context.drawImage(canvas, 0, 0)
      return [...context.getImageData(250, 300, 1, 1).data.slice(0, 3)].join()
    })
  await expect.poll(shown).toBe('255,255,255')
  await page.evaluate(() => {
    const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
    for (const code of [1, 0, 2] as const) engine.presentPointer(code, 250, 620, 0, 0)
  })
  await expect.poll(shown).toBe('229,244,255')
  await popup.close()
})
