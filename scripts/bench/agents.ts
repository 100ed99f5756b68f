// What an agent waits for: a read through server, router and page and back. The list of tools is read in every conversation.
import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { startApplication, until } from '../../e2e/application.ts'
import { buildAll } from '../build.mjs'
import { median } from './_hands.ts'

const TIMES = 200

await buildAll()
const app = await startApplication()
try {
  const discovery = join(app.userData, 'agents/server.json')
  await until('the agents’ server', () => existsSync(discovery))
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
  const times: number[] = []
  for (let time = 0; time < TIMES; time++) {
    const start = performance.now()
    const answer = await call('get_selection')
    times.push(performance.now() - start)
    if (!answer.includes('Page 1')) throw new Error(answer)
  }
  console.log(`agents.call ${median(times).toFixed(1)} ms`)
  console.log(`agents.tools ${(tools.length / 1000).toFixed(1)} KB`)
} finally {
  await app.stop()
}
