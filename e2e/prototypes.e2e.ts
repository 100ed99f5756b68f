import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import type { Engine } from '../engine/index.ts'
import { PROTOTYPE_DOCUMENT } from '../src/renderer/editor/samples/prototype.ts'
import { webBuild } from './web.ts'

const web = webBuild()
let page: Page

/** The engine alone, with a real pointer and real keys: as a player's page hands them on. */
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

/** The words of a text as they show now. */
const words = (ref: string) =>
  page.evaluate((ref) => {
    const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
    return engine.readNode(ref)?.textData?.characters
  }, ref)

const state = () =>
  page.evaluate(() =>
    (window as unknown as { __quorixEngine: Engine }).__quorixEngine.presentState({ peek: true }),
  )

/** Where a layer lies on the canvas, in its middle. */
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

/** How many pixels of a screen on show differ from its own export. */
const differing = (screen: string) =>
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

test('a tour looks at each stop as the screens were drawn, with the way there in between', async () => {
  expect(await present()).toBe(0)
  expect(await differing('5:1')).toBe(0)
  await click('5:11')
  expect((await state())!.screen).toBe('5:2')
  await page.waitForTimeout(500)
  expect(await differing('5:2')).toBe(0)
  await click('5:21')
  expect((await state())!.screen).toBe('5:1')
  await page.waitForTimeout(500)
  await click('5:12')
  await page.waitForTimeout(500)
  expect((await state())!.overlays).toEqual(['5:3'])
  await page.mouse.click(640, 100)
  expect((await state())!.overlays).toEqual([])
  await page.waitForTimeout(500)
  expect(await differing('5:1')).toBe(0)
})

test('a shop counts, changes its language, and keeps a heart red when its card sinks again', async () => {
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
  await click('6:17')
  expect([await words('6:13'), await words('6:11')]).toEqual(['3', 'Kahve'])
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

test('a long screen that scrolls from kept pixels is the one that is painted', async () => {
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
    seen.push(
      await page.evaluate(() => {
        const engine = (window as unknown as { __quorixEngine: Engine }).__quorixEngine
        const canvas = engine.canvas!
        const pixels = () => {
          engine.frameNow()
          const context = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d')!
          context.drawImage(canvas, 0, 0)
          return context.getImageData(0, 0, canvas.width, canvas.height).data
        }
        const kept = pixels()
        // any change makes the stage paint the screen itself
        engine.presentSetOptions({ hints: false })
        engine.contextLost()
        engine.contextRestored()
        const painted = pixels()
        return kept.reduce((count, value, i) => count + Number(Math.abs(value - painted[i]!) > 12), 0)
      }),
    )
  }
  expect(seen).toEqual([0, 0, 0, 0])
  expect((await state())!.baseScroll[1]).toBe(563)
})
