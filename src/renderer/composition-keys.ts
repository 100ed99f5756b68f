/**
 * Keeps key presses that belong to an input method from reaching the page. While the user composes a character, Enter
 * accepts a suggestion, Escape rejects it and arrows choose one. They mustn't also close a field or a dialog. Call this
 * once for each page.
 */
export function suppressImeKeyEvents(target: EventTarget = window): void {
  const keep = (event: Event) => {
    const { isComposing, keyCode, key } = event as KeyboardEvent
    // some browsers end the composition before this event. Only the key code 229 then shows that the input method has
    // used the key
    const isMethods = isComposing || keyCode === 229
    if (isMethods && /^(Enter|Escape|Tab|Arrow.+)$/.test(key)) event.stopImmediatePropagation()
  }
  target.addEventListener('keydown', keep, true)
}
