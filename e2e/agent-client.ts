import { existsSync, readFileSync } from 'node:fs'
import { join } from 'node:path'
import { Client } from '@modelcontextprotocol/sdk/client/index.js'
import { StreamableHTTPClientTransport } from '@modelcontextprotocol/sdk/client/streamableHttp.js'
import { type Application, waitUntil } from './application.ts'

export interface AgentAnswer {
  content: { type: string; text?: string; data?: string }[]
  isError?: boolean
}

/** An agent that a user runs outside the application. It isn't part of any chat. */
export interface ExternalAgent {
  call(name: string, args?: object): Promise<AgentAnswer>
  /** Returns a tool's result as parsed JSON, or throws the error message of the tool. */
  json(name: string, args?: object): Promise<any>
  close(): Promise<void>
}

export async function connectExternalAgent(app: Application, name = 'claude-code'): Promise<ExternalAgent> {
  const discovery = join(app.userData, 'agents/server.json')
  const { url, token } = (await waitUntil(
    'the agents’ server',
    () => existsSync(discovery) && JSON.parse(readFileSync(discovery, 'utf8')),
  )) as { url: string; token: string }
  const client = new Client({ name, version: '1' })
  const headers = { Authorization: `Bearer ${token}` }
  const transport = new StreamableHTTPClientTransport(new URL(url), { requestInit: { headers } })
  await client.connect(transport as Parameters<Client['connect']>[0])
  const call = async (tool: string, args: object = {}) =>
    (await client.callTool({ name: tool, arguments: { ...args } })) as unknown as AgentAnswer
  return {
    call,
    async json(tool, args) {
      const { content, isError } = await call(tool, args)
      if (isError) throw new Error(content[0]?.text)
      return JSON.parse(content[0]!.text!)
    },
    close: () => client.close().catch(() => {}),
  }
}
