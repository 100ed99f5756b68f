import type { Page } from 'playwright-core'
import { beforeAll, expect, it } from 'vitest'
import type { Engine } from '../engine/index.ts'
import { webBuild } from './web.ts'

declare const window: { __quorixEngine?: Engine }

const web = webBuild()
let page: Page
beforeAll(async () => {
  page = await web.open('playground')
  await page.waitForFunction(() => window.__quorixEngine)
})

/** Calls the page's engine. */
const ask = <T>(run: (engine: Engine) => T): Promise<T> =>
  page.evaluate(`(${run})(window.__quorixEngine)`) as Promise<T>

type Place = readonly [x: number, y: number]

/** Presses at the first place, passes the others and lets go at the last. */
async function pull(...places: Place[]) {
  await page.mouse.move(...places[0])
  await page.mouse.down()
  for (const place of places.slice(1)) await page.mouse.move(...place, { steps: 5 })
  await page.mouse.up()
}

const shape = () =>
  ask((engine) => {
    const [ref] = engine.getSelection().refs
    const node = engine.readNode(ref)
    return { type: node?.type, box: engine.pageBox([ref]), undo: engine.undoState().undoLabel }
  })
const stored = () => ask((engine) => [...engine.encodeDocumentKiwi()].join())

it('draws, bends, fills, joins and flattens by hand, and takes all of it back', async () => {
  await ask((engine) => {
    engine.command('CREATE_PAGE')
    engine.setCamera({ x: 0, y: 0, zoom: 1 })
  })
  const before = await stored()
  const steps = await ask((engine) => engine.undoState().undoLabel)

  await ask((engine) => engine.setTool('PEN'))
  for (const corner of [
    [300, 200],
    [500, 200],
    [500, 400],
    [300, 400],
    [300, 200],
  ] as const) {
    await pull(corner)
  }
  expect(await shape()).toMatchObject({ type: 'VECTOR', box: { x: 300, y: 200, width: 200, height: 200 } })

  await ask((engine) => engine.setVectorEditTool('BEND'))
  await page.mouse.move(400, 200)
  await page.mouse.down()
  await page.mouse.move(400, 150, { steps: 5 })
  const pulled = await page.screenshot({ clip: { x: 250, y: 100, width: 300, height: 350 } })
  await page.mouse.up()
  const bent = await shape()
  expect(bent.box?.y).toBeCloseTo(150, 0)
  expect(bent.undo).toBe('Bend')
  // Letting go gives the layer its new box; nothing on the screen may jump.
  const released = await page.screenshot({ clip: { x: 250, y: 100, width: 300, height: 350 } })
  expect(released.equals(pulled)).toBe(true)

  await ask((engine) => engine.setVectorEditTool('CUT'))
  await pull([250, 300], [550, 300])
  expect(await ask((engine) => engine.vectorEdit?.segmentCount)).toBeGreaterThan(7)
  for (let i = 0; i < 3; i++) await page.keyboard.press('Escape')
  expect(await ask((engine) => engine.vectorEdit)).toBeNull()

  await ask((engine) => engine.setTool('STAR'))
  await pull([420, 320], [620, 520])
  await ask((engine) => {
    engine.command('SELECT_ALL')
    engine.command('BOOLEAN_UNION')
  })
  expect(await shape()).toMatchObject({ type: 'BOOLEAN_OPERATION', undo: 'Union' })
  await ask((engine) => {
    engine.command('FLATTEN')
    engine.command('OUTLINE_STROKE')
  })
  expect((await shape()).type).toBe('VECTOR')

  while ((await ask((engine) => engine.undoState().undoLabel)) !== steps) {
    expect(await ask((engine) => engine.command('UNDO'))).toBe(0)
  }
  expect(await stored()).toBe(before)
})
