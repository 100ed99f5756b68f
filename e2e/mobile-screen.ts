/** Draws a mobile screen with only mouse and keyboard, as a designer would. Used by tests and by a benchmark. */
import { type Application, waitUntil } from './application.ts'
import { type EditorControls, switchToTab } from './editor.ts'

/**
 * Performs one step of the drawing, such as pressing a key. Benchmarks pass a function that also measures the step's
 * time and reports it under `name`.
 */
export type StepRunner = (name: string, input: () => Promise<unknown>) => Promise<unknown>
type At = readonly [x: number, y: number]

export interface Drawing {
  app: Application
  hands: EditorControls
  step?: StepRunner
  /**
   * The position of the drawn screen's corner on the canvas, in pixels of the editor's page. One pixel is one unit of
   * the document.
   */
  at: At
}

const runWithoutMeasuring: StepRunner = (_name, input) => input()

export async function drawMobileScreen({
  app,
  hands: editor,
  step: runStep = runWithoutMeasuring,
  at: [x0, y0],
}: Drawing) {
  const { keyboard, mouse } = app.window
  const box = (await (await editor.page.frameElement()).boundingBox())!
  const to = ([x, y]: At): [number, number] => [box.x + x0 + x, box.y + y0 + y]

  const key = (keys: string) => runStep(keys, () => keyboard.press(keys))
  const click = async (place: At, held?: 'Shift') => {
    await runStep('point', () => mouse.move(...to(place)))
    if (held) await keyboard.down(held)
    await runStep('press', () => mouse.down())
    await runStep('release', () => mouse.up())
    if (held) await keyboard.up(held)
  }
  const drag = async (from: At, end: At) => {
    await runStep('point', () => mouse.move(...to(from)))
    await runStep('press', () => mouse.down())
    for (const part of [0.3, 0.7, 1])
      await runStep('drag', () =>
        mouse.move(...to([from[0] + (end[0] - from[0]) * part, from[1] + (end[1] - from[1]) * part])),
      )
    await runStep('release', () => mouse.up())
  }
  const shape = async (tool: string, from: At, end: At) => {
    await key(tool)
    await drag(from, end)
  }
  const write = async (place: At, words: string) => {
    await key('t')
    await click(place)
    for (const letter of words) await runStep('type', () => keyboard.type(letter))
    await key('Escape')
  }
  /** Selects the layers at several points of the drawn screen. */
  const pick = async (...places: At[]) => {
    for (const [i, place] of places.entries()) await click(place, i > 0 ? 'Shift' : undefined)
  }
  const rename = async (name: string) => {
    await key('Control+r')
    await runStep('type', () => keyboard.insertText(name))
    await key('Enter')
  }

  const row = async (name: string, held?: 'Shift') => {
    const found = editor.page.locator('.ds-layer').filter({ hasText: new RegExp(`^${name}$`) })
    const place = (await found.first().boundingBox())!
    await runStep('point', () => mouse.move(place.x + 110, place.y + place.height / 2))
    if (held) await keyboard.down(held)
    await runStep('press row', () => mouse.down())
    await runStep('release row', () => mouse.up())
    if (held) await keyboard.up(held)
  }
  /** Adds auto layout around the selected layers, and names the new frame. */
  const layOut = async (name: string) => {
    await key('Shift+a')
    await rename(name)
  }

  await shape('f', [0, 0], [300, 560])
  await rename('Screen')

  await write([20, 24], '9:41')
  await shape('r', [250, 14], [270, 24])
  await pick([30, 24], [260, 19])
  await layOut('Status')

  await write([92, 80], 'Paper lamp')
  await write([92, 108], 'Folds flat')
  await pick([120, 80], [120, 108])
  await layOut('Words')
  await shape('r', [20, 64], [80, 124])
  await rename('Picture')
  await pick([50, 94], [120, 80])
  await layOut('Card')

  await write([30, 490], 'Add to basket')
  await layOut('Button')
  for (const x of [30, 100, 170, 240]) await shape('o', [x, 520], [x + 20, 540])
  await pick([40, 530], [110, 530], [180, 530], [250, 530])
  await layOut('Tabs')

  // Create ten cards: duplicate the first one by dragging it, then repeat this step, which keeps the distance
  await click([50, 94])
  await keyboard.down('Alt')
  // press at another point than before, because two clicks at the same point are a double click
  await drag([60, 110], [60, 206])
  await keyboard.up('Alt')
  for (let more = 0; more < 8; more++) await key('Control+d')
  await row('Card copy 9')
  await row('Card', 'Shift')
  await layOut('List')

  // group the button and the tabs. Bring the group to the front, because the list of cards is so long that it continues
  // under it
  await row('Button')
  await row('Tabs', 'Shift')
  await key('Control+g')
  await rename('Footer')
  await key(']')
  await key('Control+Shift+l')
  await row('Status')
  await key('Control+Shift+h')
}

/** Copies the list of cards to another file, and from there back to the first file as a duplicate. */
export async function copyToOtherFileAndBack(
  other: EditorControls,
  { app, hands: editor, step: runStep = runWithoutMeasuring }: Omit<Drawing, 'at'>,
) {
  const { keyboard } = app.window
  const selected = ({ page }: EditorControls) =>
    page.evaluate(() => window.__quorixEditor!.store.selection.refs)
  const paste = async (into: EditorControls, by: StepRunner) => {
    await by('paste', () => keyboard.press('Control+v'))
    await waitUntil('the pasted list', async () => (await selected(into)).length > 0)
  }
  const row = editor.page.locator('.ds-layer').filter({ hasText: /^List$/ })
  await runStep('click row', () => row.click())
  await runStep('copy', () => keyboard.press('Control+c'))
  await switchToTab(app, 'Parts', other)
  await other.click(1000, 700)
  await paste(other, runWithoutMeasuring)
  await keyboard.press('Control+c')
  await switchToTab(app, 'Shop', editor)
  await runStep('click', () => editor.click(1000, 700))
  await paste(editor, runStep)
}

/** Undoes or redoes all steps of the file. */
export async function undoOrRedoAll(
  way: 'undo' | 'redo',
  { app, hands: editor, step: runStep = runWithoutMeasuring }: Omit<Drawing, 'at'>,
) {
  const [can, keys] =
    way === 'undo' ? (['canUndo', 'Control+z'] as const) : (['canRedo', 'Control+Shift+z'] as const)
  while (await editor.page.evaluate((can) => window.__quorixEditor!.store.undo[can], can))
    await runStep(way, () => app.window.keyboard.press(keys))
}
