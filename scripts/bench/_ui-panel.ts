// The design panel over 1,000 selected layers: what one step of each field that people drag costs the page.
import type { CDPSession, Frame, Page } from 'playwright-core'
import { startApplication } from '../../e2e/application.ts'
import { openEditor } from '../../e2e/editor.ts'
import { layer } from '../../e2e/panel.ts'

const LAYERS = 1000
const STEPS = 40
/** Values typed whole, each with Enter. */
const ENTRIES = 10
const SET_UP_MS = 1500

type Layer = ReturnType<typeof layer>
const key = (at: number) => `a${String.fromCharCode(40 + Math.floor(at / 80), 40 + (at % 80))}`
const solid = (r: number) => [
  { type: 'SOLID', color: { r, g: 0.4, b: 0.8, a: 1 }, opacity: 1, visible: true },
]
const tile = (at: number, fields: Layer) =>
  layer(`9:${at + 1}`, key(at), (at % 40) * 90, Math.floor(at / 40) * 90, fields)

/** What stands for each of the selected layers. */
const DRAWINGS = {
  /** Each with a size, a radius and a colour of its own, as in a sheet of icons. */
  icons: (at: number) => [
    tile(at, { size: { x: 20 + (at % 7), y: 20 }, cornerRadius: at % 5, fillPaints: solid((at % 10) / 10) }),
  ],
  /** Alike and evenly spaced, so that their fill, stroke and spacing have fields. */
  row: (at: number) => [
    layer(`9:${at + 1}`, key(at), at * 110, 0, { strokePaints: solid(0), strokeWeight: 1 }),
  ],
  /** Frames that hug a row of two. */
  chips: (at: number) => [
    tile(at, {
      type: 'FRAME',
      stackMode: 'HORIZONTAL',
      stackSpacing: at % 5,
      stackHorizontalPadding: at % 3,
    }),
    ...['a', 'b'].map((position, child) =>
      layer(`${10 + child}:${at + 1}`, position, 0, 0, {
        parentIndex: { guid: `9:${at + 1}`, position },
        size: { x: 16, y: 16 },
      }),
    ),
  ],
}

interface Field {
  drawing: keyof typeof DRAWINGS
  label: string
  /** The value starts at its highest. */
  down?: boolean
  /** Dragged in the colour picker. */
  picked?: boolean
}

/** The ms of every step, by what the hand does. */
export type Steps = {
  /** The moves of a drag, and letting go. */
  scrub: number[]
  /** Arrow keys. */
  step: number[]
  /** All keys of a typed value together, before it is entered. */
  type: number[]
  /** Enter after them. */
  enter: number[]
}

const FIELDS: Record<string, Field> = {
  position: { drawing: 'icons', label: 'X-position' },
  size: { drawing: 'icons', label: 'Width' },
  radius: { drawing: 'icons', label: 'Corner radius' },
  opacity: { drawing: 'icons', label: 'Opacity', down: true },
  rotation: { drawing: 'icons', label: 'Rotation' },
  spacing: { drawing: 'row', label: 'Horizontal spacing' },
  weight: { drawing: 'row', label: 'Stroke weight' },
  color: { drawing: 'row', label: 'Fill', picked: true },
  gap: { drawing: 'chips', label: 'Gap between items' },
  padding: { drawing: 'chips', label: 'Horizontal padding' },
}

async function select(page: Frame, drawing: Field['drawing'], painting: boolean) {
  await page.waitForFunction(() => window.__quorixOpen?.firstFrame)
  const each = Array.from({ length: LAYERS }, (_, at) => DRAWINGS[drawing](at))
  await page.evaluate(
    ([nodeChanges, refs, paused]) => {
      const { engine } = window.__quorixEditor!
      if (engine.applyChanges({ nodeChanges } as never, 'user') !== 0) throw new Error('not made')
      engine.setSelection(refs)
      engine.setPaused(paused)
    },
    [each.flat(), each.map(([first]) => first?.guid as string), !painting] as const,
  )
  // making the layers is a step too, and is stored for undo a second later
  await page.waitForTimeout(SET_UP_MS)
}

async function scriptTime(cdp: CDPSession): Promise<number> {
  const { metrics } = await cdp.send('Performance.getMetrics')
  return (metrics.find(({ name }) => name === 'ScriptDuration')?.value ?? 0) * 1000
}

/**
 * Answers the ms of script since it was last asked, once the panel has shown what the hand did: nothing that a step
 * leaves for later goes uncounted.
 */
async function meterOf(page: Frame, cdp: CDPSession) {
  const read = async () => {
    const changes = await page.evaluate(async () => {
      await new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))
      return window.__quorixEditor!.store.changes
    })
    return { changes, script: await scriptTime(cdp) }
  }
  let last = await read()
  return async ({ edits = true } = {}) => {
    const before = last
    last = await read()
    if (edits && last.changes === before.changes) throw new Error('A step changed no layer')
    return last.script - before.script
  }
}

async function stepsOf(
  page: Frame,
  { mouse, keyboard }: Page,
  cdp: CDPSession,
  { label, down, picked }: Field,
): Promise<Steps> {
  const input = page.getByRole('textbox', { name: label, exact: true })
  await input.scrollIntoViewIfNeeded()
  if (picked) await page.locator('[data-paints="fillPaints"] [data-ds="ColorInput"] button').first().click()
  const box = (await (picked ? page.getByLabel('Color picker reticle') : input).boundingBox())!
  const [x, y] = [picked ? box.x + box.width / 2 : box.x - 10, box.y + box.height / 2]
  const way = down || picked ? -1 : 1
  const steps: Steps = { scrub: [], step: [], type: [], enter: [] }
  await mouse.move(x, y)
  let spent = await meterOf(page, cdp)
  await mouse.down()
  steps.scrub.push(await spent({ edits: false }))
  for (let at = 0; at < STEPS; at++) {
    // away and back again
    await mouse.move(x + (10 + 4 * Math.min(at, STEPS - at)) * way, y)
    steps.scrub.push(await spent({ edits: at > 0 }))
  }
  await mouse.up()
  steps.scrub.push(await spent({ edits: false }))
  if (picked) await keyboard.press('Escape')

  await input.focus()
  spent = await meterOf(page, cdp)
  for (let at = 0; at < STEPS; at++) {
    await keyboard.press(way < 0 ? 'ArrowDown' : 'ArrowUp')
    steps.step.push(await spent())
  }
  for (let at = 0; at < ENTRIES; at++) {
    await input.focus()
    await input.selectText()
    spent = await meterOf(page, cdp)
    await keyboard.type(picked ? `33669${at}` : `${70 + at}`)
    steps.type.push(await spent({ edits: false }))
    await keyboard.press('Enter')
    steps.enter.push(await spent())
  }
  return steps
}

/**
 * Every step of every field, the first ones too. `painting`: with the canvas's frames, which are script as well, and
 * without a graphics card include filling its pixels.
 */
export async function panelSteps(painting: boolean, names = Object.keys(FIELDS)) {
  const app = await startApplication()
  const steps = new Map<string, Steps>()
  try {
    for (const drawing of new Set(names.map((name) => FIELDS[name]!.drawing))) {
      const { page } = await openEditor(app, drawing)
      await select(page, drawing, painting)
      const cdp = await app.window.context().newCDPSession(page)
      // the time the page's own thread worked, not what others took from it
      await cdp.send('Performance.enable', { timeDomain: 'threadTicks' })
      for (const name of names)
        if (FIELDS[name]!.drawing === drawing)
          steps.set(name, await stepsOf(page, app.window, cdp, FIELDS[name]!))
    }
    return steps
  } finally {
    await app.stop()
  }
}
