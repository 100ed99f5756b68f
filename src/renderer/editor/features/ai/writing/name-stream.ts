import { OK, type WrittenFields } from '../../../../../../engine/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { animateRename, clearRenameAnimations } from '../../../layers/rename-animation.ts'
import type { LayerInfo } from '../reading/layers.ts'
import type { WriteStep } from './text-stream.ts'
import type { UnfinishedNames } from './unfinished.ts'

interface Original {
  name: string
  /** Whether the name of a text layer follows its characters. */
  autoRename?: boolean
}

/** Renames layers as soon as the model has returned their names, while the rest of the answer is still arriving. */
export class NameStream {
  isCrossed = false
  #isOver = false
  /**
   * The names written so far, by the id of the first layer in each group. The other layers of a group get the same
   * name.
   */
  readonly #written = new Map<string, string>()
  readonly #waiting = new Map<string, string>()
  /** The original names by layer id. */
  readonly #originals = new Map<string, Original>()
  /** The new names by layer id. */
  readonly #given = new Map<string, string>()

  constructor(
    private readonly ed: Pick<EditorController, 'engine'>,
    private readonly write: WriteStep,
    private readonly groups: ReadonlyMap<string, readonly LayerInfo[]>,
    private readonly unfinished: UnfinishedNames,
  ) {}

  update(names: ReadonlyMap<string, string>): void {
    if (this.#isOver) return
    for (const [leader, name] of names)
      if (this.#written.get(leader) !== name) this.#waiting.set(leader, name)
    // after a change of the user, nothing is written until the answer is complete, and then everything at once
    if (this.isCrossed) return
    try {
      this.#flush()
    } catch {
      // the names are tried again with the next ones; `finish` reports an error that persists
    }
  }

  end(): void {
    this.#isOver = true
    this.#waiting.clear()
  }

  #flush() {
    if (this.#waiting.size === 0) return
    const renamed: { id: string; from: string; to: string }[] = []
    this.write(() => this.#rename(renamed))
    for (const [leader, name] of this.#waiting) this.#written.set(leader, name)
    this.#waiting.clear()
    for (const { id, from, to } of renamed) {
      this.#given.set(id, to)
      this.unfinished.note(id, { was: this.#originals.get(id)!, now: to })
      animateRename(id, from, to)
    }
    this.unfinished.keep()
  }

  finish(): number {
    if (this.isCrossed && this.#given.size > 0) {
      // restore the old names first, so that one undo step takes back all new names
      this.#putBack()
      this.#given.clear()
      for (const [leader, name] of this.#written)
        if (!this.#waiting.has(leader)) this.#waiting.set(leader, name)
    }
    this.#flush()
    this.end()
    this.unfinished.over()
    return [...this.#written.keys()].reduce((sum, leader) => sum + (this.groups.get(leader)?.length ?? 0), 0)
  }

  #rename(renamed: { id: string; from: string; to: string }[]) {
    const { engine } = this.ed
    const asked = [...this.#waiting].flatMap(([leader, name]) =>
      (this.groups.get(leader) ?? []).map((layer) => ({ id: layer.id, known: layer.name, name })),
    )
    const nodes = new Map(
      engine
        .readNodes(
          asked.map(({ id }) => id),
          { fields: ['name', 'autoRename'] },
        )
        .map((node) => [node.guid, node]),
    )
    const writes = asked.flatMap(({ id, known, name }) => {
      const node = nodes.get(id)
      const from = node?.name ?? ''
      // don't overwrite a name that the user has chosen meanwhile
      if (!node || from !== (this.#given.get(id) ?? known)) return []
      const isText = node.type === 'TEXT'
      if (!this.#originals.has(id))
        this.#originals.set(id, { name: from, ...(isText && { autoRename: node.autoRename ?? true }) })
      // otherwise the name of a text would follow its characters again
      const fields: WrittenFields = { name, ...(isText && { autoRename: false }) }
      return { id, from, name, fields }
    })
    const status = engine.setEach(writes.map(({ id, fields }) => ({ refs: [id], fields })))
    for (const { id, from, name, fields } of writes)
      if (status === OK || engine.setProps([id], fields) === OK) renamed.push({ id, from, to: name })
  }

  /** Gives the layers their original names back, except for layers that somebody else has renamed meanwhile. */
  #putBack() {
    const { engine } = this.ed
    const own = engine
      .readNodes([...this.#given.keys()], { fields: ['name'] })
      .filter(({ guid, name }) => name === this.#given.get(guid))
    if (own.length > 0)
      this.write(() => {
        engine.setEach(
          own.map(({ guid }) => ({ refs: [guid], fields: this.#originals.get(guid) as WrittenFields })),
        )
      }, this.isCrossed)
  }

  /**
   * Restores the original names after a cancellation or an error. Never throws: names that can't be restored now are
   * restored when the file is opened again.
   */
  restore(): void {
    clearRenameAnimations()
    try {
      this.#putBack()
      this.unfinished.over()
    } catch (error) {
      console.warn('ai: names weren’t put back', error)
    }
  }
}
