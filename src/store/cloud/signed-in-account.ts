import type { WorkspaceModel } from '../workspace/model.ts'
import type { TimeSource } from './link-host.ts'

/** How long to wait until it is known who is signed in, in ms. */
const ACCOUNT_TIMEOUT = 3000

/**
 * Stores which account is signed in on this device, and lets others wait until that is known. A store that has just
 * started doesn't know it yet.
 */
export class SignedInAccount {
  #tell = () => {}
  readonly #isTold = new Promise<void>((resolve) => {
    this.#tell = resolve
  })

  constructor(
    private readonly ws: WorkspaceModel,
    private readonly time: TimeSource,
    /** Called when another account may be signed in. */
    private readonly changed: () => void,
  ) {}

  setAccounts(...accountIds: Parameters<WorkspaceModel['setAccounts']>): void {
    this.ws.setAccounts(...accountIds)
    this.#tell()
    this.changed()
  }

  /** Resolves when it is known who is signed in, but after 3 s at the latest. */
  async waitUntilKnown(): Promise<void> {
    await Promise.race([
      this.#isTold,
      new Promise<void>((done) => void this.time.after(ACCOUNT_TIMEOUT, done)),
    ])
  }
}
