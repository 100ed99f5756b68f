/*
 * Tests variables, component overrides and slots through the real editor, using mouse, keyboard
 * and engine commands. The first two tests start the application and the last one uses the web
 * build. editorActions wraps an open editor in helpers that find layers, click them and copy
 * canvas pixels, and the tests compare such pictures from before and after each step. Its mouse
 * positions assume the camera that `picture` sets, so a picture has to be taken before layers are
 * clicked.
 */
import { mkdirSync } from 'node:fs'
import { afterEach, expect, test } from 'vitest'
import { type CardsScene, createTestCards } from '../engine/components/fixture.ts'
import type { CommandName } from '../engine/index.ts'
import { VARIABLES_DOCUMENT } from '../src/renderer/editor/samples/variables.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'
import { readLayer } from './paints.ts'
import { openSampleInEditor, setUpWebBuild } from './web.ts'

const web = setUpWebBuild()
/**
 * Shared because editorActions reads its window and afterEach stops it, even when a test fails. A
 * test that restarts the application must store the new one here.
 */
let app: Application | undefined
afterEach(() => app?.stop())

/** Places the page's origin on a part of the canvas that panels don't cover. */
const CAMERA = { x: 300, y: 140, zoom: 1 }

/**
 * A rectangle in page units, which equal canvas pixels at the zoom of 1 that `picture` uses.
 */
interface Box {
  x: number
  y: number
  width: number
  height: number
}

/** Returns functions that read and use an open editor of the application. */
function editorActions(editor: EditorControls) {
  const { page } = editor
  // These belong to the window that is open now. After a restart, editorActions has to be called
  // again.
  const { mouse, keyboard } = app!.window
  const boxOf = (ref: string) => page.evaluate((id) => window.__quorixEditor!.engine.pageBox([id])!, ref)
  // Returns the layer's centre in window coordinates. This is right only while the camera is at
  // CAMERA: a layer at x 20 with a width of 60 gives canvas.x + 300 + 50.
  const middle = async (ref: string): Promise<[number, number]> => {
    const { x, y, width, height } = await boxOf(ref)
    const canvas = await page.evaluate(() =>
      window.__quorixEditor!.engine.canvas!.getBoundingClientRect().toJSON(),
    )
    return [canvas.x + CAMERA.x + x + width / 2, canvas.y + CAMERA.y + y + height / 2]
  }
  const selection = () => page.evaluate(() => window.__quorixEditor!.engine.getSelection().refs)
  return {
    boxOf,
    middle,
    selection,
    run: (name: CommandName, args: Record<string, unknown>) =>
      page.evaluate(
        ([command, given]) => {
          const { status, created, error } = window.__quorixEditor!.engine.runCommand(command, given)
          // Any status other than a falsy one fails the test at this command, rather than at some
          // later comparison.
          if (status) throw new Error(`${command}: ${error?.code ?? status}`)
          return created
        },
        [name, args] as const,
      ),
    /** Returns the id of the first descendant of a layer that has this name. */
    find: (ref: string, name: string) =>
      page.evaluate(
        ([id, wanted]) =>
          window
            .__quorixEditor!.engine.readNodes([id!], { subtree: true })
            .find((row) => row.name === wanted)!.guid,
        [ref, name],
      ),
    /** Selects the given layer by clicking its centre with Control pressed, which selects the deepest layer there. */
    async pick(ref: string) {
      await keyboard.down('Control')
      await editor.click(...(await middle(ref)))
      await keyboard.up('Control')
      // Waiting here keeps the next key press or panel input from reaching the layer that was
      // selected before.
      await expect.poll(selection).toEqual([ref])
    },
    async doubleClick(ref: string) {
      await editor.moveTo(...(await middle(ref)))
      // The browser reports a double click for the second press because its count is 2. The
      // presses happen at the pointer's position, so the move has to come first.
      for (const clickCount of [1, 2]) {
        await mouse.down({ clickCount })
        await mouse.up({ clickCount })
      }
    },
    /** Returns the canvas's pixels for a part of the page, with nothing selected and the pointer elsewhere. */
    async picture({ x, y, width, height }: Box): Promise<Picture> {
      // A canvas needs whole pixels, so a width of 100.5 becomes 101. The result carries the
      // rounded size, so a picture can be passed back in as the box for a later one of the same
      // area.
      const box = { x, y, width: Math.ceil(width), height: Math.ceil(height) }
      await editor.moveTo(CAMERA.x, CAMERA.y + 500)
      const pixels = await page.evaluate(
        async ([{ x, y, width, height }, camera]) => {
          const { engine } = window.__quorixEditor!
          // Selection outlines would otherwise be part of the pixels. The selection and the camera
          // stay like this afterwards, which the tests depend on.
          engine.setSelection([])
          engine.setCamera(camera)
          for (engine.frameNow(); engine.stats().unfinished; engine.frameNow())
            await new Promise((done) => setTimeout(done))
          const copy = new OffscreenCanvas(width, height).getContext('2d')!
          // Shifts the wanted part to the copy's origin: for a box at x 320, canvas pixel 620
          // lands at 0.
          copy.drawImage(engine.canvas!, -(x + camera.x), -(y + camera.y))
          // as a string, because the driver transfers it a hundred times faster than a list of numbers
          return Array.from(copy.getImageData(0, 0, width, height).data).join()
        },
        [box, CAMERA] as const,
      )
      return { ...box, pixels: pixels.split(',').map(Number) }
    },
    /** Saves a screenshot of the window in the folder that `SHOTS` names, if it is set. */
    async shot(name: string) {
      if (!process.env.SHOTS) return
      mkdirSync(process.env.SHOTS, { recursive: true })
      await app!.window.screenshot({ path: `${process.env.SHOTS}/${name}.png` })
    },
  }
}

/**
 * Holds four values per pixel (red, green, blue, alpha), row by row, so there are width * height *
 * 4 of them.
 */
type Picture = Box & { pixels: number[] }

/**
 * Takes a point in page coordinates and returns 0xRRGGBB without alpha. In a picture at (320, 0)
 * that is 280 wide, the point (323, 3) is pixel 3 * 280 + 3 = 843, which starts at index 3372.
 */
const colorAt = ({ pixels, width, ...box }: Picture, x: number, y: number) => {
  const at = (Math.floor(y - box.y) * width + Math.floor(x - box.x)) * 4
  return (pixels[at]! << 16) | (pixels[at + 1]! << 8) | pixels[at + 2]!
}

/** Returns how many channel values differ by more than 2, which is as much as rounding at curved edges causes. */
const countDifferences = ({ pixels: a }: Picture, { pixels: b }: Picture) =>
  a.filter((value, i) => Math.abs(value - b[i]!) > 2).length + Math.abs(a.length - b.length)

test('two cards follow their variables through modes, an extended collection and a deletion, and reopen unchanged', async () => {
  app = await startApplication()
  const editor = await openEditor(app, 'Variables')
  const { page } = editor
  await page.evaluate((message) => void window.__quorixEditor!.engine.applyChanges(message, 'system'), {
    ...VARIABLES_DOCUMENT,
    nodeChanges: VARIABLES_DOCUMENT.nodeChanges.slice(1),
  })
  let hands = editorActions(editor)
  const [LIGHT, DARK, THEME, BACKGROUND] = ['2:1', '2:10', '7:2', '5:20']
  // The pictures are taken one after the other, because each one moves the pointer and sets the
  // selection and camera. They read `hands` when called, so they also work after the restart
  // below.
  const pictures = async () => [
    await hands.picture({ x: 0, y: 0, width: 280, height: 180 }),
    await hands.picture({ x: 320, y: 0, width: 280, height: 180 }),
  ]
  // Compares the left card with the first picture and the right card with the second. Positions
  // don't count, so the left card can be compared with a picture of the right one.
  const differences = async (...expected: Picture[]) =>
    (await pictures()).map((picture, i) => countDifferences(picture, expected[i]!))
  // Reads the blue channel and corner radius from the layers themselves, so a wrong value can be
  // told apart from wrong drawing.
  const looks = async () =>
    (await Promise.all([LIGHT, DARK].map((ref) => readLayer(page, ref)))).map((card) => [
      Math.round(card!.fillPaints![0]!.color!.b * 255),
      card!.cornerRadius,
    ])

  const [light, dark] = (await pictures()) as [Picture, Picture]
  await hands.shot('variables-start')
  expect(await looks()).toEqual([
    [0xf5, 8],
    [0x1e, 16],
  ])
  // The point 3 px from a corner is inside a corner radius of 8 but outside one of 16. The point 6 px from it is inside
  // both
  const corner = (card: Picture) => [3, 6].map((n) => colorAt(card, card.x + n, n))
  // The outermost pixel of the card's box lies outside its rounded corner, so it shows the page
  // behind.
  const pageColor = colorAt(dark, 320, 0)
  expect([corner(light), corner(dark)]).toEqual([
    [0xf5f5f5, 0xf5f5f5],
    [pageColor, 0x1e1e1e],
  ])

  // The handle refers to the live array in the page. The listener keeps adding to it, and
  // jsonValue further down reads what it holds by then.
  const stored = await page.evaluateHandle(() => {
    const { engine } = window.__quorixEditor!
    const told: unknown[][] = []
    engine.on('DOCUMENT_CHANGED', (event) => told.push(engine.changesOf(event).map(({ guid }) => guid)))
    return told
  })
  // Nothing is selected after the last picture, so the mode is applied to the page.
  await page.click('[aria-label="Apply variable mode"]')
  await page.locator('[role=menuitem]').first().hover()
  await page.click('[role^=menuitem]:has-text("Dark")')
  expect(await differences(dark, dark)).toEqual([0, 0])
  // One event with one node: the mode is stored on the page, and neither card is written although
  // the left one looks different.
  expect(await stored.jsonValue()).toEqual([['0:1']])
  await hands.shot('variables-dark')
  await editor.click(CAMERA.x, CAMERA.y + 500)
  await app.window.keyboard.press('Control+z')
  await expect.poll(() => differences(light, dark)).toEqual([0, 0])

  // The command returns two ids, the new collection and its mode.
  const [brand, mode] = await hands.run('EXTEND_VARIABLE_COLLECTION', { collection: THEME, name: 'Brand' })
  const listed = () =>
    page.evaluate(() => window.__quorixEditor!.engine.variableCollections().map(({ name }) => name))
  await expect.poll(listed).toEqual(['Primitives', 'Theme', 'Brand'])
  await hands.run('SET_VARIABLE_VALUE', { variable: BACKGROUND, mode, value: { r: 1, g: 0.8, b: 0 } })
  // No card uses the new mode yet, so its value must not show anywhere.
  expect(await differences(light, dark)).toEqual([0, 0])
  await hands.run('SET_VARIABLE_MODE', { refs: [LIGHT], collection: brand, mode })
  const [branded] = (await pictures()) as [Picture]
  // A green of 0.8 * 255 is 204, or 0xcc. The point at 3 px has the card's colour too, so the
  // radius of 8 still comes from the extended collection.
  expect(corner(branded)).toEqual([0xffcc00, 0xffcc00])
  expect(await differences(branded, dark)).toEqual([0, 0])

  await hands.run('DELETE_VARIABLES', { variables: [BACKGROUND] })
  // Deleting the variable must leave the card with the colour it had, including the value from the
  // extended collection.
  expect(await differences(branded, dark)).toEqual([0, 0])

  await editor.waitUntilSaved()
  app = await app.restart()
  // The same file key opens the stored file again. The pictures it is compared with were taken
  // before the restart.
  hands = editorActions(await openEditor(app, 'Variables', editor.fileKey))
  expect(await differences(branded, dark)).toEqual([0, 0])
  await hands.shot('variables-reopened')
})

test('overrides deep in a card survive changing variants, swapping, pushing and detaching, and can be undone', async () => {
  app = await startApplication()
  const editor = await openEditor(app, 'Cards')
  const { page } = editor
  const { keyboard } = app.window
  const hands = editorActions(editor)
  const { run, find } = hands
  // The cards contain text, so a face has to be available before they are made and pictures are
  // compared.
  await waitUntil('the faces', () =>
    page.evaluate(() => Number(window.__quorixEditor!.engine.stats().faces) > 0),
  )
  // The function is sent as its source text and called in the page, so it can't use imports or
  // variables from outside its own body.
  const made: CardsScene = await page.evaluate(`(${createTestCards})(window.__quorixEditor.engine)`)
  const [first, second] = made.cards as [string, string]
  const encoded = () => page.evaluate(() => Array.from(window.__quorixEditor!.engine.encodeDocumentKiwi()))
  // Returns the label of the step that undo would take back next, not a number of steps.
  const steps = () => page.evaluate(() => window.__quorixEditor!.engine.undoState().undoLabel)
  const AROUND = { x: 236, y: 0, width: 470, height: 380 }
  // The result isn't needed: this call sets the camera that the clicks below rely on.
  await hands.picture(AROUND)
  await hands.shot('cards-start')
  // Both values are taken before the first edit, as the state that undoing has to reach at the
  // end.
  const start = await encoded()
  const lastOfStart = await steps()
  const button = await find(first, 'Button')

  // double clicks select first the button in the card, then its label, and then edit the text
  const label = await find(first, 'Label')
  for (const inside of [button, label, label]) {
    await hands.doubleClick(label)
    await expect.poll(hands.selection).toEqual([inside])
  }
  await keyboard.press('Control+a')
  await keyboard.type('Buy now')
  await keyboard.press('Escape')

  await hands.pick(await find(first, 'Badge'))
  // The locator is looked up on each use, so the same one serves for the badge and then for the
  // dot, whichever is selected.
  const color = page.locator('[data-paints="fillPaints"] input').first()
  await color.fill('9747ff')
  await color.press('Enter')

  await editor.click(CAMERA.x, CAMERA.y + 500)
  await keyboard.press('o')
  // Draws a 16 by 16 layer below the compared area, which ends at y 380. It is selected once
  // drawn, which is how its id is found.
  await editor.drag([CAMERA.x + 300, CAMERA.y + 440], [CAMERA.x + 316, CAMERA.y + 456])
  const [dot] = (await hands.selection()) as [string]
  await color.fill('000000')
  await color.press('Enter')
  await editor.drag(await hands.middle(dot), await hands.middle(await find(first, 'More')))
  await hands.shot('cards-changed')

  // Checks one card in the pixels and in the document. Layers are found by name on each call, so
  // it works for either card. The label and dot are skipped without `hasDot`, because `dot` is the
  // id of the layer put into the first card.
  async function changesShow(card: string, tone: number, hasDot = true) {
    const shown = await hands.picture(AROUND)
    const colorOf = async (name: string, across = 0.5) => {
      const { x, y, width, height } = await hands.boxOf(await find(card, name))
      return colorAt(shown, x + width * across, y + height / 2)
    }
    // The button is sampled at 2% of its width, near its left edge and away from the label in its
    // middle.
    expect([await colorOf('Button', 0.02), await colorOf('Badge')]).toEqual([tone, 0x9747ff])
    if (!hasDot) return
    expect((await readLayer(page, await find(card, 'Label')))!.textData!.characters).toBe('Buy now')
    expect((await readLayer(page, dot))!.parentIndex!.guid).toBe(await find(card, 'More'))
    expect(await colorOf((await readLayer(page, dot))!.name!)).toBe(0)
  }
  const [BLUE, GREEN] = [0x0d99ff, 0x14ae5c]
  await changesShow(first, BLUE)

  await run('SET_COMPONENT_PROPERTY', { ref: button, prop: 'Size', value: 'Large' })
  await run('SET_COMPONENT_PROPERTY', { ref: button, prop: 'Tone', value: 'Green' })
  await changesShow(first, GREEN)

  const badge = await find(made.variants['Large Green'], 'Badge')
  await hands.pick(badge)
  await keyboard.press('Control+Alt+g')
  // The shortcut puts a new parent around the badge in the main component. The card's override
  // must still find the badge there, so the check waits until the parent has changed.
  await expect
    .poll(async () => (await readLayer(page, badge))!.parentIndex!.guid)
    .not.toBe(made.variants['Large Green'])
  await changesShow(first, GREEN)

  const changed = await hands.picture(AROUND)
  await run('SWAP_INSTANCE', { ref: button, main: made.star })
  const swapped = await hands.picture(AROUND)
  // Shows that the swap is visible at all. Without this, finding no differences after swapping
  // back would prove little.
  expect(countDifferences(swapped, changed)).toBeGreaterThan(0)
  await hands.shot('cards-swapped')
  await run('SWAP_INSTANCE', { ref: button, main: made.variants['Large Green'] })
  expect(countDifferences(await hands.picture(AROUND), changed)).toBe(0)
  await changesShow(first, GREEN)

  const own = await hands.picture(await hands.boxOf(first))
  await run('PUSH_CHANGES_TO_MAIN', { ref: first })
  // The first card must look the same whether its changes are its own or come from the main
  // component, while the second card now gets them too.
  expect(countDifferences(await hands.picture(own), own)).toBe(0)
  await changesShow(second, GREEN, false)
  await hands.shot('cards-pushed')

  for (const card of [first, second]) {
    const before = await hands.picture(await hands.boxOf(card))
    // Without Control, and with nothing selected, the click on the title selects the card around
    // it, which the shortcut then turns into a frame.
    await editor.click(...(await hands.middle(await find(card, 'Title'))))
    await keyboard.press('Control+Alt+b')
    await expect.poll(async () => (await readLayer(page, card))!.type).toBe('FRAME')
    expect(countDifferences(await hands.picture(before), before)).toBe(0)
  }
  await changesShow(first, GREEN)
  await hands.shot('cards-detached')

  await editor.waitUntilSaved()
  // Stops at the label from the start, or after 40 presses if that never appears. Labels can
  // repeat, so the comparison of the whole encoded document below decides.
  for (let left = 40; left > 0 && (await steps()) !== lastOfStart; left--) await keyboard.press('Control+z')
  expect(await encoded()).toEqual(start)
})

test('a layer dragged over instances goes into the slot where it is dropped, and changes no other instance', async () => {
  const page = await openSampleInEditor(web, 'empty')
  const [first, second] = await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    // Makes a layer whose position letter follows its number (1 is A, 2 is B), which gives
    // siblings a fixed order. The fields come last, so they can replace the defaults.
    const layer = (n: number, parent: string, fields: object) => ({
      guid: `9:${n}`,
      phase: 'CREATED',
      parentIndex: { guid: parent, position: String.fromCharCode(64 + n) },
      fillPaints: [{ type: 'SOLID', color: { r: n / 3, g: 0, b: 0, a: 1 }, opacity: 1, visible: true }],
      ...fields,
    })
    const at = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
    const size = (side: number) => ({ x: side, y: side })
    // The card comes before the layer inside it, whose parent it is. The dot starts on the page,
    // below where the instances will be.
    const nodeChanges = [
      layer(1, '0:1', { type: 'FRAME', name: 'Card', size: size(100), transform: at(0, 0) }),
      layer(2, '9:1', { type: 'FRAME', name: 'More', size: size(60), transform: at(20, 20) }),
      layer(3, '0:1', { type: 'ROUNDED_RECTANGLE', name: 'Dot', size: size(20), transform: at(150, 200) }),
    ]
    engine.applyChanges({ type: 'NODE_CHANGES', nodeChanges } as never, 'user')
    engine.runCommand('CREATE_COMPONENT', { refs: ['9:1'] })
    engine.runCommand('CONVERT_TO_SLOT', { refs: ['9:2'] })
    // The instances are made after the slot exists. Their slots cover x 170 to 230 and x 320 to
    // 380, both at y 20 to 80.
    const made = [150, 300].map(
      (x) => engine.runCommand('INSERT_INSTANCE', { main: '9:1', x, y: 0 }).created[0]!,
    )
    engine.setSelection([])
    engine.setCamera({ x: 200, y: 200, zoom: 1 })
    return made
  })
  // Returns the names of the instance and its descendants, so the lists below also show that
  // nothing else was added.
  const inside = (id?: string) =>
    page.evaluate((ref) => {
      const { engine } = window.__quorixEditor!
      return engine.readNodes([ref], { subtree: true }).map(({ name }) => name)
    }, id!)
  const canvas = await page.evaluate(() => {
    const { x, y } = document.querySelector('canvas')!.getBoundingClientRect()
    const camera = window.__quorixEditor!.engine.getCamera()
    return { x: x + camera.x, y: y + camera.y }
  })
  // Takes page coordinates, which needs the zoom of 1 set above. The pointer moves in four steps,
  // as a real drag gives several moves.
  const go = (x: number, y: number) => page.mouse.move(canvas.x + x, canvas.y + y, { steps: 4 })
  // The middle of the dot, which covers 150 to 170 by 200 to 220.
  await go(160, 210)
  await page.mouse.down()
  await go(200, 50)
  // drags are processed once per frame
  await expect.poll(() => inside(first)).toEqual(['Card', 'More', 'Dot'])
  // The drag passes on from the first slot without a release, so the dot has to leave that
  // instance again.
  await go(350, 50)
  await page.mouse.up()
  expect(await inside(first)).toEqual(['Card', 'More'])
  expect(await inside(second)).toEqual(['Card', 'More', 'Dot'])
  const box = await page.evaluate(() => window.__quorixEditor!.engine.pageBox(['9:3']))
  // The dot was held at its middle, 10 from each edge, so releasing it at (350, 50) puts its
  // corner at (340, 40).
  expect(box).toMatchObject({ x: 340, y: 40 })
  // A single undo takes back the whole drag, including the stay in the first slot.
  await page.evaluate(() => window.__quorixEditor!.engine.undo())
  expect(await inside(second)).toEqual(['Card', 'More'])
  expect(await page.evaluate(() => window.__quorixEditor!.engine.pageBox(['9:3']))).toMatchObject({
    x: 150,
    y: 200,
  })
})
