import { OK, type WrittenFields } from '../../../../../../engine/index.ts'
import type { EditorController } from '../../../controller/controller.ts'
import { animateRename, clearRenameAnimations } from '../../../layers/rename-animation.ts'
import type { LayerInfo } from '../reading/layers.ts'
import type { NameOriginalsStore } from './restore-after-crash.ts'
import type { WriteStep } from './text-stream.ts'

interface OriginalName {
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
  readonly #writtenNames = new Map<string, string>()
  readonly #pendingNames = new Map<string, string>()
  /** The original names by layer id. */
  readonly #originals = new Map<string, OriginalName>()
  /** The new names by layer id. */
  readonly #newNames = new Map<string, string>()

  constructor(
    private readonly ed: Pick<EditorController, 'engine'>,
    private readonly write: WriteStep,
    private readonly groups: ReadonlyMap<string, readonly LayerInfo[]>,
    private readonly unfinished: NameOriginalsStore,
  ) {}

  update(namesByGroupId: ReadonlyMap<string, string>): void {
    if (this.#isOver) return
    for (const [leader, name] of namesByGroupId)
      if (this.#writtenNames.get(leader) !== name) this.#pendingNames.set(leader, name)
    // if the user has changed the document, write nothing more here; if the answer gets complete,
    // `finishAndCountChanges` writes all names at once
    if (this.isCrossed) return
    try {
      this.#flush()
    } catch {
      // these names are written again together with the next ones; `finishAndCountChanges` reports an error that
      // persists
    }
  }

  end(): void {
    this.#isOver = true
    this.#pendingNames.clear()
  }

  #flush() {
    if (this.#pendingNames.size === 0) return
    const renamed: { id: string; from: string; to: string }[] = []
    this.write(() => this.#rename(renamed))
    for (const [leader, name] of this.#pendingNames) this.#writtenNames.set(leader, name)
    this.#pendingNames.clear()
    for (const { id, from, to } of renamed) {
      this.#newNames.set(id, to)
      this.unfinished.addOriginal(id, { was: this.#originals.get(id)!, now: to })
      animateRename(id, from, to)
    }
    this.unfinished.saveOriginals()
  }

  finishAndCountChanges(): number {
    if (this.isCrossed && this.#newNames.size > 0) {
      // restore the old names first, so that one undo step takes back all new names
      this.#restoreNames()
      this.#newNames.clear()
      for (const [leader, name] of this.#writtenNames)
        if (!this.#pendingNames.has(leader)) this.#pendingNames.set(leader, name)
    }
    this.#flush()
    this.end()
    this.unfinished.clearOriginals()
    return [...this.#writtenNames.keys()].reduce(
      (sum, leader) => sum + (this.groups.get(leader)?.length ?? 0),
      0,
    )
  }

  #rename(renamed: { id: string; from: string; to: string }[]) {
    const { engine } = this.ed
    const asked = [...this.#pendingNames].flatMap(([leader, name]) =>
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
      // don't overwrite a name that a user has changed since the AI request
      if (!node || from !== (this.#newNames.get(id) ?? known)) return []
      const isText = node.type === 'TEXT'
      if (!this.#originals.has(id))
        this.#originals.set(id, { name: from, ...(isText && { autoRename: node.autoRename ?? true }) })
      // turn off `autoRename`, because the name of a text would follow its characters again otherwise
      const fields: WrittenFields = { name, ...(isText && { autoRename: false }) }
      return { id, from, name, fields }
    })
    const status = engine.setEach(writes.map(({ id, fields }) => ({ refs: [id], fields })))
    for (const { id, from, name, fields } of writes)
      if (status === OK || engine.setProps([id], fields) === OK) renamed.push({ id, from, to: name })
  }

  /** Restores the layers' original names, except for layers that a user has renamed since then. */
  #restoreNames() {
    const { engine } = this.ed
    const own = engine
      .readNodes([...this.#newNames.keys()], { fields: ['name'] })
      .filter(({ guid, name }) => name === this.#newNames.get(guid))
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
      this.#restoreNames()
      this.unfinished.clearOriginals()
    } catch (error) {
      console.warn('ai: names weren’t put back', error)
    }
  }
}
