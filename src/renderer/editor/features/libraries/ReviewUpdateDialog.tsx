/*
 * Shows one library update with its old and published look, and applies it to the whole file or to
 * chosen instances. The update is looked up by id in the current list on each render, and moving
 * to another one writes the new id to the UI state instead of keeping it here. Instances start out
 * included, and the user's exceptions are remembered until another update is shown. Once an update
 * has been applied, the dialog goes on to the next one or back to the list of updates.
 */
import { useEffect, useMemo, useRef, useState } from 'react'
import { defaultVariantByPosition } from '../../../../shared/components/variants.ts'
import { intlLocale, tp } from '../../../../shared/i18n/index.ts'
import { decodeMessage } from '../../../../shared/schema/index.ts'
import { Button, Checkbox, Dialog, IconButton, showToast, useT } from '../../../design/index.ts'
import { LocalAssetPreview } from '../../components/asset-previews.tsx'
import { variantsOf } from '../../components/read-components.ts'
import type { EditorController } from '../../controller/controller.ts'
import { layerAndAncestors } from '../../controller/geometry.ts'
import { useEditor } from '../../controller/hooks.ts'
import { isViewOnly } from '../../controller/modes.ts'
import { selectOnTheirPage } from '../../controller/select.ts'
import { instancesToUpdate, requiredUpdates, updateInstances } from '../../libraries/apply-updates.ts'
import { useLibraries } from '../../libraries/hooks.ts'
import { isComponentKind } from '../../libraries/library-copies.ts'
import { librariesOf } from '../../libraries/library-index.ts'
import { PublishedThumb } from '../../libraries/PublishedThumb.tsx'
import { longerSideOfAsset } from '../../libraries/read-payloads.ts'
import type { LibraryUpdate } from '../../libraries/updates.ts'
import { updateKindText } from './LibraryUpdatesTab.tsx'
import { applyUpdatesWithToast } from './library-actions.ts'

/** Maximum number of instances that the dialog lists. */
const MAX_LISTED_INSTANCES = 200

/**
 * Controls that need the arrow keys themselves, for the text cursor or the slider's value. The key
 * handler leaves events from inside them alone.
 */
const ARROW_KEY_FIELDS = 'input, textarea, [role="slider"]'

/**
 * Returns the layer that represents a component in the preview. For a component set, this is the default variant,
 * because libraries also publish an image of that variant for the whole set.
 */
function previewedVariantOf(ed: EditorController, { id, kind }: { id: string; kind: string }): string {
  // Falls back to the given id if it isn't a component set, if the set can't be read or if no
  // default variant is found.
  const set = kind === 'COMPONENT_SET' ? ed.engine.readNode(id) : null
  return (set && defaultVariantByPosition(variantsOf(ed, set))?.guid) ?? id
}

/** The longer side of the larger preview image, in px. */
const PREVIEW_SIZE_PX = 200

/**
 * Returns the sizes of the two preview images, the old and the published version, in px. Both use the same scale.
 * Otherwise the text of a button that only became wider would look smaller.
 */
function usePreviewSizes(update: LibraryUpdate | undefined): readonly [old: number, published: number] {
  // The old size comes from the layer in this file, and the published one has to be measured from
  // the library's payload. Until both are known, each image gets the full preview size.
  const ed = useEditor()
  const [published, setPublished] = useState<number | null>(null)
  // The measured size is reset first, so the size of the previous component is never used to scale
  // this one. Only component kinds are measured. The effect depends on the id, so a new object for
  // the same update doesn't cause another read.
  useEffect(() => {
    setPublished(null)
    const { asset, library } = update ?? {}
    if (!asset || !library || !isComponentKind(asset.kind)) return
    let wanted = true
    ed.source.libraries
      ?.payloads(library, [asset])
      .then(([payload]) => payload && longerSideOfAsset(decodeMessage(payload.message), asset.key))
      .then((span) => wanted && setPublished(span ?? null))
      .catch((error) => console.error('editor: how large a component was published', error))
    return () => {
      wanted = false
    }
  }, [ed, update?.id])
  // The first copy stands for the old version, as it does in the preview image of the dialog.
  const [copy] = update?.copies ?? []
  const size = copy && ed.engine.readNode(previewedVariantOf(ed, copy))?.size
  const old = size && Math.max(size.x, size.y)
  // Also covers a side of zero, which would otherwise end up in the division below.
  if (!old || !published) return [PREVIEW_SIZE_PX, PREVIEW_SIZE_PX]
  // The larger version fills the preview and the other one shrinks in proportion. For 80 px before
  // and 100 px published the scale is 2, which gives 160 and 200.
  const scale = PREVIEW_SIZE_PX / Math.max(old, published)
  return [Math.round(old * scale), Math.round(published * scale)]
}

/** Returns the parent of an instance, or undefined if the instance is directly on the page. */
function parentIdOf(ed: EditorController, ref: string, page: string): string | undefined {
  // The list starts with the layer itself, so the second entry is its parent. For a layer directly
  // on the page that entry is the page, which doesn't count as a parent here.
  const [, around] = layerAndAncestors(ed, ref)
  return around?.guid === page ? undefined : around?.guid
}

/** Returns a label for an instance. It contains the names of the instance, its parent and its page. */
const instanceLabel = (ed: EditorController, ref: string, page: string): string =>
  [ref, parentIdOf(ed, ref, page), page]
    .flatMap((id) => (id ? (ed.engine.readNode(id, { fields: ['name'] })?.name ?? '') : []))
    .join(' · ')

/**
 * Closes the dialog and selects an instance. The view zooms to its parent, because a single enlarged button is hard to
 * tell from others.
 */
function closeDialogAndShowLayer(ed: EditorController, layerId: string, pageId: string) {
  // The order matters: the first selection moves the view to the parent, and the second one
  // replaces it with the instance itself and leaves the view alone. An instance without a parent
  // layer is zoomed to directly.
  ed.ui.set({ librariesDialog: null })
  selectOnTheirPage(ed, [parentIdOf(ed, layerId, pageId) ?? layerId], true)
  selectOnTheirPage(ed, [layerId])
}

/** Dialog that shows an asset before and after a library update. The user can choose which instances are updated. */
export function ReviewUpdateDialog({ id }: { id: string }) {
  const t = useT()
  const ed = useEditor()
  useLibraries()
  const updates = librariesOf(ed).availableUpdates()
  // The index is -1 once the update has left the list, for example because it was applied
  // elsewhere. `update` is then undefined, and the dialog says that the update is done.
  const at = updates.findIndex((update) => update.id === id)
  const update = updates[at]
  const instances = useMemo(() => (update ? instancesToUpdate(ed, update) : []), [ed, update?.id])
  const [oldSize, newSize] = usePreviewSizes(update)
  // Ids of the instances that the user unticked. Storing the exceptions means that an empty set
  // stands for all instances.
  const [left, setLeft] = useState<ReadonlySet<string>>(new Set())
  const [busy, setBusy] = useState(false)
  // Exceptions belong to one update, so they are cleared on each switch. Without a next id the
  // `update` field is left out, and only the tab remains in the state.
  const show = (next: string | undefined) => {
    setLeft(new Set())
    ed.ui.set({ librariesDialog: { tab: 'updates', ...(next && { update: next }) } })
  }
  // Wraps around at both ends. With three updates, one step back from index 0 gives (0 - 1 + 3) %
  // 3 = 2, the last one. With an empty list the index is NaN, so `show` gets undefined.
  const step = (by: number) => show(updates[(at + by + updates.length) % updates.length]?.id)
  // The key listener is added only once, so it would keep the `step` of the first render with its
  // old list and position. The ref gives it the latest one.
  const latest = useRef(step)
  latest.current = step
  // Up and down don't switch updates. Their default action, such as scrolling, is suppressed
  // except in fields, sliders and list boxes.
  useEffect(() => {
    // the left and right arrow keys switch between updates, except in text fields and sliders
    const follow = (event: KeyboardEvent) => {
      const target = event.target as Element
      const across = event.key === 'ArrowLeft' ? -1 : event.key === 'ArrowRight' ? 1 : 0
      if (across && !target.closest(ARROW_KEY_FIELDS)) {
        event.preventDefault()
        latest.current(across)
      } else if (
        /^Arrow(Up|Down)$/.test(event.key) &&
        !target.closest(`${ARROW_KEY_FIELDS}, [role="listbox"]`)
      )
        event.preventDefault()
    }
    window.addEventListener('keydown', follow)
    return () => window.removeEventListener('keydown', follow)
  }, [])
  // Has to come after the hooks above, because an update can disappear while the dialog is open
  // and the number of hooks must not change.
  if (!update)
    return (
      <Dialog open title={t('Review update')} onClose={() => show(undefined)}>
        {t('This update is done')}
      </Dialog>
    )
  const { copies, asset, kind, libraryName, publish } = update
  const beside = asset
    ? requiredUpdates(update, updates, librariesOf(ed).get().manifests.get(update.library))
    : []
  const [copy] = copies
  // Instances beyond the listed maximum can't be unticked, so they are always included. With 250
  // instances and 10 unticked ones, 240 are updated.
  const chosen = instances.filter((each) => !left.has(each.id))
  // False if there are no instances at all, so such an update is applied as a whole.
  const some = chosen.length < instances.length
  // Updates just the chosen instances if some were unticked, otherwise the complete update. On
  // failure the dialog stays on this update and keeps the ticks, so the user can try again.
  const accept = async () => {
    setBusy(true)
    // Taken from the list as it was before the update is applied, because positions can shift
    // afterwards. After the last entry this is undefined, which leads back to the list.
    const next = updates[at + 1]?.id
    try {
      if (some) {
        const n = await updateInstances(
          ed,
          update,
          chosen.map((each) => each.id),
        )
        showToast({ kind: 'success', message: tp(n, 'Updated {n} instance', 'Updated {n} instances') })
      } else await applyUpdatesWithToast(ed, [update])
      show(next)
    } catch (error) {
      console.error('editor: a library update', error)
      const message = t('An error occurred while updating the instances of this component.')
      showToast({ kind: 'error', message })
    }
    setBusy(false)
  }
  const label = some
    ? tp(chosen.length, 'Update {n} instance', 'Update {n} instances')
    : t(kind === 'moved' ? 'Accept move' : 'Update')
  const mayUpdate = !isViewOnly(ed)
  // There is no footer for viewers and for removed assets, as neither leaves anything to accept.
  // The button is disabled if every instance was unticked, but not if the update has no instances.
  const footer = mayUpdate && kind !== 'removed' && (
    <Button
      variant="primary"
      loading={busy}
      disabled={instances.length > 0 && chosen.length === 0}
      onClick={() => void accept()}
    >
      {label}
    </Button>
  )
  // Without a published asset, the title comes from the first copy. The old preview uses that copy
  // too, so an update must have at least one.
  return (
    <Dialog
      open
      size="medium"
      title={asset?.name ?? copy!.name}
      className="libraries-dialog"
      onClose={() => show(undefined)}
      footer={footer}
    >
      <div className="review">
        <div className="libraries-head">
          <IconButton icon="24.chevron.left" label={t('Previous update')} onClick={() => step(-1)} />
          <span>{t('{n} of {total}', { n: at + 1, total: updates.length })}</span>
          <IconButton icon="24.chevron.right" label={t('Next update')} onClick={() => step(1)} />
          <span className="libraries-space" />
          <small>
            {libraryName} · {updateKindText(update)}
          </small>
        </div>
        <div className="review-pictures">
          <figure>
            <span className="library-asset">
              <LocalAssetPreview node={previewedVariantOf(ed, copy!)} kind={copy!.kind} size={oldSize} />
            </span>
            <figcaption>{t('In this file')}</figcaption>
          </figure>
          {asset && (
            <figure>
              <span className="library-asset">
                <PublishedThumb library={update.library} asset={asset} size={newSize} />
              </span>
              <figcaption>{t('Published')}</figcaption>
            </figure>
          )}
        </div>
        {beside.length > 0 && (
          <p className="library-description">
            {t('To look as published, it also needs the updates of {names}.', {
              names: new Intl.ListFormat(intlLocale()).format(
                beside.map((each) => each.asset?.name ?? each.copies[0]!.name),
              ),
            })}
          </p>
        )}
        {publish?.description && <p className="library-description">{publish.description}</p>}
        {kind === 'modified' && instances.length > 0 && (
          <ul className="review-instances">
            {instances.slice(0, MAX_LISTED_INSTANCES).map(({ id: ref, page }) => (
              <li key={ref}>
                {mayUpdate ? (
                  <Checkbox
                    label={instanceLabel(ed, ref, page)}
                    checked={!left.has(ref)}
                    onChange={(on) => {
                      // Unticking adds the id to the exceptions and ticking removes it. A new set
                      // is needed for React to notice the change.
                      const next = new Set(left)
                      if (on) next.delete(ref)
                      else next.add(ref)
                      setLeft(next)
                    }}
                  />
                ) : (
                  <span>{instanceLabel(ed, ref, page)}</span>
                )}
                <IconButton
                  icon="24.target.small"
                  tone="secondary"
                  label={t('Show on canvas')}
                  onClick={() => closeDialogAndShowLayer(ed, ref, page)}
                />
              </li>
            ))}
          </ul>
        )}
      </div>
    </Dialog>
  )
}
