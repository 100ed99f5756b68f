import pg from 'pg'
import { randomCharacters } from '../secrets.ts'
import { createMemoryBus, type MessageBus, type Topic } from './message-bus.ts'

const CHANNEL = 'mirelo'
/**
 * How long messages are collected before they are sent together, in ms. A query for each message would slow down all
 * other writes to the database.
 */
const COLLECT_MS = 20
/**
 * Maximum number of characters in a part of a message. The database accepts 8,000 bytes, and a character takes up to
 * three.
 */
const MAX_PART_LENGTH = 2500
/** Delay before a lost connection is opened again, in ms. */
const RETRY_MS = 1000
/** Maximum number of incomplete messages that wait for their other parts. */
const MAX_INCOMPLETE_MESSAGES = 1000

interface MessagePart {
  from: string
  topic: Topic
  /** For a message in several parts: the index of this part, the number of parts, and the message's number */
  part?: [at: number, of: number, notice: number]
  text: string
}

/**
 * Sends messages between processes through the database, on a separate connection. While this connection is
 * interrupted, messages get lost. Rooms therefore check the rights of all users again each minute.
 */
export async function openPostgresBus(databaseUrl: string): Promise<MessageBus & { stop(): Promise<void> }> {
  const here = createMemoryBus()
  const own = randomCharacters(8)
  const parts = new Map<string, string[]>()
  let waiting: MessagePart[] = []
  let count = 0
  let client: pg.Client | null = null
  let stopped = false
  let sending: NodeJS.Timeout | undefined

  function hear(payload: string) {
    const { from, topic, part, text } = JSON.parse(payload) as MessagePart
    if (from === own) return
    if (!part) return here.publish(topic, text)
    const [at, of, notice] = part
    const name = `${from} ${notice}`
    const known = parts.get(name) ?? []
    known[at] = text
    parts.set(name, known)
    if (known.filter((each) => each !== undefined).length === of) {
      parts.delete(name)
      here.publish(topic, known.join(''))
    } else if (parts.size > MAX_INCOMPLETE_MESSAGES) parts.delete(parts.keys().next().value!)
  }

  async function connect(): Promise<void> {
    const next = new pg.Client({ connectionString: databaseUrl, application_name: 'mirelo notices' })
    next.on('error', () => {})
    next.on('notification', ({ payload }) => hear(payload ?? ''))
    next.on('end', () => {
      if (client === next) client = null
      if (!stopped) setTimeout(() => stopped || connect().catch(() => {}), RETRY_MS).unref()
    })
    await next.connect()
    await next.query(`LISTEN ${CHANNEL}`)
    client = next
  }

  function send() {
    sending = undefined
    const now = waiting
    waiting = []
    if (!client || now.length === 0) return
    const calls = now.map((_, i) => `pg_notify('${CHANNEL}', $${i + 1})`)
    client
      .query(
        `SELECT ${calls.join(', ')}`,
        now.map((part) => JSON.stringify(part)),
      )
      .catch(() => {})
  }

  await connect()
  return {
    on: here.on,
    publish(topic, text) {
      here.publish(topic, text)
      const notice = ++count
      const of = Math.ceil(text.length / MAX_PART_LENGTH)
      if (of <= 1) waiting.push({ from: own, topic, text })
      else
        for (let at = 0; at < of; at++)
          waiting.push({
            from: own,
            topic,
            part: [at, of, notice],
            text: text.slice(at * MAX_PART_LENGTH, (at + 1) * MAX_PART_LENGTH),
          })
      sending ??= setTimeout(send, COLLECT_MS)
    },
    async stop() {
      clearTimeout(sending)
      send()
      stopped = true
      await client?.end()
    },
  }
}
