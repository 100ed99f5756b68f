import {
  cleanRef,
  type PersonalLists,
  type PluginRef,
  ran,
  refsIn,
  withSaved,
} from '../../shared/plugins/ref.ts'
import { Emitter } from '../../shared/store/emitter.ts'
import { type PluginsRepository, StoreError, type StoreRepositories } from '../../shared/store/index.ts'
import { unavailable } from '../services.ts'

interface RecordKeeper {
  /** Null when there is none. */
  load(): Promise<unknown>
  save(record: unknown): Promise<void>
}

function needRef(value: unknown): PluginRef {
  const ref = cleanRef(value)
  if (typeof ref === 'string') throw new StoreError('invalid', ref)
  return ref
}

/** The plugins that somebody saved and ran lately. What organisations have is none of its business. */
export class PersonalPlugins {
  readonly events = new Emitter<{ what: 'local' }>()
  readonly #keeper: RecordKeeper
  #last: Promise<unknown> = Promise.resolve()

  constructor(keeper: RecordKeeper) {
    this.#keeper = keeper
  }

  /** Anew each time: in a browser other pages write it too. */
  async #load() {
    const found = await this.#keeper.load()
    const record = (typeof found === 'object' && found !== null ? found : {}) as Record<string, unknown>
    // with what a newer version may have put there
    return { ...record, v: 1, saved: refsIn(record.saved), recents: refsIn(record.recents) }
  }

  /** One after another, each on what the one before has left. */
  #change(change: (lists: PersonalLists) => PersonalLists): Promise<void> {
    const run = async () => {
      const old = await this.#load()
      const record = { ...old, ...change(old) }
      if (JSON.stringify(record) === JSON.stringify(old)) return
      await this.#keeper.save(record)
      this.events.emit({ what: 'local' })
    }
    const done = this.#last.then(run, run)
    this.#last = done
    return done
  }

  api(): StoreRepositories['plugins'] {
    const own: PluginsRepository = {
      local: async () => {
        const { saved, recents } = await this.#load()
        return structuredClone({ saved, recents })
      },
      setSaved: async (given, on) => {
        const ref = needRef(given)
        await this.#change((lists) => withSaved(lists, ref, on === true))
      },
      ranRecently: async (given) => {
        const ref = needRef(given)
        await this.#change((lists) => ran(lists, ref))
      },
    }
    return { ...unavailable('plugins'), ...own } as StoreRepositories['plugins']
  }
}
