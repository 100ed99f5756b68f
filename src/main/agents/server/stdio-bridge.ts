/**
 * Returns the text of the bridge script. Its first line contains the path of the Node.js that runs this application, so
 * that users don't have to install another one.
 */
export function createStdioBridgeScript(nodePath = process.execPath): string {
  // The system reads this line to find the interpreter and would cut a path at its first space.
  // `env -S` splits the rest of the line itself and respects double quotes, so the path stays in
  // one piece. For example, `/opt/My App/node` gives `#!/usr/bin/env -S "/opt/My App/node"`, while
  // `/usr/bin/node` gives `#!/usr/bin/node`. The direct form is used where possible, as it needs
  // no support for `-S`.
  const start = /\s/.test(nodePath) ? `#!/usr/bin/env -S "${nodePath}"` : `#!${nodePath}`
  // The interpreter line must be the very first text of the script, or the system doesn't
  // recognize it. `SOURCE` is text, so it can't share constants with the server: its header names
  // and the proof text `listens on <port>: <challenge>` must be changed together with
  // `PROOF_HEADER`, `FILE_HEADER` and `createServerProof`. `String.raw` keeps `\n` as two
  // characters for the script to interpret; otherwise real line breaks would split its quoted
  // strings. A backtick or a dollar sign with a brace would still be read as part of this
  // template, so the script joins its texts with `+`.
  return `${start}\n${SOURCE}`
}

/**
 * Source code of the bridge, a separate program for agents that can only start a command. It passes each line of its
 * input to the server, and writes the responses to its output.
 */
const SOURCE = String.raw`// Mirelo writes this file at each start. It connects agents that can only start a command to the open file.
import { createHmac, randomUUID } from 'node:crypto'
import { realpathSync } from 'node:fs'
import { readFile } from 'node:fs/promises'
import { request } from 'node:http'
import { dirname, join, sep } from 'node:path'
import { createInterface } from 'node:readline'
import { fileURLToPath } from 'node:url'

const AWAY = "Mirelo isn't running: open the app and try again."
const SHUT_OUT =
  "This program isn't connected to Mirelo any more: connect it again in Mirelo's agent settings, then restart it."
const IN_CHAT = "In Mirelo's own chats this server is closed: use the one that the chat gave you."
const PATIENCE_MS = 10_000

/** The file with the URL and tokens of the server. Connected programs also pass the name of their own token. */
const [discovery = fileURLToPath(new URL('server.json', import.meta.url)), name] = process.argv.slice(2)
const say = (value) => process.stdout.write(JSON.stringify(value) + '\n')
const deny = (id, message, code = -32000) => say({ jsonrpc: '2.0', id, error: { code, message } })

/** Reads URL and token of the server for each message, because they can change while this program runs. */
async function findServer() {
  try {
    const { url, token, pid, apps } = JSON.parse(await readFile(discovery, 'utf8'))
    if (!url || !isAlive(pid)) return null
    return { url: new URL(url), key: token, token: name === undefined ? token : apps?.[name] }
  } catch {
    return null
  }
}

/**
 * Whether an agent in one of our chats has started this program. Some agents also start the servers from the user's own
 * settings there, but only the chat's own server asks the user for permission.
 */
function isInChat() {
  try {
    return (process.cwd() + sep).startsWith(realpathSync(join(dirname(discovery), 'work')) + sep)
  } catch {
    return false
  }
}

function isAlive(pid) {
  try {
    process.kill(pid, 0)
    return true
  } catch {
    return false
  }
}

let session
/** The file that the session works on, and the first message of its handshake. A new session continues with both. */
let file
let greeting

/**
 * Whether our own server is listening. After a crash, another program may use its port and process id. So the server has
 * to prove that it knows the token before the token is sent.
 */
function isOurs({ url, key }) {
  const { hostname: host, port, pathname: path } = url
  const asked = randomUUID()
  const proof = createHmac('sha256', key).update('listens on ' + port + ': ' + asked).digest('base64url')
  return new Promise((done, fail) => {
    const headers = { 'Quorix-Proof': asked }
    const signal = AbortSignal.timeout(PATIENCE_MS)
    const sent = request({ host, port, path, headers, signal }, (answer) => {
      const is = answer.headers['quorix-proof'] === proof
      if (is) answer.resume()
      else sent.destroy()
      done(is)
    })
    sent.on('error', fail)
    sent.end()
  })
}

function post({ url, token }, body, method = 'POST') {
  return new Promise((done, fail) => {
    const headers = {
      'Content-Type': 'application/json',
      Accept: 'application/json, text/event-stream',
      Authorization: 'Bearer ' + token,
      'Content-Length': Buffer.byteLength(body),
      ...(session ? { 'Mcp-Session-Id': session } : {}),
      ...(file ? { 'Quorix-File': file } : {}),
    }
    const { hostname: host, port, pathname: path } = url
    const sent = request({ host, port, path, method, headers }, (answer) => {
      session = answer.headers['mcp-session-id'] ?? session
      file = answer.headers['quorix-file'] ?? file
      let text = ''
      answer.setEncoding('utf8')
      answer.on('data', (part) => (text += part))
      answer.on('end', () => done({ status: answer.statusCode, text: text.trim() }))
      answer.on('error', fail)
    })
    sent.on('error', fail)
    sent.end(body)
  })
}

async function pass(message) {
  const id = message?.id
  const fail = (text) => id !== undefined && deny(id, text)
  if (isInChat()) return fail(IN_CHAT)
  const server = await findServer()
  if (!server) return fail(AWAY)
  if (!server.token) return fail(SHUT_OUT)
  const body = JSON.stringify(message)
  if (message?.method === 'initialize') greeting = body
  try {
    if (!(await isOurs(server))) return fail(AWAY)
    let answer = await post(server, body)
    if (answer.status === 404 && session) {
      // the server has restarted and no longer knows the session
      session = undefined
      if (greeting && greeting !== body) await post(server, greeting)
      answer = await post(server, body)
    }
    // the error of a refused request lacks its id: add it, or the client would wait forever
    if (answer.status >= 400) fail(JSON.parse(answer.text).error.message)
    else if (answer.text) process.stdout.write(answer.text + '\n')
  } catch (error) {
    fail("Mirelo isn't reachable: " + error.message)
  }
}

async function leave() {
  const server = session && (await findServer())
  if (server?.token && (await isOurs(server).catch(() => false)))
    await post(server, '', 'DELETE').catch(() => {})
}

/** The id of the running request, and those of waiting requests that the client has cancelled. */
let current
const cancelled = new Set()

/** Parses a line and returns the function that handles it after all earlier lines. */
function take(line) {
  let message
  try {
    message = JSON.parse(line)
  } catch {
    return () => deny(null, 'Parse error', -32700)
  }
  if (message?.method !== 'notifications/cancelled')
    return () => {
      current = message?.id
      if (current === undefined || !cancelled.delete(current)) return pass(message)
    }
  // handle it now: after the request that it cancels it would come too late
  const id = message.params?.requestId
  if (id === current) void pass(message)
  else cancelled.add(id)
}

process.stdout.on('error', () => process.exit())
let last = Promise.resolve()
createInterface({ input: process.stdin })
  .on('line', (line) => {
    if (line.trim()) last = last.then(take(line))
  })
  .on('close', () => {
    // find out whether the agent was killed: then writing fails and ends this program; JSON allows spaces
    setInterval(() => process.stdout.write(' '), 1000).unref()
    last.then(leave)
  })
`
