/*
 * Recognizes text fields by a layer's `prototypeTextInput`. Presses, keys and moves between fields
 * are reported as not handled, typing gives an empty string, and no field is current, whatever the
 * arguments.
 */
import type { Layer, Vector } from '../layer.ts'
import type { Run } from './run.ts'
import type { PresentField } from './types.ts'

/** The text fields of a prototype. */
export class Fields {
  constructor(readonly run: Run) {}

  isField(layer: Layer): boolean {
    return !!layer.get('prototypeTextInput')
  }

  press(_layers: readonly Layer[], _at: Vector): boolean {
    return false
  }

  key(_code: number): boolean {
    return false
  }

  next(_by: 1 | -1): boolean {
    return false
  }

  type(_text: string, _from: number, _to: number, _composing: boolean): string {
    return ''
  }

  get current(): PresentField | null {
    return null
  }
}
