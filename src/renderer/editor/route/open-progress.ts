import { useSyncExternalStore } from 'react'

/**
 * The progress of opening this page's file, from 0 to 1. Between two steps it keeps growing slowly, so that it never
 * seems to be stuck.
 */

const TICK_MS = 100
/** In each tick, the progress grows by this fraction of the distance to the next step. */
const ADVANCE_SHARE = 0.06

let value = 0
let ceiling = 0.05
let timer: ReturnType<typeof setInterval> | undefined
const listeners = new Set<() => void>()

const setProgress = (next: number) => {
  value = next
  for (const listener of [...listeners]) listener()
}

/** Sets the progress to `next`. Until the next call it grows slowly towards `nextStep`. */
export function setOpenProgress(next: number, nextStep: number): void {
  ceiling = nextStep
  setProgress(next)
}

const [FROM, TO] = [0.3, 0.7]
/** Sets the progress while a shared file is being downloaded. */
export function setDownloadProgress(receivedBytes: number, totalBytes: number | null): void {
  // if the size is unknown, the bar grows ever more slowly and reaches the middle after 4 MB
  const part = totalBytes
    ? Math.min(1, receivedBytes / totalBytes)
    : receivedBytes / (receivedBytes + 4_000_000)
  setOpenProgress(FROM + part * (TO - FROM), TO)
}

function subscribeAndAnimate(listener: () => void): () => void {
  listeners.add(listener)
  timer ??= setInterval(() => {
    if (value < ceiling) setProgress(value + (ceiling - value) * ADVANCE_SHARE)
  }, TICK_MS)
  return () => {
    listeners.delete(listener)
    if (listeners.size > 0) return
    clearInterval(timer)
    timer = undefined
  }
}

export const useOpenProgress = (): number => useSyncExternalStore(subscribeAndAnimate, () => value)
