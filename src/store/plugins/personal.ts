import {
  addRecentPlugin,
  type PersonalLists,
  type PluginReference,
  parsePluginReferenceOrError,
  parsePluginReferences,
  withPluginSaved,
} from '../../shared/plugins/plugin-lists.ts'
import { PUBLISHED_PLUGIN_ID_PATTERN } from '../../shared/plugins/published-plugin.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import {
  type PersonalPluginsRepository,
  StoreError,
  type StoreRepositories,
} from '../../shared/store/index.ts'
import type { ServiceStorage } from '../service.ts'
import { createUnavailableRepository } from '../unavailable.ts'

type RecordKeeper = ReturnType<ServiceStorage['recordStorage']>

export function checkPluginRef(value: unknown): PluginReference {
  const ref = parsePluginReferenceOrError(value)
  if (typeof ref === 'string') throw new StoreError('invalid', ref)
  return ref
}

interface PersonalRecord extends PersonalLists {
  published: Readonly<Record<string, string>>
}
const checkPublishedIds = (value: unknown): Record<string, string> =>
  Object.fromEntries(
    Object.entries(typeof value === 'object' && value !== null ? value : {}).filter(
      ([, id]) => typeof id === 'string' && PUBLISHED_PLUGIN_ID_PATTERN.test(id),
    ),
  )

/** Stores which plugins the user has saved and recently used on this device. */
export class PersonalPlugins {
  readonly events = new Emitter<{ what: 'local' }>()
  readonly #keeper: RecordKeeper
  #last: Promise<unknown> = Promise.resolve()

  constructor(keeper: RecordKeeper) {
    this.#keeper = keeper
  }

  /** Reads the record again each time, since other pages of a browser may have changed it. */
  async #load() {
    const found = await this.#keeper.load()
    const record = (typeof found === 'object' && found !== null ? found : {}) as Record<string, unknown>
    // keep unknown fields, which a newer version of the application may have written
    return {
      ...record,
      v: 1,
      saved: parsePluginReferences(record.saved),
      recents: parsePluginReferences(record.recents),
      published: checkPublishedIds(record.published),
    }
  }

  /** Changes the record. Several changes run one after another, so that none overwrites another. */
  #changeRecord(change: (record: PersonalRecord) => Partial<PersonalRecord>, isNews = true): Promise<void> {
    const run = async () => {
      const old = await this.#load()
      const record = { ...old, ...change(old) }
      if (JSON.stringify(record) === JSON.stringify(old)) return
      await this.#keeper.save(record)
      if (isNews) this.events.emit({ what: 'local' })
    }
    const done = this.#last.then(run, run)
    this.#last = done
    return done
  }

  /**
   * Returns the id of a plugin that was published from this device before. `key` contains the organisation's id and the
   * path of the plugin's files.
   */
  async publishedPluginId(key: string): Promise<string | undefined> {
    return (await this.#load()).published[key]
  }
  /** Remembers the id that a published plugin got from the service. */
  rememberPublishedId(key: string, id: string): Promise<void> {
    return this.#changeRecord(({ published }) => ({ published: { ...published, [key]: id } }), false)
  }
  /** Forgets a plugin that was deleted from its organisation. */
  forgetDeletedPlugin(id: string): Promise<void> {
    const stays = (ref: PluginReference) => ref.source.type !== 'private' || ref.id !== id
    return this.#changeRecord(({ saved, recents, published }) => ({
      saved: saved.filter(stays),
      recents: recents.filter(stays),
      published: Object.fromEntries(Object.entries(published).filter(([, known]) => known !== id)),
    }))
  }

  createRepository(): StoreRepositories['plugins'] {
    const own: PersonalPluginsRepository = {
      local: async () => {
        const { saved, recents } = await this.#load()
        return structuredClone({ saved, recents })
      },
      setSaved: async (given, on) => {
        const ref = checkPluginRef(given)
        await this.#changeRecord((lists) => withPluginSaved(lists, ref, on === true))
      },
      ranRecently: async (given) => {
        const ref = checkPluginRef(given)
        await this.#changeRecord((lists) => addRecentPlugin(lists, ref))
      },
    }
    return { ...createUnavailableRepository('plugins'), ...own } as StoreRepositories['plugins']
  }
}
