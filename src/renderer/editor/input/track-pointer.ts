/**
 * Calls `move` for each movement of a pointer that is held down, until it is released. For drags that can be cancelled,
 * use `trackPointer` instead.
 */
export function trackHeldPointer(move: (event: PointerEvent) => void): void {
  const end = () => {
    window.removeEventListener('pointermove', move)
    window.removeEventListener('pointerup', end)
    window.removeEventListener('pointercancel', end)
  }
  window.addEventListener('pointermove', move)
  window.addEventListener('pointerup', end)
  window.addEventListener('pointercancel', end)
}
