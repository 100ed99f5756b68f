// The design panel over 1,000 selected layers: what one step of each field that people drag costs the page.
import type { CDPSession, Frame, Page } from 'playwright-core'
import { startApplication } from '../../e2e/application.ts'
import { openEditor } from '../../e2e/editor.ts'
import { layer } from '../../e2e/panel.ts'

const LAYERS = 1000
const STEPS = 40
/** The first steps compile the code. */
const WARM_UP = 10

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

async function select(page: Frame, drawing: Field['drawing']) {
  await page.waitForFunction(() => window.__quorixOpen?.firstFrame)
  const each = Array.from({ length: LAYERS }, (_, at) => DRAWINGS[drawing](at))
  await page.evaluate(
    ([nodeChanges, refs]) => {
      const { engine } = window.__quorixEditor!
      if (engine.applyChanges({ nodeChanges } as never, 'user') !== 0) throw new Error('not made')
      engine.setSelection(refs)
      // the canvas has figures of its own
      engine.setPaused(true)
    },
    [each.flat(), each.map(([first]) => first?.guid as string)] as const,
  )
}

async function scriptTime(cdp: CDPSession): Promise<number> {
  const { metrics } = await cdp.send('Performance.getMetrics')
  return (metrics.find(({ name }) => name === 'ScriptDuration')?.value ?? 0) * 1000
}
const median = (values: number[]) => values.sort((a, b) => a - b)[Math.floor(values.length / 2)] ?? 0

/** The middle step's ms, from the hand's event until the panel has shown it. Every step must change the layers. */
async function measure(
  page: Frame,
  cdp: CDPSession,
  step: (at: number) => Promise<unknown>,
): Promise<number> {
  const settle = () =>
    page.evaluate(async () => {
      await new Promise((done) => requestAnimationFrame(() => requestAnimationFrame(done)))
      return window.__quorixEditor!.store.changes
    })
  const times: number[] = []
  let changes = await settle()
  for (let at = 0; at < STEPS; at++) {
    const [before, unchanged] = [await scriptTime(cdp), changes]
    await step(at)
    changes = await settle()
    times.push((await scriptTime(cdp)) - before)
    if (changes === unchanged) throw new Error('A step changed no layer')
  }
  return median(times.slice(WARM_UP))
}

async function stepsOf(
  page: Frame,
  { mouse, keyboard }: Page,
  cdp: CDPSession,
  { label, down, picked }: Field,
) {
  const input = page.getByRole('textbox', { name: label, exact: true })
  await input.scrollIntoViewIfNeeded()
  if (picked) await page.locator('[data-paints="fillPaints"] [data-ds="ColorInput"] button').first().click()
  const box = (await (picked ? page.getByLabel('Color picker reticle') : input).boundingBox())!
  const [x, y] = [picked ? box.x + box.width / 2 : box.x - 10, box.y + box.height / 2]
  const way = down || picked ? -1 : 1
  await mouse.move(x, y)
  await mouse.down()
  await mouse.move(x + 6 * way, y)
  // away and back again
  const scrub = await measure(page, cdp, (at) => mouse.move(x + (10 + 4 * Math.min(at, STEPS - at)) * way, y))
  await mouse.up()
  if (picked) await keyboard.press('Escape')
  await input.focus()
  const type = await measure(page, cdp, () => keyboard.press(way < 0 ? 'ArrowDown' : 'ArrowUp'))
  return { scrub, type }
}

/** By field, the ms of a step while it is dragged and of one by its arrow keys, which is an undo step each. */
export async function panelSteps(names = Object.keys(FIELDS)) {
  const app = await startApplication()
  const steps = new Map<string, { scrub: number; type: number }>()
  try {
    for (const drawing of new Set(names.map((name) => FIELDS[name]!.drawing))) {
      const { page } = await openEditor(app, drawing)
      await select(page, drawing)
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
