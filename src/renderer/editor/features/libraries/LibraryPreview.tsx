/*
 * Shows what one library publishes and offers to open its file, swap it or add it to the current
 * file. The manifest is loaded asynchronously for the given key, then reduced to the assets worth
 * listing and split into components, styles and variables. Long groups are cut into blocks whose
 * content is handed to `LazyBlock` as a function. Adding and removing go through the shared
 * action, and the button's text follows the `enabled` list.
 */
import { useEffect, useState } from 'react'
import type { LibraryAsset, LibraryVersion } from '../../../../shared/store/index.ts'
import { Button, IconButton, Spinner, showToast, useT } from '../../../design/index.ts'
import { LazyBlock } from '../../components/LazyBlock.tsx'
import { useEditor } from '../../controller/hooks.ts'
import { isViewOnly } from '../../controller/modes.ts'
import { useLibraries } from '../../libraries/hooks.ts'
import { isComponentKind } from '../../libraries/library-copies.ts'
import { librariesOf } from '../../libraries/library-index.ts'
import { openLibraryFile } from '../../libraries/open-library.ts'
import { PublishedThumb } from '../../libraries/PublishedThumb.tsx'
import { setLibraryEnabledWithToast } from './library-actions.ts'

/**
 * A group of 45 assets makes 3 blocks, of 20, 20 and 5 assets. The first block of each group is
 * marked as eager.
 */
const ASSETS_PER_BLOCK = 20
const BLOCK_HEIGHT = 480

interface LibraryPreviewProps {
  library: string
  onBack: () => void
  onSwap: () => void
}

export function LibraryPreview({ library, onBack, onSwap }: LibraryPreviewProps) {
  const t = useT()
  const ed = useEditor()
  const { enabled } = useLibraries()
  const libraries = librariesOf(ed)
  // Three states: undefined while loading, null if the library can't be read, otherwise the loaded
  // version. The spinner and the error text depend on strict comparisons with these values.
  const [manifest, setManifest] = useState<LibraryVersion | null>()
  const [busy, setBusy] = useState(false)
  useEffect(() => {
    // Guards against a late answer. If the library changes or the preview closes before the
    // manifest arrives, the cleanup clears the flag and the old result isn't stored over the new
    // one.
    let wanted = true
    void libraries.manifest(library).then((found) => wanted && setManifest(found))
    return () => {
      wanted = false
    }
  }, [libraries, library])
  const name = libraries.nameOf(library)
  const added = enabled.includes(library)
  // Being used and being added are independent: a file can hold copies from a library that is no
  // longer enabled. Swapping needs copies, so its button depends on this value and not on `added`.
  const used = libraries.copies().some((copy) => copy.library === library)
  const mayChange = !isViewOnly(ed)
  // The target state is the opposite of `added` as last rendered; the loading state of the button
  // covers the time until the action is done.
  const toggle = async () => {
    setBusy(true)
    await setLibraryEnabledWithToast(ed, library, !added, name)
    setBusy(false)
  }
  // The rejection is handled here, which is why the click handler can discard the promise.
  const open = () =>
    openLibraryFile(ed, library, name).catch(() =>
      showToast({ kind: 'error', message: t("The library's file couldn't be opened") }),
    )
  // Leaves out assets that are published only as dependencies of others, and components that
  // belong to a set, which the set itself represents. The numbers in the headings count this
  // reduced list. Without a manifest the list is empty, so no group is rendered below the spinner
  // or the error text.
  const listed = (manifest?.assets ?? []).filter(
    ({ dependencyOnly, componentSetKey }) => !dependencyOnly && !componentSetKey,
  )
  const groups: [title: string, assets: LibraryAsset[]][] = [
    [t('Components'), listed.filter(({ kind }) => isComponentKind(kind))],
    [t('Styles'), listed.filter(({ kind }) => kind === 'STYLE')],
    [t('Variables'), listed.filter(({ kind }) => kind === 'VARIABLE')],
  ]
  return (
    <>
      <div className="libraries-head">
        <IconButton icon="24.chevron.left" label={t('Back to libraries')} onClick={onBack} />
        <h3>{name}</h3>
        <IconButton icon="24.external" label={t('Open library file')} onClick={() => void open()} />
        {used && mayChange && <Button onClick={onSwap}>{t('Swap library')}</Button>}
        {mayChange && (
          <Button variant={added ? 'secondary' : 'primary'} loading={busy} onClick={() => void toggle()}>
            {added ? t('Remove from file') : t('Add to file')}
          </Button>
        )}
      </div>
      {manifest === undefined && <Spinner />}
      {manifest === null && <p>{t("This library can't be read")}</p>}
      {groups.map(
        ([title, assets]) =>
          assets.length > 0 && (
            <section key={title}>
              <h3>{`${title} (${assets.length})`}</h3>
              {Array.from({ length: Math.ceil(assets.length / ASSETS_PER_BLOCK) }, (_, i) => (
                <LazyBlock key={i} eager={i === 0} height={BLOCK_HEIGHT}>
                  {() => (
                    <ul className="library-assets">
                      {assets.slice(i * ASSETS_PER_BLOCK, (i + 1) * ASSETS_PER_BLOCK).map((asset) => (
                        <li key={asset.key}>
                          <span className="library-asset">
                            <PublishedThumb library={library} asset={asset} size={72} />
                          </span>
                          <span>{asset.name}</span>
                        </li>
                      ))}
                    </ul>
                  )}
                </LazyBlock>
              ))}
            </section>
          ),
      )}
    </>
  )
}
