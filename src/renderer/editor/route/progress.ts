import { useSyncExternalStore } from 'react'

/** How far the opening of this page's file is, from 0 to 1. Between its steps it creeps, so that it never stands. */

const TICK_MS = 100
/** Share of the rest that one tick covers. */
const CREEP = 0.06

let value = 0
let ceiling = 0.05
let timer: ReturnType<typeof setInterval> | undefined
const listeners = new Set<() => void>()

const show = (next: number) => {
  value = next
  for (const listener of [...listeners]) listener()
}

export function setOpenProgress(next: number, upTo: number): void {
  ceiling = upTo
  show(next)
}

const [FROM, TO] = [0.3, 0.7]
/** A shared file's copy comes down between the first step and the reading. */
export function downloadProgress(received: number, total: number | null): void {
  // without a length the bar nears the end ever more slowly: half way after 4 MB
  const part = total ? Math.min(1, received / total) : received / (received + 4_000_000)
  setOpenProgress(FROM + part * (TO - FROM), TO)
}

function subscribe(listener: () => void): () => void {
  listeners.add(listener)
  timer ??= setInterval(() => {
    if (value < ceiling) show(value + (ceiling - value) * CREEP)
  }, TICK_MS)
  return () => {
    listeners.delete(listener)
    if (listeners.size > 0) return
    clearInterval(timer)
    timer = undefined
  }
}

export const useOpenProgress = (): number => useSyncExternalStore(subscribe, () => value)
