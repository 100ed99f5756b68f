import type { PrototypeAction } from '../../src/shared/schema/index.ts'
import type { Layer } from '../layer.ts'
import type { Run } from './run.ts'
import type { Shown } from './shown.ts'
import type { PresentMedia } from './types.ts'

/** The videos and animated pictures of the designs on show. */
export class Media {
  constructor(readonly run: Run) {}

  act(_layer: Layer, _action: PrototypeAction) {}

  reset(_design: string) {}

  /** Layers that show other pictures than those equal to them. */
  moving(_shown: Shown): Iterable<Layer> {
    return []
  }

  get list(): PresentMedia[] {
    return []
  }
}
