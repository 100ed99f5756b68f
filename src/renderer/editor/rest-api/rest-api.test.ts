/*
 * Tests the REST API from the conversion of single values up to whole jobs and the runner that
 * receives them. Most tests that need a document get a fresh one from `engineOf`, so changes in
 * one test can't affect another. Rendering images and registering the runner are tested with small
 * hand-written objects instead, which record calls or return fixed results.
 */
import { expect, test } from 'vitest'
import { documentOf, layer, page, type TestEngine, testEngine } from '../../../../engine/fixture.ts'
import type { Engine } from '../../../../engine/index.ts'
import { toRestBindings } from './bindings.ts'
import { type ReadParams, RestDocument, type RestEngine } from './document.ts'
import { exportSettingsFor, renderImages, runRestJob } from './jobs.ts'
import { startRestRunner } from './runner.ts'
import { roundedRectPath } from './shapes.ts'
import { toRestTextStyle } from './type-style.ts'
import { toRestPaint } from './values.ts'
import { createVariablesJson } from './variables.ts'
import { applyVariablesRequest } from './variables-post.ts'

/**
 * Builds two pages: `0:1` holds the frame `1:1`, with `1:2` inside it, and `1:3`, while `0:3` is
 * empty. The frame's transform moves its content by 10 and 20, which the test of the positions
 * relies on.
 */
const engineOf = () => {
  const frame = { type: 'FRAME', transform: { m00: 1, m01: 0, m02: 10, m10: 0, m11: 1, m12: 20 } }
  const plugin = [
    { pluginID: 'notes', key: 'a', value: '1' },
    { pluginID: 'notes', key: 'gone', value: '' },
    { pluginID: 'shared:__proto__', key: 'b', value: '2' },
  ]
  const engine = testEngine(
    documentOf(
      page('0:3', 'Second', '"'),
      layer('1:1', '0:1', '!', frame),
      layer('1:2', '1:1', '!', { pluginData: plugin }),
      layer('1:3', '0:1', '"', { type: 'FRAME', resizeToFit: true }),
    ),
  )
  return Object.assign(engine, { destroyed: false }) as unknown as Engine & RestEngine
}

interface Tree {
  id: string
  type: string
  children?: Tree[]
  [more: string]: unknown
}
const read = (params: ReadParams) => new RestDocument(engineOf(), params).convertDocument() as unknown as Tree
/**
 * Reduces a tree to its ids: a layer without children becomes a plain id, and one with children
 * becomes a list that starts with its own id. An empty list of children looks the same as none, so
 * the test for depth 0 checks `children` itself.
 */
const ids = ({ id, children }: Tree): unknown => (children?.length ? [id, ...children.map(ids)] : id)

test('returns the requested part of the document, with the layers’ positions on the page', () => {
  expect(read({ depth: 0 }).children).toBeUndefined()
  expect(ids(read({ depth: 1 }))).toEqual(['0:0', '0:1', '0:3'])
  const whole = read({})
  expect(ids(whole)).toEqual(['0:0', ['0:1', ['1:1', '1:2'], '1:3'], '0:3'])
  // Both layers are stored as `FRAME`. The second one has `resizeToFit`, which makes it a `GROUP`
  // in the REST API.
  const [card, group] = whole.children![0]!.children!
  expect([card!.type, group!.type]).toEqual(['FRAME', 'GROUP'])
  expect(card!.children![0]!.absoluteBoundingBox).toEqual({ x: 10, y: 20, width: 100, height: 100 })
  // Asking for a layer keeps its ancestors but drops its siblings, here `1:3` and the second page.
  // An unknown id leaves only the document.
  expect(ids(read({ ids: ['1:2'] }))).toEqual(['0:0', ['0:1', ['1:1', '1:2']]])
  expect(ids(read({ ids: ['9:9'] }))).toBe('0:0')
  expect(new RestDocument(engineOf(), {}).convertSubtree('9:9')).toBeNull()
})

test('returns the data of the requested plugins, whatever its keys are called', () => {
  const dataFor = (...plugin_data: string[]) => {
    const { pluginData, sharedPluginData } = new RestDocument(engineOf(), { plugin_data }).convertSubtree(
      '1:2',
    )!
    // Comparing text shows whether `__proto__` is a real key. A plain assignment to that name
    // would set the object's prototype, and the data would be absent from the JSON. `undefined` is
    // written as `null` inside a list.
    return JSON.stringify([pluginData, sharedPluginData])
  }
  expect(dataFor('notes')).toBe('[{"notes":{"a":"1"}},null]')
  expect(dataFor('shared')).toBe('[null,{"__proto__":{"b":"2"}}]')
})

test('converts values to the form that the REST API uses', () => {
  expect(toRestPaint({ type: 'SOLID', opacity: 1, visible: false })).toMatchObject({ visible: false })
  expect(toRestPaint({ type: 'SOLID', opacity: 1 })).not.toHaveProperty('opacity')
  const percent = (value: number) => ({ value, units: 'PERCENT' as const })
  // Both percentages refer to the font size of 10: 120 % gives a line height of 12 pixels, and 10
  // % gives a letter spacing of 1.
  expect(toRestTextStyle({ fontSize: 10, lineHeight: percent(120), letterSpacing: percent(10) })).toEqual({
    fontSize: 10,
    letterSpacing: 1,
    lineHeightPx: 12,
    lineHeightPercent: 99.174,
    lineHeightPercentFontSize: 120,
    lineHeightUnit: 'FONT_SIZE_%',
  })
  // The radius of 100 is limited to 10, half of the shorter side, so the curve runs from (0, 10)
  // to (10, 0). The next corner has no radius, so the line goes right up to (40, 0).
  expect(roundedRectPath(40, 20, [100, 0, 0, 0])).toMatch(/^M 0 10 C .* 10 0 L 40 0/)
  const scales = ['png', 'svg'].flatMap((format) =>
    [10, 0].map((scale) => exportSettingsFor({ format, scale }, { x: 10, y: 10 }).constraint?.value),
  )
  // The order is PNG with 10 and 0, then SVG with 10 and 0. PNG is limited to 4 and treats 0 as 1,
  // while SVG stays at 1.
  expect(scales).toEqual([4, 1, 1, 1])
  const id = { type: 'VARIABLE_ALIAS', id: 'v' } as const
  const targets = ['effects[0].radius', 'effects[0].x', 'WIDTH']
  const bound = toRestBindings(
    targets.map((target) => ({ variable: 'v', target })),
    () => id,
  )
  // Two bindings of the same effect give one entry for the node. `item` tells them apart by field
  // and renames `x` to `offsetX`.
  expect(bound.node).toEqual({ effects: [id], size: { x: id } })
  expect(bound.item('effects', 0)).toEqual({ radius: id, offsetX: id })
})

test('applies all changes to variables in a request, or none', async () => {
  const engine = engineOf()
  const testing = engine as unknown as TestEngine
  const names = () => {
    const { variables } = createVariablesJson(engine).meta as { variables: Record<string, { name: string }> }
    return Object.values(variables).map(({ name }) => name)
  }
  const value = (variableId: string, given: unknown) => ({ variableId, modeId: 'day', value: given })
  const alias = (id: string) => ({ type: 'VARIABLE_ALIAS', id })
  const variable = (id: string) => ({
    action: 'CREATE',
    id,
    name: id,
    variableCollectionId: 'brand',
    resolvedType: 'COLOR',
  })
  // The ids are temporary ones: the variables refer to the collection `brand`, and the values to
  // its mode `day`, all created by the same request.
  const request = (...variableModeValues: object[]) => ({
    variableCollections: [{ action: 'CREATE', id: 'brand', name: 'Brand', initialModeId: 'day' }],
    variables: [variable('sky'), variable('sea')],
    variableModeValues,
  })
  const blue = { r: 0, g: 0, b: 1 }
  // The fourth request makes two variables aliases of each other. Its empty text matches any
  // message, so only the refusal and its status are checked.
  const refused: [object, string][] = [
    [{ colours: [] }, 'isn’t part'],
    [request(value('sky', { r: 2, g: 0, b: 0 })), 'isn’t a value'],
    [request(value('sky', 3)), 'isn’t a COLOR'],
    [request(value('sky', alias('sea')), value('sea', alias('sky'))), ''],
    [request(value('sun', blue)), 'There is no variable sun'],
  ]
  for (const [body, message] of refused) {
    expect(await applyVariablesRequest(engine, body)).toMatchObject({
      ok: false,
      status: 400,
      message: expect.stringContaining(message),
    })
    // All but the first request also contain valid new variables. None of them may remain when a
    // later value is refused.
    expect(names()).toEqual([])
  }
  const done = await applyVariablesRequest(engine, request(value('sky', blue), value('sea', alias('sky'))))
  expect(done).toMatchObject({ ok: true, answer: { meta: { tempIdToRealId: { sky: expect.any(String) } } } })
  expect(names()).toEqual(['sky', 'sea'])
  // A single undo must remove the collection's variables together, so the request has to be one
  // step in the history.
  engine.undo()
  expect(names()).toEqual([])

  // The response is sent before the changes, because the page may close before the changes are stored.
  const steps: string[] = []
  // Notes `changes` before the given name if the document has changed since the events were last
  // read. That shows on which side of the response and the flush the changes happened.
  const step = (name: string) => {
    const isChanged = testing.events().some(({ type }) => type === 'DOCUMENT_CHANGED')
    steps.push(...(isChanged ? ['changes'] : []), name)
  }
  const host = { engine, fileKey: 'plan', images: null, flush: async () => step('flush') }
  const job = { kind: 'variables_post', body: request() } as const
  const asked = { id: 'j', job, to: 'r', seq: 1, name: 'Plan', lastModified: 0 }
  // Discards the events of the requests above, which would otherwise count as changes before the
  // response.
  testing.events()
  let told: unknown
  const answer = await runRestJob(host, asked, (ahead) => {
    step('answer')
    told = ahead
  })
  expect(steps).toEqual(['answer', 'changes', 'flush'])
  expect(answer).toHaveProperty('parts')
  // The early response must equal the final one, because the store may have to use it instead.
  expect(told).toEqual(answer)
})

test('says what was missing when an image was rendered', async () => {
  const engine = {
    readNode: () => ({ type: 'FRAME', size: { x: 10, y: 10 } }),
    exportInfo: () => null,
    clearExportImages() {},
    // Both layers produce an image, but only `1:2` reports missing texts. It must therefore keep
    // its image and also be the only entry in the JSON part at the end.
    exportNodes: ([id]: string[]) => ({
      status: 'ok',
      format: 'SVG',
      bytes: new TextEncoder().encode('<svg/>'),
      ...(id === '1:2' && { lacking: { images: 0, texts: 2 } }),
    }),
  }
  const parts = await renderImages(engine as never, null, { ids: ['1:1', '1:2'], format: 'svg' })
  expect(parts.map(({ name }) => name)).toEqual(['1:1', '1:2', 'json'])
  expect(JSON.parse(new TextDecoder().decode(parts[2]!.bytes))).toEqual({ '1:2': { images: 0, texts: 2 } })
})

test('registers the editor again, with the same token, after the store was restarted', async () => {
  const offered: unknown[][] = []
  const answers: unknown[] = []
  // The runner's listeners replace these two functions when it starts. The test calls them right
  // afterwards, so the runner has to subscribe synchronously.
  let reconnected = () => {}
  let ask = (_: unknown) => {}
  const stop = startRestRunner(
    { engine: { destroyed: true }, fileKey: 'plan' } as never,
    {
      watch(listener) {
        ask = listener
        return () => {}
      },
      restRender: async (_, on, __, token) => void offered.push([on, token]),
      restAnswer: async (...answer) => void answers.push(answer),
    },
    {
      onReconnect(listener) {
        reconnected = listener
        return () => {}
      },
    },
  )
  reconnected()
  const [, token] = offered[0]!
  // This job is addressed to another token. It must be ignored, so the only answer expected below
  // is the one for `job`.
  ask({ fileKey: 'plan', restJob: { id: 'of another', to: 'r_2' } })
  ask({ fileKey: 'plan', restJob: { id: 'job', to: token } })
  // The engine is marked as destroyed, so the runner answers with a 503 instead of reading the
  // document.
  await expect.poll(() => answers).toEqual([['plan', 'job', { err: '503 The file was closed' }]])
  stop()
  // The registrations are from the start and the reconnection, and stopping withdraws the editor
  // with `false`. All three must carry the same token.
  await expect
    .poll(() => offered)
    .toEqual([
      [true, token],
      [true, token],
      [false, token],
    ])
})
