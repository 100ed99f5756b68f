const BUBBLES = { bubbles: true, cancelable: true }
/** A pointer id that no real pointer has, so that the simulated events don't interfere with the user's drags. */
const UNUSED_POINTER_ID = 2 ** 31 - 1

/** Dispatches a simulated event, or several that belong together. */
export type SimulatedEvent = () => void

/**
 * Simulates user input in the panel's fields, except for those in `doneFields`. In each field it changes the value
 * `valuesPerInput` times by dragging, by arrow keys and by typing. Fields that show "Mixed" count as separate fields,
 * because different code handles them.
 */
export function* simulateFieldInput(
  doc: Document,
  valuesPerInput: number,
  doneFields: Set<string>,
): Generator<SimulatedEvent, void> {
  for (const field of doc.querySelectorAll('[data-ds="NumericInput"]')) {
    const input = field.querySelector('input')
    if (!input) continue
    const name = `${input.ariaLabel} ${input.value === ''}`
    if (doneFields.has(name)) continue
    doneFields.add(name)
    const handle = field.querySelector('[data-ds-scrub-handle]')
    if (handle) yield* simulateDrag(handle, valuesPerInput)
    yield* simulateKeys(input, valuesPerInput, ['7', '8'])
  }
  const color = doc.querySelector('[data-paints] [data-ds="ColorInput"]')
  const swatch = color?.querySelector('button')
  const text = color?.querySelector('input')
  if (!swatch || !text || doneFields.has('color')) return
  doneFields.add('color')
  yield* simulateKeys(text, valuesPerInput, ['336699', '993366'])
  yield () => swatch.click()
  const square = doc.querySelector('.ds-square')
  if (square) yield* simulateDrag(square, valuesPerInput)
  yield () => void doc.body.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', ...BUBBLES }))
}

function* simulateDrag(handle: Element, values: number): Generator<SimulatedEvent, void> {
  const point =
    (clientX: number, ...types: string[]) =>
    () => {
      for (const type of types)
        handle.dispatchEvent(new PointerEvent(type, { ...BUBBLES, clientX, pointerId: UNUSED_POINTER_ID }))
    }
  yield point(0, 'pointerover', 'pointerdown', 'mousedown')
  for (let i = 0; i < values; i++) yield point(10 + (i % 4) * 5, 'pointermove', 'mousemove')
  yield point(10, 'pointerup', 'mouseup', 'click', 'pointerout')
}

/**
 * Number of simulated arrow key presses for each typed value. Users press arrow keys more often than they type values.
 */
const STEPS_PER_ENTRY = 4

function* simulateKeys(
  input: HTMLInputElement,
  values: number,
  typed: readonly string[],
): Generator<SimulatedEvent, void> {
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
      // call the browser's native `value` setter: React overrides the setter on the element, and ignores the `input`
      // event if its override was called
      Object.getOwnPropertyDescriptor(HTMLInputElement.prototype, 'value')?.set?.call(input, value)
      input.dispatchEvent(new Event('input', BUBBLES))
    }
    yield press('Enter')
    yield () => void input.dispatchEvent(new FocusEvent('focusout', BUBBLES))
  }
}
