import type { BridgeStart, MessageFromBridge, MessageToBridge } from '../../shared/page-messages.ts'
import { SocketChannel } from '../../shared/socket-channel.ts'

type Kind = MessageToBridge['t']
type Message<K extends Kind> = Extract<MessageToBridge, { t: K }>

/** The WebSocket connection of a page to the main process. */
export interface MainConnection {
  send(message: MessageFromBridge): void
  /**
   * Sends a call to the main process and returns its result. If the call is refused, the promise rejects with
   * "<channel>: <reason>".
   */
  request<T>(channel: string, value?: unknown): Promise<T>
  notify(channel: string, value?: unknown): void
  onPush<T>(channel: string, run: (value: T) => void): () => void
  on<K extends Kind>(kind: K, run: (message: Message<K>) => void): void
}

export function connectToMain(start: BridgeStart): MainConnection {
  const socket = new SocketChannel(new WebSocket(`ws://${location.host}/_main?token=${start.token}`))
  const waiting = new Map<number, { done: (value: never) => void; fail: (error: Error) => void }>()
  const pushes = new Map<string, Set<(value: never) => void>>()
  const kinds = new Map<Kind, (message: never) => void>()
  let calls = 0

  const connection: MainConnection = {
    send: (message) => socket.post(message),
    request(channel, value) {
      const id = ++calls
      socket.post({ t: 'call', id, channel, value } satisfies MessageFromBridge)
      return new Promise((done, fail) => waiting.set(id, { done, fail }))
    },
    notify: (channel, value) => socket.post({ t: 'note', channel, value } satisfies MessageFromBridge),
    onPush(channel, run) {
      let set = pushes.get(channel)
      if (!set) pushes.set(channel, (set = new Set()))
      // the same function may be registered twice, and each registration must be removed separately
      const own = (value: never) => run(value)
      set.add(own)
      return () => set.delete(own)
    },
    on: (kind, run) => void kinds.set(kind, run),
  }

  socket.listen((value) => {
    const message = value as MessageToBridge
    switch (message.t) {
      case 'push':
        for (const run of [...(pushes.get(message.channel) ?? [])]) callListenerSafely(run, message.value)
        break
      case 'answer':
        waiting.get(message.id)?.done(message.value as never)
        waiting.delete(message.id)
        break
      case 'refused':
        waiting.get(message.id)?.fail(Object.assign(new Error(message.reason), { code: message.code }))
        waiting.delete(message.id)
        break
      case 'ping':
        connection.send({ t: 'pong' })
        break
      default:
        kinds.get(message.t)?.(message as never)
    }
  })
  socket.onClose(() => {
    for (const call of waiting.values()) call.fail(new Error('The application has gone'))
    waiting.clear()
  })
  connection.send({ t: 'hello', change: start.storage.change, isolated: crossOriginIsolated })
  addEventListener('load', () => connection.send({ t: 'loaded', focused: document.hasFocus() }))
  return connection
}

/** Runs a listener. If it throws, the error is reported, and the other listeners still receive the message. */
function callListenerSafely(listener: (value: never) => void, value: unknown) {
  try {
    listener(value as never)
  } catch (error) {
    reportError(error)
  }
}
