import { afterAll, beforeAll, expect, test } from 'vitest'
import type { Engine } from '../engine/index.ts'
import { createImageRowMessage } from '../src/renderer/editor/controller/place-layers.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'
import { createAndSelectLayers, solidPaint, translation } from './paints.ts'

let app: Application
let editor: EditorControls
beforeAll(async () => {
  app = await startApplication()
  editor = await openEditor(app, 'Actions')
})
afterAll(() => app.stop())

/** Runs a function in the editor's page with its engine, and returns the result. */
const runInEngine = <T>(run: (engine: Engine) => T): Promise<T> =>
  editor.page.evaluate(`(${run})(window.__quorixEditor.engine)`) as Promise<T>

const press = (keys: string) => app.window.keyboard.press(keys)
const type = (text: string) => app.window.keyboard.type(text)
const button = (name: string | RegExp) => editor.page.getByRole('button', { name })
const option = (name: string | RegExp) => editor.page.getByRole('option', { name })

const waitForDialogToClose = () => editor.page.getByRole('dialog').waitFor({ state: 'detached' })

const selected = () =>
  runInEngine((engine) => engine.readNodes(engine.getSelection().refs).map(({ type, name }) => [type, name]))
const step = () => runInEngine((engine) => engine.undoState().undoLabel)

async function windowPointOf(x: number, y: number): Promise<[number, number]> {
  const box = await (await editor.page.frameElement()).boundingBox()
  return [x + box!.x, y + box!.y]
}

/** Returns the colour channels of a part of the canvas, as it appears on the screen. */
async function canvasChannels(x: number, y: number, width: number, height: number): Promise<number[]> {
  const [left, top] = await windowPointOf(x, y)
  const clip = { x: left, y: top, width, height }
  const png = [...(await app.window.screenshot({ clip }))]
  return editor.page.evaluate(async (bytes) => {
    const shot = await createImageBitmap(new Blob([Uint8Array.from(bytes)]))
    const context = new OffscreenCanvas(shot.width, shot.height).getContext('2d')!
    context.drawImage(shot, 0, 0)
    return [...context.getImageData(0, 0, shot.width, shot.height).data]
  }, png)
}

/**
 * Compares two images. `most` is the greatest difference of a colour channel, `many` how many of a thousand channel
 * values differ by more than 3.
 */
function compareChannels(a: number[], b: number[]) {
  let [most, many] = [0, 0]
  for (let i = 0; i < a.length; i++) {
    const by = Math.abs(a[i]! - b[i]!)
    most = Math.max(most, by)
    if (by > 3) many++
  }
  return { most, many: Math.round((many / a.length) * 1000) }
}

test('the Actions menu finds commands by name and synonym in both languages, and inserts components', async () => {
  await runInEngine((engine) => engine.setCamera({ x: 0, y: 0, zoom: 1 }))
  await editor.click(900, 300)
  for (const x of [320, 450]) {
    await press('r')
    await editor.drag([x, 120], [x + 100, 200])
  }
  await press('Control+a')
  await press('Control+k')
  await type('auto lay')
  await option('Add auto layout Shift+A').waitFor()
  // commands that can't run now are disabled
  expect(await option(/^Remove auto layout/).getAttribute('aria-disabled')).toBe('true')
  await press('Enter')
  expect(await selected()).toEqual([['FRAME', 'Frame 1']])
  await press('Control+z')
  expect(await selected()).toHaveLength(2)

  // “symbol” is a synonym of “component”. The shortcut that opens the menu also closes it
  await press('Control+k')
  expect(await editor.page.getByRole('option').first().textContent()).toMatch(/^Add auto layout/)
  await type('symbol')
  await press('Enter')
  expect((await selected())[0]?.[0]).toBe('SYMBOL')
  await press('Control+k')
  expect(await editor.page.getByRole('option').first().textContent()).toMatch(/^Create component/)
  await press('Control+k')
  await waitForDialogToClose()

  // a command that turns something on and off has a check mark while it is on
  await press('Control+k')
  await type('rulers')
  expect(
    await option(/^Rulers/)
      .locator('svg')
      .count(),
  ).toBe(0)
  await press('Enter')
  await waitForDialogToClose()
  await press('Control+k')
  await type('rulers')
  await option(/^Rulers/)
    .locator('svg')
    .waitFor()
  await press('Control+k')
  await waitForDialogToClose()

  await press('Control+k')
  await editor.page.getByRole('tab', { name: 'Components' }).click()
  await type('comp')
  await press('Enter')
  expect((await selected())[0]?.[0]).toBe('INSTANCE')

  await press('Control+k')
  await type('türkçe')
  await press('Enter')
  await waitForDialogToClose()
  await press('Control+k')
  await type('gorunumu kopyala')
  expect(await editor.page.getByRole('option').count()).toBe(0)
  await press('Escape')
  await type('grupla')
  await option(/^Seçimi grupla/).waitFor()
  await press('Escape')
  await type('english')
  await press('Enter')
  await waitForDialogToClose()
})

test('a pencil or brush stroke looks the same while it is drawn and afterwards, also with a brush made from a shape', async () => {
  await editor.page.getByRole('radio', { name: 'Draw', exact: true }).click()
  await press('Shift+P')
  await editor.page.getByRole('textbox', { name: 'Weight' }).fill('8')
  await press('Enter')
  await editor.page.getByRole('radio', { name: 'Dynamic' }).click()
  const drag = async (y: number) => {
    await editor.moveTo(340, y)
    await app.window.mouse.down()
    for (let i = 1; i <= 30; i++) await editor.moveTo(340 + i * 15, y + Math.sin(i / 4) * 30)
    const live = await canvasChannels(320, y - 60, 500, 120)
    await app.window.mouse.up()
    return live
  }
  await drag(300)
  const stroke = () =>
    runInEngine((engine) => {
      const node = engine.readNode(engine.getSelection().refs[0]!)!
      return { weight: node.strokeWeight, waves: !!node.dynamicStrokeSettings, brush: node.strokeBrush }
    })
  expect(await stroke()).toEqual({ weight: 8, waves: true, brush: undefined })

  // a brush created from a star is selected at once, so the next stroke uses it
  await press('Escape')
  await runInEngine((engine) => engine.setTool('STAR'))
  await editor.drag([900, 120], [940, 160])
  await app.window.mouse.click(...(await windowPointOf(920, 140)), { button: 'right' })
  await editor.page.getByRole('menuitem', { name: 'Create brush' }).click()
  await editor.page.getByRole('menuitem', { name: 'Scatter brush' }).click()
  await press('b')
  await button('Brush').last().waitFor()
  const live = await drag(450)
  const { brush } = await stroke()
  expect(await runInEngine((engine) => engine.listBrushes())).toContainEqual(
    expect.objectContaining({ guid: brush, type: 'SCATTER' }),
  )
  expect(await step()).toBe('Brush')
  await press('Escape')
  await runInEngine((engine) => engine.setSelection([]))
  expect(compareChannels(live, await canvasChannels(320, 390, 500, 120)).many).toBeLessThan(5)

  // leaving Draw mode also leaves the Brush tool
  await press('b')
  await editor.page.getByRole('radio', { name: 'Design', exact: true }).click()
  expect(await editor.page.evaluate(() => window.__quorixEditor!.store.tool)).toBe('MOVE')
})

test('a document converted to Display P3 and back looks the same, and each conversion is one undo step', async () => {
  const { page } = editor
  await createAndSelectLayers(editor, [
    {
      type: 'ROUNDED_RECTANGLE',
      size: { x: 300, y: 100 },
      transform: translation(320, 120),
      fillPaints: [solidPaint('#ff2200')],
    },
    {
      type: 'ROUNDED_RECTANGLE',
      size: { x: 300, y: 100 },
      transform: translation(640, 120),
      fillPaints: [
        {
          ...solidPaint('#000000'),
          type: 'GRADIENT_LINEAR',
          stops: [
            [0, '#0044ff'],
            [1, '#00cc66'],
          ].map(([position, color]) => ({ position, color: solidPaint(color as string).color })),
        } as never,
      ],
    },
  ])
  await runInEngine((engine) => engine.setSelection([]))
  const colors = async () => {
    await editor.moveTo(700, 600)
    return canvasChannels(610, 210, 650, 120)
  }
  const before = await colors()
  const document = await editor.readDocument()
  const changeTo = async (profile: string) => {
    await button('Edit file menu').click()
    await page.getByRole('menuitem', { name: 'Color profile…' }).click()
    await page.getByRole('radio', { name: profile }).click()
    await button(`Convert to ${profile}`).click()
  }
  await changeTo('Display P3')
  expect(await step()).toBe('Convert color profile')
  const wide = await editor.readDocument()
  expect(JSON.stringify(wide)).not.toBe(JSON.stringify(document))
  expect(compareChannels(before, await colors()).most).toBeLessThan(8)
  await changeTo('sRGB')
  expect(compareChannels(before, await colors()).most).toBeLessThan(3)
  await press('Control+z')
  await press('Control+z')
  expect(await editor.readDocument()).toEqual(document)
})

test('a photo in an older file gets a placeholder for loading, without an undo step', async () => {
  const undo = await runInEngine((engine) => engine.undoState())
  const images = await editor.page.evaluate(async () => {
    const canvas = new OffscreenCanvas(1200, 900)
    const context = canvas.getContext('2d')!
    context.fillStyle = '#3366cc'
    context.fillRect(0, 0, 1200, 900)
    const file = new File([await canvas.convertToBlob()], 'Photo.png', { type: 'image/png' })
    const { images } = await window.__quorixEditor!.images.importFiles([file])
    return images.map((image) => ({ ...image, thumbHash: null, thumbnail: null }))
  })
  const paints = () =>
    runInEngine(
      (engine) => engine.readNode(engine.getSelection().refs[0]!, { fields: ['fillPaints'] })!.fillPaints!,
    )
  await editor.page.evaluate(
    (message) => {
      const { engine } = window.__quorixEditor!
      engine.paste(message, { inPlace: true })
      engine.command('ZOOM_TO_SELECTION')
    },
    createImageRowMessage(images, { x: 0, y: 0 }),
  )
  expect((await paints())[0]).not.toHaveProperty('thumbHash')
  const pasted = await runInEngine((engine) => engine.undoState())
  expect(pasted).not.toEqual(undo)
  await waitUntil('the small copy', async () => (await paints())[0]?.imageThumbnail?.hash)
  expect((await paints())[0]?.thumbHash?.length).toBeGreaterThan(10)
  expect(await runInEngine((engine) => engine.undoState())).toEqual(pasted)
  await editor.waitUntilSaved()
})
