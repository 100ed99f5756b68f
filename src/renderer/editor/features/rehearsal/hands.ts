const BUBBLES = { bubbles: true, cancelable: true }
/** No pointer of a computer has this number: the real ones go on undisturbed. */
const NO_POINTER = 2 ** 31 - 1

/** One event, or a few that come together. */
export type Act = () => void

/**
 * What hands do to the panel's fields, save those in `had`; each gets `values` by every way. Where layers differ, a field
 * is another one: its hands go by each layer's own value.
 */
export function* actsOn(doc: Document, values: number, had: Set<string>): Generator<Act, void> {
  for (const field of doc.querySelectorAll('[data-ds="NumericInput"]')) {
    const input = field.querySelector('input')
    if (!input) continue
    const name = `${input.ariaLabel} ${input.value === ''}`
    if (had.has(name)) continue
    had.add(name)
    const handle = field.querySelector('[data-ds-scrub-handle]')
    if (handle) yield* drag(handle, values)
    yield* keys(input, values, ['7', '8'])
  }
  const color = doc.querySelector('[data-paints] [data-ds="ColorInput"]')
  const swatch = color?.querySelector('button')
  const text = color?.querySelector('input')
  if (!swatch || !text || had.has('color')) return
  had.add('color')
  yield* keys(text, values, ['336699', '993366'])
  yield () => swatch.click()
  const square = doc.querySelector('.ds-square')
  if (square) yield* drag(square, values)
  yield () => void doc.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', ...BUBBLES }))
}

function* drag(handle: Element, values: number): Generator<Act, void> {
  const point =
    (clientX: number, ...types: string[]) =>
    () => {
      for (const type of types)
        handle.dispatchEvent(new PointerEvent(type, { ...BUBBLES, clientX, pointerId: NO_POINTER }))
    }
  yield point(0, 'pointerover', 'pointerdown', 'mousedown')
  for (let i = 0; i < values; i++) yield point(10 + (i % 4) * 5, 'pointermove', 'mousemove')
  yield point(10, 'pointerup', 'mouseup', 'click', 'pointerout')
}

/** Steps are many, entered values few. */
const STEPS_PER_ENTRY = 4

function* keys(input: HTMLInputElement, values: number, typed: readonly string[]): Generator<Act, void> {
  const press = (key: string) => () => {
    for (const type of ['keydown', 'keyup']) input.dispatchEvent(new KeyboardEvent(type, { key, ...BUBBLES }))
  }
  yield () => void input.dispatchEvent(new FocusEvent('focusin', BUBBLES))
  for (let i = 0; i < values; i++) yield press(i % 3 ? 'ArrowUp' : 'ArrowDown')
  yield () => void input.dispatchEvent(new FocusEvent('focusout', BUBBLES))
  for (let i = 0; i < values; i += STEPS_PER_ENTRY) {
    yield () => void input.dispatchEvent(new FocusEvent('focusin', BUBBLES))
    yield () => {
      const value = typed[(i / STEPS_PER_ENTRY) % typed.length]
      // past React, which overhears what scripts set
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(input, value)
      input.dispatchEvent(new Event('input', BUBBLES))
    }
    yield press('Enter')
    yield () => void input.dispatchEvent(new FocusEvent('focusout', BUBBLES))
  }
}
