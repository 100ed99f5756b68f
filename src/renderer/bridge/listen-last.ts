/**
 * Adds a listener that runs after all other listeners of the page, even if one of them stops the event. For example,
 * text fields stop all key events, but the browser would still react to the keys.
 */
export function addLastListener<K extends keyof WindowEventMap>(
  type: K,
  handler: (event: WindowEventMap[K]) => void,
  targetWindow: Window = window,
) {
  const listener = (event: WindowEventMap[K]) => handler(event)
  targetWindow.addEventListener(
    type,
    (event) => {
      // adding the listener again puts it behind all listeners that the page has added so far
      targetWindow.removeEventListener(type, listener)
      targetWindow.addEventListener(type, listener, { passive: false })
      for (const name of ['stopPropagation', 'stopImmediatePropagation'] as const) {
        const stop = event[name]
        event[name] = () => {
          stop.call(event)
          // wait, because the listener that stops the event may still prevent its default action
          queueMicrotask(() => handler(event))
        }
      }
    },
    { capture: true, passive: false },
  )
}
