import { OK } from '../../../../engine/index.ts'
import { readLayerRecord } from '../components/read-components.ts'
import type { EditorController } from '../controller/controller.ts'
import { tryEngineCommand } from '../variables/engine-commands.ts'
import { throwIfRefused } from './apply-updates.ts'
import { listInstances } from './library-copies.ts'
import { componentIdsOf, librariesOf } from './library-index.ts'

/**
 * Restores a component that was removed from its library, by turning the file's copy into a local component. This also
 * replaces the file's other copies of the same component. Returns the component's id, or null if nothing was restored.
 */
export function restoreRemovedComponent(ed: EditorController, copyId: string): string | null {
  const { engine } = ed
  const all = librariesOf(ed).copies()
  const restored = all.find(({ id }) => id === copyId)
  if (!restored) return null
  const { library, key } = restored
  const others = all.filter((each) => each.id !== copyId && each.library === library && each.key === key)
  // The restored component is placed next to one of its instances.
  const mains = new Set(componentIdsOf(ed, restored))
  const page = ed.store.page ? [ed.store.page] : []
  const beside = listInstances(engine, page).find(({ main }) => mains.has(main))?.id ?? copyId
  const done = ed.batch('Restore component', () => {
    if (
      !tryEngineCommand(ed, 'RESTORE_COMPONENT', { refs: [beside] }) ||
      readLayerRecord(ed, copyId)?.sourceLibraryKey
    )
      return false
    if (key && others.length > 0) {
      const toKey = engine.ensureAssetKeys([copyId])[0]?.key || createAssetKey()
      if (engine.setProps([copyId], { key: toKey }) !== OK) return true
      throwIfRefused(
        engine.updateAssets([], {
          libraryKey: library,
          keys: [],
          copies: others.map(({ id }) => id),
          redirects: [{ fromKey: key, toKey, fromLibraryKey: library }],
        }),
      )
    }
    return true
  })
  if (!done) return null
  engine.setSelection([copyId])
  return copyId
}

const createAssetKey = () =>
  Array.from(crypto.getRandomValues(new Uint8Array(20)), (byte) => byte.toString(16).padStart(2, '0')).join(
    '',
  )
