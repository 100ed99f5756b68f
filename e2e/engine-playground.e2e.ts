import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import type { Engine, NodeRecord } from '../engine/index.ts'
import { setUpWebBuild } from './web.ts'

const web = setUpWebBuild()

/** Opens the playground, a page with only the engine and a canvas, at a zoom of 100 %. `lines` collects its errors. */
async function openPlayground(query = 'playground') {
  const page = await web.open(query)
  const lines: string[] = []
  page.on('console', (line) => {
    if (line.type() === 'error') lines.push(line.text())
  })
  page.on('pageerror', (error) => lines.push(error.message))
  await page.waitForFunction(() => '__quorixEngine' in window)
  await page.keyboard.press('Shift+Digit0')
  return { page, lines }
}

const runInEngine = <T>(page: Page, run: (engine: Engine) => T) =>
  page.evaluate(`(${run.toString()})(window.__quorixEngine)`) as Promise<T>

const selected = (page: Page) =>
  runInEngine(page, (engine): NodeRecord[] => engine.readNodes(engine.getSelection().refs))

async function drag(page: Page, from: [number, number], to: [number, number]) {
  await page.mouse.move(...from)
  await page.mouse.down()
  await page.mouse.move(to[0], to[1], { steps: 6 })
  await page.mouse.up()
}

/** Returns a pixel of the canvas after drawing the next frame. */
async function readPixel(page: Page, x: number, y: number): Promise<number[]> {
  return page.evaluate(
    async ([px, py]) => {
      const canvas = document.querySelector('canvas') as HTMLCanvasElement
      ;(window as unknown as { __quorixEngine: Engine }).__quorixEngine.frameNow()
      const copy = new OffscreenCanvas(canvas.width, canvas.height).getContext('2d')
      copy?.drawImage(canvas, 0, 0)
      return Array.from(copy?.getImageData(px, py, 1, 1).data ?? [])
    },
    [x, y] as const,
  )
}

const canvasBoundsOf = (page: Page, ref: string) =>
  page.evaluate((id) => {
    const { __quorixEngine: engine } = window as unknown as { __quorixEngine: Engine }
    const box = engine.pageBox([id])
    const { x, y, zoom } = engine.getCamera()
    if (!box) throw new Error(`no ${id}`)
    return {
      left: box.x * zoom + x,
      top: box.y * zoom + y,
      right: (box.x + box.width) * zoom + x,
      bottom: (box.y + box.height) * zoom + y,
    }
  }, ref)

for (const query of ['playground', 'playground&gfx=webgl2'])
  test(`hands draw, move, copy, group and turn layers, and undo takes all of it back (${query})`, async () => {
    const { page, lines } = await openPlayground(query)
    const start = await runInEngine(page, (engine) => Array.from(engine.encodeDocumentKiwi()).join())

    await page.keyboard.press('r')
    await drag(page, [1160, 100], [1240, 180])
    const [drawn] = await selected(page)
    expect(drawn).toMatchObject({ name: 'Rectangle 1', size: { x: 80, y: 80 }, parentIndex: { guid: '0:1' } })
    expect(await readPixel(page, 1200, 140)).toEqual([217, 217, 217, 255])

    // Drag the shape into the frame named Desktop, then drag a copy next to it. The click right before the drag must
    // not count as a double click, which would edit the shape's path
    await page.mouse.click(1200, 140)
    await drag(page, [1200, 140], [700, 480])
    expect((await selected(page))[0]?.parentIndex?.guid).toBe('1:1')
    await page.keyboard.down('Alt')
    await drag(page, [700, 480], [600, 480])
    await page.keyboard.up('Alt')
    const [copy] = await selected(page)
    expect(copy?.guid).not.toBe(drawn?.guid)
    expect(copy?.parentIndex?.guid).toBe('1:1')

    await page.keyboard.press('Escape')
    await page.mouse.move(130, 570)
    await page.mouse.down()
    await page.mouse.move(780, 700, { steps: 6 })
    // browsers don't send a `pointerup` event while another button is still pressed
    await page.mouse.down({ button: 'right' })
    await page.mouse.up()
    await page.mouse.move(140, 580)
    await page.mouse.up({ button: 'right' })
    expect((await selected(page)).map(({ name }) => name)).toEqual([
      'Outside stroke',
      'Ring',
      'Turned',
      'Group 1',
    ])
    await page.keyboard.press('Control+g')
    const [group] = await selected(page)
    expect(group).toMatchObject({ type: 'FRAME', resizeToFit: true, name: 'Group 2' })

    await page.keyboard.down('Control')
    await page.mouse.click(190, 142)
    await page.keyboard.up('Control')
    expect((await selected(page))[0]?.name).toBe('Logo')

    await page.mouse.click(500, 620)
    expect((await selected(page))[0]?.guid).toBe(group?.guid)
    const box = await canvasBoundsOf(page, group?.guid ?? '')
    await drag(page, [box.right + 9, box.bottom + 9], [box.right - 40, box.bottom + 120])
    const turned = (await selected(page))[0]?.transform
    expect(Math.abs(turned?.m01 ?? 0)).toBeGreaterThan(0.05)

    const labels = async () => (await runInEngine(page, (engine) => engine.undoState())).undoLabel
    const undone: string[] = []
    for (let label = await labels(); label; label = await labels()) {
      undone.push(label)
      await page.keyboard.press('Control+z')
    }
    expect(undone).toEqual(['Rotate', 'Group', 'Duplicate', 'Move', 'Add rectangle'])
    expect(await runInEngine(page, (engine) => Array.from(engine.encodeDocumentKiwi()).join())).toBe(start)
    for (let i = 0; i < undone.length; i++) await page.keyboard.press('Control+Shift+z')
    expect((await runInEngine(page, (engine) => engine.undoState())).canRedo).toBe(false)
    expect(await page.textContent('.playground-zoom')).toBe('100%')
    expect(lines).toEqual([])
    await page.context().close()
  })

test('scrollbars move the view, and dragging its side widens a text of one line', async () => {
  const { page, lines } = await openPlayground()
  await page.mouse.move(600, 400)
  await page.mouse.wheel(500, 300)
  const camera = () => runInEngine(page, (engine) => engine.getCamera())
  const scrolled = await camera()
  // the vertical scrollbar is at the right edge of the canvas
  await drag(page, [1275, 600], [1275, 500])
  const dragged = await camera()
  expect(dragged.x).toBe(scrolled.x)
  expect(dragged.y).toBeGreaterThan(scrolled.y + 50)
  await runInEngine(page, (engine) => engine.setCamera({ x: 0, y: 0, zoom: 1 }))

  await page.keyboard.press('t')
  await page.mouse.click(900, 560)
  await page.keyboard.type('One line of text')
  await page.keyboard.press('Escape')
  const [text] = await selected(page)
  const box = await canvasBoundsOf(page, text?.guid ?? '')
  const middle = (box.top + box.bottom) / 2
  await drag(page, [box.right, middle], [box.right - 60, middle])
  const [narrow] = await selected(page)
  expect(narrow?.textAutoResize).toBe('HEIGHT')
  expect(narrow?.size?.x).toBeCloseTo((text?.size?.x ?? 0) - 60)
  expect(narrow?.size?.y).toBeGreaterThan((text?.size?.y ?? 0) * 1.5)
  expect(lines).toEqual([])
  await page.context().close()
})

test('text is typed on the canvas, and a destroyed engine returns empty values', async () => {
  const { page, lines } = await openPlayground()
  await page.keyboard.press('t')
  await page.mouse.click(1150, 300)
  await page.keyboard.type('Hello')
  await page.keyboard.press('Escape')
  expect((await selected(page))[0]).toMatchObject({ name: 'Hello', textData: { characters: 'Hello' } })
  const left = await runInEngine(page, (engine) => {
    engine.destroy()
    return {
      status: engine.setProps(['1:1'], {}),
      nodes: engine.readNodes(['1:1']),
      destroyed: engine.destroyed,
    }
  })
  expect(left).toEqual({ status: -1, nodes: [], destroyed: true })
  expect(lines).toEqual([])
  await page.context().close()
})
