import type { Page } from 'playwright-core'
import { beforeAll, expect, test } from 'vitest'
import { setUpWebBuild } from './web.ts'

const build = setUpWebBuild()
let page: Page
beforeAll(async () => {
  page = await build.open('editor')
  await page.waitForFunction(() => window.__quorixEditor)
})

test('each edit by a panel is one undo step, and a failed edit is reverted completely', async () => {
  const result = await page.evaluate(() => {
    const ed = window.__quorixEditor!
    const ref = ed.getTree().nodes.get(ed.store.page)!.children[0]!
    const look = () => [ed.store.readNode(ref)!.name, ed.store.readNode(ref)!.opacity ?? 1]
    const seen: Record<string, unknown> = { first: look() }
    const write = (fields: Record<string, unknown>) => ed.engine.setProps([ref], fields)

    // dragging a slider writes values live, and then the final one
    for (const opacity of [0.8, 0.6, 0.4]) ed.edit('Opacity', { final: false }, () => write({ opacity }))
    ed.edit('Opacity', { final: true }, () => write({ opacity: 0.2 }))
    seen.slid = look()
    // a batch that contains another edit is still one undo step
    ed.batch('Both', () => {
      write({ name: 'Renamed' })
      ed.setProps([ref], { opacity: 0.9 }, 'Inner')
    })
    seen.both = look()
    try {
      ed.batch('Broken', () => {
        write({ name: 'Half' })
        throw new Error('no')
      })
    } catch (error) {
      seen.thrown = (error as Error).message
    }
    seen.afterThrow = look()
    ed.edit('Opacity', { final: false }, () => write({ opacity: 0.1 }))
    ed.cancelEdit()
    seen.cancelled = look()
    ed.engine.undo()
    seen.undone = look()
    ed.engine.undo()
    seen.undoneTwice = look()
    return seen
  })
  const { first, slid, both } = result as Record<string, [string, number]>
  expect(slid![1]).toBeCloseTo(0.2)
  expect(both![0]).toBe('Renamed')
  expect(both![1]).toBeCloseTo(0.9)
  expect(result).toMatchObject({
    thrown: 'no',
    afterThrow: both,
    cancelled: both,
    undone: slid,
    undoneTwice: first,
  })
})

test('the layer list is updated after an edit without being rebuilt, and not while a mouse button is pressed', async () => {
  const result = await page.evaluate(async () => {
    const ed = window.__quorixEditor!
    // `setTimeout` runs after the frame, so everything that was requested before has been drawn
    const frame = () => new Promise((done) => requestAnimationFrame(() => setTimeout(done)))
    let calls = 0
    ed.subscribeTree(() => calls++)
    const before = ed.getTree()
    const [first, second] = before.nodes.get(ed.store.page)!.children
    ed.setProps([first!], { name: 'Seen' }, 'Rename')
    await frame()
    const after = ed.getTree()
    const renamed = calls
    ed.canvas!.dispatchEvent(new PointerEvent('pointerdown', { button: 0 }))
    ed.setProps([first!], { name: 'Later' }, 'Rename')
    await frame()
    const pressed = calls
    ed.canvas!.dispatchEvent(new PointerEvent('pointerup', { button: 0 }))
    await frame()
    return {
      same: before.nodes.get(second!) === after.nodes.get(second!),
      changed: before !== after,
      renamed,
      pressed,
      released: calls,
      name: ed.getTree().details.of(first!).name,
    }
  })
  expect(result).toEqual({ same: true, changed: true, renamed: 1, pressed: 1, released: 2, name: 'Later' })
})
