import { useEffect, useMemo, useRef, useState } from 'react'
import type { NodeRecord } from '../../../../../engine/index.ts'
import { showToast, useT } from '../../../design/index.ts'
import { useEditor } from '../../controller/hooks.ts'
import { useLibraries, useRemoteAssets } from '../../libraries/hooks.ts'
import { importAsset } from '../../libraries/import-assets.ts'
import { remoteVariableValue } from '../../libraries/remote-assets.ts'
import { variableValueOnLayer } from '../../variables/binding.ts'
import { type EditorVariable, type LocalAssets, reloadLocalAssets } from '../../variables/variable-index.ts'
import type { AssetSource, ListItem } from './asset-list.ts'
import { useLocalAssets } from './pills.tsx'

/**
 * Returns the variables and styles to choose from, by source (the file and each library), and a function that returns a
 * variable's value on a layer.
 */
export function useAssetSources(layerId?: string) {
  const t = useT()
  const ed = useEditor()
  const assets = useLocalAssets()
  const remote = useRemoteAssets()
  const { names } = useLibraries()
  const sources = useMemo((): AssetSource[] => {
    const offered = new Set(remote.map(({ library }) => library))
    return [
      assets,
      ...remote.map((source) => ({ ...source, libraryName: source.name })),
      ...copiedAssetsByLibrary(offered, assets, (library) => names.get(library) ?? t('Library')),
    ]
  }, [assets, remote, names, t])
  const valueOf = (variable: EditorVariable & ListedRemote) => {
    const { remote: ref } = variable
    const source = ref && !ref.imported && remote.find(({ library }) => library === ref.library)
    return source ? remoteVariableValue(variable.id, source) : variableValueOnLayer(ed, variable.id, layerId)
  }
  return { sources, valueOf }
}
type ListedRemote = Extract<ListItem, { kind: 'variable' }>['variable']

/**
 * Returns the variables and styles that were copied into the file from libraries which aren't available: the library
 * was removed from the file, or hasn't been loaded yet.
 */
function copiedAssetsByLibrary(
  excludedLibraries: ReadonlySet<string>,
  { library: { collections, variables, styles } }: LocalAssets,
  libraryNameOf: (library: string) => string,
): AssetSource[] {
  const libraryOf = ({ node }: { node: NodeRecord }) => node.sourceLibraryKey ?? ''
  const libraries = new Set([...variables, ...styles].map(libraryOf))
  return [...libraries]
    .filter((library) => !excludedLibraries.has(library))
    .map((library) => {
      const libraryName = libraryNameOf(library)
      const from = <Asset extends { node: NodeRecord }>(list: readonly Asset[]) =>
        list
          .filter((asset) => libraryOf(asset) === library)
          .map((asset) => {
            const remote = { library, libraryName, key: asset.node.key ?? '', imported: true }
            return { ...asset, remote }
          })
      return { libraryName, collections: from(collections), variables: from(variables), styles: from(styles) }
    })
}

/**
 * Returns `bring`, which calls a function with a chosen variable or style. An item of a library is copied into the file
 * first. `coming` is the id of the item that is being copied.
 */
export function useAssetImport() {
  const t = useT()
  const ed = useEditor()
  const [coming, setComing] = useState<string | null>(null)
  const latest = useRef<ListItem | null>(null)
  // when the list closes, forget the chosen item, so that it isn't used after it has been copied
  useEffect(() => () => void (latest.current = null), [])
  const bring = async (item: ListItem, use: (item: ListItem) => void) => {
    latest.current = item
    const remote =
      item.kind === 'literal' ? undefined : (item.kind === 'style' ? item.style : item.variable).remote
    if (!remote || remote.imported) return use(item)
    setComing(item.id)
    const id = await importAsset(ed, remote.library, remote.key).catch(() => null)
    // ignore this item if the user has chosen another item while it was being copied, or if the list was closed
    if (latest.current !== item || ed.engine.destroyed) return
    setComing(null)
    const copy = id && importedItem(item, id, reloadLocalAssets(ed))
    if (copy) use(copy)
    else showToast({ kind: 'error', message: t("This couldn't be brought from the library") })
  }
  return { coming, bring }
}

function importedItem(
  item: ListItem,
  importedId: string,
  { lookup, style: styleOf }: LocalAssets,
): ListItem | null {
  const variable = item.kind === 'variable' && lookup.variable(importedId)
  const style = item.kind === 'style' && styleOf(importedId)
  return variable
    ? { kind: 'variable', id: importedId, variable }
    : style
      ? { kind: 'style', id: importedId, style }
      : null
}
