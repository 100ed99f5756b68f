/*
 * Runs `get_selection` through `runTool` against a test editor and checks the JSON that the agent
 * receives, then checks the error result for an unregistered name.
 */
import { expect, test } from 'vitest'
import { resultText } from '../../../shared/agents/tool-call.ts'
import { testEditor } from '../controller/fixture.ts'
import { runTool } from './run-tool.ts'

/**
 * The fractions show rounding to whole pixels: x 12.6 is reported as 13 and height 40.4 as 40.
 * `more` is spread last, so it can replace any default.
 */
const node = (guid: string, type: string, parent: string, more = {}) => ({
  guid,
  type,
  name: guid,
  parentIndex: { guid: parent, position: guid },
  size: { x: 100, y: 40.4 },
  transform: { m00: 1, m01: 0, m02: 12.6, m10: 0, m11: 1, m12: 7 },
  ...more,
})

test('an agent learns where the owner is', async () => {
  const ed = await testEditor({
    nodeChanges: [
      { guid: '0:0', type: 'DOCUMENT' },
      { guid: '0:1', type: 'CANVAS', name: 'Page 1', parentIndex: { guid: '0:0', position: 'a' } },
      node('1:2', 'ROUNDED_RECTANGLE', '0:1'),
    ],
  } as never)
  ed.engine.setSelection(['1:2'])
  const call = { reqId: 1, turnId: null, client: 'Agent', args: {} }
  const env = { ed, signal: new AbortController().signal }
  const answer = JSON.parse(resultText(await runTool({ ...env, call: { ...call, name: 'get_selection' } })))
  expect(answer).toMatchObject({
    page: { id: '0:1', name: 'Page 1' },
    pages: [{ id: '0:1', name: 'Page 1' }],
    selection: [{ id: '1:2', name: '1:2', type: 'RECTANGLE', x: 13, y: 7, width: 100, height: 40 }],
  })
  // Plain objects inherit `constructor`, so a lookup in one would find a function here instead of
  // reporting an unknown tool.
  const unknown = await runTool({ ...env, call: { ...call, name: 'constructor' } })
  expect(unknown).toMatchObject({ isError: true, content: [{ text: 'Unknown tool constructor' }] })
})
