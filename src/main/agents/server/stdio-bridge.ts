/**
 * Returns the text of the bridge script. Its first line contains the path of the Node.js that runs this application, so
 * that users don't have to install another one.
 */
export function stdioBridge(node = process.execPath): string {
  const start = /\s/.test(node) ? `#!/usr/bin/env -S "${node}"` : `#!${node}`
  return `${start}\n${SOURCE}`
}

/**
 * A separate program for agents that can only start a command. It passes each line of its input to the server, and
 * writes the responses to its output.
 */
const SOURCE = String.raw`// Written by Mirelo at each start. Agents that can only start a command reach the open file through it.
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

/** Connected programs give the name under which their own token is found. */
const [discovery = fileURLToPath(new URL('server.json', import.meta.url)), name] = process.argv.slice(2)
const say = (value) => process.stdout.write(JSON.stringify(value) + '\n')
const deny = (id, message, code = -32000) => say({ jsonrpc: '2.0', id, error: { code, message } })

/** Port and tokens may be others than a moment ago. */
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
 * Some programs start the servers of the person's own settings in our chats too. There the chat's own server asks the
 * owner what this one doesn't.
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
/** The file that the session works on, and how the client introduced itself: a new session goes on from there. */
let file
let greeting

/**
 * Whoever listens where the application did before it crashed must not get a token, and by now another program may have
 * its number: the server shows that it knows the token before we say it.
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
      // the application has started anew
      session = undefined
      if (greeting && greeting !== body) await post(server, greeting)
      answer = await post(server, body)
    }
    // a refused request has no id there, and its client would wait for ever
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

/** The request that runs, and those that the client gave up before their turn came. */
let current
const cancelled = new Set()

/** What is to be done when the line's turn comes. */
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
  // behind the call that it ends it would come too late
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
    // an agent that was killed reads no more, which only writing tells; JSON allows blanks
    setInterval(() => process.stdout.write(' '), 1000).unref()
    last.then(leave)
  })
`
