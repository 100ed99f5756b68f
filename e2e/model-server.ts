import { once } from 'node:events'
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http'
import type { AddressInfo } from 'node:net'
import { waitUntil } from './application.ts'

/** One response of a model: parts of text and tool calls, or an HTTP error. */
export interface Reply {
  words?: string[]
  /** The pause between the parts of the text, in ms. */
  pause?: number
  calls?: { name: string; args: object }[]
  refuse?: { status: number; text: string }
  /** If set, the rest of the response after the text is only sent when this promise resolves. */
  held?: Promise<unknown>
  /** An error message that is sent within the stream. */
  error?: string
  finish?: string
  /** Whether the server stops responding after the text, but keeps the connection open. */
  silent?: true
}

/**
 * Returns a port for a fake server whose URL the application must know in advance. Simultaneous test runs get different
 * ports. All of them are below the range from which the system assigns ports automatically, so that they are free.
 */
export const portOfTestRun = (): number => 20_000 + (process.pid % 12_000)

/** A local stand-in for a language model server. It records every request. */
export class FakeModelServer {
  readonly requests: { path: string; key?: string; body?: any }[] = []
  /**
   * The responses to the next requests, in this order. The last response is used for all further requests. If an entry
   * is a function, it computes the response from the request's body.
   */
  replies: (Reply | ((body: any) => Reply))[] = [{ words: ['Hello'] }]
  models = ['llama3']
  /** If set, requests without this API key are refused. */
  key?: string
  /** The number of connections that clients have closed early. */
  left = 0
  readonly #server = createServer((request, response) => void this.#answer(request, response))

  /** Starts the server and returns its URL. Waits if another test run is using the port. */
  async start(port = 0): Promise<string> {
    await waitUntil(`port ${port}`, async () => {
      const failed = once(this.#server, 'error').then(() => false)
      const open = once(this.#server, 'listening').then(() => true)
      this.#server.listen(port, '127.0.0.1')
      return Promise.race([open, failed])
    })
    return `http://127.0.0.1:${(this.#server.address() as AddressInfo).port}/v1`
  }

  async stop(): Promise<void> {
    this.#server.closeAllConnections()
    if (this.#server.listening) await new Promise((done) => this.#server.close(done))
  }

  async #answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    let text = ''
    for await (const chunk of request) text += chunk
    const key = request.headers.authorization
    const path = request.url!
    this.requests.push({ path, ...(key && { key }), ...(text && { body: JSON.parse(text) }) })
    if (this.key && key !== `Bearer ${this.key}`) {
      response.statusCode = 401
      return void response.end('{"error":{"message":"Incorrect API key"}}')
    }
    if (path === '/v1/models')
      return void response.end(JSON.stringify({ data: this.models.map((id) => ({ id })) }))
    if (path === '/api/tags')
      return void response.end(JSON.stringify({ models: this.models.map((name) => ({ name })) }))
    if (path !== '/v1/chat/completions') {
      response.statusCode = 404
      return void response.end()
    }
    response.on('close', () => {
      if (!response.writableFinished) this.left++
    })
    const next = this.replies.length > 1 ? this.replies.shift()! : this.replies[0]!
    const reply = typeof next === 'function' ? next(JSON.parse(text)) : next
    if (reply.refuse) {
      response.statusCode = reply.refuse.status
      return void response.end(reply.refuse.text)
    }
    response.setHeader('Content-Type', 'text/event-stream')
    const say = (chunk: object) => response.write(`data: ${JSON.stringify(chunk)}\n\n`)
    for (const content of reply.words ?? []) {
      say({ model: 'llama3', choices: [{ delta: { content } }] })
      if (reply.pause) await new Promise((done) => setTimeout(done, reply.pause))
    }
    await reply.held
    for (const [i, { name, args }] of (reply.calls ?? []).entries()) {
      const piece = (part: object) => say({ choices: [{ delta: { tool_calls: [{ index: 0, ...part }] } }] })
      const json = JSON.stringify(args)
      piece({ id: `call-${i}`, function: { name, arguments: json.slice(0, 3) } })
      piece({ function: { arguments: json.slice(3) } })
    }
    if (reply.error) say({ error: { message: reply.error } })
    if (reply.silent) return
    say({ choices: [{ delta: {}, finish_reason: reply.finish ?? 'stop' }] })
    say({ choices: [], usage: { prompt_tokens: 1200, completion_tokens: 60 } })
    response.end('data: [DONE]\n\n')
  }
}
