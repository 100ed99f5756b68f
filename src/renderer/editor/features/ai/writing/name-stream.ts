import { OK, type WrittenFields } from '../../../../../../engine/index.ts'
import { EngineBusy } from '../../../agents/turns/turns.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { animateRename, clearRenameAnimations } from '../../../layers/rename-animation.ts'
import type { LayerInfo } from '../reading/layers.ts'
import type { WriteStep } from './text-stream.ts'
import type { UnfinishedNames } from './unfinished.ts'

interface Original {
  name: string
  /** Of texts. */
  autoRename?: boolean
}

/** Names that are written as soon as the model has said them. */
export class NameStream {
  /** The person went on working meanwhile: nothing more may be written. */
  foreign = false
  /** Layers that were renamed. */
  #count = 0
  /** By the group's first layer, which alone is asked about. */
  readonly #written = new Map<string, string>()
  readonly #waiting = new Map<string, string>()
  /** By layer; `#given` has the names that they got. */
  readonly #originals = new Map<string, Original>()
  readonly #given = new Map<string, string>()

  constructor(
    private readonly ed: Pick<EditorController, 'engine'>,
    private readonly write: WriteStep,
    private readonly groups: ReadonlyMap<string, readonly LayerInfo[]>,
    private readonly unfinished: UnfinishedNames,
  ) {}

  /** `last`: the answer is whole, and must be written. */
  update(names: ReadonlyMap<string, string>, last = false): void {
    if (this.foreign) return
    for (const [leader, name] of names)
      if (this.#written.get(leader) !== name) this.#waiting.set(leader, name)
    if (this.#waiting.size === 0) return
    const renamed: { id: string; from: string; to: string }[] = []
    try {
      this.write(() => this.#rename(renamed))
    } catch (error) {
      // they wait for the next ones
      if (error instanceof EngineBusy && !last) return
      throw error
    }
    for (const [leader, name] of this.#waiting) {
      if (!this.#written.has(leader)) this.#count += this.groups.get(leader)?.length ?? 0
      this.#written.set(leader, name)
    }
    this.#waiting.clear()
    for (const { id, from, to } of renamed) {
      this.#given.set(id, to)
      this.unfinished.note(id, { was: this.#originals.get(id)!, now: to })
      animateRename(id, from, to)
    }
    this.unfinished.keep()
  }

  /** All names are there; answers how many layers got one. */
  finish(): number {
    this.unfinished.over()
    return this.#count
  }

  #rename(renamed: { id: string; from: string; to: string }[]) {
    const { engine } = this.ed
    const asked = [...this.#waiting].flatMap(([leader, name]) =>
      (this.groups.get(leader) ?? []).map(({ id }) => ({ id, name })),
    )
    const nodes = new Map(
      engine
        .readNodes(
          asked.map(({ id }) => id),
          { fields: ['name', 'autoRename'] },
        )
        .map((node) => [node.guid, node]),
    )
    const writes = asked.flatMap(({ id, name }) => {
      const node = nodes.get(id)
      if (!node) return []
      const isText = node.type === 'TEXT'
      const from = node.name ?? ''
      if (!this.#originals.has(id))
        this.#originals.set(id, { name: from, ...(isText && { autoRename: node.autoRename ?? true }) })
      // a text's name would follow its words again
      const fields: WrittenFields = { name, ...(isText && { autoRename: false }) }
      return { id, from, name, fields }
    })
    const status = engine.setEach(writes.map(({ id, fields }) => ({ refs: [id], fields })))
    for (const { id, from, name, fields } of writes)
      if (status === OK || engine.setProps([id], fields) === OK) renamed.push({ id, from, to: name })
  }

  /** Gives the layers their old names back, but for those that somebody has renamed since. Never fails. */
  restore(): void {
    clearRenameAnimations()
    const { engine } = this.ed
    try {
      const own = engine
        .readNodes([...this.#given.keys()], { fields: ['name'] })
        .filter(({ guid, name }) => name === this.#given.get(guid))
      if (own.length === 0) return
      this.write(() => {
        engine.setEach(
          own.map(({ guid }) => ({ refs: [guid], fields: this.#originals.get(guid) as WrittenFields })),
        )
      }, this.foreign)
    } catch (error) {
      console.warn('ai: names weren’t put back', error)
    } finally {
      this.unfinished.over()
    }
  }
}
