/** With the primary modifier these stay the page's and its text fields' own. */
const EDITING = /^([acvxyz]|arrow.+|backspace|delete|home|end|insert|enter|control|meta|shift|alt)$/i

/** Whether a browser would act on the key: print, search, zoom, go back, open a tab of its own. */
export function isBrowserKey(event: KeyboardEvent): boolean {
  if (event.getModifierState('AltGraph')) return false
  if (/^F\d+$/.test(event.key)) return true
  if (event.altKey && /^(ArrowLeft|ArrowRight|Home)$/.test(event.key)) return true
  return (event.ctrlKey || event.metaKey) && !EDITING.test(event.key)
}
