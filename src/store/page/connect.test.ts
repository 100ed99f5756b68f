/*
 * Runs connectStore against a fake window whose message listener the test captures, so that it can
 * hand over ports itself. Closing the other end of a port then acts as a lost connection, and the
 * number of posted requests shows whether a new one was wanted.
 */
import { afterEach, expect, test, vi } from 'vitest'
import { STORE_PORT_MESSAGE, STORE_PORT_WANTED } from '../../shared/store/index.ts'
import { connectStore } from './connect.ts'

afterEach(() => vi.useRealTimers())

test('requests a new connection after a lost one, unless a restarted store has already provided it', async () => {
  // setImmediate stays real, because closed() relies on it to let the port's close event arrive.
  vi.useFakeTimers({ toFake: ['setTimeout'] })
  const asked = vi.fn()
  let receive = (_: unknown) => {}
  const page = {
    location: { origin: 'app' },
    addEventListener: (_: string, listener: typeof receive) => (receive = listener),
    postMessage: asked,
  }
  const client = connectStore({ onError: () => {} }, page as unknown as Window)
  const give = (generation: number) => {
    const { port1, port2 } = new MessageChannel()
    receive({ source: page, origin: 'app', data: { type: STORE_PORT_MESSAGE, generation }, ports: [port1] })
    return port2
  }
  const closed = () => new Promise((resolve) => setImmediate(() => setImmediate(resolve)))
  expect(asked).toHaveBeenCalledTimes(1)
  expect(asked).toHaveBeenCalledWith({ type: STORE_PORT_WANTED }, 'app')

  give(1).close()
  await closed()
  const second = give(2)
  // The first port's timer fires here, but a newer port has been counted since, so it doesn't ask.
  vi.advanceTimersByTime(60_000)
  expect(asked).toHaveBeenCalledTimes(1)

  second.close()
  await closed()
  vi.advanceTimersByTime(60_000)
  expect(asked).toHaveBeenCalledTimes(2)
  client.close()
})
