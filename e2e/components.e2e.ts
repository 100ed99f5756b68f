import type { Page } from 'playwright-core'
import { expect, test } from 'vitest'
import { openSample, webBuild } from './web.ts'

const web = webBuild()

async function open(name: string): Promise<Page> {
  const page = await openSample(web, name)
  await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    engine.setSelection([])
    engine.setCamera({ x: 200, y: 200, zoom: 1 })
  })
  return page
}

const run = (page: Page, name: string, args: object) =>
  page.evaluate(
    ([command, given]) =>
      window.__quorixEditor!.engine.runCommand(
        command as 'DETACH_INSTANCE',
        given as Record<string, unknown>,
      ),
    [name, args] as const,
  )

/** The pixels of a part of the page, in page units, nothing selected. */
const picture = (page: Page, x: number, y: number, width: number, height: number) =>
  page.evaluate(
    (box) => {
      const { engine } = window.__quorixEditor!
      engine.setSelection([])
      engine.frameNow()
      const canvas = document.querySelector('canvas')!
      const dpr = canvas.width / canvas.clientWidth
      const camera = engine.getCamera()
      const copy = new OffscreenCanvas(box.width * dpr, box.height * dpr).getContext('2d')!
      copy.drawImage(canvas, -(box.x + camera.x) * dpr, -(box.y + camera.y) * dpr)
      return Array.from(copy.getImageData(0, 0, copy.canvas.width, copy.canvas.height).data)
    },
    { x, y, width, height },
  )

/** How many channels differ by more than a rounding at a curved edge. */
const difference = (a: number[], b: number[]) =>
  a.filter((value, i) => Math.abs(value - b[i]!) > 2).length + Math.abs(a.length - b.length)

test('a page in another mode is another picture, and lists follow what commands make', async () => {
  const page = await open('variables')
  const light = await picture(page, 0, 0, 280, 180)
  const dark = await picture(page, 320, 0, 280, 180)
  const inside = (12 * 280 + 12) * 4
  expect([light[inside], dark[inside]]).toEqual([0xf5, 0x1e])

  await run(page, 'SET_VARIABLE_MODE', { page: '0:1', collection: '7:2', mode: '5:201' })
  expect(difference(await picture(page, 0, 0, 280, 180), dark)).toBe(0)
  await page.evaluate(() => window.__quorixEditor!.engine.undo())
  expect(difference(await picture(page, 0, 0, 280, 180), light)).toBe(0)

  const { created } = await run(page, 'CREATE_VARIABLE_COLLECTION', { name: 'Sizes' })
  const names = () =>
    page.evaluate(() => window.__quorixEditor!.variables.get().collections.map(({ name }) => name))
  await expect.poll(names).toEqual(['Primitives', 'Theme', 'Sizes'])
  await run(page, 'DELETE_VARIABLE_COLLECTION', { collection: created[0] })
  await expect.poll(names).toEqual(['Primitives', 'Theme'])
})

test('a text typed inside an instance stays when the instance becomes ordinary layers', async () => {
  const page = await open('components')
  const before = await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    // the first change of a layer records the size that its layout gave it when the file opened
    engine.setProps(['3:1'], { opacity: 0.5 })
    engine.undo()
    return Array.from(engine.encodeDocumentKiwi())
  })
  const at = await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const [box, camera] = [engine.pageBox(['I3:1;2:3'])!, engine.getCamera()]
    const canvas = document.querySelector('canvas')!.getBoundingClientRect()
    return {
      x: canvas.x + camera.x + box.x + box.width / 2,
      y: canvas.y + camera.y + box.y + box.height / 2,
    }
  })
  // into the instance, into the text
  await page.mouse.dblclick(at.x, at.y)
  await page.waitForTimeout(600)
  await page.mouse.dblclick(at.x, at.y)
  await page.keyboard.press('Control+a')
  await page.keyboard.type('Buy now')
  await page.keyboard.press('Escape')
  const words = () =>
    page.evaluate(() => {
      const { engine } = window.__quorixEditor!
      return ['I3:1;2:3', 'I3:2;2:3', '2:3'].map((id) => engine.readNode(id)?.textData?.characters)
    })
  expect(await words()).toEqual(['Buy now', 'Save changes', 'Button'])

  await page.mouse.move(at.x, at.y + 400)
  const shown = await picture(page, 320, 0, 160, 40)
  await run(page, 'DETACH_INSTANCE', { refs: ['3:1'] })
  expect(await page.evaluate(() => window.__quorixEditor!.engine.readNode('3:1')?.type)).not.toBe('INSTANCE')
  expect(difference(await picture(page, 320, 0, 160, 40), shown)).toBe(0)

  const after = await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    for (let i = 0; i < 50 && engine.undo(); i++);
    return Array.from(engine.encodeDocumentKiwi())
  })
  expect(after).toEqual(before)
})

test('a layer dragged over instances goes into the slot where it is dropped, and leaves the others as they were', async () => {
  const page = await open('empty')
  const [first, second] = await page.evaluate(() => {
    const { engine } = window.__quorixEditor!
    const layer = (n: number, parent: string, fields: object) => ({
      guid: `9:${n}`,
      phase: 'CREATED',
      parentIndex: { guid: parent, position: String.fromCharCode(64 + n) },
      fillPaints: [{ type: 'SOLID', color: { r: n / 3, g: 0, b: 0, a: 1 }, opacity: 1, visible: true }],
      ...fields,
    })
    const at = (x: number, y: number) => ({ m00: 1, m01: 0, m02: x, m10: 0, m11: 1, m12: y })
    const size = (side: number) => ({ x: side, y: side })
    const nodeChanges = [
      layer(1, '0:1', { type: 'FRAME', name: 'Card', size: size(100), transform: at(0, 0) }),
      layer(2, '9:1', { type: 'FRAME', name: 'More', size: size(60), transform: at(20, 20) }),
      layer(3, '0:1', { type: 'ROUNDED_RECTANGLE', name: 'Dot', size: size(20), transform: at(150, 200) }),
    ]
    engine.applyChanges({ type: 'NODE_CHANGES', nodeChanges } as never, 'user')
    engine.runCommand('CREATE_COMPONENT', { refs: ['9:1'] })
    engine.runCommand('CONVERT_TO_SLOT', { refs: ['9:2'] })
    const made = [150, 300].map(
      (x) => engine.runCommand('INSERT_INSTANCE', { main: '9:1', x, y: 0 }).created[0]!,
    )
    engine.setSelection([])
    return made
  })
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
  const go = (x: number, y: number) => page.mouse.move(canvas.x + x, canvas.y + y, { steps: 4 })
  await go(160, 210)
  await page.mouse.down()
  await go(200, 50)
  // moves are handled once a frame
  await expect.poll(() => inside(first)).toEqual(['Card', 'More', 'Dot'])
  await go(350, 50)
  await page.mouse.up()
  expect(await inside(first)).toEqual(['Card', 'More'])
  expect(await inside(second)).toEqual(['Card', 'More', 'Dot'])
  const box = await page.evaluate(() => window.__quorixEditor!.engine.pageBox(['9:3']))
  expect(box).toMatchObject({ x: 340, y: 40 })
  await page.evaluate(() => window.__quorixEditor!.engine.undo())
  expect(await inside(second)).toEqual(['Card', 'More'])
  expect(await page.evaluate(() => window.__quorixEditor!.engine.pageBox(['9:3']))).toMatchObject({
    x: 150,
    y: 200,
  })
})
