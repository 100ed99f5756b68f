import { truncateSync, writeFileSync } from 'node:fs'
import { join } from 'node:path'
import { gzipSync } from 'node:zlib'
import type { Page } from 'playwright-core'
import { afterAll, beforeAll, describe, expect, it } from 'vitest'
import { startPaintingInNode } from '../engine/look/fixture.ts'
import { type Application, startApplication, waitUntil } from './application.ts'
import { type EditorControls, openEditor } from './editor.ts'
import { greatestDifference } from './image-difference.ts'
import { solidPaint } from './paints.ts'
import { captureLayer, captureSvg, saveAndDecodePng } from './shots.ts'
import { SVG_SAMPLES } from './svg-samples.ts'
import { openSampleInEditor, setUpWebBuild } from './web.ts'

/** Adds a shape with a blend mode, which the import can't convert, to the SVG. */
const withUnsupportedBlendMode = (svg: string, more = '') =>
  svg.replace('</svg>', `<circle r="5" style="mix-blend-mode: multiply"/>${more}</svg>`)
const PLAINER = 'Some looks of the artwork were left out or made plainer'

describe('a dropped SVG file looks the same on the canvas as in the browser', () => {
  const web = setUpWebBuild()
  let page: Page
  beforeAll(async () => {
    await startPaintingInNode()
    page = await openSampleInEditor(web, 'empty')
  })

  it.each(Object.entries(SVG_SAMPLES))('%s', async (name, svg) => {
    await page.evaluate((text) => {
      const { canvas, engine } = window.__quorixEditor!
      engine.undo()
      const dataTransfer = new DataTransfer()
      dataTransfer.items.add(new File([text], 'drawing.svg', { type: 'image/svg+xml' }))
      canvas!.dispatchEvent(
        new DragEvent('drop', { dataTransfer, bubbles: true, clientX: 500, clientY: 300 }),
      )
    }, svg)
    const frame = await waitUntil('the frame', () => page.evaluate(() => window.__quorixEditor!.selection[0]))
    await page.evaluate(
      ([ref, white]) => {
        const { engine } = window.__quorixEditor!
        engine.setProps([ref], { fillPaints: [white] })
      },
      [frame, solidPaint('#ffffff')] as const,
    )
    const ours = saveAndDecodePng(`${name} canvas`, await captureLayer(page, frame))
    await page.evaluate(() => window.__quorixEditor!.engine.undo())
    const theirs = saveAndDecodePng(
      `${name} browser`,
      await captureSvg(web.browser, svg, { width: 200, height: 200 }),
    )
    expect(greatestDifference(ours, theirs)).toBeLessThan(0.1)
  })
})

describe('in the application', () => {
  let app: Application
  let editor: EditorControls
  beforeAll(async () => {
    app = await startApplication()
    await app.window.context().grantPermissions(['clipboard-read', 'clipboard-write'])
    editor = await openEditor(app, 'Artwork')
  })
  afterAll(() => app?.stop())

  const selected = () => editor.page.evaluate(() => window.__quorixEditor!.selectedNodes())
  const arrived = () =>
    waitUntil('new layers', async () => (await selected()).length > 0 && selected()) as ReturnType<
      typeof selected
    >
  const toast = (text: string) => editor.page.getByText(text).waitFor()

  async function copied(flavours: Record<string, string>) {
    await editor.click(350, 650)
    await editor.page.evaluate(async (texts) => {
      const blobs = Object.entries(texts).map(([type, text]) => [type, new Blob([text], { type })])
      await navigator.clipboard.write([new ClipboardItem(Object.fromEntries(blobs))])
    }, flavours)
  }
  async function paste(flavours: Record<string, string>) {
    await copied(flavours)
    await app.window.keyboard.press('Control+v')
  }

  async function drop(files: string[]) {
    const input = await app.window.context().newCDPSession(app.window)
    const drag = (type: 'dragEnter' | 'dragOver' | 'dragCancel' | 'drop') =>
      input.send('Input.dispatchDragEvent', {
        type,
        x: 360,
        y: 300,
        data: { items: [], files, dragOperationsMask: 1 },
      })
    const hovered = await editor.page.evaluateHandle(() => {
      const seen = { came: false }
      addEventListener('dragover', () => (seen.came = true), { once: true, capture: true })
      return seen
    })
    // Repeat the drag, because the browser sometimes looks for the page under the pointer before the window has updated
    // it
    await waitUntil('the files over the page', async () => {
      await drag('dragEnter')
      await drag('dragOver')
      if (await hovered.evaluate(({ came }) => came)) return true
      await drag('dragCancel')
      return false
    })
    await drag('drop')
  }

  /** Runs an import, and checks that a single undo step removes the imported layers. */
  async function inOneStep(run: () => Promise<void>) {
    const before = await editor.readDocument()
    await run()
    expect(await editor.readDocument()).not.toEqual(before)
    await app.window.keyboard.press('Control+z')
    await expect.poll(editor.readDocument).toEqual(before)
  }

  it('pastes SVG markup as layers in the centre of the view, and reports what was left out', () =>
    inOneStep(async () => {
      await paste({
        'text/plain': withUnsupportedBlendMode(SVG_SAMPLES['classes and entities'], '<text>Hi</text>'),
      })
      expect(await arrived()).toMatchObject([{ type: 'FRAME', name: 'Group', resizeToFit: true }])
      await toast('Text was left out.')
      await toast(PLAINER)
      const off = await editor.page.evaluate(() => {
        const { engine, selection } = window.__quorixEditor!
        const [box, centre] = [engine.pageBox(selection)!, engine.viewCenter()]
        return Math.hypot(box.x + box.width / 2 - centre.x, box.y + box.height / 2 - centre.y)
      })
      expect(off).toBeLessThan(1)
    }))

  it.each([
    ['beside its words', { 'text/plain': 'A face' }],
    ['alone', {}],
  ])('takes the drawing that a program offers %s, and not the editor’s older copy', (_how, more) =>
    inOneStep(async () => {
      await paste({ 'text/plain': '<svg><circle r="5"/></svg>' })
      await arrived()
      await app.window.keyboard.press('Control+c')
      await app.window.keyboard.press('Control+z')
      await paste({ ...more, 'image/svg+xml': SVG_SAMPLES['line icon'] })
      expect(await arrived()).toMatchObject([{ type: 'FRAME', name: 'Group' }])
    }),
  )

  it('pastes from the menu what was copied last, in this or another application', () =>
    inOneStep(async () => {
      await paste({ 'text/plain': '<svg><circle r="5"/></svg>' })
      await arrived()
      await app.window.keyboard.press('Control+c')
      await app.window.keyboard.press('Control+z')
      await copied({ 'text/plain': '<svg><rect x="500" width="40" height="30"/></svg>' })
      await app.window.mouse.click(700, 500, { button: 'right' })
      await editor.page.getByRole('menuitem', { name: 'Paste here' }).click()
      expect(await arrived()).toMatchObject([{ type: 'ROUNDED_RECTANGLE', size: { x: 40, y: 30 } }])
    }))

  it.each([
    ['SVG', { type: 'ROUNDED_RECTANGLE', cornerRadius: 5, size: { x: 40, y: 30 } }],
    ['PNG', { fillPaints: [{ type: 'IMAGE' }], size: { x: 40, y: 30 } }],
  ])('copies layers as %s, which pastes back', (kind, expected) =>
    inOneStep(async () => {
      await paste({ 'text/plain': '<svg><rect width="40" height="30" rx="5"/></svg>' })
      await arrived()
      await app.command(`edit.copy-as-${kind.toLowerCase()}`)
      await toast(`Copied as ${kind}`)
      await app.window.keyboard.press('Control+z')
      await app.window.keyboard.press('Control+v')
      expect(await arrived()).toMatchObject([expected])
    }),
  )

  it('reports why an SVG file couldn’t be imported, without changing the document', async () => {
    const before = await editor.readDocument()
    await paste({ 'text/plain': '<svg><path d="nonsense"' })
    await toast('This SVG has no shapes to bring in.')
    await paste({ 'text/plain': `<svg><g id="a"><circle r="1"/>${'<use href="#a"/>'.repeat(9)}</g></svg>` })
    await toast('This SVG is too large or too complex to bring in.')
    expect(await editor.readDocument()).toEqual(before)
  })

  it('places dropped files side by side, and names the one that failed', () =>
    inOneStep(async () => {
      await editor.click(350, 650)
      const contents = {
        'Face.svg': SVG_SAMPLES['line icon'],
        'Broken.svg': 'no markup',
        'Clips.svgz': gzipSync(withUnsupportedBlendMode(SVG_SAMPLES.clips)),
        'Dot.png': await editor.page.locator('[role=toolbar]').first().screenshot(),
      }
      await drop(
        Object.entries(contents).map(([name, content]) => {
          writeFileSync(join(app.userData, name), content)
          return join(app.userData, name)
        }),
      )
      const layers = await arrived()
      expect(layers).toMatchObject([
        { name: 'Face', type: 'FRAME', size: { x: 200, y: 200 } },
        { name: 'Clips', type: 'FRAME' },
        { name: 'Dot', fillPaints: [{ type: 'IMAGE' }] },
      ])
      expect(layers.map(({ transform }) => transform!.m02 - layers[0].transform!.m02)).toEqual([0, 220, 440])
      await toast('Broken.svg: This SVG has no shapes to bring in.')
      await toast(PLAINER)
    }))

  it('reports why a media file can’t be imported, and that a damaged file can’t be read', async () => {
    const film = join(app.userData, 'Film.mp4')
    writeFileSync(film, '')
    truncateSync(film, 301 * 2 ** 20)
    await drop([film])
    await toast('Film.mp4: Videos can be up to 300 MB')
    // a PNG file that consists only of its header, which contains the size of the image
    const head = Buffer.from('\x89PNG\r\n\x1a\n\0\0\0\rIHDR\0\0\0\0\0\0\0\0\b\0\0\0\0', 'latin1')
    head.writeUInt32BE(30_000, 16)
    head.writeUInt32BE(20_000, 20)
    const scan = join(app.userData, 'Scan.png')
    writeFileSync(scan, head)
    await drop([scan])
    await toast('Scan.png: This file is too large to import')
    const photo = join(app.userData, 'Photo.png')
    writeFileSync(photo, 'no picture')
    await drop([photo])
    await toast("Couldn't read that file")
  })

  it('pastes a copied file as a frame with the file’s name', () =>
    inOneStep(async () => {
      await editor.click(350, 650)
      await editor.page.evaluate((text) => {
        const clipboardData = new DataTransfer()
        clipboardData.items.add(new File([text], 'Face.svg', { type: 'image/svg+xml' }))
        window.__quorixEditor!.canvas!.dispatchEvent(
          new ClipboardEvent('paste', { clipboardData, bubbles: true }),
        )
      }, SVG_SAMPLES['line icon'])
      expect(await arrived()).toMatchObject([{ type: 'FRAME', name: 'Face', size: { x: 200, y: 200 } }])
    }))

  it('pastes the cells of a spreadsheet as a grid', () =>
    inOneStep(async () => {
      const html =
        '<table><tr><td rowspan=2>Fruit</td><td>Apples</td></tr><tr><td>Pears &amp; plums</td></tr></table>'
      await paste({ 'text/html': html, 'text/plain': 'Fruit\tApples' })
      const [grid] = await arrived()
      const cells = await editor.page.evaluate((ref) => {
        const { engine } = window.__quorixEditor!
        const texts = engine.readNodes([ref], { subtree: true }).filter(({ type }) => type === 'TEXT')
        return Object.fromEntries(texts.map(({ name, guid }) => [name, engine.pageBox([guid])!]))
      }, grid.guid)
      const { Fruit, Apples, 'Pears & plums': Pears } = cells
      expect([Apples.x, Apples.y]).toEqual([Pears.x, Fruit.y])
      expect(Apples.x - Fruit.x - Fruit.width).toBeCloseTo(10)
      expect(Pears.y - Apples.y - Apples.height).toBeCloseTo(10)
    }))

  it('pasting a URL on selected text creates a link', async () => {
    const { keyboard } = app.window
    await copied({ 'text/plain': 'www.example.com/help' })
    await keyboard.press('t')
    await editor.click(500, 300)
    await keyboard.type('Get help')
    await keyboard.press('Control+Shift+ArrowLeft')
    await keyboard.press('Control+v')
    const [text] = await selected()
    const style = (from: number, to: number) =>
      editor.page.evaluate(
        ([ref, range]) => window.__quorixEditor!.engine.textRangeStyle(ref, range)?.values,
        [text.guid, { from, to }] as const,
      )
    await expect
      .poll(() => style(4, 8))
      .toMatchObject({ hyperlink: { url: 'https://www.example.com/help' }, textDecoration: 'UNDERLINE' })
    expect((await style(0, 3))?.hyperlink).toBeFalsy()
    expect((await selected())[0].textData?.characters).toBe('Get help')
  })
})
