// The design panel over 1,000 selected layers: what one step of each field that people drag costs the page.
import type { Frame, Page } from 'playwright-core'
import { type Application, startApplication } from '../../e2e/application.ts'
import { type EditorHands, openEditor } from '../../e2e/editor.ts'
import { layer } from '../../e2e/panel.ts'
import { clockOf, traceFrames } from './_frames.ts'
import { shown } from './_hands.ts'

const LAYERS = 1000
const STEPS = 40
/** Values typed whole, each with Enter. */
const ENTRIES = 10
/**
 * Nobody edits a thousand layers in the first seconds of a file: until then the page has drawn its thumbnail, taken its
 * snapshot and rehearsed its code, all of which other benches measure. Once for each file, not for each field.
 */
const REST_MS = 12_000
/** Within which canvas and panel show a step. Asking the page whether they do would add script of our own to it. */
const STEP_MS = 60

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

/** Makes the layers and opens their file anew: what somebody selects by the thousand mostly came from a file. */
async function select({ page, saved }: EditorHands, drawing: Field['drawing']) {
  const opened = () => page.waitForFunction(() => window.__quorixOpen?.firstFrame)
  await opened()
  const each = Array.from({ length: LAYERS }, (_, at) => DRAWINGS[drawing](at))
  await page.evaluate((nodeChanges) => {
    const { engine } = window.__quorixEditor!
    if (engine.applyChanges({ nodeChanges } as never, 'user') !== 0) throw new Error('not made')
  }, each.flat())
  await saved()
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

/** The clock of the trace between one step and the next. */
interface Meter {
  /** What comes next belongs to a step; what came before, to none. */
  begin(): Promise<void>
  /** All script until the next step counts to this one: nothing that it leaves for later is lost. */
  end(way: keyof Steps, options?: { edits?: boolean }): Promise<void>
}

async function work(page: Frame, { mouse, keyboard }: Page, meter: Meter, { label, down, picked }: Field) {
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
    // away and back again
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

/** However often a step changes layers, it does so at once; between two of them is a pause. */
const stepsIn = (changes: readonly number[]): number =>
  changes.filter((time, i) => i === 0 || time - changes[i - 1]! > STEP_MS / 2).length

/** What the page's own thread worked in every step of some fields over the same layers, the first steps too. */
async function stepsOf(app: Application, page: Frame, names: string[]): Promise<Map<string, Steps>> {
  const cdp = await app.window.context().newCDPSession(page)
  await cdp.send('Performance.enable')
  const times: { field: string; way: keyof Steps; from: number; to: number }[] = []
  let [from, edited] = [0, 0]
  const pause = () => new Promise((done) => setTimeout(done, STEP_MS))
  const meterOf = (field: string): Meter => ({
    async begin() {
      await shown(page)
      await pause()
      from = await clockOf(cdp)
    },
    async end(way, { edits = true } = {}) {
      await pause()
      if (edits) edited++
      const to = await clockOf(cdp)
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
    for (const name of names) {
      const before = stepsIn(await changed.jsonValue())
      edited = 0
      await work(page, app.window, meterOf(name), FIELDS[name]!)
      if (stepsIn(await changed.jsonValue()) - before < edited)
        throw new Error(`A step of ${name} changed no layer`)
    }
  })
  const steps = new Map<string, Steps>(
    names.map((name) => [name, { scrub: [], step: [], type: [], enter: [] }]),
  )
  for (const { field, way, from, to } of times)
    steps.get(field)![way].push(framesOf(from, to).reduce((sum, { cpuMs }) => sum + cpuMs, 0))
  return steps
}

/** Every step of every field with the canvas painting, which without a graphics card includes filling its pixels. */
export async function panelSteps(names = Object.keys(FIELDS)): Promise<Map<string, Steps>> {
  const app = await startApplication()
  const steps = new Map<string, Steps>()
  try {
    for (const drawing of new Set(names.map((name) => FIELDS[name]!.drawing))) {
      const editor = await openEditor(app, drawing)
      const { page } = editor
      await select(editor, drawing)
      const alike = names.filter((name) => FIELDS[name]!.drawing === drawing)
      for (const [name, ways] of await stepsOf(app, page, alike)) steps.set(name, ways)
    }
    return steps
  } finally {
    await app.stop()
  }
}
