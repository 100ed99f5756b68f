/** Helpers for tests of playing prototypes. */
import type { Frame, Page } from 'playwright-core'
import type { Engine } from '../engine/index.ts'

type Player = { __quorixPresent?: Engine }

/** Returns the name of the screen that the prototype shows, or null while none is playing. */
export const currentScreenName = (page: Page | Frame) =>
  page
    .evaluate(() => {
      const player = (window as Player).__quorixPresent
      const ref = player?.presentState({ peek: true })?.screen
      return ref ? (player!.readNode(ref)?.name ?? null) : null
    })
    .catch(() => null)

/**
 * Returns how much the playing prototype differs from an exported image of the same screen, as a percentage of its
 * pixels.
 */
export const percentDifferentFromExport = (page: Page | Frame) =>
  page.evaluate(() => {
    const engine = (window as Player).__quorixPresent!
    const canvas = engine.canvas!
    const context = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d')!
    context.drawImage(canvas, 0, 0)
    const { screen, viewScale } = engine.presentState({ peek: true })!
    const value = (viewScale * canvas.width) / canvas.clientWidth
    const exported = engine.exportNodes([screen!], {
      imageType: 'PNG',
      constraint: { type: 'CONTENT_SCALE', value },
    })
    if (exported.status !== 'ok' || !('pixels' in exported)) return 100
    const { width, height, pixels } = exported.pixels
    const [left, top] = [canvas.width - width, canvas.height - height].map((room) => Math.round(room / 2))
    const shown = context.getImageData(left!, top!, width, height).data
    let count = 0
    for (let i = 0; i < shown.length; i += 4)
      if ([0, 1, 2].some((k) => Math.abs(shown[i + k]! - pixels[i + k]!) > 24)) count++
    return (100 * count) / (width * height)
  })

/** Blocks the page for at least 60 ms in every frame from now on, as on a slow machine. */
export const slowDownFrames = (page: Page | Frame) =>
  page.evaluate(() => {
    const work = () => {
      for (const end = performance.now() + 60; performance.now() < end; );
      requestAnimationFrame(work)
    }
    work()
  })

/**
 * Draws two screens on a page of the open editor. A click on one of them leads to the other. On the second screen, the
 * same card is 330 px further right, so that the transition moves it.
 */
export const createLinkedScreens = (page: Page | Frame, pageId: string) =>
  page.evaluate((on) => {
    const solid = (r: number, g: number, b: number) => [{ type: 'SOLID', color: { r, g, b, a: 1 } }]
    const draw = (id: number, parent: string, [x, y, w, h]: number[], fields: object) => ({
      type: 'FRAME',
      phase: 'CREATED',
      guid: `77:${id}`,
      parentIndex: { guid: parent, position: String.fromCharCode(33 + id) },
      size: { x: w, y: h },
      transform: { m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y },
      ...fields,
    })
    const going = (to: number) => ({
      fillPaints: solid(0.95, 0.97, 1),
      prototypeInteractions: [
        {
          id: `77:${900 + to}`,
          event: { interactionType: 'ON_CLICK' },
          actions: [
            {
              connectionType: 'INTERNAL_NODE',
              navigationType: 'NAVIGATE',
              transitionNodeID: `77:${to}`,
              transitionType: 'SMART_ANIMATE',
              transitionDuration: 0.3,
              easingType: 'LINEAR',
            },
          ],
        },
      ],
    })
    const card = { name: 'Card', fillPaints: solid(0.9, 0.2, 0.2), cornerRadius: 12 }
    const mark = { type: 'ROUNDED_RECTANGLE', name: 'Mark', fillPaints: solid(1, 1, 1) }
    const nodeChanges = [
      draw(2, on, [3000, 0, 500, 400], { name: 'Here', ...going(3) }),
      draw(3, on, [3600, 0, 500, 400], { name: 'There', ...going(2) }),
      draw(4, '77:2', [20, 60, 120, 160], card),
      draw(5, '77:4', [20, 20, 80, 30], mark),
      draw(6, '77:3', [350, 60, 120, 160], card),
      draw(7, '77:6', [20, 20, 80, 30], mark),
    ]
    window.__quorixEditor!.engine.applyChanges(
      { type: 'NODE_CHANGES', sessionID: 0, nodeChanges: nodeChanges as never },
      'user',
    )
  }, pageId)
