import type { SessionBlock } from '../../files/state.ts'
import type { Log } from '../../log.ts'
import type { Time } from '../link-host.ts'
import type { CloudLinks } from '../links.ts'

export interface NumbersHost {
  numbersOf(fileKey: string): Promise<{ left: number; used: number }>
  takeNumbers(fileKey: string, block: SessionBlock): Promise<void>
  /** The highest session number that the document's layers have of a computer. */
  highest(fileKey: string, ordinal: number): Promise<number>
  /** This computer's number where no file gave it another. */
  ordinal(): number
  time: Time
  log: Log
}

/** Below so many the next block is asked for: an offline day opens a file less often. */
const FEW = 256
/** ms that opening a file waits for its numbers. */
const PATIENCE = 3000

/** Session numbers of shared files: the ids of new layers are made of them, and no two computers may make the same. */
export class LayerNumbers {
  readonly #asking = new Map<string, Promise<void>>()

  constructor(
    private readonly links: CloudLinks,
    private readonly host: NumbersHost,
  ) {}

  /** Before a file is opened for editing for the first time here; nobody waits long for a network. */
  async awaited(fileKey: string): Promise<void> {
    const { links, host } = this
    if (!links.signedIn || !links.record(fileKey)) return
    if ((await host.numbersOf(fileKey)).left > 0) return
    await Promise.race([
      this.ensure(fileKey),
      new Promise<void>((done) => void host.time.after(PATIENCE, done)),
    ])
  }

  /** Offline the computer's own numbers have to do. */
  ensure(fileKey: string): Promise<void> {
    let asking = this.#asking.get(fileKey)
    if (!asking) {
      asking = this.#ensure(fileKey)
        .catch((error) => this.host.log('warn', `${fileKey}: no numbers for new layers came`, error))
        .finally(() => this.#asking.delete(fileKey))
      this.#asking.set(fileKey, asking)
    }
    return asking
  }

  async #ensure(fileKey: string): Promise<void> {
    const { links, host } = this
    // a computer that the service doesn't know yet is refused, and its own number may be another new one's as well
    await links.introduced
    const record = links.record(fileKey)
    if (!record || record.role === 'viewer' || !links.signedIn || links.isGuest) return
    const { left, used } = await host.numbersOf(fileKey)
    if (left >= FEW) return
    const params = { key: record.key }
    const ask = (after: number) => links.client.call('POST /files/:key/ids', { params, body: { after } })
    let given = await ask(used)
    if (given.ordinal !== host.ordinal()) {
      // somebody had this number before: layers of theirs may be in the document
      const highest = await host.highest(fileKey, given.ordinal)
      if (highest >= given.start) given = await ask(highest)
    }
    const { ordinal, start, end } = given
    await host.takeNumbers(fileKey, { ordinal, next: start, end })
  }
}
