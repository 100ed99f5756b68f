import type { Draft } from '../../../shared/cloud/records.ts'
import { StoreError } from '../../../shared/store/index.ts'
import { parseHlc } from '../../clock.ts'
import type { PersonalHost } from '../../hosts/personal.ts'
import type { SerialQueue } from '../../queue.ts'
import type { Copies } from '../copies/copies.ts'
import type { LinkRecord } from '../link-record.ts'
import type { CloudLinks } from '../links.ts'
import { sha1Of } from '../schemas.ts'
import { type DraftPlace, placeOf } from './place.ts'

/** Digits that name whose copy of which file it was. */
const NAME_LENGTH = 20
const BASE = /^([0-9a-f]{20})_(\d+)-/

/** What the key of a draft begins with that a copy becomes: how far the copy goes is part of it. */
export async function twinBase(
  uid: string,
  { key, since }: Pick<LinkRecord, 'key' | 'since'>,
): Promise<string> {
  const name = await sha1Of(new TextEncoder().encode(`${uid} ${key}`))
  return `${name.slice(0, NAME_LENGTH)}_${since}`
}

/** The draft that another computer made of the same copy, or of one that goes further. Of two the older one counts. */
export function twinOf(key: string, drafts: readonly Draft[]): Draft | null {
  const [, name, since] = BASE.exec(key) ?? []
  const own = drafts.find((draft) => draft.key === key)
  const isOlder = ({ key: other, createdAt }: Draft) =>
    !own || createdAt < own.createdAt || (createdAt === own.createdAt && other < key)
  const isTwin = (draft: Draft) => {
    const [, otherName, otherSince] = BASE.exec(draft.key) ?? []
    return draft.key !== key && otherName === name && Number(otherSince) >= Number(since)
  }
  return (name && drafts.find((draft) => isTwin(draft) && isOlder(draft))) || null
}

/**
 * A person may have somebody's file on several computers when their access to it ends. Of copies in which they didn't draw
 * one draft is enough: the first computer makes it, and the others take it over.
 */
export class Twins {
  constructor(
    private readonly host: PersonalHost,
    private readonly links: CloudLinks,
    private readonly copies: Copies,
    /** Where a file's document comes and goes one after the other. */
    private readonly lineOf: (fileKey: string) => SerialQueue,
    /** The draft may be here in a moment. */
    private readonly lookAgain: () => void,
  ) {}

  /** What marks a copy in which nobody drew, when it is about to leave the room of somebody's file. */
  async mark(fileKey: string, uid: string, record: LinkRecord): Promise<Partial<DraftPlace>> {
    const { host, links } = this
    // first: what is drawn from now on is beyond it
    const spare = await host.headSeq(fileKey).catch(() => null)
    if (spare === null || record.role === 'owner') return {}
    if (await links.holdsWork(fileKey, true).catch(() => true)) return {}
    return { key: links.newRoomKey(await twinBase(uid, record)), spare }
  }

  /** Whether nobody drew in such a copy since it was left behind, named it or threw it away. */
  async isSpare(fileKey: string): Promise<boolean> {
    const { host } = this
    const meta = host.getMeta(fileKey)
    const spare = meta && placeOf(meta)?.spare
    if (!meta || spare == null || host.trashedAt(meta) !== null) return false
    const changedAt = (field: 'name' | 'cloud') => parseHlc(meta._clk[field] ?? '')?.ms ?? 0
    return changedAt('name') <= changedAt('cloud') && (await host.headSeq(fileKey)) === spare
  }

  /** The key of the draft that another computer made already. One that somebody works in here stays beside the copy. */
  async find(key: string): Promise<string | null> {
    const list = await this.links.client.call('GET /me/drafts', {}).catch(() => null)
    const twin = list && twinOf(key, list.drafts)
    return twin && this.links.copyOf(twin.key) === null ? twin.key : null
  }

  /** Both computers were there when the access ended, and the other one was faster. */
  async giveWay(key: string): Promise<never> {
    await this.#giveBack(key)
    this.lookAgain()
    throw new StoreError('conflict', 'another computer makes this draft')
  }

  /** A draft without content needn't be listed anywhere. */
  async #giveBack(key: string): Promise<void> {
    const asked = { params: { key }, query: { empty: '1' } } as const
    await this.links.client.call('DELETE /files/:key', asked).catch(() => {})
  }

  /** A copy becomes the draft that is there already. False while it is open, or that is on its way. */
  async takeOver(fileKey: string, place: DraftPlace, key: string): Promise<boolean> {
    const { host, links, copies } = this
    if (host.isOpen(fileKey)) return false
    // it opens while the draft comes, and stays then
    const inPlace = (fill: () => Promise<void>) =>
      this.lineOf(fileKey).run(async () => {
        const isFree = !host.isOpen(fileKey) && (await this.isSpare(fileKey))
        if (!isFree || links.copyOf(key) !== null) throw new StoreError('conflict', 'somebody works in it')
        await fill()
        await host.patchMeta(fileKey, { cloud: { uid: place.uid, key } })
      })
    try {
      await copies.linkInto(fileKey, key, undefined, inPlace)
    } catch (error) {
      host.log('info', `cloud: ${fileKey} didn't become the draft that another computer made`, error)
      this.lookAgain()
      return false
    }
    if (place.key) await this.#giveBack(place.key)
    // the list has named it before
    this.lookAgain()
    return true
  }
}
