import type { EditorBridge } from '../../shared/bridge.ts'
import type { Locale } from '../../shared/i18n/index.ts'
import type { SpellingReply, SpellingRequest } from '../workers/spelling.ts'
import { startWorker } from '../workers/start-worker.ts'

/** How long the dictionaries stay in memory after the last request, in ms. They take about 40 MB. */
const IDLE_MS = 120_000

/** Creates the functions that check spelling. The dictionaries are in a worker, which starts with the first request. */
export function createSpellChecker(locale: Locale): EditorBridge['spelling'] {
  const waiting = new Map<number, (answer: never) => void>()
  let worker: Worker | null = null
  let broken = false
  let last = 0
  let idle: ReturnType<typeof setTimeout> | undefined

  const end = () => {
    worker?.terminate()
    worker = null
  }
  const start = () => {
    const started = startWorker('spelling', 'Spelling', { first: locale })
    started.onmessage = ({ data: [id, answer] }: MessageEvent<SpellingReply>) => {
      waiting.get(id)?.(answer as never)
      waiting.delete(id)
    }
    started.onerror = ({ message }) => {
      console.error('spelling:', message)
      broken = true
      end()
      for (const answer of waiting.values()) answer([] as never)
      waiting.clear()
    }
    return started
  }
  const ask = <T>(asked: SpellingRequest[1]) => {
    if (broken) return Promise.resolve([] as T[])
    clearTimeout(idle)
    idle = setTimeout(end, IDLE_MS)
    worker ??= start()
    worker.postMessage([++last, asked] satisfies SpellingRequest)
    return new Promise<T[]>((answer) => waiting.set(last, answer))
  }
  return {
    misspelled: (words) => ask<boolean>(Array.isArray(words) ? words : []),
    suggest: (word) => ask<string>(`${word}`),
  }
}
