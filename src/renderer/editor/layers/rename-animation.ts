import { useEffect, useState } from 'react'

/**
 * Animates new layer names, for example when an agent renames many layers. They are written over the old names
 * character by character.
 */

const PER_LETTER_MS = 18
const LONGEST_MS = 600

interface Running {
  from: string
  to: string
  start: number
}

const running = new Map<string, Running>()
const wake = new Set<() => void>()
const NONE: ReadonlyMap<string, string> = new Map()

/** Returns the text that is visible `ms` milliseconds after the start. Null once the new name is complete. */
export function renameFrame(from: string, to: string, ms: number): string | null {
  const whole = Math.min(LONGEST_MS, Math.max(from.length, to.length) * PER_LETTER_MS)
  if (ms >= whole) return null
  const letters = [...to]
  const written = Math.floor((letters.length * ms) / whole)
  return letters.slice(0, written).join('') + [...from].slice(written).join('')
}

export function animateRename(id: string, from: string, to: string): void {
  if (from === to) return
  running.set(id, { from, to, start: performance.now() })
  for (const start of wake) start()
}

export function clearRenameAnimations(): void {
  running.clear()
  for (const start of wake) start()
}

/** Returns the texts that are currently shown instead of names, by layer id. */
export function useRenameAnimations(): ReadonlyMap<string, string> {
  const [texts, setTexts] = useState(NONE)
  useEffect(() => {
    let frame = 0
    const draw = () => {
      frame = 0
      const now = performance.now()
      const next = new Map<string, string>()
      for (const [id, { from, to, start }] of running) {
        const text = renameFrame(from, to, now - start)
        if (text === null) running.delete(id)
        else next.set(id, text)
      }
      setTexts(next.size > 0 ? next : NONE)
      if (next.size > 0) schedule()
    }
    const schedule = () => {
      frame ||= requestAnimationFrame(draw)
    }
    wake.add(schedule)
    if (running.size > 0) schedule()
    return () => {
      wake.delete(schedule)
      cancelAnimationFrame(frame)
    }
  }, [])
  return texts
}
