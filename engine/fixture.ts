import type { CanvasKit } from 'canvaskit-wasm'
import { NodeTable } from '../src/shared/document/index.ts'
import {
  decodeMessage,
  type EngineMessage,
  type EngineNodeChange,
  encodeMessage,
} from '../src/shared/schema/index.ts'
import { emptyResultOf } from './calls/empty-results.ts'
import { runCallOrEmptyResult } from './calls/run-call.ts'
import type { EngineCalls, EngineEvent } from './engine.ts'
import { EngineInstance } from './instance.ts'
import { hooks } from './parts.ts'

/**
 * An engine for tests, without a canvas. Tests call it directly, without the wrapper that pages use, and can read all
 * events that it has sent.
 */
export type TestEngine = EngineCalls & {
  it: EngineInstance
  /** Returns the events since the last call. */
  events(): EngineEvent[]
  /** A copy of the document that is only updated by the engine's change events, like the stored document. */
  table: NodeTable
}

export function testEngine(
  message: EngineMessage = blankDocument(),
  sessionID = 1,
  kit?: CanvasKit,
): TestEngine {
  const it = new EngineInstance({ sessionID, theme: 'DARK', wire: 'kiwi' }, kit)
  const events: EngineEvent[] = []
  const hear = () => {
    for (const event of it.takeEvents()) {
      events.push(event)
      if (event.type === 'DOCUMENT_CHANGED' || event.type === 'PEER_CHANGED')
        engine.table.apply(decodeMessage(event.bytes))
    }
  }
  const engine = {
    it,
    table: new NodeTable(),
    events() {
      hear()
      return events.splice(0)
    },
  } as TestEngine
  for (const [name, call] of Object.entries(hooks.calls))
    (engine as unknown as Record<string, unknown>)[name] = (...args: never[]) => {
      const run = () => (call as (...args: unknown[]) => unknown)(it, ...args)
      const answer = runCallOrEmptyResult(it, run, (status) =>
        emptyResultOf(name as keyof EngineCalls, status),
      )
      hear()
      return answer
    }
  engine.load(message)
  engine.table = NodeTable.fromMessage(decodeMessage(encodeMessage(it.encode())))
  events.length = 0
  return engine
}

export function layer(guid: string, parent: string, position: string, more: object = {}): EngineNodeChange {
  return {
    guid,
    phase: 'CREATED',
    type: 'ROUNDED_RECTANGLE',
    name: guid,
    parentIndex: { guid: parent, position },
    size: { x: 100, y: 100 },
    transform: { m00: 1, m01: 0, m02: 0, m10: 0, m11: 1, m12: 0 },
    ...more,
  } as EngineNodeChange
}

export function documentOf(...layers: EngineNodeChange[]): EngineMessage {
  return {
    type: 'NODE_CHANGES',
    sessionID: 0,
    nodeChanges: [
      { guid: '0:0', phase: 'CREATED', type: 'DOCUMENT', name: 'Document' },
      page('0:1', 'Page 1', '!'),
      { ...page('0:2', 'Internal Only Canvas', '~'), internalOnly: true, visible: false },
      ...layers,
    ],
  }
}

export function page(guid: string, name: string, position: string): EngineNodeChange {
  return { guid, phase: 'CREATED', type: 'CANVAS', name, parentIndex: { guid: '0:0', position } }
}

export function blankDocument(): EngineMessage {
  return documentOf()
}

/** Returns a random number generator that gives the same numbers in every run. */
export function random(seed: number): () => number {
  let state = seed >>> 0
  return () => {
    state = (state + 0x6d2b79f5) >>> 0
    let t = state
    t = Math.imul(t ^ (t >>> 15), t | 1)
    t ^= t + Math.imul(t ^ (t >>> 7), t | 61)
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32
  }
}
