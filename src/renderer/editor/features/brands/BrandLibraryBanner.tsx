/*
 * Compares this device's brands with the marker read from the open file, and lets the user update
 * the library or publish it. Update first looks for brands that only the library has. If there are
 * some, a dialog asks which of them to remove, and the update runs with that answer; otherwise it
 * runs at once. A library without a marker and without content gets its first update unasked, and
 * the publish view opens when that succeeds. All these paths share one `update` function and its
 * `busy` state.
 */
import { useEffect, useRef, useState } from 'react'
import type { Brand } from '../../../../shared/brands/records.ts'
import { tp } from '../../../../shared/i18n/index.ts'
import { errorText, useBrands } from '../../../brands/brands-repository.ts'
import { Banner, Button, showToast, useT } from '../../../design/index.ts'
import type { EditorController } from '../../controller/controller.ts'
import { useDocumentVersion, useEditor, useUi } from '../../controller/hooks.ts'
import { canWritePosts } from '../../social/board.ts'
import { brandNamesFromOtherDevices } from '../../social/brand-library/brand-modes.ts'
import { countChangedBrands, isBrandsLibrary, readMarker } from '../../social/brand-library/marker.ts'
import { updateBrandLibrary } from '../../social/brand-library/update-library.ts'
import { findThumbnailPageId } from '../../social/convert.ts'
import { newStepRunner } from '../../social/post-data.ts'
import { KeepOtherBrandsDialog } from './KeepOtherBrandsDialog.tsx'

/**
 * A banner in the file that shares brands as a library. Shows whether the library contains the latest changes of this
 * device's brands.
 */
export function BrandLibraryBanner() {
  const ed = useEditor()
  const { brands } = useBrands()
  return brands && isBrandsLibrary(ed, brands) ? <LibraryUpdateBanner brands={brands} /> : null
}

/**
 * A page that can't be read counts as empty, and so does a file without pages. The cover is
 * exempt, because it may have content before the library was ever filled.
 */
function isEmptyExceptCover(ed: EditorController): boolean {
  const cover = findThumbnailPageId(ed)
  return ed.engine.pages().every(({ guid }) => {
    const { childIds } = ed.engine.readNode(guid, { fields: [], childIds: true }) ?? {}
    return guid === cover || !childIds?.length
  })
}

function LibraryUpdateBanner({ brands }: { brands: readonly Brand[] }) {
  const t = useT()
  const ed = useEditor()
  const [busy, setBusy] = useState(false)
  /** Names of brands that are in the library but not on this device, while the user is asked whether to keep them. */
  const [others, setOthers] = useState<readonly string[]>([])
  // A ref rather than state: it is set before the first update begins, so a failed attempt isn't
  // repeated when the effect runs again while the banner stays mounted.
  const started = useRef(false)
  useDocumentVersion()
  const writes = !useUi((ui) => ui.viewOnly === true) && canWritePosts(ed)
  const marker = readMarker(ed)
  const changed = countChangedBrands(marker, brands)
  const publish = () => ed.ui.set({ publishOpen: true })
  // Resolves to whether the library was updated and doesn't reject, because errors end in a toast.
  // `gone` is undefined if there was nothing to ask, and an empty list if the user keeps all the
  // other brands.
  const update = async (gone?: readonly string[]) => {
    if (busy) return false
    setOthers([])
    setBusy(true)
    try {
      // Unreadable logos don't make the update fail: their names are shown as an error, but the
      // result is still true, so the first run goes on to publishing.
      const unread = await updateBrandLibrary(ed, newStepRunner(ed), brands, gone)
      if (unread.length > 0)
        showToast({
          kind: 'error',
          message: t("The library was updated without these logos, which couldn't be read: {brands}", {
            brands: unread.join(', '),
          }),
        })
      else showToast({ message: t('Brands library updated') })
      return true
    } catch (error) {
      showToast({ kind: 'error', message: errorText(error) })
      return false
    } finally {
      setBusy(false)
    }
  }
  const ask = () => {
    const found = brandNamesFromOtherDevices(ed, brands)
    if (found.length) setOthers(found)
    else void update()
  }
  // Requires write access and at least one brand, so that merely viewing the file, or having no
  // brands, doesn't start an update.
  const isNew = !marker && writes && brands.length > 0 && isEmptyExceptCover(ed)
  useEffect(() => {
    if (!isNew || started.current) return
    started.current = true
    void update().then((done) => done && publish())
  }, [isNew])
  return (
    <Banner
      tone="brand"
      icon="24.library"
      className="brand-library"
      action={writes ? { label: busy ? t('Updating…') : t('Update'), onClick: ask } : undefined}
    >
      <span>
        {changed > 0
          ? tp(changed, 'Brands library · {n} brand changed', 'Brands library · {n} brands changed')
          : t('Brands library · up to date')}
      </span>
      {writes && (
        <Button variant="ghost" onClick={publish}>
          {t('Publish…')}
        </Button>
      )}
      {others.length > 0 && (
        <KeepOtherBrandsDialog
          names={others}
          onUpdate={(gone) => void update(gone)}
          onClose={() => setOthers([])}
        />
      )}
    </Banner>
  )
}
