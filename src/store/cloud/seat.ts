import type { WorkspaceModel } from '../workspace/model.ts'
import type { Time } from './link-host.ts'

/** ms that somebody's file waits to hear who is here. */
const PATIENCE = 3000

/** Who sits at this computer. A store that has just started hears of it only then. */
export class Seat {
  #tell = () => {}
  readonly #isTold = new Promise<void>((resolve) => {
    this.#tell = resolve
  })

  constructor(
    private readonly ws: WorkspaceModel,
    private readonly time: Time,
    /** Somebody else may sit here now. */
    private readonly changed: () => void,
  ) {}

  take(...people: Parameters<WorkspaceModel['seat']>): void {
    this.ws.seat(...people)
    this.#tell()
    this.changed()
  }

  /** Resolves once it was said who is here. */
  async told(): Promise<void> {
    await Promise.race([this.#isTold, new Promise<void>((done) => void this.time.after(PATIENCE, done))])
  }
}
