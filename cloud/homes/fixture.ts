import { computer } from '../../src/store/cloud/computer.ts'
import type { newcomer } from '../testing/newcomer.ts'

type Account = Awaited<ReturnType<typeof newcomer>>
type Opened = Awaited<ReturnType<typeof computer>>

/** Somebody's computer, which loses its connection and starts again now and then. */
export class Home {
  at!: Opened
  isDown = false
  #token = ''

  constructor(
    readonly name: string,
    readonly account: Account,
    readonly origin: string,
  ) {}

  async start(folder?: string) {
    this.#token ||= await this.account.login()
    this.at = await computer(this.origin, { live: true, folder })
    this.at.net.isDown = this.isDown
    const session = { server: this.origin, token: this.#token, userId: this.account.id }
    const signing = this.at.setSession(session).then(() => this.at.drafts.sync())
    // without a connection nobody waits for the service
    if (this.isDown)
      await Promise.race([signing.catch(() => {}), new Promise((done) => setTimeout(done, 50))])
    else await signing
  }

  async startAgain() {
    await this.start(await this.at.quit())
  }

  disconnect() {
    this.isDown = true
    this.at.net.cut()
  }

  async connect() {
    this.isDown = false
    this.at.net.isDown = false
    this.at.links.hurry()
    await this.at.drafts.sync()
  }

  /** What the service calls a file. */
  keyOf(fileKey: string): string | null {
    const { cloud, space } = this.at.store.ws.files.get(fileKey) ?? {}
    const place = cloud as { key?: string } | null | undefined
    return this.at.links.record(fileKey)?.key ?? place?.key ?? space?.key ?? null
  }

  /** Opens it first: a draft's document may be in the cloud alone. */
  async layers(fileKey: string): Promise<string[]> {
    await this.at.api.files.open(fileKey, { mode: 'view' })
    return (await this.at.layers(fileKey)).sort() as string[]
  }
}
