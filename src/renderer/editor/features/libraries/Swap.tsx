/*
 * Lists libraries that the file uses but can't find, and replaces the assets of one library by
 * those of another. Choosing a target library creates a swap plan with a row for each copy and its
 * suggested match. The user's changes are kept beside the plan as sets and maps by copy key, and
 * are combined with it on each render and when the swap runs. A successful swap returns to the
 * previous view, while a failed one leaves the choices in place.
 */
import { useEffect, useState } from 'react'
import { tp } from '../../../../shared/i18n/index.ts'
import {
  Button,
  Checkbox,
  EmptyState,
  Icon,
  IconButton,
  Select,
  showToast,
  useT,
} from '../../../design/index.ts'
import { LibraryAssetPreview, LocalAssetPreview } from '../../components/asset-previews.tsx'
import { useEditor } from '../../controller/hooks.ts'
import { isViewOnly } from '../../controller/modes.ts'
import { useLibraries } from '../../libraries/hooks.ts'
import { librariesOf } from '../../libraries/library-index.ts'
import {
  findMissingLibraries,
  planLibrarySwap,
  type SwapPlan,
  swapLibrary,
} from '../../libraries/swap-library.ts'

/**
 * The list is worked out again on each render from the library state and the copies in the file.
 * Viewers see it too, but without the button that starts a swap.
 */
export function MissingLibraries({
  onBack,
  onSwap,
}: {
  onBack: () => void
  onSwap: (library: string) => void
}) {
  const t = useT()
  const ed = useEditor()
  const state = useLibraries()
  const missing = findMissingLibraries(state, librariesOf(ed).copies(), ed.source.libraries?.libraryKey ?? '')
  const n = missing.length
  return (
    <>
      <div className="libraries-head">
        <IconButton icon="24.chevron.left" label={t('Back to libraries')} onClick={onBack} />
        <Icon name="24.warning" />
        <h3>{tp(n, '{n} missing library', '{n} missing libraries')}</h3>
      </div>
      {n === 0 && <EmptyState icon="24.check" title={t('No missing libraries')} />}
      <ul>
        {missing.map(({ library, name, assets }) => (
          <li key={library} className="library-row" data-library={library}>
            <span className="library-thumb">
              <Icon name="24.library" />
            </span>
            <span className="library-row-name">
              <strong>{name}</strong>
              <small>{tp(assets, '{n} asset used in this file', '{n} assets used in this file')}</small>
            </span>
            {!isViewOnly(ed) && <Button onClick={() => onSwap(library)}>{t('Swap library')}</Button>}
          </li>
        ))}
      </ul>
    </>
  )
}

/**
 * Replaces the assets of one library by those of another. Assets are matched by name, and the user can leave some out.
 */
export function SwapLibraryView({ library, onBack }: { library: string; onBack: () => void }) {
  const t = useT()
  const ed = useEditor()
  const { available } = useLibraries()
  const libraries = librariesOf(ed)
  // A library can't be swapped for itself, so it is not offered as a target.
  const targets = available.filter(({ fileKey }) => fileKey !== library)
  const [to, setTo] = useState<string | null>(null)
  const [plan, setPlan] = useState<SwapPlan | null>(null)
  // Keys of the copies that the user unticked. They are kept when another target is chosen, so a
  // copy that was left out stays out.
  const [left, setLeft] = useState<ReadonlySet<string>>(new Set())
  // Collections that the user matched by hand, from the key of the copy to the key of the target
  // collection.
  const [collections, setCollections] = useState<ReadonlyMap<string, string>>(new Map())
  const [swapDefaults, setSwapDefaults] = useState(true)
  const [busy, setBusy] = useState(false)
  // The old plan is dropped as soon as the target changes, so the rows and the button of the
  // previous library disappear while the new plan is created. A plan that arrives late for an
  // earlier target is ignored.
  useEffect(() => {
    let wanted = true
    setPlan(null)
    if (to)
      void planLibrarySwap(ed, library, to).then((found) => {
        if (!wanted) return
        setPlan(found)
        if (!found) showToast({ kind: 'error', message: t("This library can't be read") })
      })
    return () => {
      wanted = false
    }
  }, [ed, library, to, t])
  // A match chosen by hand wins over the suggested one, but only if the current plan contains that
  // collection. After a change of target the old key is usually not found, and the row returns to
  // its own match.
  const matchOf = (row: SwapPlan['rows'][number]) =>
    plan?.collections.find(({ key }) => key === collections.get(row.copy.key)) ?? row.match
  const rows = plan?.rows ?? []
  // Rows without a match can't be swapped, even if they were never unticked. Of five rows with one
  // unmatched and one unticked, three are swapped.
  const chosen = rows.filter((row) => matchOf(row) && !left.has(row.copy.key))
  // Runs the swap with the ticked keys, the manual collection matches and the setting for
  // components that stay.
  const run = async () => {
    if (!plan) return
    setBusy(true)
    try {
      const keys = new Set(chosen.map(({ copy }) => copy.key))
      const { assets, variables } = await swapLibrary(ed, plan, { keys, collections, swapDefaults })
      showToast({ kind: 'success', message: tp(assets, 'Swapped {n} asset', 'Swapped {n} assets') })
      // Variables are counted separately from assets and get their own message, which is left out
      // if none were swapped.
      if (variables > 0)
        showToast({
          kind: 'success',
          message: tp(variables, 'Swapped {n} variable', 'Swapped {n} variables'),
        })
      // Only reached if the swap didn't throw. After an error the view stays open with the same
      // plan, so the user can try again.
      onBack()
    } catch (error) {
      console.error('editor: the library stays', error)
      showToast({ kind: 'error', message: t("The library couldn't be swapped") })
    }
    setBusy(false)
  }
  // While there is no plan, only the head is shown, plus a note if no other library exists. The
  // checkbox and the button at the bottom appear once the plan has rows.
  return (
    <>
      <div className="libraries-head">
        <IconButton icon="24.chevron.left" label={t('Back to libraries')} onClick={onBack} />
        <h3>{t('Swap {name} for', { name: libraries.nameOf(library) })}</h3>
        <Select
          label={t('Library')}
          width={180}
          value={to}
          placeholder={t('Choose a library')}
          options={targets.map(({ fileKey, name }) => ({ value: fileKey, label: name }))}
          onChange={setTo}
        />
      </div>
      {targets.length === 0 && (
        <EmptyState icon="24.library" title={t('There is no other library to swap to')} />
      )}
      {plan && rows.length === 0 && <EmptyState title={t('Nothing here comes from this library')} />}
      <ul>
        {rows.map((row) => {
          const { copy, usage } = row
          // A collection row keeps its select even without a match. Choosing a collection there
          // gives the row one, which enables its checkbox and ticks it, unless the user had
          // unticked that row before.
          const match = matchOf(row)
          return (
            <li key={copy.key} className="library-row" data-swap={copy.name}>
              <Checkbox
                hideLabel
                label={copy.name}
                disabled={!match}
                checked={!!match && !left.has(copy.key)}
                onChange={(on) => {
                  // Changes a copy of the set, so that React gets a new object and renders the
                  // rows again.
                  const next = new Set(left)
                  if (on) next.delete(copy.key)
                  else next.add(copy.key)
                  setLeft(next)
                }}
              />
              <span className="library-asset" data-small="">
                <LocalAssetPreview node={copy.id} kind={copy.kind} size={32} />
              </span>
              <span className="library-row-name">
                <strong>{copy.name}</strong>
                <small>{tp(usage, 'Used {n} time', 'Used {n} times')}</small>
              </span>
              <Icon name="16.arrow.right" />
              {copy.kind === 'VARIABLE_COLLECTION' ? (
                <Select
                  label={t('Collection for {name}', { name: copy.name })}
                  width={140}
                  value={match?.key ?? null}
                  placeholder={t('No match')}
                  options={plan!.collections.map(({ key, name }) => ({ value: key, label: name }))}
                  onChange={(key) => setCollections(new Map(collections).set(copy.key, key))}
                />
              ) : match ? (
                <>
                  <span className="library-asset" data-small="">
                    <LibraryAssetPreview asset={match} size={32} />
                  </span>
                  <span className="library-match">{match.name}</span>
                </>
              ) : (
                <span className="library-match" data-none="">
                  {t('No match')}
                </span>
              )}
            </li>
          )
        })}
      </ul>
      {rows.length > 0 && (
        <div className="libraries-foot">
          <Checkbox
            label={t('Also swap styles and variables inside components that stay')}
            checked={swapDefaults}
            onChange={setSwapDefaults}
          />
          <Button variant="primary" loading={busy} disabled={chosen.length === 0} onClick={() => void run()}>
            {t('Swap library')}
          </Button>
        </div>
      )}
    </>
  )
}
