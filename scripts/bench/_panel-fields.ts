// Measures the design panel with 1,000 selected layers: what each step costs when the user drags a field's value,
// presses arrow keys or types.
import type { Frame, Page } from 'playwright-core'
import { type Application, startApplication } from '../../e2e/application.ts'
import { type EditorControls, openEditor } from '../../e2e/editor.ts'
import { createLayerRecord } from '../../e2e/panel.ts'
import { waitUntilRendered } from './_large-editor.ts'
import { traceFrames, traceTime } from './_trace-frames.ts'

const LAYERS = 1000
const STEPS = 40
/** How many values are typed into each field. */
const ENTRIES = 10
/**
 * How long to wait after a file was opened, in ms. The page first draws its thumbnail, saves a snapshot and prepares
 * code, which other benchmarks measure. Users don't edit a thousand layers that early.
 */
const REST_MS = 12_000
/**
 * How long to wait after each step until the canvas and the panel show its result, in ms. Asking the page instead would
 * run more script, which would be measured too.
 */
const STEP_MS = 60

type Layer = ReturnType<typeof createLayerRecord>
const key = (at: number) => `a${String.fromCharCode(40 + Math.floor(at / 80), 40 + (at % 80))}`
const solid = (r: number) => [
  { type: 'SOLID', color: { r, g: 0.4, b: 0.8, a: 1 }, opacity: 1, visible: true },
]
const layerInGrid = (at: number, fields: Layer) =>
  createLayerRecord(`9:${at + 1}`, key(at), (at % 40) * 90, Math.floor(at / 40) * 90, fields)

/** The kinds of layers to select. Each function returns one of the selected layers, followed by its children. */
const DRAWINGS = {
  /** Layers that differ in size, corner radius and colour, like a collection of icons. */
  icons: (at: number) => [
    layerInGrid(at, {
      size: { x: 20 + (at % 7), y: 20 },
      cornerRadius: at % 5,
      fillPaints: solid((at % 10) / 10),
    }),
  ],
  /** Equal layers at equal distances, so that their fill, stroke and spacing can be edited together. */
  row: (at: number) => [
    createLayerRecord(`9:${at + 1}`, key(at), at * 110, 0, { strokePaints: solid(0), strokeWeight: 1 }),
  ],
  /** Auto-layout frames with two layers in a row. */
  chips: (at: number) => [
    layerInGrid(at, {
      type: 'FRAME',
      stackMode: 'HORIZONTAL',
      stackSpacing: at % 5,
      stackHorizontalPadding: at % 3,
    }),
    ...['a', 'b'].map((position, child) =>
      createLayerRecord(`${10 + child}:${at + 1}`, position, 0, 0, {
        parentIndex: { guid: `9:${at + 1}`, position },
        size: { x: 16, y: 16 },
      }),
    ),
  ],
}

interface Field {
  drawing: keyof typeof DRAWINGS
  label: string
  /** Whether to decrease the value, because it starts at its maximum. */
  down?: boolean
  /** Whether the value is changed by dragging in the colour picker, not in the field itself. */
  picked?: boolean
}

/** The time of each step in ms, by the kind of input. */
export type StepTimes = {
  /** Dragging the value: each movement of the pointer, and its release. */
  scrub: number[]
  /** Pressing an arrow key. */
  step: number[]
  /** Typing a whole value, without pressing Enter. */
  type: number[]
  /** Pressing Enter after a typed value. */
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

/**
 * Creates the layers, opens their file again and selects them. Users mostly select this many layers in a file that they
 * have opened, not right after creating them.
 */
async function createAndSelectLayers({ page, waitUntilSaved }: EditorControls, drawing: Field['drawing']) {
  const opened = () => page.waitForFunction(() => window.__quorixOpen?.firstFrame)
  await opened()
  const each = Array.from({ length: LAYERS }, (_, at) => DRAWINGS[drawing](at))
  await page.evaluate((nodeChanges) => {
    const { engine } = window.__quorixEditor!
    if (engine.applyChanges({ nodeChanges } as never, 'user') !== 0) throw new Error('not made')
  }, each.flat())
  await waitUntilSaved()
  await page.evaluate(() => {
    delete window.__quorixOpen
    location.reload()
  })
  await opened()
  await page.evaluate(
    (refs) => {
      const { engine } = window.__quorixEditor!
      engine.setCamera({ x: 0, y: 0, zoom: 1 })
      engine.setSelection(refs)
    },
    each.map(([first]) => first?.guid as string),
  )
  await page.waitForTimeout(REST_MS)
}

/** Measures the page's script time for each step. */
interface Meter {
  /** Starts the first step. Script that ran before isn't counted. */
  begin(): Promise<void>
  /**
   * Ends a step and immediately starts the next one, so that postponed work is counted too. `edits` says whether the
   * step must have changed layers.
   */
  end(way: keyof StepTimes, options?: { edits?: boolean }): Promise<void>
}

async function operateField(
  page: Frame,
  { mouse, keyboard }: Page,
  meter: Meter,
  { label, down, picked }: Field,
) {
  const input = page.getByRole('textbox', { name: label, exact: true })
  await input.scrollIntoViewIfNeeded()
  if (picked) await page.locator('[data-paints="fillPaints"] [data-ds="ColorInput"] button').first().click()
  const box = (await (picked ? page.getByLabel('Color picker reticle') : input).boundingBox())!
  const [x, y] = [picked ? box.x + box.width / 2 : box.x - 10, box.y + box.height / 2]
  const way = down || picked ? -1 : 1
  await mouse.move(x, y)
  await meter.begin()
  await mouse.down()
  await meter.end('scrub', { edits: false })
  for (let at = 0; at < STEPS; at++) {
    // drag away from the starting point and back again
    await mouse.move(x + (10 + 4 * Math.min(at, STEPS - at)) * way, y)
    await meter.end('scrub', { edits: at > 0 })
  }
  await mouse.up()
  await meter.end('scrub', { edits: false })
  if (picked) await keyboard.press('Escape')

  await input.focus()
  await meter.begin()
  for (let at = 0; at < STEPS; at++) {
    await keyboard.press(way < 0 ? 'ArrowDown' : 'ArrowUp')
    await meter.end('step')
  }
  for (let at = 0; at < ENTRIES; at++) {
    await input.focus()
    await input.selectText()
    await meter.begin()
    await keyboard.type(picked ? `33669${at}` : `${70 + at}`)
    await meter.end('type', { edits: false })
    await keyboard.press('Enter')
    await meter.end('enter')
  }
}

/**
 * Returns the number of steps that changed layers. `changes` contains the time of each change. Changes that follow each
 * other quickly belong to the same step.
 */
const countSteps = (changes: readonly number[]): number =>
  changes.filter((time, i) => i === 0 || time - changes[i - 1]! > STEP_MS / 2).length

/**
 * Measures some fields, one after another, with the same selected layers. Returns the CPU time of each step, including
 * the first steps of each field.
 */
async function measureFields(
  app: Application,
  page: Frame,
  fieldNames: string[],
): Promise<Map<string, StepTimes>> {
  const cdp = await app.window.context().newCDPSession(page)
  await cdp.send('Performance.enable')
  const times: { field: string; way: keyof StepTimes; from: number; to: number }[] = []
  let [from, edited] = [0, 0]
  const pause = () => new Promise((done) => setTimeout(done, STEP_MS))
  const meterOf = (field: string): Meter => ({
    async begin() {
      await waitUntilRendered(page)
      await pause()
      from = await traceTime(cdp)
    },
    async end(way, { edits = true } = {}) {
      await pause()
      if (edits) edited++
      const to = await traceTime(cdp)
      times.push({ field, way, from, to })
      from = to
    },
  })
  const framesOf = await traceFrames(app.browser, page, async () => {
    const changed = await page.evaluateHandle(() => {
      const times: number[] = []
      window.__quorixEditor!.engine.on('NODES_CHANGED', () => times.push(performance.now()))
      return times
    })
    for (const name of fieldNames) {
      const before = countSteps(await changed.jsonValue())
      edited = 0
      await operateField(page, app.window, meterOf(name), FIELDS[name]!)
      if (countSteps(await changed.jsonValue()) - before < edited)
        throw new Error(`A step of ${name} changed no layer`)
    }
  })
  const steps = new Map<string, StepTimes>(
    fieldNames.map((name) => [name, { scrub: [], step: [], type: [], enter: [] }]),
  )
  for (const { field, way, from, to } of times)
    steps.get(field)![way].push(framesOf(from, to).reduce((sum, { cpuMs }) => sum + cpuMs, 0))
  return steps
}

/**
 * Measures every step of these fields. The canvas keeps painting during the measurement, as it does for users. Without
 * a graphics card, this includes the time for computing all pixels.
 */
export async function measurePanelSteps(fieldNames = Object.keys(FIELDS)): Promise<Map<string, StepTimes>> {
  const app = await startApplication()
  const steps = new Map<string, StepTimes>()
  try {
    for (const drawing of new Set(fieldNames.map((name) => FIELDS[name]!.drawing))) {
      const editor = await openEditor(app, drawing)
      const { page } = editor
      await createAndSelectLayers(editor, drawing)
      const alike = fieldNames.filter((name) => FIELDS[name]!.drawing === drawing)
      for (const [name, ways] of await measureFields(app, page, alike)) steps.set(name, ways)
    }
    return steps
  } finally {
    await app.stop()
  }
}
