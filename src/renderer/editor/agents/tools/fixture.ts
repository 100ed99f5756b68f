import { parseStringifiedArgs } from '../../../../shared/agents/parse-text-args.ts'
import { textOfResult } from '../../../../shared/agents/tool-call.ts'
import { createTestEditor } from '../../controller/fixture.ts'
import { runTool } from '../calls/run-tool.ts'
import { KnownTexts, type ToolEnv } from '../calls/tool-env.ts'
import { AgentTurns } from '../turns/turns.ts'

const DOCUMENT = [
  { guid: '0:0', type: 'DOCUMENT' },
  { guid: '0:1', type: 'CANVAS', name: 'Page 1', parentIndex: { guid: '0:0', position: '!' } },
  { guid: '0:9', type: 'CANVAS', name: 'Page 2', parentIndex: { guid: '0:0', position: '"' } },
]

/** Creates a test file with two pages, and an agent outside the application that calls tools in it. */
export async function createTestAgent(layers: object[] = []) {
  const ed = await createTestEditor({ nodeChanges: [...DOCUMENT, ...layers] } as never)
  const turns = new AgentTurns(ed)
  const env: ToolEnv = {
    ed,
    knownTexts: new KnownTexts(),
    write: (_label, fn, refs) => turns.write(null, 'Agent', fn, { refs }),
  }
  // As in the application, lists that were passed as text are converted before the tool runs.
  const call = (name: string, args: object = {}) =>
    runTool(env, name, parseStringifiedArgs(name, args as Record<string, unknown>))
  const text = async (name: string, args: object = {}) => textOfResult(await call(name, args))
  const json = async (name: string, args: object = {}) => JSON.parse(await text(name, args))
  return { ed, turns, env, call, text, json }
}
