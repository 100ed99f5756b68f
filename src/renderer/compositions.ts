/**
 * While an input method composes letters, Enter takes its suggestion, Escape refuses it and arrows choose one: no field
 * ends by them, and nothing around it. Once for each page.
 */
export function keepCompositions(win: EventTarget = window): void {
  const keep = (event: Event) => {
    const { isComposing, keyCode, key } = event as KeyboardEvent
    // some browsers end the composition first, and tell by the code alone whose key it is
    const isMethods = isComposing || keyCode === 229
    if (isMethods && /^(Enter|Escape|Tab|Arrow.+)$/.test(key)) event.stopImmediatePropagation()
  }
  win.addEventListener('keydown', keep, true)
}
