/**
 * Hands every move of a pointer that is down already to `move`, until it is let go or taken away. For what may just stop
 * where it is; whatever can be given up follows the pointer by `layers/follow-pointer.ts`.
 */
export function track(move: (event: PointerEvent) => void): void {
  const end = () => {
    window.removeEventListener('pointermove', move)
    window.removeEventListener('pointerup', end)
    window.removeEventListener('pointercancel', end)
  }
  window.addEventListener('pointermove', move)
  window.addEventListener('pointerup', end)
  window.addEventListener('pointercancel', end)
}
