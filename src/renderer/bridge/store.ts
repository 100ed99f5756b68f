import { Link } from '../../shared/link.ts'
import { STORE_PORT_MESSAGE, STORE_PORT_WANTED } from '../../shared/store/protocol.ts'
import { CLOSE } from '../../shared/store/transport.ts'
import type { Line } from './line.ts'

/** Holds the newest line to the store and gives it to the page when the page asks, then each later one. */
export function forwardStorePort(line: Line) {
  let held: { port: MessagePort; generation: number } | null = null
  let asked = false

  function handOn() {
    if (!held || !asked) return
    const { port, generation } = held
    held = null
    postMessage({ type: STORE_PORT_MESSAGE, generation }, location.origin, [port])
  }

  line.on('store', ({ token, generation }) => {
    held?.port.close()
    held = { port: openPort(token), generation }
    handOn()
  })
  addEventListener('message', (event) => {
    if (event.source !== window || event.origin !== location.origin) return
    if (event.data?.type !== STORE_PORT_WANTED) return
    asked = true
    handOn()
  })
}

/** A message port whose other end is the store's socket. */
function openPort(token: string): MessagePort {
  const link = new Link(new WebSocket(`ws://${location.host}/_store?token=${token}`))
  const { port1, port2 } = new MessageChannel()
  // byte arrays arrived in buffers of their own, so they go on without a copy
  link.listen((value, arrays) =>
    port1.postMessage(
      value,
      arrays.map((array) => array.buffer as ArrayBuffer),
    ),
  )
  link.onClose(() => {
    port1.postMessage(CLOSE)
    port1.close()
  })
  port1.onmessage = (event) => {
    if (event.data !== CLOSE) return link.post(event.data)
    link.close()
  }
  return port2
}
