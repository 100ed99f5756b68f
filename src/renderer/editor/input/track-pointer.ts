/**
 * Calls `onMove` for each movement of a pointer that is held down, until it is released. For drags that can be
 * cancelled, use `trackPointer` instead.
 */
export function trackHeldPointer(onMove: (event: PointerEvent) => void): void {
  const end = () => {
    window.removeEventListener('pointermove', onMove)
    window.removeEventListener('pointerup', end)
    window.removeEventListener('pointercancel', end)
  }
  window.addEventListener('pointermove', onMove)
  window.addEventListener('pointerup', end)
  window.addEventListener('pointercancel', end)
}
