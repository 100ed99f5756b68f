/*
 * Checks the operations that `createWindowOps` gives a plugin against a real `PluginUiStore`, with
 * a mocked run and simple geometry. Each test opens a window through `ui.open` and then reads the
 * result from the store, from thrown errors or from the mocked run. The tests play the part of the
 * page themselves, by registering a frame and calling the window's handlers.
 */
import { expect, test, vi } from 'vitest'
import { decodeValue, NodeHandle } from '../../../machine/codec.ts'
import { createWindowOps, type WindowSurroundings } from './run-window.ts'
import { PluginUiStore } from './ui-store.ts'

/**
 * Passing the store of an earlier call imitates a second run of the same plugin, because
 * remembered positions are kept there by plugin id.
 */
function opened(more: Partial<WindowSurroundings> = {}, ui = new PluginUiStore()) {
  const run = {
    queueVmCall: vi.fn(async () => ''),
    dispatch: vi.fn(async () => {}),
    close: vi.fn(async () => {}),
    stop: vi.fn(),
  }
  const owner = { runId: 'run-1', pluginId: 'p', name: 'Rows', docked: false }
  const { ops, end } = createWindowOps(run, owner, {
    ui,
    view: () => ({ width: 1000, height: 640 }),
    // View coordinates are twice the canvas coordinates, so a result in the wrong space shows up
    // as a wrong number.
    toView: ({ x, y }) => ({ x: x * 2, y: y * 2 }),
    toCanvas: ({ x, y }) => ({ x: x / 2, y: y / 2 }),
    nodeAt: () => ({ node: new NodeHandle('1:1', 'FRAME'), within: { x: 1, y: 2 } }),
    theme: () => ({ dark: true, colors: {} }),
    policy: "default-src 'none'",
    ...more,
  })
  const call = (op: string, ...args: unknown[]) => (ops[op] as (...args: unknown[]) => unknown)(...args)
  return { run, ui, call, end, window: () => ui.window('run-1') }
}

test('a window first opens in the centre, and later where the user left it', async () => {
  const first = opened({ serve: async () => ({ url: 'plugin://run-1/ui.html' }) })
  first.call('ui.open', '<p>')
  // The title bar's 40 px count towards the height: x = (1000 - 300) / 2 = 350 and y = (640 - 240)
  // / 2 = 200.
  expect(first.window()).toMatchObject({
    width: 300,
    height: 200,
    position: { x: 350, y: 200 },
    src: null,
    title: 'Rows',
  })
  await vi.waitFor(() => expect(first.window()?.src).toEqual({ url: 'plugin://run-1/ui.html' }))
  expect(() => first.call('ui.open', '<p>')).toThrow('showUI can only be called once per plugin run')
  first.call('ui.reposition', 20, 30)
  expect(first.call('ui.getPosition')).toEqual({
    windowSpace: { x: 40, y: 60 },
    canvasSpace: { x: 20, y: 30 },
  })
  // Ending the run removes the window but keeps its last position, which the second run picks up.
  first.end()
  expect(() => first.call('ui.reposition', 1, 1)).toThrow(/^No UI to reposition\./)

  const refused = () => Promise.reject(new Error('too large'))
  const second = opened({ serve: refused }, first.ui)
  second.call('ui.open', '<p>', { width: 5000 })
  // The width is limited to 1000 - 2 * 8 = 984. That leaves only x = 8 for the remembered 40,
  // while y = 60 still fits.
  expect(second.window()).toMatchObject({ width: 984, position: { x: 8, y: 60 } })
  await vi.waitFor(() =>
    expect(second.window()?.src).toEqual({
      srcdoc: expect.stringMatching(/^<!doctype html><meta http-equiv/),
    }),
  )
})

test.each([
  [{ width: 12.5 }, 'in showUI: Expected "width" to be an integer greater than or equal to 0'],
  [{ height: -1 }, 'in showUI: Expected "height" to be an integer greater than or equal to 0'],
  [{ position: { x: null, y: 1 } }, 'in showUI: Expected "position" to be {x, y} with finite numbers'],
])('%j is refused, and the plugin can try again', (options, message) => {
  const { call, window } = opened()
  // Options are checked before the call counts as the one allowed `showUI`, so a refused call
  // doesn't use it up.
  expect(() => call('ui.open', '', options)).toThrow(message)
  call('ui.open', '')
  expect(window()).toBeDefined()
})

test('messages wait until the page has loaded, and the plugin receives messages and drops', () => {
  const { call, ui, run } = opened()
  call('ui.open', '')
  call('ui.postMessage', 1)
  const post = vi.fn()
  // The frame has to be registered before `loaded()`, which empties the queue into whatever frame
  // it finds.
  ui.frames.set('run-1', { post })
  const handlers = ui.handlers.get('run-1')
  handlers?.loaded()
  call('ui.postMessage', 2)
  expect(post.mock.calls).toEqual([[{ pluginMessage: 1 }], [{ pluginMessage: 2 }]])
  handlers?.message('hi', 'null')
  const [name, json] = run.queueVmCall.mock.calls[0] as unknown as [string, string]
  expect([name, decodeValue(json)]).toEqual(['__uiMessage', { message: 'hi', props: { origin: 'null' } }])
  // The drop point (10, 20) becomes (5, 10) on the canvas, while `x` comes from the layer's own
  // coordinates.
  handlers?.drop({ items: [1] }, { x: 10, y: 20 })
  expect(run.dispatch).toHaveBeenCalledWith(
    'drop',
    expect.objectContaining({ x: 1, absoluteX: 5, absoluteY: 10, items: [1], files: [] }),
  )
})
