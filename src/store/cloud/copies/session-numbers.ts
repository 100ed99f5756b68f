import type { SessionBlock } from '../../files/file-state.ts'
import type { Log } from '../../log.ts'
import type { TimeSource } from '../link-host.ts'
import type { CloudLinks } from '../links.ts'

export interface NumbersHost {
  /**
   * Returns how many reserved session numbers this device has left, and the highest number that it has used together
   * with its usual device number.
   */
  numbersOf(fileKey: string): Promise<{ left: number; used: number }>
  /** Stores the range of session numbers that the service has reserved. */
  takeNumbers(fileKey: string, block: SessionBlock): Promise<void>
  /**
   * Returns the highest session number in the ids of a document's layers that were created on the device with the
   * number `ordinal`.
   */
  highestInDocument(fileKey: string, ordinal: number): Promise<number>
  /**
   * Returns this device's usual number, which is part of the ids of its new layers. The service may have assigned
   * another number for a single file.
   */
  deviceNumber(): number
  time: TimeSource
  log: Log
}

/**
 * When fewer session numbers than this are left, more are requested. Opening a file for editing uses one, so this many
 * last for a long time offline.
 */
const MIN_LEFT = 256
/** How long to wait for session numbers before a file opens, in ms. */
const NUMBERS_TIMEOUT = 3000

/**
 * Reserves session numbers for shared files. The ids of new layers contain such a number, so no two devices may use the
 * same ones.
 */
export class SessionNumbers {
  readonly #asking = new Map<string, Promise<void>>()

  constructor(
    private readonly links: CloudLinks,
    private readonly host: NumbersHost,
  ) {}

  /** Waits for session numbers before a file is edited on this device for the first time, but for 3 s at most. */
  async reserveIfNoneLeft(fileKey: string): Promise<void> {
    const { links, host } = this
    if (!links.signedIn || !links.record(fileKey)) return
    if ((await host.numbersOf(fileKey)).left > 0) return
    await Promise.race([
      this.reserveIfFewLeft(fileKey),
      new Promise<void>((done) => void host.time.after(NUMBERS_TIMEOUT, done)),
    ])
  }

  /**
   * Requests more session numbers if few are left. If the request fails, the device can continue with numbers that
   * aren't reserved.
   */
  reserveIfFewLeft(fileKey: string): Promise<void> {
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
    // The device must be registered first. Otherwise the service refuses the request, and another new device may still
    // have the same number.
    await links.deviceRegistered
    const record = links.record(fileKey)
    if (!record || record.role === 'viewer' || !links.signedIn || links.isGuest) return
    const { left, used } = await host.numbersOf(fileKey)
    if (left >= MIN_LEFT) return
    const params = { key: record.key }
    const ask = (after: number) => links.client.call('POST /files/:key/ids', { params, body: { after } })
    let given = await ask(used)
    if (given.ordinal !== host.deviceNumber()) {
      // another device had this number before, so continue after the ids of its layers
      const highest = await host.highestInDocument(fileKey, given.ordinal)
      if (highest >= given.start) given = await ask(highest)
    }
    const { ordinal, start, end } = given
    await host.takeNumbers(fileKey, { ordinal, next: start, end })
  }
}
