import { useEffect, useState } from 'react'

/**
 * Animates changes of layer names, for example when an agent renames many layers. The new name replaces the old one
 * character by character.
 */

const MS_PER_CHARACTER = 18
const MAX_DURATION_MS = 600

interface RenameAnimation {
  from: string
  to: string
  start: number
}

const runningAnimations = new Map<string, RenameAnimation>()
const animationListeners = new Set<() => void>()
const NONE: ReadonlyMap<string, string> = new Map()

/** Returns the text to show `elapsedMs` after the start of the animation. Null once the new name is complete. */
export function animatedTextAt(from: string, to: string, elapsedMs: number): string | null {
  const whole = Math.min(MAX_DURATION_MS, Math.max(from.length, to.length) * MS_PER_CHARACTER)
  if (elapsedMs >= whole) return null
  const letters = [...to]
  const written = Math.floor((letters.length * elapsedMs) / whole)
  return letters.slice(0, written).join('') + [...from].slice(written).join('')
}

export function animateRename(id: string, from: string, to: string): void {
  if (from === to) return
  runningAnimations.set(id, { from, to, start: performance.now() })
  for (const start of animationListeners) start()
}

export function clearRenameAnimations(): void {
  runningAnimations.clear()
  for (const start of animationListeners) start()
}

/** Returns the texts to show instead of the layers' names while their renaming is being animated, by layer id. */
export function useAnimatedLayerNames(): ReadonlyMap<string, string> {
  const [texts, setTexts] = useState(NONE)
  useEffect(() => {
    let frame = 0
    const draw = () => {
      frame = 0
      const now = performance.now()
      const next = new Map<string, string>()
      for (const [id, { from, to, start }] of runningAnimations) {
        const text = animatedTextAt(from, to, now - start)
        if (text === null) runningAnimations.delete(id)
        else next.set(id, text)
      }
      setTexts(next.size > 0 ? next : NONE)
      if (next.size > 0) schedule()
    }
    const schedule = () => {
      frame ||= requestAnimationFrame(draw)
    }
    animationListeners.add(schedule)
    if (runningAnimations.size > 0) schedule()
    return () => {
      animationListeners.delete(schedule)
      cancelAnimationFrame(frame)
    }
  }, [])
  return texts
}
