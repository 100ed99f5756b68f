import { isPage } from '../../shared/cloud/answers.ts'

const TIMEOUT = 10_000
/** A picture that didn't come is asked for again after this, in ms. */
const AGAIN = 60_000
const LARGEST = 512 * 1024
const TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif']

/** People's pictures as data addresses: pages ask no other server for them. */
export class Pictures {
  /** Null while one is on its way, and for a while after a failure. */
  readonly #known = new Map<string, string | null>()

  constructor(
    private readonly send: (address: URL, request: RequestInit) => Promise<Response>,
    private readonly arrived: () => void,
  ) {}

  view(picture: string | null): string | null {
    if (picture === null || picture.startsWith('data:')) return picture
    const known = this.#known.get(picture)
    if (known !== undefined) return known
    this.#known.set(picture, null)
    this.#fetch(picture).then(
      (data) => {
        if (data === null) return
        this.#known.set(picture, data)
        this.arrived()
      },
      () => void setTimeout(() => this.#known.delete(picture), AGAIN).unref(),
    )
    return null
  }

  async #fetch(picture: string): Promise<string | null> {
    const answer = await this.send(new URL(picture), { signal: AbortSignal.timeout(TIMEOUT) })
    const type = (answer.headers.get('content-type') ?? '').split(';')[0]!.trim()
    // the page of a network that one has to log in to: the picture may come later
    if (answer.ok && isPage(answer)) throw new Error('a page, not a picture')
    const isFit = answer.ok && TYPES.includes(type) && Number(answer.headers.get('content-length')) <= LARGEST
    if (!isFit) return null
    const bytes = Buffer.from(await answer.arrayBuffer())
    return bytes.length > LARGEST ? null : `data:${type};base64,${bytes.toString('base64')}`
  }
}
