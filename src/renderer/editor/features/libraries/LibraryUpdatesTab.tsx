/*
 * Lists the pending library updates, for all pages or the current one, and applies or reviews
 * them. The chosen scope selects the updates, which are then grouped by library and published
 * version for display. Removals stay in the list but are kept out of "Update all", as they have no
 * new version to take over. Applying goes through one function for a single row and for the whole
 * list, and clicking a name puts the update's id in the UI state, which opens the review.
 */
import { useState } from 'react'
import { t, tp } from '../../../../shared/i18n/index.ts'
import { timeAgo } from '../../../../shared/i18n/times.ts'
import { Button, EmptyState, SegmentedControl, showToast, useNow, useT } from '../../../design/index.ts'
import { LocalAssetPreview } from '../../components/asset-previews.tsx'
import { useEditor } from '../../controller/hooks.ts'
import { isViewOnly } from '../../controller/modes.ts'
import { isComponentKind } from '../../libraries/library-copies.ts'
import { librariesOf } from '../../libraries/library-index.ts'
import { PublishedThumb } from '../../libraries/PublishedThumb.tsx'
import { restoreRemovedComponent } from '../../libraries/restore-component.ts'
import { groupUpdatesByVersion, type LibraryUpdate, withoutRemovals } from '../../libraries/updates.ts'
import { applyUpdatesWithToast } from './library-actions.ts'

/**
 * Adds up the usage of all copies of the asset in the file: two copies used 3 and 2 times count as
 * 5.
 */
export const usageCountOf = ({ copies }: LibraryUpdate) => copies.reduce((sum, { usage }) => sum + usage, 0)
/**
 * The texts are looked up inside the function, at the time of the call, and not once when the
 * module loads.
 */
export const updateKindText = ({ kind }: LibraryUpdate) =>
  ({ moved: t('Moved to another library'), modified: t('Changed'), removed: t('Removed') })[kind]

/**
 * Shows the new version of an asset. If the library has deleted or moved the asset, this shows the version in the file.
 */
const UpdateThumb = ({
  update: { library, asset, copies },
  size,
}: {
  update: LibraryUpdate
  size: number
}) =>
  asset ? (
    <PublishedThumb library={library} asset={asset} size={size} />
  ) : (
    <LocalAssetPreview node={copies[0]!.id} kind={copies[0]!.kind} size={size} />
  )

/**
 * The first copy stands in for the asset wherever `asset` is absent, so the tab relies on an
 * update having at least one copy.
 */
export function LibraryUpdatesTab() {
  const t = useT()
  const ed = useEditor()
  const now = useNow()
  const libraries = librariesOf(ed)
  const [scope, setScope] = useState<'all' | 'current'>('all')
  const [busy, setBusy] = useState(false)
  // The scope also limits "Update all": with "Current page" selected, the button applies just the
  // updates found there.
  const updates = scope === 'all' ? libraries.availableUpdates() : libraries.updatesOnCurrentPage()
  // One busy flag covers both uses. While a single update runs, "Update all" shows as loading and
  // the other update buttons are disabled, so two runs started here can't overlap.
  const update = async (some: readonly LibraryUpdate[]) => {
    setBusy(true)
    await applyUpdatesWithToast(ed, some)
    setBusy(false)
  }
  // There are two ways to fail, a falsy result and an exception, and both reach the error message
  // at the end. Only success returns early, and it closes the dialog so that the user sees the
  // file again.
  const restore = (copy: string) => {
    try {
      if (restoreRemovedComponent(ed, copy)) {
        showToast({ kind: 'success', message: t('Component restored in this file') })
        return ed.ui.set({ librariesDialog: null })
      }
    } catch (error) {
      console.error('editor: a removed component stays', error)
    }
    showToast({ kind: 'error', message: t("The component couldn't be restored") })
  }
  // Removals are excluded here but remain in `updates`. If there are only removals, the list has
  // rows while "Update all" is disabled, and the empty state doesn't show.
  const ready = withoutRemovals(updates)
  // View-only users still see the list and can open a review, but get no buttons that change the
  // file. For editors, a removed component offers "Restore", while a removed style or variable has
  // no button at all.
  const mayUpdate = !isViewOnly(ed)
  return (
    <>
      <div className="libraries-head">
        <SegmentedControl
          label={t('Updates for')}
          value={scope}
          onChange={setScope}
          options={[
            { value: 'all', label: t('All pages') },
            { value: 'current', label: t('Current page') },
          ]}
        />
        <span className="libraries-space" />
        {mayUpdate && (
          <Button
            variant="primary"
            loading={busy}
            disabled={ready.length === 0}
            onClick={() => void update(ready)}
          >
            {t('Update all')}
          </Button>
        )}
      </div>
      {updates.length === 0 && (
        <EmptyState
          icon="24.check"
          title={t('Everything is up to date')}
          body={t('Changes that libraries publish show up here.')}
        />
      )}
      {groupUpdatesByVersion(updates).map(({ library, libraryName, publish, updates: group }) => (
        <section key={`${library}#${publish?.version ?? ''}`}>
          <h3>{publish ? `${libraryName} · ${timeAgo(publish.publishedAt, now)}` : libraryName}</h3>
          {publish?.description && <p className="library-description">{publish.description}</p>}
          <ul>
            {group.map((each) => {
              const n = usageCountOf(each)
              const { id, kind, copies, asset } = each
              // A deleted or moved asset has no published name to show, so the name of the copy in
              // the file is used.
              const name = asset?.name ?? copies[0]!.name
              return (
                <li key={id} className="library-row" data-update={name} data-kind={kind}>
                  <span className="library-asset" data-small="">
                    <UpdateThumb update={each} size={40} />
                  </span>
                  <button
                    type="button"
                    className="library-row-name"
                    onClick={() => ed.ui.set({ librariesDialog: { tab: 'updates', update: id } })}
                  >
                    <strong>{name}</strong>
                    <small>
                      {updateKindText(each)} · {tp(n, 'Used {n} time', 'Used {n} times')}
                    </small>
                  </button>
                  {mayUpdate && kind !== 'removed' && (
                    <Button disabled={busy} onClick={() => void update([each])}>
                      {t('Update')}
                    </Button>
                  )}
                  {mayUpdate && kind === 'removed' && isComponentKind(copies[0]!.kind) && (
                    <Button onClick={() => restore(copies[0]!.id)}>{t('Restore')}</Button>
                  )}
                </li>
              )
            })}
          </ul>
        </section>
      ))}
    </>
  )
}
