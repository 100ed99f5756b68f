import { isHtmlResponse } from '../../shared/cloud/responses.ts'

const TIMEOUT = 10_000
/** How long to wait before a failed image request is repeated, in ms. */
const RETRY_AFTER = 60_000
const MAX_BYTES = 512 * 1024
const TYPES = ['image/png', 'image/jpeg', 'image/webp', 'image/gif']

/** Loads users' profile pictures as data URLs, so that pages don't have to request them from other servers. */
export class ProfilePictures {
  /** Pictures by URL. Null while a picture is loading, after a failure, and if it can't be used. */
  readonly #dataUrls = new Map<string, string | null>()

  constructor(
    private readonly send: (address: URL, request: RequestInit) => Promise<Response>,
    private readonly arrived: () => void,
  ) {}

  getOrLoadDataUrl(pictureUrl: string | null): string | null {
    if (pictureUrl === null || pictureUrl.startsWith('data:')) return pictureUrl
    const known = this.#dataUrls.get(pictureUrl)
    if (known !== undefined) return known
    this.#dataUrls.set(pictureUrl, null)
    this.#fetch(pictureUrl).then(
      (data) => {
        if (data === null) return
        this.#dataUrls.set(pictureUrl, data)
        this.arrived()
      },
      () => void setTimeout(() => this.#dataUrls.delete(pictureUrl), RETRY_AFTER).unref(),
    )
    return null
  }

  async #fetch(picture: string): Promise<string | null> {
    const answer = await this.send(new URL(picture), { signal: AbortSignal.timeout(TIMEOUT) })
    const type = (answer.headers.get('content-type') ?? '').split(';')[0]!.trim()
    // this is the log-in page of a public Wi-Fi network instead of the picture: try again later
    if (answer.ok && isHtmlResponse(answer)) throw new Error('a page, not a picture')
    const isFit =
      answer.ok && TYPES.includes(type) && Number(answer.headers.get('content-length')) <= MAX_BYTES
    if (!isFit) return null
    const bytes = Buffer.from(await answer.arrayBuffer())
    return bytes.length > MAX_BYTES ? null : `data:${type};base64,${bytes.toString('base64')}`
  }
}
