// Measures how long agents wait for the application: for a simple tool call, for reading a page with 50,000 layers, and
// for creating 1,000 layers. Also measures the size of the tools' descriptions, which every conversation contains.
// Further files measure long chats, the start of 24 posts, and access to the web and files.
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { startApplication, waitUntil } from '../../e2e/application.ts'
import { generateFiles } from '../../e2e/generated-files.ts'
import { buildAll } from '../build.mjs'
import { measureFileSearchBlocking, measureWebCapture } from './_agent-access.ts'
import { median } from './_large-editor.ts'
import { measureLongChat } from './_long-chat.ts'
import { measurePostCreation } from './_studio.ts'

const TIMES = 200

/** Describes a screen for `create_nodes`: a column of cards in auto layout, with nine layers each. */
const screenOfCards = (cards: number) => {
  const words = { type: 'TEXT', characters: 'Words', layoutSizingHorizontal: 'FILL' }
  const row = { type: 'FRAME', layoutMode: 'HORIZONTAL', layoutSizingHorizontal: 'FILL' }
  const card = {
    ...row,
    padding: 8,
    children: [{ type: 'ELLIPSE' }, { ...row, children: [words, words, words] }],
  }
  const both = { ...row, layoutMode: 'VERTICAL', children: [card, words, { type: 'RECTANGLE' }] }
  return {
    type: 'FRAME',
    layoutMode: 'VERTICAL',
    width: 400,
    children: Array.from({ length: cards }, () => both),
  }
}

await buildAll()
const { userData, files } = await generateFiles(1, 50_000)
const app = await startApplication({ userData })
try {
  const discovery = join(app.userData, 'agents/server.json')
  await waitUntil('the agents’ server', () => existsSync(discovery))
  const { url, token } = JSON.parse(readFileSync(discovery, 'utf8'))
  let session: string | null = null
  const ask = async (method: string, params: object) => {
    const headers = { Authorization: `Bearer ${token}`, ...(session && { 'Mcp-Session-Id': session }) }
    const body = JSON.stringify({ jsonrpc: '2.0', id: 1, method, params })
    const response: Response = await fetch(url, { method: 'POST', headers, body })
    session = response.headers.get('mcp-session-id')
    return response.text()
  }
  const call = (name: string, args = {}) => ask('tools/call', { name, arguments: args })
  const tools = await ask('tools/list', {})
  await call('create_file', { name: 'Read', open: true })
  const print = async (figure: string, times: number, run: () => Promise<string>, wanted: string) => {
    const took: number[] = []
    for (let time = 0; time < times; time++) {
      const start = performance.now()
      const answer = await run()
      took.push(performance.now() - start)
      if (!answer.includes(wanted)) throw new Error(answer.slice(0, 2000))
    }
    console.log(`${figure} ${median(took).toFixed(1)} ms`)
  }
  // wait until the file is completely open
  const opened = () => new Promise((done) => setTimeout(done, 8000))
  await opened()
  await print('agents.call', TIMES, () => call('get_selection'), 'Page 1')
  await print(
    'agents.build',
    5,
    () => call('create_nodes', { nodes: [screenOfCards(111)] }),
    'everything applied',
  )
  const made = await call('create_nodes', { nodes: [{ ...screenOfCards(83), width: 1440 }] })
  const nodeId = /\d+:\d+/.exec(made.slice(made.indexOf('created')))?.[0]
  const variant = () => call('create_responsive_variant', { nodeId })
  await print('agents.variant', 5, variant, 'Check it with get_screenshot')
  await call('file_action', { action: 'open', fileKey: files[0] })
  await opened()
  await print('agents.outline', 9, () => call('get_metadata'), 'deeper layers left out')
  console.log(`agents.tools ${(tools.length / 1000).toFixed(1)} KB`)
} finally {
  await app.stop()
}
await measureLongChat()
await measurePostCreation()
await measureWebCapture()
await measureFileSearchBlocking()
