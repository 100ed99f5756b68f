/*
 * Runs several `AudioCall` objects against each other in memory, with fake timers, microphones and
 * connections. A signal sent by one call is noted in `said` and handed straight to the call it is
 * addressed to. `updateParticipants` plays the room that reports who is in the call. The tests
 * then compare the order of signals and the log of each connection, which shows whether it was set
 * up, replaced or closed.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { AudioCall, type AudioDevices, type CallSignal } from './audio-call.ts'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

/**
 * Advancing by zero still lets pending promises continue, which is enough for an offer and its
 * answer to be exchanged.
 */
const settle = () => vi.advanceTimersByTimeAsync(0)

/** Creates participants whose signals reach each other at once. Each fake connection logs the calls of its methods. */
function createTestCall() {
  const calls = new Map<number, AudioCall>()
  const said: string[] = []
  const level = new Map<number, number>()

  function person(id: number, hasMicrophone = true) {
    const track = { enabled: true, stopped: false, stop: () => void (track.stopped = true) }
    const connections: { log: string[]; connectionState: string; onconnectionstatechange?(): void }[] = []
    const devices = {
      async microphone() {
        // A rejected request stands for a user without a microphone or one who refused access.
        if (!hasMicrophone) throw new Error('refused')
        return { getAudioTracks: () => [track], getTracks: () => [track] }
      },
      connection() {
        const log: string[] = []
        const connection = {
          log,
          connectionState: 'new',
          // `setRemoteDescription` looks this up on the object when it runs, so a handler assigned
          // later is the one that gets called.
          ontrack: (_: unknown) => {},
          addTrack: () => log.push('speaks'),
          addTransceiver: () => log.push('listens'),
          // The text names its creator, so a connection's log tells whose description was applied
          // to it.
          createOffer: async () => ({ type: 'offer', sdp: `offer of ${id}` }),
          createAnswer: async () => ({ type: 'answer', sdp: `answer of ${id}` }),
          setLocalDescription: async () => {},
          async setRemoteDescription({ sdp }: { sdp: string }) {
            log.push(sdp)
            connection.ontrack({ streams: [{}] })
            // like a browser, never finish if the connection is closed in the meantime
            await null
            if (log.includes('closed')) await new Promise(() => {})
          },
          addIceCandidate: async () => log.push('ice'),
          close: () => log.push('closed'),
        }
        connections.push(connection)
        return connection
      },
      // The level belongs to the person who is listening, not to the one who speaks.
      play: () => ({ level: () => level.get(id) ?? 0, end() {} }),
      close() {},
    } as unknown as AudioDevices
    const call = new AudioCall(devices, (to, data: CallSignal) => {
      // Noted before delivery, because the receiver may reply during `handleSignal` and the reply
      // would otherwise be listed first.
      said.push(`${id}>${to} ${data.type}`)
      calls.get(to)?.handleSignal(id, data)
    })
    calls.set(id, call)
    return { call, connections, track }
  }
  // Gives every call the same list, as if the room had reported it to all of them at once.
  const sync = (...ids: number[]) => {
    for (const [id, call] of calls) call.updateParticipants(id, ids)
  }
  return { person, said, sync, level }
}

test('lets the lower session number offer, and people without a microphone listen', async () => {
  const { person, said, sync, level } = createTestCall()
  const ann = person(1)
  const bo = person(2, false)
  await Promise.all([ann.call.join(), bo.call.join()])
  sync(1, 2)
  await settle()
  expect(said).toEqual(['1>2 offer', '2>1 answer'])
  // The fake logs `speaks` for a connection that sends a track and `listens` for one that only
  // receives.
  expect([ann.connections[0]!.log, bo.connections[0]!.log]).toEqual([
    ['speaks', 'answer of 2'],
    ['listens', 'offer of 1'],
  ])
  bo.call.setMuted(false)
  expect(bo.call.get()).toMatchObject({ muted: true, noMic: true })
  // Person 2 now hears something loud, so 1 is listed as speaking for `bo`, while `ann` still
  // hears silence.
  level.set(2, 40)
  await vi.advanceTimersByTimeAsync(200)
  expect([ann.call.get().speaking, bo.call.get().speaking]).toEqual([[], [1]])
  ann.call.leave()
  expect([ann.track.stopped, ann.call.get().inCall, bo.connections[0]!.log.at(-1)]).toEqual([
    true,
    false,
    'closed',
  ])
})

test('sends a new offer after a failure, which replaces the old connection', async () => {
  const { person, said, sync } = createTestCall()
  const ann = person(1)
  const bo = person(2)
  await Promise.all([ann.call.join(), bo.call.join()])
  sync(1, 2)
  await settle()
  // Drops the signals of the first connection, so that only those after the failure are compared.
  said.length = 0
  const [broken] = ann.connections
  // The state has to be set before the handler is called by hand, because the handler gets no
  // argument that tells it.
  broken!.connectionState = 'failed'
  broken!.onconnectionstatechange!()
  await vi.advanceTimersByTimeAsync(2000)
  expect(said).toEqual(['1>2 offer', '2>1 answer'])
  // `bo` closes the connection that the new offer replaces and keeps the second one open.
  expect(bo.connections.map(({ log }) => log.includes('closed'))).toEqual([true, false])
  sync(1)
  expect(ann.connections.at(-1)!.log.at(-1)).toBe('closed')
})

test('keeps an offer that arrives before the room reports its sender as in the call', async () => {
  const { person, said } = createTestCall()
  const ann = person(1)
  const bo = person(2)
  await bo.call.join()
  // The room hasn't listed 1 for `bo` yet, although the offer from 1 is about to arrive.
  bo.call.updateParticipants(2, [2])
  await ann.call.join()
  ann.call.updateParticipants(1, [1, 2])
  await settle()
  // A repeated list without 1 must not close the early connection. Once 1 has been listed, the
  // same list does close it, as the end of the test shows.
  bo.call.updateParticipants(2, [2])
  bo.call.updateParticipants(2, [1, 2])
  expect(said).toEqual(['1>2 offer', '2>1 answer'])
  expect(bo.connections.map(({ log }) => log.includes('closed'))).toEqual([false])
  bo.call.updateParticipants(2, [2])
  expect(bo.connections[0]!.log.at(-1)).toBe('closed')
})

test('reconnects people who left while a connection was being set up', async () => {
  const { person, said, sync } = createTestCall()
  const ann = person(1)
  const bo = person(2)
  await Promise.all([ann.call.join(), bo.call.join()])
  // Delivered directly, so that `bo` can leave after a single step, while the offer is still being
  // handled.
  bo.call.handleSignal(1, { kind: 'rtc', type: 'offer', sdp: 'offer of 1' })
  await null
  bo.call.leave()
  await settle()
  // Nothing follows `closed`, so the interrupted setup doesn't touch the connection again.
  expect(bo.connections[0]!.log).toEqual(['speaks', 'offer of 1', 'closed'])
  await bo.call.join()
  said.length = 0
  // The setup that never finished must not keep `bo` from answering a new offer after joining
  // again.
  sync(1, 2)
  await settle()
  expect(said).toEqual(['1>2 offer', '2>1 answer'])
})

test('stops a microphone that is granted only after leaving the call', async () => {
  const { call, track } = createTestCall().person(1)
  // Not awaited, so that `leave()` runs while the microphone request is still pending.
  const joining = call.join()
  call.leave()
  await joining
  expect([track.stopped, call.get().inCall]).toEqual([true, false])
  // Signals can still arrive after leaving. A goodbye from an unknown participant and an empty
  // signal must not throw.
  call.handleSignal(2, { kind: 'rtc', type: 'bye' })
  call.handleSignal(2, null)
})
