/**
 * Listens to an event of the window when everybody in the page has had it, also when a listener stopped
 * it on its way: text fields stop all keys at themselves, and the browser would act on them.
 */
export function afterPage<K extends keyof WindowEventMap>(
  type: K,
  run: (event: WindowEventMap[K]) => void,
  page: Window = window,
) {
  const listener = (event: WindowEventMap[K]) => run(event)
  page.addEventListener(
    type,
    (event) => {
      // added anew, it stands behind all listeners that the page has added by now
      page.removeEventListener(type, listener)
      page.addEventListener(type, listener, { passive: false })
      for (const name of ['stopPropagation', 'stopImmediatePropagation'] as const) {
        const stop = event[name]
        event[name] = () => {
          stop.call(event)
          // the listener that stops it may go on to prevent the default
          queueMicrotask(() => run(event))
        }
      }
    },
    { capture: true, passive: false },
  )
}
